# make run    builds and runs the example host programs
# make test   builds and runs all tests
# make bench  builds and runs the benchmarks (ONLY=part of a name); benchmarks/compare.py sets two states of the
#             library against each other
# make memory builds and runs all tests under the address and undefined-behaviour sanitizers
# make fuzz   feeds damaged files to their readers, each for half an hour
# make trials calculates random jobs and prints those that a machinist would send back
#             (JOBS=1-200, JOBS="1-200 --hard", JOBS="1-200 --cad", JOBS="1-200 --axial",
#             JOBS="1-200 --closed", JOBS="1-200 --flat", JOBS="1-200 --stock --limited --short",
#             JOBS="1-200 --wrapped", JOBS="1-200 --roughed",
#             JOBS="1-200 --stock --rest", JOBS="1-200 --barrel", JOBS="1-200 --fine", JOBS="1-200 --real",
#             JOBS="1-200 --shaft" for rotary machining and turn-milling, JOBS="1-200 --shaft --bored" for bored
#             parts, JOBS="1-200 --shaft --whole" for whole measures, JOBS="1-200 --shaft --handle" for leaning
#             walls, and any of these with --size 30 for jobs that are so many times as large)
# make fingerprint prints a hash of the toolpath of each of 144 random jobs: 104 impellers, among them 20 that
#             rough bars, castings and what is left of them and 12 with what real wheels have, and 40 shafts, ten
#             each for rotary roughing in rings and in spirals, rotary finishing and turn-milling. Equal lines
#             from two states of the library mean equal paths
# make format formats the sources
# Each installs first what it needs, as root or with sudo. "make packages" does only that, for those above fuzz.

.PHONY: run test bench memory fuzz trials fingerprint format packages
.NOTPARALLEL:

run: packages
	cmake --preset release
	cmake --build --preset release --target host wheel job
	cd build/release && ./host && ./wheel && ./job part.stl part.job

test: packages
	cmake --preset release
	cmake --build --preset release
	ctest --preset release

bench: packages
	cmake --preset release -DKR_BENCHMARKS=ON
	cmake --build --preset release --target benchmarks
	for b in build/release/benchmarks/*$(ONLY)*_bench; do $$b || exit 1; done

memory: packages
	cmake --preset memory
	cmake --build --preset memory
	ctest --preset memory

FUZZERS = $(basename $(notdir $(wildcard fuzz/*_fuzz.cpp)))
fuzz:
	@sh tools/install-packages.sh clang-19 libclang-rt-19-dev libomp-19-dev
	cmake --preset fuzz
	cmake --build --preset fuzz --target $(FUZZERS)
	cd build/fuzz && for program in $(FUZZERS); do mkdir -p corpus/$$program && OMP_NUM_THREADS=1 \
	  fuzz/$$program corpus/$$program -max_total_time=1800 -malloc_limit_mb=256 || exit 1; done

JOBS = 1-200
trials: packages
	cmake --preset release -DKR_TRIALS=ON
	cmake --build --preset release --target trial
	python3 trials/run.py $(JOBS) build/release/trials/trial

# Only the hashes go to standard output. Those on bars and castings, and of real wheels, take seconds.
fingerprint: packages
	@cmake --preset release -DKR_TRIALS=ON >&2
	@cmake --build --preset release --target fingerprint >&2
	@(seq 27; echo 85; seq -f '%g --shaft' 40; seq -f '%g --flat' 18; seq -f '%g --closed' 18; seq -f '%g --barrel' 8; \
	  printf '%s --stock\n' 8 10 11 17 20 26 28 29 37 38 47 53; \
	  printf '%s --stock --rest\n' 2 8 10 11 17 20 26 28; \
	  printf '%s --real\n' 3 4 5 6 9 11 13 18 22 24 25 28) | xargs -P$$(nproc) -L1 sh -c \
	  'echo $$2$$3 "$$(build/release/trials/fingerprint $$@)"' sh | sort -V

format:
	@sh tools/install-packages.sh clang-format-19
	git ls-files '*.h' '*.cpp' | xargs clang-format-19 -i

packages:
	@sh tools/install-packages.sh
