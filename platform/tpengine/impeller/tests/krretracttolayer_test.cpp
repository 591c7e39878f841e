/*
 * Lifts a ball of radius 3 from a round floor of radius 50 towards a layer 8 higher, with the tool
 * leaning by several angles. The centre must stay on the tool's axis and gain just the level's
 * share of the distance.
 */
#include "platform/tpengine/impeller/krretracttolayer.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "meshtools/krcontour.h"
#include "platform/tpengine/params/krimpellerparams.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A blade beside the tool may lean like the tool does.
TEST(krRetractToLayer, ToolsAreLiftedAlongTheirAxis) {
  constexpr double kRadius = 50, kBall = 3, kLayerDistance = 8, kTolerance = 0.001;
  krRotaryConfigurationSpaceGeo geo;
  geo.SetFloorContour(krContour::FromPoints({{kRadius, 0}, {kRadius, 100}}));
  geo.topContour = krContour::FromPoints({{kRadius + 40, 0}, {kRadius + 40, 100}});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  krImpellerLayerInfo info;
  info.upperHubOffset = kLayerDistance;
  krRetractToLayer retract(
      info,
      misc::MakeAutoPointer<krContourCreator>(krImpellerParams(measures::krUnitsFactory::Units::Metric), geo,
                                              info, space, kBall, kTolerance),
      *space, kTolerance);

  for (const double degrees : {0.0, 30.0, -70.0}) {
    const double lean = degrees * mathdef::kDegToRad;
    // Of unit length, as 0.8 and 0.6 split the sine. The y part carries the centre round the part,
    // so its radius doesn't grow evenly with the length. Even at -70 degrees the axis rises by
    // 0.34 and remains the way.
    const Point axis(std::cos(lean), std::sin(lean) * 0.8, std::sin(lean) * 0.6);
    for (const double level : {0.0, 0.25, 1.0}) {
      krToolPosition position;
      const Point from(kRadius + kBall, 0, 50);
      position.SetSphereCenter(from);
      position.SetHubDir({1, 0, 0});
      position.SetToolDir(axis);
      retract.ApplyRetract(level, position);
      const Point way = position.GetSphereCenter() - from;
      EXPECT_NEAR(way.Cross(axis).Length(), 0, 1e-9);
      const auto place = space->ToCylindrical(position.GetSphereCenter());
      // At level 0.25, for example, the radius is 53 + 2 = 55.
      EXPECT_NEAR(place.radius, kRadius + kBall + level * kLayerDistance, kTolerance) << degrees;
      // Level 0 leaves the position untouched, so R and the angle were never set.
      if (level == 0) continue;
      EXPECT_EQ(position.GetR(), place.radius);
      EXPECT_EQ(position.GetAngleAroundPart(), place.angle);
    }
  }
}

}  // namespace
