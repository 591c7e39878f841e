/*
 * Checks distances, intersections, unwrapping, validation and loop rotation on the plane whose x
 * repeats after a turn. Fixed cases sit mostly at the seam and at the limits of the tolerances,
 * while random segments are compared with dense sampling. Validation is judged by the text of its
 * exception, so rewording a message in ValidateToolpath breaks a test here.
 */
#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace kr::Rotary;
using namespace kr::Rotary::Geometry;

TEST(WrappedPlane, DistancesTakeTheShorterWayRound) {
  const struct {
    Point p, q;
    double distance;
  } cases[] = {
      {{0.1, 1}, {6.2, 1}, kTurn - 6.1},
      {{6.2, 1}, {0.1, 1}, kTurn - 6.1},
      {{1, 0}, {1 + 3 * kTurn, 2}, 2},
      {{-0.5, 0}, {0.5, 0}, 1},
  };
  for (const auto& c : cases) {
    EXPECT_NEAR(WrappedDistance(c.p, c.q, 0, kTurn), c.distance, 1e-12);
    // Only the width of the window counts, so starting it at 5 changes nothing. From 0.1 to 6.2
    // the direct way is 6.1, the way over the seam about 0.183.
    EXPECT_NEAR(WrappedDistance(c.p, c.q, 5, 5 + kTurn), c.distance, 1e-12);
  }
}

TEST(WrappedPlane, SegmentsComeNearestWhereSamplesDo) {
  std::mt19937 random(5);
  // Whole numbers from 0 to 12 let parallel, touching and zero-length segments turn up often; the
  // fixed seed repeats them on each run.
  const auto number = [&] { return static_cast<double>(random() % 13); };
  for (int round = 0; round < 2000; ++round) {
    // Lengths down to 1e-4: what counts as parallel must not depend on them.
    const double scale = std::pow(10, -(round % 5));
    const auto point = [&] { return Point(number(), number()) * scale; };
    const Segment a{point(), point()}, b{point(), point()};
    if (a.start == a.end || b.start == b.end) continue;
    const auto [s1, s2, isParallel] = a.Closest(b);
    const double distance = Distance(a.GetPoint(s1), b.GetPoint(s2));
    double sampled = 1e308;
    for (int i = 0; i <= 50; ++i) {
      sampled = std::min(sampled, ClosestPointParameter(b, a.GetPoint(i / 50.0)).squaredDistance);
    }
    EXPECT_LE(distance, std::sqrt(sampled) + 1e-12 * scale);
    // Samples lie a fiftieth of a's length apart, so they can't miss the true distance by more
    // than that.
    EXPECT_GE(distance, std::sqrt(sampled) - SegmentLength(a) / 50);
    // The cross product of these grid vectors is a whole number times scale squared, so anything
    // below 1e-9 of that is only rounding.
    EXPECT_EQ(isParallel, (a.end - a.start).Cross(b.end - b.start) == 0 * scale ||
                              std::abs((a.end - a.start).Cross(b.end - b.start)) < 1e-9 * scale * scale);
    EXPECT_TRUE(SegmentsIntersect(a, b) || distance > 0);
    EXPECT_FALSE(SegmentsIntersect(a, b) && distance > 1e-5);
  }
  // One segment without a length acts as a point: (1, 1) falls on the middle of the other. Two of
  // them leave nothing to project on.
  const Segment nothing{{1, 1}, {1, 1}};
  EXPECT_EQ(nothing.Closest({{0, 0}, {2, 0}}).s2, 0.5);
  EXPECT_THROW(nothing.Closest(nothing), misc::krException);
}

TEST(WrappedPlane, LoopsUnwrapAcrossTheSeam) {
  const SegmentVec loop = PolylineToSegments({{6.2, 1}, {0.1, 2}, {0.2, 2}});
  // The second segment starts a turn below the end of the first, which lifts all that follows by
  // kTurn. The third has no length and adds no point.
  const SegmentVec jump{{{6, 1}, {kTurn, 1}}, {{0, 1}, {0.1, 2}}, {{0.1, 2}, {0.1, 2}}, {{0.1, 2}, {6, 1}}};
  EXPECT_EQ(UnwrapLoopToPolyline(loop, kTurn).size(), 3);
  const auto points = UnwrapLoopToPolyline(jump, kTurn);
  ASSERT_EQ(points.size(), 4);
  EXPECT_NEAR(points[2].x, kTurn + 0.1, 1e-12);
  EXPECT_NEAR(points[3].x, kTurn + 6, 1e-12);
  EXPECT_EQ(GetPeriodRange(jump, kTurn), std::pair(0, 1));
  EXPECT_EQ(GetPeriodRange(Loops{jump, {{{-1, 0}, {1, 0}}}}, kTurn), std::pair(-1, 1));
  EXPECT_EQ(GetPeriodRange(Loops{}, kTurn), std::pair(0, 0));
}

std::string GetError(const Offsets& offsets) {
  try {
    ValidateToolpath(offsets, 2, 0.01);
  } catch (const misc::krException& exception) {
    return misc::ToNarrowString(exception.GetMessage());
  }
  return "";
}

TEST(WrappedPlane, ValidationFindsTheFirstFault) {
  const auto makeOffsets = [](const std::vector<Point>& points) {
    return Offsets{{PolylineToSegments(points)}};
  };
  // At radius 2 an end at x = 0.0025 lies 0.005 from the start: within the tolerance of 0.01, yet
  // not closed. An end 0.01 away passes as an open line.
  const struct {
    Offsets offsets;
    std::string error;
  } cases[] = {
      {{}, ""},
      {makeOffsets({{0, 1}, {3, 1}, {kTurn, 1}}), ""},
      {makeOffsets({{0, 0}, {0.007, 0}, {0.002, 0}}), ""},  // too short to matter
      {makeOffsets({{0, 0}, {1, 0}, {1, 1}, {0, 0.01}}), ""},
      {{{}}, "offset instance cannot be empty"},
      {{{{}}}, "loop instance cannot be empty"},
      {makeOffsets({{0, 0}, {1, 0}, {1, 1}, {0.0025, 0}}),
       "closed loops must be closed. Found loop with front = 0 0, back = 0.005 0, separation = 0.005, length "
       "= "
       "3.41245, tolerance =0.01"},
      {makeOffsets({{0, 0}, {1, 0}, {1, 0}, {1, 1}}), "segment instance may not be zero length"},
      {{{{{{0, 0}, {1, 0}}, {{1, 0.5}, {2, 0.5}}}}}, "Segments should be continuous"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetError(c.offsets), c.error.empty() ? "" : "kr::Rotary::ValidateToolpath: " + c.error);
  }
}

TEST(WrappedPlane, RingsRoundWidePartsAreClosed) {
  for (int i = 0; i < 1000; ++i) {
    const double start = 0.006 * i;
    for (const double radius : {0.1, 650.0, 2000.0}) {
      const auto validate = [&](double end) {
        ValidateToolpath({{PolylineToSegments({{start, 1}, {start + 2, 5}, {end, 1}})}}, radius, 0.01);
      };
      ASSERT_NO_THROW(validate(start + kTurn)) << start << " " << radius;
      // This end misses by 1e-8 in length at each radius, while the allowance for rounding is at
      // most 2e-9, at radius 2000.
      ASSERT_THROW(validate(start + kTurn + 1e-8 / radius), misc::krException) << start << " " << radius;
    }
  }
}

TEST(WrappedPlane, ClosedLinesStartAnywhere) {
  const std::vector<Point> square{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}},
      ring{{0, 0}, {2, 0}, {4, 1}, {kTurn, 0}};
  EXPECT_EQ(RotateAndSplitClosedLoopOnWrappedXSpace(square, 6, 0),
            (std::vector<Point>{{1, 1}, {0, 1}, {0, 0}, {1, 0}, {1, 1}}));
  EXPECT_EQ(RotateAndSplitClosedLoopOnWrappedXSpace(ring, 1, 0.5),
            (std::vector<Point>{{3, 0.5}, {4, 1}, {kTurn, 0}, {2 + kTurn, 0}, {3 + kTurn, 0.5}}));
  // Factor 1 on the last edge begins at its end, which is also the first point, so (0, 0) comes
  // twice.
  EXPECT_EQ(RotateAndSplitClosedLoopOnWrappedXSpace(square, 3, 1),
            (std::vector<Point>{{0, 0}, {0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}}));
  EXPECT_THROW(RotateAndSplitClosedLoopOnWrappedXSpace(square, 0, 1.5), misc::krException);
  EXPECT_THROW(RotateAndSplitClosedLoopOnWrappedXSpace({{0, 0}}, 0, 0), misc::krException);
}

}  // namespace
