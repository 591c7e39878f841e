/*
 * Builds small meshes, runs the functions of krMeshFunctions on them, and checks volume, area and
 * the number of open borders against values worked out by hand or taken from an undamaged mesh.
 * MakeMesh and MakePrism turn lists of points and triangles into meshes, and Measure reads the
 * results back. ExtendMesh, FillHoles and ConnectMeshPatches change the mesh they get, so tests
 * that compare several calls make a fresh one for each. The offset functions write to a separate
 * result, which GetDistance and SamplePoints compare with the source point by point.
 */
#include "meshtools/krmeshfunctions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/spatial/closestpointontriangle.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/removenearparts.h"
#include "misc/tests/getexception.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = krMeshFunctions::Mesh;
using Triangles = std::vector<std::array<uint32_t, 3>>;

// The lists are copied into an IndexedMesh, which then writes them to the mesh that is returned.
Mesh MakeMesh(const std::vector<Point>& points, const Triangles& triangles) {
  meshtools::IndexedMesh mesh;
  mesh.points = points;
  mesh.triangles = triangles;
  const auto result = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh.WriteTo(*result);
  return result;
}

// Extrudes a polygon, counter-clockwise, whose triangles are given.
Mesh MakePrism(const std::vector<Point>& base, const Triangles& faces, double height, bool hasLid = true) {
  // The points of the lid follow those of the base in the same order, so point i of the base has
  // point i + size above it.
  std::vector<Point> points = base;
  for (const Point& p : base) points.push_back(p + Point(0, 0, height));
  const auto size = static_cast<uint32_t>(base.size());
  Triangles triangles;
  for (const auto& [a, b, c] : faces) {
    // Turned around, so that the bottom faces down while the lid keeps the order given and faces
    // up.
    triangles.push_back({a, c, b});
    if (hasLid) triangles.push_back({a + size, b + size, c + size});
  }
  // Two triangles per side, after those of bottom and lid. For a square the last side runs from 3
  // back to 0 and gives {3, 0, 4} and {3, 4, 7}.
  for (uint32_t i = 0; i < size; ++i) {
    const uint32_t next = (i + 1) % size;
    triangles.push_back({i, next, next + size});
    triangles.push_back({i, next + size, i + size});
  }
  return MakeMesh(points, triangles);
}
const std::vector<Point> kSquare{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
const Triangles kSquareFaces{{0, 1, 2}, {0, 2, 3}};

// A closed mesh has no borders, and a plain sheet has one.
struct Measures {
  double volume = 0, area = 0;
  size_t borders = 0;
};
Measures Measure(const Mesh& mesh) {
  Measures result;
  for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
    const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                c = mesh->GetTrianglePoint(i, 2);
    // Signed volume of the tetrahedron between the triangle and the origin. Over a closed mesh the
    // sum is the volume; for an open one it depends on where the origin lies.
    result.volume += a.Dot(b.Cross(c)) / 6;
    result.area += (b - a).Cross(c - a).Length() / 2;
  }
  result.borders = meshtools::FindBorders(meshtools::IndexedMesh(*mesh)).size();
  return result;
}

TEST(MeshFunctions, OffsetOfABoxGrowsRound) {
  const Mesh box = MakePrism(kSquare, kSquareFaces, 10);
  Mesh result;
  krMeshFunctions::CreateOffset(2, 0.001, box, result);
  const Measures measures = Measure(result);
  const double pi = std::numbers::pi;
  EXPECT_EQ(measures.borders, 0);
  // Box, faces, quarters of cylinders along the edges, and a ball.
  EXPECT_NEAR(measures.volume, 1000 + 6 * 200 + 12 * 10 * pi + 4 * pi * 8 / 3, 0.001 * 900);
  // Inwards, the box becomes smaller, and only its being closed is checked.
  krMeshFunctions::CreateOffset(-2, 0.001, box, result);
  EXPECT_EQ(Measure(result).borders, 0);
}

TEST(MeshFunctions, TrianglesWithoutAreaKeepMeshesClosed) {
  // The second point lies on a side of the square, but for rounding errors.
  std::vector<Point> base{{0, 0, 0}, {3.7, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  // The turn by 0.3 makes the coordinates inexact, so the triangle 0, 1, 2 is no longer exactly
  // flat. Without it the three points would lie on the line y = 0.
  for (Point& p : base)
    p = Point(std::cos(0.3), std::sin(0.3), 0) * p.x + Point(-std::sin(0.3), std::cos(0.3), 0) * p.y;
  Mesh box = MakePrism(base, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}}, 10), result;
  // The box is closed, so there is no outline to extend, and its area must stay 6 * 100.
  krMeshFunctions::ExtendMesh(3, 0.001, box);
  EXPECT_NEAR(Measure(box).area, 600, 1e-9);
  // The additional edge lies within a flat side, so the volume is that of a plain box's offset.
  krMeshFunctions::CreateOffset(2, 0.001, box, result);
  const double pi = std::numbers::pi;
  EXPECT_EQ(Measure(result).borders, 0);
  EXPECT_NEAR(Measure(result).volume, 1000 + 6 * 200 + 12 * 10 * pi + 4 * pi * 8 / 3, 0.001 * 900);
}

double GetDistance(const Mesh& mesh, const Point& p) {
  // Stays that large for a mesh without triangles, so that a comparison with a small tolerance
  // fails.
  double nearest = 1e308;
  for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
    const cadcam::krTriangleCorners corners{mesh->GetTrianglePoint(i, 0), mesh->GetTrianglePoint(i, 1),
                                            mesh->GetTrianglePoint(i, 2)};
    nearest = std::min(nearest, cadcam::Distance(p, cadcam::ClosestPointOnTriangle3d(corners, p)));
  }
  return nearest;
}

// Some points of the mesh, each moved along the normal there.
std::vector<Point> SamplePoints(const Mesh& mesh, double distance) {
  // Starts anew at each call, so equal meshes give equal points.
  std::mt19937 random(1);
  std::uniform_real_distribution<> share(0, 1);
  std::vector<Point> points;
  for (int i = 0; i < 2000; ++i) {
    // Triangles are chosen regardless of their size, so small ones get as many points as large
    // ones.
    const size_t triangle = random() % mesh->GetNumberOfTriangles();
    // From here on b and c are the sides that start at a, not corners.
    const Point a = mesh->GetTrianglePoint(triangle, 0), b = mesh->GetTrianglePoint(triangle, 1) - a,
                c = mesh->GetTrianglePoint(triangle, 2) - a;
    // Scaling by 1 - u keeps u + v at 1 or less and the point inside the triangle: with u = 0.7, v
    // is below 0.3.
    const double u = share(random), v = share(random) * (1 - u);
    points.push_back(a + b * u + c * v + b.Cross(c).Normalized() * distance);
  }
  return points;
}

TEST(MeshFunctions, ClippedOffsetKeepsItsDistance) {
  // A slot between a low and a high wall.
  const std::vector<Point> outline{{0, 0, 0},  {20, 0, 0}, {20, 14, 0}, {15, 14, 0},
                                   {13, 3, 0}, {6, 3, 0},  {6, 8, 0},   {0, 8, 0}};
  // The slot is 7 wide at its floor, so offsets of 4 from both walls run into each other there, as
  // 4 + 4 is more than 7. At 2 they still cross in the corners between walls and floor.
  const Mesh part =
      MakePrism(outline, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {0, 4, 5}, {0, 5, 6}, {0, 6, 7}}, 10);
  constexpr double kTolerance = 0.05;
  Mesh result;
  bool isClipped = false;
  for (const double distance : {2.0, 4.0, -1.5}) {
    krMeshFunctions::CreateClippedOffset(distance, kTolerance, part, isClipped, result);
    EXPECT_TRUE(isClipped);
    // One direction: no point of the result may be nearer to the part or farther from it than
    // asked.
    for (const Point& p : SamplePoints(result, 0))
      EXPECT_NEAR(GetDistance(part, p), std::abs(distance), kTolerance);
    // What lies at the distance on the right side belongs to the result.
    std::vector<Point> expected = SamplePoints(part, distance);
    // Moved points that have come too near to another face of the part are those that clipping
    // takes away. The 1e-9 spares points that are too near only by rounding.
    std::erase_if(expected, [&](const Point& p) { return GetDistance(part, p) < std::abs(distance) - 1e-9; });
    // Guards the next loop, which would pass without checking anything if no points were left.
    EXPECT_GT(expected.size(), 200);
    for (const Point& p : expected) EXPECT_LT(GetDistance(result, p), kTolerance);
  }

  // The outward offset of a convex body doesn't meet itself. The flag was true before, so this
  // call has to reset it.
  krMeshFunctions::CreateClippedOffset(2, kTolerance, MakePrism(kSquare, kSquareFaces, 10), isClipped,
                                       result);
  EXPECT_FALSE(isClipped);
  EXPECT_EQ(Measure(result).borders, 0);
}

// Nails stand just too near to two corners, and to the middle of the side that both triangles share.
TEST(MeshFunctions, ClippingEndsAtTrianglesWithoutArea) {
  constexpr double kDistance = 5, kTolerance = 0.01;
  meshtools::IndexedMesh sheet, nails;
  // The first triangle has its corners on the line y = 0 and no area. The second has 20 * 15 / 2 =
  // 150 and shares the side from x = 10 to x = 30.
  sheet.points = {{0, 0, 0}, {10, 0, 0}, {30, 0, 0}, {20, -15, 0}};
  sheet.triangles = {{0, 1, 2}, {2, 1, 3}};
  for (const Point& place : {Point(10, 0, 0), Point(20, 0, 0), Point(20, -15, 0)}) {
    // The tip is 4.9915 below the sheet, so what is nearer than 5 is a spot with a radius of about
    // 0.29. That is why hardly any of the area may be lost.
    const Point tip = place - Point(0, 0, kDistance - 0.85 * kTolerance);
    const uint32_t a = nails.AddPoint(tip), b = nails.AddPoint(tip + Point(1, 0, -5));
    // The nail widens downwards, so its tip is what comes nearest to the sheet.
    nails.triangles.push_back({a, b, nails.AddPoint(tip + Point(0, 1, -5))});
  }
  EXPECT_TRUE(meshtools::RemoveNearParts(sheet, nails, kDistance, kTolerance));
  EXPECT_NEAR(Measure(MakeMesh(sheet.points, sheet.triangles)).area, 150, 0.2);
}

// Nothing of it is clipped, so it is as closed as its source, also where that is a little hollow.
TEST(MeshFunctions, OffsetsOfToriAreClosedTori) {
  constexpr uint32_t kRound = 100, kSides = 50;
  constexpr double kRing = 10, kRadius = 4, kDistance = 2, kPi = std::numbers::pi;
  std::vector<Point> points;
  Triangles triangles;
  for (uint32_t i = 0; i < kRound; ++i) {
    for (uint32_t k = 0; k < kSides; ++k) {
      // The angle a goes around the axis and b around the tube; r is the distance from the axis.
      const double a = 2 * kPi * i / kRound, b = 2 * kPi * k / kSides, r = kRing + kRadius * std::cos(b);
      points.emplace_back(r * std::cos(a), r * std::sin(a), kRadius * std::sin(b));
      // First index of the next ring, and the next place within a ring. Both wrap to 0 after the
      // last one, which closes the torus without doubled points.
      const uint32_t next = (i + 1) % kRound * kSides, up = (k + 1) % kSides;
      triangles.push_back({i * kSides + k, next + k, next + up});
      triangles.push_back({i * kSides + k, next + up, i * kSides + up});
    }
  }
  Mesh result;
  // Starts out as true, so the check below shows that the call sets it.
  bool isClipped = true;
  krMeshFunctions::CreateClippedOffset(kDistance, 0.01, MakeMesh(points, triangles), isClipped, result);
  EXPECT_FALSE(isClipped);
  EXPECT_EQ(Measure(result).borders, 0);
  // 2 pi² R r² with the tube's radius grown from 4 to 6. The opening in the middle shrinks from 6
  // to 4 and so stays open. Half a percent covers the flat facets.
  const double volume = 2 * kPi * kPi * kRing * std::pow(kRadius + kDistance, 2);
  EXPECT_NEAR(Measure(result).volume / volume, 1, 0.005);
}

TEST(MeshFunctions, ExtendsOutlinesAndLeavesHoles) {
  Mesh square = MakeMesh(kSquare, kSquareFaces);
  krMeshFunctions::ExtendMesh(3, 0.001, square);
  // Four strips of 10 by 3 along the sides, and at the corners four quarters of a circle with
  // radius 3.
  EXPECT_NEAR(Measure(square).area, 100 + 4 * 30 + std::numbers::pi * 9, 0.05);
  EXPECT_EQ(Measure(square).borders, 1);

  // A frame: only its outer border grows.
  std::vector<Point> points = kSquare;
  // A square of 2 by 2 in the middle, from 4 to 6, so the frame has an area of 100 - 4 = 96.
  for (const Point& p : kSquare) points.push_back(p * 0.2 + Point(4, 4, 0));
  Triangles triangles;
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t next = (i + 1) % 4;
    triangles.push_back({i, next, next + 4});
    triangles.push_back({i, next + 4, i + 4});
  }
  Mesh frame = MakeMesh(points, triangles);
  krMeshFunctions::ExtendMesh(3, 0.001, frame);
  EXPECT_NEAR(Measure(frame).area, 96 + 4 * 30 + std::numbers::pi * 9, 0.05);

  // Even with this limit the outer border has to stay open; only the 4 of the inner hole are
  // added.
  krMeshFunctions::FillHoles(100, frame);  // wider than the whole sheet
  EXPECT_EQ(Measure(frame).borders, 1);
  EXPECT_NEAR(Measure(frame).area, 100 + 4 * 30 + std::numbers::pi * 9, 0.05);
}

// At the inner edge of the step, the top would grow one way and the wall that is left the opposite one.
TEST(MeshFunctions, ExtendLeavesTheHoleOfAStepWithoutItsWall) {
  const std::vector<Point> outline{{0, 0, 0}, {20, 0, 0}, {20, 10, 0}, {10, 10, 0}, {10, 20, 0}, {0, 20, 0}};
  const Mesh step = MakePrism(outline, {{0, 1, 3}, {1, 2, 3}, {0, 3, 5}, {3, 4, 5}}, 10);
  // Four quarter turns about z, and the same again with the axes swapped, so the result can't
  // depend on the direction of the faces. Swapping coordinates and signs causes no rounding.
  for (int turn = 0; turn < 8; ++turn) {
    Mesh open = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*step);
    // Bottom and top take the triangles 0 to 7 and each side two more, so 14 and 15 are the wall
    // from point 3 to point 4, at the inner edge.
    open->ChangeTriangles(
        [](auto& triangles) { triangles.erase(triangles.begin() + 14, triangles.begin() + 16); });
    open->ChangePoints([&](auto& points) {
      for (Point& p : points) {
        for (int i = 0; i < turn % 4; ++i) p = {-p.y, p.x, p.z};
        if (turn >= 4) p = {p.z, p.x, p.y};
      }
    });
    krMeshFunctions::ExtendMesh(3, 0.01, open);
    // Top and bottom have 300 each. The outline is 80 long, of which 70 still have a wall of
    // height 10, and nothing is added at the hole.
    EXPECT_NEAR(Measure(open).area, 2 * 300 + 70 * 10, 1e-6) << turn;
  }
}

TEST(MeshFunctions, FillsHolesUpToTheirWidth) {
  // Without its lid, the open top is the only border.
  Mesh pot = MakePrism(kSquare, kSquareFaces, 10, false);
  krMeshFunctions::FillHoles(14.1, pot);  // the diagonal has 14.14
  EXPECT_EQ(Measure(pot).borders, 1);
  krMeshFunctions::FillHoles(14.2, pot);
  EXPECT_EQ(Measure(pot).borders, 0);
  // The new lid is flat and faces outwards, as the volume is that of the full box.
  EXPECT_NEAR(Measure(pot).volume, 1000, 1e-9);
}

// Between the points of a small hole there are often edges on its other side.
TEST(MeshFunctions, FillsHolesWhereNeighboursAreMissing) {
  std::vector<Point> base;
  Triangles faces;
  for (uint32_t i = 0; i < 12; ++i) {
    base.emplace_back(10 * std::cos(i * std::numbers::pi / 6), 10 * std::sin(i * std::numbers::pi / 6), 0);
    // A fan from point 0, which covers the polygon with 10 triangles.
    if (i > 1) faces.push_back({0, i - 1, i});
  }
  const Mesh drum = MakePrism(base, faces, 10);
  const auto& triangles = std::as_const(*drum).GetTriangles();
  // Exactly two common corners make a common side. A triangle compared with itself gives three and
  // isn't its own neighbour.
  const auto areNeighbours = [&](size_t i, size_t k) {
    return std::ranges::count_if(triangles[i].vertices, [&](uint32_t corner) {
             return std::ranges::find(triangles[k].vertices, corner) != std::end(triangles[k].vertices);
           }) == 2;
  };
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::vector<size_t> missing{random() % triangles.size()};
    // Two to seven triangles. Each one after the first shares a side with the one taken before it,
    // so the gap is in one piece.
    const size_t count = 2 + random() % 6;
    while (missing.size() < count) {
      const size_t next = random() % triangles.size();
      if (std::ranges::find(missing, next) == missing.end() && areNeighbours(missing.back(), next))
        missing.push_back(next);
    }
    Mesh damaged = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*drum);
    // From the highest index down, so that erasing one triangle doesn't shift those still to be
    // erased.
    std::ranges::sort(missing, std::greater());
    damaged->ChangeTriangles([&](auto& left) {
      for (const size_t i : missing) left.erase(left.begin() + static_cast<std::ptrdiff_t>(i));
    });
    if (Measure(damaged).borders != 1) continue;  // what hangs loose in a hole stays
    krMeshFunctions::FillHoles(100, damaged);
    ASSERT_EQ(Measure(damaged).borders, 0) << round;
    // A hole across the rim may be filled with flatter faces than before, so the volume is only
    // roughly the same.
    EXPECT_NEAR(Measure(damaged).volume / Measure(drum).volume, 1, 0.06) << round;
  }
}

TEST(MeshFunctions, ConnectsPatchesWithOtherPointsAlongTheSeam) {
  // The left patch has two edges along the seam and the right one has three.
  const auto make = [] {
    // The seam is 0.1 wide, between x = 10 and x = 10.1. Its points lie at y = 0, 5, 10 on the
    // left and at 0, 3, 7, 10 on the right.
    return MakeMesh({{0, 0, 0},
                     {10, 0, 0},
                     {10, 5, 0},
                     {10, 10, 0},
                     {0, 10, 0},
                     {20, 0, 0},
                     {20, 10, 0},
                     {10.1, 10, 0},
                     {10.1, 7, 0},
                     {10.1, 3, 0},
                     {10.1, 0, 0}},
                    {{0, 1, 2}, {0, 2, 4}, {2, 3, 4}, {5, 6, 8}, {6, 7, 8}, {5, 8, 9}, {5, 9, 10}});
  };
  Mesh apart = make(), joined = make();
  // Less than the 0.1 between the patches, so both keep their own border.
  krMeshFunctions::ConnectMeshPatches(0.05, apart);
  EXPECT_EQ(Measure(apart).borders, 2);
  krMeshFunctions::ConnectMeshPatches(0.2, joined);
  EXPECT_EQ(Measure(joined).borders, 1);
  // 100 on the left, 99 on the right, and 1 for the filled seam.
  EXPECT_NEAR(Measure(joined).area, 200, 1e-9);
}

// The top of a wall that bulges a little, and the wall: both cover what lies between the arc and its chord.
TEST(MeshFunctions, ConnectsPatchesWithoutFolds) {
  // The arc bulges by 0.2, and the wall's copy of it lies 0.01 below the top, so the gap of 0.02
  // reaches across the seam but not from arc to chord.
  const std::vector<Point> points{{0, 0, 10},   {5, -0.2, 10},   {10, 0, 10},   {10, 10, 10}, {0, 10, 10},
                                  {0, 0, 9.99}, {5, -0.2, 9.99}, {10, 0, 9.99}, {0, 0, 0},    {10, 0, 0}};
  Mesh corner = MakeMesh(points, {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {8, 9, 7}, {8, 7, 5}, {5, 7, 6}});
  krMeshFunctions::ConnectMeshPatches(0.02, corner);
  // Of six triangles, the two between arc and chord go, since they would lie on each other as a
  // fold. Two of the top and two of the wall remain.
  EXPECT_EQ(corner->GetNumberOfTriangles(), 4u);
  EXPECT_EQ(Measure(corner).borders, 1);
}

TEST(MeshFunctions, ConnectsPatchesAtTheirPoles) {
  constexpr uint32_t kCount = 12;
  std::vector<Point> points;
  Triangles triangles;
  for (uint32_t i = 0; i < kCount; ++i) {
    const double angle = 2 * std::numbers::pi * i / kCount;
    points.emplace_back(10 * std::cos(angle), 10 * std::sin(angle), 0);
    // A tip of its own for each side, all within about 1e-12 of each other. Even indices are
    // points of the rim, odd ones are tips.
    points.emplace_back(1e-13 * i, 0, 5);
    const uint32_t next = (2 * i + 2) % (2 * kCount);
    triangles.push_back({2 * i + 1, 2 * i, next});
    // Runs between two of the tips and has practically no area. Once the tips are one point these
    // triangles must vanish, which leaves one per side and the rim as the only border.
    triangles.push_back({2 * i + 1, next, next + 1});
  }
  Mesh cone = MakeMesh(points, triangles);
  krMeshFunctions::ConnectMeshPatches(0.01, cone);
  EXPECT_EQ(cone->GetNumberOfTriangles(), kCount);
  EXPECT_EQ(Measure(cone).borders, 1);
}

TEST(MeshFunctions, ConnectsTheNearestPatchesWhereTheGapIsWide) {
  std::vector<Point> points;
  Triangles triangles;
  constexpr int kCount = 30;
  for (int i = 0; i < kCount * kCount; ++i) {
    const auto first = static_cast<uint32_t>(points.size());
    // Tiles of 0.99 at a spacing of 1 leave gaps of 0.01.
    for (const Point& corner : kSquare) points.push_back(corner * 0.099 + Point(i % kCount, i / kCount, 0));
    triangles.push_back({first, first + 1, first + 2});
    triangles.push_back({first, first + 2, first + 3});
  }
  // The first value is just wide enough for the gaps, 5 reaches past several tiles, and the square
  // of 1e300 is more than a double can hold. All must give the same single sheet.
  for (const double gap : {0.02, 5.0, 1e300}) {
    Mesh tiles = MakeMesh(points, triangles);
    krMeshFunctions::ConnectMeshPatches(gap, tiles);
    EXPECT_EQ(Measure(tiles).borders, 1) << gap;
    // The joined sheet measures 29.99 by 29.99, about 899.4, hence the tolerance of 1.
    EXPECT_NEAR(Measure(tiles).area, kCount * kCount, 1) << gap;
  }
  // A mesh without triangles has nothing to connect and must come back empty.
  Mesh empty = MakeMesh({}, {});
  krMeshFunctions::ConnectMeshPatches(1, empty);
  EXPECT_EQ(empty->GetNumberOfTriangles(), 0u);
}

// Faces that share corners are patches, and what is open between them has no area.
TEST(MeshFunctions, ClosesCubesWhoseFacesWereMeshedOneByOne) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    // The seed gives the same cube at each call, so the three functions start from equal meshes.
    const auto make = [&] {
      return misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakePatchedCube(seed));
    };
    Mesh connected = make(), filled = make(), extended = make();
    krMeshFunctions::ConnectMeshPatches(1e-6, connected);
    krMeshFunctions::FillHoles(20, filled);
    for (const Mesh& mesh : {connected, filled}) {
      EXPECT_EQ(Measure(mesh).borders, 0);
      EXPECT_NEAR(Measure(mesh).volume, 1000, 1e-6);
      EXPECT_NEAR(Measure(mesh).area, 600, 1e-6);
    }
    // What is open between the faces mustn't count as an outline, or the cube would grow strips
    // there.
    krMeshFunctions::ExtendMesh(3, 0.01, extended);
    EXPECT_NEAR(Measure(extended).area, 600, 1e-6);
  }
}

// Pressed flat and drawn out, such a body has corners like needles. What is open beside them is a slit, too.
TEST(MeshFunctions, SlitsAtSharpCornersStayClosed) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(-1, 1);
  for (unsigned seed = 0; seed < 1000; ++seed) {
    cadcam::krTMesh<double> body = cadcam::test::MakePatchedCube(seed);
    Point ways[3];
    for (Point& way : ways) way = {any(random), any(random), any(random)};
    body.ChangePoints([&](auto& points) {
      // A linear map: flat faces stay flat and slits without area stay so. The factor 0.1 presses
      // the body flat.
      for (Point& p : points) p = ways[0] * p.x + ways[1] * p.y + ways[2] * (p.z * 0.1);
    });
    Mesh extended = misc::MakeAutoPointer<cadcam::krTMesh<double>>(body);
    const double area = Measure(extended).area;
    krMeshFunctions::ExtendMesh(3, 0.01, extended);
    // Relative to the area, as random directions make bodies of very different sizes.
    ASSERT_NEAR(Measure(extended).area, area, 1e-6 * area) << seed;
  }
}

// Some CAD systems write them where an edge has a point on one side only.
TEST(MeshFunctions, TrianglesWithoutAreaThatLieOnEachOtherVanish) {
  // Point 4 lies on the side from 0 to 1. The triangles below that side use it, the one above
  // doesn't.
  const std::vector<Point> points{{0, 0, 0}, {10, 0, 0},  {10, 10, 0}, {0, 10, 0},
                                  {4, 0, 0}, {0, -10, 0}, {10, -10, 0}};
  const Triangles sheet{{0, 1, 2}, {0, 2, 3}, {0, 5, 4}, {5, 6, 4}, {4, 6, 1}};
  Triangles withPair = sheet;
  // Both cover the line from 0 over 4 to 1 and face opposite ways, so together they're a fold
  // without area.
  withPair.insert(withPair.end(), {{0, 4, 1}, {0, 1, 4}});
  Mesh filled = MakeMesh(points, withPair), extended = MakeMesh(points, withPair), result;
  krMeshFunctions::FillHoles(100, filled);
  EXPECT_EQ(Measure(filled).borders, 1);
  EXPECT_NEAR(Measure(filled).area, 200, 1e-9);
  krMeshFunctions::ExtendMesh(3, 0.001, extended);
  // The sheet is 10 by 20 with an outline of 60, so strips of 3 add 180 and the corners a full
  // circle. A border left open at the pair would add more.
  EXPECT_NEAR(Measure(extended).area, 200 + 3 * 60 + std::numbers::pi * 9, 0.05);
  krMeshFunctions::CreateOffset(2, 0.01, MakeMesh(points, withPair), result);
  // The sheet is flat and faces up, so a point at another height could only come from the pair.
  for (const Point& p : std::as_const(*result).GetPoints()) EXPECT_NEAR(p.z, 2, 1e-9);
}

// A disc in a ring. Where one of them lacks a point of the round seam, the other lies over it or leaves a
// gap; along the rest of the seam they are one patch.
TEST(MeshFunctions, ConnectsPatchesAlongRoundSeams) {
  constexpr uint32_t kCount = 40;
  for (const bool isRingCoarse : {false, true}) {
    std::vector<Point> points{{}};
    for (const double radius : {10.0, 20.0}) {
      for (uint32_t i = 0; i < kCount; ++i) {
        // Index 0 is the centre, 1 to 40 are the seam at radius 10, and 41 to 80 the outer border.
        const double angle = 2 * std::numbers::pi * i / kCount;
        points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0);
      }
    }
    Triangles triangles;
    for (uint32_t i = 0; i < kCount; ++i) {
      // On the coarse side, places 2, 6, 10 and so on are replaced by the next one. Its edge then
      // runs straight from place 1 to 3, and the triangle between 2 and 3 has two equal corners.
      const auto getSeam = [&](uint32_t place, bool isCoarse) {
        return 1 + (isCoarse && place % 4 == 2 ? place + 1 : place) % kCount;
      };
      const uint32_t out = 1 + kCount + i, nextOut = 1 + kCount + (i + 1) % kCount;
      triangles.push_back({0, getSeam(i, !isRingCoarse), getSeam(i + 1, !isRingCoarse)});
      triangles.push_back({getSeam(i, isRingCoarse), out, nextOut});
      triangles.push_back({getSeam(i, isRingCoarse), nextOut, getSeam(i + 1, isRingCoarse)});
    }
    Mesh disc = MakeMesh(points, triangles);
    // The arc rises 10 * (1 - cos 9°), about 0.12, above the straight edge, which the gap of 0.2
    // spans.
    krMeshFunctions::ConnectMeshPatches(0.2, disc);
    EXPECT_EQ(Measure(disc).borders, 1);
    // Area of the outer polygon with 40 sides. An overlap left in place would make it larger, an
    // open gap smaller.
    EXPECT_NEAR(Measure(disc).area, kCount / 2 * 400 * std::sin(2 * std::numbers::pi / kCount), 1e-9);
  }
}

// Where some seams of a body are closed, its faces are one patch, which meets itself along the others.
TEST(MeshFunctions, ConnectsPatchesWithThemselvesAndKeepsThinOnes) {
  std::vector<Point> points;
  Triangles faces;
  for (uint32_t i = 0; i <= 4; ++i) {
    const Point& corner = kSquare[i % 4];
    // The fifth column repeats the first corner, but for 1e-9, so the walls form a strip whose
    // ends nearly meet.
    const Point rounding(0, i == 4 ? 1e-9 : 0, 0);
    points.push_back(corner + rounding);
    points.push_back(corner + rounding + Point(0, 0, 10));
    if (i == 4) continue;
    faces.push_back({2 * i, 2 * i + 2, 2 * i + 3});
    faces.push_back({2 * i, 2 * i + 3, 2 * i + 1});
  }
  Mesh tube = MakeMesh(points, faces);
  krMeshFunctions::ConnectMeshPatches(0.1, tube);
  // The openings at the bottom and at the top are left once the ends are joined.
  EXPECT_EQ(Measure(tube).borders, 2);

  // The same faces laid out as a flat strip, 4 long and 0.05 wide. Its long borders are nearer to
  // each other than the gap, but joining them would make the strip vanish.
  for (uint32_t i = 0; i <= 4; ++i) points[2 * i] = Point(i, 0, 0), points[2 * i + 1] = Point(i, 0.05, 0);
  Mesh strip = MakeMesh(points, faces);
  krMeshFunctions::ConnectMeshPatches(0.1, strip);
  EXPECT_NEAR(Measure(strip).area, 4 * 0.05, 1e-9);
}

// Both are one sheet with a slit: a point on the seam belongs to one patch only.
TEST(MeshFunctions, FillsSlitsWithoutArea) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(-1, 1);
  for (int i = 0; i < 100; ++i) {
    const Point u = Point(any(random), any(random), any(random)).Normalized();
    // At right angles to u and of length 1, so the square keeps its size in a random plane and its
    // coordinates are rounded.
    const Point v = u.Cross({any(random), any(random), any(random)}).Normalized();
    std::vector<Point> points{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {5, 5, 0}};
    for (Point& p : points) p = u * p.x + v * p.y;
    // One side of the diagonal is a single edge from 0 to 2, the other goes over point 4 in its
    // middle.
    Mesh sheet = MakeMesh(points, {{0, 1, 2}, {0, 4, 3}, {4, 2, 3}});
    krMeshFunctions::FillHoles(20, sheet);
    EXPECT_EQ(Measure(sheet).borders, 1);
    // Three triangles and one more that fills the slit between 0, 2 and 4, without moving any
    // point.
    EXPECT_EQ(sheet->GetNumberOfTriangles(), 4);
  }
}

TEST(MeshFunctions, DamagedMeshesGiveWhatCleanOnesGive) {
  const auto box = MakePrism(kSquare, kSquareFaces, 10);
  Mesh halfTorus = misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(40, 30));
  // Half of the triangles leave an open surface, so borders are compared on a mesh that has some,
  // next to the closed box.
  halfTorus->ChangeTriangles([](auto& triangles) { triangles.resize(triangles.size() / 2); });
  for (const Mesh& source : {box, halfTorus}) {
    for (unsigned seed = 0; seed < 20; ++seed) {
      SCOPED_TRACE(seed);
      const Mesh damaged =
          misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::Damage(*source, seed));
      // Applies one change to a copy of the clean mesh and to a copy of the damaged one, so the
      // changes don't build on each other.
      const auto expectSame = [&](const auto& change) {
        Mesh expected(new cadcam::krTMesh<double>(*source)), found(new cadcam::krTMesh<double>(*damaged));
        change(expected);
        change(found);
        EXPECT_EQ(Measure(found).borders, Measure(expected).borders);
        // The half torus is open and its value depends on the origin, but both meshes have the
        // same position, so they can still be compared.
        EXPECT_NEAR(Measure(found).volume, Measure(expected).volume, 1e-6);
        EXPECT_NEAR(Measure(found).area, Measure(expected).area, 1e-6);
      };
      // The source is passed as a Mesh of its own, because the same variable receives the result.
      expectSame([](Mesh& mesh) { krMeshFunctions::CreateOffset(1, 0.01, Mesh(mesh), mesh); });
      expectSame([](Mesh& mesh) { krMeshFunctions::ExtendMesh(1, 0.01, mesh); });
      expectSame([](Mesh& mesh) { krMeshFunctions::FillHoles(100, mesh); });
    }
  }
}

TEST(MeshFunctions, RefusesPointsOutOfReach) {
  // Not a number, infinite, too large to be squared, and finite values that are merely far away.
  // One such coordinate in a single point is enough to refuse the mesh.
  for (const double bad : {std::nan(""), double{INFINITY}, 1e200, 1e16, 1e10}) {
    Mesh mesh = MakePrism(kSquare, kSquareFaces, 10), result;
    mesh->ChangePoints([&](auto& points) { points[3].y = bad; });
    bool isClipped = false;
    // Comparing the code makes sure that the mesh is refused for the expected reason and not by
    // some other exception.
    EXPECT_EQ(misc::GetExceptionCode(
                  [&] { krMeshFunctions::CreateClippedOffset(1, 0.01, mesh, isClipped, result); }),
              3514u);
  }
}

TEST(MeshFunctions, RefusesUselessNumbers) {
  Mesh result;
  Mesh square = MakeMesh(kSquare, kSquareFaces);
  // A tolerance of 0 can't be met by flat facets on a round surface, and a hole can't have a
  // negative width.
  EXPECT_THROW(krMeshFunctions::CreateOffset(1, 0, square, result), misc::krException);
  EXPECT_THROW(krMeshFunctions::FillHoles(-1, square), misc::krException);
}

}  // namespace
