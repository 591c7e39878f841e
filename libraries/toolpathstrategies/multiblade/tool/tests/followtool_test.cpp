/*
 * Checks that FollowTool turns a cut into stops that the tip can go through, without too many
 * stops or questions. The tests build a cut from sphere centers and hand it over with a retractor
 * and a function that places the tip for a position, also for positions that FollowTool makes up
 * between those of the cut. The retractor lifts tools and tells whether the way between two stops
 * is free. Heights between stops are measured on the straight line that joins them. What the
 * callbacks count is guarded by an atomic or a mutex, as calls may come from several threads.
 */
#include "toolpathstrategies/multiblade/tool/followtool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// Nothing is in the way here: tools stay where they are placed and ways are free. So stops that
// are added come from the placing function alone. Tests with obstacles override parts of this but
// keep its accuracy.
struct Retractor : krStaticPosRetractor {
  void Retract(double, cc::krStaticPos&) override {}
  void LiftOff(cc::krStaticPos&) override {}
  bool IsWayFree(const cc::krDynamicPos&, bool) const override { return true; }
  Accuracy GetAccuracy() const override { return {4, 0.005}; }
};

// Between two positions the tip may go up and down again, also beside their middle.
TEST(FollowTool, TipsGoRoundCorners) {
  for (const double corner : {0.25, 0.5, 0.7}) {
    // A peak 0.5 high that falls by 2.5 per unit, so it ends 0.2 beside the corner. Both ends of
    // the cut are at height 0, and for corners at 0.25 and 0.7 the middle is as well: 0.5 - 2.5 *
    // 0.25 is below 0. Looking at the middle alone would miss those two.
    const auto getHeight = [corner](double x) { return std::max(0.0, 0.5 - 2.5 * std::abs(x - corner)); };
    krCut cut;
    for (const double x : {0.0, 1.0}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({x, 0, 3});
    }
    const auto placeTool = [&](const krToolPosition& position) {
      const double x = position.GetSphereCenter().x;
      return cc::krStaticPos(Point(x, 0, getHeight(x)), {0, 0, 1}, {1, 0, 0});
    };
    Retractor retractor;
    const auto stops = FollowTool(cut, &retractor, placeTool);
    double highest = 0;
    for (const krToolStop& stop : stops) highest = std::max(highest, stop.tool.point.z);
    EXPECT_NEAR(highest, 0.5, 0.02) << corner;
    EXPECT_LT(stops.size(), 30);
  }
}

// Positions as near as these tell the way between them, but for that over a ridge.
TEST(FollowTool, AsksLittleMoreBetweenNearPositions) {
  constexpr int kCount = 200;
  // The ridge is 0.4 wide to either side and its top lies between the positions at 30.0 and 30.3.
  // Away from it the height bends so little that a straight line over one step is off by less than
  // 0.0001.
  constexpr double kStep = 0.3, kRidge = 30.1;
  krCut cut;
  for (int i = 0; i < kCount; ++i) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({i * kStep, 0, 3});
  }
  const auto getHeight = [](double x) {
    return x * x / 400 + std::max(0.0, 0.2 - 0.5 * std::abs(x - kRidge));
  };
  std::atomic<int> asked = 0;
  Retractor retractor;
  const auto stops = FollowTool(cut, &retractor, [&](const krToolPosition& position) {
    ++asked;
    const double x = position.GetSphereCenter().x;
    return cc::krStaticPos(Point(x, 0, getHeight(x)), {0, 0, 1}, {1, 0, 0});
  });
  // Allows fewer than 40 questions beyond one for each position, so a look at the middle of every
  // step would already fail.
  EXPECT_LT(asked, 1.2 * kCount);
  const auto next =
      std::ranges::find_if(stops, [](const krToolStop& stop) { return stop.tool.point.x > kRidge; });
  ASSERT_TRUE(next != stops.begin() && next != stops.end());
  const Point &from = std::prev(next)->tool.point, &to = next->tool.point;
  // The height of the path right at the ridge, between the stops before and behind it. With stops
  // at 30.0 and 30.3 alone it would be about 2.398 instead of 2.465, which is far more than the
  // 0.01 allowed.
  const double share = (kRidge - from.x) / (to.x - from.x);
  EXPECT_NEAR(std::lerp(from.z, to.z, share), getHeight(kRidge), 0.01);
}

// Cuts bend from position to position. That alone is no reason to look between them.
TEST(FollowTool, AsksLittleMoreAlongCutsThatBend) {
  constexpr int kCount = 200;
  // Over one step the arc leaves its chord by about 0.7 * 0.7 / (8 * 40) = 0.0015, which is less
  // than the 0.005 of the retractor's accuracy.
  constexpr double kStep = 0.7, kRadius = 40;
  krCut cut;
  for (int i = 0; i < kCount; ++i) {
    const double angle = i * kStep / kRadius;
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({kRadius * std::cos(angle), kRadius * std::sin(angle), 3});
  }
  std::atomic<int> asked = 0;
  Retractor retractor;
  const auto stops = FollowTool(cut, &retractor, [&](const krToolPosition& position) {
    ++asked;
    return cc::krStaticPos(position.GetSphereCenter() - Point(0, 0, 3), {0, 0, 1}, {1, 0, 0});
  });
  EXPECT_LT(asked, 1.1 * kCount);
  EXPECT_EQ(stops.size(), kCount);
}

// Facets of a hollow wall lead the tip off it each in its own direction. Where two of them meet it jumps.
TEST(FollowTool, NeverGoesBackAlongAWall) {
  // At each multiple of 2.3 the tip falls back by 0.03. Positions of the cut are at least 0.3
  // apart and still advance, but places close to a jump don't: 2.29 stays 2.29, while 2.31 becomes
  // 2.28. Stops at both would send the tool back.
  constexpr double kFacet = 2.3, kJump = 0.03;
  for (const double step : {0.3, 0.7, 1.5}) {
    krCut cut;
    for (int i = 0; i < 40; ++i) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({i * step, 0, 3});
    }
    Retractor retractor;
    const auto stops = FollowTool(cut, &retractor, [](const krToolPosition& position) {
      const double x = position.GetSphereCenter().x, jumps = std::floor(x / kFacet);
      return cc::krStaticPos(Point(x - kJump * jumps, kJump * jumps, 0), {0, 0, 1}, {1, 0, 0});
    });
    for (size_t i = 1; i < stops.size(); ++i)
      EXPECT_GT(stops[i].tool.point.x, stops[i - 1].tool.point.x) << step;
  }
}

// Whatever a step does to a cut that was followed, the ways that it changes are looked at again.
TEST(FollowTool, LooksAgainAtWaysThatHaveChanged) {
  struct Watcher : Retractor {
    bool IsWayFree(const cc::krDynamicPos& way, bool) const override {
      const std::lock_guard lock(mutex);
      // Sums how far the ways that are asked about reach along x, so the total doesn't depend on
      // how they are divided.
      length += way.GetEnd().point.x - way.GetStart().point.x;
      return true;
    }
    mutable std::mutex mutex;
    mutable double length = 0;
  };
  using Place = krCut::iterator;
  // The change is made at the third of five positions, which stand at x = 1 to 5. Moving or
  // turning it touches the ways from 2 to 3 and from 3 to 4. Without it there is one way from 2 to
  // 4. A position put in at 2.5 replaces just the way from 2 to 3, so the length is 1.
  const struct {
    const char* name;
    void (*change)(krCut&, Place);
    double length;
  } cases[] = {
      {"nothing", [](krCut&, Place) {}, 0},
      {"moved", [](krCut&, Place at) { (*at)->SetSphereCenter({3, 0.1, 0}); }, 2},
      {"turned", [](krCut&, Place at) { (*at)->SetToolDir({0, 0.6, 0.8}); }, 2},
      {"taken out", [](krCut& cut, Place at) { cut.erase(at); }, 2},
      {"put between",
       [](krCut& cut, Place at) {
         cut.insert(
             at, krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(**std::prev(at), **at, 0.5));
       },
       1},
  };
  for (const auto& [name, change, length] : cases) {
    krCut cut;
    for (uint32_t stop = 1; stop <= 5; ++stop) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter(Point(stop, 0, 0));
      // Numbers that follow one another mark the cut as followed already. This has to come after
      // the center is set and before the change, so that the change alone is what FollowTool
      // finds.
      cut.back()->SetFollowedStop(stop);
    }
    change(cut, std::next(cut.begin(), 2));
    Watcher watcher;
    FollowTool(cut, &watcher,
               [](const krToolPosition& position) { return CreateToolTipFrame({}, position); });
    EXPECT_NEAR(watcher.length, length, 1e-9) << name;
  }
}

// Posts that upright tools have to be lifted over.
struct Posts : Retractor {
  struct Post {
    double x, height, radius = 0.1;
  };
  explicit Posts(std::vector<Post> posts) : posts(std::move(posts)) {}

  void LiftOff(cc::krStaticPos& tool) override {
    for (const Post& post : posts) {
      // Tools are raised and never lowered, so where posts overlap the highest one counts. Just x
      // matters: posts reach across the whole y direction.
      if (std::abs(tool.point.x - post.x) < post.radius) tool.point.z = std::max(tool.point.z, post.height);
    }
  }
  bool IsWayFree(const cc::krDynamicPos& way, bool) const override {
    const Point &from = way.GetStart().point, &to = way.GetEnd().point;
    return std::ranges::all_of(posts, [&](const Post& post) {
      // Looks at the middle of the post, not at its whole width. A way may pass lower than the top
      // by the tolerance, which is why the tests below allow a little less than the full height.
      return GetHeight(from, to, post.x) >= post.height - GetAccuracy().tolerance;
    });
  }
  // Of the way above a place; far above all where it doesn't pass.
  static double GetHeight(const Point& from, const Point& to, double x) {
    // Ways straight up or down also count as not passing, which keeps the division below from
    // being one by zero.
    if (x < std::min(from.x, to.x) || x > std::max(from.x, to.x) || from.x == to.x) return 1e9;
    return std::lerp(from.z, to.z, (x - from.x) / (to.x - from.x));
  }

  std::vector<Post> posts;
};

// Halfway along the cut the tool leaps over all posts. Each that it's lifted over leads it to the next one.
TEST(FollowTool, LeapsOverWhatIsInTheWay) {
  krCut cut;
  for (const double y : {0., 10.}) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({10, y, 0});
  }
  const auto placeTool = [](const krToolPosition& position) {
    // The tip is at -4 for the first half of the cut and at 4 for the rest, so no position in
    // between gives a place between those two. Such places have to come from lifting the tool on
    // its way.
    return cc::krStaticPos({position.GetSphereCenter().y < 5 ? -4. : 4., 0, 0}, {0, 0, 1}, {1, 0, 0});
  };
  // From the top of the first post a straight way down to 4 is at height 2 above the second, which
  // is 3 high. From there it would be at 0.75 above the third, which is 1.2 high.
  const std::vector<Posts::Post> cases[] = {
      {{0, 4}, {2, 3}, {3.5, 1.2}}, {{-3.42, 0.5, 0.03}},  // between all places that are looked at first
  };
  for (const auto& posts : cases) {
    SCOPED_TRACE(posts.size());
    Posts retractor(posts);
    const auto keepOff = [&](const krToolPosition&, cc::krStaticPos& tool) { retractor.LiftOff(tool); };
    // Still tells which ways are free but doesn't lift, so here the lifting has to come from the
    // function that is passed along.
    struct Blind : Posts {
      using Posts::Posts;
      void LiftOff(cc::krStaticPos&) override {}
    } blind(posts);
    for (const auto& stops :
         {FollowTool(cut, &retractor, placeTool), FollowTool(cut, &blind, placeTool, keepOff)}) {
      for (size_t i = 1; i < stops.size(); ++i) {
        for (const Posts::Post& post : posts) {
          EXPECT_GT(Posts::GetHeight(stops[i - 1].tool.point, stops[i].tool.point, post.x),
                    post.height - 0.01);
        }
      }
      EXPECT_LT(stops.size(), 60);
    }
  }
}

// However short its ways are, something touches the tool there. Nor does it help to look closer at a long
// one.
TEST(FollowTool, HasFewStopsWhereNothingIsFree) {
  krCut cut;
  for (const double y : {0., 1.}) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({10, y, 0});
  }
  struct Blocked : Retractor {
    // No division of a way makes it free, so the search has to give up by itself. One leap is
    // short from the start, the other long.
    bool IsWayFree(const cc::krDynamicPos&, bool) const override { return false; }
  } blocked;
  for (const double leap : {0.05, 5.0}) {
    const auto placeTool = [leap](const krToolPosition& position) {
      return cc::krStaticPos({position.GetSphereCenter().y < 0.5 ? 0 : leap, 0, 0}, {0, 0, 1}, {1, 0, 0});
    };
    const auto stops = FollowTool(cut, &blocked, placeTool, {}, true);
    EXPECT_LT(stops.size(), 30) << leap;
  }
}

// Positions tell the way between them, but for a thin thing that stands there.
TEST(FollowTool, GoesOverWhatStandsBetweenNearPositions) {
  krCut cut;
  for (int i = 0; i < 20; ++i) {
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({i * 0.3, 0, 0});
  }
  // Reaches from 3.08 to 3.16, while the nearest positions are at 3.0 and 3.3. All of them stay at
  // height 0, so it's the check of the way that finds the post.
  Posts posts({{3.12, 0.2, 0.04}});
  const auto stops = FollowTool(cut, &posts, [&](const krToolPosition& position) {
    cc::krStaticPos tool(position.GetSphereCenter(), {0, 0, 1}, {1, 0, 0});
    posts.LiftOff(tool);
    return tool;
  });
  for (size_t i = 1; i < stops.size(); ++i)
    EXPECT_GT(Posts::GetHeight(stops[i - 1].tool.point, stops[i].tool.point, 3.12), 0.19);
  EXPECT_LT(stops.size(), 40);
}

}  // namespace
