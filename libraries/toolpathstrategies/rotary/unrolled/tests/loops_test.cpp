// Clipping, stitching and unwrapping of loops.
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "engine/slicer/krslicer.h"
#include "engine/slicer/linkrays.h"
#include "engine/slicer/tests/formulabody.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"
#include "toolpathstrategies/rotary/unrolled/raystoloops.h"
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"
#include "toolpathstrategies/rotary/unrolled/stitchloops.h"

namespace {

using namespace kr::Rotary;
using namespace kr::Rotary::Geometry;

// A loop around the centre whose radius changes at random.
SegmentVec MakeBlob(std::mt19937& random, const Point& center, double radius, int corners = 40) {
  // Corners go counterclockwise at 0.7 to just under 1 times the radius. Each angle has a single
  // distance from the centre, so the outline doesn't cross itself.
  std::vector<Point> points;
  for (int i = 0; i < corners; ++i) {
    const double angle = kTurn * i / corners,
                 r = radius * (0.7 + 0.3 * static_cast<double>(random() % 1000) / 1000);
    points.push_back(center + Point(std::cos(angle), std::sin(angle)) * r);
  }
  // The first corner is repeated exactly, which closes the loop.
  points.push_back(points[0]);
  return PolylineToSegments(points);
}

double GetArea(const SegmentVec& loop) {
  // The sign tells the direction: counterclockwise loops are positive. The loop has to be closed
  // and must not jump at the seam.
  double area = 0;
  for (const Segment& s : loop) area += s.start.Cross(s.end) / 2;
  return area;
}

// By the angles under which the loop is seen.
bool IsInside(const Point& p, const SegmentVec& loop) {
  // Seen from inside the angles add up to a whole turn, about 6.28 either way, from outside to 0.
  // The limit lies about halfway. This shares nothing with the counting in IsPointInLoop and so
  // can check it.
  double turn = 0;
  for (const Segment& s : loop) turn += mathdef::GetSignedAngle2d(s.start - p, s.end - p);
  return std::abs(turn) > 3;
}

TEST(SegmentTree, KnowsInsideFromOutside) {
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    const SegmentVec loop = MakeBlob(random, {3, 1}, 2);
    // Both ways of splitting take turns, and small leaves make the tree deep.
    const Tree tree = BuildSegmentTree(loop, round % 2 == 0, 4);
    for (int i = 0; i < 200; ++i) {
      // The points cover the square from (1, -1) to (5, 3), which just holds the blob.
      const Point p(1 + static_cast<double>(random() % 4001) / 1000,
                    static_cast<double>(random() % 4001) / 1000 - 1);
      EXPECT_EQ(IsPointInLoop(p, tree, kTurn), IsInside(p, loop));
    }
    for (const Segment& s : loop) EXPECT_TRUE(IsPointInLoop(s.start, tree, kTurn));
  }
  // Level with corners, on an upright side, and under a seam.
  const Tree square = BuildSegmentTree(CreateRectangleLoop({0, 0}, {2, 2}), true, 8);
  EXPECT_TRUE(IsPointInLoop({0, 1}, square, kTurn));
  // Below the corner the bottom and the top side both count and cancel out, while the upright side
  // in line with the point doesn't count.
  EXPECT_FALSE(IsPointInLoop({0, -1}, square, kTurn));
  // A line a whole turn wide is skipped if that is the ignored width, and counts as an edge above
  // the point otherwise.
  const Tree seam = BuildSegmentTree({{{0, 1}, {kTurn, 1}}}, true, 8);
  EXPECT_FALSE(IsPointInLoop({1, 0}, seam, kTurn));
  EXPECT_TRUE(IsPointInLoop({1, 0}, seam, kNoWidth));
  EXPECT_THROW(GetFirstItem(BuildSegmentTree({}, true, 8)), misc::krException);
}

// Bosses on a shaft of 2.5 m, twelve round it at each place.
TEST(SegmentTree, SplitsLongPartsAlsoByAngle) {
  std::mt19937 random(4);
  SegmentVec all;
  for (int i = 0; i < 1200; ++i) {
    const SegmentVec blob = MakeBlob(random, {0.5 * (i % 12) + 0.25, 0}, 0.2);
    // The integer division gives a hundred rings, 25 apart, with blobs up to 10 long.
    for (const auto& [start, end] : blob)
      all.push_back({{start.x, 25 * (i / 12 + start.y)}, {end.x, 25 * (i / 12 + end.y)}});
  }
  const Tree tree = BuildSegmentTree(all, true, 8);
  size_t visited = 0;
  // The line runs along the whole shaft at the angle of one column of blobs. That column is a
  // twelfth of all segments, so a limit of a tenth leaves little room for leaves that mix columns.
  // Returning false keeps the search going to the end.
  ForEachInBox(tree, Box({1.25, -100}, {1.25, 3000}), [&](const Segment&) { return ++visited, false; });
  EXPECT_LT(visited, all.size() / 10);
}

TEST(SegmentTree, NestsLoops) {
  const auto square = [](double size) {
    return CreateRectangleLoop({3 - size, 3 - size}, {3 + size, 3 + size});
  };
  constexpr uint32_t kNone = LoopNesting::kNoParent;
  // In the second case the first square lies in the third and that one in the second, which gives
  // depths 2, 0 and 1. In the last case the coinciding squares nest by their order, so the small
  // one gets depth 3. Pockets start at even depths, here 0 and 2.
  const struct {
    Loops loops;
    std::vector<uint32_t> parents, depths;
    size_t pockets;
  } cases[] = {
      {{square(0.1), CreateRectangleLoop({0, 0}, {1, 1})}, {kNone, kNone}, {0, 0}, 2},
      {{square(1), square(3), square(2)}, {2, kNone, 1}, {2, 0, 1}, 2},
      {{square(1), square(1), square(0.5), square(2)}, {3, 0, 1, kNone}, {1, 2, 3, 0}, 2},  // two coincide
  };
  for (const auto& c : cases) {
    const LoopNesting nesting = BuildLoopNesting(c.loops, kTurn);
    EXPECT_EQ(nesting.parents, c.parents);
    EXPECT_EQ(nesting.depths, c.depths);
    EXPECT_EQ(GroupLoopsIntoPockets(c.loops).size(), c.pockets);
  }
  // Pockets follow the order of the loops, so the largest square comes second, together with the
  // one directly in it. The smallest is a pocket of its own.
  EXPECT_EQ(GroupLoopsIntoPockets(cases[1].loops)[1].size(), 2);
}

TEST(ClipSegments, KeepsWhatLiesInsideOrOutside) {
  std::mt19937 random(2);
  for (int round = 0; round < 50; ++round) {
    // Down to sizes where products of lengths vanish beside 1.
    const double size = std::pow(10, -(round % 6));
    // The centres are one size apart, so the blobs overlap in part and both results have something
    // to hold.
    const SegmentVec loop = MakeBlob(random, {size, 0}, size), boundary = MakeBlob(random, {0, 0}, size);
    const Tree tree = BuildSegmentTree(boundary, true, 8);
    const SegmentVec inside = ClipSegments(loop, tree, false), outside = ClipSegments(loop, tree, true);
    // Together the two parts have the length of the loop: nothing is lost and nothing comes twice.
    EXPECT_NEAR(GetLength(inside) + GetLength(outside), GetLength(loop), 1e-12 * size);
    // On tiny pieces a point is as good as on the boundary, where rounding decides the side.
    for (const Segment& s : inside)
      EXPECT_TRUE(SegmentLength(s) < 1e-9 * size || IsInside(s.GetPoint(0.3), boundary));
    for (const Segment& s : outside) {
      EXPECT_TRUE(SegmentLength(s) < 1e-9 * size || !IsInside(s.GetPoint(0.3), boundary));
    }
    EXPECT_EQ(SplitIntoChains(inside).empty(), inside.empty());
  }
}

TEST(ClipSegments, TrimsToBandsAndDropsEmptyOffsets) {
  const SegmentVec upright{{{1, 0}, {1, 3}}};
  Offsets offsets{{upright}, {{{{1, 5}, {2, 5}}}}};
  // The second offset lies at height 5, outside the band, and has to vanish with its only loop.
  TrimToAxialBand(offsets, 1, 2, false);
  EXPECT_EQ(offsets, (Offsets{{{{{1, 1}, {1, 2}}}}}));
  offsets = {{upright}};
  // Keeping the outside leaves two pieces of the same segment, which become loops of their own.
  TrimToAxialBand(offsets, 1, 2, true);
  EXPECT_EQ(offsets, (Offsets{{{{{1, 0}, {1, 1}}}, {{{1, 2}, {1, 3}}}}}));
}

TEST(ClipSegments, ShortExcursionsStay) {
  // A square whose right side leaves the contour by 0.1, over a length of 0.3 at radius 2: out, along and
  // back.
  const SegmentVec contour = CreateRectangleLoop({0, 0}, {2, 2});
  const auto trim = [&](std::vector<Point> points, double gapLength) {
    Offsets offsets{{PolylineToSegments(points)}};
    TrimOffsetsByContour(offsets, contour, {.gapLength = gapLength, .radius = 2});
    // An offset may be removed altogether, so there may be no first one to ask for its size.
    return offsets.empty() ? size_t(0) : offsets[0].size();
  };
  // The first excursion is 0.1 + 0.05 * 2 + 0.1 = 0.3 long, the second 0.1 + 0.1 * 2 + 0.1 = 0.4.
  // The gap lengths below lie above both, between them and below both.
  const std::vector<Point> excursions{{1, 1},     {1, 2.1},   {1.05, 2.1}, {1.05, 1}, {0.5, 1},
                                      {0.5, 2.1}, {0.6, 2.1}, {0.6, 0.5},  {1, 0.5},  {1, 1}};
  EXPECT_EQ(trim(excursions, 0.5), 1);
  EXPECT_EQ(trim(excursions, 0.35), 2);
  EXPECT_EQ(trim(excursions, 0.2), 2);
  // The loop starts on the contour, inside on one side and outside on the other.
  EXPECT_EQ(trim({{1, 2}, {1, 1}, {1.5, 1}, {1.5, 3}, {1, 3}, {1, 2}}, 0.1), 1);
}

TEST(StitchLoops, PutsClippedLoopsTogetherAgain) {
  std::mt19937 random(3);
  constexpr double kRadius = 20;
  for (int round = 0; round < 30; ++round) {
    // Loops anywhere around the axis, and copies of them one turn to both sides.
    Loops loops;
    for (int i = 0; i < 5; ++i) {
      // Centres are 3 apart in height and blobs reach 1.2 at most, so they don't touch. Their
      // angles go all round, so some lie across the seam.
      loops.push_back(MakeBlob(random, {static_cast<double>(random() % 6283) / 1000, 3.0 * i}, 1.2));
    }
    Offsets offsets(1);
    // Clipping to one period cuts off what sticks out over the seam. The copy one turn away brings
    // that part in at the other side, so that each blob is there once, in pieces.
    for (const int turn : {-1, 0, 1}) {
      for (SegmentVec copy : loops) {
        for (Segment& s : copy) {
          s.start.x += turn * kTurn;
          s.end.x += turn * kTurn;
        }
        offsets[0].push_back(copy);
      }
    }
    // The rectangle reaches well beyond the blobs in height, so cuts come from the seam alone.
    ClipOffsets(offsets, CreateRectangleLoop({0, -9}, {kTurn, 99}), false, kTurn);
    // The first pass joins pieces across the seam, the second one those whose ends meet directly.
    StitchOffsets(offsets, kRadius, 0.02, true);
    StitchOffsets(offsets, kRadius, 0.02, false);
    CloseLoops(offsets, kRadius, 0.01);
    ValidateToolpath(offsets, kRadius, 0.01);
    ASSERT_EQ(offsets[0].size(), 5);
    double area = 0, expected = 0;
    for (const SegmentVec& loop : offsets[0]) {
      EXPECT_EQ(WrappedDistance(loop.front().start, loop.back().end, 0, kTurn) < 1e-12, true);
      // The stitched loop may still jump by a turn at the seam, and the area is right only once it
      // is laid out without jumps.
      area += GetArea(PolylineToSegments(UnwrapLoopToPolyline(loop, kTurn)));
    }
    for (const SegmentVec& loop : loops) expected += GetArea(loop);
    EXPECT_NEAR(area, expected, 1e-9);
  }
}

TEST(StitchLoops, JoinsOnlyAcrossTheSeamIfAsked) {
  // The first piece ends at the seam where the second starts, and the third starts directly at the
  // end of the second. Across the seam only the first two join, which leaves three loops.
  // Otherwise the first three do, which leaves two.
  const Loops pieces{{{{5, 1}, {kTurn, 1}}}, {{{0, 1}, {1, 1}}}, {{{1, 1}, {2, 1}}}, {{{3, 3}, {4, 3}}}};
  Loops loops = pieces;
  StitchLoops(loops, 10, 0.01, true);
  EXPECT_EQ(loops.size(), 3);
  EXPECT_EQ(loops[0].size(), 2);
  loops = pieces;
  StitchLoops(loops, 10, 0.01, false);
  EXPECT_EQ(loops.size(), 2);
  // Two halves that end in each other's start are a loop, behind all chains.
  loops = {{{{0, 0}, {1, 0}}, {{1, 0}, {1, 1}}}, {{{3, 3}, {4, 3}}}, {{{1, 1}, {0, 0}}}};
  StitchLoops(loops, {}, 1e-5, false);
  ASSERT_EQ(loops.size(), 2);
  EXPECT_EQ(loops[1].size(), 3);
}

TEST(StitchLoops, ClosesAndDrops) {
  // The first loop ends 0.001 from its start, the second a turn and a little more after it. The
  // last offset has one segment of 1e-7, which is too short to stay.
  Offsets offsets{{{{{0, 0}, {1, 0}}, {{1, 0}, {0.001, 0}}},
                   {{{0.05, 2}, {3, 2}}, {{3, 2}, {5, 2}}, {{5, 2}, {6.3332, 2}}}},
                  {{{{1, 1}, {1 + 1e-7, 1}}}}};
  CloseLoops(offsets, 1, 0.01);
  ASSERT_EQ(offsets.size(), 1);
  EXPECT_EQ(offsets[0][0].size(), 6);
  EXPECT_EQ(offsets[0][0].back().end, Point(0, 0));
  EXPECT_EQ(offsets[0][1].back().end, Point(0.05 + kTurn, 2));
  // One that ends a little past its start.
  Offsets passed{{PolylineToSegments({{0, 0}, {1, 0}, {1, 1}, {0, 0}, {0.003, 0}})}};
  CloseLoops(passed, 1, 0.01);
  // The segment beyond the start is dropped instead of being bent back, which leaves the triangle.
  EXPECT_EQ(passed[0][0].size(), 3);
  EXPECT_NO_THROW(ValidateToolpath(passed, 1, 0.01));
  // At radius 1 the first loop is 2 long and the other one about a turn, 6.28, so one of them
  // stays.
  RemoveShortPaths(offsets, 2.1, 1);
  EXPECT_EQ(offsets[0].size(), 1);
  RemoveShortPaths(offsets, 100, 1);
  EXPECT_TRUE(offsets.empty());
}

// A band of facets around the axis, with a wave for each of them on both sides. Its loops never cut off what
// lies between two rays, and leave out waves that are lower than that.
TEST(RaysToLoops, RunOnTheFreeSide) {
  const struct {
    double low, waves, climb;
  } cases[] = {{10, 0.02, 4}, {10.001, 0.003, 0.01}, {10.002, 0.003, 0.01}, {10.003, 0.003, 0.01}};
  for (const auto& [low, waves, climb] : cases) {
    SCOPED_TRACE(low);
    const auto getHeight = [low = low, waves = waves](double u) {
      // Within each of the 43 facets the remainder is scaled to -1 to 1, so the height goes from
      // low in the middle to low plus the wave at the edges.
      return low + waves * std::pow(std::remainder(u, kTurn / 43) * 43 / mathdef::kPi, 2);
    };
    const auto collides = [&](double u, double v) { return std::abs(v - 5) < getHeight(u) - 5; };
    RotConfSpace::krSlicerParams params =
        RotConfSpace::test::MakeParams(misc::MakeAutoPointer<RotConfSpace::test::CylinderLayer>(), collides);
    params.calcTol = 0.002;
    params.endDeviation = 0.005;
    std::list<RotConfSpace::krRay> rays;
    ASSERT_TRUE(RotConfSpace::krSlicer(params).CreateRays(rays, {}));
    const Loops loops = RaysToLoops(rays, 10, 0.0002);
    EXPECT_GE(loops.size(), 2);
    double height = 0;
    for (const SegmentVec& loop : loops) {
      for (const Segment& s : loop) {
        // Following 43 waves up and down on both sides climbs 172 times their height: 3.44 for
        // waves of 0.02, and 0.516 for those of 0.003. A limit of 0.01 thus holds only for
        // outlines that leave the waves out.
        height += std::abs(s.end.y - s.start.y);
        for (const double share : {0.0, 0.25, 0.5, 0.75}) {
          const Point p = s.GetPoint(share);
          // Positive values lie off the material. A flat outline above the waves is a whole wave
          // off in the middle of a facet, so the upper limit allows for that.
          const double outside = std::abs(p.y - 5) - (getHeight(p.x) - 5);
          EXPECT_GT(outside, -0.001) << p.x << " " << p.y;
          EXPECT_LT(outside, params.endDeviation + waves) << p.x << " " << p.y;
        }
      }
    }
    EXPECT_LT(height, climb);
  }
}

// As a slender taper mill meets a round face: an end of the area that rises by some thousandths, and nearly
// all round. Its outline comes in so flat that it would reach the next ray only after more than half a turn.
TEST(RaysToLoops, GoRoundEndsThatHardlyRise) {
  constexpr double kEnd = 5.9;
  // The starts from 10 to 10.495 move the end of the area in small steps relative to the rays.
  for (int i = 0; i < 100; ++i) {
    const double low = 10 + 0.005 * i;
    SCOPED_TRACE(low);
    const auto getHeight = [=](double u) {
      // The fourth root rises steeply at first and then hardly: after half the way it has 0.84 of
      // the 0.008. At kEnd the height falls back at once.
      return u < kEnd ? low + 0.008 * std::pow(std::max(u, 0.0) / kEnd, 0.25) : low;
    };
    RotConfSpace::krSlicerParams params =
        RotConfSpace::test::MakeParams(misc::MakeAutoPointer<RotConfSpace::test::CylinderLayer>(),
                                       [&](double u, double v) { return v > 3 && v < getHeight(u); });
    params.calcTol = 0.002;
    params.endDeviation = 0.005;
    std::list<RotConfSpace::krRay> rays;
    ASSERT_TRUE(RotConfSpace::krSlicer(params).CreateRays(rays, {}));
    const Loops loops = RaysToLoops(rays, 10, 0.0002);
    // The constructor raises if an outline has a single segment or if the ends at the seam don't
    // pair up.
    ASSERT_NO_THROW(SlicerResult(loops, 10, 0.01));
    for (const SegmentVec& loop : loops) {
      for (const Segment& s : loop) {
        if (s.end.y <= 5) continue;
        EXPECT_NEAR(s.end.y, getHeight(s.end.x), 0.015) << s.end.x;
      }
    }
  }
}

// A mill that just fits may be free on a single ray, while the outlines on both sides of it go a long way
// round. The rays may lie as near to each other as slicers put them.
TEST(RaysToLoops, KeepOffFreeRays) {
  using Gap = std::pair<double, double>;
  // These two stand for rays without limits: free all round, or not free at all.
  constexpr Gap kAllRound{0, kTurn}, kNowhere{0, 0};
  for (const double distance : {1e-6, 0.1}) {
    for (const double end : {2.0, 4.0}) {
      // In the first set the free gap widens on the middle ray and shifts on the next. In the
      // second one the middle ray alone is free between two blocked ones.
      const std::array<Gap, 5> cases[] = {{kAllRound, {1, 1.2}, {1, end}, {end - 0.2, end}, kAllRound},
                                          {kAllRound, kNowhere, {1, end}, kNowhere, kAllRound}};
      for (const auto& gaps : cases) {
        std::list<RotConfSpace::krRay> rays;
        for (const Gap& gap : gaps) {
          // The number of rays is read before the new one is added, so the first lies at height 5.
          RotConfSpace::krRay& ray = rays.emplace_back(5 + distance * rays.size(), gap == kAllRound);
          if (gap == kAllRound || gap == kNowhere) continue;
          ray.AddPosition(gap.first, false);
          ray.AddPosition(gap.second, true);
        }
        for (auto ray = rays.begin(); std::next(ray) != rays.end(); ++ray)
          RotConfSpace::LinkRays(*ray, *std::next(ray));
        // The band's lines lie below and above the rays. With them, free space counts as inside
        // and the areas in it as outside.
        const SlicerResult slice(RaysToLoops(rays, 10, 0.0002), 10, 0.01, SlicerResult::Band{0, 10});
        auto ray = rays.begin();
        for (const Gap& gap : gaps) {
          SCOPED_TRACE(testing::Message() << distance << " apart, " << gap.first << " to " << gap.second);
          // A margin of 0 gives the stretches up to the outlines themselves, so on the rays they
          // have to match the gaps.
          const auto free = slice.FindStretches(ray++->GetV(), true, 0);
          ASSERT_EQ(free.size(), gap == kNowhere ? 0 : 1);
          if (free.empty()) continue;
          EXPECT_NEAR(free[0].first, gap.first, 1e-9);
          EXPECT_NEAR(free[0].second, gap.second, 1e-9);
        }
      }
    }
  }
}

TEST(SlicerResult, LaysMaterialOutOverSeveralTurns) {
  // Free all round from y = 0 to 10, but for a boss on the seam and one beside it.
  const SegmentVec seamRight = PolylineToSegments({{0, 6}, {0.5, 6}, {0.5, 4}, {0, 4}}),
                   seamLeft =
                       PolylineToSegments({{kTurn, 4}, {kTurn - 0.5, 4}, {kTurn - 0.5, 6}, {kTurn, 6}});
  // The boss on the seam comes as two open chains, each of which starts and ends on its own side
  // of the period.
  const SlicerResult slice({seamRight, CreateRectangleLoop({2, 4}, {3, 6}), seamLeft}, 20, 0.01,
                           SlicerResult::Band{0, 10});
  const struct {
    Point point;
    bool isInside;
  } cases[] = {{{1, 5}, true},    {{0.3, 5}, false},         {{-0.3, 5}, false},
               {{2.5, 5}, false}, {{2.5 + kTurn, 5}, false}, {{2.5, 7}, true},
               {{1, 11}, false},  {{1, -1}, false}};
  for (const auto& c : cases) {
    // IsInside takes lengths, so angles are multiplied by the radius. The one at -0.3 is first
    // moved into the period and then meets the boss at its far end.
    EXPECT_EQ(slice.IsInside({c.point.x * 20, c.point.y}), c.isInside) << c.point.x << " " << c.point.y;
  }
  // Three turns: the band, three bosses, two on seams, and half a boss at either end.
  double area = 0;
  for (const SegmentVec& loop : slice.GetUnwrappedLoops()) {
    EXPECT_EQ(loop.front().start, loop.back().end);
    // Bosses have few segments and are subtracted, while the outline of the band has at least
    // seven.
    area += std::abs(GetArea(loop)) * (loop.size() < 7 ? -1 : 1);
  }
  // At both outer ends the heights are 0, 4, 6 and 10. Lines close 0 to 4 and 6 to 10, so the half
  // bosses are notches in the band's outline and not loops.
  EXPECT_EQ(slice.GetUnwrappedLoops().size(), 6);
  // Each turn has the band less two bosses, both 1 wide and 2 high.
  EXPECT_NEAR(area, 3 * (10 * kTurn - 2 - 2), 1e-9);

  EXPECT_FALSE(SlicerResult({}, 20, 0.01).IsInside({1, 1}));
  EXPECT_THROW(SlicerResult({{{{0, 0}, {1, 1}}}}, 20, 0.01), misc::krException);
  // This chain has enough segments but enters at the seam and ends inside, which gives a single
  // height there.
  EXPECT_THROW(SlicerResult({PolylineToSegments({{0, 1}, {1, 1}, {2, 1}})}, 20, 0.01), misc::krException);
}

// The thread of a screw: one area that goes round many times.
TEST(SlicerResult, LaysScrewsOutOnce) {
  constexpr int kTurns = 30, kSteps = 40;
  constexpr double kPitch = 5;
  SegmentVec thread;
  const auto addFlank = [&](double from, bool isBack) {
    SegmentVec flank;
    for (int i = 0; i < kTurns * kSteps; ++i) {
      // The angle starts again at 0 with each turn, so the flank jumps from one side of the period
      // to the other instead of running on.
      const double x = kTurn * (i % kSteps) / kSteps, next = kTurn * (i % kSteps + 1) / kSteps;
      const double y = from + kPitch * i / kSteps;
      flank.push_back({{x, y}, {next, y + kPitch / kSteps}});
    }
    // The second flank lies 2 higher and is turned round, so that with the short lines at top and
    // bottom the outline goes up one flank and down the other.
    if (isBack) ReverseLoop(flank);
    thread.insert(thread.end(), flank.begin(), flank.end());
  };
  addFlank(0, false);
  thread.push_back({{kTurn, kTurns * kPitch}, {kTurn, kTurns * kPitch + 2}});
  addFlank(2, true);
  thread.push_back({{0, 2}, {0, 0}});
  const SlicerResult slice({thread}, 20, 0.01);
  SegmentVec all;
  for (const SegmentVec& loop : slice.GetUnwrappedLoops()) {
    EXPECT_EQ(loop.front().start, loop.back().end);
    all.insert(all.end(), loop.begin(), loop.end());
  }
  // Three copies and some closing lines stay below four times the size. A copy for each of the
  // thirty turns would be far above it.
  EXPECT_LT(all.size(), 4 * thread.size());
  const Tree tree = BuildSegmentTree(all, true, 8);
  for (int i = 0; i < 1000; ++i) {
    // The points climb from below the thread to above its end. The small shift in angle keeps them
    // off the corners of the flanks.
    const Point p(kTurn * i / 1000 + 1e-3, 0.1633 * i - 5);
    EXPECT_EQ(IsPointInLoop(p, tree, kNoWidth), slice.IsInside({p.x * 20, p.y})) << p.x << " " << p.y;
  }
}

TEST(SlicerResult, ThinPinsStay) {
  const auto count = [](double width, double cutTolerance) {
    return SlicerResult({CreateRectangleLoop({1, 0}, {1 + width, 0.4})}, 100, cutTolerance)
        .GetUnwrappedLoops()
        .size();
  };
  // At radius 100 the smallest area is 0.0001 / 100 = 1e-6. This pin has 0.004 * 0.4 = 0.0016, the
  // next one 4e-7.
  EXPECT_EQ(count(0.004, 0.01), 1);  // 0.4 mm wide
  EXPECT_EQ(count(1e-6, 0.01), 0);
}

}  // namespace
