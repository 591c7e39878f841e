// Tessellating the faces of a part.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/surfaces/krtessellator.h"
#include "nurbs/tessellation/tessellatesurface.h"

namespace {

using kit::ParameterPoint;

kit::Surface MakeTorus() {
  // A circle of radius 10 with its centre 50 from the z axis, which is then turned once round that
  // axis.
  const kit::Curve tube = kit::MakeEllipticArc({{50, 0, 0}, {1, 0, 0}, {0, 0, 1}}, 10, 10, 0, 360).value;
  return kit::MakeRevolvedSurface({}, {0, 0, 1}, tube, 0, 360).value;
}

std::vector<ParameterPoint> MakeCircle(double radius, int count) {
  std::vector<ParameterPoint> points;
  // The first point is not repeated at the end. A radius below 0.5 keeps the circle inside the
  // parameter range from 0 to 1.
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
  // The second circle is a hole in the first. What remains is π * (0.45² - 0.2²) = 0.51 of the
  // parameter square, hence about half the triangles of the whole surface.
  const lattix::ParameterLoops loops = {MakeCircle(0.45, 2000), MakeCircle(0.2, 2000)};
  for (auto _ : state) benchmark::DoNotOptimize(lattix::TessellateSurface(torus, loops, {0.0007}));
}
void PlaneWithAnOutlineOfAHundredThousandPoints(benchmark::State& state) {
  // Degree 1 with two points each way is a flat square of side 9. It has no curvature to follow,
  // so the long outline makes the work.
  const kit::Surface plane{
      1, 1, 2, 2, {{0, 0, 0, 1}, {0, 9, 0, 1}, {9, 0, 0, 1}, {9, 9, 0, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}};
  const lattix::ParameterLoops loops = {MakeCircle(0.45, 100000)};
  for (auto _ : state) benchmark::DoNotOptimize(lattix::TessellateSurface(plane, loops, {0.1}));
}

// A wave over 100 x 100 with 24 x 24 control points, trimmed to a disc with nine holes.
krSurface MakeFace(int seed) {
  constexpr int kPoints = 24, kDegree = 3;
  std::vector<double> knots(kDegree, 0);
  // Here come 22 even knots from 0 to 1. With three more at each end there are 28, the 24 points +
  // degree + 1 that a B-spline needs, and both end knots stand four times, so the surface reaches
  // its outer control points.
  for (int i = 0; i <= kPoints - kDegree; ++i) knots.push_back(double(i) / (kPoints - kDegree));
  knots.insert(knots.end(), kDegree, 1);
  // The mean of three neighbouring knots is the place where a control point makes x and y grow
  // evenly with the parameters. Point 0 lands on 0, point 23 on 100, and the parameter 0.3 lies at
  // 30.
  const auto getPlace = [&](size_t i) { return 100 * (knots[i + 1] + knots[i + 2] + knots[i + 3]) / 3; };
  kit::Surface surface{kDegree, kDegree, kPoints, kPoints, {}, knots, knots};
  for (int i = 0; i < kPoints; ++i) {
    for (int j = 0; j < kPoints; ++j) {
      // The seed shifts the wave, so the faces of one part differ. The points run along the second
      // direction first.
      surface.net.push_back({getPlace(static_cast<size_t>(i)), getPlace(static_cast<size_t>(j)),
                             6 * std::sin(0.7 * i + seed) * std::cos(0.6 * j), 1});
    }
  }
  krSurfaceInt::Loops loops;
  const auto addCircle = [&](double u, double v, double radius) {
    loops.emplace_back(krCurveInt(kit::MakeEllipticArc({{u, v, 0}}, radius, radius, 0, 360).value,
                                  krCurveSpace::parameterUV));
  };
  // The outer boundary comes first. The farthest hole ends 0.283 + 0.05 = 0.333 from the middle,
  // well inside 0.45, and holes 0.2 apart with radius 0.05 do not touch.
  addCircle(0.5, 0.5, 0.45);
  for (const double u : {0.3, 0.5, 0.7}) {
    for (const double v : {0.3, 0.5, 0.7}) addCircle(u, v, 0.05);
  }
  return krSurface(krSurfaceInt(krSurfaceInt(surface), loops));
}

void TrimmedFaces(benchmark::State& state) {
  krSurfArray faces;
  for (int i = 0; i < state.range(0); ++i) faces.AddSurface(MakeFace(i));
  krTessellator tessellator;
  for (auto _ : state) benchmark::DoNotOptimize(tessellator.GetTessellationFromSurfArray(faces, 0.02));
}

BENCHMARK(TrimmedFaces)->Arg(16)->Arg(64)->Arg(256)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(WholeSurfaceWithAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(TrimmedSurfaceWithHalfAMillionTriangles)->Unit(benchmark::kMillisecond);
BENCHMARK(PlaneWithAnOutlineOfAHundredThousandPoints)->Unit(benchmark::kMillisecond);

}  // namespace
