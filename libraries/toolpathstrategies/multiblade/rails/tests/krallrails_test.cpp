/*
 * Checks how rails are blended into a direction at a point, how tools on blades take that
 * direction, and how points of a rail are ordered along a profile. The shared rails lie at radii
 * 8.5, 9.5 and 10.5 under the keys 0, 1 and 2, with the direction (1, 0, key). The z of a blended
 * direction thus equals the interpolated key, and one expected number serves for both functions.
 */
#include "toolpathstrategies/multiblade/rails/krallrails.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krAllRails::Point;

// Rails across a cylinder of 10, each from radius 12 - its place to 14: the layer runs between them. They
// lean more and more.
misc::krAutoPointer<krAllRails> MakeRails() {
  auto rails = misc::MakeAutoPointer<krAllRails>();
  rails->cylCoordSpace =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
  rails->contour = misc::MakeAutoPointer<krCachedContour>(krContour::FromPoints({{10, 0}, {10, 100}}));
  rails->keepsOldParameterDirection = true;
  for (const double place : {0.0, 1.0, 2.0}) {
    auto& rail = rails->rails[place];
    for (const double height : {0.0, 1.0}) {
      // Both samples of a rail have the same radius and direction, so moving along it from z = 50
      // to 60 changes nothing.
      rail.AddGeometry(height, {8.5 + place, 0, 50 + 10 * height});
      rail.AddValue(height, {1, 0, place});
    }
  }
  return rails;
}

TEST(krAllRails, DirectionsBlendBetweenRails) {
  const auto rails = MakeRails();
  struct Case {
    Point point;
    double place;
  };
  // The layer at radius 10 lies between the second rail and the third.
  const Case cases[] = {{{9.5, 0, 50}, 1}, {{10.5, 0, 50}, 2}, {{9.75, 0, 50}, 1.25}};
  // The last case lies a quarter of the way from radius 9.5 to 10.5, which gives 1 + 0.25 = 1.25.
  for (const Case& expected : cases) {
    EXPECT_NEAR(krSideParameterInterpolator::Interpolate(*rails, expected.point, 0), expected.place, 1e-12);
    EXPECT_NEAR(InterpolateTiltDirection(*rails, expected.point, 0).z, expected.place, 1e-12);
  }
  rails->keepsOldParameterDirection = false;  // the first rail has been passed already
  // The same point gave 1 in the first case above; the flag alone makes the difference.
  EXPECT_EQ(krSideParameterInterpolator::Interpolate(*rails, {9.5, 0, 50}, 0), 0);
  EXPECT_EQ(InterpolateTiltDirection(krAllRails(), {}, 0), Point());
}

TEST(krApplyTiltLines, TurnsToolsAsTheBladesRailsSay) {
  const Channel channel;
  krBlades blades;
  for (const bool hasRail : {false, true}) {
    blades.push_back(std::make_shared<krBlade>());
    blades.back()->push_back(channel.MakeSlice([](double) { return 0.0; }, {{50}}));
    krToolPosition& position = *blades.back()->front()->front()->front();
    position.SetSphereCenter({10.5, 0, 50});
    // Neither blade is expected to end with this direction, so a tool that was passed over fails
    // the test.
    position.SetToolDir({0, 1, 0});
    if (!hasRail) continue;
    blades.back()->SetTiltRail(misc::MakeAutoPointer<krTiltLinesData>());
    blades.back()->GetTiltRail()->allRails = MakeRails();
  }
  krApplyTiltLines().Do(blades);
  EXPECT_EQ(blades.front()->front()->front()->front()->GetToolDir(), Point(1, 0, 0));
  // At radius 10.5 the tool stands on the rail with the value (1, 0, 2). The value isn't of unit
  // length, but the tool's direction has to be.
  EXPECT_LT(
      cadcam::Distance(blades.back()->front()->front()->front()->GetToolDir(), Point(1, 0, 2).Normalized()),
      1e-12);
}

TEST(krBladeTopRailIntersectionInfo, OrdersValuesAlongTheProfile) {
  const auto rails = MakeRails();
  const krBladeTopRailIntersectionInfo info{rails->cylCoordSpace, rails->contour->GetContour()};
  krPiecewiseQuadraticMap map;
  // The profile goes from (10, 0) to (10, 100), so the way along it equals z: 20 for the value 3
  // and 60 for 7. Neither the radii of 12 and 9 nor the angle about the axis change that.
  info.FillMapFromRail(
      {{7, misc::MakeAutoPointer<Point>(0.0, 12.0, 60.0)}, {3, misc::MakeAutoPointer<Point>(9.0, 0.0, 20.0)}},
      map);
  EXPECT_EQ(map.GetSamples(), (std::vector<krPiecewiseQuadraticMap::krSample>{{20, 3, 0}, {60, 7, 0}}));
}

}  // namespace
