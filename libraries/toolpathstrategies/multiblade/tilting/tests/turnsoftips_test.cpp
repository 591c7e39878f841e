/*
 * Measures how sharply the tool turns against the way that its tip or its held-back ball really
 * goes, which can be much shorter than the way of the planned ball. The first test runs the tilter
 * alone and works out the tip of a flat mill from each position. The second gives FollowEvenly a
 * function that moves the tool as it follows the cut, and looks at the stops that come back. The
 * third sends the same kind of turn through CompleteLayers and krLayerConverter, in that order,
 * and measures the points of the finished toolpath.
 */
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"

#include <gtest/gtest.h>

#include "misc/krupdatehandlermanager.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"
#include "toolpathstrategies/multiblade/layers/completelayers.h"
#include "toolpathstrategies/multiblade/output/krlayerconverter.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// The ball that stands for a flat mill goes on evenly while the tool turns, but its tip would turn on the
// spot.
TEST(TurnsOfTips, FlatTipsGoOnWhileTheToolTurns) {
  // The lead goes from -24 to 24 degrees between t = 47 and t = 53. In the middle the tip falls
  // behind by 8 * 0.14 = 1.12 for each unit that the ball advances, so it even slips back a little
  // while the tool turns.
  constexpr double kRadius = 8, kRate = 8 * kDegToRad, kMost = 3 * kRate;
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-45, 45);
  setup.params.swarfTilt = true;
  // The same radius as in getTip below, so that tilter and test have the same disc in mind.
  setup.params.tipDescent = kRadius;
  const auto given = MakeLeaningSlice(channel, 20, 80, 0.25,
                                      [&](double t) { return std::clamp((t - 50) * kRate, -kMost, kMost); });

  // The tip's place along the cut: lowered until the disc touches the layer below the ball.
  const auto getTip = [](const krToolPosition& position) {
    // The cut runs along z, so the height of the direction is the sine of the lead. At 24 degrees
    // the tip is 8 * (1 - 0.41) * 0.45, or about 2.1, behind the ball.
    const double lead = std::asin(position.GetToolDir().z);
    return position.GetT() - kRadius * (1 - std::sin(std::abs(lead))) * std::tan(lead);
  };
  for (const bool isBetweenOthers : {false, true}) {
    // Both ways into the tilter are tried, each with a fresh copy of the given slice: the ordinary
    // call, and the test of final slices with levelling switched on.
    setup.params.levelsFinalCuts = isBetweenOthers;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    const auto slice = given->Clone();
    isBetweenOthers ? void(tilter.TestFinalSlice(*slice)) : tilter(*slice);
    const krCut& cut = *slice->front();
    // With as many positions as before, the cut can't have been levelled by leaving out a part of
    // it.
    ASSERT_EQ(cut.size(), given->front()->size());
    for (auto to = cut.begin(), from = to; to != cut.end(); ++to) {
      while (getTip(**to) - getTip(**from) > 1) ++from;
      // The window reaches back until its tips are at most 1 apart, and it can't run past its end,
      // where the distance is 0. The turn may be a fifth above the usual bound.
      ASSERT_LT(mathdef::SafeAcos((*from)->GetToolDir().Dot((*to)->GetToolDir()), 1e-9),
                1.2 * kTurnOnTheSpot);
    }
  }
}

// The ball turns by 6 degrees in a millimetre, but something holds the tip back meanwhile.
TEST(TurnsOfTips, TipsThatAreHeldBackDontTurnOnTheSpot) {
  // With a lead near 0 the lag grows by 6 * 0.105 = 0.63 per millimetre. The ball then advances by
  // only 0.37 while the tool turns by 6 degrees, which makes about 16 per millimetre.
  constexpr double kRate = 6 * kDegToRad, kLag = 6;
  const Channel channel;
  const auto follow = [&](const krCut& cut) {
    return FollowTool(cut, nullptr, [&](const krToolPosition& position) {
      const Point& axis = position.GetToolDir();
      const Point center = position.GetSphereCenter() - Point(0, 0, kLag * axis.z);
      // The stop holds the tip, one ball radius down the axis from the center. getHeight below
      // adds that radius again to get back to the ball.
      return cc::krStaticPos(center - axis * Channel::kBallRadius, axis, {0, 0, 1});
    });
  };
  const auto getSharpestTurn = [](const std::vector<krToolStop>& stops) {
    const auto getHeight = [](const krToolStop& stop) {
      return (stop.tool.point + stop.tool.axis * Channel::kBallRadius).z;
    };
    double sharpest = 0;
    for (auto from = stops.begin(), to = from; to != stops.end(); ++to) {
      while (getHeight(*to) - getHeight(*from) > 1) ++from;
      sharpest = std::max(sharpest, mathdef::GetAngle3d(from->tool.axis, to->tool.axis));
    }
    return sharpest;
  };
  const struct {
    const char* name;
    double from, to;
    // Without room the cut can't keep its end: the test then expects it to stop somewhere else.
    // isTorn says that the end lies at a gap, where no other cut goes on.
    bool keepsEnds, isTorn = false, hasRoom = true;
    // Within this range of t the tool turns, by default from 0 to 18 degrees. The last case turns
    // from -48 to 48 instead, which goes beyond the lead limits of 45 at both ends.
    double turnFrom = 50, turnTo = 53;
    bool isEndBlocked = false;
  } cases[] = {{"in the middle", 20, 80, false},
               {"at the start", 50, 80, false},
               {"at a start from which another cut goes on", 50, 80, true},
               {"all along", 50, 53, false},
               {"all along, up to a gap", 50, 53, true, true},
               {"up to a gap, where the tool can't lean otherwise", 49.5, 53, true, true, false},
               {"up to a gap, beside which it can't lean at all", 42, 58, false, true, false, 42, 58, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    MillSetup setup;
    setup.SetLeadLimits(-45, 45);
    // True for the case that starts at 49.5 only: there the setting, rather than an obstacle,
    // takes the room away.
    setup.params.keepCutEnds = !c.hasRoom && !c.isEndBlocked;
    const auto slice = MakeLeaningSlice(channel, c.from, c.to, 0.25, [&](double t) {
      return kRate * (std::clamp(t, c.turnFrom, c.turnTo) - 50);
    });
    krCut& cut = *slice->front();
    if (c.isEndBlocked) AddObstacle(setup, cut.back()->GetSphereCenter());
    cut.isEndComplete = !c.isTorn;
    const auto given = cut.Clone();
    // Makes sure that the plain way of following does turn too sharply, as otherwise the case
    // would prove nothing.
    ASSERT_GT(getSharpestTurn(follow(cut)), 1.2 * kTurnOnTheSpot);

    const auto stops =
        FollowEvenly(krNewTilterInterface(setup.params, channel.creator), cut, follow, c.keepsEnds);
    EXPECT_LT(getSharpestTurn(stops), kTurnOnTheSpot);
    EXPECT_EQ(stops.front().position->GetSphereCenter(), given->front()->GetSphereCenter());
    // The end stays in place exactly if there is room. Otherwise the cut has to give up a piece
    // beside the gap, while its start never moves.
    EXPECT_EQ(stops.back().position->GetSphereCenter() == given->back()->GetSphereCenter(), c.hasRoom);
    // The first case doesn't ask for its ends to be kept, but its start is 30 away from the turn,
    // too far for levelling to reach it.
    if (c.keepsEnds || c.from < 30) {
      EXPECT_EQ(stops.front().position->GetToolDir(), given->front()->GetToolDir());
    }
  }
}

// The same on the way to the toolpath, whatever kind of cut it is.
TEST(TurnsOfTips, ToolsTurnEvenlyWhereTheyFinallyStand) {
  constexpr double kRadius = Channel::kBallRadius;
  struct Holding : krImpellerToolRetractor {
    void Retract(double, cc::krStaticPos& tool) override { LiftOff(tool); }
    // The same lag as in the test before: none while the tool is level, and more the further it
    // leans along the cut.
    void LiftOff(cc::krStaticPos& tool) override { tool.point.z -= 6 * tool.axis.z; }
    Accuracy GetAccuracy() const override { return {kRadius, kTolerance}; }
  };
  enum Kind { kBlade, kChannel, kArc };
  for (const Kind kind : {kBlade, kChannel, kArc}) {
    const Channel channel;
    MillSetup setup({0, 0, 1}, kRadius, 60);
    setup.SetLeadLimits(-45, 45);
    const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
    // A copy, so that the creator in the setup stays without a retractor. The arcs need that one
    // below.
    const auto tips = misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator);
    tips->retractor = misc::MakeAutoPointer<Holding>();
    layer->SetPointCreator(tips);
    layer->positionCreator = channel.creator;
    layer->tilter = misc::MakeAutoPointer<krNewTilterInterface>(setup.params, channel.creator);
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(MakeLeaningSlice(channel, 20, 80, 0.25,
                                      [](double t) { return 6 * kDegToRad * std::clamp(t - 50, 0.0, 3.0); }));
    if (kind == kBlade) {
      layer->GetBlades().push_back(blade);
    } else if (kind == kChannel) {
      const auto& area = layer->GetRoughAreas().emplace_back(std::make_shared<krRoughingArea>());
      area->cutCount = 2;
      area->first = std::make_shared<krDirRoughingArea>();
      // Each place gets a slice of its own, as tilting changes the positions.
      for (const double place : {0.0, 1.0}) (*area->first)[place] = blade->front()->Clone();
    } else {
      // The arcs are lifted with the retractor here already, so the creator that they get for the
      // output has none.
      LiftAdaptivePaths(*channel.creator, *tips, {.minLeadAngle = -1, .tilter = layer->tilter.Get()}, *blade);
      layer->adaptivePaths.push_back(blade);
      layer->adaptivePointCreator = misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator);
    }

    kr5axParams job(WheelLoops::kMetric);
    krImpellerCutParams& cutParams = job.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
    cutParams.SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
    cutParams.SetRestMaterialHandlingMode(krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
    const krVariableOffsetter noOffsets;
    krTPContactInfoStash contacts;
    TPCuts cuts;
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    krMultiLayerRotConfSpace::Layers layers{layer};
    // The layers have to be completed before they are converted, as the converter takes the
    // leftovers of that step.
    krLeftovers leftovers = CompleteLayers(job, kRadius, layers, progress);
    krLayerConverter(job, noOffsets, contacts).AddLayers(layers, progress, cuts, leftovers);
    ASSERT_EQ(cuts.GetPassList().size(), 1) << kind;
    krCut path;
    for (const auto& point :
         cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
      const auto& position = path.emplace_back(std::make_shared<krToolPosition>());
      position->SetToolDir(Point(point.toolAxis).Normalized());
      // The toolpath holds tips, so the center of the ball is one radius up the axis.
      position->SetSphereCenter(point.position + position->GetToolDir() * kRadius);
    }
    EXPECT_LT(GetSharpestTurn(1, path), kTurnOnTheSpot) << kind;
    // The cut is 60 long, but at its end the tool leans by 18 degrees and is held back by 6 * 0.31
    // = 1.85, which leaves about 58.
    EXPECT_NEAR(path.GetLength(), 58, 0.5) << kind;
  }
}

}  // namespace
