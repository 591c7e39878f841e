// Maps of free tool directions against a loop over all obstacles and against distances to the tool itself.
#include "collision/collmap/krtiltrotarymapcreator.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <random>
#include <utility>

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "collision/checking/krtoolmanager.h"
#include "collision/primitives/tests/roundedholder.h"
#include "mathdef/krangles.h"

namespace collMap {
namespace {

using Point = krTiltRotaryMapCreator::Point;
using mathdef::kDegToRad;
using mathdef::kPi;

constexpr double kBall = 5, kTolerance = 0.01;

krTiltRotaryMapCreator::krToolParams MakeParams() {
  krTiltRotaryMapCreator::krToolParams params{.ballRadius = kBall, .pivotHeight = kBall};
  params.tolerance = kTolerance;
  params.parts.checkArbor = params.parts.checkHolder = params.parts.checkCuttingPart =
      params.parts.checkShoulder = true;
  return params;
}

krTiltRotaryMapCreator::Tool MakeTool() {
  return krTiltRotaryMapCreator::Tool(new cadcam::krSpherMill(cadcam::test::MakeDimensions()));
}

// The tool as the collision check sees it, for references that don't go through the map creator.
cc::krCollToolPointer MakeCollTool(const cc::krCollOpPartsParams& parts) {
  cc::krToolManager manager(kTolerance);
  manager.SetTool(MakeTool(), parts, measures::krUnitsFactory::Metric, false);
  return manager.GetCollTool({});
}

// Two walls, 12 apart, and a point far off: the tool has to lean along them.
std::vector<Point> MakeWalls(double step) {
  // The far point checks that obstacles beyond the reach do no harm. One wall leans outwards, from
  // y = 5 at z = -10 to 10 at z = 40; the other is bent, from -6 at x = 0 to -18 at both ends.
  std::vector<Point> points{{0, 0, 500}};
  for (double x = -40; x <= 40; x += step) {
    for (double z = -10; z <= 40; z += step) {
      points.emplace_back(x, 6 + 0.1 * z, z);
      points.emplace_back(x, -6 - 0.3 * std::abs(x), z);
    }
  }
  return points;
}

// Regions hold directions as azimuth and polar angle. The direction may have any length but 0.
bool IsFree(const krSweepPolySet& region, const Point& direction) {
  return IsInside(region, {std::atan2(direction.y, direction.x), std::acos(direction.z / direction.Length())},
                  true);
}

TEST(ToolContour, FollowsTheWidestPieceAndClosesGaps) {
  const auto make = [](const cc::krCollPiece& piece) { return cc::krCollPrimitive(piece); };
  const cc::krCollTool tool({{{make({cc::krCollSphere{3}, 0}), make({cc::krCollCylinder{3, 17}, 3})},
                              {make({cc::krCollCone{4, 6, 10}, 30})},
                              {},
                              {},
                              {}}},
                            0, 3);
  const krToolContour contour = GetToolContour(tool);
  // The contour's radius at a height, or -1 outside it. The strict comparison passes over upright
  // steps, which have no width to divide by.
  const auto radiusAt = [&](double height) {
    for (size_t i = 1; i < contour.size(); ++i) {
      const auto &a = contour[i - 1], &b = contour[i];
      if (a.x < height && height <= b.x) return a.y + (b.y - a.y) * (height - a.x) / (b.x - a.x);
    }
    return -1.0;
  };
  // At height 1 the ball of radius 3 has the radius sqrt(3 * 3 - 2 * 2). Height 35 is halfway up
  // the cone, between 4 and 6.
  EXPECT_NEAR(radiusAt(1), std::sqrt(5), 1e-3);
  EXPECT_NEAR(radiusAt(15), 3, 1e-12);
  EXPECT_NEAR(radiusAt(25), 0, 1e-12);
  EXPECT_NEAR(radiusAt(35), 5, 1e-12);
  EXPECT_EQ(contour.back(), (cadcam::krTPoint2d<double>(40, 0)));

  // The flank's end is farthest from the ball's centre but for the cone.
  const krToolDistToAngleMapper mapper(tool, 3, 3, 0);
  // With the pivot 3 above the tip, the cone's upper edge lies 37 high and 6 aside, at distance
  // 37.48; the cylinder's end lies 17 high and 3 aside. Distance 38 is beyond both.
  EXPECT_NEAR(mapper.GetReach(), std::hypot(37, 6), 1e-9);
  EXPECT_NEAR(mapper.GetAngle(std::hypot(17, 3)), std::atan2(3, 17), 1e-3);
  EXPECT_EQ(mapper.GetAngle(38), 0);
  // In this range the cylinder's flank at 16 wins with about 0.19; the cone gives no more than 6 /
  // 37, about 0.16.
  EXPECT_NEAR(mapper.GetLargestAngle(16, 100), std::atan2(3, 16), 5e-3);
  for (double from = 3.1; from < 40; from += 0.37) {
    for (const double to : {from, from + 0.1, from + 7, 100.0}) {
      const double bound = mapper.GetAngleBound(from, to);
      ASSERT_GE(bound, mapper.GetLargestAngle(from, to));
      // The bound works on whole cells, here less than 0.01 long, so it is compared with the exact
      // angle of a slightly wider range. Beyond the reach it remains that of the last cell, hence
      // the 37.
      ASSERT_LE(bound, mapper.GetLargestAngle(std::min(from, 37.0) - 0.02, to + 0.02) + 1e-5);
    }
  }
}

// A map without them would lead the holder into the part.
TEST(ToolContour, RefusesMeshes) {
  const cadcam::krTMesh<double> holder({{-9, 0, 0}, {9, 0, 0}, {0, 9, 9}}, {{0, 1, 2}},
                                       measures::krUnitsFactory::Metric);
  const cc::krCollPiece piece = cc::CreateMeshPiece(holder, 20, {measures::krUnitsFactory::Metric, 0.01});
  const cc::krCollTool tool(
      {{{cc::krCollPrimitive({cc::krCollSphere{kBall}, 0})}, {}, {}, {cc::krCollPrimitive(piece)}, {}}}, 0,
      kBall);
  EXPECT_THROW(GetToolContour(tool), misc::krException);
}

// A long neck comes out of the ball within one step of its outline.
TEST(ToolDistToAngleMapper, KnowsTheWholeNeckRightBehindTheBall) {
  constexpr double kMargin = 0.0025, kLength = 100;
  for (const double neck : {0.5, 2.0, 4.0, kBall}) {
    const cc::krCollTool tool({{{cc::krCollPrimitive({cc::krCollSphere{kBall}, 0}),
                                 cc::krCollPrimitive({cc::krCollCylinder{neck, kLength}, kBall})},
                                {},
                                {},
                                {},
                                {}}},
                              0, kBall);
    const krToolDistToAngleMapper mapper(tool, kBall, kBall, kMargin);
    // 5 is less than the ball with its margin, 5.0025, so nothing counts there yet.
    EXPECT_EQ(mapper.GetAngle(kBall), 0);
    // The first distance is a hair behind the margin, where the table has just jumped from 0 to
    // the neck's full angle.
    for (const double distance : {kBall + 1.001 * kMargin, kBall + 0.01, kBall + 0.1, kBall + 1, 40.0}) {
      // A flank at this radius is seen at asin(neck / distance). Too small an angle would miss a
      // collision, so the table may fall short by no more than 1e-6, but exceed by up to 0.02.
      const double angle = std::asin(neck / distance), found = mapper.GetAngle(distance);
      EXPECT_TRUE(angle - 1e-6 < found && found < angle + 0.02) << neck << ' ' << distance << ": " << found;
    }
    // The neck looks widest where it leaves the ball; from there on the angle falls, so there is a
    // single peak.
    EXPECT_NEAR(mapper.GetLargestAngle(1, 100), std::asin(neck / (kBall + kMargin)), 1e-6);
    EXPECT_EQ(mapper.GetPeaks().size(), 1u);
  }
}

// Three steps with round edges, and a clearance that grows upwards: hundreds of small arcs.
TEST(ToolDistToAngleMapper, StaysSmallForRoundedHolders) {
  cadcam::krTypedRevolvedTool::Dimensions dimensions = cadcam::test::MakeDimensions();
  dimensions.holder = cadcam::krHolderDefinition(cadcam::krRevolvedSolidDefinition(
      cc::test::MakeRoundedHolderProfile(), measures::krUnitsFactory::Metric));
  cc::krCollOpPartsParams parts = MakeParams().parts;
  parts.holderOffsets = {1, 2};
  parts.clearance = 0.15;
  cc::krToolManager manager(kTolerance);
  manager.SetTool(krTiltRotaryMapCreator::Tool(new cadcam::krSpherMill(dimensions)), parts,
                  measures::krUnitsFactory::Metric, false);
  const cc::krCollToolPointer tool = manager.GetCollTool({});

  // Bytes in use on the heap and in separately mapped blocks, as large vectors may lie in either.
  const auto getMemory = [] {
    const auto info = mallinfo2();
    return info.uordblks + info.hblkhd;
  };
  const size_t before = getMemory();
  const krToolDistToAngleMapper mapper(*tool, kBall, kBall, kTolerance / 4);
  EXPECT_LT(getMemory() - before, size_t{5} << 20);

  // The angle of the outermost point of the outline at a distance.
  const krToolContour contour = GetToolContour(*tool);
  const auto getAngle = [&](double distance) {
    double largest = 0;
    for (size_t i = 1; i < contour.size(); ++i) {
      const cadcam::krTPoint2d<double> pivot(kBall, 0), a = contour[i - 1] - pivot, b = contour[i] - pivot;
      if (std::min(a.Length(), b.Length()) > distance || std::max(a.Length(), b.Length()) < distance)
        continue;
      const double way = (b - a).SquaredLength(), along = a.Dot(b - a);
      // Solves for the part of the edge at which it has this distance from the pivot. An edge that
      // starts inside the circle leaves it at the larger solution; one that starts outside enters
      // it at the smaller.
      const double root = std::sqrt(along * along + way * (distance * distance - a.SquaredLength()));
      const auto p = a + (b - a) * ((a.Length() < distance ? root : -root) - along) / way;
      largest = std::max(largest, std::atan2(p.y, p.x));
    }
    return largest;
  };
  // Where the outline runs across the way from the pivot, the angle changes steeply with the
  // distance. Table and outline are therefore compared up to a shift of 3e-4 in distance, and up
  // to the same length aside, taken as an angle.
  constexpr double kNear = 3e-4;
  for (double distance = 45; distance < mapper.GetReach() - 0.1; distance += 0.0137) {
    const double angle = getAngle(distance), found = mapper.GetAngle(distance), slack = kNear / distance;
    const double around = std::max(getAngle(distance - kNear), getAngle(distance + kNear));
    // Too small an angle would hide a collision, too large a one would only cost directions; both
    // are held to the slack.
    EXPECT_GT(mapper.GetLargestAngle(distance - kNear, distance + kNear), angle - slack) << distance;
    EXPECT_LT(found, std::max(angle, around) + slack) << distance;
  }
}

TEST(DirectionMap, LosesWhatLiesInTheCap) {
  const krSectorTable table(180);
  std::mt19937 random(5);
  std::normal_distribution<double> normal;
  for (int i = 0; i < 300; ++i) {
    // The two poles come first, one with an axis that isn't of unit length. There a cap covers
    // whole circles of azimuth instead of a part of them.
    const Point axis = i == 0   ? Point(0, 0, 1)
                       : i == 1 ? Point(0, 0, -2)
                                : Point(normal(random), normal(random), normal(random));
    const double angle = std::abs(normal(random));
    krDirectionMap map(table);
    map.SubtractCap(axis, angle);
    EXPECT_FALSE(map.HasFreeDirection(axis, angle - 1e-9));
    const krSweepPolySet region = map.ToSweepPolySet(0, 0);
    for (int j = 0; j < 200; ++j) {
      const Point direction = Point(normal(random), normal(random), normal(random)).Normalized();
      const double between = std::acos(std::clamp(direction.Dot(axis.Normalized()), -1.0, 1.0));
      // Rows decide by their middles.
      if (std::abs(between - angle) < 0.6 * kDegToRad) continue;
      ASSERT_EQ(IsFree(region, direction), between > angle);
    }
  }
}

// Also where rows have fallen into many pieces, and a cap reaches into one by a hair.
TEST(DirectionMap, LosesOfEachCapWhatAFreshMapLoses) {
  const krSectorTable table(90);
  std::mt19937 random(8);
  std::normal_distribution<double> normal;
  krDirectionMap map(table);
  krSweepPolySet left = map.ToSweepPolySet(0, 0);
  int changeCount = 0;
  for (int i = 0; i < 300; ++i) {
    const Point axis(normal(random), normal(random), normal(random));
    const double size = std::abs(normal(random)) / 5;
    // The second cap reaches only 2e-7 farther than the first, so it adds a sliver at most.
    for (const double angle : {size, size + 2e-7}) {
      krDirectionMap fresh(table);
      fresh.SubtractCap(axis, angle);
      const krSweepPolySet before = std::exchange(left, Intersect(left, fresh.ToSweepPolySet(0, 0)));
      // Has to be asked before the cap is subtracted: it must say exactly whether the cap will
      // change the map. MayHaveFreeDirection may err, but only towards yes.
      ASSERT_EQ(map.HasFreeDirection(axis, angle), left != before);
      ASSERT_TRUE(left == before || map.MayHaveFreeDirection(axis, angle));
      map.SubtractCap(axis, angle);
      ASSERT_EQ(map.ToSweepPolySet(0, 0), left);
      changeCount += left != before;
    }
  }
  // Of the 600 caps some must change the map and some must not, or one of the two answers would go
  // untested.
  EXPECT_GT(changeCount, 200);
  EXPECT_LT(changeCount, 550);
}

// The cap lies across the seam of the azimuths, and the margin is an angle on the sphere.
TEST(DirectionMap, LosesTheMarginInAzimuth) {
  const krSectorTable table(180);
  const Point axis = Point(-1, 0.1, 0.4).Normalized();
  constexpr double kAngle = 0.5, kMargin = 0.2, kSlack = 0.02;
  krDirectionMap map(table);
  map.SubtractCap(axis, kAngle);
  const krSweepPolySet region = map.ToSweepPolySet(kMargin, 0);
  // Whether a turn in azimuth within the margin leads into the cap. At a polar angle, a turn moves
  // the direction by only its sine times as much, so at 0.3 a margin of 0.2 takes 0.677 radians of
  // azimuth.
  const auto isNearCap = [&](double azimuth, double polar, double slack) {
    for (double aside = -1; aside <= 1; aside += 0.01) {
      const double turned = azimuth + aside * (kMargin + slack) / std::sin(polar);
      const Point direction(std::sin(polar) * std::cos(turned), std::sin(polar) * std::sin(turned),
                            std::cos(polar));
      if (direction.Dot(axis) > std::cos(kAngle + slack)) return true;
    }
    return false;
  };
  int freeCount = 0, lostCount = 0;
  // Stays off the poles, where the division by the sine would let the turns grow without limit.
  for (double polar = 0.3; polar < 2.8; polar += 0.07) {
    for (double azimuth = -3.13; azimuth < kPi; azimuth += 0.05) {
      // A smaller and a larger cap and margin bracket the answer; where the two disagree, the
      // direction is too near the edge to be judged and is skipped.
      const bool isLost = isNearCap(azimuth, polar, -kSlack);
      if (isLost != isNearCap(azimuth, polar, kSlack)) continue;
      ASSERT_EQ(IsInside(region, {azimuth, polar}, true), !isLost) << azimuth << ' ' << polar;
      ++(isLost ? lostCount : freeCount);
    }
  }
  EXPECT_GT(std::min(freeCount, lostCount), 300);
}

// Obstacles leave the same of a region whether the map begins with it or with all directions.
TEST(DirectionMap, BeginsWithARegion) {
  const krSectorTable table(180);
  std::mt19937 random(7);
  std::normal_distribution<double> normal;
  const auto subtract = [&](krDirectionMap& map, const std::vector<std::pair<Point, double>>& caps) {
    for (const auto& [axis, angle] : caps) map.SubtractCap(axis, angle);
    return map.ToSweepPolySet(0, table.GetStep() / 2);
  };
  int leftCount = 0;
  for (int i = 0; i < 100; ++i) {
    std::vector<std::pair<Point, double>> first, second;
    for (auto* caps : {&first, &second}) {
      for (int j = 0; j < 8; ++j)
        caps->push_back({{normal(random), normal(random), normal(random)}, std::abs(normal(random)) / 2});
    }
    krDirectionMap map(table), all(table);
    const krSweepPolySet region = subtract(map, first);
    // One map begins with what the first caps left, the other with all directions, and both lose
    // the second caps. Cut with the region, they have to be equal.
    krDirectionMap part(table, region);
    const krSweepPolySet left = Intersect(region, subtract(part, second));
    ASSERT_EQ(left, Intersect(region, subtract(all, second)));
    // Empty remainders agree too easily, so enough of the cases must keep something.
    leftCount += !left.IsEmpty();
  }
  EXPECT_GT(leftCount, 50);
}

TEST(TiltRotaryMapCreator, FreeDirectionsKeepTheWholeToolClear) {
  const krVirtualRotator rotator({0.3, 0.2, 1});
  std::vector<Point> points = MakeWalls(2), turned;
  for (const Point& p : points) turned.push_back(rotator.Rotate(p));
  krTiltRotaryMapCreator creator(rotator, 180);
  // As two surfaces, and one without points.
  const auto middle = turned.begin() + static_cast<std::ptrdiff_t>(turned.size() / 2);
  for (const std::vector<Point>& some :
       {std::vector(turned.begin(), middle), {}, std::vector(middle, turned.end())})
    creator.AddTool(some, MakeTool(), MakeParams());

  const Point pivot(1, 0.3, 2);
  krDirectionMap map(creator.GetSectorTable());
  creator.AddPoints(map, pivot, 0);
  const krSweepPolySet region = map.ToSweepPolySet(0, 0);

  // Every obstacle by itself.
  cc::krCollOpPartsParams parts = MakeParams().parts;
  parts.clearance = 0.15;
  // This mapper has to give the angles that the creator works with, as the two regions are
  // compared for equality.
  const krToolDistToAngleMapper mapper(*MakeCollTool(parts), kBall, kBall, kTolerance / 4);
  krDirectionMap plain(creator.GetSectorTable());
  for (const Point& p : turned) {
    const Point way = p - rotator.Rotate(pivot);
    // No direction brings the tool to a point beyond its reach, such as the one at 500. GetAngle's
    // 0 there means no contact, not a cap to remove.
    if (way.Length() <= mapper.GetReach()) plain.SubtractCap(way, mapper.GetAngle(way.Length()));
  }
  EXPECT_EQ(region, plain.ToSweepPolySet(0, 0));

  // Made without the clearance of 0.15 set above, for distances to the tool itself.
  const cc::krCollToolPointer tool = MakeCollTool(MakeParams().parts);
  std::mt19937 random(6);
  std::normal_distribution<double> normal;
  int freeCount = 0, wrongCount = 0;
  for (int i = 0; i < 500; ++i) {
    const Point axis = Point(normal(random), normal(random), normal(random)).Normalized();
    double nearest = 1e308;
    for (const Point& p : points) {
      const Point way = p - pivot;
      const double height = way.Dot(axis);
      // The tool is round, so a point counts only by its distance from the axis and its height.
      // Tool heights begin at the tip, one ball radius below the pivot.
      const Point local((way - axis * height).Length(), 0, height + kBall);
      for (const cc::krCollPrimitive& primitive : tool->GetPrimitives()) {
        nearest = std::min(nearest, primitive.GetElement().AbstandPunkt({local.x, local.y, local.z}).abstand);
      }
    }
    // The axis was drawn in the frame of the part, but the region lies in the rotator's.
    const bool isFree = IsFree(region, rotator.Rotate(axis));
    freeCount += isFree;
    // Half a row of 1 degree at the end of the holder makes 0.8.
    if (isFree ? nearest < -0.8 : nearest > 0.9) ++wrongCount;
  }
  EXPECT_GT(freeCount, 20);
  EXPECT_EQ(wrongCount, 0);
}

// No direction leads to the middle of the obstacles.
TEST(TiltRotaryMapCreator, SeesWallsRightBetweenWhichTheBallIs) {
  std::vector<Point> points;
  for (int y = -20; y <= 20; y += 2) {
    // Two walls, 8 to either side of the pivot, so that the obstacles' common middle is the ball's
    // centre itself.
    for (int z = -20; z <= 20; z += 2) points.insert(points.end(), {Point(-8, y, z), Point(8, y, z)});
  }
  krTiltRotaryMapCreator creator(krVirtualRotator({0, 0, 1}), 180);
  creator.AddTool(points, MakeTool(), MakeParams());
  krDirectionMap map(creator.GetSectorTable());
  creator.AddPoints(map, {}, 0);
  const krSweepPolySet region = map.ToSweepPolySet(0, 0);
  EXPECT_TRUE(IsFree(region, {0, 0.1, 1}));
  EXPECT_FALSE(IsFree(region, {1, 0, 1}));
}

TEST(TiltRotaryMapCreator, TrianglesBlockWhatTheirPointsBlock) {
  krTiltRotaryMapCreator creator(krVirtualRotator({0, 0, 1}), 180);
  creator.AddTool({}, MakeTool(), MakeParams());
  // A tool without obstacles still counts and has an index, which AddTriangle needs.
  EXPECT_EQ(creator.GetToolCount(), 1u);
  krDirectionMap map(creator.GetSectorTable());
  // A plate beside the ball: the shank may lean away from it, and stand.
  creator.AddTriangle(map, {}, 0, {{{5.5, -30, -10}, {5.5, 30, -10}, {5.5, 0, 40}}}, 0);
  const krSweepPolySet region = map.ToSweepPolySet(0, 0);
  EXPECT_TRUE(IsFree(region, {0, 0.01, 1}));
  EXPECT_TRUE(IsFree(region, {-1, 0, 1}));
  // Leaning by 14 degrees, the axis crosses the plate at z = 22, below its top at 40; lying flat,
  // it goes through the plate at z = 0.
  EXPECT_FALSE(IsFree(region, {1, 0, 4}));
  EXPECT_FALSE(IsFree(region, {1, 0, 0}));

  krTiltRotaryMapCreator::krToolParams params = MakeParams();
  params.tolerance = 0;
  EXPECT_THROW(creator.AddTool({}, MakeTool(), params), misc::krException);
  EXPECT_THROW(krSectorTable(0), misc::krException);
  params = MakeParams();
  params.offsets = {0, 0.5, 0.4};
  EXPECT_THROW(creator.AddTool({}, MakeTool(), params), misc::krException);
}

// However coarse a mesh is: up to the angle, a triangle and its small parts block the same.
TEST(TiltRotaryMapCreator, LargeTrianglesBlockWhatTheirPartsBlock) {
  krTiltRotaryMapCreator creator(krVirtualRotator({0, 0, 1}), 180);
  creator.AddTool({}, MakeTool(), MakeParams());
  constexpr double kAngle = 0.04;
  constexpr int kParts = 40;
  const Point corner(5.2, -60, -20), along(3, 150, 10), up(-4, 20, 70);
  // Cuts the triangle into parts * parts equal ones, 1600 for 40, and takes them all from one map.
  const auto getRegion = [&](int parts, double angle) {
    krDirectionMap map(creator.GetSectorTable());
    const auto get = [&](int i, int j) { return corner + (along * i + up * j) / parts; };
    for (int i = 0; i < parts; ++i) {
      for (int j = 0; i + j < parts; ++j) {
        creator.AddTriangle(map, {}, 0, {get(i, j), get(i + 1, j), get(i, j + 1)}, angle);
        // Along the side opposite the corner only the first half of a cell lies in the triangle.
        if (i + j + 1 == parts) continue;
        creator.AddTriangle(map, {}, 0, {get(i + 1, j), get(i + 1, j + 1), get(i, j + 1)}, angle);
      }
    }
    return map.ToSweepPolySet(0, 0);
  };
  const krSweepPolySet large = getRegion(1, 0), wideLarge = getRegion(1, kAngle);
  const krSweepPolySet small = getRegion(kParts, 0), wideSmall = getRegion(kParts, kAngle);
  int freeCount = 0, blockedCount = 0;
  for (double polar = 0.05; polar < 3.1; polar += 0.1) {
    for (double azimuth = -3.1; azimuth < 3.1; azimuth += 0.1) {
      const Point axis(std::sin(polar) * std::cos(azimuth), std::sin(polar) * std::sin(azimuth),
                       std::cos(polar));
      // Whatever the large triangle blocks without an angle, the small ones must block with 0.04
      // radians, about 2.3 degrees; the next line asks the same the other way round.
      EXPECT_TRUE(IsFree(large, axis) || !IsFree(wideSmall, axis)) << polar << ' ' << azimuth;
      EXPECT_TRUE(IsFree(small, axis) || !IsFree(wideLarge, axis)) << polar << ' ' << azimuth;
      ++(IsFree(large, axis) ? freeCount : blockedCount);
    }
  }
  EXPECT_GT(std::min(freeCount, blockedCount), 300);
}

// Beside the ball, beside the shank, below the holder and beyond the tool's end.
TEST(TiltRotaryMapCreator, TrianglesBlockWhatAllTheirPointsBlock) {
  krTiltRotaryMapCreator creator(krVirtualRotator({0, 0, 1}), 180);
  creator.AddTool({}, MakeTool(), MakeParams());
  cc::krCollOpPartsParams parts = MakeParams().parts;
  parts.clearance = 0.15;
  const krToolDistToAngleMapper mapper(*MakeCollTool(parts), kBall, kBall, kTolerance / 4);
  constexpr double kAngle = 1 * kDegToRad, kRow = 1 * kDegToRad;
  std::mt19937 random(4);
  std::uniform_real_distribution<double> share(0, 1);
  std::normal_distribution<double> normal;
  const auto getDirection = [&] {
    return Point(normal(random), normal(random), normal(random)).Normalized();
  };
  int freeCount = 0, blockedCount = 0;
  for (int i = 0; i < 60; ++i) {
    // Squaring the share brings more triangles close to the ball; the farthest lie beyond the
    // tool's end.
    const double distance = kBall + 0.1 + std::pow(share(random), 2) * mapper.GetReach();
    const double size = (i % 3 == 0 ? 0.2 : 1) * distance;
    const Point up = getDirection(), side = GetPerpendicular(up), start = up * distance;
    // All of it lies in the plane across the way, so none of it comes nearer.
    const auto getCorner = [&] {
      const double turn = 2 * kPi * share(random);
      return start + (side * std::cos(turn) + up.Cross(side) * std::sin(turn)) * (size * share(random));
    };
    const std::array<Point, 3> corners{getCorner(), getCorner(), getCorner()};
    // These two take the caps of 11476 points spread over the triangle, with angles a little
    // smaller and a little larger; what the triangle itself blocks has to lie between them.
    krDirectionMap map(creator.GetSectorTable()), less(creator.GetSectorTable()),
        more(creator.GetSectorTable());
    creator.AddTriangle(map, {}, 0, corners, kAngle);
    constexpr int kSteps = 150;
    for (int j = 0; j <= kSteps; ++j) {
      for (int k = 0; j + k <= kSteps; ++k) {
        const Point p = corners[0] + ((corners[1] - corners[0]) * j + (corners[2] - corners[0]) * k) / kSteps;
        if (p.Length() > mapper.GetReach()) continue;
        const double angle = mapper.GetAngle(p.Length()) + kAngle;
        // A row decides by its middle and can be off by half its height, which 0.7 rows cover; the
        // 1.5 below leave more room for blocking too much.
        less.SubtractCap(p, angle - 0.7 * kRow);
        more.SubtractCap(p, angle + 1.5 * kRow);
      }
    }
    // The regions hold what stays free, so the names turn round: smaller caps leave the wide one.
    const krSweepPolySet region = map.ToSweepPolySet(0, 0), wide = less.ToSweepPolySet(0, 0),
                         narrow = more.ToSweepPolySet(0, 0);
    for (int j = 0; j < 2000; ++j) {
      // Every other direction is drawn around the way to the triangle, where contact is likely;
      // the others come from the whole sphere.
      const Point axis = j % 2 ? getDirection() : (up + getDirection() * share(random)).Normalized();
      const bool isFree = IsFree(region, axis);
      // A free direction must be free of the smaller caps too, and a blocked one must lie in the
      // larger caps.
      ASSERT_TRUE(!isFree || IsFree(wide, axis)) << i << " at " << distance;
      ASSERT_TRUE(isFree || !IsFree(narrow, axis)) << i << " at " << distance;
      ++(isFree ? freeCount : blockedCount);
    }
  }
  // Of the 120000 directions both outcomes need a fair share, or one of the two bounds would
  // hardly be tested.
  EXPECT_GT(std::min(freeCount, blockedCount), 10000);
}

}  // namespace
}  // namespace collMap
