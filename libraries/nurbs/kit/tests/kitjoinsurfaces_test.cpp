/*
 * Joins surfaces along common borders and checks the result in both directions: each input must
 * lie on the joined surface, and the joined surface must not leave the inputs. Cylinder parts and
 * waves supply borders that agree in shape but differ in direction, parameters or cuts. Further
 * tests expect a refusal where borders don't match, and a reduction to degree 3 that keeps the
 * shape.
 */
#include "nurbs/kit/kitjoinsurfaces.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/kit/kitsurfaceprojector.h"

namespace {

using namespace kit;

// Part of a cylinder of radius 5 round the z axis, with angles in degrees. An end below the start
// gives the same places in the opposite direction.
Surface MakeCylinderPart(double start, double end, double low, double high) {
  return MakeRevolvedSurface({0, 0, 0}, {0, 0, 1}, MakeLine({5, 0, low}, {5, 0, high}), start, end).value;
}

// Curves of constant height that wave, passed with parameters of their own.
Surface MakeWave(double low, double high, int places, double warp) {
  std::vector<Curve> curves;
  for (int i = 0; i <= 8; ++i) {
    const double z = low + (high - low) * i / 8;
    std::vector<Point> points;
    std::vector<double> parameters;
    for (int k = 0; k <= places; ++k) {
      const double share = static_cast<double>(k) / places;
      parameters.push_back(share);
      // Warp moves the points along the same curve without changing its shape: with 0.4 the
      // parameter 0.5 lies at x = 6 instead of 5. Both ends stay at 0 and 10, and x keeps growing
      // as long as warp is below 1.
      const double x = 10 * (share + warp * share * (1 - share));
      points.push_back({x, std::sin(0.4 * x) + 0.01 * z * z, z});
    }
    curves.push_back(Interpolate(points, parameters, 3).value);
  }
  return MakeSkinSurface(curves, 3).value;
}

// The largest distance from places of one surface to the other.
double GetDistance(const Surface& from, const Surface& to) {
  const SurfaceProjector projector(to);
  double distance = 0;
  for (int i = 0; i <= 12; ++i) {
    for (int j = 0; j <= 12; ++j) {
      const Interval u = from.GetDomainU(), v = from.GetDomainV();
      const Point p = Evaluate(from, u.low + u.GetLength() * i / 12, v.low + v.GetLength() * j / 12);
      const std::vector<Foot> feet = projector.FindFeet(p, 1);
      // Without a foot within 1 the distance counts as 1, far above the deviations allowed here.
      distance = std::max(distance, feet.empty() ? 1 : (feet[0].point - p).Length());
    }
  }
  return distance;
}

TEST(JoinSurfaces, CoversAllSurfacesAndNothingElse) {
  const Surface quarter = MakeCylinderPart(0, 90, 0, 8);
  const struct {
    const char* name;
    std::vector<Surface> surfaces;
    // The tolerance goes to JoinSurfaces, the deviation is what the result may really show. It is
    // far smaller where the borders can be joined without approximation.
    double tolerance, deviation;
  } cases[] = {
      {"one surface", {quarter}, 0.01, 1e-12},
      // The second one touches the first only through the third.
      {"quarters of a cylinder",
       {quarter, MakeCylinderPart(180, 270, 0, 8), MakeCylinderPart(90, 180, 0, 8)},
       0.01,
       1e-9},
      {"borders of v, which run in turn", {Transpose(quarter), MakeCylinderPart(90, 0, 8, 12)}, 0.01, 1e-9},
      {"borders with other parameters", {MakeWave(0, 5, 40, 0), MakeWave(5, 9, 33, 0.4)}, 0.01, 0.01},
      {"arcs cut at other places",
       {MakeCylinderPart(0, 120, 0, 8), MakeCylinderPart(120, 0, -3, 0)},
       0.01,
       0.01},
      {"an arc of cubics",
       {MakeCylinderPart(0, 170, 0, 8),
        MakeRevolvedSurface({}, {0, 0, 1}, MakeLine({5, 0, 8}, {2, 0, 8}), 0, 170).value},
       0.01,
       0.01},
  };
  for (const auto& [name, surfaces, tolerance, deviation] : cases) {
    SCOPED_TRACE(name);
    const Result<Surface> joined = JoinSurfaces(surfaces, tolerance);
    ASSERT_EQ(joined.status, Status::Success);
    for (const Surface& surface : surfaces) EXPECT_LE(GetDistance(surface, joined.value), deviation);
    // Every place of the joined surface belongs to one of them.
    for (double u = 0.05; u < 1; u += 0.1) {
      // u and v are shares of the domain, 0.05 to 0.95, and are scaled to parameters below. So the
      // samples keep off the outer borders.
      for (double v = 0.05; v < 1; v += 0.1) {
        const Interval domainU = joined.value.GetDomainU(), domainV = joined.value.GetDomainV();
        const Point p = Evaluate(joined.value, domainU.low + u * domainU.GetLength(),
                                 domainV.low + v * domainV.GetLength());
        // One near surface is enough, hence the minimum. It starts at 1 so that a place without
        // any foot fails.
        double distance = 1;
        for (const Surface& surface : surfaces) {
          const std::vector<Foot> feet = SurfaceProjector(surface).FindFeet(p, 1);
          if (!feet.empty()) distance = std::min(distance, (feet[0].point - p).Length());
        }
        EXPECT_LE(distance, deviation);
      }
    }
  }
}

TEST(JoinSurfaces, RefusesSurfacesThatDontMeet) {
  const Surface half = MakeCylinderPart(0, 180, 0, 8);
  EXPECT_EQ(JoinSurfaces({}, 0.01).status, Status::InvalidInput);
  // The gap of 0.02 is twice the tolerance.
  EXPECT_EQ(JoinSurfaces(std::vector{half, MakeCylinderPart(0, 180, 8.02, 9)}, 0.01).status,
            Status::NotWithinTolerance);
  // A border that is only a part of the other one.
  EXPECT_EQ(JoinSurfaces(std::vector{half, MakeCylinderPart(0, 90, 8, 9)}, 0.01).status,
            Status::NotWithinTolerance);
  // Cones that share nothing but their tips.
  const Surface cone = MakeRevolvedSurface({}, {0, 0, 1}, MakeLine({0, 0, 0}, {3, 0, 3}), 0, 90).value;
  // Each cone has a border that has shrunk to the origin. These two coincide exactly, so comparing
  // distances alone would accept them.
  const Surface other = MakeRevolvedSurface({}, {0, 0, 1}, MakeLine({0, 0, 0}, {3, 0, -3}), 0, 90).value;
  EXPECT_EQ(JoinSurfaces(std::vector{cone, other}, 0.01).status, Status::NotWithinTolerance);
}

TEST(MakeCubicInU, KeepsTheShape) {
  const Surface wave = MakeWave(0, 5, 20, 0);
  std::vector<Curve> columns;
  // Each column of the net is a curve in u. Raising its degree to 6 leaves its shape alone, so the
  // wave remains the measure for the cubic result.
  for (size_t j = 0; j < wave.columns; ++j) columns.push_back(ElevateDegree(GetColumn(wave, j), 6));
  const Surface raised = MakeSurfaceOfRows(columns, wave.degreeV, wave.knotsV);
  const Result<Surface> cubic = MakeCubicInU(raised, 1e-4);
  ASSERT_EQ(cubic.status, Status::Success);
  EXPECT_EQ(cubic.value.degreeU, 3);
  EXPECT_LE(GetDistance(wave, cubic.value), 1e-4);
}

}  // namespace
