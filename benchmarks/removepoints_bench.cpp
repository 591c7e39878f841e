/*
 * Times the thinning out of a long, nearly straight row of points, made once before the loop.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "cadcam/contours/removepoints.h"

namespace {

using namespace cadcam;

// One long side of a finely tessellated part.
void RemoveStraightPoints(benchmark::State& state) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> noise(-0.001, 0.001);
  kr2dPolyLine<double> side;
  // The noise of 0.001 is a tenth of the 0.01 passed below; 80,000 points make a side of 800.
  for (int64_t i = 0; i < state.range(0); ++i) side.AddPoint(0.01 * static_cast<double>(i), noise(random));
  for (auto _ : state) {
    benchmark::DoNotOptimize(kr2dPolyLineUtils::CreateReduced(side, 0.01, true));
  }
}
BENCHMARK(RemoveStraightPoints)->Arg(80'000)->Arg(800'000)->Unit(benchmark::kMillisecond);

}  // namespace
