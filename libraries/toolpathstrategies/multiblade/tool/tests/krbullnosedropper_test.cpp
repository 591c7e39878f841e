/*
 * Checks that krBullNoseDropper moves a tool along its axis until its tip touches a hub, which is
 * given as a contour that turns round the z axis. The tests place a tool near the hub, drop it,
 * and then sample points of the tip at its new place to find the lowest or deepest one. That is
 * compared with the surface by a distance worked out apart from the dropper or by the contour's
 * own signed distance. The tip is a disc with a rounded corner, or a plain disc where the corner
 * radius is 0.
 */
#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

#include <gtest/gtest.h>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
// The disc without its corner has the major radius and the corner the minor one, so the dropper is
// given a diameter of 2 * (4 + 1) = 10.
constexpr double kBarRadius = 50, kMajor = 4, kMinor = 1, kDropTolerance = 0.001;

// On a round bar along z; the tool leans by an angle from x towards z.
TEST(krBullNoseDropper, TipsTouchTheSurfaceFromEitherSide) {
  const krBullNoseDropper dropper(
      cadcam::krTCylCoordSpace<double>({0, 0, 0}, {0, 0, 1}),
      RotConfSpace::krVirtualContour::CreateReal(
          RotConfSpace::krContour::FromPoints({{kBarRadius, 0}, {kBarRadius, 100}})),
      2 * (kMajor + kMinor), kMinor, kDropTolerance);
  for (const double degrees : {0.0, 20.0, -45.0}) {
    const double angle = degrees * mathdef::kDegToRad;
    const Point axis(std::cos(angle), 0, std::sin(angle));
    // Starts far above, just above and inside the bar, so the tool has to move back as well as
    // forward.
    for (const double height : {30.0, 0.01, -5.0}) {
      cc::krStaticPos tool(Point(kBarRadius, 0, 50) + axis * height, axis, {0, 1, 0});
      ASSERT_TRUE(dropper.Drop(tool));
      // The lowest point of the disc's rim, and the round corner below it.
      EXPECT_NEAR(tool.point.x + kMinor * axis.x - kMajor * std::abs(axis.z) - kMinor, kBarRadius,
                  2 * kDropTolerance)
          << degrees << " " << height;
      // The distance from the line along which the tool started: dropping mustn't shift it aside.
      EXPECT_NEAR((tool.point - Point(kBarRadius, 0, 50)).Cross(axis).Length(), 0, 1e-9);
    }
  }
  // Parallel to the bar and 20 off its surface, this tool never meets it along its axis. Drop then
  // has to say so and leave the tool where it was.
  cc::krStaticPos away({70, 0, 50}, {0, 0, 1}, {1, 0, 0});
  EXPECT_FALSE(dropper.Drop(away));
  EXPECT_EQ(Point(70, 0, 50), away.point);
}

// On a hub that is hollow along its axis the disc of a flat mill stands on places of its rim.
TEST(krBullNoseDropper, RimsOfFlatMillsStayOutOfHollowHubs) {
  constexpr double kDisc = 4;
  std::vector<RotConfSpace::krContour::Point> points;
  for (int i = 0; i <= 900; ++i) {
    const double a = mathdef::kPi / 2 * i / 900;
    // A quarter of an ellipse around (100, 60), from (100, 0) to (20, 60), with the hub on its
    // outer side.
    points.emplace_back(100 - 80 * std::sin(a), 60 - 60 * std::cos(a));
  }
  const auto hub = RotConfSpace::krContour::FromPoints(points);
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const krBullNoseDropper dropper(space, RotConfSpace::krVirtualContour::CreateReal(hub), 2 * kDisc, 0,
                                  kDropTolerance);
  // Keeps 5 off both ends, which is more than the disc's radius of 4, so that the disc doesn't
  // reach past the contour.
  for (double t = 5; t < hub->GetLength() - 5; t += 7.3) {
    for (const double lean : {0.0, 0.13, 0.4}) {
      const auto element = hub->FindT(t);
      const auto normal = element.GetUnitNormal();
      // Leans off the normal mainly round the hub and slightly along it, so that the two sides of
      // the rim aren't alike.
      const Point up(normal.x, 0, normal.y), axis = (up + Point(0, lean, 0.05 * lean)).Normalized();
      cc::krStaticPos tool(Point(element.x, 0, element.y) + axis * 3, axis, {0, 1, 0});
      ASSERT_TRUE(dropper.Drop(tool));
      const Point side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
      double lowest = 1e308;
      for (int i = 0; i < 3600; ++i) {
        const double a = 2 * mathdef::kPi * i / 3600;
        const Point rim = tool.point + (side * std::cos(a) + other * std::sin(a)) * kDisc;
        lowest = std::min(lowest, hub->GetSignedDistance(space, rim));
      }
      EXPECT_NEAR(lowest, 0, kDropTolerance) << t << " " << lean;
    }
  }
}

// A hub as hosts hand it in, of straight pieces: beside its end the rim nearly touches in two places.
TEST(krBullNoseDropper, RimsOfFlatMillsStayOutOfHubsOfStraightPieces) {
  constexpr double kCoarse = 0.003;
  std::vector<RotConfSpace::krContour::Point> points;
  for (int i = 0; i <= 90; ++i) {
    const double a = i * mathdef::kDegToRad;
    points.emplace_back(100 - 80 * std::sin(a), 60 - 60 * std::cos(a));
  }
  const auto hub = RotConfSpace::krContour::FromPoints(points);
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const struct {
    double disc, height, aside, tilt;  // the tool leans round the hub and along it
  } cases[] = {{3.03, 59, 0.13, 0.021}, {5.2, 58.2, 0.26, 0.04}};
  for (const auto& c : cases) {
    const krBullNoseDropper dropper(space, RotConfSpace::krVirtualContour::CreateReal(hub), 2 * c.disc, 0,
                                    kCoarse);
    double deepest = 0;
    // Goes in small steps through heights and leans near the hub's end at 60, so that places where
    // one or the other of two contacts decides are among them.
    for (double height = c.height; height < c.height + 0.6; height += 0.01) {
      for (double aside = c.aside; aside < c.aside + 0.08; aside += 0.01) {
        const Point axis = Point(1, aside, c.tilt).Normalized();
        cc::krStaticPos tool(Point(20, 0, height) + axis * 0.5, axis, {0, 1, 0});
        ASSERT_TRUE(dropper.Drop(tool));
        const Point side = cadcam::GetPerpendicular(axis), other = axis.Cross(side);
        for (int i = 0; i < 360; ++i) {
          const double a = i * mathdef::kDegToRad;
          const Point rim = tool.point + (side * std::cos(a) + other * std::sin(a)) * c.disc;
          // Distances are negative inside the hub. As the deepest starts at 0, this measures how
          // far the rim cuts in, and not whether it touches.
          deepest = std::max(deepest, -hub->GetSignedDistance(space, rim));
        }
      }
    }
    EXPECT_LT(deepest, kCoarse) << c.disc;
  }
}

// Two hubs of two straight pieces each: the first has a corner that stands out, the second one
// that is hollow. Tools are dropped all along them, across the corner too.
TEST(krBullNoseDropper, TipsTouchHubsWithCorners) {
  using RotConfSpace::krContour;
  const std::vector<krContour::Point> hubs[] = {{{95, 0}, {75, 30}, {40, 55}},
                                                {{110, 0}, {60, 20}, {45, 60}}};
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  for (const auto& corners : hubs) {
    const auto hub = krContour::FromPoints(corners);
    const cadcam::kr2dPolyLine<double> line = hub->ToPolyLine();
    const cadcam::kr2dDistCalcPolyLine distance(line);
    for (const double corner : {0.0, 2.0}) {
      constexpr double kDisc = 6;
      const krBullNoseDropper dropper(space, RotConfSpace::krVirtualContour::CreateReal(hub),
                                      2 * (kDisc + corner), corner, 0.01);
      for (double t = 10; t < hub->GetLength() - 10; t += 0.7) {
        const krContour::Point p = hub->FindT(t).GetPoint();
        // Picks the piece that t lies on, as its direction gives the normal that the axis leans
        // from.
        const size_t side = t < cadcam::Distance(corners[0], corners[1]) ? 1 : 2;
        const krContour::Point along = (corners[side] - corners[side - 1]).Normalized();
        // (along.y, -along.x) points out of the hub. To that come 0.3 along the piece and 0.3
        // round the hub, so the axis leans by about 23 degrees.
        const Point axis = Point(along.y + 0.3 * along.x, 0.3, 0.3 * along.y - along.x).Normalized();
        cc::krStaticPos tool(Point(p.x, 0, p.y) + axis * 3, axis, {0, 1, 0});
        ASSERT_TRUE(dropper.Drop(tool));
        const Point x = cadcam::GetPerpendicular(axis), y = axis.Cross(x), disc = tool.point + axis * corner;
        double lowest = 1e308;
        for (int i = 0; i < 360; ++i) {
          const double a = i * mathdef::kDegToRad;
          const Point rim = disc + (x * std::cos(a) + y * std::sin(a)) * kDisc;
          // The hub is the same all round, so radius and height are enough to measure against its
          // contour.
          const krContour::Point place(std::hypot(rim.x, rim.y), rim.z);
          const auto nearest = distance.FindClosest(place);
          const auto way = corners[nearest.segment + 1] - corners[nearest.segment];
          // The contour runs upwards with the hub on its left. For a way of (-20, 30) a point
          // beside it by (-1, 0) gives 30, which is inside.
          const bool isInside = way.Cross(place - nearest.closest) > 0;
          // The sampled circle is the middle of the round corner, so it has to stay that radius
          // away from the hub. What is left is the gap below the corner.
          lowest = std::min(lowest, (isInside ? -nearest.distance : nearest.distance) - corner);
        }
        EXPECT_NEAR(lowest, 0, 0.01) << corner << " " << t;
      }
    }
  }
}

// On the rim of a disc the middle of the tip stands on the corner, and not its own rim.
TEST(krBullNoseDropper, TipsOfFlatMillsStandOnTheRimOfTheHub) {
  using RotConfSpace::krContour;
  constexpr double kDisc = 4.5, kRim = 28;
  const krContour::Point flank = krContour::Point(0.3, 1).Normalized();
  // The hub's lower side is level at height 0, and from its edge the flank rises outwards.
  const auto hub = krContour::FromPoints({{15, 0}, {kRim, 0}, krContour::Point(kRim, 0) + flank * 20});
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const krBullNoseDropper dropper(space, RotConfSpace::krVirtualContour::CreateReal(hub), 2 * kDisc, 0, 0.01);
  // Between the normals of the flank and of the side below the rim, and aside.
  for (double lean = 5; lean <= 85; lean += 5) {
    for (const double aside : {0.0, 0.1, 0.3}) {
      const double a = -lean * mathdef::kDegToRad;
      const Point axis = Point(std::cos(a), aside, std::sin(a)).Normalized();
      const Point x = cadcam::GetPerpendicular(axis), y = axis.Cross(x);
      for (const double shift : {-1.5, 0.0, 1.0}) {
        cc::krStaticPos tool(Point(kRim, shift, 0.5 * shift) + axis * 3, axis, {0, 1, 0});
        ASSERT_TRUE(dropper.Drop(tool));
        double deepest = -1e308;
        constexpr int kSteps = 60;
        for (int i = -kSteps; i <= kSteps; ++i) {
          for (int k = -kSteps; k <= kSteps; ++k) {
            if (i * i + k * k > kSteps * kSteps) continue;
            // Samples the whole disc on a grid of 0.075, as it's not the disc's rim that touches
            // here.
            const Point place = tool.point + (x * i + y * k) * (kDisc / kSteps);
            const krContour::Point fromRim(std::hypot(place.x, place.y) - kRim, place.z);
            // A place is inside where it's both above the lower side and within the flank, so the
            // smaller of the two depths counts. One that is 1 inwards and 0.5 above the edge is
            // 0.5 deep.
            deepest = std::max(deepest, std::min(place.z, fromRim.Cross(flank) * -1));
          }
        }
        EXPECT_LT(deepest, 0.01) << lean << " " << aside << " " << shift;
        EXPECT_GT(deepest, -0.05);  // the grid may pass beside the corner
      }
    }
  }
}

// Hubs that bend evenly are searched in fewer places than those with corners.
TEST(krBullNoseDropper, TipsOfFlatMillsStandOnRoundHubs) {
  using RotConfSpace::krContour;
  constexpr double kDisc = 4.5, kRing = 40;
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  // The smallest bend is tighter than the disc's radius of 4.5, the largest far wider.
  for (const double radius : {3.0, 12.0, 60.0}) {
    std::vector<krContour::Point> points;
    for (int i = -400; i <= 400; ++i)
      points.emplace_back(kRing + radius * std::cos(0.0035 * i), radius * std::sin(0.0035 * i));
    const krBullNoseDropper dropper(
        space, RotConfSpace::krVirtualContour::CreateReal(krContour::FromPoints(points)), 2 * kDisc, 0, 0.01);
    for (double lean = -50; lean <= 50; lean += 12.5) {
      for (const double aside : {0.0, 0.1, 0.4}) {
        const double a = lean * mathdef::kDegToRad;
        const Point axis = Point(std::cos(a), aside, std::sin(a)).Normalized();
        const Point x = cadcam::GetPerpendicular(axis), y = axis.Cross(x);
        cc::krStaticPos tool(
            Point(kRing + radius * std::cos(0.9 * a), 0, radius * std::sin(0.9 * a)) + axis * 3, axis,
            {0, 1, 0});
        ASSERT_TRUE(dropper.Drop(tool));
        double lowest = 1e308;
        constexpr int kSteps = 80;
        for (int i = 0; i <= kSteps; ++i) {
          for (int k = 0; k < 360; ++k) {
            const double b = k * mathdef::kDegToRad, r = kDisc * i / kSteps;
            const Point place = tool.point + x * (r * std::cos(b)) + y * (r * std::sin(b));
            lowest = std::min(lowest, std::hypot(std::hypot(place.x, place.y) - kRing, place.z) - radius);
          }
        }
        EXPECT_NEAR(lowest, 0, 0.01) << radius << " " << lean << " " << aside;
      }
    }
  }
}

}  // namespace
