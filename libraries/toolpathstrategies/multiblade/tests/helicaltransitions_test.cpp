/*
 * Checks the way of a helical cut from one layer down to the next. MakeLayer gives both layers the
 * same references along x at their own heights. SetReferences picks where the transition starts
 * and ends, and CreateHelicalTransition makes the blade that leads there. It leaves from the end
 * of the upper layer and arrives at the start of the lower one, unless a seam puts the middle
 * reference in place of one of them. The fixture is built anew for each test, so changed flags do
 * not carry over.
 */
#include "toolpathstrategies/multiblade/helicaltransitions.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/givenblades.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A layer at this height whose helical cut goes over to the next one on a straight way along x.
void MakeLayer(krImpellerLayer& layer, double height) {
  const auto rail = misc::MakeAutoPointer<cadcam::kr3dPolyLine<double>>();
  for (int i = 0; i <= 10; ++i) rail->AddPoint({static_cast<double>(i), 0, height});
  layer.helixRail = rail;
  layer.helixRailStart = 0.25;
  layer.helixRailEnd = 0.75;
  const auto blade = MakeBladeAlongCurve(*rail, krSliceType::AllAroundCounterClockwise);
  // The layer ends at x = 0 and starts at x = 10, with its middle at 4, so a mix-up of the three
  // shows in the tests.
  blade->endReference = {0, 0, height};
  blade->middleReference = {4, 0, height};
  blade->startReference = {10, 0, height};
  blade->endToolDir = {1, 0, 0};
  blade->startToolDir = {0, 1, 0};
  blade->startBladePosition = 0.75;
  blade->middleBladePosition = 0.5;
  blade->endBladePosition = 0.25;
  layer.GetBlades().push_back(blade);
}

struct HelicalTransitions : testing::Test {
  HelicalTransitions() {
    MakeLayer(from, 5);
    MakeLayer(to, 3);
  }
  krImpellerLayer from, to, empty;
};

TEST_F(HelicalTransitions, BeginWhereTheLayerBeforeEnds) {
  krImpellerLayerInfo info;
  ASSERT_TRUE(SetReferences(from, to, info));
  EXPECT_EQ(info.startReference.point, Point(0, 0, 5));
  EXPECT_EQ(info.startReference.direction, Point(1, 0, 0));
  EXPECT_EQ(info.startReference.bladePosition, 0.25);
  EXPECT_EQ(info.endReference.point, Point(10, 0, 3));
  EXPECT_EQ(info.endReference.direction, Point(0, 1, 0));
  // A seam on the next layer moves the arrival from x = 10 to its middle at 4, and leaves the
  // departure as it was.
  to.hasHelixSeam = true;
  ASSERT_TRUE(SetReferences(from, to, info));
  EXPECT_EQ(info.startReference.point, Point(0, 0, 5));
  EXPECT_EQ(info.endReference.point, Point(4, 0, 3));
  EXPECT_FALSE(SetReferences(from, empty, info));
}

// Smoothly from one height to the other; at a seam on one half of the way.
TEST_F(HelicalTransitions, LeadDownToTheNextLayer) {
  for (const double first : {0.0, 4.0}) {
    from.hasHelixSeam = first > 0;
    const auto blade = CreateHelicalTransition(from, to);
    const krCut& cut = *blade->front()->front();
    EXPECT_EQ(cut.front()->GetSphereCenter(), Point(first, 0, 5));
    EXPECT_EQ(cut.back()->GetSphereCenter(), Point(10, 0, 3));
    EXPECT_EQ(cut.front()->GetBladePosition(), first > 0 ? 0.5 : 0.25);
    EXPECT_EQ(cut.back()->GetBladePosition(), 0.75);
    double height = 5;
    for (const auto& position : cut) {
      const Point p = position->GetSphereCenter();
      // The share of the way done, from 0 to 1. Half way the height is 5 - 2 * 0.25 * 2 = 4, and
      // the slope is zero at both ends, so the cut joins both layers level.
      const double x = (p.x - first) / (10 - first);
      EXPECT_NEAR(p.z, 5 - 2 * x * x * (3 - 2 * x), 1e-9);
      EXPECT_LE(p.z, height);
      height = p.z;
    }
  }
  // Without a rail on the next layer no transition is made, and the result is null.
  to.helixRail = {};
  EXPECT_FALSE(CreateHelicalTransition(from, to));
}

}  // namespace
