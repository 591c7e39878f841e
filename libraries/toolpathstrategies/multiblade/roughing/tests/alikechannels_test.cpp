/*
 * Builds pairs of channels and checks whether they get the same kind and, if so, whether their
 * turns differ by the angle between them. The first of a pair runs from t 20 to 80; the second is
 * turned by 2.5 radians and, but for the plain case, changed in one respect.
 */
#include "toolpathstrategies/multiblade/roughing/alikechannels.h"

#include <gtest/gtest.h>

#include <cmath>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace RotConfSpace {
namespace {

TEST(FindAlikeChannels, ComparesWallsWhereverTheyLie) {
  constexpr double kWallTolerance = 0.005, kOpenTolerance = 0.1, kTurn = 2.5;
  const test::Channel channel;
  const auto add = [&](const test::Channel::Way& left, double from, double to, double step,
                       krRoughingAreas& areas) {
    std::vector<double> ts;
    // The far end is added on its own, since steps of 0.7 from 20.03 don't hit 79.95.
    for (double t = from; t < to; t += step) ts.push_back(t);
    ts.push_back(to);
    const auto area = std::make_shared<krRoughingArea>();
    area->first = std::make_shared<krDirRoughingArea>();
    (*area->first)[0] = channel.MakeSlice(left, {ts});
    (*area->first)[1] = channel.MakeSlice([&](double t) { return left(t) + 0.4; }, {ts});
    for (const auto& [place, slice] : *area->first) {
      for (const auto& position : *slice->front()) position->SetOnSurface(true);
    }
    areas.push_back(area);
  };
  const auto wall = [](double t) { return 1 + 0.3 * std::sin(t / 20); };
  // Ends that are 0.03 and 0.05 off stay within the open tolerance of 0.1, one that is 1 off
  // doesn't. No single turn undoes the last two: a bump of 0.001 radians between 40 and 45, and a
  // twist that adds 0.006 radians from 20 to 80.
  const struct {
    const char* name;
    test::Channel::Way wall;
    double from, to, step;
    bool isAlike;
  } cases[] = {
      {"turned", [&](double t) { return wall(t) + kTurn; }, 20, 80, 1, true},
      {"more than a round away", [&](double t) { return wall(t) + kTurn - 4 * M_PI; }, 20, 80, 1, true},
      {"other places", [&](double t) { return wall(t) + kTurn; }, 20.03, 79.95, 0.7, true},
      {"shorter", [&](double t) { return wall(t) + kTurn; }, 20, 79, 1, false},
      {"bulging", [&](double t) { return wall(t) + kTurn + (t > 40 && t < 45 ? 0.001 : 0); }, 20, 80, 1,
       false},
      {"twisted more", [&](double t) { return wall(t) + kTurn + t * 1e-4; }, 20, 80, 1, false},
  };
  for (const auto& [name, other, from, to, step, isAlike] : cases) {
    krRoughingAreas areas;
    add(wall, 20, 80, 1, areas);
    add(other, from, to, step, areas);
    FindAlikeChannels(areas, kWallTolerance, kOpenTolerance);
    EXPECT_EQ(areas.front()->kind == areas.back()->kind, isAlike) << name;
    if (!isAlike) continue;
    // Whole rounds don't count, so 2.5 - 4 * pi passes as 2.5.
    EXPECT_NEAR(std::remainder(areas.back()->turn - areas.front()->turn - kTurn, 2 * M_PI), 0, 1e-4) << name;
  }
}

}  // namespace
}  // namespace RotConfSpace
