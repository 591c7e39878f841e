// What two regions have in common.
#include <benchmark/benchmark.h>

#include <cmath>

#include "cadcam/planar/kr2dpolygonboolean.h"

namespace {

using namespace cadcam;
using kr2dPolygonBoolean::Sets;

template <class RadiusAt>
void AddRegion(krTPoint2d<double> centre, int64_t count, const RadiusAt& radiusAt, Sets& region) {
  kr2dPolyLine<double> boundary;
  for (int64_t i = 0; i < count; ++i) {
    const double angle = 2 * M_PI * (static_cast<double>(i) + 0.37) / static_cast<double>(count);
    boundary.AddPoint(centre + krTPoint2d<double>(std::cos(angle), std::sin(angle)) * radiusAt(angle));
  }
  boundary.Close();
  region.emplace_back(std::vector{boundary}, std::vector<size_t>{0});
}

void Intersect(benchmark::State& state, const Sets& a, const Sets& b) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        kr2dPolygonBoolean::RunOnPolyLineSets(a, b, kr2dPolygonBoolean::Operation::Intersection));
  }
}

// Closed curves that cross each other 400 times; the argument is the number of their points.
void WavyCurves(benchmark::State& state) {
  Sets a, b;
  AddRegion({0, 0}, state.range(0), [](double angle) { return 100 + 5 * std::sin(200 * angle); }, a);
  AddRegion({0, 0}, state.range(0), [](double angle) { return 100 - 5 * std::sin(200 * angle); }, b);
  Intersect(state, a, b);
}
BENCHMARK(WavyCurves)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

// A field of discs against the same field shifted by half a pitch; the argument is the number in a row.
void Discs(benchmark::State& state) {
  Sets a, b;
  for (int64_t i = 0; i < state.range(0) * state.range(0); ++i) {
    const krTPoint2d<double> centre(static_cast<double>(i / state.range(0)),
                                    static_cast<double>(i % state.range(0)));
    AddRegion(centre, 64, [](double) { return 0.4; }, a);
    AddRegion(centre + krTPoint2d<double>(0.5, 0.5), 64, [](double) { return 0.4; }, b);
  }
  Intersect(state, a, b);
}
BENCHMARK(Discs)->Arg(10)->Arg(50)->Unit(benchmark::kMillisecond)->UseRealTime();

// Bow ties that all cross themselves in one point; the argument is their number.
void BowTies(benchmark::State& state) {
  Sets regions[2];
  const double step = M_PI / static_cast<double>(state.range(0));
  for (int64_t i = 0; i < state.range(0); ++i) {
    const double angle = static_cast<double>(i) * step + 0.1;
    const krTPoint2d<double> centre(3, 2), way(5 * std::cos(angle), 5 * std::sin(angle)),
        otherWay(5 * std::cos(angle + step / 2), 5 * std::sin(angle + step / 2));
    kr2dPolyLine<double> boundary;
    for (const auto& p : {centre + way, centre - way, centre - otherWay, centre + otherWay}) {
      boundary.AddPoint(p);
    }
    boundary.Close();
    regions[i % 2].emplace_back(std::vector{boundary}, std::vector<size_t>{0});
  }
  Intersect(state, regions[0], regions[1]);
}
BENCHMARK(BowTies)->Arg(12)->Arg(24)->Arg(200)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
