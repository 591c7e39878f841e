/*
 * Checks that smoothing takes the sharpness out of corners in both walls of a channel without
 * leaving it. The walls are cloned first, as the smoother changes them in place, and then compared
 * position by position, for cuts running in either direction.
 */
#include "toolpathstrategies/multiblade/roughing/krroughcutsmoother.h"

#include <gtest/gtest.h>

#include <cmath>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using test::Channel;

// The largest change of direction between neighbours, in radians around the part for each t.
double GetLargestBend(const krSlice& slice) {
  double largest = 0;
  const krCut& cut = *slice.front();
  // Needs at least two positions, and neighbours with different t, as the slopes are divided by
  // that difference.
  for (auto p = std::next(cut.begin(), 2); p != cut.end(); ++p) {
    const krToolPosition &a = **std::prev(p, 2), &b = **std::prev(p), &c = **p;
    const double before = (b.GetAngleAroundPart() - a.GetAngleAroundPart()) / (b.GetT() - a.GetT());
    const double behind = (c.GetAngleAroundPart() - b.GetAngleAroundPart()) / (c.GetT() - b.GetT());
    largest = std::max(largest, std::abs(behind - before));
  }
  return largest;
}

TEST(krRoughCutSmoother, RoundsWallsIntoTheChannel) {
  const Channel channel;
  // Both walls have a corner at 50 that juts into the channel, and one at 30 that juts out of it.
  const auto corners = [](double t) { return 0.006 * std::abs(t - 50) - 0.006 * std::abs(t - 30); };
  // The left wall goes from 5.88 to 6.12 and the right one from 7.12 to 6.88, both between t = 30
  // and 50. The slope changes by 0.012 at each corner.
  for (const bool isReversed : {false, true}) {
    std::vector<double> ts;
    for (int i = 0; i <= 160; ++i) ts.push_back(10 + 0.5 * (isReversed ? 160 - i : i));
    krDirRoughingArea area;
    area[0] = channel.MakeSlice([&](double t) { return 6 - corners(t); }, {ts});
    area[1] = channel.MakeSlice([&](double t) { return 7 + corners(t); }, {ts});
    for (const auto& [place, slice] : area) {
      for (const auto& position : *slice->front()) position->SetOnSurface(true);
    }
    const auto original = area.Clone();
    krRoughCutSmoother(channel.creator, 100, 5).Do(area);
    for (const double place : {0.0, 1.0}) {
      EXPECT_LT(GetLargestBend(*area[place]), 0.4 * GetLargestBend(*(*original)[place]));
      // Walks along with the smoothed cut, so the smoother must keep the number of positions.
      auto before = (*original)[place]->front()->begin();
      double moved = 0;
      for (const auto& position : *area[place]->front()) {
        const double angle = position->GetAngleAroundPart() - (*before++)->GetAngleAroundPart();
        // The left wall may only move to larger angles and the right one to smaller, or the tool
        // would cut into the wall.
        EXPECT_GE(angle * (place == 0 ? 1 : -1), -1e-9);
        moved = std::max(moved, std::abs(angle));
        EXPECT_NEAR(std::hypot(position->GetSphereCenter().x, position->GetSphereCenter().y), 11, 1e-9);
      }
      EXPECT_GT(moved, 0.001);
      // The channel is 0.76 wide at its narrowest, so walls that move less than 0.2 each can't
      // meet.
      EXPECT_LT(moved, 0.2);
    }
  }
}

}  // namespace
