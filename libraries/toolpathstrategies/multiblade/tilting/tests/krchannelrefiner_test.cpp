/*
 * Runs the tilter on channels with something in the way and checks what becomes of their slices.
 * An area maps places across the channel, with the walls at 0 and 1, to slices that run along it.
 * The tilter changes the area in place: it tilts the walls and may add slices between them. The
 * tests then look into the area itself, or have krRoughAreaSliceCreator make the slice at some
 * place from it. The last one goes on through krChannelCutMaker and krChannelCutConverter, and
 * checks the points that come out.
 */
#include "toolpathstrategies/multiblade/tilting/krchannelrefiner.h"

#include <gtest/gtest.h>

#include "misc/krupdatehandlermanager.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/layers/krchannelcutmaker.h"
#include "toolpathstrategies/multiblade/output/krchannelcutconverter.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

TEST(ChannelRefiner, ChannelsGetSlicesOnlyWhereTheToolCantLeanEvenly) {
  for (const bool hasPost : {false, true}) {
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    // A post that hangs over the middle of the channel.
    AddPost(setup, hasPost ? 0.5 : 3, 5);

    const std::vector<double> ts = GetHeights(30, 70);
    krDirRoughingArea area = MakeWalls(channel, ts);
    krNewTilterInterface(setup.params, channel.creator).Do(area);
    // The walls alone make a size of 2. A post half way between them has to bring in a slice at
    // 0.5, a key that a double holds exactly. The post at 3 stands beyond the wall at 1 and must
    // bring in none.
    EXPECT_EQ(area.size() > 2, hasPost);
    EXPECT_EQ(area.contains(0.5), hasPost);
    const cc::krCollOpMeshSet& checker = *setup.checker;
    for (const auto& [place, slice] : area) {
      for (const auto& cut : *slice) {
        for (const auto& position : *cut) {
          EXPECT_FALSE(checker.CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
        }
      }
    }
  }
}

// Something lies where the ball would pass on its way along one wall.
TEST(ChannelRefiner, ChannelsStayWholeBesideATornWall) {
  const Channel channel;
  MillSetup setup;
  AddObstacle(setup, channel.MakePosition(1, 50)->GetSphereCenter());

  const std::vector<double> ts = GetHeights(30, 70);
  krDirRoughingArea area = MakeWalls(channel, ts);
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  EXPECT_TRUE(area[1]->IsIncomplete());
  const krRoughAreaSliceCreator creator(channel.creator);
  // A single cut with all of its ts shows that the tear doesn't reach as far as 0.7. At 0.99,
  // right beside the torn wall, the slice has to come in pieces.
  EXPECT_EQ(GetTs(*creator.CreateOneSidedSlice(area, 0.7)), std::vector<std::vector<double>>{ts});
  EXPECT_GT(GetTs(*creator.CreateOneSidedSlice(area, 0.99)).size(), 1);
}

// However wide a channel is, a wall that can't be reached takes no more with it than lies next to it.
TEST(ChannelRefiner, WideChannelsLoseNoMoreThanOneCutBesideATornWall) {
  constexpr double kWidth = 5, kCutStep = 0.04;  // the ball needs 0.02
  const Channel channel;
  MillSetup setup;
  AddObstacle(setup, channel.MakePosition(kWidth, 50)->GetSphereCenter());

  const std::vector<double> ts = GetHeights(30, 70);
  krDirRoughingArea area = MakeWalls(channel, ts, kWidth);
  krNewTilterInterface(setup.params, channel.creator).Do(area, kCutStep);
  EXPECT_TRUE(area[1]->IsIncomplete());
  const krRoughAreaSliceCreator creator(channel.creator);
  // The step is a share of the channel's width, so this is the slice at 0.96, one step away from
  // the torn wall. It has to be whole.
  EXPECT_EQ(GetTs(*creator.CreateOneSidedSlice(area, 1 - kCutStep)), std::vector<std::vector<double>>{ts});
}

// The walls turn apart. The ball is stopped half way between them, so that the slice there stays.
TEST(ChannelRefiner, SlicesBetweenWallsAreTiltedAlongTheirOwnWay) {
  const Channel channel;
  MillSetup setup;
  AddObstacle(setup, channel.MakePosition(0.5, 50)->GetSphereCenter());
  const std::vector<double> ts = GetHeights(45, 55);
  krDirRoughingArea area;
  for (const double at : {0.0, 1.0}) {
    // At t = 45 the walls lie at 0.25 and 0.75, at 50 at 0 and 1, and at 55 at -0.25 and 1.25.
    // Half way between them the place stays 0.5, so the way there runs straight along z while both
    // walls slant. That is what the check of the cut directions below relies on.
    area[at] = channel.MakeSlice([&](double t) { return at + (at - 0.5) * (t - 50) / 10; }, {ts});
    krSetCutDir(1)(*area[at], *area[at]->front());
  }
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  ASSERT_TRUE(area.contains(0.5));
  // Without a cut the loops below would check nothing and pass.
  ASSERT_FALSE(area[0.5]->empty());
  for (const auto& cut : *area[0.5]) {
    for (const auto& position : *cut) EXPECT_GT(position->GetCutDir().z, 0.999);
  }
}

// Along one wall the tool passes below a lid with sides, and has to lean out at an end. The slices beside it
// are free of that.
TEST(ChannelRefiner, ToolsStandUprightBesideAWallAlongWhichTheyLeanFar) {
  constexpr double kWidth = 2, kHalfLid = 0.25;
  const Channel channel;
  MillSetup setup;
  // The cut runs along z, so a lead of 90 degrees would lay the tool along the cut. Narrower
  // limits than the 60 degrees expected below would leave it no way out from under the lid.
  setup.SetLeadLimits(-90, 90);
  setup.params.maxSideTiltAngle = 0;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Adds a flat plate from z = 25 to 65, between two lines along z that are given by angle and
  // radius. With equal angles it stands radially, with equal radii it closes the gap between two
  // such sides.
  const auto addPlate = [&](double angle, double low, double otherAngle, double high) {
    const Point from = Point(std::cos(angle), std::sin(angle), 0) * low;
    const Point to = Point(std::cos(otherAngle), std::sin(otherAngle), 0) * high;
    const Point start(0, 0, 25), end(0, 0, 65);
    triangles.AddTriangle(from + start, to + start, to + end);
    triangles.AddTriangle(from + start, to + end, from + end);
  };
  constexpr double kLow = 10, kHigh = 17;
  // Two sides and a top make a tunnel round the wall at angle 2, from 1.75 to 2.25. It is open
  // towards the axis and at its ends, which lie 10 beyond the range of ts from 35 to 55.
  addPlate(kWidth - kHalfLid, kLow, kWidth - kHalfLid, kHigh);
  addPlate(kWidth + kHalfLid, kLow, kWidth + kHalfLid, kHigh);
  addPlate(kWidth - kHalfLid, kHigh, kWidth + kHalfLid, kHigh);
  setup.AddTriangles(triangles);

  const std::vector<double> ts = GetHeights(35, 55);
  krDirRoughingArea area = MakeWalls(channel, ts, kWidth);
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  // Leads to either side count alike, in degrees from the plane across the z axis.
  const auto getFarthestLead = [&](double place) {
    double farthest = 0;
    const auto slice = krRoughAreaSliceCreator(channel.creator).CreateOneSidedSlice(area, place);
    for (const auto& cut : *slice) {
      for (const auto& position : *cut)
        farthest = std::max(farthest, std::abs(std::asin(position->GetToolDir().z)) / kDegToRad);
    }
    return farthest;
  };
  EXPECT_FALSE(area[1]->IsIncomplete());
  EXPECT_GT(getFarthestLead(1), 60);
  // This slice lies at angle 1.5, outside the tunnel that begins at 1.75, so the far lean along
  // the wall must not spread to it.
  EXPECT_LT(getFarthestLead(0.75), 10);
}

// Hanging above a cut, a post is in the way of none of the slices that were tilted. Standing beside a wall,
// it tears the cut along that wall, and no other.
TEST(ChannelRefiner, CutsOfAChannelAreFreeBetweenItsSlices) {
  const struct {
    double angle, lowest;
    uint32_t cutCount, tornCuts;
    bool isWayBack;
  } cases[] = {{0.25, 16, 5, 0, false},
               {-0.05, Channel::kHubRadius + 0.5, 17, 1, false},
               {-0.05, Channel::kHubRadius + 0.5, 18, 1, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.angle);
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    AddPost(setup, c.angle, 1, c.lowest);

    const std::vector<double> ts = GetHeights(30, 70);
    krImpellerLayer layer;
    layer.positionCreator = channel.creator;
    layer.tilter = misc::MakeAutoPointer<krNewTilterInterface>(setup.params, channel.creator);
    layer.SetPointCreator(misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator));
    const auto area = std::make_shared<krRoughingArea>();
    layer.GetRoughAreas().push_back(area);
    area->cutCount = c.cutCount;
    area->first = std::make_shared<krDirRoughingArea>(MakeWalls(channel, ts));
    layer.tilter->Do(layer);
    // The post that hangs at 0.25 brings in no slice, so there the cuts between the walls have to
    // get clear of it later, when they are made.
    EXPECT_EQ(area->first->size() > 2, c.tornCuts > 0);
    if (c.isWayBack) {
      // The way back is made from the way there, so it has to be taken before that is dropped.
      // Then the area holds one direction, which the cut direction of the job below has to match.
      area->second = area->first->Reverse();
      area->first = nullptr;
    }

    kr5axParams job(WheelLoops::kMetric);
    job.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams().SetCutDirection(
        c.isWayBack ? krImpellerCutParams::CutDirection::CdZigStartFromLeadEdge
                    : krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
    const krVariableOffsetter noOffsets;
    krTPContactInfoStash contacts;
    job.SetMaxAngleChange(0);
    pass cuts;
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    // The converter is handed the layer, so the cuts have to be stored there before AddCuts runs.
    layer.channelCuts = krChannelCutMaker(job, layer, Channel::kBallRadius).Get();
    EXPECT_EQ(std::ranges::any_of(layer.channelCuts, &krChannelCut::isTorn), c.tornCuts > 0);
    krChannelCutConverter(job, noOffsets, contacts).AddCuts(layer, 0, progress, cuts);
    // What lies behind the post is a cut of its own.
    EXPECT_EQ(cuts.GetSliceList().size(), c.cutCount + c.tornCuts);
    uint32_t tornCuts = 0;
    for (slice& cut : cuts.GetSliceList()) {
      ASSERT_EQ(cut.GetContList().size(), 1);
      const auto& points = cut.GetContList().front()->points;
      // Torn is what ends more than 1 short of the far end, which is the first t on the way back.
      // The piece behind the post does reach that end and isn't counted: 17 cuts with one tear
      // give 18 slices, but one torn cut.
      tornCuts += std::abs(points.back().position.z - (c.isWayBack ? ts.front() : ts.back())) > 1;
      for (const CIntersectionPoint& point : points) {
        const Point axis(point.toolAxis);
        EXPECT_FALSE(setup.checker->CheckPosition({point.position, axis, cadcam::GetPerpendicular(axis)}));
      }
    }
    EXPECT_EQ(tornCuts, c.tornCuts);
  }
}

}  // namespace
