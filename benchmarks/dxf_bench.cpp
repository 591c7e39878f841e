// Importing a drawing of a million lines, beside a plain loop that reads the file and turns its numbers.
#include <benchmark/benchmark.h>

#include <charconv>
#include <filesystem>
#include <fstream>
#include <random>

#include "cadimport/krdxftranslatorint.h"

namespace {

// The import has to give one curve for each of them, which Import checks.
constexpr int kEntities = 50'000;  // of 20 lines each

// Removed at the end.
struct Drawing {
  std::string path = (std::filesystem::temp_directory_path() / "kr_bench.dxf").string();

  // The generator keeps its default seed, so both benchmarks read the same numbers.
  Drawing() {
    std::mt19937 random;
    std::uniform_real_distribution<double> number(-1000, 1000);
    std::ofstream file(path);
    file.precision(12);
    for (int i = 0; i < kEntities; ++i) {
      // These are 12 lines, and the four coordinates below add a code and a value each, which
      // makes 20. The text ends without a line break because each coordinate starts with one.
      file << "0\nLINE\n8\n0\n62\n7\n48\n1.0\n30\n0.0\n31\n0.0";
      for (const int code : {10, 20, 11, 21}) file << '\n' << code << '\n' << number(random);
      file << '\n';
    }
  }
  ~Drawing() { std::filesystem::remove(path); }
};

void PlainLoop(benchmark::State& state) {
  const Drawing drawing;
  for (auto _ : state) {
    std::ifstream file(drawing.path);
    double sum = 0;
    // A code and its value are taken together, and the loop ends as soon as either is missing.
    for (std::string code, value; std::getline(file, code) && std::getline(file, value);) {
      // from_chars leaves the number alone when the text is not one, so a value such as LINE adds
      // 0.
      double number = 0;
      std::from_chars(value.data(), value.data() + value.size(), number);
      sum += number;
    }
    benchmark::DoNotOptimize(sum);
  }
}

void Import(benchmark::State& state) {
  const Drawing drawing;
  for (auto _ : state) {
    // A new array for each round, so that its size is the count of one import.
    krCurvArrayInt curves;
    krDXFTranslatorInt::DXFRead(drawing.path, curves);
    if (curves.Size() != kEntities) state.SkipWithError("curves are missing");
  }
}

BENCHMARK(PlainLoop)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Import)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
