// Rings, helices and their order.
#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <polyclipping/clipper.hpp>
#include <random>

#include "toolpathstrategies/rotary/createhelicalsections.h"
#include "toolpathstrategies/rotary/createoffsets.h"
#include "toolpathstrategies/rotary/cutwithleads.h"
#include "toolpathstrategies/rotary/sortoffsets.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace {

using namespace kr::Rotary;
using namespace kr::Rotary::Geometry;

// Sums the shoelace terms of the segments, so a loop run counterclockwise counts as positive and
// one run clockwise as negative. Holes take themselves off only if they run against the outer
// loop, and each loop must be closed for its sum to be an area.
double GetArea(const Loops& loops) {
  double area = 0;
  for (const SegmentVec& loop : loops) {
    for (const Segment& s : loop) area += s.start.Cross(s.end) / 2;
  }
  return area;
}

SegmentVec Square(double low, double high) {
  return CreateRectangleLoop({low, low}, {high, high});
}

TEST(CreateOffsets, RingsShrinkByTheStepOver) {
  // A square of 20 with an island of 4; both rectangles are given clockwise.
  const Loops loops{Square(0, 20), Square(8, 12)};
  // Both rectangles run the same way here, yet the areas below come out as outer minus island. So
  // the rings must get their directions from CreateOffsets, not from the input.
  const Offsets rings = CreateOffsets(loops, {.stepOver = 1, .cutTolerance = 0.001, .allRings = true});
  ASSERT_EQ(rings.size(), 5);
  for (int i = 0; i < 5; ++i) {
    // Ring i lies i inside the square and i outside the island, whose corners turn into quarter
    // circles. For i = 4 that is 144 - (16 + 64 + 50.27) = 13.73, left in the four corners. For i
    // = 5 the grown island covers the square of 10 that remains, so five rings are the end.
    const double outer = 20 - 2 * i, island = 16 + 16 * i + mathdef::kPi * i * i;
    EXPECT_NEAR(GetArea(rings[i]), outer * outer - island, 0.02) << i;
  }
  // Unless all rings are asked for, the first one comes alone. No loops at all still give one
  // ring, an empty one, so callers may read index 0. A step-over of 0 or a loop without segments
  // throws instead.
  EXPECT_EQ(CreateOffsets(loops, {.stepOver = 1, .cutTolerance = 0.001}).size(), 1);
  EXPECT_EQ(CreateOffsets({}, {.stepOver = 1, .cutTolerance = 0.001}), Offsets(1));
  EXPECT_THROW(CreateOffsets(loops, {.stepOver = 0, .cutTolerance = 0.001}), misc::krException);
  EXPECT_THROW(CreateOffsets({{}}, {.stepOver = 1, .cutTolerance = 0.001}), misc::krException);
}

// A star whose corners lie at random distances from its centre.
SegmentVec MakeStar(std::mt19937& random, const Point& center, double radius) {
  constexpr int kCorners = 24;
  std::vector<Point> points;
  for (int i = 0; i < kCorners; ++i) {
    // The standard fixes what mt19937 returns for a seed, so taking the remainder gives the same
    // stars with every library, which its distributions wouldn't promise. The share runs from 0 to
    // 0.999, which puts corners between 0.6 and just under 1 times the radius.
    const double angle = kTurn * i / kCorners, share = static_cast<double>(random() % 1000) / 1000;
    points.push_back(center + Point(std::cos(angle), std::sin(angle)) * (radius * (0.6 + 0.4 * share)));
  }
  // The first point comes again at the end, as the last corner would otherwise have no segment
  // back to the first.
  points.push_back(points.front());
  return PolylineToSegments(points);
}

// What another library leaves of the first loop without the others, this far inside.
double GetAreaInside(const Loops& loops, double distance) {
  // Clipper calculates with integers, so lengths are divided by this unit on the way in and areas
  // are multiplied by it twice on the way out. The arc tolerance of 1e-4 becomes 100 units.
  constexpr double kUnit = 1e-6;
  ClipperLib::ClipperOffset offset(2, 1e-4 / kUnit);
  for (size_t i = 0; i < loops.size(); ++i) {
    ClipperLib::Path path;
    // The start points are enough, because each segment ends where the next one begins and Clipper
    // closes the path itself.
    for (const Segment& s : loops[i])
      path.emplace_back(std::llround(s.start.x / kUnit), std::llround(s.start.y / kUnit));
    // Clipper tells outlines from holes by their direction. With the first path counterclockwise
    // and the others clockwise, the negative distance below shrinks the outline and widens the
    // holes in one go.
    if (ClipperLib::Orientation(path) != (i == 0)) ClipperLib::ReversePath(path);
    offset.AddPath(path, ClipperLib::jtRound, ClipperLib::etClosedPolygon);
  }
  ClipperLib::Paths result;
  offset.Execute(result, -distance / kUnit);
  double area = 0;
  // Area is signed here too, so holes in the result are subtracted without being looked for.
  for (const ClipperLib::Path& path : result) area += ClipperLib::Area(path) * kUnit * kUnit;
  return area;
}

TEST(CreateOffsets, RingsEncloseWhatAnotherLibraryFinds) {
  constexpr double kTolerance = 0.01;
  std::mt19937 random(1);
  for (int round = 0; round < 10; ++round) {
    Loops loops{MakeStar(random, {0, 0}, 30)};
    // The islands reach at most 3.5 from their centres, so they stay apart from each other. They
    // also stay within 13 of the origin, while the outer star is at least 17.8 from it everywhere.
    // Overlaps would make the signed areas of the two sides incomparable.
    for (const double x : {-9.0, 0.0, 8.5}) loops.push_back(MakeStar(random, {x, 2}, 3.5));
    const double stepOver = 0.5 + static_cast<double>(random() % 1000) / 500;
    const Offsets rings =
        CreateOffsets(loops, {.stepOver = stepOver, .cutTolerance = kTolerance, .allRings = true});
    ASSERT_GT(rings.size(), 3);
    for (size_t i = 0; i < rings.size(); ++i) {
      double length = 0;
      for (const SegmentVec& loop : rings[i]) length += GetLength(loop);
      // A ring that strays by the tolerance along its whole length changes its area by about
      // tolerance times length. A ring 150 long may thus be off by 1.5, while short inner ones are
      // held to much less.
      EXPECT_NEAR(GetArea(rings[i]), GetAreaInside(loops, static_cast<double>(i) * stepOver),
                  kTolerance * length + 1e-3)
          << "round " << round << ", ring " << i;
    }
    // Comparing the rings that exist wouldn't show that the last ones are absent. So one step
    // farther in, the other library must find next to nothing.
    EXPECT_LT(GetAreaInside(loops, static_cast<double>(rings.size()) * stepOver), 0.1) << round;
  }
}

TEST(CreateOffsets, SmoothingRoundsCorners) {
  const auto getArea = [](double corners, double final, int ring) {
    return GetArea(CreateOffsets({Square(0, 20)}, {.stepOver = 2,
                                                   .cutTolerance = 0.001,
                                                   .smoothCornersFactor = corners,
                                                   .smoothFinalContourFactor = final,
                                                   .reach = 2,
                                                   .allRings = true})[ring]);
  };
  const double corner = 4 - mathdef::kPi;  // what a radius of 1 takes away
  // Step-over and reach are both 2, so ring 0 gets a radius of 0.25 * 2 = 0.5. The loss goes with
  // the square of the radius, which makes it a quarter of that for radius 1. Ring 1 is a square of
  // 16 with the other factor and so a radius of 1.
  EXPECT_NEAR(getArea(0.5, 0.25, 0), 400 - corner / 4, 0.01);
  EXPECT_NEAR(getArea(0.5, 0.25, 1), 256 - corner, 0.01);
  // With a corner factor of 0 the factor for the final contour has no effect by itself, and the
  // square keeps its sharp corners.
  EXPECT_NEAR(getArea(0, 0.25, 0), 400, 1e-9);
}

// Keyways hardly wider than the mill, and flats, on which it stands along a line.
TEST(CreateOffsets, SmoothingLeavesOutNoNarrowPlaces) {
  const double corners = 4 - mathdef::kPi;  // what a radius of 1 takes away from a square
  // Their own corners become as round as they fit.
  for (const auto& [width, rounding] : {std::pair{1.0, 0.4}, {0.004, 0.0}}) {
    // Four corners of radius r lose (4 - pi) * r * r together. A keyway 1 wide rounded by 0.4
    // loses 0.858 * 0.16 = 0.137, while for the one of 0.004 the loss is too small to count.
    const double low = 10 - width / 2, high = 10 + width / 2, ends = corners * rounding * rounding;
    const SegmentVec keyway = CreateRectangleLoop({25, low}, {40, high});
    const SegmentVec joined = PolylineToSegments(
        {{0, 0}, {20, 0}, {20, low}, {40, low}, {40, high}, {20, high}, {20, 20}, {0, 20}, {0, 0}});
    // The keyway stands alone, beside the square, and joined to it. Joined, it is 20 long instead
    // of 15 and has just two outer corners, hence half of the loss at its ends. The square keeps
    // its four rounded corners in both cases.
    const std::pair<Loops, double> cases[] = {{{keyway}, 15 * width - ends},
                                              {{Square(0, 20), keyway}, 400 - corners + 15 * width - ends},
                                              {{joined}, 400 - corners + 20 * width - ends / 2}};
    for (const auto& [loops, area] : cases) {
      SCOPED_TRACE(testing::Message() << "width " << width << ", area " << area);
      const Offsets rings = CreateOffsets(
          loops,
          {.stepOver = 2, .cutTolerance = 0.01, .smoothCornersFactor = 0.5, .smoothFinalContourFactor = 0.5});
      EXPECT_NEAR(GetArea(rings[0]), area, 0.05);
      // The area can hardly tell whether the thin keyway is there: 15 * 0.004 is 0.06 against a
      // tolerance of 0.05. So points along its middle are looked up as well.
      const Tree tree = BuildOutlineTree(rings[0]);
      for (double x = 25.5; x < 40; ++x) EXPECT_TRUE(IsPointInLoop({x, 10}, tree, kNoWidth)) << x;
    }
  }
}

// Nothing but rounding errors is left of the width of their outlines.
TEST(CreateOffsets, SmoothingKeepsSlotsAsWideAsTheMill) {
  const SegmentVec slot =
      PolylineToSegments({{0, 0}, {10, 0}, {20, 0}, {20, 1e-4}, {10, 1e-4}, {0, 1e-4}, {0, 0}});
  for (const double smoothing : {0.0, 0.3}) {
    const Loops ring = CreateOffsets({slot}, {.stepOver = 2,
                                              .cutTolerance = 0.01,
                                              .smoothCornersFactor = smoothing,
                                              .smoothFinalContourFactor = smoothing})[0];
    ASSERT_EQ(ring.size(), 1) << smoothing;
    // Round the slot it is 40, along its middle 20. The bound accepts either form of the ring but
    // not one that has lost its ends.
    EXPECT_GT(GetLength(ring[0]), 19.99) << smoothing;
  }
}

// Corners may be rounder than the mill: it doesn't reach all that lies within a rounding of the first ring.
TEST(CreateOffsets, SmoothingLeavesOutNoShortKeyways) {
  const Loops loops{
      PolylineToSegments({{0, 0}, {20, 0}, {20, 9}, {23, 9}, {23, 11}, {20, 11}, {20, 20}, {0, 20}, {0, 0}})};
  const Offsets rings = CreateOffsets(loops, {.stepOver = 2,
                                              .cutTolerance = 0.01,
                                              .smoothCornersFactor = 2,
                                              .smoothFinalContourFactor = 2,
                                              .reach = 1});
  // The keyway is 2 wide and 3 deep, so a circle with a radius above 1 doesn't fit in. The point
  // is 0.1 from the end wall and is inside only if the rounding gives way there.
  EXPECT_TRUE(IsPointInLoop({22.9, 10}, BuildOutlineTree(rings[0]), kNoWidth));
}

// Layers of pockets with draft. In a corner the mill meets all that the rounder corners above it have left.
TEST(CreateOffsets, CornersGrowSharpStepByStep) {
  Loops before;
  for (int tenths = 100; tenths > 0; --tenths) {
    // The band is 10 wide at first and loses 0.1 with each layer, so its long sides move in by
    // 0.05 each time.
    const double half = tenths / 20.0;
    const Loops ring = CreateOffsets(
        {CreateRectangleLoop({0, -half}, {30, half})},
        {.stepOver = 4, .cutTolerance = 0.01, .smoothCornersFactor = 1, .smoothFinalContourFactor = 1})[0];
    ASSERT_FALSE(ring.empty()) << tenths;
    const Tree tree = BuildOutlineTree(before);
    double farthest = 0;
    for (const Segment& corner : ring[0]) {
      // Points within the ring of the layer above are already cleared. The first layer has nothing
      // above it, and this test also keeps before[0] below from being read while there is no ring.
      if (before.empty() || IsPointInLoop(corner.end, tree, kNoWidth)) continue;
      double nearest = 1e9;
      for (const Segment& s : before[0])
        nearest = std::min(nearest, ClosestPointParameter(s, corner.end).squaredDistance);
      farthest = std::max(farthest, std::sqrt(nearest));
    }
    // A corner of radius 4 stays 0.41 * 4, about 1.6, away from the sharp one. Going from round to
    // sharp in a single layer would therefore break this bound; the radius has to shrink over many
    // layers.
    EXPECT_LT(farthest, 0.5) << tenths;
    before = ring;
  }
}

// Layers of a short keyway with draft that opens into a wide area. What one leaves at its end, the next one
// meets.
TEST(CreateOffsets, NarrowerKeywaysAreClearedToTheirEnds) {
  for (int tenths = 64; tenths > 0; --tenths) {
    // The keyway goes from 6.4 wide down to 0.1. Even in the last layer the point looked up, 0.1
    // from the end, is still 0.05 from either side and so inside the outline.
    const double low = 10 - tenths / 20.0, high = 10 + tenths / 20.0;
    const SegmentVec outline = PolylineToSegments(
        {{0, 0}, {20, 0}, {20, low}, {25, low}, {25, high}, {20, high}, {20, 20}, {0, 20}, {0, 0}});
    const Loops ring = CreateOffsets(
        {outline},
        {.stepOver = 4, .cutTolerance = 0.01, .smoothCornersFactor = 1, .smoothFinalContourFactor = 1})[0];
    EXPECT_TRUE(IsPointInLoop({24.9, 10}, BuildOutlineTree(ring), kNoWidth)) << tenths;
  }
}

// Rounded rings vanish from narrow places, where the ring outside of them doesn't reach the middle. So do
// those of wide step-overs.
TEST(CreateOffsets, RingsLeaveNothingBetweenThem) {
  constexpr double kReach = 3, kTolerance = 0.01;
  std::mt19937 random(2);
  for (int round = 0; round < 12; ++round) {
    // Elements in braces are evaluated from left to right, so the stars draw their random numbers
    // in a fixed order. As arguments of a plain call they could swap.
    const Loops loops{MakeStar(random, {0, 0}, 40), MakeStar(random, {-9, 2}, 5),
                      MakeStar(random, {8, 0}, 5)};
    // The step-over goes from 2.1 to 4.08 and exceeds the reach of 3 from round 6 on, where plain
    // rings leave strips between them. Every fourth round has sharp corners, so both kinds of
    // rings meet small and large steps.
    const Offsets rings = CreateOffsets(loops, {.stepOver = kReach * (0.7 + 0.06 * round),
                                                .cutTolerance = kTolerance,
                                                .smoothCornersFactor = round % 4 < 3 ? 1.0 : 0.0,
                                                .reach = kReach,
                                                .allRings = true});
    SegmentVec all, region;
    for (const Loops& ring : rings) {
      for (const SegmentVec& loop : ring) all.insert(all.end(), loop.begin(), loop.end());
    }
    for (const SegmentVec& loop : loops) region.insert(region.end(), loop.begin(), loop.end());
    const Tree tree = BuildSegmentTree(region, true, 8), cuts = BuildSegmentTree(all, true, 8);
    for (double x = -40; x < 40; x += 0.3) {
      for (double y = -40; y < 40; y += 0.3) {
        const Point p(x, y);
        if (!IsPointInLoop(p, tree, kNoWidth)) continue;
        const double limit = kReach + 3 * kTolerance;
        // The box just picks candidates: a segment at its corner may be 3.03 * 1.41 = 4.28 away.
        // The exact distance decides, and one segment that is near enough will do.
        EXPECT_TRUE(ForEachInBox(
            cuts, Box(p - Point(limit, limit), p + Point(limit, limit)),
            [&](const Segment& s) { return ClosestPointParameter(s, p).squaredDistance < limit * limit; }))
            << round << ": " << x << " " << y;
      }
    }
  }
}

// In the middle of a place that gets wider and wider. Mills with round corners would leave high ridges there.
TEST(CreateOffsets, MiddlesGetRingsAsNearAsOthers) {
  constexpr double kStepOver = 2.4, kLength = 120, kNarrow = 2, kWide = 10;
  // Half the width grows from 2 to 10 over 120, by 1 in 15. Plain rings 2.4 apart therefore have
  // their tips on the middle line near x = 6, 42, 78 and 114.
  const Loops wedge{PolylineToSegments(
      std::vector<Point>{{0, -kNarrow}, {kLength, -kWide}, {kLength, kWide}, {0, kNarrow}, {0, -kNarrow}})};
  // Walks along the middle line and returns the greatest distance to a cut and the share of points
  // farther than half a step-over, plus a little slack, from the nearest one. It stops 15 before
  // the wide end, whose wall makes rings of its own.
  const auto measure = [&](double widestGap) {
    SegmentVec all;
    for (const Loops& ring : CreateOffsets(
             wedge,
             {.stepOver = kStepOver, .cutTolerance = 0.01, .widestGap = widestGap, .allRings = true})) {
      for (const SegmentVec& loop : ring) all.insert(all.end(), loop.begin(), loop.end());
    }
    double farthest = 0, sum = 0;
    int count = 0;
    for (double x = 10; x < kLength - 15; x += 0.1, ++count) {
      double nearest = 1e308;
      for (const Segment& s : all)
        nearest = std::min(nearest, std::sqrt(ClosestPointParameter(s, {x, 0}).squaredDistance));
      farthest = std::max(farthest, nearest);
      sum += nearest > kStepOver / 2 + 0.05;
    }
    return std::pair(farthest, sum / count);
  };
  const auto [farthest, share] = measure(kStepOver);
  EXPECT_LT(farthest, 0.8 * kStepOver) << "where a ring turns back";
  EXPECT_LT(share, 0.05);
  // Without a bound on the gap, the distance grows from 0 at one tip to about 2.4 before the next.
  // It passes 1.25 near x = 25, 61 and 97, which makes about 0.42 of the points walked.
  EXPECT_GT(measure(1e9).second, 0.4) << "flat ends clear what is left there";
}

// In the middle of a disc, where the last ring doesn't reach.
TEST(CreateOffsets, NeedlesGetNoRings) {
  constexpr double kReach = 3, kStepOver = 4.5;
  for (const double width : {0.05, 1.0}) {
    std::vector<Point> disc;
    for (int i = 0; i <= 720; ++i) {
      // The remainder gives the last point the very angle of the first, so the two are equal to
      // the last bit and the disc is closed.
      const double angle = i % 720 * kTurn / 720;
      disc.push_back(Point(std::cos(angle), std::sin(angle)) * (kStepOver + kReach + width / 2));
    }
    const Offsets rings =
        CreateOffsets({PolylineToSegments(disc)},
                      {.stepOver = kStepOver, .cutTolerance = 0.01, .reach = kReach, .allRings = true});
    // Ring 1 has a radius of 3 + width / 2, so a reach of 3 leaves a disc as wide as the width in
    // the middle. Ring 2 would have a negative radius and can't come from plain offsetting. A rest
    // of 0.05 is ignored, while one of 1 gets a third ring.
    EXPECT_EQ(rings.size(), width < 0.1 ? 2 : 3) << width;
  }
}

TEST(CreateOffsets, LeavesOutRingsThatNobodyWants) {
  // A long band with a boss in the wanted part.
  const Loops loops{CreateRectangleLoop({0, -1000}, {100, 1000}), CreateRectangleLoop({45, 0}, {55, 10})};
  const Box wanted({20, -30}, {80, 40});
  OffsetSettings settings{.stepOver = 2, .cutTolerance = 0.01, .smoothCornersFactor = 0.5, .allRings = true};
  // This must be made before the wanted box is set, as the same settings are used again below.
  const Offsets all = CreateOffsets(loops, settings);
  settings.wanted = wanted;
  const Offsets some = CreateOffsets(loops, settings);
  EXPECT_LE(some.size(), all.size());
  // Takes a copy, because ClipOffsets changes what it is given. Outside the box the two results
  // may differ; inside, the same length of cuts must be left.
  const auto clip = [&](Offsets offsets) {
    ClipOffsets(offsets, CreateRectangleLoop(wanted.min, wanted.max), false);
    double length = 0;
    for (const Loops& ring : offsets) {
      for (const SegmentVec& loop : ring) length += GetLength(loop);
    }
    return length;
  };
  EXPECT_NEAR(clip(all), clip(some), 1e-6);
  // Two empty results would pass the comparison above, so there must be something to compare.
  EXPECT_GT(clip(some), 1000);

  // Far from all walls the first rings are of no use, and from the sixth on none is.
  settings.wanted = Box({49, 300}, {51, 310});
  const Offsets far = CreateOffsets({CreateRectangleLoop({0, 0}, {100, 1000})}, settings);
  settings.wanted = Box({5, 300}, {10, 310});
  const Offsets near = CreateOffsets({CreateRectangleLoop({0, 0}, {100, 1000})}, settings);
  EXPECT_LE(far.size(), 5);
  // The box is 5 to 10 from the left wall and is crossed by rings 3, 4 and 5, at 6, 8 and 10. With
  // ring 0 that makes six, and one more may follow.
  EXPECT_LE(near.size(), 7);
}

// Rounded rings may reach a little out of the one before: a single one that isn't needed doesn't end them.
TEST(CreateOffsets, EndsBehindTwoRingsThatAreNotNeeded) {
  int asked = 0;
  const OffsetSettings settings{
      .stepOver = 2, .cutTolerance = 0.01, .allRings = true, .isNeeded = [&](const Loops& ring) {
        EXPECT_EQ(ring.size(), 1);
        ++asked;
        // The answers are yes, no, yes, yes, no, no. The lone no at the second call is passed
        // over, and the two in a row at the fifth and sixth end the rings, which are kept and
        // counted.
        return asked != 2 && asked < 5;
      }};
  EXPECT_EQ(CreateOffsets({CreateRectangleLoop({0, 0}, {100, 1000})}, settings).size(), 6);
  EXPECT_EQ(asked, 6);
}

// Where a taper meets a layer, facets make waves all round the part.
TEST(CreateOffsets, FarRingsOfWavyOutlinesTakeLittleTime) {
  constexpr double kStepOver = 1.5, kTolerance = 0.01, kWidth = 600, kWave = 2;
  std::vector<Point> points{{kWidth, 900}, {0, 900}};
  for (int i = 0; i <= 2 * kWidth / kWave; ++i) points.emplace_back(i * kWave / 2, i % 2 == 0 ? 0 : -0.1);
  points.push_back(points.front());
  const SegmentVec outline = PolylineToSegments(points);
  // The count is a copy that goes down with every question. For 40 the first 39 answers are yes
  // and the next two no, which ends the rings at 41, so index 40 exists.
  const auto createRings = [&](int count) {
    return CreateOffsets({outline}, {.stepOver = kStepOver,
                                     .cutTolerance = kTolerance,
                                     .allRings = true,
                                     .isNeeded = [&](const Loops&) { return --count > 0; }});
  };
  const Offsets rings = createRings(40);
  for (const int ring : {1, 8, 9, 16, 17, 33, 40}) {
    ASSERT_EQ(rings[ring].size(), 1);
    for (const Segment& cut : rings[ring][0]) {
      // Distances are taken from the outline itself and not from the ring before, so errors that
      // add up from ring to ring would show: ring 40 must still be 60 away within 0.01.
      double nearest = 1e308;
      for (const Segment& s : outline)
        nearest = std::min(nearest, ClosestPointParameter(s, cut.start).squaredDistance);
      EXPECT_NEAR(std::sqrt(nearest), ring * kStepOver, kTolerance) << ring;
    }
  }

  const auto measure = [&](int count) {
    // This is processor time, which depends less on what else the machine is doing than time on
    // the wall.
    const std::clock_t start = std::clock();
    EXPECT_EQ(createRings(count).size(), count + 1);
    return std::clock() - start;
  };
  const auto few = measure(7);
  // 181 rings against 8 are about 22 times as many, but may take less than 12 times as long. So
  // far rings must cost less than near ones, which still follow the waves. The last is 270 inside,
  // less than half the width of 600, so the rings don't run out.
  EXPECT_LT(measure(180), 12 * few);
}

TEST(CreateLinePattern, FillsTheFreeArea) {
  const double turn = kTurn * 10;
  const Loops loops{CreateRectangleLoop({-turn, 0}, {2 * turn, 9}),
                    CreateRectangleLoop({10, 3.5}, {20, 6.5})};
  const Offsets along = CreateLinePattern(loops, 10, 1, true),
                across = CreateLinePattern(loops, 10, 1, false);
  // The lines are 1 apart from y = 0 to 9, both edges included. The one at y = 5 meets the island
  // and falls into two pieces that lack its 10. Across, 3 * 62.83 = 188.5 gives 189 lines.
  ASSERT_EQ(along.size(), 10);
  EXPECT_EQ(along[5].size(), 2);
  EXPECT_NEAR(GetLength(along[5][0]) + GetLength(along[5][1]), 3 * turn - 10, 1e-9);
  EXPECT_EQ(across.size(), std::floor(3 * turn) + 1);
}

TEST(TrimByStockContours, KeepsWhatTheStockNeeds) {
  const Loops stock{CreateRectangleLoop({1, 1}, {2, 2})};
  const SegmentVec through{{{0, 1.5}, {3, 1.5}}}, beside{{{0, 4}, {3, 4}}};
  const Offsets offsets{{through, beside}, {beside}, {through}};
  const auto trim = [&](const StockTrim& settings) {
    Offsets result = offsets;
    TrimByStockContours(result, stock, settings);
    return result;
  };
  const SegmentVec inside{{{1, 1.5}, {2, 1.5}}};
  // Cuts are clipped to the stock, and an offset with nothing left is dropped, so the indices of
  // later ones move up. With the flag in the next call, a cut that meets the stock stays whole.
  EXPECT_EQ(trim({{.gapLength = 0.1, .radius = 1}}), (Offsets{{inside}, {inside}}));
  EXPECT_EQ(trim({{.gapLength = 0.1, .radius = 1}, true}), (Offsets{{through}, {through}}));
  EXPECT_EQ(trim({{.gapLength = 0.1, .radius = 1}, false, std::pair(3.0, 5.0)}),
            (Offsets{{beside}, {inside}}));
  Offsets nothing = offsets;
  // No contours mean that there is no stock, not that it is unknown: everything goes.
  TrimByStockContours(nothing, {}, {{.gapLength = 0.1, .radius = 1}});
  EXPECT_TRUE(nothing.empty());
}

TEST(CreateHelicalSections, TakesTheBandsThatAreFreeAllRound) {
  // Free from y = 0 to 100, with a collar from 40 to 50 and a boss from 70 to 80.
  const Loops boundary{
      CreateRectangleLoop({-kTurn, 0}, {2 * kTurn, 100}), CreateRectangleLoop({-kTurn, 40}, {2 * kTurn, 50}),
      CreateRectangleLoop({1 - kTurn, 70}, {2 - kTurn, 80}), CreateRectangleLoop({1, 70}, {2, 80})};
  // One pass runs through all the bands, so what remains of it shows what the helices replace.
  // Nothing is left below 40, between 50 and 70 or above 80, not even outside the work from 10 to
  // 90.
  Offsets offsets{{{{{3, 0}, {3, 100}}}}};
  const auto sections = CreateHelicalSections(
      offsets, boundary, {.work = {10, 90}, .limits = {-1e9, 1e9}, .pitch = 4, .overlap = 0.5});
  ASSERT_EQ(sections.helices.size(), 3);
  const struct {
    double from, to;
    int rings;
  } cases[] = {{10, 40, 1}, {50, 70, 2}, {90, 80, 1}};
  // A helix makes one turn per pitch of 4 and a full ring at each end that meets an obstacle. From
  // 10 to 40 that is 7.5 + 1 turns, from 50 to 70 it is 5 + 2. The last one starts at its open
  // end, 90, and goes down to the boss.
  for (int i = 0; i < 3; ++i) {
    const SegmentVec& helix = sections.helices[i];
    EXPECT_EQ(helix.front().start, Point(0, cases[i].from));
    EXPECT_EQ(helix.back().end.y, cases[i].to);
    double turned = 0;
    for (const Segment& s : helix) turned += (s.end.x - s.start.x) / kTurn;
    EXPECT_NEAR(turned, std::abs(cases[i].to - cases[i].from) / 4 + cases[i].rings, 1e-9);
    EXPECT_EQ(SplitIntoChains(helix, kTurn).size(), 1);
  }
  std::vector<double> places;
  for (const Point& p : sections.rampPlaces) places.push_back(p.y);
  EXPECT_EQ(places, (std::vector<double>{40, 50, 70, 80}));
  // Passes remain around the boss; the collar isn't free, but that is not for the helices to decide.
  EXPECT_EQ(offsets, (Offsets{{{{{3, 40.5}, {3, 49.5}}}, {{{3, 70.5}, {3, 79.5}}}}}));

  // Where the collar's side wavers, a pass along it stays whole, and shorter ones farther off aren't needed.
  const SegmentVec wave{{{0, 41.5}, {1, 40}}, {{1, 40}, {2, 41.5}}, {{2, 41.5}, {kTurn, 41.5}}},
      dip{{{3, 39}, {4, 41.5}}, {{4, 41.5}, {5, 39}}};
  offsets = {{wave}, {dip}};
  CreateHelicalSections(offsets, boundary,
                        {.work = {10, 90},
                         .limits = {-1e9, 1e9},
                         .pitch = 4,
                         .overlap = 0.5,
                         .reach = 2,
                         .wallTrim = {.gapLength = 3, .radius = 1}});
  ASSERT_EQ(offsets.size(), 1);
  ASSERT_EQ(offsets[0].size(), 1);
  // The wave touches y = 40, where the first helix ends, at x = 1 alone. Its full length shows
  // that it wasn't split there.
  EXPECT_NEAR(GetLength(offsets[0][0]), GetLength(wave), 1e-9);

  offsets = {{{{{3, 0}, {3, 100}}}}};
  const Offsets before = offsets;
  // The longest free band is 30, just short of the 31 asked for. Without a helix the passes must
  // stay untouched, or their area would be left uncut.
  EXPECT_TRUE(
      CreateHelicalSections(offsets, boundary,
                            {.work = {10, 90}, .limits = {-1e9, 1e9}, .minimumLength = 31, .pitch = 4})
          .helices.empty());
  EXPECT_EQ(offsets, before);
  EXPECT_THROW(CreateHelicalSections(offsets, boundary, {.work = {90, 10}, .limits = {0, 1}, .pitch = 4}),
               misc::krException);
}

TEST(SortOffsets, GoesFromTheInsideOut) {
  // Two pockets, one on the seam, three rings each; the first splits into two inside.
  const double radius = 10;
  // Positions and sizes are given as lengths, but x is an angle in the plane, so it is divided by
  // the radius. The ring around x = 0 thus lies on both sides of the seam.
  const auto ring = [&](double x, double y, double size) {
    return ScaleX(CreateRectangleLoop({x - size, y - size}, {x + size, y + size}), 1 / radius);
  };
  const Offsets offsets{{ring(0, 30, 3), ring(30, 10, 5)},
                        {ring(0, 30, 2), ring(30, 10, 4)},
                        {ring(0, 30, 1), ring(28, 10, 1), ring(32, 10, 1)}};
  const auto pockets = rotary::SortOffsets(offsets, {.maxDistance = 2.5, .radius = radius});
  ASSERT_EQ(pockets.size(), 2);
  std::vector<std::vector<size_t>> regions;
  for (const auto& pocket : pockets) {
    regions.emplace_back();
    for (const auto& region : pocket) regions.back().push_back(region.size());
  }
  // The pocket at y = 10 comes first. Of its four loops one inner loop is a region by itself, and
  // the other goes together with the two around it.
  EXPECT_EQ(regions, (std::vector<std::vector<size_t>>{{1, 3}, {3}}));
  // Each cut begins where the one before it came nearest.
  const auto& cuts = pockets[1][0];
  // Neighbouring rings are 1 apart, which along x is 1 / 10 = 0.1 after scaling.
  EXPECT_NEAR(WrappedDistance(cuts[0].segments.back().end, cuts[1].segments.front().start, 0, kTurn), 0.1,
              0.05);
  for (const auto& cut : cuts) EXPECT_EQ(cut.segments.front().start, cut.segments.back().end);
}

TEST(SortOffsets, ReversesOpenPathsButTheFirst) {
  const Offsets lines{{{{{1, 0}, {0, 0}}}, {{{1, 1}, {0, 1}}}, {{{1, 2}, {0, 2}}}}};
  for (const bool mayReverse : {false, true}) {
    std::string order;
    for (const auto& pocket :
         rotary::SortOffsets(lines, {.maxDistance = 2, .radius = 10, .mayReverse = mayReverse})) {
      order += pocket[0][0].reversed ? 'r' : '-';
    }
    // All lines run from x = 1 to 0. After the first, the mill is at 0, so the second is shorter
    // to reach from its end, and then the third fits as it is.
    EXPECT_EQ(order, mayReverse ? "-r-" : "---");
  }
}

TEST(SortOffsets, DependsOnWhatIsNear) {
  const Offsets offsets{{{{{0, 0}, {1, 0}}}}, {{{{0.5, 0.5}, {0.5, 9}}}, {{{0.5, 9}, {0.5, 0.5}}}}};
  EXPECT_EQ(BuildLayerDependencies(offsets, 0.5, 1)[1].dependencies, std::vector<uint32_t>{0});
  EXPECT_TRUE(BuildLayerDependencies(offsets, 0.49, 1)[1].dependencies.empty());
  // Path 2 is path 1 run backwards and comes just as near to path 0, but begins at y = 9. So the
  // nearest distance alone doesn't make a dependency; the direction counts.
  EXPECT_TRUE(BuildLayerDependencies(offsets, 0.5, 1)[2].dependencies.empty());
  const SegmentVec triangle = PolylineToSegments({{0, 0}, {1, 0}, {1, 1}, {0, 0}});
  // Segment 1 runs from (1, 0) to (1, 1) and is split at its middle. Its second half comes first
  // and its first half last, so the loop stays closed and has four segments instead of three.
  EXPECT_EQ(StartLoopAt(triangle, 1, 0.5, false),
            PolylineToSegments({{1, 0.5}, {1, 1}, {0, 0}, {1, 0}, {1, 0.5}}));
}

TEST(CutWithLeads, ScalesAllParts) {
  CutWithLeads cut;
  // A cut without points is refused, so the points must be set before the call below.
  EXPECT_THROW(ScaleCutWithLeads(cut, 2), misc::krException);
  cut.cut.points = {{1, 1}};
  cut.leadIn = {{{2, 3}}, 0.5};
  // The factor applies to x alone: (2, 3) becomes (4, 3).
  EXPECT_EQ(ScaleCutWithLeads(cut, 2).leadIn.points, (std::vector<Point>{{4, 3}}));
}

}  // namespace
