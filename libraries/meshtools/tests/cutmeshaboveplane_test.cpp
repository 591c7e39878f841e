/*
 * Cuts meshes with planes and compares the volume, area or triangles that are left with values
 * known beforehand. Several tests cut one body twice, the second time with normal and height
 * negated, so that the two parts must add up to the whole. Bodies come from the shared test meshes
 * or from MakeCells, which puts them together from cubes of known volume; DivideTrianglesAtHeight
 * then gives the faces in one plane points that their neighbours lack. CutAndMeasure merges equal
 * points before it measures, because triangles from MakeCells share none.
 */
#include "meshtools/cutmeshaboveplane.h"

#include <gtest/gtest.h>

#include <bit>
#include <numbers>
#include <random>

#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

// Cuts with a cap and a band of 0.0001. Merging at distance 0.0 is meant for points that coincide
// exactly, so it doesn't hide gaps in the cap.
cadcam::test::MeshMeasures CutAndMeasure(const krTMesh<double>& mesh, const Point& normal, double height) {
  const auto cut = meshtools::CutMeshAbovePlane(mesh, normal, height, 0.0001, true);
  cadcam::MergeMeshPoints(*cut, 0.0, {});
  return cadcam::test::Measure(std::as_const(*cut));
}

TEST(CutMeshAbovePlane, BothPartsMakeUpTheWhole) {
  std::mt19937 random(11);
  // Steps of 0.001 from -1 to 1: a remainder of 0 gives -1, 1000 gives 0 and 2000 gives 1. The
  // fixed seed makes a failing round repeatable.
  const auto number = [&] { return static_cast<double>(random() % 2001) / 1000 - 1; };
  krTMesh<double> torus = cadcam::test::MakeTorus(60, 31);
  torus.ChangePoints([&](auto& points) {
    // Moves the points by up to 0.05 along each axis, so that the faces lose their regular layout.
    for (Point& p : points) p += Point(number(), number(), number()) * 0.05;
  });
  // Measured after the points were moved, since that changes the volume.
  const double volume = cadcam::test::Measure(torus).volume;
  int closed = 0;
  for (int round = 0; round < 100; ++round) {
    const Point normal = Point(number(), number(), number()).Normalized();
    const double height = 9 * number();
    // Negating both normal and height describes the same plane seen from its other side, so
    // nothing is counted twice or left out.
    const auto above = CutAndMeasure(torus, normal, height), below = CutAndMeasure(torus, -normal, -height);
    // Counts a round only if both parts are closed; the volumes must fit in the other rounds too.
    closed += above.closed && below.closed;
    EXPECT_NEAR(above.volume + below.volume, volume, 0.01) << round;
  }
  EXPECT_GE(closed, 95);  // caps lack triangles that are hardly wider than a line
}

TEST(CutMeshAbovePlane, CutsThroughCornersInTheBand) {
  // The corners lie just below the plane but inside the band of 0.1, far below it, and far above
  // it.
  const krTMesh<double> mesh({{0, 0, -0.05}, {1, 0, -5}, {0, 1, 5}}, {{0, 1, 2, {0, 0, 7}}}, kMetric);
  const auto cut = meshtools::CutMeshAbovePlane(mesh, {0, 0, 1}, 0, 0.1, false);
  // The corner at -0.05 counts as lying on the plane and stays where it is. Only the side from z =
  // -5 to z = 5 is cut, halfway, at (0.5, 0.5, 0), so one triangle is left.
  EXPECT_EQ(std::as_const(*cut).GetPoints(), (std::vector<Point>{{0.5, 0.5, 0}, {0, 1, 5}, {0, 0, -0.05}}));
  // The normal is carried over from the source triangle, with its length of 7, and not calculated
  // anew.
  EXPECT_EQ(std::as_const(*cut).GetTriangles()[0].normal, Point(0, 0, 7));
  // Without a band the corner is one below.
  EXPECT_EQ(meshtools::CutMeshAbovePlane(mesh, {0, 0, 1}, 0, 0, false)->GetNumberOfTriangles(), 1);
  // Now both sides that lead to the upper corner are cut, at x = 0 and x = 0.5, and the corner at
  // x = 1 is gone.
  EXPECT_LT(std::as_const(*meshtools::CutMeshAbovePlane(mesh, {0, 0, 1}, 0, 0, false)).GetBoundingBox().max.x,
            0.51);
}

TEST(CutMeshAbovePlane, KeepsOrDropsWholeMeshes) {
  const krTMesh<double> torus = cadcam::test::MakeTorus(9, 8);
  // 9 * 8 * 2 = 144 triangles: a plane below the torus leaves the whole mesh and adds no cap.
  EXPECT_EQ(meshtools::CutMeshAbovePlane(torus, {0, 0, 1}, -3.1, 0.01, true)->GetNumberOfTriangles(), 144);
  EXPECT_EQ(meshtools::CutMeshAbovePlane(torus, {0, 0, 1}, 3.1, 0.01, true)->GetNumberOfTriangles(), 0);
}

TEST(CutMeshAbovePlane, CapsCornersThatAreHardlyCutOff) {
  const krTMesh<double> block = cadcam::test::MakeBox({10, 7, 5}, kMetric);
  for (const Point& corner : block.GetPoints()) {
    // Points from the corner into the block. Its length isn't 1, so the height below is calculated
    // with this same vector.
    const Point normal(corner.x > 0 ? -2 : 2, corner.y > 0 ? -2 : 2, corner.z > 0 ? -2 : 2);
    // From a plane through the corner itself to cuts so shallow that rounding decides which points
    // lie above. What they take off is far less than the 1e-6 allowed, so the volume stays 10 * 7
    // * 5 = 350.
    for (const double depth : {0.0, 1e-13, 1e-12, 1e-11, 1e-9, 1e-6}) {
      const auto cut = meshtools::CutMeshAbovePlane(block, normal, normal.Dot(corner) + depth, 0, true);
      EXPECT_NEAR(cadcam::test::Measure(std::as_const(*cut)).volume, 350, 1e-6);
    }
  }
}

// A cut along a cylinder's flat end leaves the end, and the cap closes a tube's ring.
TEST(CutMeshAbovePlane, CapsRingsAndStepsOfShafts) {
  // The profile gives the place along the axis first and the radius second: a tube of length 3
  // between the radii 1 and 2.
  const auto tube = meshtools::RevolveProfileAroundAxis({{0, 1}, {0, 2}, {3, 2}, {3, 1}, {0, 1}}, {0, 0, 1},
                                                        {}, 1e-3, kMetric);
  // The parts are compared with the volume of the mesh, not of an ideal tube, so its flat facets
  // cause no error.
  const double volume = cadcam::test::Measure(std::as_const(*tube)).volume;
  // Height 0 along z is the tube's end, and height 1 leaves 2 of 3 units of length. The other two
  // planes contain the axis and halve the tube.
  const struct {
    Point normal;
    double height, part;
  } cases[] = {{{0, 0, 1}, 0, 1}, {{0, 0, 1}, 1, 2 / 3.0}, {{1, 0, 0}, 0, 0.5}, {{0, -2, 0}, 0, 0.5}};
  for (const auto& c : cases) {
    const auto measures = CutAndMeasure(*tube, c.normal, c.height);
    EXPECT_NEAR(measures.volume, volume * c.part, 1e-9);
  }
}

// Some of the 27 cells of a cube, each 10 wide. Where two meet in an edge or a corner alone, holes touch each
// other or the outside.
krTMesh<double> MakeCells(uint32_t cells) {
  // The cell x, y, z has bit x + 3y + 9z. The range is checked first, as x = 3, y = 0 would
  // otherwise read the bit of x = 0, y = 1. Cells outside count as empty, so outer faces are kept.
  const auto isFilled = [&](int x, int y, int z) {
    return std::min({x, y, z}) >= 0 && std::max({x, y, z}) < 3 && (cells >> (x + 3 * y + 9 * z) & 1) != 0;
  };
  const krTMesh<double> cell = cadcam::test::MakeBox({10, 10, 10}, kMetric);
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (int i = 0; i < 27; ++i) {
    // Reverses the bit number: 14 gives x = 2, y = 1, z = 1, and 2 + 3 + 9 is 14 again.
    const int x = i % 3, y = i / 3 % 3, z = i / 9;
    if (!isFilled(x, y, z)) continue;
    for (const auto& triangle : cell.GetTriangles()) {
      const auto& [a, b, c] = triangle.vertices;
      // The unit normal of a box face is a step to the neighbouring cell, such as (1, 0, 0);
      // rounding removes small errors.
      const Point normal =
          cadcam::GetFaceNormal(cell.GetPoints()[a], cell.GetPoints()[b], cell.GetPoints()[c]).Normalized();
      // A face between two filled cells lies inside the body. Keeping it would add area and leave
      // walls within.
      if (isFilled(x + std::lround(normal.x), y + std::lround(normal.y), z + std::lround(normal.z))) continue;
      // Three new points per triangle, even where neighbours have the same ones.
      const auto first = static_cast<uint32_t>(points.size());
      for (const uint32_t vertex : triangle.vertices)
        points.push_back(cell.GetPoints()[vertex] + Point(x, y, z) * 10);
      triangles.emplace_back(first, first + 1, first + 2, triangle.normal);
    }
  }
  return krTMesh<double>(std::move(points), std::move(triangles), kMetric);
}

TEST(CutMeshAbovePlane, CapsCutsWhereHolesTouch) {
  std::mt19937 random(5);
  for (int round = 0; round < 300; ++round) {
    const uint32_t cells = random() % (1u << 27);
    const krTMesh<double> body = MakeCells(cells);
    // The first plane lies exactly in the faces between the second and third layer; the others are
    // slanted.
    for (const auto& [normal, height] : {std::pair(Point(0, 0, 1), 20), {{1, 0, 1}, 30}, {{0, 1, 2}, 30}}) {
      const auto above = CutAndMeasure(body, normal, height), below = CutAndMeasure(body, -normal, -height);
      // A cell has a volume of 1000 and each set bit is one cell.
      EXPECT_NEAR(above.volume + below.volume, 1000 * std::popcount(cells), 0.1) << cells << ' ' << normal.y;
    }
  }
}

// In four. The faces there get other points at their borders than their neighbours, as imported parts have.
krTMesh<double> DivideTrianglesAtHeight(const krTMesh<double>& mesh, double height) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  const auto add = [&](const Point& a, const Point& b, const Point& c) {
    const auto first = static_cast<uint32_t>(points.size());
    points.insert(points.end(), {a, b, c});
    triangles.emplace_back(first, first + 1, first + 2, cadcam::GetFaceNormal(a, b, c));
  };
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
                c = mesh.GetTrianglePoint(i, 2);
    // Comparing exactly works here, since the coordinates of the cells are whole multiples of 10.
    if (a.z != height || b.z != height || c.z != height) {
      add(a, b, c);
      continue;
    }
    const Point ab = (a + b) / 2, bc = (b + c) / 2, ca = (c + a) / 2;
    // Three triangles at the corners and one in the middle, all wound like the source. A side from
    // x = 0 to x = 10 now has a point at 5 that an undivided wall beside it lacks.
    add(a, ab, ca), add(ab, b, bc), add(ca, bc, c), add(ab, bc, ca);
  }
  return {std::move(points), std::move(triangles), kMetric};
}

// Floors of pockets in the plane go, and what stood on it gets one lid.
TEST(CutMeshAbovePlane, CutsExactlyAtFlatFaces) {
  std::mt19937 random(9);
  // The nine lowest bits, which are the cells with z = 0, below the plane at height 10.
  constexpr uint32_t kLayer = (1 << 9) - 1;
  for (int round = 0; round < 100; ++round) {
    const uint32_t cells = random() % (1u << 27);
    const krTMesh<double> body = MakeCells(cells), divided = DivideTrianglesAtHeight(body, 10);
    for (const auto& [sign, kept] : {std::pair(1, cells & ~kLayer), {-1, cells & kLayer}}) {
      // Built from the remaining cells alone, so faces that were hidden between the layers appear
      // as the lid that the cut has to make.
      const auto expected = cadcam::test::Measure(MakeCells(kept));
      for (const krTMesh<double>* mesh : {&body, &divided}) {
        const auto cut = CutAndMeasure(*mesh, Point(0, 0, sign), 10 * sign);
        EXPECT_NEAR(cut.volume, expected.volume, 0.1) << cells << ' ' << sign;
        // Area also reveals faces that lie on each other in opposite directions, whose volumes
        // cancel.
        EXPECT_NEAR(cut.area, expected.area, 0.1) << cells << ' ' << sign;
      }
    }
  }
}

// A cylinder with a blind bore. Its faces were cut into triangles one by one, and have points of their own at
// their borders.
TEST(CutMeshAbovePlane, CutsAtFloorsBetweenCoarseFaces) {
  constexpr double kPi = std::numbers::pi;
  const struct {
    double height, radius;
  } profile[] = {{0, 0}, {0, 20}, {30, 20}, {30, 10}, {10, 10}, {10, 0}};
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (int face = 1; face < 6; ++face) {
    // 43, 46, 49, 52 and 55 sides, so the points of two faces that meet don't match along their
    // circle.
    const int sides = 40 + 3 * face;
    // A point of the circle around the given end of the profile; at radius 0 it's the axis for
    // whatever side.
    const auto place = [&](int end, int side) {
      const auto& [height, radius] = profile[end];
      const double angle = 2 * kPi * side / sides;
      return Point(radius * std::cos(angle), radius * std::sin(angle), height);
    };
    for (int i = 0; i < sides; ++i) {
      const auto first = static_cast<uint32_t>(points.size());
      points.insert(points.end(),
                    {place(face - 1, i), place(face - 1, i + 1), place(face, i + 1), place(face, i)});
      // Where a face reaches the axis, one of these two triangles has no area. The normals are
      // left at zero.
      triangles.emplace_back(first, first + 1, first + 2, Point());
      triangles.emplace_back(first, first + 2, first + 3, Point());
    }
  }
  const krTMesh<double> part(std::move(points), std::move(triangles), kMetric);
  // Above the floor at 10 a tube is left, with a ring of 400 - 100 = 300 pi and walls of 2 * (20 +
  // 10) = 60 pi per unit of height. Below it is a full cylinder.
  const struct {
    double side, volume, area;
  } cases[] = {{1, 300 * kPi * 20, 2 * 300 * kPi + 60 * kPi * 20},
               {-1, 400 * kPi * 10, 2 * 400 * kPi + 40 * kPi * 10}};
  for (const auto& [side, volume, area] : cases) {
    const auto cut = meshtools::CutMeshAbovePlane(part, {0, 0, side}, 10 * side, 0.0001, true, 1);
    const auto measures = cadcam::test::Measure(std::as_const(*cut));
    // One percent leaves room for the flat sides: a polygon with 43 sides has about 0.4 percent
    // less area than its circle.
    EXPECT_NEAR(measures.volume, volume, 0.01 * volume) << side;
    EXPECT_NEAR(measures.area, area, 0.01 * area) << side;
  }
}

// A floor that is given alone has nothing below it either, and stays.
TEST(CutMeshAbovePlane, KeepsSingleFacesInThePlane) {
  const krTMesh<double> floor({{0, 0, 5}, {10, 0, 5}, {0, 10, 5}}, {{0, 1, 2, {0, 0, 1}}}, kMetric);
  // At least one, as a lid in the same place would be accepted as well.
  EXPECT_GE(meshtools::CutMeshAbovePlane(floor, {0, 0, 1}, 5, 0.001, true)->GetNumberOfTriangles(), 1);
  EXPECT_GE(meshtools::CutMeshAbovePlane(floor, {0, 0, -1}, -5, 0.001, true)->GetNumberOfTriangles(), 1);
}

TEST(CutMeshAbovePlane, CapsHolesThatTouchTheOutsideButForRounding) {
  for (const auto& [cells, height] : {std::pair(86070800u, 10), {3757697u, 10}, {112111855u, 20}}) {
    krTMesh<double> body = MakeCells(cells);
    body.ChangePoints([](auto& points) {
      // A turn by 45 degrees about z makes x and y inexact but leaves heights and volumes as they
      // are. Equal points stay equal, since they go through the same calculation.
      const double c = std::cos(M_PI / 4), s = std::sin(M_PI / 4);
      for (Point& p : points) p = {c * p.x - s * p.y, s * p.x + c * p.y, p.z};
    });
    const auto above = CutAndMeasure(body, {0, 0, 1}, height),
               below = CutAndMeasure(body, {0, 0, -1}, -height);
    EXPECT_NEAR(above.volume + below.volume, 1000 * std::popcount(cells), 0.1) << cells;
  }
}

}  // namespace
