/*
 * Checks GetNearestPoints for triangles, solids and meshes against distances found in another way.
 * Pairs of random triangles are compared with GetExactDistance, solids with distances worked out
 * by hand, and meshes with the least distance over all pairs of their triangles, which builds on
 * the first check. These three tests also want the two returned points to lie as far apart as the
 * returned distance says. The last test compares processor times to see how the search grows with
 * the number of triangles.
 */
#include "collision/checking/krshape.h"

#include <gtest/gtest.h>

#include <ctime>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"

namespace dt {
namespace {

using Triangle = cadcam::krTriangleCorners;

// The seed is fixed, so a test draws the same shapes on each run and a failing round can be found
// again by its i. Braces are evaluated from left to right, which also settles the order of the
// draws.
class RandomShapes {
 public:
  double Draw(double from, double to) { return std::uniform_real_distribution(from, to)(random_); }
  Point DrawPoint(double size) { return {Draw(-size, size), Draw(-size, size), Draw(-size, size)}; }
  Triangle DrawTriangle(double size) {
    const Point middle = DrawPoint(5);
    return {middle + DrawPoint(size), middle + DrawPoint(size), middle + DrawPoint(size)};
  }
  Placement DrawPlacement(double size) {
    Placement placement;
    placement.SetRotationAroundAxis(DrawPoint(1).Normalized(), Draw(0, 360));
    placement.SetColumn(3, DrawPoint(size));
    return placement;
  }

 private:
  std::mt19937 random_{1};
};

double GetDistance(const Point& a, const Point& b, const Point& c, const Point& d) {  // of two segments
  const Point u = b - a, v = d - c, w = a - c;
  const double uu = u.Dot(u), uv = u.Dot(v), vv = v.Dot(v), uw = u.Dot(w), vw = v.Dot(w);
  // The best place on ab if both were endless lines, moved into the segment.
  const double s = std::clamp((uv * vw - vv * uw) / (uu * vv - uv * uv), 0.0, 1.0);
  const double t = std::clamp((uv * s + vw) / vv, 0.0, 1.0);
  // Once t has been moved into its segment, s may no longer fit. With ab from (0,0,0) to (10,0,0)
  // and cd from (4,1,0) to (6,3,0), s is 0.3 and t is -0.5, so 0; only the second look gives 0.4
  // and the distance 1 instead of 1.41.
  const double again = std::clamp((uv * t - uw) / uu, 0.0, 1.0);
  return (w + u * again - v * t).Length();
}

// The ends have to lie on different sides of the triangle's plane, and the line has to pass its
// three edges in the same sense. A triangle whose first two corners are equal gives 0 for both
// ends, so nothing cuts it.
bool Cuts(const Point& a, const Point& b, const Triangle& t) {
  const auto side = [](const Point& p, const Point& q, const Point& r, const Point& s) {
    return (q - p).Cross(r - p).Dot(s - p) > 0;
  };
  const bool first = side(a, b, t.p0, t.p1);
  return side(t.p0, t.p1, t.p2, a) != side(t.p0, t.p1, t.p2, b) && first == side(a, b, t.p1, t.p2) &&
         first == side(a, b, t.p2, t.p0);
}

// Corners against faces, and edges against edges.
double GetExactDistance(const Triangle& a, const Triangle& b) {
  const Point p[] = {a.p0, a.p1, a.p2}, q[] = {b.p0, b.p1, b.p2};
  double distance = 1e308;
  for (int i = 0; i < 3; ++i) {
    // Triangles that pass through each other can have all corners and edges well apart, so this is
    // asked before the distances count.
    if (Cuts(p[i], p[(i + 1) % 3], b) || Cuts(q[i], q[(i + 1) % 3], a)) return 0;
    distance = std::min({distance, Distance(p[i], cadcam::ClosestPointOnTriangle3d(b, p[i])),
                         Distance(q[i], cadcam::ClosestPointOnTriangle3d(a, q[i]))});
    for (int j = 0; j < 3; ++j) {
      // The old distance comes first: a result that is no number, as from an edge without length,
      // compares false and leaves it as it was.
      distance = std::min(distance, GetDistance(p[i], p[(i + 1) % 3], q[j], q[(j + 1) % 3]));
    }
  }
  return distance;
}

TEST(DtShape, DistanceOfTriangles) {
  RandomShapes random;
  int meeting = 0;
  for (int i = 0; i < 20000; ++i) {
    // Every third b is tiny. Below, every fifth b shrinks to a segment, and every seventh a has
    // its corners on one line.
    Triangle a = random.DrawTriangle(3), b = random.DrawTriangle(i % 3 ? 3 : 0.01);
    if (i % 5 == 0) b.p0 = b.p1;
    if (i % 7 == 0) a.p2 = a.p0 + (a.p1 - a.p0) * 0.3;
    const krNearestPoints nearest = GetNearestPoints(a, b, 1e308);
    const double expected = GetExactDistance(a, b);
    ASSERT_NEAR(nearest.distance, expected, 1e-8) << i;
    ASSERT_NEAR(Distance(nearest.a, nearest.b), expected, 1e-8) << i;
    meeting += expected == 0;
    // With a limit below the true distance the answer may differ from it, but must stay above the
    // limit. For triangles that meet the limit is -1e-6.
    ASSERT_GT(GetNearestPoints(a, b, expected * 0.9 - 1e-6).distance, expected * 0.9 - 1e-6);
  }
  // Otherwise the case of distance 0 would hardly have been tried.
  EXPECT_GT(meeting, 100);
}

TEST(DtShape, DistanceOfSolids) {
  const auto at = [](const Point& p) {
    Placement placement;
    placement.SetColumn(3, p);
    return placement;
  };
  const krShape ball = CreateSphere(1), disc = CreateCylinder(5, 0), torus = CreateMinkowskiSum(disc, ball);
  // As the distances show, boxes are given by full edge lengths, and cylinders and cones stand
  // along y with their middle at the place. The box reaches 1 and 2 from (4, 6, 0), which leaves 3
  // and 4 to the origin, so 5, less the ball's radius 4.
  const struct {
    const char* name;
    krShape shape;
    Point place;
    double distance;  // from a ball of radius 1 at the origin
  } cases[] = {
      {"ball", ball, {0, 3, 4}, 3},
      {"ball inside", CreateSphere(4), {1, 0, 0}, 0},
      {"box beside its edge", CreateBox({2, 4, 6}), {4, 6, 0}, 4},
      {"cylinder over its end", CreateCylinder(3, 10), {1, 8, 1}, 2},
      {"cylinder beside", CreateCylinder(3, 10), {6, 2, 8}, 6},
      {"cone under its tip", CreateCone(3, 4), {0, -5, 0}, 2},
      {"cone over its base", CreateCone(3, 4), {0, 5, 0}, 2},
      {"point", CreateSegment({1, 2, 2}, {1, 2, 2}), {0, 0, 0}, 2},
      {"segment", CreateSegment({-9, 0, 0}, {9, 0, 0}), {3, 3, 4}, 4},
      {"filled torus beside", torus, {10, 0, 0}, 3},
      {"filled torus over its middle", torus, {1, 4, 0}, 2},
      {"hull of two balls",
       CreateHull(ball, CreateMinkowskiSum(ball, CreateSegment({8, 0, 0}, {8, 0, 0}))),
       {-4, 5, 0},
       3},
  };
  for (const auto& [name, shape, place, distance] : cases) {
    const auto nearest = GetNearestPoints({ball, Placement()}, {shape, at(place)});
    EXPECT_NEAR(nearest.distance, distance, 1e-6) << name;
    EXPECT_NEAR(Distance(nearest.a, nearest.b), distance, 1e-6) << name;
  }
}

std::vector<Triangle> GetTriangles(const cadcam::krTMesh<double>& mesh) {
  std::vector<Triangle> triangles;
  for (const auto& [v, normals, normal] : mesh.GetTriangles()) {
    const auto& points = mesh.GetPoints();
    triangles.push_back({points[v[0]], points[v[1]], points[v[2]]});
  }
  return triangles;
}

// Two tori in all positions, against each pair of triangles; and a ball against one.
TEST(DtShape, DistanceOfMeshes) {
  RandomShapes random;
  const auto triangles = GetTriangles(cadcam::test::MakeTorus(24, 12));
  const krShape torus(triangles), ball = CreateSphere(1.5);
  int meeting = 0;
  for (int i = 0; i < 20; ++i) {
    const Placement a = random.DrawPlacement(12), b = random.DrawPlacement(12);
    // The triangle comes by value, so that the unplaced one can be used again in the next round.
    const auto place = [&](Triangle triangle, const Placement& placement) {
      for (Point* p : {&triangle.p0, &triangle.p1, &triangle.p2}) p->Transform(placement);
      return triangle;
    };
    double expected = 1e308, fromBall = 1e308;
    for (const Triangle& triangle : triangles) {
      const Triangle placed = place(triangle, a);
      const Point centre = b.GetColumn(3);
      // Below 0 where the ball reaches through the surface; this is cut to 0 before it is
      // compared.
      fromBall = std::min(fromBall, Distance(cadcam::ClosestPointOnTriangle3d(placed, centre), centre) - 1.5);
      for (const Triangle& other : triangles) {
        // The least distance so far is the limit. Pairs farther apart come back with more than
        // that, so they can't change the minimum.
        expected = std::min(expected, GetNearestPoints(placed, place(other, b), expected).distance);
      }
    }
    const auto nearest = GetNearestPoints({torus, a}, {torus, b});
    EXPECT_NEAR(nearest.distance, expected, 1e-8);
    EXPECT_NEAR(Distance(nearest.a, nearest.b), expected, 1e-8);
    EXPECT_NEAR(GetNearestPoints({ball, b}, {torus, a}).distance, std::max(0.0, fromBall), 1e-6);
    if (expected > 0.1) {
      EXPECT_GE(GetNearestPoints({torus, a}, {torus, b}, expected / 2).distance, expected / 2);
    }
    meeting += expected == 0;
  }
  EXPECT_GT(meeting, 1);
}

// Every triangle of one plate is as near to the other plate as all others: that must not lead to all pairs.
TEST(DtShape, TimeForFlatFacesGrowsWithTheirTriangles) {
  constexpr double kSize = 100, kDistance = 50;
  // A plate of n by n squares has 2n² triangles: 800 for 20 and 7200 for 60.
  const auto getProcessorTime = [&](int squares) {
    std::vector<Triangle> plate;
    const auto get = [&](int i, int j) { return Point(i * kSize / squares, j * kSize / squares, 0); };
    for (int i = 0; i < squares; ++i) {
      for (int j = 0; j < squares; ++j) {
        plate.push_back({get(i, j), get(i + 1, j), get(i + 1, j + 1)});
        plate.push_back({get(i, j), get(i + 1, j + 1), get(i, j + 1)});
      }
    }
    const krShape shape(plate);
    Placement above;
    above.SetColumn(3, {0, 0, kDistance});
    std::clock_t least = std::numeric_limits<std::clock_t>::max();
    for (int i = 0; i < 3; ++i) {
      // Processor time leaves out waiting for other programs, and the least of three runs leaves
      // out most other disturbance.
      const std::clock_t start = std::clock();
      EXPECT_EQ(GetNearestPoints({shape, Placement()}, {shape, above}).distance, kDistance);
      least = std::min(least, std::clock() - start);
    }
    return least;
  };
  // Time in step with the triangles would grow 9 times, time for all pairs 81 times. The bound
  // lies between them, with room for noise.
  EXPECT_LT(getProcessorTime(60), 25 * getProcessorTime(20));  // 9 times as many triangles
}

}  // namespace
}  // namespace dt
