/*
 * Lifts a cut of two ball positions off a cylindrical hub beside a leaning blade. It checks that
 * the lift is the wanted share of the layer distance, that no ball ends up in the blade, and that
 * a ball turns around the part only where the blade is in its way.
 */
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"

#include <gtest/gtest.h>

#include "meshtools/revolved/krcontour.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "params/krimpellerparams.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A bar of radius 50 along z with a blade that leans over it, by as much as it's high.
TEST(krRetractToLayer, BallsGoAsideWhereBladesLean) {
  constexpr double kRadius = 50, kBall = 3, kLayerDistance = 8, kTolerance = 0.01;
  krWheel wheel;
  wheel.hubContour = krContour::FromPoints({{kRadius, 0}, {kRadius, 100}});
  wheel.topContour = krContour::FromPoints({{kRadius + 40, 0}, {kRadius + 40, 100}});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  wheel.space = space;
  // At radius 53 the blade stands at an angle of about 0.055, at radius 61 at about 0.167, so a
  // ball beside it that rises straight outwards runs into it.
  const auto blade = meshtools::test::MakeGrid(
      2, 2, false, [](uint32_t i, uint32_t j) { return Point(kRadius + 40 * i, 40.0 * i, 100.0 * j); });
  const auto checker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBall);
  checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{blade}), 0);
  krImpellerLayerInfo info;
  info.upperHubOffset = kLayerDistance;
  krRetractToLayer retract(
      info,
      misc::MakeAutoPointer<krContourCreator>(krImpellerParams(measures::krUnitsFactory::Units::Metric),
                                              wheel, info, kBall, kTolerance),
      *space, kTolerance, checker);

  // The levels are shares of the layer distance: the ball centres go to radii 53, 55 and 61.
  for (const double level : {0.0, 0.25, 1.0}) {
    krCut cut;
    std::vector<double> angles;
    for (const double way : {0.0, 20.0}) {  // beside the blade, and where it's far off
      // The first ball starts where it just clears the blade. The other one is turned by 20 / 50 =
      // 0.4 more, further than the blade leans over during the whole lift.
      const double angle = checker->MoveOutOfCollision({kRadius + kBall, 50}, 0, true).angle + way / kRadius;
      angles.push_back(angle);
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter(space->ToCartesian({kRadius + kBall, 50 + way, angle}));
      cut.back()->SetR(kRadius + kBall);
      cut.back()->SetAngleAroundPart(angle);
    }
    retract.ApplyRetract(level, cut, true);
    for (const auto& position : cut) {
      EXPECT_NEAR(space->ToCylindrical(position->GetSphereCenter()).radius,
                  kRadius + kBall + level * kLayerDistance, kTolerance);
      // A ball that was moved aside may rest against the blade, hence the tolerance.
      EXPECT_FALSE(checker->Check(position->GetSphereCenter(), -kTolerance));
    }
    EXPECT_NEAR(cut.back()->GetAngleAroundPart(), angles.back(), 1e-9);
    // At level 0 nothing rises, so the first ball has to keep its angle too.
    EXPECT_EQ(cut.front()->GetAngleAroundPart() > angles.front() + 0.01, level > 0) << level;
  }
}

}  // namespace
