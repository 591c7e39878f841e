/*
 * Tests the order of roughing areas on two levels. The first test feeds random partial orders to
 * the sorter, which is told for each pair whether the order is known. The second sorts real
 * channels round the part, some of which share no place along it, and sorts the same list three
 * times, so each call starts from the last result.
 */
#include "toolpathstrategies/multiblade/roughing/sortroughingareas.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/roughing/krpartiallyunknownsorter.h"

namespace {

using namespace RotConfSpace;
using test::Channel;

TEST(krPartiallyUnknownSorter, NeverContradictsWhatIsKnown) {
  // Only items whose intervals overlap can be compared: in chains, in groups, or all of them.
  std::mt19937 random(8);
  std::uniform_real_distribution<double> unit(0, 1);
  for (int i = 0; i < 3000; ++i) {
    const size_t count = 1 + i % 9;
    std::vector<double> starts(count), places(count);
    for (double& start : starts) start = unit(random) * 4;
    // One hidden total order answers all comparisons, so what is known never runs in a circle and
    // a valid result exists.
    for (double& place : places) place = unit(random);
    const auto compare = [&](size_t a, size_t b) {
      if (std::abs(starts[a] - starts[b]) > 1) return krKnownOrder::Unknown;
      return places[a] < places[b] ? krKnownOrder::Before : krKnownOrder::After;
    };
    const auto order = krPartiallyUnknownSorter::Sort(count, compare);
    std::vector<size_t> sorted = order, all(count);
    std::sort(sorted.begin(), sorted.end());
    std::iota(all.begin(), all.end(), 0);
    ASSERT_EQ(sorted, all);
    for (size_t a = 0; a < count; ++a) {
      // Tests all pairs, not just neighbours: two items in the wrong order may have one between
      // them that is unknown to both.
      for (size_t b = a + 1; b < count; ++b) ASSERT_NE(compare(order[a], order[b]), krKnownOrder::After);
    }
  }
}

TEST(SortRoughingAreas, GoesRoundThePartFromTheStartAngle) {
  const Channel channel;
  // Two long channels, and between them short ones at either end.
  struct Case {
    double angle;
    std::vector<double> ts;
  };
  // The channel at 1 runs from 9 to 0, and the one at 2 is stored in second: neither may change
  // the order.
  const Case cases[] = {{5, {0, 9}}, {1, {9, 0}}, {2, {0, 3}}, {4, {6, 9}}, {3, {6, 9}}};
  krRoughingAreas areas;
  for (const Case& c : cases) {
    areas.push_back(std::make_shared<krRoughingArea>());
    auto& direction = c.angle == 2 ? areas.back()->second : areas.back()->first;
    direction = std::make_shared<krDirRoughingArea>();
    (*direction)[0] = channel.MakeSlice([&](double) { return c.angle; }, {c.ts});
  }
  // This area has no direction. Only five angles are expected below, so sorting has to drop it,
  // even without a start.
  areas.push_back(std::make_shared<krRoughingArea>());
  const auto getAngles = [&] {
    std::vector<double> angles;
    for (const auto& area : areas) {
      const krDirRoughingArea& direction = area->GetDirection();
      angles.push_back(direction.begin()->second->front()->front()->GetAngleAroundPart());
    }
    return angles;
  };
  SortRoughingAreas(areas, {});
  EXPECT_EQ(getAngles(), (std::vector<double>{5, 1, 2, 4, 3}));
  SortRoughingAreas(areas, {{0, 0}, {9, 0}});
  EXPECT_EQ(getAngles(), (std::vector<double>{1, 2, 3, 4, 5}));
  // From 4.5 on, 5 is 0.5 ahead, while 1 comes after a full turn, at 1 + 6.28 - 4.5 = 2.78. So 5
  // leads and 4 is last.
  SortRoughingAreas(areas, {{0, 4.5}, {9, 4.5}});
  EXPECT_EQ(getAngles(), (std::vector<double>{5, 1, 2, 3, 4}));
}

}  // namespace
