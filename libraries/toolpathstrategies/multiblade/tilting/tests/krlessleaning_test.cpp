#include "toolpathstrategies/multiblade/tilting/krlessleaning.h"

#include <gtest/gtest.h>

#include <set>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// The cut ends a little way below a wide ledge. To keep its lead the tool would have to lie down beside it.
TEST(LessLeaning, UprightToolsLeaveTheirLeadWhereThatLeansThemLess) {
  const Channel channel;
  for (const bool standsUpright : {false, true}) {
    MillSetup setup;
    setup.SetLeadLimits(-45, 60);
    setup.params.maxSideTiltAngle = 0;
    setup.params.standsUpright = standsUpright;
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return 0; });
    const krToolPosition& end = *slice->front()->back();
    const Point edge = end.GetSphereCenter() + end.GetHubDir() * 10 - end.GetCutDir() * 3;
    const Point side = end.GetHubDir().Cross(end.GetCutDir()) * 12;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(edge - side, edge + side, edge + end.GetCutDir() * 50);
    setup.AddTriangles(triangles);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    double farthest = 0;
    for (const auto& position : *slice->front())
      farthest = std::max(farthest, mathdef::SafeAcos(position->GetToolDir().Dot(position->GetHubDir())));
    EXPECT_EQ(farthest < 30 * kDegToRad, standsUpright) << farthest / kDegToRad;
  }
}

// Below a shroud the tool would be most upright in the wheel's eye. At both ends of the cut it comes in at
// the rim, and no turn leads from there to the eye.
TEST(LessLeaning, UprightToolsDontLeanTowardsWhatTheyCantReach) {
  constexpr double kDegrees = 14, kAsideOfBlade = 0.2, kStep = 0.02;
  const Wheel wheel{.bladeCount = 1, .twist = -0.5, .from = 3.4, .fillet = 4};
  WheelSetup setup(wheel, 76);
  setup.AddMeshes(6, {Wheel::MakeRevolved(Wheel::GetTip)}, false);
  setup.SetLeadLimits(-45, 90);
  setup.params.standsUpright = true;

  const Wheel::PlanePoint hub = Wheel::GetHub(kDegrees);
  const Point foot = wheel.GetMiddle(0, kDegrees, 0);
  const double blade = std::atan2(foot.y, foot.x);
  krSlice slice;
  slice.push_back(std::make_shared<krCut>());
  for (double angle = kAsideOfBlade; angle < 2 * mathdef::kPi - kAsideOfBlade; angle += kStep) {
    const Point out(std::cos(blade + angle), std::sin(blade + angle), 0);
    const Point onHub = out * hub.x + Point(0, 0, hub.y), up = Wheel::GetWayFromHub(onHub).second;
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter(onHub + up * kBall);
    position->SetHubDir(up);
    position->SetCutDir({-out.y, out.x, 0});
    position->SetToolDir((out - Point(0, 0, 0.08)).Normalized());
    slice.front()->push_back(position);
  }
  slice.front()->front()->keepsDirection = slice.front()->back()->keepsDirection = true;
  krNewTilterInterface(setup.params).TiltSliceKeepingEnds(slice, true, 0);
  ASSERT_EQ(slice.size(), 1);
  EXPECT_FALSE(slice.IsIncomplete());
  const auto leaning = std::ranges::count_if(*slice.front(), [](const auto& position) {
    return std::abs(position->GetToolDir().Dot(position->GetCutDir())) > std::sin(30 * kDegToRad);
  });
  EXPECT_LT(leaning, 0.1 * static_cast<double>(slice.front()->size()));
}

// The job wants no lead. All along the cut the tool has to lean by 22 degrees, and by 65 at its end only.
TEST(LessLeaning, ToolsDontLeanFarAllTheWayFromOneSampleToTheNext) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.maxAxisAngle = 68 * kDegToRad;
  setup.params.maxSideTiltAngle = 0;
  const auto slice =
      MakeLeaningSlice(channel, 20, 79.75, 0.25, [](double t) { return t < 79.7 ? 0 : 65 * kDegToRad; });
  slice->front()->back()->keepsDirection = true;
  krNewTilterInterface(setup.params, channel.creator).TiltSliceKeepingEnds(*slice, true, 0);
  ASSERT_EQ(slice->size(), 1);
  krCut& cut = *slice->front();
  EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
  const auto far =
      std::ranges::find_if(cut, [](const auto& position) { return position->GetToolDir().z > 0.5; });
  ASSERT_NE(far, cut.end());
  EXPECT_LT(79.75 - (*far)->GetT(), 7);
}

// There is no way round the roof. Leaning back, the tool is far from its lead for the last 15 mm, and leaning
// forwards for the first 41.
TEST(LessLeaning, ToolsPassARoofOnTheSideWhereTheyLeanLess) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxSideTiltAngle = 0;
  setup.SetLeadLimits(-80, 80);
  AddRoof(setup, channel, {57, 69, 16, -110, 110});
  const auto slice = MakeLeaningSlice(channel, 20, 80, 1, [](double) { return 0; });
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(
      std::ranges::count_if(*slice->front(),
                            [](const auto& position) { return std::abs(position->GetToolDir().z) > 0.5; }),
      20);
}

// The tool just squeezes past a roof, and looks in vain for a way on which it leans less. Of that nothing is
// left, and what was taken out of the cut before is still known.
TEST(LessLeaning, CutsStayAsTheyAreWhereToolsCantLeanLess) {
  constexpr int kTakenOut = 3;
  const Channel channel;
  for (const Roof& roof : {Roof{35, 45, 19, -110, 80}, {59, 71, 16, -110, 80}, {53, 60, 24, -110, 80}}) {
    SCOPED_TRACE(roof.from);
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    setup.SetLeadLimits(-80, 80);
    AddRoof(setup, channel, roof);
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.25, [](double) { return 0; });
    krCut& cut = *slice->front();
    const krCut all = cut;
    for (auto kept = cut.begin(); std::next(kept) != cut.end(); ++kept)
      cut.MovePositionsToReservoir(kept, std::next(kept, kTakenOut + 1));
    const krCut given = cut;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter(*slice);
    ASSERT_EQ(slice->size(), 1);
    EXPECT_EQ(*slice->front(), given);
    EXPECT_TRUE(tilter.AreFree({slice}));
    std::set<std::shared_ptr<krToolPosition>> known(given.begin(), given.end());
    for (const auto& position : *slice->front()) {
      if (position->GetReservoir())
        known.insert(position->GetReservoir()->begin(), position->GetReservoir()->end());
    }
    EXPECT_TRUE(std::ranges::all_of(all, [&](const auto& position) { return known.contains(position); }));
  }
}

// Before a gap a low roof hangs over the cut, below which the tool has to lean back by 50 degrees. Another
// roof is in its way there, so that it would have to lean from the start. It doesn't do so for the last
// millimetres.
TEST(LessLeaning, TornCutsEndEarlierRatherThanLeanAllAlong) {
  struct Case {
    double lowRoof;
    bool isTorn, leans;
  };
  for (const auto& [lowRoof, isTorn, leans] :
       {Case{73.5, true, false}, {73.5, false, true}, {68, true, true}}) {
    SCOPED_TRACE(testing::Message() << lowRoof << ' ' << isTorn);
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    setup.SetLeadLimits(-80, 80);
    AddRoof(setup, channel, {45, 58, 20, -115, 115});
    AddRoof(setup, channel, {lowRoof, 79, 2, -115, 115});
    const auto slice = MakeLeaningSlice(channel, 52, 74, 0.25, [](double) { return 0; });
    slice->front()->isEndComplete = !isTorn;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    const krCut& cut = *slice->front();
    const auto count = std::ranges::count_if(
        cut, [](const auto& position) { return std::abs(position->GetToolDir().z) > 0.5; });
    EXPECT_EQ(count > 10, leans);
    EXPECT_NEAR(slice->GetLength(), 22, leans ? 1e-6 : kShredWays + 0.5);
    EXPECT_EQ(slice->IsIncomplete(), !leans);
  }
}

}  // namespace
