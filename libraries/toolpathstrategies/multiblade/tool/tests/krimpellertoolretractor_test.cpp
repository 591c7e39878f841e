#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/krimpellerparams.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// The hub has a thin nose above a wide foot. A tool that leans across the nose would pass it and go on to the
// foot.
TEST(krImpellerToolRetractor, FlatTipsStayWhereTheirBallStands) {
  constexpr double kNose = 5, kDisc = 6, kCorner = 1, kBall = kDisc + kCorner, kTolerance = 0.01,
                   kAbove = 0.5;
  krRotaryConfigurationSpaceGeo geo;
  geo.SetFloorContour(krContour::FromPoints({{100, 0}, {kNose, 5}, {kNose, 60}}));
  geo.topContour = krContour::FromPoints({{100, 80}, {60, 80}});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const krImpellerLayerInfo info;
  const auto contours = misc::MakeAutoPointer<krContourCreator>(
      krImpellerParams(measures::krUnitsFactory::Units::Metric), geo, info, space, kBall, kTolerance);
  krImpellerToolRetractor retractor(info, contours, *space, kDisc, kCorner, kTolerance);
  for (const double degrees : {0, 30, 75, 85}) {
    const double lean = degrees * mathdef::kDegToRad;
    const Point axis = Point(std::cos(lean), std::sin(lean), 0.4 * std::sin(lean)).Normalized();
    const Point place = Point(kNose + kBall + kAbove, 0, 30) - axis * kCorner;
    cc::krStaticPos tool(place, axis, {0, 0, 1});
    retractor.Retract(0, tool);
    EXPECT_LT(Distance(tool.point, place), 2 * kBall) << degrees;
  }
}

}  // namespace
