/*
 * Checks how many edges FindMeridianEdges finds on one blade, and where. A short, leaning blade
 * must have two, which run from the hub to the tip; a blade that is a single triangle must have
 * none.
 */
#include "toolpathstrategies/multiblade/wheel/findmeridianedges.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using RotConfSpace::test::Wheel;

// Beside a short blade the rounding of its edges is as large as its corners.
TEST(FindMeridianEdges, ShortLeaningBladesHaveBothEdges) {
  const Wheel wheel{.thickness = 3.6, .twist = 0.19, .to = 37, .lean = -0.09};
  const auto hub = RotConfSpace::krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90));
  const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
  const auto edges = RotConfSpace::FindMeridianEdges({{wheel.MakeBlade(0)}}, space, *hub, 50);
  ASSERT_EQ(edges.size(), 2);
  // The edges come in their order along the hub, the one at the blade's start first.
  for (const size_t i : {0, 1}) {
    const double place = i == 0 ? wheel.from : wheel.to;
    EXPECT_LT(Distance(edges[i].line.GetStartPoint(), Wheel::GetHub(place)), 4);  // they begin below the hub
    EXPECT_LT(Distance(edges[i].line.GetEndPoint(), Wheel::GetTip(place)), 2.5);
  }
}

TEST(FindMeridianEdges, BladesThatEndInACornerHaveNone) {
  const Wheel wheel;
  const auto hub = RotConfSpace::krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90));
  cadcam::krTriangleCollector<double> triangle(1e-9);
  // Two corners lie at height 0 and one at height 1, so the blade has a point where others have a
  // line of tips.
  triangle.AddTriangle(wheel.GetPlace(0, 5, 0), wheel.GetPlace(0, 20, 0), wheel.GetPlace(0, 20, 1));
  const auto blade = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  blade->Assign(triangle);
  EXPECT_TRUE(RotConfSpace::FindMeridianEdges({{blade}}, {{0, 0, 0}, {0, 0, 1}}, *hub, 50).empty());
}

}  // namespace
