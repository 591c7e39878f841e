/*
 * Tilts small channels with krAdaptiveTilter and checks which cuts survive and how the tool turns
 * along them. In each test a krBlade of slices is built by hand, one or two triangles are hung
 * over it as an obstacle, and MakeTilter turns that mesh into the tilter put into the options.
 * TiltBlade then works on the blade in place, so the expectations read the same slices that went
 * in. The last test tilts one channel first and has RepeatBlade carry its result over to a copy of
 * the same path.
 */
#include "toolpathstrategies/multiblade/adaptive/kradaptivetilter.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "mathdef/tests/units.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using Point = krToolPosition::Point;

constexpr double kTolerance = 0.01;
using measures::kMetric;

krNewTilterInterface MakeTilter(const meshtools::krMeshPointer& obstacle) {
  const collMap::krVirtualRotator rotator(Point(0, 0, 1));
  const auto mill = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      .units = kMetric,
      .diameter = 2 * Channel::kBallRadius,
      .fluteLength = 5,
      .shoulderLength = 50,
      .holder = cadcam::CreateCylindricalHolder(10, 20, kMetric),
      .arbor = cadcam::CreateCylindricalArbor(2 * Channel::kBallRadius, 20, kMetric)});
  const cc::krCollOpPartsParams parts{.checkCuttingPart = true, .checkShoulder = true};
  const auto positions = misc::MakeAutoPointer<krStaticPosCreator>();
  // Positions hold the ball's centre; the tip lies one ball radius from it along the axis.
  positions->toolCenterToTipDist = Channel::kBallRadius;
  const auto maps = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(rotator, 180);
  const auto checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(mill, parts);
  krNewTilterParams params;
  params.mapMeshes.AddMesh(0, 0);
  maps->AddTool(SamplePoints(0.5, rotator, {obstacle}), mill,
                {.ballRadius = Channel::kBallRadius,
                 .pivotHeight = Channel::kBallRadius,
                 .parts = parts,
                 .tolerance = kTolerance / 4});
  params.checkedMeshes.AddMesh(0, 0);
  checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{obstacle}),
                   {kTolerance, 0, 0}, kTolerance);
  params.mapCreator = maps;
  params.collisionChecker = checker;
  params.staticPosCreator = positions;
  // Limits are in radians. The axis angle may leave 90 degrees by 20 to either side, which bounds
  // how far the tool can lean out from under an obstacle.
  params.minLeadAngle = -45 * mathdef::kDegToRad;
  params.maxLeadAngle = 50 * mathdef::kDegToRad;
  params.minAxisAngle = 70 * mathdef::kDegToRad;
  params.maxAxisAngle = 110 * mathdef::kDegToRad;
  params.calcTolerance = kTolerance;
  params.impellerSize = 100;
  params.swellDistance = 4;
  return krNewTilterInterface(params);
}

// A roof hangs low over the line on which all cuts begin, or end.
TEST(AdaptiveTilter, CutsReachOneWallWhereTheOtherIsBlocked) {
  constexpr double kWidth = 1.5, kStep = 0.05, kHeight = 3, kOverhang = 12;
  const Channel channel;
  for (const bool isStart : {false, true}) {
    const auto wall = channel.MakePosition(isStart ? 0 : kWidth, 50);
    const Point up = wall->GetHubDir(), along(0, 0, 100);
    // The axis crossed with the outward direction points to growing angles, so the sign flips at
    // the far wall, and inwards leads into the channel from either one.
    const Point inwards = along.Cross(up).Normalized() * (isStart ? 1 : -1);
    const Point edge = wall->GetSphereCenter() + up * kHeight + inwards * kOverhang;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    // The triangle's base lies 12 inside the channel and its tip 88 beyond the wall, so the roof
    // covers the wall and leaves the other side open.
    triangles.AddTriangle(edge - along, edge + along, edge - inwards * 100);
    const auto roof = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    roof->Assign(triangles);

    krBlade blade;
    for (double t = 40; t <= 60; t += 2) {
      const auto slice = std::make_shared<krSlice>();
      slice->push_back(std::make_shared<krCut>());
      // Half a step of slack keeps the last position at 1.5 despite the rounding in the sum: 31
      // positions a cut.
      for (double angle = 0; angle < kWidth + kStep / 2; angle += kStep)
        slice->front()->push_back(channel.MakePosition(angle, t));
      blade.push_back(slice);
    }
    krAdaptiveTilter::Options options;
    options.tilter = misc::MakeAutoPointer<krNewTilterInterface>(MakeTilter(roof));
    options.cutDirection = misc::MakeAutoPointer<krSetCutDir>(1);
    krAdaptiveTilter(options).TiltBlade(blade);
    EXPECT_EQ(blade.size(), 11);
    for (const auto& slice : blade) {
      slice->SetHeights();
      // The arc of the ball's centre from wall to wall. A cut has to lose more than 1 of it, or
      // the roof blocked nothing, but less than the overhang of 12, which shows that the tool
      // leans in below the roof instead of stopping at its edge.
      const double all = (Channel::kHubRadius + Channel::kBallRadius) * kWidth;
      EXPECT_LT(slice->GetLength(), all - 1);
      EXPECT_GT(slice->GetLength(), all - kOverhang);
    }
  }
}

// Where a cut begins and ends the tool has room to stand upright, but the cut goes in below a low roof at
// once.
TEST(AdaptiveTilter, CutsLeanFromTheirEndsOnRatherThanTurnOnTheSpot) {
  constexpr double kWidth = 0.15, kHeight = 3, kRoom = 1.1;
  constexpr int kSteps = 40;
  const Channel channel;
  const auto start = channel.MakePosition(0, 50);
  const Point up = start->GetHubDir(), along(0, 0, 100), inwards = along.Cross(up).Normalized();
  const Point edge = start->GetSphereCenter() + up * kHeight + inwards * kRoom;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Here the roof extends away from the start: the first 1.1 is open and all beyond is covered.
  triangles.AddTriangle(edge - along, edge + along, edge + inwards * 100);
  const auto roof = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
  roof->Assign(triangles);

  const auto slice = std::make_shared<krSlice>();
  slice->push_back(std::make_shared<krCut>());
  for (int i = 0; i <= kSteps; ++i) {
    // A closed loop: the angle goes from 0 to 0.15 at step 20 and back, while t swings between
    // 50.5 and 49.5. The remainder makes step 40 repeat step 0 exactly.
    const double angle = 2 * mathdef::kPi * (i % kSteps) / kSteps;
    slice->front()->push_back(
        channel.MakePosition(kWidth * (1 - std::cos(angle)) / 2, 50 + std::sin(angle) / 2));
  }
  krBlade blade;
  blade.push_back(slice);
  krAdaptiveTilter::Options options;
  options.tilter = misc::MakeAutoPointer<krNewTilterInterface>(MakeTilter(roof));
  options.cutDirection = misc::MakeAutoPointer<krSetCutDir>(1);
  krAdaptiveTilter(options).TiltBlade(blade);
  // A cut that had lost its ends could pass the check of turns without having leant in from them.
  ASSERT_FALSE(slice->IsIncomplete());
  slice->SetHeights();
  EXPECT_LT(GetSharpestTurn(options.tilter->GetShortWay(), *slice->front()), kTurnOnTheSpot);
}

// Above one end of two cuts, and of the link between them, the tool has to reach through a slot, and the cuts
// are torn where they leave it. The narrower the slot is, the faster the tool turns.
TEST(AdaptiveTilter, ShredsBesideGapsAreLeftOutWhereToolsWouldTurnOnTheSpot) {
  constexpr double kHeight = 2;
  for (const double width : {2.6, 4.0}) {
    const bool isNarrow = width < 3;
    const Channel channel;
    const auto start = channel.MakePosition(0, 50);
    const Point up = start->GetHubDir(), along(0, 0, 100), inwards = along.Cross(up).Normalized();
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const double side : {-1, 1}) {
      // Each roof begins half the width from the middle, 1.3 or 2, and goes outwards, which leaves
      // the slot right above angle 0.
      const Point edge = start->GetSphereCenter() + up * kHeight + inwards * (side * width / 2);
      triangles.AddTriangle(edge - along, edge + along, edge + inwards * (side * 100));
    }
    const auto roofs = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    roofs->Assign(triangles);

    krBlade blade;
    const auto addSlice = [&] {
      blade.push_back(std::make_shared<krSlice>());
      blade.back()->push_back(std::make_shared<krCut>());
      return blade.back()->front();
    };
    // Declarators are initialised from left to right, so the blade holds cut, link, cut in this
    // order.
    const auto there = addSlice(), link = addSlice(), back = addSlice();
    for (int i = 0; i < 100; ++i) {
      // Filled from the front, this cut runs from 0.99 down to 0 and ends below the slot, where
      // the link starts; the other one begins where the link ends.
      there->push_front(channel.MakePosition(0.01 * i, 49));
      back->push_back(channel.MakePosition(0.01 * i, 50));
    }
    for (const double t : {49.0, 49.5, 50.0}) link->push_back(channel.MakePosition(0, t));
    (*std::next(blade.begin()))->SetNonCutting(true);
    krAdaptiveTilter::Options options;
    options.tilter = misc::MakeAutoPointer<krNewTilterInterface>(MakeTilter(roofs));
    options.cutDirection = misc::MakeAutoPointer<krSetCutDir>(1);
    krAdaptiveTilter(options).TiltBlade(blade);
    std::vector<size_t> counts;
    for (const auto& slice : blade) {
      counts.push_back(slice->size());
      for (const auto& cut : *slice) EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
    }
    // Below the wide slot each cut keeps a second piece and the link stays. Below the narrow one
    // those pieces and the link go, but the link's slice remains, empty.
    EXPECT_EQ(counts, isNarrow ? (std::vector<size_t>{1, 0, 1}) : (std::vector<size_t>{2, 1, 2}));
  }
}

// The same cuts and links were tilted elsewhere. Here something small hangs over one cut, or a roof over
// most.
TEST(AdaptiveTilter, RepeatsAnAlikeChannelButForWhatIsInTheWay) {
  constexpr double kWidth = 1, kStep = 0.05, kSpacing = 4, kHeight = 6;
  const Channel channel;
  krBlade path;
  const auto addSlice = [&](double from, double to, double t, double endT, bool isLink) {
    path.push_back(std::make_shared<krSlice>());
    path.back()->SetNonCutting(isLink);
    path.back()->push_back(std::make_shared<krCut>());
    for (double share = 0; share < 1 + kStep / 2; share += kStep)
      path.back()->front()->push_back(
          channel.MakePosition(std::lerp(from, to, share), std::lerp(t, endT, share)));
  };
  // Eleven cuts from 0 to 1 with ten links between them, each leading back to angle 0 at the next
  // t: 21 slices.
  for (double t = 30; t <= 70; t += kSpacing) {
    if (!path.empty()) addSlice(kWidth, 0, t - kSpacing, t, true);
    addSlice(0, kWidth, t, t, false);
  }
  // The middle of the sixth cut, as 50 is 30 plus five spacings.
  const auto place = channel.MakePosition(kWidth / 2, 50);
  const Point up = place->GetHubDir(), along(0, 0, 1), aside = along.Cross(up).Normalized();
  const auto makeOptions = [&](double height, double size) {
    // The triangle is centred 0.5 beside that cut along the part's axis: with size 0.3 it spans
    // 0.2 to 0.8 from it, with size 100 it reaches over the whole channel.
    const Point corner = place->GetSphereCenter() + up * height + along * (0.5 - size);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(corner - aside * size, corner + aside * size, corner + along * (2 * size));
    const auto obstacle = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    obstacle->Assign(triangles);
    krAdaptiveTilter::Options options;
    options.tilter = misc::MakeAutoPointer<krNewTilterInterface>(MakeTilter(obstacle));
    options.cutDirection = misc::MakeAutoPointer<krSetCutDir>(1);
    return options;
  };
  // Tilting changes a blade in place, so path itself stays untilted and only clones of it are
  // worked on.
  const auto known = path.Clone();
  // At a height of 500, ten times the shoulder's length, the triangle is meant to leave the known
  // channel undisturbed.
  krAdaptiveTilter(makeOptions(500, 0.3)).TiltBlade(*known);

  // Hands over a fresh clone each time, because known is still needed for the comparison below. It
  // is captured by reference, so clearing it later also empties what is repeated.
  const auto repeat = [&](const krAdaptiveTilter::Options& options, krBlade& blade) {
    const auto isFree = [&](const auto& slice) { return options.tilter->AreFree({slice}); };
    return krAdaptiveTilter(options).RepeatBlade(*known->Clone(), isFree, blade);
  };
  const auto small = makeOptions(kHeight, 0.3);
  const auto mended = path.Clone();
  ASSERT_TRUE(repeat(small, *mended));
  int changed = 0;
  auto original = known->begin();
  // Starts as the first direction itself, so the comparison with the slice before holds trivially
  // for the first one.
  Point last = mended->front()->front()->front()->GetToolDir();
  for (const auto& slice : *mended) {
    EXPECT_FALSE(slice->IsIncomplete());
    EXPECT_TRUE(small.tilter->AreFree({slice}));
    const krCut &cut = *slice->front(), &other = *(*original++)->front();
    // A slice whose number of positions differs counts as changed, too.
    changed += !std::ranges::equal(cut, other, [](const auto& a, const auto& b) {
      return Distance(a->GetToolDir(), b->GetToolDir()) < 1e-9;
    });
    // Slices tilted anew must still join their neighbours: each starts in the direction in which
    // the one before ended.
    EXPECT_LT(Distance(last, cut.front()->GetToolDir()), 1e-9);
    last = cut.back()->GetToolDir();
  }
  // At least one slice has to give way to the obstacle, but at most 5 of the 21, or the known
  // directions were hardly reused.
  EXPECT_GE(changed, 1);
  EXPECT_LE(changed, 5);

  // With a roof over so much of the channel, repeating has to report failure rather than mend
  // nearly everything.
  EXPECT_FALSE(repeat(makeOptions(kHeight, 100), *path.Clone()));

  known->clear();  // a channel in which no cut has room
  EXPECT_FALSE(repeat(small, *path.Clone()));
}

}  // namespace
