/*
 * Checks the way from a triangle mesh to the lines around its open borders. CreateOpenMesh builds
 * a half-edge mesh from the triangles, GetBoundaryLoops walks its borders, and
 * MergeBoundaryPolylines cancels the sides that neighbouring patches have in common.
 * GetMeshBoundaryOutlines and GetHalfEdgeMeshBoundaryOutlines give the resulting lines under
 * various options. Results are judged mainly by number of loops, points, length and signed area,
 * since start and direction of a loop are often left open.
 */
#include "cadcam/mesh/meshoutlines.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;
using Mesh = krTMesh<double>;
using Units = measures::krUnitsFactory::Units;

// Of closed lines in a plane of constant z, positive for counter-clockwise ones.
double GetArea(const std::vector<krPointList>& lines) {
  // Adds half the cross product of each side's ends. The modulo closes lines that don't repeat
  // their first point; for those that do, the extra side has length zero and adds nothing. A hole
  // that runs the other way is subtracted.
  double area = 0;
  for (const krPointList& line : lines) {
    for (size_t i = 0; i < line.size(); ++i) area += line[i].Cross(line[(i + 1) % line.size()]).z / 2;
  }
  return area;
}

TEST(CreateOpenMesh, AppendsMeshes) {
  const Mesh torus = test::MakeTorus(12, 8);
  krOpenMesh mesh;
  meshtools::CreateOpenMesh(mesh, test::MakeSoup(torus));
  // The soup has three points per triangle, so 96 vertices mean that CreateOpenMesh joined the
  // equal ones.
  EXPECT_EQ(mesh.n_vertices(), 96u);
  EXPECT_EQ(mesh.n_faces(), 192u);
  EXPECT_TRUE(GetBoundaryLoops(mesh).empty());
  EXPECT_EQ(mesh.normal(OpenMesh::VertexHandle(5)), OpenMesh::Vec3f(0, 0, 0));

  // The second triangle has no area, the fourth would be the third one at an edge.
  std::vector<krTTriangle<double>> triangles{{0, 1, 2}, {1, 1, 2}, {1, 0, 3}, {0, 1, 4}};
  // Refers to a corner normal while the mesh has no normals yet, which must raise. ChangeNormals
  // then supplies normal 0, and the same mesh can be converted.
  triangles[0].cornerNormals[1] = 0;
  Mesh fan({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}}, triangles, Units::Metric);
  EXPECT_THROW(meshtools::CreateOpenMesh(mesh, fan), misc::krIdxRangeException<size_t>);
  fan.ChangeNormals([](auto& normals) { normals = {{0, 0, 1}}; });
  krOpenMesh second;
  meshtools::CreateOpenMesh(second, torus);
  meshtools::CreateOpenMesh(second, fan);
  // Adds 3 of the 4 triangles to the torus's 192, as the one without an area is left out.
  EXPECT_EQ(second.n_faces(), 195u);
  // The fan's five points become vertices 96 to 100. Its last triangle finds the edge 0-1 taken on
  // both sides and gets three vertices of its own, 101 to 103.
  EXPECT_EQ(second.n_vertices(), 96u + 5 + 3);
  EXPECT_EQ(second.normal(OpenMesh::VertexHandle(97)), OpenMesh::Vec3f(0, 0, 1));
  // Loops run along the direction of their triangles: 98, 96, 99, 97 are the fan's points 2, 0, 3,
  // 1. The separate triangle forms a loop of its own.
  EXPECT_EQ(GetBoundaryLoops(second),
            (std::vector<std::vector<uint32_t>>{{98, 96, 99, 97}, {102, 103, 101}}));
}

// Few points with many triangles give every way in which patches can meet around one.
TEST(CreateOpenMesh, SaysNothingAboutTrianglesThatFitNowhere) {
  std::mt19937 random(4);
  // OpenMesh writes its complaints about faces it can't add to stderr, so the test captures that
  // stream and expects it to stay empty.
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3000; ++i) {
    std::vector<Point> points;
    // The height k keeps the seven points different even when x and y coincide, so none of them
    // get merged.
    for (int k = 0; k < 7; ++k) points.push_back({double(random() % 100), double(random() % 100), double(k)});
    std::vector<krTTriangle<double>> triangles;
    for (int k = 0; k < 14; ++k) {
      std::array<uint32_t, 7> corners{0, 1, 2, 3, 4, 5, 6};
      // Taking the first three of a shuffled list gives three different corners.
      std::ranges::shuffle(corners, random);
      triangles.emplace_back(corners[0], corners[1], corners[2]);
    }
    krOpenMesh mesh;
    meshtools::CreateOpenMesh(mesh, Mesh(points, triangles, Units::Metric));
    // No triangle may be lost, however badly it fits to the others.
    ASSERT_EQ(mesh.n_faces(), triangles.size());
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(MergeBoundaryPolylines, RemovesSeams) {
  const auto square = [](double x, double y = 0) {
    return krPointList{{x, y, 0}, {x + 1, y, 0}, {x + 1, y + 1, 0}, {x, y + 1, 0}};
  };
  const auto reversed = [](krPointList line) {
    std::reverse(line.begin(), line.end());
    return line;
  };
  krPointList split = square(1.0005);
  // Adds a point halfway up the left side, which runs from the last corner back to the first. This
  // side faces the unit square at a distance of 0.0005, so a tolerance of 0.001 joins the two and
  // 0.0004 doesn't.
  split.insert(split.end(), {1.0005, 0.5, 0});
  krPointList circle;
  // A full turn of radius 16 with sides of about 0.0025. They are far shorter than the tolerance
  // of 0.6 used with it, and still no point may disappear.
  for (int i = 0; i < 40000; ++i) {
    circle.push_back(
        {std::cos(i * 5e-5 * std::numbers::pi) * 16, std::sin(i * 5e-5 * std::numbers::pi) * 16, 0});
  }
  // Seams vanish but their end points stay: two squares with a common side keep 6 points, although
  // 4 would describe the rectangle. The ring has 12 points outside and 4 inside, with area 9 - 1 =
  // 8. A loop smaller than the tolerance is dropped.
  const struct {
    const char* name;
    std::vector<krPointList> boundaries;
    double tolerance;
    size_t loops;
    double area;
    size_t points;  // of all loops, the last one of each not counted
  } cases[] = {
      {"nothing", {}, 0.01, 0, 0, 0},
      {"twice the same", {square(0), square(0)}, 0.01, 0, 0, 0},
      {"there and back", {square(0), reversed(square(0))}, 0.01, 0, 0, 0},
      {"a common side", {square(0), square(1)}, 0.01, 1, 2, 6},
      {"a common side, split and apart", {square(0), split}, 0.001, 1, 2, 8},
      {"too far apart", {square(0), split}, 0.0004, 2, 2, 9},
      {"shifted", {square(0), square(1, 0.25)}, 0.001, 1, 2, 8},
      {"a ring",
       {square(0), square(1), square(2), square(0, 1), square(2, 1), square(0, 2), square(1, 2),
        square(2, 2)},
       0.01,
       2,
       8,
       16},
      {"three along one side, each split elsewhere",
       {{{0, 0, 0}, {1, 0, 0}, {1, 0.5, 0}, {1, 1, 0}, {0, 1, 0}},
        {{1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 0.3, 0}},
        {{1, 0, 0}, {1, 0, 1}, {1, 1, 1}, {1, 1, 0}, {1, 0.7, 0}}},
       0.001,
       2,
       2,
       11},
      {"a corner only", {square(0), square(1, 1)}, 0.01, 2, 2, 8},
      {"fine", {circle}, 0.6, 1, 16 * 16 * std::numbers::pi, 40000},
      {"tiny", {{{0, 0, 0}, {0.001, 0, 0}, {0, 0.001, 0}}}, 0.01, 0, 0, 0},
  };
  for (const auto& test : cases) {
    const auto loops = MergeBoundaryPolylines(test.boundaries, test.tolerance);
    EXPECT_EQ(loops.size(), test.loops) << test.name;
    size_t points = 0;
    for (const krPointList& loop : loops) {
      // Returned loops repeat their first point at the end, so that point is left out of the
      // count.
      EXPECT_EQ(loop.front(), loop.back()) << test.name;
      points += loop.size() - 1;
    }
    EXPECT_NEAR(std::abs(GetArea(loops)), test.area, 0.01) << test.name;
    EXPECT_EQ(points, test.points) << test.name;
  }
}

// A plate of 8 x 8 cells with a hole of 2 x 2 in it, in patches that don't share points. Each patch has its
// corners a little aside.
Mesh MakePlate(double shift, uint32_t seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> aside(-shift, shift);
  std::vector<Point> points;
  std::vector<krTTriangle<double>> triangles;
  for (int x = 0; x < 8; ++x) {
    // The loop has no step of its own, since a patch can cover up to three cells; y continues at
    // its top. In the columns of the hole a patch from below ends at 2 at the latest.
    for (int y = 0; y < 8;) {
      if (x / 2 == 1 && y / 2 == 1) {
        y += 2;
        continue;
      }
      // Patches have different heights, so that corners of one lie on sides of the next.
      const int top = std::min(y + 1 + static_cast<int>(random() % 3), x / 2 == 1 && y < 2 ? 2 : 8);
      const auto first = static_cast<uint32_t>(points.size());
      for (const auto& [px, py] : {std::pair{x, y}, {x + 1, y}, {x + 1, top}, {x, top}}) {
        // Each corner is shifted separately, so corners that two patches have in common end up
        // slightly apart.
        points.push_back({px + aside(random), py + aside(random), 0});
      }
      triangles.push_back({first, first + 1, first + 2});
      triangles.push_back({first, first + 2, first + 3});
      y = top;
    }
  }
  return Mesh(std::move(points), std::move(triangles), Units::Metric);
}

TEST(GetMeshBoundaryOutlines, JoinsPatches) {
  for (uint32_t seed = 0; seed < 50; ++seed) {
    for (const double shift : {0.0, 1e-4}) {
      const Mesh plate = MakePlate(shift, seed);
      // Two shifted corners can be 2 * sqrt(2) * shift apart, about 2.83 * shift, which a
      // tolerance of 4 * shift covers. Without a shift it is zero.
      const auto outlines = GetMeshBoundaryOutlines(plate, {.tolerance = shift * 4});
      ASSERT_EQ(outlines.size(), 2u) << seed;
      double areas[2];
      for (int i = 0; i < 2; ++i) areas[i] = std::abs(GetArea({outlines[i]}));
      // The order of the outlines isn't fixed, so the larger one is taken as the border of 8 * 8
      // and the smaller one as the hole of 2 * 2.
      EXPECT_NEAR(std::max(areas[0], areas[1]), 64, 0.01) << seed;
      EXPECT_NEAR(std::min(areas[0], areas[1]), 4, 0.01) << seed;
    }
  }
}

// Bands of a cylinder or a cone, each with chords of its own.
TEST(GetMeshBoundaryOutlines, JoinsPatchesAlongRoundSeams) {
  const struct {
    const char* name;
    std::vector<uint32_t> chords;
    double slope;  // of the radius
  } cases[] = {{"cylinder", {51, 54}, 0}, {"fine and coarse", {20, 97, 33}, 0}, {"cone", {40, 41, 60}, 0.4}};
  for (const auto& [name, chords, slope] : cases) {
    SCOPED_TRACE(name);
    constexpr double kRadius = 20, kHeight = 5, kSweep = 2.5;
    std::vector<Point> points;
    std::vector<krTTriangle<double>> triangles;
    for (size_t band = 0; band < chords.size(); ++band) {
      for (uint32_t i = 0; i <= chords[band]; ++i) {
        const double angle = kSweep * i / chords[band];
        const auto first = static_cast<uint32_t>(points.size());
        // Each step adds a lower and an upper point, so first + 2 and first + 3 belong to the next
        // step. The last step has no successor and gets no triangles.
        for (const double z : {band * kHeight, (band + 1) * kHeight}) {
          const double radius = kRadius + slope * z;
          points.push_back({radius * std::cos(angle), radius * std::sin(angle), z});
        }
        if (i == chords[band]) continue;
        triangles.push_back({first, first + 2, first + 3});
        triangles.push_back({first, first + 3, first + 1});
      }
    }
    // The coarsest band has 20 chords over 2.5 radians at radius 20, and its chords lie up to 20 *
    // (1 - cos(0.0625)), about 0.04, inside the arc. The tolerance of 0.06 has to exceed this for
    // the seams to close.
    const auto outlines =
        GetMeshBoundaryOutlines(Mesh(points, triangles, Units::Metric), {.tolerance = 0.06});
    ASSERT_EQ(outlines.size(), 1u);
    double length = 0;
    for (size_t i = 1; i < outlines[0].size(); ++i) length += Distance(outlines[0][i - 1], outlines[0][i]);
    const double height = kHeight * static_cast<double>(chords.size());
    // Adds the lower and upper arc and the two straight sides. For the cylinder that is 2.5 * 40 +
    // 2 * 10 = 120; any seam left over would make the outline longer.
    EXPECT_NEAR(length, kSweep * (2 * kRadius + slope * height) + 2 * height * std::hypot(1, slope), 0.2);
  }
}

TEST(GetMeshBoundaryOutlines, TurnsOutlines) {
  // A square with a square hole, counter-clockwise triangles.
  const Mesh ring({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {1, 1, 0}, {3, 1, 0}, {3, 3, 0}, {1, 3, 0}},
                  {{0, 1, 5}, {0, 5, 4}, {1, 2, 6}, {1, 6, 5}, {2, 3, 7}, {2, 7, 6}, {3, 0, 4}, {3, 4, 7}},
                  Units::Metric);
  krOpenMesh mesh;
  meshtools::CreateOpenMesh(mesh, ring);
  const auto borders = GetHalfEdgeMeshBoundaryOutlines(mesh, {.keepBorders = true});
  ASSERT_EQ(borders.size(), 2u);
  EXPECT_EQ(borders[0].size(), 4u);
  // The outer border counts 16 and the hole, which runs the other way, -4.
  EXPECT_NEAR(GetArea(borders), 12, 1e-12);
  EXPECT_EQ(GetMeshBoundaryOutlines(ring, {.keepBorders = true}), borders);

  const auto turned = GetHalfEdgeMeshBoundaryOutlines(
      mesh, {.tolerance = 0.01, .firstTolerance = 0.001, .orient = true, .rotate = true});
  // With orient both outlines run the other way, so the sign of the area changes. These outlines
  // are closed, with 5 points instead of 4, and each starts at the last point of its border.
  EXPECT_NEAR(GetArea(turned), -12, 1e-12);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(turned[i].size(), 5u);
    EXPECT_EQ(turned[i].front(), borders[i].back());
  }

  // A mesh without data raises, whereas a closed one simply has no outlines.
  EXPECT_THROW(GetMeshBoundaryOutlines(Mesh(Units::Metric), {}), misc::krException);
  EXPECT_TRUE(GetMeshBoundaryOutlines(test::MakeTorus(12, 8), {}).empty());
}

TEST(GetMeshBoundaryOutlines, RemovesShortSpikes) {
  // The border of one triangle fan around a centre; the spike is 0.1 long.
  const auto count = [](const Point& tip, double tolerance) {
    std::vector<Point> rim{{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, tip, {0, 2, 0}};
    std::vector<krTTriangle<double>> fan;
    // The rim has the indices 0 to 4, and the centre is added after it as point 5.
    for (uint32_t i = 0; i < 5; ++i) fan.push_back({i, (i + 1) % 5, 5});
    rim.push_back({1, 1, 0});
    return GetMeshBoundaryOutlines(Mesh(rim, fan, Units::Metric),
                                   {.keepBorders = true, .tolerance = tolerance})[0]
        .size();
  };
  // The tip is hypot(0.05, 0.1), about 0.11, away from (2, 2), and its angle is about 61 degrees.
  // It goes with a tolerance of 0.2 and stays with 0.05. The last case has the same length but a
  // blunt angle, so it stays despite the larger tolerance.
  EXPECT_EQ(count({2.05, 2.1, 0}, 0.2), 4u);
  EXPECT_EQ(count({2.05, 2.1, 0}, 0.05), 5u);
  EXPECT_EQ(count({1.95, 2.1, 0}, 0.2), 5u);  // 114 degrees
}

}  // namespace
