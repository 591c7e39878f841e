// A ball rolls from a level floor up a round column.
#include "toolpathstrategies/multiblade/blend/krgeodesicinterface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/planar/kr3dpolylineutils.h"
#include "mathdef/krangles.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/blend/krrollingband.h"

namespace {

using namespace RotConfSpace;
using Geodesics = krGeodesicInterface;
using Point = Geodesics::Point;

// Where the ball touches floor and column at once, its centre is at radius 8 and height 3. Most
// expected values below start from that corner.
constexpr double kBallRadius = 3, kColumnRadius = 5;

Point At(double radius, double angle, double height) {
  return {radius * std::cos(angle), radius * std::sin(angle), height};
}

// The floor reaches from radius 40 to the column, and the wall goes up from there. The column has
// no lid, so a small height leaves a bare upper edge for the ball to roll round. With 360 facets
// the wall strays from a true cylinder by only 0.0002, far less than the tolerances used here.
Geodesics::Meshes MakeColumn(double topRadius = kColumnRadius, double height = 40) {
  constexpr int kAround = 360;
  const auto grid = [](double r0, double z0, double r1, double z1) {
    return meshtools::test::MakeGrid(2, kAround, true, [=](uint32_t i, uint32_t j) {
      return At(i ? r1 : r0, 2 * mathdef::kPi * j / kAround, i ? z1 : z0);
    });
  };
  return {grid(40, 0, kColumnRadius, 0), grid(kColumnRadius, 0, topRadius, height)};
}

Geodesics::PolyLine MakeRing(double radius, double height, int count) {
  Geodesics::PolyLine ring;
  for (int i = 0; i <= count; ++i) ring.AddPoint(At(radius, 2 * mathdef::kPi * i / count, height));
  return ring;
}

// Along the floor into the corner, then up.
double GetWay(const Point& center) {
  // Zero at radius 15 on the floor, 7 in the corner at radius 8, and from there on it grows with
  // height: a centre at height 11.5 beside the column gives 15 - 8 + 11.5 - 3 = 15.5.
  return 15 - std::hypot(center.x, center.y) + center.z - kBallRadius;
}

TEST(krGeodesicInterface, PathsLieSideBySideOnTheSurfaces) {
  const Geodesics geodesics(MakeColumn(), kBallRadius);
  // The ways are 7 over the floor and 8.5 up the wall. At a stepover of 1.5 they take 4.7 and 5.7
  // steps, rounded up to 5 and 6, so steps shrink to about 1.4 and one path lies exactly in the
  // corner.
  const double up = 11.5, onFloor = 15 - (kColumnRadius + kBallRadius), onWall = up - kBallRadius;
  const auto [paths, helicalPath] = geodesics.CalculateGeodesicPathsByMorph(
      MakeRing(15, kBallRadius, 180), MakeRing(kColumnRadius + kBallRadius, up, 90), 1.5, 0.01);
  constexpr size_t kOnFloor = 5, kOnWall = 6;  // steps, with a path in the corner between
  ASSERT_EQ(paths.size(), kOnFloor + kOnWall + 1);
  for (size_t k = 0; k < paths.size(); ++k) {
    const double way = k < kOnFloor ? onFloor * k / kOnFloor : onFloor + onWall * (k - kOnFloor) / kOnWall;
    for (const auto& [center, direction, isSpare] : paths[k]) {
      EXPECT_NEAR(GetWay(center), way, 0.1);
      const double toColumn = std::hypot(center.x, center.y) - kColumnRadius;
      // The nearer of the two surfaces must be one ball radius away. That holds on the floor, on
      // the wall and in the corner, where both distances are equal.
      EXPECT_NEAR(std::min(center.z, toColumn), kBallRadius, 0.02);
      // The direction is no unit vector: it is as long as the ball's radius.
      EXPECT_NEAR(direction.Length(), kBallRadius, 0.02);
    }
  }
  // It comes round by round.
  double last = 0;
  for (const auto& point : helicalPath) {
    // Compared with the farthest way so far and not with the point before, so that many small
    // steps back cannot add up unnoticed.
    EXPECT_GT(GetWay(point.center), last - 0.1);
    last = std::max(last, GetWay(point.center));
  }
  EXPECT_NEAR(last, onFloor + onWall, 0.1);
}

// On one side the way to the column is four times as long as on the other.
TEST(krGeodesicInterface, PathsAreCloseAlsoWithoutTheirSpareParts) {
  // Shifted by 4, the start ring lies 19 - 8 = 11 from the corner's ring at one side and 11 - 8 =
  // 3 at the other. Both sides then go 3 up the wall. Paths enough for the long side would crowd
  // on the short one, hence the spare parts.
  constexpr double kStepover = 1, kAside = 4;
  const Geodesics::PolyLine ring = MakeRing(15, kBallRadius, 180);
  Geodesics::PolyLine onFloor;
  for (const Point& point : ring.GetPoints()) onFloor.AddPoint(point + Point(kAside, 0, 0));
  for (const bool startsOnWall : {false, true}) {
    const auto paths =
        Geodesics(MakeColumn(), kBallRadius)
            .CalculateGeodesicPathsByMorph(onFloor, MakeRing(kColumnRadius + kBallRadius, 6, 90), kStepover,
                                           0.01, startsOnWall)
            .paths;
    size_t spare = 0;
    // Points with the same index lie on one way across the paths, so all paths need the same
    // number of points. Following one index and leaving out the spare points gives the distances
    // between the cuts that remain.
    for (size_t i = 0; i < paths.front().size(); ++i) {
      Point last = paths.front()[i].center;
      for (const auto& path : paths) {
        if (path[i].isSpare) {
          ++spare;
          continue;
        }
        EXPECT_LT(cadcam::Distance(last, path[i].center), 1.05 * kStepover);
        last = path[i].center;
      }
      // The last path has to count at each index. Were its point spare, the way would stop short
      // of the end curve.
      EXPECT_EQ(last, paths.back()[i].center);
    }
    // Without enough spare points the check above would only show that neighbouring paths are
    // close, not that leaving some out does no harm.
    EXPECT_GT(spare, paths.size() * paths.front().size() / 10);
  }
}

// Cuts bend to and fro within their tolerance.
TEST(krGeodesicInterface, PathsNeverRunBack) {
  Geodesics::PolyLine onFloor;
  constexpr int kCount = 720;
  // The radius changes between 15.005 and 14.995 after every second point, with points 0.13 apart.
  // This zigzag stays within the tolerance of 0.01 but turns the curve's direction at each change.
  for (int i = 0; i <= kCount; ++i)
    onFloor.AddPoint(
        At(15 + (i % 4 < 2 ? 0.005 : -0.005), 2 * mathdef::kPi * (i % kCount) / kCount, kBallRadius));
  const auto paths =
      Geodesics(MakeColumn(), kBallRadius)
          .CalculateGeodesicPathsByMorph(onFloor, MakeRing(kColumnRadius + kBallRadius, 11.5, 90), 1.5, 0.01)
          .paths;
  for (const auto& path : paths) {
    for (size_t i = 1; i < path.size(); ++i) {
      const Point &a = path[i - 1].center, &b = path[i].center;
      // The cross product of neighbouring centres, seen from above, is positive only while the
      // path goes on counterclockwise round the column. Standing still would give zero and fail
      // too.
      EXPECT_GT(a.x * b.y - a.y * b.x, 0);
    }
  }
}

TEST(krGeodesicInterface, WaysGoRoundEdges) {
  constexpr double kHeight = 8, kTolerance = 0.01;
  const Geodesics::Meshes column = MakeColumn(kColumnRadius, kHeight);
  const krTouchingBall ball(column, kBallRadius);
  // Beside the column's upper edge, and above it.
  const Geodesics::Path path = {ball.GetPlace(At(kColumnRadius + kBallRadius, 0, kHeight - 2)),
                                ball.GetPlace(At(kColumnRadius, 0, kHeight + kBallRadius))};
  // The straight line between the two places would lead the ball 1.4 deep into the column:
  // halfway, at radius 6.5 and height 8.5, its centre is only 1.6 from the edge.
  const Geodesics::Path round = Geodesics(column, kBallRadius).GoRoundEdges(path, kTolerance);
  // Round the edge the centre follows a quarter circle of radius 3, which takes about ten lines to
  // stay within 0.01. Far fewer points would cut the corner, and far more would be wasted.
  ASSERT_GT(round.size(), 8);
  EXPECT_LT(round.size(), 66);
  for (size_t i = 1; i < round.size(); ++i) {
    // That the points themselves touch says nothing about the lines between them, so the gap is
    // measured along each line. It is negative where the ball dips into the mesh and positive
    // where it is free.
    for (const double share : {0.25, 0.5, 0.75}) {
      const Point between = round[i - 1].center * (1 - share) + round[i].center * share;
      EXPECT_NEAR(ball.GetGap(between), 0, 2 * kTolerance);
    }
  }
}

// The way's middle is free.
TEST(krGeodesicInterface, WaysGoRoundEdgesNearTheirEnds) {
  constexpr double kHeight = 8, kTolerance = 0.01;
  const Geodesics::Meshes column = MakeColumn(kColumnRadius, kHeight);
  const krTouchingBall ball(column, kBallRadius);
  // The line between these centres passes the edge at a distance of 2.8 about a seventh of the way
  // along, so the ball would dip in by 0.2 there, close to its start.
  const Geodesics::Path path = {ball.GetPlace(At(kColumnRadius + kBallRadius, 0, kHeight - 0.5)),
                                ball.GetPlace(At(kColumnRadius + 1, 0, kHeight + 8))};
  // Makes sure of the case: looking at the middle alone would find nothing to go round.
  ASSERT_GT(ball.GetGap((path[0].center + path[1].center) / 2), 0);
  const Geodesics::Path round = Geodesics(column, kBallRadius).GoRoundEdges(path, kTolerance);
  // Starting at zero, this keeps only dips into the column. Stretches where the ball is free are
  // allowed here, as the second place does not touch anything.
  double least = 0;
  for (size_t i = 1; i < round.size(); ++i) {
    for (double share = 0; share < 1; share += 0.01)
      least = std::min(least, ball.GetGap(round[i - 1].center * (1 - share) + round[i].center * share));
  }
  EXPECT_GT(least, -2 * kTolerance);
}

// The contact rests on the column's upper edge.
TEST(krGeodesicInterface, PathsLieSideBySideRoundEdges) {
  constexpr double kHeight = 8, kAngle = mathdef::kPi / 3, kStepover = 1;
  const auto onEdge =
      MakeRing(kColumnRadius + kBallRadius * std::cos(kAngle), kHeight + kBallRadius * std::sin(kAngle), 90);
  const auto paths =
      Geodesics(MakeColumn(kColumnRadius, kHeight), kBallRadius)
          .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 90), onEdge, kStepover, 0.01)
          .paths;
  for (size_t k = 1; k < paths.size(); ++k) {
    // While the ball turns round the edge its contact stays in place and only the centre moves,
    // here along an arc 3.1 long. Centres may therefore lie farther apart than one stepover, but
    // hardly more than two.
    for (size_t i = 0; i < paths[k].size(); ++i)
      EXPECT_LT(cadcam::Distance(paths[k - 1][i].center, paths[k][i].center), 2.1 * kStepover);
  }
}

// Contacts jump over the facets of a fillet, and steps over its ends are wider than the sum of their parts.
TEST(krGeodesicInterface, StepsInLargeFilletsAreNoWiderThanTheStepover) {
  constexpr int kArc = 20, kAround = 180;
  // Both fillets are larger than the ball, so it rolls through them without a corner. In the
  // smaller one the centre follows an arc of radius 0.6, just 0.9 long, while the contact goes
  // 5.7. In the larger one these are 3.1 and 7.9.
  for (const double fillet : {3.6, 5.0}) {
    const auto mesh = meshtools::test::MakeGrid(kArc + 3, kAround, true, [=](uint32_t i, uint32_t j) {
      const double angle = 2 * mathdef::kPi * j / kAround;
      // Rows 1 to 21 form the arc from floor to wall. The clamp lets rows 0 and 22 share its end
      // angles, and the 20 added to each below makes them the far ends of floor and wall.
      const double a = mathdef::kPi / 2 * (std::clamp<int>(i, 1, kArc + 1) - 1) / kArc;
      const double beyond = i == 0 ? 20 : 0, above = i == kArc + 2 ? 20 : 0;
      return At(kColumnRadius + fillet * (1 - std::sin(a)) + beyond, angle,
                fillet * (1 - std::cos(a)) + above);
    });
    for (const double stepover : {0.9, 1.3}) {
      const auto paths =
          Geodesics({mesh}, kBallRadius)
              .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 90),
                                             MakeRing(kColumnRadius + kBallRadius, 11.5, 90), stepover, 0.01)
              .paths;
      double widest = 0;
      for (size_t k = 1; k < paths.size(); ++k) {
        for (size_t i = 0; i < paths[k].size(); ++i) {
          // The width of a step is the geometric mean of what centre and contact move. In the
          // fillet of 5 a turn by 0.1 moves them 0.2 and 0.5, which counts as 0.32. On a plane
          // both move alike.
          const auto &a = paths[k - 1][i], &b = paths[k][i];
          widest = std::max(widest, std::sqrt(cadcam::Distance(a.center, b.center) *
                                              cadcam::Distance(a.GetContact(), b.GetContact())));
        }
      }
      EXPECT_LT(widest, 1.06 * stepover) << fillet;  // facets are wide
      // Steps much narrower than asked would pass the upper limit as well, at the price of
      // needless paths.
      EXPECT_GT(widest, 0.85 * stepover) << fillet;
    }
  }
}

// Behind a thin blade that leans over the floor the ball rolls into a narrow corner, and round its ends
// curves of different length lie beside each other.
TEST(krGeodesicInterface, PathsLeadRoundThinLeaningBlades) {
  constexpr double kHalfLength = 30, kHalfWidth = 0.6, kUp = 5, kStepover = 1;
  constexpr int kAround = 240;
  const auto floor = meshtools::test::MakeGrid(
      2, 2, false, [](uint32_t i, uint32_t j) { return Point(j ? 90 : -90, i ? 90 : -90, 0); });
  for (const double degrees : {0, 30, 55}) {
    const double lean = degrees * mathdef::kDegToRad;
    // A point of the outline at a height, or of one round it.
    const auto getPoint = [&](uint32_t j, double height, double away) {
      // The outline is two half circles round x = -30 and x = 30, joined by straight sides. The
      // half step keeps the cosine from ever being zero, where rounding would decide to which end
      // a point belongs.
      const double angle = 2 * mathdef::kPi * (j + 0.5) / kAround;
      return Point(std::copysign(kHalfLength, std::cos(angle)) + (kHalfWidth + away) * std::cos(angle),
                   (kHalfWidth + away) * std::sin(angle) + height * std::tan(lean), height);
    };
    const auto makeCurve = [&](double height, double away) {
      Geodesics::PolyLine curve;
      for (int j = 0; j <= kAround; ++j) curve.AddPoint(getPoint(j % kAround, height, away));
      return curve;
    };
    const Geodesics::Meshes part{
        floor, meshtools::test::MakeGrid(2, kAround, true,
                                         [&](uint32_t i, uint32_t j) { return getPoint(j, i * 30.0, 0); })};
    // Measured level, a leaning wall is farther from the centre than the ball's radius: at 55
    // degrees 3 / 0.574 = 5.2.
    const double touching = kBallRadius / std::cos(lean);
    const auto paths =
        Geodesics(part, kBallRadius)
            .CalculateGeodesicPathsByMorph(makeCurve(kBallRadius, touching + 5),
                                           makeCurve(kBallRadius + kUp, touching), kStepover, 0.01)
            .paths;
    const distTool::krDistToolMeshPoint distance({{0, part[0].Get()}, {1, part[1].Get()}});
    // At 55 degrees the wall is 5 / 0.574 = 8.7 long and takes 9 steps. The floor, 5 wide along
    // the sides, may take up to 8, and one more path starts the first step.
    EXPECT_LE(paths.size(), 8 + std::ceil(kUp / std::cos(lean)) + 1);
    for (size_t k = 0; k < paths.size(); ++k) {
      const auto& path = paths[k];
      EXPECT_EQ(path.front().center, path.back().center);
      Geodesics::PolyLine next;
      // The last path has no next one and is compared with itself.
      for (const auto& point : paths[std::min(k + 1, paths.size() - 1)]) next.AddPoint(point.center);
      for (size_t i = 1; i < path.size(); ++i) {
        const Point &a = path[i - 1].center, &b = path[i].center;
        EXPECT_NEAR(distance.GetDistance(b), kBallRadius, 0.01);
        // Lines cut across the round ends, so halfway between two points the ball may come
        // slightly nearer than at the points.
        EXPECT_GT(distance.GetDistance((a + b) / 2), kBallRadius - 0.02);
        // The last point repeats the first, so its successor is the point at index 1. Index 0
        // would give a line of no length and a product of zero.
        const Point& c = path[i + 1 < path.size() ? i + 1 : 1].center;
        EXPECT_GT((b - a).Dot(c - b), 0) << degrees << " " << k << " " << i;
        // Round the ends the curves differ in length and points with the same index need not face
        // each other, so the distance is taken to the nearest place on the next path.
        const double t = cadcam::kr3dPolyLineUtils::GetClosestParameter(next, b);
        EXPECT_LT(cadcam::Distance(b, cadcam::kr3dPolyLineUtils::GetPointAtParameter(next, t)),
                  1.05 * kStepover);
      }
    }
  }
}

// Half of the end curve lies on the column, and half below a roof round it. At both ends of each half a
// larger ball would touch both, and the curve leaps over the hollow between.
TEST(krGeodesicInterface, PathsEndWhereTheirEndLeapsOverAHollow) {
  constexpr double kUp = 5, kTop = 16, kRoofRadius = 20, kSlope = 1.0 / 3, kOut = 12;
  constexpr int kAround = 90;
  // Below the sloping roof the centre needs 3 / 0.949 = 3.16 of height. At radius 12 the roof has
  // come down to 13.67, which leaves the centre at 10.50.
  const double cosine = 1 / std::hypot(1, kSlope);
  const double below = kTop - (kOut - kColumnRadius) * kSlope - kBallRadius / cosine;  // the ball's height
  Geodesics::Meshes part = MakeColumn(kColumnRadius, kTop);
  part.push_back(meshtools::test::MakeGrid(2, 360, true, [](uint32_t i, uint32_t j) {
    const double radius = i ? kRoofRadius : kColumnRadius;
    return At(radius, 2 * mathdef::kPi * j / 360, kTop - (radius - kColumnRadius) * kSlope);
  }));
  Geodesics::PolyLine end;
  for (int i = 0; i <= kAround; ++i) {
    // Leaps from radius 8 and height 5 to radius 12 and height 10.5, or back, lie between
    // neighbouring points near the angles 0 and pi.
    const bool isOnColumn = i % kAround < kAround / 2;
    end.AddPoint(At(isOnColumn ? kColumnRadius + kBallRadius : kOut,
                    2 * mathdef::kPi * (i % kAround) / kAround, isOnColumn ? kUp : below));
  }
  const auto paths = Geodesics(part, kBallRadius)
                         .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 180), end, 1, 0.01)
                         .paths;
  for (const auto& [center, direction, isSpare] : paths.back()) {
    const double angle = std::atan2(center.y, center.x);
    // Within about 12 degrees of the leaps the path may be anywhere between the two heights.
    // Elsewhere the sign of the angle tells the half.
    if (std::abs(std::sin(angle)) < 0.2) continue;
    EXPECT_NEAR(center.z, angle > 0 ? kUp : below, 0.1) << angle;
  }
}

// Between the floor and a roof, as between hub and shroud, there is hardly more room than the ball takes.
TEST(krRollingBand, WaysLeadIntoSlitsAndOutAgain) {
  constexpr double kFloor = 0.1, kLevel = kFloor + kBallRadius, kRoof = kLevel + kBallRadius, kRim = 24;
  struct Case {
    const char* name;
    std::vector<std::pair<double, double>> roof;  // radius and height, from the rim inwards
    double corner;                                // how near the ball's centre comes to the axis
  };
  const auto makeWedge = [](const char* name, double degrees) {
    const double angle = degrees * mathdef::kDegToRad, corner = 10;
    // At radius 10 this roof is one ball radius, measured square to it, from a centre at rolling
    // height. There the ball touches floor and roof and can go no farther in.
    const auto get = [&](double radius) {
      return std::pair(radius, kLevel + (radius - corner) * std::tan(angle) + kBallRadius / std::cos(angle));
    };
    return Case{name, {get(kRim), get(1)}, corner};
  };
  const Case pocket{"pocket behind a rim", {{kRim, kRoof + 0.2}, {15, 11}, {7, 11}, {7, 0}}, 7 + kBallRadius};
  // Of its back wall, only a part lies near the mouth.
  constexpr double kBack = kRim - 0.45 - kBallRadius, kTop = kRoof + 0.45;
  // The back wall stops the centre at 23.55, so the ball gets only 0.45 inside the rim.
  const Case groove{"shallow groove", {{kRim, kTop}, {kBack, kTop}, {kBack, 0}}, kBack + kBallRadius};
  for (const Case& one : {makeWedge("2 degrees", 2), makeWedge("7 degrees", 7), pocket, groove}) {
    SCOPED_TRACE(one.name);
    const auto revolve = [](const std::vector<std::pair<double, double>>& profile) {
      return meshtools::test::MakeGrid(profile.size(), 120, true, [&](uint32_t i, uint32_t j) {
        return At(profile[i].first, 2 * mathdef::kPi * j / 120, profile[i].second);
      });
    };
    const krTouchingBall ball({revolve({{40, kFloor}, {1, kFloor}}), revolve(one.roof)}, kBallRadius);
    const double rim = one.roof.front().second;
    // Both rings lie outside the rim. To get from one to the other in touch with the surface, the
    // ball has to roll in along the floor and out again along the roof.
    const krRollingBand band(ball, MakeRing(kRim + 6, kLevel, 90), MakeRing(kRim + kBallRadius, rim, 90));
    for (double angle = 0; angle < 2 * mathdef::kPi; angle += 0.2) {
      const krRollingBand::Path path = band.Roll(At(kRim + 6, angle, kLevel), 0.01);
      double innermost = kRim;
      for (const auto& [center, direction, isSpare] : path) {
        innermost = std::min(innermost, std::hypot(center.x, center.y));
        ASSERT_NEAR(ball.GetGap(center), 0, 0.01);
      }
      EXPECT_NEAR(innermost, one.corner, 0.1);
      EXPECT_LT(cadcam::Distance(path.back().center, At(kRim + kBallRadius, angle, rim)), 1.5) << angle;
    }
  }
}

// Over the column's upper edge, too, more points than these make straight lines no more exact.
TEST(krGeodesicInterface, FineTolerancesNeedFewPoints) {
  constexpr double kHeight = 8, kTolerance = 2e-4;
  const auto paths =
      Geodesics(MakeColumn(kColumnRadius, kHeight), kBallRadius)
          .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 90),
                                         MakeRing(kColumnRadius, kHeight + kBallRadius, 90), 1, kTolerance)
          .paths;
  constexpr double kLargestRadius = kColumnRadius + kBallRadius;
  // A line of length l strays from a circle of radius r by l * l / (8 r). For 0.0002 at radius 8
  // that allows 0.11, or some 444 lines all round, and four times as many points are accepted.
  const double longestLine = std::sqrt(8 * kLargestRadius * kTolerance);
  EXPECT_LT(paths.front().size(), 4 * 2 * mathdef::kPi * kLargestRadius / longestLine);
}

// In a fillet that the reference tool nearly fits into, its contact lines may cross.
TEST(krRollingBand, WaysFromBehindTheEndStayThere) {
  const krTouchingBall ball(MakeColumn(), kBallRadius);
  const krRollingBand band(ball, MakeRing(15, kBallRadius, 90),
                           MakeRing(kColumnRadius + kBallRadius, 11.5, 90));
  // Already 2 above the end ring, so there is no way left to roll. The path keeps two points, the
  // last of them still at the start.
  const Point start = At(kColumnRadius + kBallRadius, 1, 13.5);
  const auto path = band.Roll(start, 0.01);
  ASSERT_EQ(path.size(), 2u);
  EXPECT_LT(cadcam::Distance(path.back().center, start), 0.01);
}

TEST(krGeodesicInterface, CanBeCancelledBeforeTheFirstWay) {
  // The first question whether to stop already throws. Any progress reported before it shows that
  // work was done without asking, and fails the test.
  struct Cancelled : interact::krUpdateHandlerExecutant {
    Cancelled() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
    void CheckAbort() override { throw misc::krException(6000, L"Stopped"); }
    void SetFraction(double) override { ADD_FAILURE() << "A way was rolled"; }
  };
  EXPECT_THROW(Geodesics(MakeColumn(), kBallRadius, misc::MakeAutoPointer<Cancelled>())
                   .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 90),
                                                  MakeRing(kColumnRadius + kBallRadius, 11.5, 90), 1, 0.01),
               misc::krException);
}

TEST(krGeodesicInterface, SaysWhenTheBallDoesNotArrive) {
  Geodesics::Meshes part = MakeColumn();
  part.push_back(meshtools::test::MakeGrid(2, 90, true, [](uint32_t i, uint32_t j) {
    return At(kColumnRadius, 2 * mathdef::kPi * j / 90, 60 + i * 10.0);  // a ring in the air
  }));
  // The first curve lies beside the ring in the air, 20 above the column's top, where a ball of
  // diameter 6 cannot roll to. The second has no points at all.
  for (const auto& curve : {MakeRing(kColumnRadius + kBallRadius, 65, 90), Geodesics::PolyLine()})
    EXPECT_THROW(Geodesics(part, kBallRadius)
                     .CalculateGeodesicPathsByMorph(MakeRing(15, kBallRadius, 90), curve, 1, 0.01),
                 misc::krException);
}

}  // namespace
