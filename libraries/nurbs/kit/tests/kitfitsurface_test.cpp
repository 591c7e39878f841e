/*
 * Fits surfaces to scattered points with normals and measures the result with a SurfaceProjector.
 * The cloud is a known wave in a tilted frame, so the fit can also be checked where no point was
 * given. The second test feeds in shapes that no single sheet can follow and expects a status that
 * says so.
 */
#include "nurbs/kit/kitfitsurface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "nurbs/kit/kitsurfaceprojector.h"

namespace {

using namespace kit;

// A wave over a tilted rectangle of 40 by 15, scattered, with a hole in the middle.
struct Cloud {
  std::vector<Point> points, normals;
};
// The first two directions are perpendicular, so the three form an orthonormal frame.
const Point kX = Point(1, 2, 0).Normalized(), kY = Point(-2, 1, 1).Normalized(), kZ = kX.Cross(kY);
Point GetWaveOfCloud(double x, double y) {
  return Point(3, 4, 5) + x * kX + y * kY + (2 * std::sin(0.2 * x) + 0.01 * y * y) * kZ;
}
Cloud MakeCloud(size_t count) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> share(0, 1);
  Cloud cloud;
  while (cloud.points.size() < count) {
    const double x = 40 * share(random), y = 15 * share(random);
    if (std::hypot(x - 20, y - 7) < 3) continue;
    cloud.points.push_back(GetWaveOfCloud(x, y));
    // The wave's slopes are 0.4 cos(0.2 x) and 0.02 y, subtracted from kZ. The normal isn't scaled
    // to length 1, and every third one is flipped, so the fit can't rely on length or sign.
    const Point normal = kZ - 0.4 * std::cos(0.2 * x) * kX - 0.02 * y * kY;
    cloud.normals.push_back(cloud.points.size() % 3 == 0 ? -normal : normal);
  }
  return cloud;
}

TEST(FitSurface, FollowsScatteredPoints) {
  const Cloud cloud = MakeCloud(3000);
  const Result<Surface> fitted = FitSurface(cloud.points, cloud.normals, 1e-3);
  ASSERT_EQ(fitted.status, Status::Success);
  const SurfaceProjector projector(fitted.value);
  const auto getDistance = [&](const Point& p) {
    const std::vector<Foot> feet = projector.FindFeet(p, 1);
    // No foot within 1 counts as a distance of 1, which fails both limits below.
    return feet.empty() ? 1 : (feet[0].point - p).Length();
  };
  for (size_t i = 0; i < cloud.points.size(); i += 50) EXPECT_LE(getDistance(cloud.points[i]), 1e-3);
  // Also where there was none, and nothing beside them.
  EXPECT_LE(getDistance(GetWaveOfCloud(20, 7)), 0.02);
  // The rectangle measures 40 * 15 = 600 and the wave adds a little. Parameters must therefore run
  // at about true length, without a wide margin round the cloud.
  EXPECT_NEAR(fitted.value.GetDomainU().GetLength() * fitted.value.GetDomainV().GetLength(), 620, 20);
}

TEST(FitSurface, RefusesWhatIsNoSurface) {
  const Cloud cloud = MakeCloud(500);
  std::vector<Point> line;
  // There are as many normals as points, so the straight line is what gets refused.
  for (size_t i = 0; i < 500; ++i) line.push_back(static_cast<double>(i) * kX);
  EXPECT_EQ(FitSurface(line, cloud.normals, 0.01).status, Status::InvalidInput);
  EXPECT_EQ(FitSurface({}, {}, 0.01).status, Status::InvalidInput);
  // Two heights at the same place.
  std::vector<Point> plane;
  for (int i = 0; i < 400; ++i) plane.push_back(i % 20 * kX + i / 20 * kY);
  const std::vector<Point> up(plane.size(), kZ);
  EXPECT_EQ(FitSurface(plane, up, 0.01).status, Status::Success);
  // Point 1 now stands at height 1 above point 0, while its neighbours stay at height 0.
  plane[1] = plane[0] + kZ;
  EXPECT_EQ(FitSurface(plane, up, 0.01).status, Status::NotWithinTolerance);
  // All round a sphere.
  std::vector<Point> sphere;
  for (int i = 0; i < 500; ++i) {
    // z climbs evenly from -1 while the angle advances by 2.4 radians, which spreads the points
    // over the whole sphere. Its radius is 1 and its centre the origin, so the points serve as
    // their own normals.
    const double z = -1 + i / 250.0, angle = 2.4 * i;
    sphere.push_back({std::sqrt(1 - z * z) * std::cos(angle), std::sqrt(1 - z * z) * std::sin(angle), z});
  }
  EXPECT_EQ(FitSurface(sphere, sphere, 0.01).status, Status::NotWithinTolerance);
}

}  // namespace
