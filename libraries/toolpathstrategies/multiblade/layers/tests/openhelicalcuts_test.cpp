/*
 * Checks how DoOpenHelicalCuts opens a closed round into a piece of a helix. The fixture puts one
 * closed cut of ten different positions into a blade whose start, middle and end references are
 * the centres at t 7, 8 and 4. A test sets up info where it needs to, runs the function, which
 * changes the layer in place, and reads the remaining t values in order.
 */
#include "toolpathstrategies/multiblade/layers/openhelicalcuts.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;

// A blade with one round of ten positions; the t tells them apart.
struct HelicalCuts : testing::Test {
  HelicalCuts() {
    auto cut = std::make_shared<krCut>();
    // The last 0 repeats the first position, as a closed cut has to end where it begins.
    for (const int t : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 0}) {
      cut->push_back(channel.MakePosition(0.1 * std::abs(5 - t), t));
      cut->back()->SetBladePosition(0.4 * t);
    }
    cut->SetClosed(true);
    auto slice = std::make_shared<krSlice>();
    slice->push_back(cut);
    auto blade = std::make_shared<krBlade>();
    blade->push_back(slice);
    blade->startReference = GetCenter(*cut, 7);
    blade->middleReference = GetCenter(*cut, 8);
    blade->endReference = GetCenter(*cut, 4);
    layer.GetBlades().push_back(blade);
  }
  static krToolPosition::Point GetCenter(const krCut& cut, int number) {
    return (*std::next(cut.begin(), number))->GetSphereCenter();
  }
  std::vector<double> GetTsOfCut() { return test::GetTs(*layer.GetBlades().front()->front()).front(); }

  const test::Channel channel;
  krImpellerLayer layer;
  krImpellerLayerInfo info;
};

TEST_F(HelicalCuts, RunFromTheStartToTheEnd) {
  DoOpenHelicalCuts(info, layer);
  EXPECT_EQ(GetTsOfCut(), (std::vector<double>{7, 8, 9, 0, 1, 2, 3, 4}));
  // The rest of the round leads back.
  ASSERT_TRUE(layer.helixRail);
  EXPECT_EQ(layer.helixRail->GetPoints().size(), 3);
  // Rail ends are blade positions: t = 4 gives 0.4 * 4 = 1.6 and t = 6 gives 2.4.
  EXPECT_DOUBLE_EQ(layer.helixRailStart, 1.6);
  EXPECT_DOUBLE_EQ(layer.helixRailEnd, 2.4);
}

TEST_F(HelicalCuts, OutermostLayersKeepTheirWholeRound) {
  info.isHelixEnd = true;
  DoOpenHelicalCuts(info, layer);
  // Eleven values again: the reference 7 now stands at both ends, while the 0 of the old seam
  // occurs once.
  EXPECT_EQ(GetTsOfCut(), (std::vector<double>{7, 8, 9, 0, 1, 2, 3, 4, 5, 6, 7}));
}

TEST_F(HelicalCuts, TheFirstLayerBeginsWhereItEnds) {
  info.isHelixStart = true;
  DoOpenHelicalCuts(info, layer);
  EXPECT_EQ(GetTsOfCut(), (std::vector<double>{4, 5, 6, 7, 8, 9, 0, 1, 2, 3, 4}));
}

TEST_F(HelicalCuts, TheCornerLayerTurnsInTheMiddle) {
  info.isHelixCorner = true;
  DoOpenHelicalCuts(info, layer);
  EXPECT_EQ(GetTsOfCut().front(), 8);
  EXPECT_TRUE(layer.hasHelixSeam);
}

TEST_F(HelicalCuts, TransitionsUseTheirOwnReferences) {
  const auto& cut = *layer.GetBlades().front()->front()->front();
  // These two centres take the place of the blade's references at 7 and 4.
  info.transition = {{GetCenter(cut, 2), {}}, {GetCenter(cut, 3), {}}};
  DoOpenHelicalCuts(info, layer);
  EXPECT_EQ(GetTsOfCut(), (std::vector<double>{2, 3}));
  EXPECT_FALSE(layer.helixRail);
}

}  // namespace
