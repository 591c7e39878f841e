/*
 * Checks the nearest point on a triangle, on several meshes and in a tree of boxes against slower
 * or known answers. SearchTriangle approximates the nearest point without any case distinction and
 * so confirms ClosestPointOnTriangle3d, which in turn serves to try all triangles one by one and
 * confirm krDistToolMeshPoint. The last tests cover flat triangles, no meshes at all and
 * coordinates that aren't finite.
 */
#include "cadcam/mesh/krdisttoolmeshpoint.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/spatial/krnearesttree.h"
#include "misc/tests/childprocess.h"
#include "misc/threads/krparallelfor.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;
using Mesh = krTMesh<double>;

// The nearest point found by descending through ever finer barycentric grids: the distance is convex.
Point SearchTriangle(const krTriangleCorners& t, const Point& p) {
  // (0, 0) gives p0, (1, 0) gives p1 and (0, 1) gives p2; inside the triangle u and v are not
  // negative and their sum is at most 1.
  const auto at = [&](double u, double v) { return t.p0 + (t.p1 - t.p0) * u + (t.p2 - t.p0) * v; };
  double bestU = 0, bestV = 0, width = 1;
  // Each round tries 9 x 9 places around the best one so far. After 60 rounds the width has shrunk
  // to 0.7^60, about 5e-10, far below the 1e-6 that the test allows. As the distance is convex, no
  // local minimum can hold the search.
  for (int round = 0; round < 60; ++round, width *= 0.7) {
    // The centre of the grid stays fixed during a round, while the best place moves.
    const double u0 = bestU, v0 = bestV;
    for (int i = -4; i <= 4; ++i) {
      for (int j = -4; j <= 4; ++j) {
        // Limiting v to 1 - u after u is known keeps each place in the triangle, even when the
        // grid reaches beyond an edge.
        const double u = std::clamp(u0 + i * width / 4, 0.0, 1.0),
                     v = std::clamp(v0 + j * width / 4, 0.0, 1 - u);
        if (SquaredDistance(at(u, v), p) < SquaredDistance(at(bestU, bestV), p)) bestU = u, bestV = v;
      }
    }
  }
  return at(bestU, bestV);
}

TEST(ClosestPointOnTriangle3d, AgreesWithASearch) {
  std::mt19937 random(5);
  std::uniform_int_distribution<int> grid(-3, 3);
  // Whole numbers from -3 to 3 often give equal corners, corners in a line and points right on an
  // edge or in the plane, which random fractions would hardly hit.
  const auto point = [&] { return Point(grid(random), grid(random), grid(random)); };
  for (int i = 0; i < 3000; ++i) {
    const double size = i % 2 == 0 ? 1 : 1e-4;  // fine meshes have such facets
    const krTriangleCorners t{point() * size, point() * size, point() * size};
    const Point p = point() * 1.5 * size, found = ClosestPointOnTriangle3d(t, p);
    ASSERT_NEAR(Distance(found, p), Distance(SearchTriangle(t, p), p), 1e-6 * size) << i;
  }
}

TEST(ClosestPointOnTriangle3d, NamesTheRegion) {
  // Seen from above, all points but the last two lie outside. (3, 3) is beyond the slanted edge,
  // as 3 + 3 > 4, with (2, 2) nearest. (1, 0) lies right on edge 01 and still counts as the face.
  const krTriangleCorners t{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}};
  const std::pair<Point, krTriangleRegion> cases[] = {
      {{-1, -1, 2}, krTriangleRegion::Vertex0}, {{6, -1, 2}, krTriangleRegion::Vertex1},
      {{-1, 6, 2}, krTriangleRegion::Vertex2},  {{1, -1, 2}, krTriangleRegion::Edge01},
      {{3, 3, 2}, krTriangleRegion::Edge12},    {{-1, 1, 2}, krTriangleRegion::Edge20},
      {{1, 1, 2}, krTriangleRegion::Face},      {{1, 0, 2}, krTriangleRegion::Face}};
  for (const auto& [p, region] : cases)
    EXPECT_EQ(ClassifyPointToTriangle3d(t, p), region) << p.x << " " << p.y;
  // With all corners in one place, that place is the answer.
  EXPECT_EQ(ClosestPointOnTriangle3d({{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}, {5, 5, 5}), Point(1, 1, 1));
  // The corners at the ends of the list are equal, so an edge of some length decides.
  EXPECT_EQ(ClosestPointOnTriangle3d({{0, 0, 0}, {2, 0, 0}, {0, 0, 0}}, {1, 3, 0}), Point(1, 0, 0));
}

TEST(krDistToolMeshPoint, FindsTheNearestTriangleOfAllMeshes) {
  // The tori have 1600 and 192 triangles. The tool numbers them through all meshes in the order
  // given, so 1600 is the first triangle of the small one; the list below has the same order.
  const Mesh torus = test::MakeTorus(40, 20), small = test::MakeTorus(12, 8, 3, 1);
  const distTool::krDistToolMeshPoint tool({{7, &torus}, {900, &small}});
  std::vector<krTriangleCorners> triangles;
  for (const Mesh* mesh : {&torus, &small}) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      triangles.push_back(
          {mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1), mesh->GetTrianglePoint(i, 2)});
    }
  }
  std::mt19937 random(6);
  std::uniform_real_distribution<double> at(-15, 15);
  std::vector<Point> points(1500);
  for (Point& p : points) p = {at(random), at(random), at(random) / 3};
  // Lies exactly on a corner, where the distance is 0 and several triangles are equally near.
  points.push_back(torus.GetPoints()[5]);
  std::vector<distTool::krDistToolMeshPoint::Result> results(points.size());
  // The results have their full size beforehand and each call writes only its own, so this also
  // tests searches from several threads at once.
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(points.size()),
                      [&](int32_t i) { results[i] = tool.FindClosest(points[i]); });
  for (size_t i = 0; i < points.size(); ++i) {
    const auto distanceTo = [&](size_t t) {
      return Distance(ClosestPointOnTriangle3d(triangles[t], points[i]), points[i]);
    };
    double best = 1e308;
    for (size_t t = 0; t < triangles.size(); ++t) best = std::min(best, distanceTo(t));
    const auto& result = results[i];
    ASSERT_NEAR(result.distance, best, 1e-12);
    // Checks the distance of the triangle found, not its number, since triangles with a common
    // edge or corner can be equally near.
    ASSERT_NEAR(distanceTo(result.triangle), best, 1e-12);
    ASSERT_EQ(result.meshKey, result.triangle < torus.GetNumberOfTriangles() ? 7 : 900);
    ASSERT_NEAR(Distance(result.closest, points[i]), best, 1e-12);
    Point corner, p1, p2;
    tool.GetTriangleCorners(result.triangle, corner, p1, p2);
    ASSERT_EQ(corner, triangles[result.triangle].p0);
  }
  // On a corner that six triangles share the first of them is the answer.
  size_t first = 0;
  // The point is a copy of a corner, so comparing exactly finds it and the loop ends inside the
  // list.
  while (triangles[first].p0 != points.back() && triangles[first].p1 != points.back() &&
         triangles[first].p2 != points.back())
    ++first;
  EXPECT_EQ(results.back().triangle, first);
  EXPECT_EQ(results.back().distance, 0);
}

TEST(krDistToolMeshPoint, AnswersWithoutUsableTriangles) {
  // The triangle is only the edge from (1, 2, 3) to (4, 2, 3) and has no direction of its own. The
  // normal expected below is thus the stored one, unchanged and not scaled to length 1.
  const Mesh flat({{1, 2, 3}, {4, 2, 3}}, {{0, 1, 1, {0, 0, 9}}}, measures::krUnitsFactory::Metric);
  const auto result = distTool::krDistToolMeshPoint({{3, &flat}}).FindClosest({1, 2, 5});
  EXPECT_EQ(result.distance, 2);
  EXPECT_EQ(result.closest, Point(1, 2, 3));
  EXPECT_EQ(result.normal, Point(0, 0, 9));
  EXPECT_EQ(result.meshKey, 3);
  // Without any mesh the distance is that to the origin: the root of 9 + 16 is 5.
  EXPECT_EQ(distTool::krDistToolMeshPoint({}).FindClosest({3, 4, 0}).distance, 5);
}

TEST(krDistToolMeshPoint, LeavesOutWhatIsNotFinite) {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN(), kFar = HUGE_VAL;
  // The assertion ends the process, so it must happen in a child, whose output is then searched
  // for it.
  const std::string end = CallInChildProcess([] { distTool::krDistToolMeshPoint({{1, nullptr}}); });
  EXPECT_NE(end.find("KR_ASSERT"), std::string::npos) << end;

  Mesh mesh = test::MakeSoup(test::MakeTorus(6, 3));
  mesh.ChangePoints([&](auto& points) {
    // Each fifth point becomes infinite, up to the last three. These belong to the last triangle,
    // since in a soup each has points of its own, so at least this one can be found.
    for (size_t i = 0; i < points.size() - 3; i += 5) points[i].x = kFar;
  });
  const size_t last = mesh.GetNumberOfTriangles() - 1;
  const Point corner = mesh.GetTrianglePoint(last, 0);
  // Starting right on a finite corner, the search must return just this corner, although many
  // other triangles have no usable box.
  EXPECT_EQ(distTool::krDistToolMeshPoint({{1, &mesh}}).FindClosest(corner).closest, corner);

  for (const double odd : {kNone, kFar}) {
    // The tree is built anew with 1 to 9 boxes, so that small trees of different shape are tried.
    // From a place that isn't finite no box may be visited, even with a limit of 1e300.
    std::vector<krNearestTree::Box> boxes;
    for (int i = 0; i < 9; ++i) {
      boxes.push_back({Point(i, 0, 0), Point(i + 1, 1, 1)});
      uint32_t count = 0;
      krNearestTree(boxes).Visit({odd, 0, 0}, 1e300, [&](uint32_t place) {
        ++count;
        EXPECT_LT(place, boxes.size());
        return 1e300;
      });
      EXPECT_EQ(count, 0u);
    }
  }
}

}  // namespace
