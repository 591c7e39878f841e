/*
 * Compares the outline of meshes laid flat with areas that can be worked out by hand. A table
 * covers closed shapes, loose triangles, overlaps, gaps and added lines, and a second test adds a
 * thin spike to a square and looks how far the outline still reaches.
 */
#include "meshtools/calcmeshoutline.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

// Squares of 2 with a corner at each place, every second one looking down.
Mesh MakeSquares(const std::vector<Point>& places) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const Point& place : places) {
    const auto a = static_cast<uint32_t>(points.size());
    for (const auto& [x, y] : {std::pair(0, 0), {2, 0}, {2, 2}, {0, 2}})
      points.push_back(place + Point(x, y, 0));
    // Four points per square make a 0, 4, 8 and so on, so the remainder alternates between 0 and 4
    // and turns every second square over.
    if (a % 8 == 0)
      triangles.insert(triangles.end(), {{a, a + 1, a + 2}, {a, a + 2, a + 3}});
    else
      triangles.insert(triangles.end(), {{a, a + 2, a + 1}, {a, a + 3, a + 2}});
  }
  return Mesh(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
}

TEST(CalcMeshOutline, CoversWhatTheTrianglesDo) {
  constexpr double kPi = std::numbers::pi;
  const auto alongX = [](const Point& p) { return PlanePoint(p.y, p.z); };
  const Mesh torus = cadcam::test::MakeTorus(240, 120, 10, 3);
  // A ring counts as two polygons, the outer line and the hole. From the side, the torus is a
  // rectangle of 20 by 6 with two half circles of radius 3. The overlap is 4 + 4 - 1 = 7; the
  // closed gap adds 0.1 * 2. The line leaves the square at x = 2 and runs for 5 more, which adds
  // about 0.5 at a width of 0.1.
  const struct {
    const char* name;
    Mesh mesh;
    krMeshOutlineOptions options;
    size_t polygons;
    double area;
  } cases[] = {
      {"torus from above", torus, {}, 2, kPi * (13 * 13 - 7 * 7)},
      {"torus from the side", torus, {.toPlane = alongX}, 1, 20 * 6 + kPi * 9},
      {"triangle by triangle", cadcam::test::MakeSoup(cadcam::test::MakeTorus(60, 20)), {}, 2, 0},
      {"triangles that were rounded one by one",
       cadcam::test::RoundApart(torus, 1e-6),
       {},
       2,
       kPi * (13 * 13 - 7 * 7)},
      {"overlap", MakeSquares({{0, 0, 0}, {1, 1, 5}}), {}, 1, 7},
      {"apart", MakeSquares({{0, 0, 0}, {2.1, 0, 5}}), {}, 2, 8},
      {"gap closed", MakeSquares({{0, 0, 0}, {2.1, 0, 5}}), {.gapWidth = 0.1}, 1, 8.2},
      {"line", MakeSquares({{0, 0, 0}}), {.gapWidth = 0.1, .lines = {{{1, 1}, {5, 1}, {5, 3}}}}, 1, 4.505},
      {"nothing", Mesh(measures::krUnitsFactory::Metric), {}, 0, 0},
  };
  for (const auto& row : cases) {
    const auto outline = CalcMeshOutline(row.mesh, row.options);
    EXPECT_EQ(outline.size(), row.polygons) << row.name;
    double area = 0;
    // Holes count as negative, so the sum is the area covered.
    for (const auto& polygon : outline) area += polygon.SignedArea();
    // An area of 0 in the table means that only the number of polygons is checked.
    if (row.area > 0) {
      EXPECT_NEAR(area / row.area, 1, 0.002) << row.name;
    }
  }
}

TEST(CalcMeshOutline, CutsSpikesOff) {
  // Two thin triangles stick out of a square, one as wide as the gaps may be and one wider.
  Mesh mesh = MakeSquares({{0, 0, 0}});
  const auto getHeight = [&](double width) {
    std::vector<Point> points = std::as_const(mesh).GetPoints();
    auto triangles = std::as_const(mesh).GetTriangles();
    // The foot lies 0.1 below the upper edge of the square, so the spike overlaps it. A height of
    // 2 then means that the spike is gone, and 9 that its tip is kept.
    points.insert(points.end(), {{1, 1.9, 0}, {1 + width, 1.9, 0}, {1 + width / 2, 9, 0}});
    triangles.push_back({4, 5, 6});
    const auto outline =
        CalcMeshOutline(Mesh(std::move(points), std::move(triangles), mesh.GetUnits()), {.gapWidth = 0.1});
    return outline.at(0).GetBoundingBox().max.y;
  };
  EXPECT_NEAR(getHeight(0.05), 2, 0.1);
  EXPECT_NEAR(getHeight(0.5), 9, 0.1);
}

}  // namespace
}  // namespace meshtools
