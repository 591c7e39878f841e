/*
 * Times the simplifying of one closed curve full of self-crossings, under the non-zero fill rule.
 * The curve is made once, from a fixed seed, and each round starts from it again.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "cadcam/planar/kr2dpolygonsimplify.h"

namespace {

using namespace cadcam;

// A jagged curve that winds round seven times and crosses itself all along.
kr2dPolyLine<double> MakeTangle(int64_t count) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> noise(0, 0.5);
  kr2dPolyLine<double> tangle;
  for (int64_t i = 0; i < count; ++i) {
    const double angle = 14 * M_PI * static_cast<double>(i) / static_cast<double>(count);
    // As 3.3 is not a whole number, the wave is shifted on each turn, so the turns cross instead
    // of lying on each other.
    const double radius = 100 + 20 * std::sin(angle * 3.3) + noise(random);
    tangle.AddPoint(radius * std::cos(angle), radius * std::sin(angle));
  }
  tangle.Close();
  return tangle;
}

void SimplifyPolygon(benchmark::State& state) {
  const std::vector<kr2dPolyLine<double>> polygons{MakeTangle(state.range(0))};
  for (auto _ : state) {
    benchmark::DoNotOptimize(kr2dPolygonSimplify::Simplify(polygons, kr2dPolygonSimplify::FillRule::NonZero));
  }
}
BENCHMARK(SimplifyPolygon)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
