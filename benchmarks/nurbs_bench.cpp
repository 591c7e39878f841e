// Tessellating the faces of a part.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "nurbs/lattix/tessellatesurface.h"
#include "platform/nurbskit/kitbuildsurface.h"
#include "platform/nurbskit/kitconics.h"

namespace {

using kit::ParameterPoint;

kit::Surface MakeTorus() {
  const kit::Curve tube = kit::MakeEllipticArc({{50, 0, 0}, {1, 0, 0}, {0, 0, 1}}, 10, 10, 0, 360).value;
  return kit::MakeRevolvedSurface({}, {0, 0, 1}, tube, 0, 360).value;
}

std::vector<ParameterPoint> MakeCircle(double radius, int count) {
  std::vector<ParameterPoint> points;
  for (int i = 0; i < count; ++i) {
    const double angle = 2 * std::numbers::pi * i / count;
    points.push_back({0.5 + radius * std::cos(angle), 0.5 + radius * std::sin(angle)});
  }
  return points;
}

void WholeSurfaceWithAMillionTriangles(benchmark::State& state) {
  const kit::Surface torus = MakeTorus();
  for (auto _ : state) benchmark::DoNotOptimize(lattix::TessellateSurface(torus, {}, {0.0007}));
}
void TrimmedSurfaceWithHalfAMillionTriangles(benchmark::State& state) {
  const kit::Surface torus = MakeTorus();
  const lattix::ParameterLoops loops = {MakeCircle(0.45, 2000), MakeCircle(0.2, 2000)};
  for (auto _ : state) benchmark::DoNotOptimize(lattix::TessellateSurface(torus, loops, {0.0007}));
}
void PlaneWithAnOutlineOfAHundredThousandPoints(benchmark::State& state) {
  const kit::Surface plane{
      1, 1, 2, 2, {{0, 0, 0, 1}, {0, 9, 0, 1}, {9, 0, 0, 1}, {9, 9, 0, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  const lattix::ParameterLoops loops = {MakeCircle(0.45, 100000)};
  for (auto _ : state) benchmark::DoNotOptimize(lattix::TessellateSurface(plane, loops, {0.1}));
}

BENCHMARK(WholeSurfaceWithAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(TrimmedSurfaceWithHalfAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(PlaneWithAnOutlineOfAHundredThousandPoints)->Unit(benchmark::kMillisecond);

}  // namespace
