/*
 * Checks that RebuildMesh makes closed surfaces from meshes with holes, repeated triangles,
 * touching parts or hollows, and that the loops of FindCellLoops fit into single cells. Results
 * are judged by whether they are closed, by their signed volume and, for the torus, by the
 * distance of their points from the ideal surface. CutHole opens a torus at a chosen place, and
 * gapTolerance decides whether such a hole gets closed.
 */
#include "meshtools/rebuildmesh.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/shapes/convexhulltriangles.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;

constexpr double kRadius = 10, kTubeRadius = 4;
// The volume of the smooth torus, about 3158. The tolerance of 3 % below also covers what its
// facets cut off.
constexpr double kVolume = 2 * std::numbers::pi * std::numbers::pi * kRadius * kTubeRadius * kTubeRadius;

// Without the triangles whose first corner lies in a box.
Mesh CutHole(Mesh mesh, const Point& min, const Point& max) {
  // A copy, because it is read while the mesh is being changed. Points that lose all their
  // triangles stay in the mesh.
  const std::vector<Point> points = std::as_const(mesh).GetPoints();
  mesh.ChangeTriangles([&](auto& triangles) {
    std::erase_if(triangles, [&](const auto& triangle) {
      const Point& p = points[triangle.vertices[0]];
      return p.x > min.x && p.y > min.y && p.z > min.z && p.x < max.x && p.y < max.y && p.z < max.z;
    });
  });
  return mesh;
}

TEST(RebuildMesh, ClosesHoles) {
  const Mesh torus = cadcam::test::MakeTorus(180, 80, kRadius, kTubeRadius);
  // The hole on top is about 2 by 2, or 2.8 from corner to corner, so a tolerance of 3 bridges it
  // and 0.5 doesn't. The slit is about 0.8 wide and 8 long, so 1.5 reaches across it but not along
  // it.
  const struct {
    const char* name;
    Mesh mesh;
    krRebuildOptions options;
    bool isClosed;
  } cases[] = {
      {"no hole", torus, {.distance = 0.7}, true},
      {"soup", cadcam::test::MakeSoup(torus), {.distance = 0.7}, true},
      {"repeated and turned triangles", cadcam::test::Damage(torus), {.distance = 0.7}, true},
      {"hole on top", CutHole(torus, {9, -1, 3}, {11, 1, 5}), {.distance = 0.7, .gapTolerance = 3}, true},
      {"both ways",
       CutHole(torus, {9, -1, 3}, {11, 1, 5}),
       {.distance = 0.7, .gapTolerance = 3, .keepDirection = false},
       true},
      // A slit that is long along x: sections that run in it are closed from the sides.
      {"slit", CutHole(torus, {6, -0.4, 0}, {14, 0.4, 5}), {.distance = 0.7, .gapTolerance = 1.5}, true},
      {"too wide", CutHole(torus, {9, -1, 3}, {11, 1, 5}), {.distance = 0.7, .gapTolerance = 0.5}, false},
  };
  for (const auto& row : cases) {
    const Mesh rebuilt = RebuildMesh(row.mesh, row.options);
    const auto measures = cadcam::test::Measure(rebuilt);
    EXPECT_EQ(measures.closed, row.isClosed) << row.name;
    EXPECT_NEAR(measures.volume / kVolume, 1, 0.03) << row.name;
    // The inner hypot is the distance from the axis, the outer one that from the circle inside the
    // tube: (10, 0, 4.2) lies 4.2 from the circle and 0.2 off the surface. The limit is half the
    // distance of 0.7.
    for (const Point& p : rebuilt.GetPoints())
      EXPECT_LT(std::abs(std::hypot(std::hypot(p.x, p.y) - kRadius, p.z) - kTubeRadius), 0.35) << row.name;
  }
  EXPECT_EQ(RebuildMesh(Mesh(measures::krUnitsFactory::Metric), {.distance = 1}).GetNumberOfTriangles(), 0u);
  EXPECT_THROW(RebuildMesh(torus, {}), misc::krException);
  EXPECT_THROW(RebuildMesh(torus, {.distance = 1e-6}), misc::krException);
}

// Wherever the planes meet the hole.
TEST(RebuildMesh, ClosesHolesAllAround) {
  const Mesh torus = cadcam::test::MakeTorus(180, 80, kRadius, kTubeRadius);
  for (int i = 0; i < 20; ++i) {
    // Both angles are in radians, so the places wander around the ring and the tube at once. The
    // box cut out there measures 2 * sqrt(3), about 3.46, from corner to corner, less than the
    // tolerance of 4.
    const double around = i, across = 2.3 * i, radius = kRadius + kTubeRadius * std::cos(across);
    const Point middle(radius * std::cos(around), radius * std::sin(around), kTubeRadius * std::sin(across));
    const Mesh mesh = CutHole(torus, middle - Point(1, 1, 1), middle + Point(1, 1, 1));
    for (const bool keepDirection : {true, false}) {
      const Mesh rebuilt =
          RebuildMesh(mesh, {.distance = 0.7, .gapTolerance = 4, .keepDirection = keepDirection});
      EXPECT_TRUE(cadcam::test::Measure(rebuilt).closed) << i << ' ' << keepDirection;
    }
  }
}

Mesh MakeHull(const std::vector<Point>& points) {
  std::vector<Point> corners;
  cadcam::ConvexHullTriangles(points, corners, 1e-9);
  std::vector<cadcam::krTTriangle<double>> triangles;
  // Every three corners make one triangle, so triangles share no point indices even where they
  // touch.
  for (uint32_t i = 0; i < corners.size(); i += 3) triangles.emplace_back(i, i + 1, i + 2);
  return {std::move(corners), std::move(triangles), measures::krUnitsFactory::Metric};
}

// Faces at 45 degrees meet the grid in the same places as faces along the axes do.
TEST(RebuildMesh, PartsWithWholeMeasuresStayClosed) {
  const struct {
    Point size;
    double chamfer, distance;
  } cases[] = {{{30, 20, 10}, 2, 1}, {{30, 20, 10}, 2.5, 0.5}, {{12, 12, 12}, 3, 1}, {{40, 10, 10}, 2, 1}};
  for (const auto& [size, chamfer, distance] : cases) {
    std::vector<Point> points;
    for (int corner = 0; corner < 8; ++corner) {
      for (int axis = 0; axis < 3; ++axis) {
        Point& p = points.emplace_back();
        for (int i = 0; i < 3; ++i) {
          // Each corner of the box gives way to three points, one on each face that meets there.
          // With a chamfer of 2, corner 0 becomes (0, 2, 2), (2, 0, 2) and (2, 2, 0). A set bit
          // measures from the far side, so with a size of 30 along x corner 1 starts with (30, 2,
          // 2).
          const double inset = i == axis ? 0 : chamfer;
          p[i] = corner >> i & 1 ? size[i] - inset : inset;
        }
      }
    }
    const Mesh part = MakeHull(points);
    const auto before = cadcam::test::Measure(part),
               after = cadcam::test::Measure(RebuildMesh(part, {distance}));
    EXPECT_TRUE(after.closed) << size.x << ' ' << chamfer;
    EXPECT_NEAR(after.volume / before.volume, 1, 0.02) << size.x << ' ' << chamfer;
  }
}

TEST(RebuildMesh, PartsAgainstEachOtherStayWhole) {
  const Mesh cube = cadcam::test::MakeBox({10, 10, 10}, measures::krUnitsFactory::Metric);
  // The cubes touch at a whole side, at half of one and at a quarter of one, but don't overlap.
  for (const Point& move : {Point(10, 0, 0), Point(10, 5, 0), Point(5, 5, 10)}) {
    Mesh parts = cube, other = cube;
    other.ChangePoints([&](auto& points) {
      for (Point& p : points) p += move;
    });
    parts.Append(other);
    const double alone = cadcam::test::Measure(RebuildMesh(cube, {1})).volume;
    EXPECT_NEAR(cadcam::test::Measure(RebuildMesh(parts, {1})).volume, 2 * alone, 10)
        << move.x << ' ' << move.y;
  }
}

TEST(RebuildMesh, HollowsStayHollow) {
  // Turns it inside out as well.
  const auto mirror = [](Mesh mesh, const Point& corner) {
    mesh.ChangePoints([&](auto& points) {
      for (Point& p : points) p = corner - p;
    });
    return mesh;
  };
  const auto makeCube = [](double size) {
    return cadcam::test::MakeBox({size, size, size}, measures::krUnitsFactory::Metric);
  };
  Mesh part = makeCube(15);
  // Here p becomes 10 - p, which takes coordinates from 0 to 5 to the range from 5 to 10, the
  // middle of 0 to 15.
  part.Append(mirror(makeCube(5), {10, 10, 10}));
  // The mirrored part has its outer walls looking inwards and still has to come out with a
  // positive volume.
  for (const Mesh& mesh : {part, mirror(part, {})}) {
    const auto measures = cadcam::test::Measure(RebuildMesh(mesh, {.distance = 0.5}));
    EXPECT_TRUE(measures.closed);
    EXPECT_NEAR(measures.volume, 15 * 15 * 15 - 5 * 5 * 5, 30);
  }
}

TEST(RebuildMesh, LoopsStayInTheirBoxes) {
  const Mesh torus = cadcam::test::MakeTorus(180, 80, kRadius, kTubeRadius);
  size_t open = 0;
  for (const Mesh& mesh : {torus, CutHole(torus, {9, -1, 3}, {11, 1, 5})}) {
    open = 0;
    for (const krCellLoop& loop : FindCellLoops(mesh, {.distance = 1})) {
      open += !loop.isClosed;
      // Starts inverted, so that the first place sets both ends. A loop without places would leave
      // a negative extent and pass.
      Point min(1e308, 1e308, 1e308), max = -min;
      for (const auto& place : loop.places) {
        for (int axis = 0; axis < 3; ++axis) {
          min[axis] = std::min(min[axis], place.point[axis]);
          max[axis] = std::max(max[axis], place.point[axis]);
        }
      }
      for (int axis = 0; axis < 3; ++axis) EXPECT_LT(max[axis] - min[axis], 1 + 1e-9);
    }
    EXPECT_EQ(open > 0, mesh.GetNumberOfTriangles() != torus.GetNumberOfTriangles());
  }
}

}  // namespace
}  // namespace meshtools
