// Meshes cut into surfaces, and sorted about an axis.
#include <gtest/gtest.h>

#include "cadcam/geometry/kr3dtriangle.h"
#include "cadcam/mesh/meshoutlines.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/sortmeshgroupsaroundaxis.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "meshtools/splitintosmoothregions.h"

namespace {

using meshtools::krMeshes;
using meshtools::krMeshPointer;
using meshtools::SortMeshGroupsAroundAxis;
using meshtools::SplitMeshesIntoSmoothRegions;
using meshtools::test::Point;

// A sheet of 6 x 4 squares with thin slits from the left border up to one x and from the right border back to
// another.
krMeshPointer MakeSlitSheet(double leftEnd, double rightEnd) {
  // Each half has two rows of squares, and both meet at a height of 2. There the points within a
  // slit move away from the other half by 0.01, while those from leftEnd to rightEnd, both
  // included, stay in common.
  const auto makeHalf = [&](double bottom, double slitSide) {
    return meshtools::test::MakeGrid(3, 7, false, [&](uint32_t i, uint32_t j) {
      const double x = j, y = bottom + i;
      return Point(x, y == 2 && (x < leftEnd || x > rightEnd) ? y + slitSide : y, 0);
    });
  };
  krMeshPointer sheet = makeHalf(0, -0.01);
  sheet->Merge(*makeHalf(2, 0.01));
  return sheet;
}

// The cube is in inches, unlike the other meshes here, so that the test notices if the regions
// lose their units.
krMeshPointer MakeCube() {
  return krMeshPointer(
      new cadcam::krTMesh<double>(cadcam::test::MakeBox({1, 1, 1}, measures::krUnitsFactory::Inch)));
}

// Facets that bend by 10 degrees each, with points as files have them.
krMeshPointer MakeCylinder(double radius, double rounding) {
  return meshtools::test::MakeGrid(2, 36, true, [&](uint32_t i, uint32_t j) {
    const double angle = j * 10 * mathdef::kDegToRad;
    // Rounding the coordinates makes the bends differ slightly from 10 degrees.
    const auto round = [&](double x) { return std::round(x / rounding) * rounding; };
    return Point(round(radius * std::cos(angle)), round(radius * std::sin(angle)), 20 * i);
  });
}

TEST(SplitMeshesIntoSmoothRegions, CutsAtEdgesAndSlits) {
  // Both triangles have point 0 in common but no edge, and that doesn't connect them.
  const krMeshPointer touching(
      new cadcam::krTMesh<double>({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}},
                                  {{0, 1, 2}, {0, 3, 4}}, measures::krUnitsFactory::Metric));
  // A sheet whose edge has one more point on one side: the triangle between both has no area.
  const krMeshPointer seam(new cadcam::krTMesh<double>(
      {{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {2, 2, 0}, {1, 1, 0}}, {{0, 1, 2}, {1, 4, 2}, {1, 3, 4}, {4, 3, 2}},
      measures::krUnitsFactory::Metric));
  // Without an angle, regions are cut just where the surface doesn't hang together, so two cubes
  // give two regions. The halves of a slit sheet hang together by rightEnd - leftEnd edges: one or
  // two of them are too few to keep it whole, three are enough.
  const struct {
    const char* name;
    krMeshes meshes;
    std::optional<double> angle;
    size_t regions;
  } cases[] = {
      {"cube, sharp edges", {MakeCube()}, 30, 6},
      {"cube, wide limit", {MakeCube()}, 100, 1},
      {"cube, no limit", {MakeCube(), MakeCube()}, {}, 2},
      {"a common corner only", {touching}, {}, 2},
      {"cylinder, just the limit", {MakeCylinder(25, 1e-10), MakeCylinder(12.5, 1e-4)}, 10, 2},
      {"cylinder, below the limit", {MakeCylinder(25, 1e-10)}, 9.98, 36},
      {"a triangle without an area in a seam", {seam}, 30, 2},
      {"whole sheet", {MakeSlitSheet(0, 6)}, {}, 1},
      {"slits one edge apart", {MakeSlitSheet(3, 4)}, {}, 2},
      {"slits two edges apart", {MakeSlitSheet(2, 4)}, {}, 2},
      {"slits three edges apart", {MakeSlitSheet(2, 5)}, {}, 1},
  };
  for (const auto& [name, meshes, angle, count] : cases) {
    SCOPED_TRACE(name);
    const krMeshes regions = SplitMeshesIntoSmoothRegions(meshes, angle);
    EXPECT_EQ(regions.size(), count);
    // The number of regions wouldn't show a triangle that is lost or used twice, but the sum of
    // the areas does.
    double area = 0, expected = 0;
    for (const krMeshPointer& mesh : meshes) expected += cadcam::test::Measure(std::as_const(*mesh)).area;
    for (const krMeshPointer& mesh : regions) {
      area += cadcam::test::Measure(std::as_const(*mesh)).area;
      EXPECT_EQ(mesh->GetUnits(), meshes[0]->GetUnits());
    }
    EXPECT_NEAR(area, expected, 1e-6);
  }
}

TEST(SplitMeshesAtRounds, MeasuresRadiiHoweverFinelyTheyAreMeshed) {
  constexpr double kRadius = 25;
  // The facets bend by 30, 10 and 2 degrees, all less than the 40 passed below, so the outcome
  // must depend on the radius alone.
  for (const uint32_t facets : {12, 36, 180}) {
    const krMeshPointer cylinder = meshtools::test::MakeGrid(3, facets, true, [&](uint32_t i, uint32_t j) {
      const double angle = 2 * std::numbers::pi * j / facets;
      // The rows are at 0, 7 and 28, so the triangles of both strips have different shapes.
      return Point(kRadius * std::cos(angle), kRadius * std::sin(angle), 7 * i * i);
    });
    // A limit of 23.75 is below the cylinder's radius and leaves it whole. One of 26.25 is above
    // it and makes each facet, with both of its strips, a region of its own.
    EXPECT_EQ(meshtools::SplitMeshesAtRounds({cylinder}, 40, 0.95 * kRadius).size(), 1);
    EXPECT_EQ(meshtools::SplitMeshesAtRounds({cylinder}, 40, 1.05 * kRadius).size(), facets);
  }
}

TEST(FindBordersOfSmoothRegions, GoesRoundEachRegion) {
  const krMeshes meshes = {MakeCube(), MakeSlitSheet(3, 4)};
  // With 30 degrees every face of the cube has a border. With 100 the cube is one closed region
  // without any, and just the sheet contributes.
  for (const double angle : {30, 100}) {
    // Outlines have single precision.
    using Line = std::vector<cadcam::krTPoint3d<float>>;
    std::vector<Line> expected;
    for (const krMeshPointer& region : SplitMeshesIntoSmoothRegions(meshes, angle)) {
      // Splitting must keep the points exactly, or borders found in the whole meshes couldn't be
      // compared with those of the regions.
      for (const Point& point : region->GetPoints()) {
        EXPECT_TRUE(std::ranges::any_of(meshes, [&](const krMeshPointer& mesh) {
          return std::ranges::find(mesh->GetPoints(), point) != mesh->GetPoints().end();
        }));
      }
      for (auto& border : cadcam::GetMeshBoundaryOutlines(*region, {.keepBorders = true}))
        expected.emplace_back(border.begin(), border.end());
    }
    const auto borders = meshtools::FindBordersOfSmoothRegions(meshes, angle);
    // This has to stop the test, as the loop uses the same index for both lists.
    ASSERT_EQ(borders.size(), expected.size());
    for (size_t i = 0; i < borders.size(); ++i) {
      // They may begin elsewhere.
      Line border(borders[i].begin(), borders[i].end());
      EXPECT_EQ(border.front(), border.back());
      // The repeated end has to go before the rotation, which would otherwise leave it in the
      // middle of the line. The expected lines don't repeat theirs.
      border.pop_back();
      const auto start = std::ranges::find(border, expected[i].front());
      // If the first point isn't found, this changes nothing and the comparison fails. Lines that
      // run the other way round fail too.
      std::rotate(border.begin(), start, border.end());
      EXPECT_EQ(border, expected[i]);
    }
  }
}

TEST(SortMeshGroupsAroundAxis, BeginsBehindTheWidestGap) {
  const cadcam::krTCylCoordSpace<double> space({5, 0, 0}, {0, 0, 1}, {1, 0, 0});
  // The angles 180, -100 and 100 have gaps of 80 from 100 to 180, 80 on to -100 and 200 back to
  // 100. The widest one ends at 100, so the order begins there although -100 is the smallest
  // number.
  const std::pair<std::vector<double>, std::vector<double>> cases[] = {
      {{40}, {40}}, {{120, 0, 90}, {0, 90, 120}}, {{180, -100, 100}, {100, 180, -100}}};
  for (const auto& [angles, expected] : cases) {
    std::vector<krMeshes> groups;
    for (const double angle : angles) {
      const double radians = angle * mathdef::kDegToRad;
      const Point direction(std::cos(radians), std::sin(radians), 0);
      // The part nearer to the axis stands elsewhere.
      groups.push_back({krMeshPointer(
          new cadcam::krTMesh<double>({Point(5, 0, 0) + direction * 10, Point(5, 0, 1) - direction}, {},
                                      measures::krUnitsFactory::Metric))});
    }
    SortMeshGroupsAroundAxis(space, groups);
    std::vector<double> sorted;
    for (const krMeshes& group : groups) {
      // Rounding to whole degrees allows an exact comparison with the expected angles.
      sorted.push_back(
          std::round(space.GetAngle(std::as_const(*group[0]).GetPoints()[0]) * mathdef::kRadToDeg));
    }
    EXPECT_EQ(sorted, expected);
  }
  // This is one group without any mesh, which has no angle to sort by.
  std::vector<krMeshes> empty(1);
  EXPECT_THROW(SortMeshGroupsAroundAxis(space, empty), misc::krException);
}

TEST(kr3dTriangle, HasTheBoxOfItsCorners) {
  const cadcam::kr3dTriangle<double> triangle({0, 0, 0}, {1, 2, 3}, {-1, 5, 0});
  // The corners span -1 to 1, 0 to 5 and 0 to 3.
  EXPECT_EQ(triangle.GetBoundingBox().GetSize(), Point(2, 5, 3));
}

}  // namespace
