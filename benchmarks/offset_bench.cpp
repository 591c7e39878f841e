/*
 * Times the offsetting of one closed, toothed contour by -0.2 at three sizes. The contour is built
 * once before the loop, each element starting at the point where the one before ends, and every
 * round offsets the same input.
 */
#include <benchmark/benchmark.h>

#include <cmath>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;

// A ring of teeth: two arcs and two radial lines each, 1.26 and 5 mm long.
kr2dContour<double> MakeGear(int64_t elements) {
  // Four elements make a tooth, so a remainder is dropped and fewer than four would leave none to
  // divide by.
  const int64_t teeth = elements / 4;
  // The radius grows with the number of teeth, so their size stays the same: 1,000 elements give
  // 250 teeth on a radius of 100.
  const double step = 2 * M_PI / static_cast<double>(teeth), radius = 0.4 * static_cast<double>(teeth);
  const auto at = [&](double r, double position) {
    return Point(r * std::cos(step * position), r * std::sin(step * position));
  };
  kr2dContour<double> gear;
  for (int64_t i = 0; i < teeth; ++i) {
    // The last tooth ends at position 0 rather than at a full turn, whose sine is not exactly 0 in
    // floating point. The contour thus closes on the very point it started from.
    const auto start = static_cast<double>(i), end = i + 1 == teeth ? 0 : start + 1;
    const Point a = at(radius, start), b = at(radius, start + 0.5), c = at(radius - 5, start + 0.5),
                d = at(radius - 5, end);
    gear.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(Point(), a, b, false));
    gear.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(b, c));
    gear.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(Point(), c, d, false));
    gear.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(d, at(radius, end)));
  }
  return gear;
}

void OffsetGear(benchmark::State& state) {
  const std::vector<kr2dContour<double>> gear{MakeGear(state.range(0))};
  for (auto _ : state) benchmark::DoNotOptimize(kr2dContourOffsetter::Offset(gear, -0.2));
}
BENCHMARK(OffsetGear)->Arg(1'000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
