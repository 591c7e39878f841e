/*
 * Checks how Slice cuts a mesh into one section per plane and joins line ends across gaps. The
 * helpers reduce a section to its length, signed area and number of closed lines, and the tests
 * compare these with values found without the slicer, such as the formula for a faceted torus or
 * the cut through each single triangle. MakeRing supplies a band with holes of known width, so
 * that tolerances can be set just below or above a gap.
 */
#include "meshtools/krmeshgapbyplaneslicefixer.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/tests/testmeshes.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/tests/getexception.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = krMeshGapByPlaneSliceFixer::Point;
using Section = krMeshGapByPlaneSliceFixer::Section;

constexpr double kPi = std::numbers::pi;

// Adds up only the segments between stored points, so the last segment of a closed line counts
// only if the line repeats its first point.
double GetLength(const Section& section) {
  double length = 0;
  for (const auto& line : section) {
    for (size_t i = 1; i < line.GetPoints().size(); ++i)
      length += Distance(line.GetPoints()[i - 1], line.GetPoints()[i]);
  }
  return length;
}

size_t CountClosed(const Section& section) {
  return std::count_if(section.begin(), section.end(), [](const auto& line) { return line.IsClosed(); });
}

// Positive for closed lines that run counter-clockwise about the normal.
double GetArea(const Section& section, const Point& normal) {
  // Each line is a fan of triangles from its first point, so the segment back to that point adds
  // nothing. Lines around holes run the other way and subtract themselves.
  double area = 0;
  for (const auto& line : section) {
    const auto& points = line.GetPoints();
    for (size_t i = 1; i < points.size(); ++i)
      area += (points[i - 1] - points[0]).Cross(points[i] - points[0]).Dot(normal) / 2;
  }
  return area;
}

// A ring between two regular polygons, whose radii come from the polygon that stands for the tube.
double GetTorusArea(double z, int around, int across, double radius, double tubeRadius) {
  double inner = 0, outer = 0;
  for (int i = 0; i < across; ++i) {
    const double a = 2 * kPi * i / across, b = 2 * kPi * (i + 1) / across;
    const double from = tubeRadius * std::sin(a), to = tubeRadius * std::sin(b);
    // A corner exactly at z counts as above, so a line that climbs through it crosses once. Level
    // sides are skipped, which keeps the division below from being by 0.
    if ((from < z) == (to < z)) continue;
    const double part = (z - from) / (to - from);
    const double r = radius + tubeRadius * (std::cos(a) + part * (std::cos(b) - std::cos(a)));
    (r > radius ? outer : inner) = r;
  }
  // A regular polygon with n corners at distance r has the area n / 2 * sin(2 * pi / n) * r * r.
  // With radii of 40 and 15 the rings at z = 0 lie at 55 and 25, so 90 corners give 45 * 0.06976 *
  // (3025 - 625), about 7534.
  return around / 2.0 * std::sin(2 * kPi / around) * (outer * outer - inner * inner);
}

TEST(SliceMesh, ProgressReachesItsEnd) {
  struct Handler : interact::krUpdateHandlerGeneric {
    void SetProgress(double percent) override { last = percent; }
    double last = 0;
  } handler;
  // The handler lives on the stack, so the pointer gets a deleter that does nothing.
  const misc::krAutoPointer<interact::krUpdateHandlerInterface> shared(
      &handler, [](interact::krUpdateHandlerInterface*) {});
  interact::krUpdateHandlerManager manager(
      misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(shared));
  const auto progress = manager.GetRootExecutant();
  krMeshGapByPlaneSliceFixer::Slice(cadcam::test::MakeTorus(9, 8), {0, 0, 1}, {},
                                    {.planeDist = 1, .planeCount = 4, .progress = progress.Get()});
  EXPECT_EQ(handler.last, 100);
}

TEST(SliceMesh, SectionsOfATorusHaveTheirArea) {
  const Mesh torus = cadcam::test::MakeTorus(90, 60, 40, 15);
  // The third plane goes through rows of points, the first and the last miss the torus.
  const auto sections =
      krMeshGapByPlaneSliceFixer::Slice(torus, {0, 0, 1}, {7, 7, -16}, {.planeDist = 8, .planeCount = 5});
  ASSERT_EQ(sections.size(), 5u);
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    const double z = -16 + 8 * i;
    EXPECT_EQ(sections[i].size(), i == 0 ? 0u : 2u);
    EXPECT_EQ(CountClosed(sections[i]), sections[i].size());
    // A little above the row of points, where rounding has no say.
    EXPECT_NEAR(GetArea(sections[i], {0, 0, 1}), GetTorusArea(z + 1e-12, 90, 60, 40, 15), 1e-9);
    for (const auto& line : sections[i]) {
      for (const Point& point : line.GetPoints()) EXPECT_NEAR(point.z, z, 1e-12);
    }
  }
  EXPECT_TRUE(sections[4].empty());
}

TEST(SliceMesh, PlanesMayFollowEachOtherDownwards) {
  // Two faces that lie in planes: one looks down and shows, the other looks up.
  const Mesh box({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 2}, {2, 0, 2}, {0, 2, 2}},
                 {{0, 2, 1}, {3, 4, 5}, {0, 1, 4}, {0, 4, 3}, {1, 2, 5}, {1, 5, 4}, {2, 0, 3}, {2, 3, 5}},
                 measures::krUnitsFactory::Metric);
  const auto up = krMeshGapByPlaneSliceFixer::Slice(box, {0, 0, 1}, {}, {.planeDist = 1, .planeCount = 3});
  const auto down =
      krMeshGapByPlaneSliceFixer::Slice(box, {0, 0, 1}, {0, 0, 2}, {.planeDist = -1, .planeCount = 3});
  for (int i = 0; i < 3; ++i) {
    SCOPED_TRACE(i);
    // The base is a right triangle with legs of 2, so its area is 2. The plane through the lower
    // face yields it in full, the one through the upper face nothing.
    EXPECT_NEAR(GetArea(up[i], {0, 0, 1}), i < 2 ? 2 : 0, 1e-12);
    // The downward run starts at z = 2, so its section 2 - i lies at the height of section i of
    // the other run.
    EXPECT_NEAR(GetArea(down[2 - i], {0, 0, 1}), GetArea(up[i], {0, 0, 1}), 1e-12);
  }
}

TEST(SliceMesh, AnyPlaneCutsAllTrianglesInItsWay) {
  const Mesh torus = cadcam::test::MakeTorus(30, 20, 40, 15);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> any(-1, 1);
  for (int i = 0; i < 50; ++i) {
    SCOPED_TRACE(i);
    const Point normal = Point(any(random), any(random), any(random)).Normalized();
    const double height = 30 * any(random);
    const Section section = krMeshGapByPlaneSliceFixer::Slice(torus, normal, normal * height)[0];
    EXPECT_EQ(CountClosed(section), section.size());

    double length = 0;
    for (const auto& triangle : torus.GetTriangles()) {
      std::vector<Point> cut;
      for (int j = 0; j < 3; ++j) {
        const Point &a = torus.GetPoints()[triangle.vertices[j]],
                    &b = torus.GetPoints()[triangle.vertices[(j + 1) % 3]];
        const double from = normal.Dot(a) - height, to = normal.Dot(b) - height;
        // Going round a triangle the sign changes twice or not at all, so there are two cut points
        // or none. With distances of 2 and -1 the cut lies 2 / 3 of the way from a to b.
        if ((from > 0) != (to > 0)) cut.push_back(a + (b - a) * (from / (from - to)));
      }
      if (cut.size() == 2) length += Distance(cut[0], cut[1]);
    }
    EXPECT_NEAR(GetLength(section), length, 1e-9);
    EXPECT_GE(GetArea(section, normal), 0);
  }
}

// A flat strip of triangles around a ring, 10 high, without the given quarters of a hundred.
Mesh MakeRing(const std::vector<std::pair<int, int>>& holes) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < 100; ++i) {
    const double angle = 2 * kPi * i / 100;
    // The steps of a hole get their points too, so step i keeps the indices 2 * i at the bottom
    // and 2 * i + 1 at the top.
    for (const double z : {0.0, 10.0}) points.push_back({20 * std::cos(angle), 20 * std::sin(angle), z});
    const bool isHole = std::any_of(holes.begin(), holes.end(), [&](const auto& hole) {
      return static_cast<int>(i) >= hole.first && static_cast<int>(i) < hole.second;
    });
    if (isHole) continue;
    const uint32_t a = 2 * i, b = 2 * ((i + 1) % 100);
    triangles.push_back({a, b, b + 1});
    triangles.push_back({a, b + 1, a + 1});
  }
  return Mesh(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
}

TEST(SliceMesh, GapsAreClosedFromTheNearestEndsOn) {
  // The chord of one step at radius 20, about 1.256. The holes are two and three steps wide, with
  // chords of 2.51 and 3.76. So 1.9 steps bridge neither, 2.1 steps (2.64) only the narrow one,
  // which leaves a single open line, and 3.1 steps (3.89) both.
  const double step = 40 * std::sin(kPi / 100);
  const Mesh ring = MakeRing({{10, 12}, {50, 53}});
  const struct {
    double tolerance;
    size_t lines, closed;
  } cases[] = {{0, 2, 0}, {1.9 * step, 2, 0}, {2.1 * step, 1, 0}, {3.1 * step, 1, 1}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.tolerance);
    const Section section =
        krMeshGapByPlaneSliceFixer::Slice(ring, {0, 0, 1}, {0, 0, 5}, {.gapTolerance = row.tolerance})[0];
    EXPECT_EQ(section.size(), row.lines);
    EXPECT_EQ(CountClosed(section), row.closed);
  }
}

TEST(SliceMesh, LinesOfOtherDirectionsJoinOnRequest) {
  // Every other piece looks inwards.
  Mesh ring = MakeRing({{0, 2}, {25, 27}, {50, 52}, {75, 77}});
  std::vector<cadcam::krTTriangle<double>> triangles = ring.GetTriangles();
  for (auto& triangle : triangles) {
    // The first corner of step i is 2 * i, so the division numbers the quarters: step 30 has
    // corner 60 and belongs to piece 1.
    const uint32_t piece = triangle.vertices[0] / 50;
    if (piece % 2) std::swap(triangle.vertices[1], triangle.vertices[2]);
  }
  ring = Mesh(std::vector(ring.GetPoints()), std::move(triangles), ring.GetUnits());
  const auto slice = [&](bool keepDirection) {
    return krMeshGapByPlaneSliceFixer::Slice(ring, {0, 0, 1}, {0, 0, 5},
                                             {.gapTolerance = 3, .keepDirection = keepDirection})[0];
  };
  // Each gap now lies between two starts or two ends of lines, which don't join while directions
  // are kept.
  EXPECT_EQ(slice(true).size(), 4u);
  EXPECT_EQ(slice(false).size(), 1u);
  EXPECT_EQ(CountClosed(slice(false)), 1u);
  // Three pieces joined tail to tail and head to head stay one line.
  const Mesh part(std::vector(ring.GetPoints()),
                  {ring.GetTriangles().begin(), ring.GetTriangles().begin() + 138}, ring.GetUnits());
  // Each piece has 23 steps of two triangles, so the first 138 triangles are the pieces 0 to 2.
  EXPECT_EQ(krMeshGapByPlaneSliceFixer::Slice(part, {0, 0, 1}, {0, 0, 5},
                                              {.gapTolerance = 3, .keepDirection = false})[0]
                .size(),
            1u);
}

TEST(SliceMesh, StraightLinesDontCloseAndPlanesNeedADistance) {
  const Mesh strip({{0, 0, 0}, {1, 0, 0}, {1, 0, 2}, {0, 0, 2}}, {{0, 1, 2}, {0, 2, 3}},
                   measures::krUnitsFactory::Metric);
  // The ends lie 1 apart, well within the tolerance, but a closing segment would only run back
  // over the line and double its length.
  const Section section =
      krMeshGapByPlaneSliceFixer::Slice(strip, {0, 0, 1}, {0, 0, 1}, {.gapTolerance = 5})[0];
  ASSERT_EQ(section.size(), 1u);
  EXPECT_FALSE(section[0].IsClosed());
  EXPECT_NEAR(GetLength(section), 1, 1e-12);
  EXPECT_TRUE(krMeshGapByPlaneSliceFixer::Slice(strip, {0, 0, 1}, {}, {.planeCount = 0}).empty());
  EXPECT_EQ(misc::GetException([&] {
              krMeshGapByPlaneSliceFixer::Slice(strip, {0, 0, 1}, {}, {.planeDist = 1e-13, .planeCount = 2});
            }).GetMessage(),
            L"meshtools::krMeshGapByPlaneSliceFixer::Slice: planeDist can't be 0");
}

}  // namespace
}  // namespace meshtools
