/*
 * Measures how deep krSwarfFlank finds the side of a tool in facetted walls whose true depth is
 * known. Each test joins corners to a mesh, sets an upright tool beside it and compares the depth
 * from FindDeepestGouge with how far the wall stands out. The random tests have fixed seeds, so a
 * failing round can be run again, and SCOPED_TRACE tells which one it was.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/mesh/krtrianglecollector.h"

namespace {

using Point = krSwarfFlank::Point;

// A blade's side of a few facets, of which one corner stands out. The flank lies along it and cuts as deep as
// that corner, also right below the top, which the tool touches nearly everywhere above it.
TEST(SwarfFlank, TheDeepestCornerIsFound) {
  constexpr double kWidth = 20;
  constexpr int kFacets = 12;
  std::mt19937 random(7);
  const auto draw = [&](double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(random);
  };
  krSwarfParams params;
  params.SetCutTolerance(0.01);
  for (int i = 0; i < 300; ++i) {
    SCOPED_TRACE(i);
    const krSwarfTool tool{draw(1, 5), 0};
    const double facet = draw(0.2, 0.3) * tool.radius;
    const int deepest = kFacets - i % 3;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const Point side(kWidth, 0, 0);
    for (int k = 0; k < kFacets; ++k) {
      const auto getCorner = [&](int corner) {
        // The deepest corner is asked for first, since it may also be the top one: for i = 0
        // corner 12 gets 0.02 and not 0.002. For i = 1 and 2 it is corner 11 and 10.
        return Point(0, corner == deepest ? 0.02 : corner == kFacets ? 0.002 : 0, corner * facet);
      };
      const Point below = getCorner(k), above = getCorner(k + 1);
      triangles.AddTriangle(below - side, below + side, above + side);
      triangles.AddTriangle(below - side, above + side, above - side);
    }
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    krSwarfPathPoint position;
    // The axis is one radius from the plane y = 0, so the tool cuts into a corner by just that
    // corner's y.
    position.tool.point = {0, tool.radius, 0};
    position.tool.axis = {0, 0, 1};
    // The reach ends at the wall's top or slightly above it: with radius 4 and facets of 1 the
    // wall is 12 high and the reach 12 to 12.16.
    position.reach = kFacets * facet + draw(0, 0.04) * tool.radius;
    EXPECT_NEAR(krSwarfFlank(tool, params, {mesh}).FindDeepestGouge(position).depth, 0.02, 0.003);
  }
}

// Between two places that the tool touches equally deep, below the blade's top.
TEST(SwarfFlank, ARidgeBetweenTwoEqualPlacesIsFound) {
  constexpr int kFacets = 24;
  krSwarfParams params;
  params.SetCutTolerance(0.01);
  for (const double top : {-0.0095, -0.0085, -0.0075}) {
    SCOPED_TRACE(top);
    const krSwarfTool tool{5, 0};
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const Point side(20, 0, 0);
    // From corner 23 downwards the wall recedes by 0.01 a row, save corner 1, which stands out by
    // 0.008. So corner 22 lies at -0.01 and corner 0 at -0.23, and the deepest cut is the 0.015 of
    // corner 23, one facet below the top.
    const auto getCorner = [&](int corner) -> Point {
      const double out = corner == kFacets       ? top
                         : corner == kFacets - 1 ? 0.015
                         : corner == 1           ? 0.008
                                                 : -0.01 * (kFacets - 1 - corner);
      return {0, out, 2.5 * corner};
    };
    for (int k = 0; k < kFacets; ++k) {
      triangles.AddTriangle(getCorner(k) - side, getCorner(k) + side, getCorner(k + 1) + side);
      triangles.AddTriangle(getCorner(k) - side, getCorner(k + 1) + side, getCorner(k + 1) - side);
    }
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    krSwarfPathPoint position;
    position.tool.point = {0, tool.radius, 0};
    position.tool.axis = {0, 0, 1};
    position.reach = kFacets * 2.5;
    EXPECT_NEAR(krSwarfFlank(tool, params, {mesh}).FindDeepestGouge(position).depth, 0.015, 0.001);
  }
}

// Facets in rows of any height, as on a blade: only their edges can lie deepest in the flank.
TEST(SwarfFlank, EveryRidgeCounts) {
  constexpr double kTolerance = 0.001, kRadius = 4;
  std::mt19937 random(3);
  const auto draw = [&](double from, double to) {
    return std::uniform_real_distribution<double>(from, to)(random);
  };
  krSwarfParams params;
  params.SetCutTolerance(kTolerance);
  for (int i = 0; i < 200; ++i) {
    SCOPED_TRACE(i);
    const double angle = i % 2 * draw(0, 0.1), length = draw(10, 40);
    const Point side(20, 0, 0);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    double deepest = -1e9;
    // The blade's side leans as the flank does.
    const auto makeRow = [&](double height) {
      // out is measured square to the flank, hence the division by the cosine below. At height 10
      // with an angle of 0.1 and out = 0 the room is 4.998, and the wall lies at y = -5.023.
      const double out = draw(-0.01, 0.01), room = kRadius - out + height * std::sin(angle);
      // Rows at or beyond the ends of the flank do not count. At least one row does, since rows
      // are at most 6 apart and the length is 10 or more.
      if (height > 0 && height < length) deepest = std::max(deepest, out);
      return Point(0, -room / std::cos(angle), height);
    };
    Point below = makeRow(-1);
    while (below.z < length + kRadius) {
      const Point above = makeRow(below.z + draw(0.1, 6));
      triangles.AddTriangle(below - side, below + side, above + side);
      triangles.AddTriangle(below - side, above + side, above - side);
      below = above;
    }
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    krSwarfPathPoint position;
    position.tool.axis = {0, 0, 1};
    position.reach = length;
    const krSwarfFlank flank({.radius = kRadius, .taperAngle = angle}, params, {mesh});
    EXPECT_GT(flank.FindDeepestGouge(position).depth, deepest - kTolerance / 10);
    // A row outside the counted heights may stand out further, so the upper limit is the largest
    // out that a row can have, not deepest.
    EXPECT_LT(flank.FindDeepestGouge(position).depth, 0.01 + kTolerance / 10);
  }
}

// The shank's lower edge is flat, and ends above the first wall.
TEST(SwarfFlank, ThickShanksOnlyTouchWhatReachesUpToThem) {
  const krSwarfTool tool{.radius = 4, .fluteLength = 13, .shankRadius = 6};
  // The flute length of 13 lies between the two heights. The wall of 10 meets just the flute,
  // whose radius of 4 ends at the wall, while the wall of 15 also meets the shank, whose radius of
  // 6 goes 2 beyond it.
  const std::pair<double, double> cases[] = {{10, 0}, {15, 2}};
  for (const auto& [height, depth] : cases) {
    SCOPED_TRACE(height);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle({-20, -4, 0}, {20, -4, 0}, {20, -4, height});
    triangles.AddTriangle({-20, -4, 0}, {20, -4, height}, {-20, -4, height});
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    krSwarfParams params;
    params.SetCutTolerance(0.01);
    krSwarfPathPoint position;
    position.tool.axis = {0, 0, 1};
    position.reach = height;
    EXPECT_NEAR(krSwarfFlank(tool, params, {mesh}).FindDeepestGouge(position).depth, depth, 0.001);
  }
}

}  // namespace
