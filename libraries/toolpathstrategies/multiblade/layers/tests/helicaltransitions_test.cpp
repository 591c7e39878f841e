/*
 * Checks the way that joins the cut of one layer to that of the next. The tests build small layers
 * by hand, let SetEnds read the start and end from their cuts, and compare points and directions.
 * The second test then hands these ends to CreateHelicalTransition, so SetEnds has to succeed
 * first, and walks down the cut it gets.
 */
#include "toolpathstrategies/multiblade/layers/helicaltransitions.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/blend/givenblades.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A layer at this height whose helical cut comes back from far away, and goes over to the next one on a
// straight way along x.
void MakeLayer(krImpellerLayer& layer, double height, double start, double end) {
  const auto rail = misc::MakeAutoPointer<cadcam::kr3dPolyLine<double>>();
  for (int i = 0; i < 10; ++i) rail->AddPoint({static_cast<double>(i), 0, height});
  layer.helixRail = rail;
  const std::vector<Point> round = {{start, 0, height}, {5, 50, height}, {end, 0, height}};
  const auto blade =
      MakeBladeAlongCurve(cadcam::kr3dPolyLine<double>(round), krSliceType::AllAroundCounterClockwise);
  // Direction and blade position differ at the two ends, so a test sees which end a value was
  // taken from.
  krToolPosition &first = *blade->front()->front()->front(), &last = *blade->front()->front()->back();
  first.SetToolDir({0, 1, 0});
  first.SetBladePosition(0.75);
  last.SetToolDir({1, 0, 0});
  last.SetBladePosition(0.25);
  layer.GetBlades().push_back(blade);
}

TEST(HelicalTransitions, LeadFromTheEndOfOneLayerToTheStartOfTheNext) {
  krImpellerLayer from, to, empty;
  MakeLayer(from, 5, 10, 0);
  MakeLayer(to, 3, 10, 0);
  std::optional<krImpellerLayerInfo::Transition> transition;
  EXPECT_FALSE(SetEnds(from, empty, transition));
  ASSERT_TRUE(SetEnds(from, to, transition));
  // The way starts at the last position of the upper layer, x = 0 at height 5, and ends at the
  // first of the lower one, x = 10 at height 3.
  EXPECT_EQ(transition->start.point, Point(0, 0, 5));
  EXPECT_EQ(transition->start.direction, Point(1, 0, 0));
  EXPECT_EQ(transition->end.point, Point(10, 0, 3));
  EXPECT_EQ(transition->end.direction, Point(0, 1, 0));
}

// Smoothly from one height to the other; at a seam on one half of the way.
TEST(HelicalTransitions, LeadDownToTheNextLayer) {
  for (const double first : {0.0, 4.0}) {
    krImpellerLayer from, to;
    // With 4 the cut starts and ends at the same x; with 0 it runs from 10 to 0.
    MakeLayer(from, 5, first > 0 ? 4 : 10, first);
    MakeLayer(to, 3, 10, 0);
    from.hasHelixSeam = first > 0;
    std::optional<krImpellerLayerInfo::Transition> transition;
    ASSERT_TRUE(SetEnds(from, to, transition));
    const auto blade = CreateHelicalTransition(from, to, *transition);
    const krCut& cut = *blade->front()->front();
    EXPECT_EQ(cut.front()->GetSphereCenter(), Point(first, 0, 5));
    EXPECT_EQ(cut.back()->GetSphereCenter(), Point(10, 0, 3));
    EXPECT_EQ(cut.front()->GetBladePosition(), 0.25);
    EXPECT_EQ(cut.back()->GetBladePosition(), 0.75);
    double height = 5;
    for (const auto& position : cut) {
      const Point p = position->GetSphereCenter();
      // From 5 to 3 in drops of at most 0.5 takes four steps or more, and none of them may rise.
      EXPECT_LE(p.z, height);
      EXPECT_NEAR(p.z, height, 0.5);
      height = p.z;
    }
    to.helixRail = {};
    EXPECT_FALSE(CreateHelicalTransition(from, to, *transition));
  }
}

}  // namespace
