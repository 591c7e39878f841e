// Tessellating the faces of a part.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/lattix/tessellatesurface.h"
#include "nurbs/surfaces/krtessellator.h"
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

// Waves over 100 x 100: a disc with nine round holes. The parameters are the coordinates, from 0 to 1.
krSurface MakePerforatedDisc(int seed) {
  constexpr size_t kCount = 24;
  cadcam::krUVKnotVectors knots(kCount + 4, kCount + 4);
  std::vector<double> values;
  for (size_t i = 0; i < kCount + 4; ++i) {
    values.push_back(std::clamp((double(i) - 3) / (kCount - 3), 0.0, 1.0));
    knots.SetUKnot(i, values[i]);
    knots.SetVKnot(i, values[i]);
  }
  const auto getPlace = [&](size_t i) { return (values[i + 1] + values[i + 2] + values[i + 3]) / 3; };
  cadcam::kr2dControlMatrix net(kCount, kCount);
  for (size_t i = 0; i < kCount; ++i) {
    for (size_t j = 0; j < kCount; ++j) {
      net[i][j] = {100 * getPlace(i), 100 * getPlace(j), 6 * std::sin(0.7 * i + seed) * std::cos(0.6 * j), 1};
    }
  }
  std::vector<krTrimLoop> loops;
  const auto addCircle = [&](double u, double v, double radius) {
    const kit::Curve circle = kit::MakeEllipticArc({{u, v, 0}}, radius, radius, 0, 360).value;
    loops.emplace_back(krCurve(krCurveInt(circle, krCurveSpace::parameterUV)));
  };
  addCircle(0.5, 0.5, 0.45);
  for (const double u : {0.3, 0.5, 0.7}) {
    for (const double v : {0.3, 0.5, 0.7}) addCircle(u, v, 0.05);
  }
  return krSurface(net, 3, 3, knots, loops, true);
}
void PerforatedDiscs(benchmark::State& state) {
  krSurfArray discs;
  for (int i = 0; i < state.range(0); ++i) discs.AddSurface(MakePerforatedDisc(i));
  size_t triangles = 0;
  for (auto _ : state) {
    triangles = 0;
    const auto meshes = krTessellator().GetTessellationFromSurfArray(discs, 0.02);
    for (const auto& mesh : *meshes) triangles += mesh->GetNumberOfTriangles();
  }
  state.counters["triangles"] = static_cast<double>(triangles);
}

BENCHMARK(PerforatedDiscs)->Arg(16)->Arg(64)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(WholeSurfaceWithAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(TrimmedSurfaceWithHalfAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(PlaneWithAnOutlineOfAHundredThousandPoints)->Unit(benchmark::kMillisecond);

}  // namespace
