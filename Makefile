# make run    builds and runs the example host programs
# make test   builds and runs all tests
# make bench  builds and runs the benchmarks (ONLY=part of a name)
# make memory builds and runs all tests under the address and undefined-behaviour sanitizers
# make fuzz   feeds damaged binary files to their readers for half an hour; needs clang and libomp-dev
# make format formats the sources
# Each installs first what is missing from packages.txt.

.PHONY: run test bench memory fuzz format packages
.NOTPARALLEL:

run: packages
	cmake --preset release
	cmake --build --preset release --target host job
	cd build/release && ./host && ./job part.stl part.job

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

fuzz: packages
	cmake --preset fuzz
	cmake --build --preset fuzz --target binary_fuzz job_fuzz
	mkdir -p build/fuzz/corpus build/fuzz/jobs
	cd build/fuzz && OMP_NUM_THREADS=1 fuzz/binary_fuzz corpus -max_total_time=1800 -malloc_limit_mb=256
	cd build/fuzz && OMP_NUM_THREADS=1 fuzz/job_fuzz jobs -max_total_time=1800 -malloc_limit_mb=256

format:
	git ls-files '*.h' '*.cpp' | xargs clang-format -i

packages:
	@sh tools/install-packages.sh
