/*
 * Checks what preparing a layer leaves on its rough area: the angular span, a function that trims
 * pattern slices to the covered part between the walls, and one that gives the tool's offset near
 * them. The fixture hands its area to the layer as a shared pointer, so results are read from
 * f.area after Prepare(). RotatePatterns() comes after Prepare() on the same creator and layer.
 */
#include "toolpathstrategies/multiblade/roughing/krhubshiftpatterncreator.h"

#include <gtest/gtest.h>

#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;
using Ts = std::vector<std::vector<double>>;

// A channel 1 wide over angle 0, whose walls turn with t.
struct Fixture {
  Fixture() {
    std::vector<double> ts;
    for (int t = 0; t <= 10; ++t) ts.push_back(t);
    layer.GetRoughAreas().push_back(std::make_shared<krRoughingArea>());
    layer.GetRoughAreas().front()->first = area = std::make_shared<krDirRoughingArea>();
    // The walls run from 5.9 to 6.0 and from 6.9 to 7.0 rad, so a full turn, 6.283, lies inside
    // the channel.
    for (const double v : {0, 1}) {
      (*area)[v] = channel.MakeSlice([v](double t) { return 5.9 + v + 0.01 * t; }, {ts});
    }
  }
  krHubShiftPatternCreator MakeCreator(const wchar_t* switches) const {
    kr5axParams job(measures::krUnitsFactory::Metric);
    job.SetResearchProjectSettings(switches);
    return {channel.creator, job};
  }
  Channel channel;
  krImpellerLayer layer;
  std::shared_ptr<krDirRoughingArea> area;
};

TEST(krHubShiftPatternCreator, SlicesKeepTheCoveredPartBetweenTheWalls) {
  Fixture f;
  f.MakeCreator(L"CoverMinV=0.2\nCoverMinVMinU=0.25\nCoverMaxVMinU=0.25\nCoverMaxVMaxU=0.5").Prepare(f.layer);
  EXPECT_NEAR(f.area->angularSpan, 1, 1e-9);
  // An angle of 0.2 is 6.483 one turn on, so this line lies between the walls. The cover switches
  // are shares of t from 0 to 10: 0.25 gives 2.5, and 0.5 gives 5 at v = 1.
  const auto straight = f.channel.MakeSlice([](double) { return 0.2; }, {{0, 10}});
  EXPECT_FALSE(f.area->sliceFunction(straight, 0.1));
  EXPECT_EQ(GetTs(*f.area->sliceFunction(straight, 0.2)), (Ts{{2.5, 10}}));
  EXPECT_EQ(GetTs(*f.area->sliceFunction(straight, 1)), (Ts{{2.5, 5}}));
  const auto kept = f.area->sliceFunction(straight, 0.2);
  EXPECT_FALSE(kept->front()->isStartComplete);
  EXPECT_TRUE(kept->front()->isEndComplete);

  // Crosses the wall at the left, 5.95 at t = 5.
  const auto crossing = f.channel.MakeSlice([](double t) { return 5.95 + 0.05 * (t - 5); }, {{0, 10}});
  const auto cut = GetTs(*f.area->sliceFunction(crossing, 0.2));
  ASSERT_EQ(cut.size(), 1u);
  EXPECT_NEAR(cut[0].front(), 5, 0.01);
  EXPECT_EQ(cut[0].back(), 10);
}

TEST(krHubShiftPatternCreator, TheToolRisesTowardsTheWalls) {
  for (const double offset : {2.0, -1.0}) {
    Fixture f;
    f.MakeCreator(offset > 0 ? L"FlareDistance=3\nFlareOffset=2" : L"FlareDistance=3\nFlareOffset=-1")
        .Prepare(f.layer);
    const auto getOffset = [&](double distance) {
      return f.area->positionFunction(*f.channel.MakePosition(5.95 + distance / 11, 5));
    };
    // The offset is full at the wall and fades to nothing at the flare distance of 3.
    EXPECT_NEAR(getOffset(0), offset, 0.01);
    EXPECT_EQ(getOffset(3.2), 0);
    EXPECT_NEAR(getOffset(2.9), 0, 0.01);
    EXPECT_GT(std::abs(getOffset(1)), std::abs(getOffset(2)));
  }
  Fixture f;
  f.MakeCreator(L"FlareDistance=3").Prepare(f.layer);
  EXPECT_FALSE(f.area->positionFunction);
}

TEST(krHubShiftPatternCreator, WallsBecomeCopiesOfTheGuide) {
  Fixture f;
  const auto creator = f.MakeCreator(L"GuideCurveParam=0.25");
  creator.Prepare(f.layer);
  creator.RotatePatterns(f.layer);
  for (const auto& [v, slice] : *f.area) {
    for (const auto& position : *slice->front()) {
      EXPECT_NEAR(position->GetAngleAroundPart(), 5.9 + v + 0.01 * position->GetT(), 1e-9);
      // atan2 gives angles within half a turn, so 7.0 must first become 0.717.
      EXPECT_NEAR(std::atan2(position->GetSphereCenter().y, position->GetSphereCenter().x),
                  std::remainder(position->GetAngleAroundPart(), 2 * M_PI), 1e-9);
    }
  }
}

}  // namespace
