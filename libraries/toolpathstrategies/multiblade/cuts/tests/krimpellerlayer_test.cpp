#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace RotConfSpace {
namespace {

// A channel is cut from both ends, up to something in between. What both directions go counts once, and so do
// slices that were put between the walls: what another channel has lost isn't there.
TEST(ImpellerLayer, ChannelsAreAsLongAsWhatBothDirectionsGoOfThem) {
  const test::Channel channel;
  const auto makeArea = [&](double from, double to) {
    const auto area = std::make_shared<krDirRoughingArea>();
    for (const double wall : {0.0, 1.0})
      (*area)[wall] = channel.MakeSlice([&](double) { return wall; }, {{from, to}});
    return area;
  };
  const struct {
    double end, otherEnd, length;
  } cases[] = {{10, 0, 10}, {4, 7, 7}, {6, 4, 10}};
  for (const auto& c : cases) {
    krImpellerLayer layer;
    const auto area = std::make_shared<krRoughingArea>();
    layer.GetRoughAreas().push_back(area);
    area->first = makeArea(0, 10);
    area->second = makeArea(10, 0);
    EXPECT_DOUBLE_EQ(layer.MeasureLength(), 2 * 10);  // as planned
    const auto untilted = std::exchange(area->first, makeArea(0, c.end));
    const auto untiltedBack = std::exchange(area->second, makeArea(10, c.otherEnd));
    area->first->untilted = untilted;
    area->second->untilted = untiltedBack;
    EXPECT_DOUBLE_EQ(layer.MeasureLength(), 2 * c.length) << c.end << ' ' << c.otherEnd;
    for (const double place : {0.25, 0.5, 0.75}) (*area->first)[place] = untilted->at(0)->Clone();
    EXPECT_DOUBLE_EQ(layer.MeasureLength(), 2 * 10);
  }
}

}  // namespace
}  // namespace RotConfSpace
