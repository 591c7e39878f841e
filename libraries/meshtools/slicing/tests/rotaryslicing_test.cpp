/*
 * Cuts rough tori, single triangles and a ball along a profile turned about an axis, and checks
 * the lines found against plain reckoning with radius and height. The first three tests take the
 * points found back into the cylindrical space and measure their distance from the profile; the
 * last one counts lines and points. Seeds are fixed and traced, so a failing case can be run
 * again.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/orientmesh.h"
#include "meshtools/slicing/krpolylinecreationstrategy.h"
#include "meshtools/slicing/krsilhouetteintersectfinder.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using Profile = cadcam::kr2dPolyLine<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// Interpolates on the first segment that reaches the height, so heights must rise from point to
// point: between (4, 0) and (8, 4), height 1 gives 4 + 4 * 1 / 4 = 5. Below the first point the
// first segment goes on; above the last point its radius stays.
double GetRadiusAt(const Profile& profile, double height) {
  const auto& points = profile.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) {
    if (points[i].y < height) continue;
    const auto &a = points[i - 1], &b = points[i];
    return a.x + (b.x - a.x) * (height - a.y) / (b.y - a.y);
  }
  return points.back().x;
}

// Projects the place onto each segment and clamps the foot to the segment's ends. From (5, 0) to
// (20, 0), radius 22 at height 0 has part 17 * 15 / 225 = 1.13, clamped to 1, hence the distance
// 2. Each segment needs a length, as its square is the divisor.
double GetDistance(const Profile& profile, const cadcam::krTCylPoint<double>& place) {
  double nearest = 1e308;
  for (size_t i = 1; i < profile.GetPoints().size(); ++i) {
    const auto &a = profile.GetPoints()[i - 1], way = profile.GetPoints()[i] - a;
    const cadcam::krTPoint2d<double> p(place.radius, place.height);
    const double part = std::clamp((p - a).Dot(way) / way.SquaredLength(), 0.0, 1.0);
    nearest = std::min(nearest, Distance(p, a + way * part));
  }
  return nearest;
}

// A torus of 10 and 3 mm with a rough surface, and an axis that lies anyhow.
struct Case {
  explicit Case(int seed, uint32_t density = 1) : random(seed) {
    Mesh torus = cadcam::test::MakeTorus(24 * density, 12 * density);
    torus.ChangePoints([&](auto& points) {
      for (Point& point : points) point += Point(Any(0.3), Any(0.3), Any(0.3)) * (1.0 / density);
    });
    mesh = CreateOpenMesh(torus, false);
    space = Space({Any(3), Any(3), Any(3)}, {Any(1), Any(1), Any(1)});
  }
  double Any(double limit) { return std::uniform_real_distribution<double>(-limit, limit)(random); }

  std::mt19937 random;
  misc::krAutoPointer<cadcam::krOpenMesh> mesh;
  Space space;
};

TEST(SilhouetteIntersection, EachEdgeBetweenTheSidesIsCutOnce) {
  for (int seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    Case test(seed);
    Profile profile;
    const bool isFalling = seed % 2;
    // Heights are 4 apart and move by at most 1.9, so they rise by at least 0.2 each time, as
    // GetRadiusAt needs.
    for (int i = -6; i <= 6; ++i) profile.AddPoint({8 + test.Any(4), i * 4 + test.Any(1.9)});
    Profile given = profile;
    // Only the profile under test is turned round; the rising one stays for GetRadiusAt.
    if (isFalling) std::reverse(given.GetPoints().begin(), given.GetPoints().end());

    std::vector<CutLinePoint> found;
    for (const CutLine& line :
         krSilhouetteIntersectFinder(*test.mesh, test.space, true).FindIntersections(given, {})) {
      EXPECT_TRUE(IsClosed(line));
      // A closed line repeats its first point at the end, which would count one cut twice.
      found.insert(found.end(), line.begin(), line.end() - 1);
    }
    size_t expected = 0;
    const std::vector<krMonotonicPiece> pieces = krMonotonic2dPolylineSplitter::Split(given);
    const krContourPrimitiveIndicesFinder finder(pieces.at(0));
    for (const auto edge : test.mesh->edges()) {
      Point ends[2], local[2];
      bool isInside[2];
      for (int i = 0; i < 2; ++i) {
        const auto& p = test.mesh->point(i ? edge.v1() : edge.v0());
        ends[i] = {p[0], p[1], p[2]};
        const auto place = test.space.ToCylindrical(ends[i]);
        isInside[i] = place.radius < GetRadiusAt(profile, place.height);
        local[i] = {place.radius * std::cos(place.angle), place.radius * std::sin(place.angle), place.height};
        EXPECT_EQ(finder.ClassifyPoint(local[i]).isOnAxisSide, isInside[i]);
      }
      const Point way = ends[1] - ends[0];
      const auto onEdge = std::count_if(found.begin(), found.end(), [&](const CutLinePoint& point) {
        const double part = (point.position - ends[0]).Dot(way) / way.SquaredLength();
        return part >= 0 && part <= 1 && Distance(point.position, ends[0] + way * part) < 1e-9;
      });
      // A count is compared with a truth value: exactly one point if the ends lie on different
      // sides, otherwise none.
      EXPECT_EQ(onEdge, isInside[0] != isInside[1]);
      expected += isInside[0] != isInside[1];
      if (isInside[0] == isInside[1]) continue;
      const auto cut = finder.FindCutPoint(local[0], finder.ClassifyPoint(local[0]), local[1],
                                           finder.ClassifyPoint(local[1]));
      ASSERT_TRUE(cut);
      // The part is a fraction of the edge and thus the same in both frames, so it may be applied
      // to the ends in the space of the mesh.
      const auto place = test.space.ToCylindrical(ends[0] + way * cut->part);
      EXPECT_NEAR(place.radius, GetRadiusAt(profile, place.height), 1e-9);
    }
    // Catches points that lie on no edge, which the counts above would miss.
    EXPECT_EQ(found.size(), expected);
    for (const CutLinePoint& point : found) {
      const auto place = test.space.ToCylindrical(point.position);
      EXPECT_LT(GetDistance(profile, place), 1e-9);
      // The index counts segments of the profile as given, so a falling one has its higher end
      // first.
      const auto &a = given.GetPoints()[point.lineIndex], &b = given.GetPoints()[point.lineIndex + 1];
      EXPECT_LE(std::min(a.y, b.y), place.height + 1e-9);
      EXPECT_GE(std::max(a.y, b.y), place.height - 1e-9);
      EXPECT_NEAR(point.normal.Length(), 1, 1e-9);
    }
  }
}

// Single triangles beside the ends of a profile, whose first and last segment tell sides beyond them, too.
TEST(SilhouetteIntersection, LinesEndWhereTheProfileOrTheTriangleEnds) {
  std::mt19937 random(1);
  const auto any = [&](int low, int high) {
    return static_cast<double>(low + static_cast<int>(random() % (high - low + 1)));
  };
  const Space space({}, {0, 0, 1});
  size_t cuts = 0;
  for (int i = 0; i < 20000; ++i) {
    std::vector<Point> corners;
    for (int k = 0; k < 3; ++k) corners.emplace_back(any(-25, 25), any(-25, 25), any(-5, 25));
    Profile profile{{5, 0}, {20, 0}, {20, 20}};
    // The random corners are drawn before they are replaced, so this fixed case doesn't shift the
    // ones after it.
    if (i == 0) corners = {{24, 4, 16}, {2, 1, -1}, {13, -5, 15}};
    // The three ranges of heights don't overlap, so these profiles rise by at least 1 per segment.
    if (i % 2) profile = {{any(1, 20), any(-3, 5)}, {any(1, 20), any(6, 12)}, {any(1, 20), any(13, 20)}};
    if (cadcam::GetFaceNormal(corners[0], corners[1], corners[2]).Length() < 1) continue;
    SCOPED_TRACE(i);
    const Mesh triangle(Mesh::Points(corners), {{0, 1, 2}}, measures::krUnitsFactory::Metric);
    const auto mesh = CreateOpenMesh(triangle, false);
    for (const CutLine& line : krSilhouetteIntersectFinder(*mesh, space).FindIntersections(profile, {})) {
      ++cuts;
      // GetDistance stops at the ends of the profile, so a cut on the extension of its first or
      // last segment fails here.
      for (const CutLinePoint& point : line)
        EXPECT_LT(GetDistance(profile, space.ToCylindrical(point.position)), 1e-6);
    }
  }
  // Keeps the test from passing when hardly any lines are found.
  EXPECT_GT(cuts, 5000u);
}

// Profiles that turn back make several pieces, whose lines meet on the circles between them.
TEST(SilhouetteIntersection, LinesGoOnWhereTheProfileTurnsBack) {
  size_t closed = 0;
  for (int seed = 100; seed < 160; ++seed) {
    SCOPED_TRACE(seed);
    Case test(seed, 4);
    // Up, down and up again, from the axis and back to it far outside of the mesh.
    const Profile profile = {{0, -40},
                             {30, -40},
                             {30, -20},
                             {9 + test.Any(1), 3 + test.Any(2)},
                             {6, -4 + test.Any(2)},
                             {5 + test.Any(1), 20},
                             {0, 40}};
    const auto found =
        krSilhouetteIntersectFinder(*test.mesh, test.space).FindIntersections(profile, {.tolerance = 0.01});
    for (const CutLine& line : found) {
      closed += IsClosed(line);
      EXPECT_TRUE(IsClosed(line) || line.size() < 10) << "thin loops of two short lines may stay open";
      for (const CutLinePoint& point : line)
        EXPECT_LT(GetDistance(profile, test.space.ToCylindrical(point.position)), 1e-3);
    }
  }
  EXPECT_GT(closed, 60u);
}

// Puts the lower pole at index 0, the upper one at 1, and then across - 1 rings from the bottom
// up. Fans close the poles, two triangles fill each field between rings, and all face outwards. 16
// across and 32 around give 482 points and 960 triangles.
Mesh MakeBall(const Point& centre, double radius, uint32_t across, uint32_t around) {
  std::vector<Point> points = {centre - Point(0, 0, radius), centre + Point(0, 0, radius)};
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 1; i < across; ++i) {
    const double v = i * std::numbers::pi / across;
    for (uint32_t j = 0; j < around; ++j) {
      const double u = 2 * j * std::numbers::pi / around;
      points.push_back(centre +
                       Point(std::cos(u) * std::sin(v), std::sin(u) * std::sin(v), -std::cos(v)) * radius);
      // With 32 around, ring 2 starts at 34; its last point 65 is joined to 34 again, so the ring
      // closes without doubled points.
      const uint32_t a = 2 + (i - 1) * around, b = a + j, c = a + (j + 1) % around;
      if (i == 1) triangles.emplace_back(0, c, b);
      if (i + 1 == across) {
        triangles.emplace_back(b, c, 1);
      } else {
        triangles.emplace_back(b, c, c + around);
        triangles.emplace_back(b, c + around, b + around);
      }
    }
  }
  return Mesh(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
}

// An undercut profile can pass an edge of a coarse mesh twice.
TEST(SilhouetteIntersection, LinesDontGoToAndFroOverAnEdge) {
  krPolylineOffsetStrategy strategy;
  strategy.SetInput({.floor = misc::MakeAutoPointer<Profile>(Profile{{10, -50}, {10, 5}, {16, 3}, {16, 50}}),
                     .shroud = {},
                     .tolerance = 0.01});
  const auto mesh = CreateOpenMesh(MakeBall({2, 0, 4}, 17, 16, 32), false);
  const auto lines = krSilhouetteIntersectFinder(*mesh, Space({}, {0, 0, 1}))
                         .FindIntersections(*strategy.Offset(0.3), {.tolerance = 0.01});
  EXPECT_EQ(lines.size(), 2u);
  for (const CutLine& line : lines) {
    EXPECT_TRUE(IsClosed(line));
    // A line that runs to and fro can still be closed, so its number of points is bounded as well.
    EXPECT_LT(line.size(), 200u);
  }
}

}  // namespace
}  // namespace meshtools
