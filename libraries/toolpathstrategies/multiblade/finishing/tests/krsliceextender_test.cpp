/*
 * Lengthens a short cut at both ends and checks where the added positions go. The fixture makes a
 * straight hub, an obstacle checker without meshes, a position creator and a slice of eleven
 * positions on a slanted line. Each test first changes options, positions, contour or obstacles
 * and then extends, as the extender is built from the fixture's members at that moment. Whoever
 * changes t or the angle of a position must update its sphere centre before extending. The last
 * test goes the other way and recovers t and angle from the sphere centres alone.
 */
#include "toolpathstrategies/multiblade/finishing/krsliceextender.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/layers/krtvaluesfinder.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// Shared scene of the tests: the cut runs from t = 100 at an angle of -0.1 to t = 110 at angle 0,
// so its slope is 0.01 radians for each t. It starts at the trailing and ends at the leading edge.
struct SliceExtender : testing::Test {
  SliceExtender() {
    // The first length goes on in the cut's direction, the second bends over to the meridian, the
    // third follows the meridian. The end therefore gains 12 in t, while the start only gains 2
    // straight along the meridian.
    options.atLeadingEdge = {5, 4, 3};
    options.atTrailingEdge = {0, 0, 2};
    options.stepLength = 0.01;
    options.samplingDistance = 0.5;
    // The profile begins at a height of -100, so t is the height plus 100. This is why the height
    // is t - 100 where centres are checked.
    contour = misc::MakeAutoPointer<krCachedContour>(
        krContour::FromPoints({{channel.kHubRadius, -100}, {channel.kHubRadius, 100}}));
    space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1), Point(1, 0, 0));
    blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, channel.kBallRadius);
    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace = space;
    layer.contour = contour;
    layer.toolRadius = channel.kBallRadius;
    creator = misc::MakeAutoPointer<krToolPositionCreator>(layer);

    slice.SetType(krSliceType::LeftToLeading);
    slice.push_back(std::make_shared<krCut>());
    for (int t = 100; t <= 110; ++t) {
      auto position = std::make_shared<krToolPosition>();
      position->SetT(t);
      position->SetAngleAroundPart(0.01 * (t - 110));
      creator->UpdateSphereCenter(*position);
      slice.back()->push_back(position);
    }
  }
  // Builds the extender anew for every call, so that a test may replace the contour or the creator
  // beforehand.
  void Extend() { krSliceExtender(contour, blades, {}, creator, options)(slice); }

  const test::Channel channel;
  krSliceExtender::Options options;
  misc::krAutoPointer<krCachedContour> contour;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;
  krSliceExtender::Checker blades;
  misc::krAutoPointer<krToolPositionCreator> creator;
  krSlice slice;
};

TEST_F(SliceExtender, EndsBendTowardsTheMeridian) {
  Extend();
  const krCut& cut = *slice.front();
  EXPECT_NEAR(cut.front()->GetT(), 98, 1e-7);
  EXPECT_NEAR(cut.front()->GetAngleAroundPart(), -0.1, 1e-7);
  EXPECT_NEAR(cut.back()->GetT(), 122, 1e-7);
  // The straight part of 5 adds 5 * 0.01 = 0.05. Over the bend of 4 the slope falls from 0.01 to
  // 0, on average 0.005, and adds 0.02. The last 3 add nothing.
  EXPECT_NEAR(cut.back()->GetAngleAroundPart(), 0.05 + 0.02, 1e-7);
  double t = 0;
  for (const auto& position : cut) {
    EXPECT_GT(position->GetT(), t);
    t = position->GetT();
    EXPECT_EQ(position->IsExtended(), t < 99.999 || t > 110.001);
    if (t > 110 && t < 115) {
      EXPECT_NEAR(position->GetAngleAroundPart(), 0.01 * (t - 110), 1e-7);
    }
    const Point center = space->ToCartesian({11, t - 100, position->GetAngleAroundPart()});
    EXPECT_NEAR(cadcam::Distance(position->GetSphereCenter(), center), 0, 1e-7);
  }
}

TEST_F(SliceExtender, LengthsAreMadeGoodForWhatWasTrimmed) {
  // The 3 come on top of the usual 2, so the start moves from 100 to 95, along the meridian and at
  // an unchanged angle.
  slice.SetAdditionalStartExtension(3, true);
  slice.SetUntrimmedTRange(100, 130);
  // The end has to reach the untrimmed 130, although its own lengths would stop at 122.
  options.reachesUntrimmedRange = true;
  slice.back()->isEndComplete = true;
  Extend();
  EXPECT_NEAR(slice.front()->front()->GetT(), 95, 1e-7);
  EXPECT_NEAR(slice.front()->front()->GetAngleAroundPart(), -0.1, 1e-7);
  EXPECT_NEAR(slice.front()->back()->GetT(), 130, 1e-7);
  // Once only.
  krSliceExtender(contour, blades, {}, creator, options).ExtendStart(slice, {.tangential = 2}, false);
  EXPECT_NEAR(slice.front()->front()->GetT(), 93, 1e-7);
}

TEST_F(SliceExtender, SteepEndsKeepTheirHeightBetweenPositions) {
  options.stepLength = 1e-4;
  for (const auto& position : *slice.front()) {
    // The cut now goes 4.4 round the part for each t, so straight steps between balls sink
    // noticeably below the layer.
    position->SetAngleAroundPart(0.4 * (position->GetT() - 110));
    creator->UpdateSphereCenter(*position);
  }
  Extend();
  const krCut& cut = *slice.front();
  for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
    const Point a = (*std::prev(next))->GetSphereCenter(), b = (*next)->GetSphereCenter();
    if ((*next)->GetT() > 110.001) {
      // A step of length c sinks by about c * c / 88 at radius 11. To stay within 1e-4 the new
      // balls may be some 0.09 apart, much closer than the sampling distance.
      EXPECT_GT(space->ToCylindrical((a + b) / 2).radius, 11 - 1.01e-4);
    }
  }
}

// Round a blade's edge t has its extremum near the end of the cut.
TEST_F(SliceExtender, EndsAtEdgesGoOnInTheirDirection) {
  const auto original = slice.Clone();
  for (const double extremum : {0.0, 0.05, 0.1}) {  // before the end
    slice = *original->Clone();
    for (const auto& position : *slice.front()) {
      // The way must be read before t is overwritten in the next line. It falls from 2 to 0
      // towards the end, and t peaks where it equals the extremum. For 0.1, the last two positions
      // share t = 109.99 and the cut ends by going purely round the part.
      const double way = 0.2 * (110 - position->GetT());
      position->SetT(110 - (way - extremum) * (way - extremum));
      position->SetAngleAroundPart(-way / channel.kHubRadius);
      creator->UpdateSphereCenter(*position);
    }
    Extend();
    EXPECT_GT(slice.front()->back()->GetAngleAroundPart(), 0.1) << extremum;
  }
}

TEST_F(SliceExtender, BallsStayOnTheirWayRoundTheRimOfTheHub) {
  options.stepLength = 1e-4;
  std::vector<krContour::Point> profile;
  // The hub ends at t = 112 and its profile turns inwards at a right angle. The extension from 110
  // to 122 has to go over this rim.
  for (double y = -100; y < 12; y += 0.1) profile.emplace_back(channel.kHubRadius, y);
  for (double x = channel.kHubRadius; x > 2; x -= 0.1) profile.emplace_back(x, 12);
  contour = misc::MakeAutoPointer<krCachedContour>(krContour::FromPoints(profile));
  krToolPositionCreator::Layer layer;
  layer.cylCoordSpace = space;
  layer.contour = contour;
  layer.toolRadius = channel.kBallRadius;
  // Contour and creator must be replaced together, or positions would be placed on one hub and
  // extended along the other.
  creator = misc::MakeAutoPointer<krToolPositionCreator>(layer);
  for (const auto& position : *slice.front()) creator->UpdateSphereCenter(*position);
  Extend();
  for (auto next = std::next(slice.front()->begin()); next != slice.front()->end(); ++next) {
    const krToolPosition &a = **std::prev(next), &b = **next;
    if (!b.IsExtended()) continue;
    const krContourElement middle = contour->FindT((a.GetT() + b.GetT()) / 2);
    // The ball's true place halfway between two positions, to compare with the middle of the
    // straight step.
    const krContour::Point center = middle.GetPoint() + middle.GetUnitNormal() * channel.kBallRadius;
    EXPECT_LT(Distance(center, krContour::Point(a.GetR() + b.GetR(), a.GetH() + b.GetH()) / 2), 1.1e-4);
  }
}

TEST_F(SliceExtender, IncompleteEndsStay) {
  slice.front()->isStartComplete = slice.front()->isEndComplete = false;
  Extend();
  EXPECT_EQ(slice.front()->size(), 11);
}

TEST_F(SliceExtender, BallsGoRoundWhatStandsInTheirWay) {
  // The speck is at t = 115 and an angle of 0.1. The undisturbed extension would pass it at 0.05,
  // only 0.55 away.
  const Point middle = space->ToCartesian({11, 15, 0.1});
  cadcam::krTriangleCollector<double> speck(0);
  speck.AddTriangle(middle, middle + Point(1e-3, 0, 0), middle + Point(0, 1e-3, 0));
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(speck);
  // The distance of 0.5 adds to the ball's radius of 1, so the centre has to keep 1.5 from the
  // speck.
  blades->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh}), 0.5);
  Extend();
  double nearest = 1e9;
  for (const auto& position : *slice.front())
    nearest = std::min(nearest, cadcam::Distance(position->GetSphereCenter(), middle));
  EXPECT_NEAR(nearest, 1.5, 0.01);
  EXPECT_NEAR(slice.front()->back()->GetT(), 122, 1e-7);
  // Without the speck the end would be at an angle of 0.07. A negative one shows that the way went
  // round it on the side of smaller angles.
  EXPECT_LT(slice.front()->back()->GetAngleAroundPart(), 0);
}

TEST_F(SliceExtender, PositionsFindBackToTheirLayer) {
  const auto copy = slice.Clone();
  for (const auto& position : *copy->front()) {
    position->SetBladePosition(1.5);
    // Wiping t and angle leaves the sphere centre as the only source for them. The blade position
    // can't be derived from it and must survive.
    position->SetT(0);
    position->SetAngleAroundPart(0);
  }
  krTValuesFinder finder(creator);
  finder(*copy);
  auto expected = slice.front()->begin();
  for (const auto& position : *copy->front()) {
    EXPECT_NEAR(position->GetT(), (*expected)->GetT(), 1e-7);
    // The angle may come back a whole turn off, which is the same place.
    EXPECT_NEAR(
        std::remainder(position->GetAngleAroundPart() - (*expected)->GetAngleAroundPart(), 2 * mathdef::kPi),
        0, 1e-7);
    EXPECT_NEAR(position->GetLayerDistance(), 0, 1e-7);
    EXPECT_EQ(position->GetBladePosition(), 1.5);
    ++expected;
  }
}

}  // namespace
