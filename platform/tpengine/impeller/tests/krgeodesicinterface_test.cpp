// A ball rolls from a level floor up a round column.
#include "platform/tpengine/impeller/krgeodesicinterface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/tests/testwheel.h"
#include "misc/krexception.h"

namespace {

using namespace RotConfSpace;
using Geodesics = krGeodesicInterface;
using Point = Geodesics::Point;

constexpr double kBallRadius = 3, kColumnRadius = 5;

Point At(double radius, double angle, double height) {
  return {radius * std::cos(angle), radius * std::sin(angle), height};
}

// A flat floor ring from radius 40 in to the column, and the column's wall. A topRadius above
// kColumnRadius makes the wall lean outwards.
Geodesics::Meshes MakeColumn(double topRadius = kColumnRadius, double height = 40) {
  constexpr int kAround = 360;
  const auto grid = [](double r0, double z0, double r1, double z1) {
    return meshtools::test::MakeGrid(2, kAround, true, [=](uint32_t i, uint32_t j) {
      return At(i ? r1 : r0, 2 * mathdef::kPi * j / kAround, i ? z1 : z0);
    });
  };
  return {grid(40, 0, kColumnRadius, 0), grid(kColumnRadius, 0, topRadius, height)};
}

// Gives count + 1 points; the last returns to the first one's place and closes the ring.
Geodesics::PolyLine MakeRing(double radius, double height, int count) {
  Geodesics::PolyLine ring;
  for (int i = 0; i <= count; ++i) ring.AddPoint(At(radius, 2 * mathdef::kPi * i / count, height));
  return ring;
}

// Along the floor into the corner, then up.
double GetWay(const Point& center) {
  // For the ball's centre: 0 at radius 15 on the floor, 7 in the corner at radius 8, and 15.5 at
  // height 11.5 on the wall.
  return 15 - std::hypot(center.x, center.y) + center.z - kBallRadius;
}

TEST(krGeodesicInterface, PathsLieSideBySideOnTheSurfaces) {
  const Geodesics geodesics(MakeColumn(), kBallRadius);
  const double up = 11.5, onFloor = 15 - (kColumnRadius + kBallRadius), onWall = up - kBallRadius;
  const auto [paths, helicalPath] = geodesics.CalculateGeodesicPathsByMorph(
      Geodesics::PairByLength(MakeRing(15, kBallRadius, 180), MakeRing(kColumnRadius + kBallRadius, up, 90)),
      1.5, 0.01);
  // The floor's way of 7 takes 5 steps of at most 1.5, the wall's 8.5 takes 6. That makes 12
  // paths, and path 5 lies in the corner.
  constexpr size_t kOnFloor = 5, kOnWall = 6;  // steps, with a path in the corner between
  ASSERT_EQ(paths.size(), kOnFloor + kOnWall + 1);
  for (size_t k = 0; k < paths.size(); ++k) {
    const double way = k < kOnFloor ? onFloor * k / kOnFloor : onFloor + onWall * (k - kOnFloor) / kOnWall;
    for (const auto& [center, direction] : paths[k]) {
      EXPECT_NEAR(GetWay(center), way, 0.1);
      // The nearer of floor and column must be exactly one ball radius away, whichever of them the
      // ball touches.
      const double toColumn = std::hypot(center.x, center.y) - kColumnRadius;
      EXPECT_NEAR(std::min(center.z, toColumn), kBallRadius, 0.02);
      EXPECT_NEAR(direction.Length(), kBallRadius, 0.02);
    }
  }
  // It comes round by round.
  double last = 0;
  for (const auto& point : helicalPath) {
    // Within a round the way may dip a little, but never more than 0.1 below the farthest point
    // reached so far.
    EXPECT_GT(GetWay(point.center), last - 0.1);
    last = std::max(last, GetWay(point.center));
  }
  EXPECT_NEAR(last, onFloor + onWall, 0.1);
}

// Cuts bend to and fro within their tolerance.
TEST(krGeodesicInterface, PathsNeverRunBack) {
  Geodesics::PolyLine onFloor;
  constexpr int kCount = 720;
  // The modulo gives the last point the very angle of the first, and as 720 is a multiple of 4
  // also its radius. So the ring closes without a rounding error, while its radius jumps by 0.01
  // after every second point.
  for (int i = 0; i <= kCount; ++i)
    onFloor.AddPoint(
        At(15 + (i % 4 < 2 ? 0.005 : -0.005), 2 * mathdef::kPi * (i % kCount) / kCount, kBallRadius));
  const auto paths =
      Geodesics(MakeColumn(), kBallRadius)
          .CalculateGeodesicPathsByMorph(
              Geodesics::PairByLength(onFloor, MakeRing(kColumnRadius + kBallRadius, 11.5, 90)), 1.5, 0.01)
          .paths;
  for (const auto& path : paths) {
    for (size_t i = 1; i < path.size(); ++i) {
      const Point &a = path[i - 1].center, &b = path[i].center;
      // The cross product of two successive centres is positive as long as the path goes on
      // counter-clockwise round the column.
      EXPECT_GT(a.x * b.y - a.y * b.x, 0);
    }
  }
}

// The contact rests on the column's upper edge.
TEST(krGeodesicInterface, PathsLieSideBySideRoundEdges) {
  // Seen from the edge, the last centre lies 60 degrees above the horizontal: at radius 6.5 and
  // height 10.6, one ball radius from the edge.
  constexpr double kHeight = 8, kAngle = mathdef::kPi / 3, kStepover = 1;
  const auto onEdge =
      MakeRing(kColumnRadius + kBallRadius * std::cos(kAngle), kHeight + kBallRadius * std::sin(kAngle), 90);
  const auto paths = Geodesics(MakeColumn(kColumnRadius, kHeight), kBallRadius)
                         .CalculateGeodesicPathsByMorph(
                             Geodesics::PairByLength(MakeRing(15, kBallRadius, 90), onEdge), kStepover, 0.01)
                         .paths;
  for (size_t k = 1; k < paths.size(); ++k) {
    // Points of equal index are compared, so a path needs at least as many points as the one after
    // it.
    for (size_t i = 0; i < paths[k].size(); ++i)
      EXPECT_LT(cadcam::Distance(paths[k - 1][i].center, paths[k][i].center), 2.1 * kStepover);
  }
}

// Contacts jump over the facets of a fillet, and steps over its ends are wider than the sum of their parts.
TEST(krGeodesicInterface, StepsInLargeFilletsAreNoWiderThanTheStepover) {
  constexpr int kArc = 20, kAround = 180;
  for (const double fillet : {3.6, 5.0}) {
    // Rows 1 to 21 form the fillet, from the floor at a = 0 to the column at a quarter turn. Rows
    // 0 and 22 take the angles of its ends through the clamp and are moved on by 20, which adds
    // the level floor and the upright wall.
    const auto mesh = meshtools::test::MakeGrid(kArc + 3, kAround, true, [=](uint32_t i, uint32_t j) {
      const double angle = 2 * mathdef::kPi * j / kAround;
      const double a = mathdef::kPi / 2 * (std::clamp<int>(i, 1, kArc + 1) - 1) / kArc;
      const double beyond = i == 0 ? 20 : 0, above = i == kArc + 2 ? 20 : 0;
      return At(kColumnRadius + fillet * (1 - std::sin(a)) + beyond, angle,
                fillet * (1 - std::cos(a)) + above);
    });
    for (const double stepover : {0.9, 1.3}) {
      const auto paths = Geodesics({mesh}, kBallRadius)
                             .CalculateGeodesicPathsByMorph(
                                 Geodesics::PairByLength(MakeRing(15, kBallRadius, 90),
                                                         MakeRing(kColumnRadius + kBallRadius, 11.5, 90)),
                                 stepover, 0.01)
                             .paths;
      double widest = 0;
      for (size_t k = 1; k < paths.size(); ++k) {
        for (size_t i = 0; i < paths[k].size(); ++i) {
          const auto &a = paths[k - 1][i], &b = paths[k][i];
          // In a fillet of 5 the centre turns on a radius of 2 while the contact runs on 5, so
          // neither distance alone tells the width of a step. Their geometric mean lies between
          // them.
          widest = std::max(widest, std::sqrt(cadcam::Distance(a.center, b.center) *
                                              cadcam::Distance(a.GetContact(), b.GetContact())));
        }
      }
      // With a fillet of 5, each of the 20 facets is about 0.39 wide, much of a stepover of 0.9.
      EXPECT_LT(widest, 1.06 * stepover) << fillet;  // facets are wide
      // Paths that lie needlessly close would pass the check above, so the widest step also has a
      // lower limit.
      EXPECT_GT(widest, 0.85 * stepover) << fillet;
    }
  }
}

// The column leans out so far that the partner stands above the ball's start, or farther out.
TEST(krGeodesicInterface, RollsUnderAnOverhang) {
  const Geodesics geodesics(MakeColumn(kColumnRadius + 40), kBallRadius);
  // The wall leans by 45 degrees, so a centre 3 away from it at a right angle is 3 * sqrt(2),
  // about 4.24, away in the level direction. At height 15 that puts the partner at radius 24.24,
  // beyond the start at 22.
  const double toWall = kBallRadius * std::sqrt(2);
  for (const double up : {9.0, 12.0, 15.0}) {
    const Point to = At(kColumnRadius + up + toWall, 0, up), from = At(22, 0, kBallRadius);
    const auto path = geodesics.Roll({from, to, {0, 1, 0}});
    double innermost = 100;
    for (const auto& point : path) {
      innermost = std::min(innermost, point.center.x);
      EXPECT_NEAR(point.direction.Length(), kBallRadius, 0.02);
    }
    // To arrive, the ball must first roll in to the corner, where it touches floor and wall at
    // once, with its centre at height 3 and radius 12.24.
    EXPECT_NEAR(innermost, kColumnRadius + kBallRadius + toWall, 0.02);
  }
}

TEST(krGeodesicInterface, SaysWhenTheBallDoesNotArrive) {
  const Geodesics geodesics(MakeColumn(), kBallRadius);
  // The partner floats in the air.
  EXPECT_THROW(geodesics.Roll({At(15, 0, kBallRadius), At(25, 0, 20), {0, 1, 0}}), misc::krException);
  // An empty second line offers no partners, which must raise an error rather than give no pairs.
  EXPECT_THROW(Geodesics::PairByLength(MakeRing(15, kBallRadius, 9), {}), misc::krException);
}

}  // namespace
