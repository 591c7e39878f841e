/*
 * Sends small hand-made layers through the conversion to a toolpath, and checks which cuts come
 * out, in which order, and what the user is warned of. Most layers lie in a test channel, whose
 * slices are keyed by their place from one wall, 0, to the other, 1. Breaks are made by hand: a
 * slice gets several short cuts, the ends at the break are marked as not complete, and so is the
 * slice. Cut parameters have to be set before the layers are converted. The last test asks
 * krLeftovers directly, without any layers.
 */
#include "toolpathstrategies/multiblade/layers/completelayers.h"

#include <gtest/gtest.h>

#include "mathdef/tests/takeplace.h"
#include "params/krimpellercutparams.h"
#include "platform/os/tests/warnings.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/output/tests/rawcuts.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;
using test::MakeCut;
using test::MakePosition;

// Adds nothing to the fixture, but gives the tests their own suite name. Convert returns one list
// for each pass, with the number of points of each of its cuts.
struct CompletedLayers : test::RawCuts {};

TEST_F(CompletedLayers, WarnsOfEmptyToolPaths) {
  os::test::Warnings warnings;
  const auto layer = MakeLayer({{MakeCut({MakePosition({0, 0, 0}), MakePosition({5, 0, 0})})}});
  // The empty layer comes second here, so it adds neither a pass nor a warning. Only a toolpath
  // without any cuts is told below.
  EXPECT_EQ(Convert({layer, MakeLayer({})}), Sizes({{2}}));
  EXPECT_TRUE(warnings.texts.empty());
  EXPECT_EQ(Convert({MakeLayer({})}), Sizes());
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  EXPECT_EQ(Convert({MakeLayer({})}), Sizes());
  // The texts gather over all conversions above. The first one comes from the empty job before the
  // mode was changed, the second from the one that roughs all layers, and the reasons differ.
  ASSERT_EQ(warnings.texts.size(), 2);
  EXPECT_NE(warnings.texts[0].find(L"first layer meets no blade"), std::wstring::npos);
  EXPECT_NE(warnings.texts[1].find(L"nothing is left to cut, or the tool has no room"), std::wstring::npos);
}

// A clamp beside the end of a wall takes all cuts near that wall, and those that are left are whole. Cuts
// from the other end would go as far as the clamp, if that has none, too.
TEST_F(CompletedLayers, WarnsOfChannelsThatLoseWholeCuts) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  // The first case is the control without a clamp. The other two differ only in whether the far
  // end of the blocked wall's cut is open, which decides about the hint at zigzag.
  for (const auto& [isBlocked, isOtherEndOpen] : {std::pair(false, true), {true, true}, {true, false}}) {
    const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
    layer->SetPointCreator(misc::MakeAutoPointer<krStaticPosCreator>());
    layer->positionCreator = channel.creator;
    const auto area = std::make_shared<krRoughingArea>();
    area->first = std::make_shared<krDirRoughingArea>();
    for (const double wall : {0.0, 0.5, 1.0})
      (*area->first)[wall] = channel.MakeSlice([&](double) { return wall; }, {{0, 5, 10}});
    // Five cuts are asked of three slices, so some of them have to be made between the slices.
    area->cutCount = 5;
    layer->GetRoughAreas().push_back(area);
    // The plan gets its copy before the wall's ends are marked below: it stands for what should be
    // cut, the layer's own area for what can be.
    layer->plan.channels.push_back({area->Clone(), channel.creator});
    area->first->at(1)->front()->isStartComplete = !isBlocked;
    area->first->at(1)->front()->isEndComplete = isOtherEndOpen;
    os::test::Warnings warnings;
    // Each cut has the three points 0, 5 and 10. Without a clamp all five come out; with it two
    // are lost, and the three that stay are not shortened.
    EXPECT_EQ(Convert({layer}), Sizes({std::vector<size_t>(isBlocked ? 3 : 5, 3)}));
    // The flag counts as 0 or 1: one warning for the blocked channel, however many cuts it loses,
    // and none for the free one.
    EXPECT_EQ(warnings.texts.size(), isBlocked);
    for (std::wstring& warning : warnings.texts) {
      const auto place = measures::test::TakePlace(warning);
      ASSERT_TRUE(place);
      // Walls are given as angles round the axis, in radians. Above 0.5 the place lies in the half
      // beside the wall at 1, the one that is blocked.
      EXPECT_GT(std::atan2(place->y, place->x), 0.5);
      EXPECT_TRUE(warning.starts_with(L"Some places of the channels stay uncut")) << isBlocked;
      EXPECT_EQ(warning.ends_with(L" Zigzag may reach more."), isOtherEndOpen);
    }
  }
}

// It meets a blade, and cuts beside it are still to be added.
misc::krAutoPointer<krImpellerLayer> MakeLayerWithChannel(const test::Channel& channel) {
  const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  layer->SetPointCreator(misc::MakeAutoPointer<krStaticPosCreator>());
  layer->positionCreator = channel.creator;
  krBlades met;
  met.push_back(std::make_shared<krBlade>());
  // This cut belongs to the blade and not to the channel. Without it the layer would count as one
  // that meets no blade, and the tests would get that warning instead of their own.
  met.back()->push_back(channel.MakeSlice([](double) { return 0; }, {{0, 10}}));
  layer->SetData(met);
  const auto area = std::make_shared<krRoughingArea>();
  area->first = std::make_shared<krDirRoughingArea>();
  area->cutCount = 5;
  layer->GetRoughAreas().push_back(area);
  return layer;
}

// Something is in the way of all cuts half way: they come from both sides, up to here. Jobs that avoid such
// layers leave all of them.
TEST_F(CompletedLayers, WarnsOfTornChannelsOnlyWhereSomethingStays) {
  using Mode = krImpellerCutParams::RestMaterialHandlingMode;
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  const test::Channel channel;
  // The gap reaches as far to both sides of 5: a half gap of 2.5 leaves pieces from 0 to 2.5 and
  // from 7.5 to 10. With 0 the pieces touch, and the slice counts as complete.
  const auto makeLayer = [&](double halfGap) {
    const auto layer = MakeLayerWithChannel(channel);
    const auto& area = layer->GetRoughAreas().front();
    const auto untilted = std::make_shared<krDirRoughingArea>();
    for (const double wall : {0.0, 1.0}) {
      const auto way = [&](double) { return wall; };
      (*untilted)[wall] = channel.MakeSlice(way, {{0, 5 - halfGap, 5, 5 + halfGap, 10}});
      (*area->first)[wall] = channel.MakeSlice(way, {{0, 5 - halfGap}, {5 + halfGap, 10}});
      (*area->first)[wall]->SetIncomplete(halfGap > 0);
    }
    area->first->untilted = untilted;
    // Only the copy's first part is replaced. The layer keeps the torn cuts, while the plan has
    // the whole ones to compare them with.
    const auto planned = std::make_shared<krRoughingArea>(*area);
    planned->first = untilted;
    layer->plan.channels.push_back({planned, channel.creator});
    return layer;
  };
  // A gap of 0.2 in all is let through in both modes. One of 5 brings a warning in both, but only
  // the mode that avoids incomplete layers drops the layer, which leaves one pass of two.
  const struct {
    double halfGap;
    Mode mode;
    size_t passes, warnings;
  } cases[] = {{0.1, Mode::RmHmRoughAllLayers, 2, 0},
               {2.5, Mode::RmHmRoughAllLayers, 2, 1},
               {0, Mode::RmHmAvoidIncompleteLayers, 2, 0},
               {0.1, Mode::RmHmAvoidIncompleteLayers, 2, 0},
               {2.5, Mode::RmHmAvoidIncompleteLayers, 1, 1}};
  os::test::Warnings warnings;
  const auto add = [&](const krMultiLayerRotConfSpace::Layers& layers) {
    warnings.texts.clear();
    AddLayers(layers);
  };
  for (const auto& c : cases) {
    GetCutParams().SetRestMaterialHandlingMode(c.mode);
    // A whole layer goes first, so that the torn one is a lower layer and its loss doesn't empty
    // the toolpath.
    add({makeLayer(0), makeLayer(c.halfGap)});
    EXPECT_EQ(cuts.GetPassList().size(), c.passes) << c.halfGap;
    EXPECT_EQ(warnings.texts.size(), c.warnings) << c.halfGap;
    for (std::wstring& text : warnings.texts) {
      EXPECT_EQ(text.starts_with(L"The lower layers stay uncut"), c.passes < 2);
      const auto place = measures::test::TakePlace(text);
      ASSERT_TRUE(place);
      // The place must lie within the gap: from 2.5 to 7.5 for a half gap of 2.5.
      EXPECT_NEAR(place->z, 5, c.halfGap);
    }
  }
  // The mode is still that of the last case, which avoids incomplete layers. A first layer that
  // fails takes all below it along, even a whole one, so both jobs end without a pass.
  const std::pair<krMultiLayerRotConfSpace::Layers, const wchar_t*> others[] = {
      {{makeLayer(2.5)}, L"first layer is incomplete"},
      {{MakeLayer({}), makeLayer(0)}, L"first layer meets no blade"}};
  for (const auto& [layers, text] : others) {
    add(layers);
    EXPECT_TRUE(cuts.GetPassList().empty());
    ASSERT_EQ(warnings.texts.size(), 1);
    EXPECT_NE(warnings.texts[0].find(text), std::wstring::npos);
  }
}

// One wall's cut runs beside its place. Below the ball all is cut then, and a wide strip stays on the blade.
TEST_F(CompletedLayers, NamesAPlaceOnlyWhereSomethingStands) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  const test::Channel channel;
  for (const double strip : {0.0, 0.5}) {  // of the tool's radius
    const auto layer = MakeLayerWithChannel(channel);
    layer->layerHeight = kBallRadius;
    layer->plan.length = 1000;  // something was taken out
    const auto& area = layer->GetRoughAreas().front();
    const auto planned = area->Clone();
    // Turns a length into an angle: the strip's width divided by the radius on which the ball's
    // centres run. Half a ball radius at the wall thus becomes the angle by which its cut is
    // moved.
    const double aside = strip * kBallRadius / (test::Channel::kHubRadius + test::Channel::kBallRadius);
    // The factor moves only the cut at wall 1, since wall 0 stays at 0 whatever it is multiplied
    // by.
    for (const double wall : {0.0, 1.0}) {
      (*planned->first)[wall] = channel.MakeSlice([&](double) { return wall; }, {{0, 5, 10}});
      (*area->first)[wall] = channel.MakeSlice([&](double) { return wall * (1 - aside); }, {{0, 5, 10}});
    }
    layer->plan.channels.push_back({planned, channel.creator});
    os::test::Warnings warnings;
    AddLayers({layer});
    ASSERT_EQ(warnings.texts.size(), 1);
    const auto place = measures::test::TakePlace(warnings.texts[0]);
    EXPECT_TRUE(warnings.texts[0].ends_with(L"within the job's limits.")) << strip;
    // Both runs warn, but without a strip nothing stands that a place could name, so the text
    // comes without one.
    EXPECT_EQ(place.has_value(), strip > 0);
    if (!place) continue;
    double toPlanned = 1e308, toCuts = 1e308;
    // Steps of 0.01 along both ways are fine enough to take the smallest distance for the true
    // one.
    for (double z = 0; z <= 10; z += 0.01) {
      toPlanned = std::min(toPlanned, Distance(*place, channel.MakePosition(1, z)->GetSphereCenter()));
      toCuts = std::min(toCuts, Distance(*place, channel.MakePosition(1 - aside, z)->GetSphereCenter()));
    }
    // A ball on the planned way would have reached the place, and none on the real way does. So
    // material really stands there.
    EXPECT_LT(toPlanned, kBallRadius);
    EXPECT_GT(toCuts, kBallRadius);
  }
}

// Under a blade that leans over its wall the tool has no room from one place on. The next layer's cut takes
// one such strip, but not two, unless they are as narrow as one.
TEST_F(CompletedLayers, JobsGoOnBelowANarrowStripBesideAWall) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  const test::Channel channel;
  const auto makeLayer = [&](int tornCuts, double width) {
    const auto layer = MakeLayerWithChannel(channel);
    const auto& area = layer->GetRoughAreas().front();
    const auto untilted = std::make_shared<krDirRoughingArea>();
    // Steps of 0.125 are exact in binary, so the loop does reach the wall at 1.
    for (double place = 0; place <= 1; place += 0.125) {
      const auto way = [&](double) { return width * place; };
      (*untilted)[place] = channel.MakeSlice(way, {{0, 2, 4, 10}});
      const auto slice = (*area->first)[place] = (*untilted)[place]->Clone();
      // With no torn cuts the limit is -0.25 and all slices stay whole. With one it is 0, which
      // tears the wall alone; with two it is 0.25, which tears the slices at 0, 0.125 and 0.25.
      if (place > 0.25 * (tornCuts - 1)) continue;
      *slice = *channel.MakeSlice(way, {{0, 2}});
      slice->front()->isEndComplete = false;
      slice->SetIncomplete(true);
    }
    area->first->untilted = untilted;
    // The arc of one radian at the ball's centres, which is the channel's width in the cases where
    // width is 1.
    area->maxWidth = test::Channel::kHubRadius + test::Channel::kBallRadius;
    return layer;
  };
  // Two torn cuts reach 0.25 from the wall at full width, but only 0.15 at a width of 0.6, and
  // there the job goes on.
  const struct {
    int tornCuts;
    double width;  // as a part of the channel's largest one
    size_t passes;
  } cases[] = {{0, 1, 3}, {1, 1, 3}, {2, 1, 1}, {2, 0.6, 3}};
  for (const auto& c : cases) {
    // The torn layer lies between two whole ones. If it is refused, the third goes with it, so the
    // count is 1 and not 2.
    AddLayers({makeLayer(0, 1), makeLayer(c.tornCuts, c.width), makeLayer(0, 1)});
    EXPECT_EQ(cuts.GetPassList().size(), c.passes) << c.tornCuts << ' ' << c.width;
  }
}

// One wall's cut has no room half way. Behind that place the tool comes down last, but not in full stock.
TEST_F(CompletedLayers, CutsGoOnBehindABreakWhereOthersLieBeside) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  for (const bool isNarrow : {false, true}) {
    const auto layer = MakeLayerWithChannel(channel);
    krDirRoughingArea& part = *layer->GetRoughAreas().front()->first;
    for (const double place : {0.0, 0.125, 0.25, 0.5, 0.75, 1.0}) {
      const auto way = [&](double) { return (isNarrow ? 0.8 : 2) * place; };
      // The numbers of points tell the cuts apart: whole ones have 4, the piece before the break
      // 2, and the one behind it 3.
      part[place] = channel.MakeSlice(way, {{0, 2, 6, 10}});
      if (place > 0) continue;
      *part[place] = *channel.MakeSlice(way, {{0, 2}, {6, 8, 10}});
      part[place]->front()->isEndComplete = false;
      part[place]->SetIncomplete(true);
    }
    const std::vector<std::vector<size_t>> sizes = Convert({layer});
    ASSERT_EQ(sizes.size(), 1);
    // With five cuts the wall's neighbour is 0.2 away in the narrow channel and 0.5 in the wide
    // one. Only in the narrow one is the piece behind the break added, as a sixth cut.
    EXPECT_EQ(sizes[0].size(), isNarrow ? 6 : 5);
    EXPECT_EQ(std::ranges::count(sizes[0], 2), 1);  // up to the break
    EXPECT_EQ(sizes[0].back() == 3, isNarrow);
  }
}

// One wall's cut has no room at two places. From either end it is cut up to the first one, and what lies
// between them last.
TEST_F(CompletedLayers, CutsFromBothEndsLeaveNothingBetweenTwoBreaks) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigZagStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  const auto layer = MakeLayerWithChannel(channel);
  krRoughingArea& area = *layer->GetRoughAreas().front();
  for (const double place : {0.0, 0.125, 0.25, 0.5, 0.75, 1.0}) {
    const auto way = [&](double) { return 0.8 * place; };
    (*area.first)[place] = channel.MakeSlice(way, {{0, 2, 7, 10}});
    if (place > 0) continue;
    krSlice& torn = *(*area.first)[place];
    torn = *channel.MakeSlice(way, {{0, 2}, {3, 5, 7}, {8, 10}});
    // Walks over pairs of neighbours and marks both sides of each break. The outer ends of the
    // first and the last piece stay as they are.
    for (auto next = torn.begin(), cut = next++; next != torn.end(); cut = next++)
      (*cut)->isEndComplete = (*next)->isStartComplete = false;
    torn.SetIncomplete(true);
  }
  // Reversed only after the tearing, so that the cuts from the other end have the same breaks.
  area.second = area.first->Reverse();
  const std::vector<std::vector<size_t>> sizes = Convert({layer});
  ASSERT_EQ(sizes.size(), 1);
  // Each end gives one piece of two points. The piece with three, between the breaks, can be
  // reached from neither end and has to come last.
  EXPECT_EQ(std::ranges::count(sizes[0], 2), 2);  // up to the breaks
  EXPECT_EQ(std::ranges::count(sizes[0], 3), 1);
  EXPECT_EQ(sizes[0].back(), 3);
}

// In front of a splitter no blade parts two channels. The first one's cut goes on behind its break, beside
// what only the second one's cuts clear, and as high as these.
TEST_F(CompletedLayers, CutsGoOnBehindABreakAfterAllOthers) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetCutOrdering(krImpellerCutParams::CutOrdering::CoLeftToRight);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  offsetter.tables[0].Insert(0, 0);
  offsetter.tables[0].Insert(1, 1);
  const test::Channel channel;
  const auto layer = MakeLayerWithChannel(channel);
  layer->GetRoughAreas().push_back(layer->GetRoughAreas().front()->Clone());
  const auto fill = [&](krDirRoughingArea& part, double from, double to) {
    part.clear();
    for (const double place : {0.0, 0.5, 1.0})
      part[place] = channel.MakeSlice([&](double) { return std::lerp(from, to, place); }, {{0, 2, 6, 10}});
  };
  krDirRoughingArea& first = *layer->GetRoughAreas().front()->first;
  // The second channel ends at -0.05, right beside the torn cut at 0, while the first one's next
  // cut is 0.375 away. So it's the second channel that makes room for the piece behind the break.
  fill(first, 0, 1.5);
  fill(*layer->GetRoughAreas().back()->first, -1.5, -0.05);
  *first[0] = *channel.MakeSlice([](double) { return 0; }, {{0, 2}, {6, 8, 10}});
  first[0]->front()->isEndComplete = false;
  first[0]->SetIncomplete(true);
  const std::vector<std::vector<size_t>> sizes = Convert({layer});
  ASSERT_EQ(sizes.size(), 1);
  ASSERT_EQ(sizes[0].back(), 3);
  // The distance from the axis at the first point behind the break, where z is 6. The limit is a
  // little lower to allow for rounding.
  const auto getHeight = [](slice& cut) {
    const auto& points = cut.GetContList().front()->points;
    const auto place = std::ranges::find_if(points, [](const auto& p) { return p.position.z > 5.99; });
    return std::hypot(place->position.x, place->position.y);
  };
  auto& slices = cuts.GetPassList().front().GetSliceList();
  // The piece comes last, and the cut before it is one of the others. Equal radii show that the
  // piece wasn't left at a height of its own.
  EXPECT_NEAR(getHeight(slices.back()), getHeight(*std::prev(slices.end(), 2)), 1e-9);
}

// The left wall ends a hair before the right one, each with a turn round its blade's edge.
TEST_F(CompletedLayers, CutsPassTheEndsOfBothWallsWithoutAHook) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  layer->SetPointCreator(misc::MakeAutoPointer<krStaticPosCreator>());
  layer->positionCreator = channel.creator;
  const auto area = std::make_shared<krRoughingArea>();
  area->first = std::make_shared<krDirRoughingArea>();
  // The left wall turns aside at 5.01, the right one at 5.02. Cuts between them are made from
  // both, and could step back where only one has turned.
  const std::vector<std::vector<double>> ts{{0, 5, 5.01, 5.02, 10}};
  (*area->first)[0] = channel.MakeSlice([](double t) { return t > 5 ? 0.2 : 0; }, ts);
  (*area->first)[1] = channel.MakeSlice([](double t) { return t > 5.01 ? 0.8 : 1; }, ts);
  area->cutCount = 5;
  layer->GetRoughAreas().push_back(area);
  Convert({layer});
  ASSERT_EQ(cuts.GetPassList().front().GetSliceList().size(), 5);
  size_t number = 0;
  for (const slice& cut : cuts.GetPassList().front().GetSliceList()) {
    // The walls' own cuts are the first and the last of five. They have the turn by design, so
    // only the three between them are checked.
    const bool isWall = number == 0 || number == 4;
    ++number;
    const auto& points = cut.GetContList().front()->points;
    for (size_t i = 2; i < points.size() && !isWall; ++i) {
      const Point before = points[i - 1].position - points[i - 2].position;
      // Two steps in a row must not point against each other: a negative product means a turn of
      // more than 90 degrees, which is the hook.
      EXPECT_GE(before.Dot(points[i].position - points[i - 1].position), 0) << number << ' ' << i;
    }
  }
}

// All of the blank stands then, and the reason is the same for all of it.
TEST(krLeftovers, AnEmptyToolPathIsToldOnce) {
  krLeftovers leftovers;
  leftovers.lastLayer = krLeftovers::LastLayer::BeforeIncomplete;
  leftovers.isInChannels = leftovers.isAboveTips = true;
  leftovers.beyondLeadingEdge = 12;
  os::test::Warnings warnings;
  const kr5axParams params(measures::krUnitsFactory::Metric);
  leftovers.WarnUser(params);
  EXPECT_EQ(warnings.texts.size(), 2);
  warnings.texts.clear();
  // Nothing else changes between the two calls, so this flag alone makes one text of two.
  leftovers.isAll = true;
  leftovers.WarnUser(params);
  ASSERT_EQ(warnings.texts.size(), 1);
  EXPECT_TRUE(warnings.texts[0].starts_with(L"The toolpath is empty: the first layer is incomplete"));
}

}  // namespace
