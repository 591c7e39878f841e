/*
 * Checks the planar arc, whose angles are in degrees: its constructors, bounding box, reversal and
 * refusal of bad values. Two rules run through the cases. End points that the caller passes are
 * returned as given, not recomputed from center, radius and angles, and a refused change leaves
 * the arc as it was.
 */
#include "cadcam/geometry/kr2darc.h"

#include <gtest/gtest.h>

#include <random>

#include "misc/krrangeexception.h"
#include "misc/tests/getexception.h"

namespace {

using misc::GetExceptionMessage;
using Arc = cadcam::kr2dArc<double>;
using Point = cadcam::krTPoint2d<double>;

TEST(kr2dArc, QuarterAndItsReverse) {
  Arc arc({0, 0}, 1, 0, 90);
  EXPECT_EQ(arc.GetStartPoint(), Point(1, 0));
  EXPECT_EQ(arc.GetEndPoint(), Point(0, 1));
  EXPECT_DOUBLE_EQ(arc.GetLength(), std::acos(-1) / 2);
  EXPECT_FALSE(arc.IsClockwise());
  // Taken before reversing, because the same points must give the same box in either direction.
  const auto box = arc.GetBoundingBox();

  arc.Reverse();
  EXPECT_EQ(arc.GetStartPoint(), Point(0, 1));
  EXPECT_EQ(arc.GetEndPoint(), Point(1, 0));
  EXPECT_EQ(arc.GetStartAngle(), 90);
  EXPECT_EQ(arc.GetSweepAngle(), -90);
  EXPECT_TRUE(arc.IsClockwise());
  EXPECT_EQ(arc.GetBoundingBox(), box);
}

// A start angle plus a sweep is rounded, so a Reverse that merely adds and later subtracts could
// miss the first value in its last bits.
TEST(kr2dArc, ReversingTwiceRestoresEveryBit) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> start(0, 360), sweep(-360, 360);
  for (int i = 0; i < 1000; ++i) {
    // The two distributions also supply center and radius here; just the last two arguments are
    // used as angles.
    const Arc arc({start(random), sweep(random)}, start(random), start(random), sweep(random));
    Arc twice = arc;
    twice.Reverse();
    // A reversed arc starts at the old end, wrapped into [0, 360): 300 with a sweep of 90 gives
    // 30, not 390.
    EXPECT_GE(twice.GetStartAngle(), 0);
    EXPECT_LT(twice.GetStartAngle(), 360);
    twice.Reverse();
    EXPECT_EQ(twice.GetStartAngle(), arc.GetStartAngle());
    EXPECT_EQ(twice.GetSweepAngle(), arc.GetSweepAngle());
    EXPECT_EQ(twice.GetStartPoint(), arc.GetStartPoint());
    EXPECT_EQ(twice.GetEndPoint(), arc.GetEndPoint());
  }
}

TEST(kr2dArc, BoxHoldsTheSampledArcTightly) {
  const double cases[][2] = {{0, 360},    {30, -360}, {45, 90},   {10, 20},   {350, 20},
                             {360, -360}, {200, 340}, {90, -300}, {300, 270}, {180, -1}};
  for (const auto& [start, sweep] : cases) {
    SCOPED_TRACE(testing::Message() << start << " " << sweep);
    const Arc arc({3, -4}, 2, start, sweep);
    cadcam::kr2dBoundingBox<double> sampled;
    // Steps are at most 0.01 degrees, so the samples miss an extreme point by at most 2 * (1 -
    // cos(0.005 degrees)), about 8e-9 and well within 1e-7.
    for (int i = 0; i <= 36000; ++i) {
      const double angle = (start + sweep * i / 36000) * std::acos(-1) / 180;
      sampled.Extend({3 + 2 * std::cos(angle), -4 + 2 * std::sin(angle)});
    }
    // Turn 0 checks the arc as built and turn 1 its reverse, against the same samples.
    for (Arc both = arc; const int turn : {0, 1}) {
      const auto box = both.GetBoundingBox();
      EXPECT_NEAR(box.min.x, sampled.min.x, 1e-7) << turn;
      EXPECT_NEAR(box.min.y, sampled.min.y, 1e-7) << turn;
      EXPECT_NEAR(box.max.x, sampled.max.x, 1e-7) << turn;
      EXPECT_NEAR(box.max.y, sampled.max.y, 1e-7) << turn;
      both.Reverse();
    }
  }
}

// Clockwise sweeps are negative: from 0 to 90 degrees it is 90, or 90 - 360 = -270 clockwise.
// Equal ends give 0 counterclockwise but a full -360 clockwise.
TEST(kr2dArc, ThroughTwoPointsAroundACenter) {
  const struct {
    Point start, end;
    bool clockwise;
    double sweep;
  } cases[] = {{{1, 0}, {0, 1}, false, 90},  {{1, 0}, {0, 1}, true, -270}, {{0, 1}, {1, 0}, false, 270},
               {{0, 1}, {1, 0}, true, -90},  {{1, 0}, {1, 0}, false, 0},   {{1, 0}, {1, 0}, true, -360},
               {{-1, 0}, {1, 0}, true, -180}};
  for (const auto& c : cases) {
    const Arc arc({0, 0}, c.start, c.end, c.clockwise);
    EXPECT_DOUBLE_EQ(arc.GetSweepAngle(), c.sweep);
    EXPECT_DOUBLE_EQ(arc.GetRadius(), 1);
  }
  // The distances from the center differ by about 5e-15. That is accepted, yet one radius can't
  // reproduce both ends, so they have to be kept.
  const Point start(0.1 + 0.2, 0.4), end(0.5 * (1 + 1e-14), 0);
  const Arc arc({0, 0}, start, end, true);
  EXPECT_EQ(arc.GetStartPoint(), start);
  EXPECT_EQ(arc.GetEndPoint(), end);
  EXPECT_EQ(GetExceptionMessage([] { Arc({0, 0}, {1, 0}, {0, 1.001}, false); }),
            L"Provided start/end points to Arc constructor are in different distance from center.");
}

TEST(kr2dArc, TakesExpectedEndsExactly) {
  // The angles put the start at (2, 1). The passed one is 1e-13 off and is kept, while an end that
  // is 0.1 off is refused below.
  const Point start(2, 1 + 1e-13), end(1, 2);
  const Arc arc({1, 1}, 1, 0, 90, start, end);
  EXPECT_EQ(arc.GetStartPoint(), start);
  EXPECT_EQ(arc.GetEndPoint(), end);
  EXPECT_EQ(GetExceptionMessage([] { Arc({1, 1}, 1, 0, 90, {2, 1}, {1, 2.1}); }),
            L"cadcam::kr2dArc<double>::kr2dArc: Arc end points are in conflict with other data.");
}

TEST(kr2dArc, RefusedValuesChangeNothing) {
  Arc arc({1, 2}, 3, 10, 20);
  arc.Reverse();
  const Point start = arc.GetStartPoint();
  EXPECT_EQ(GetExceptionMessage([&] { arc.Set({0, 0}, -1, 0, 0); }),
            L"Given value (-1.000000) is less than allowed min value (0.000000)");
  EXPECT_THROW(arc.Set({0, 0}, 1, 361, 0), misc::krRangeException<double>);
  // NaN compares false with both limits, so it would slip through a check that looks for values
  // below or above the range.
  EXPECT_THROW(arc.Set({0, 0}, 1, 360, std::nan("")), misc::krRangeException<double>);
  EXPECT_THROW(arc.SetSweepAngle(-361), misc::krRangeException<double>);
  EXPECT_EQ(arc.GetCenter(), Point(1, 2));
  EXPECT_EQ(arc.GetStartAngle(), 30);
  EXPECT_EQ(arc.GetSweepAngle(), -20);
  EXPECT_EQ(arc.GetStartPoint(), start);

  // The end is now at 30 + 60 = 90 degrees, straight above the center: (1, 2 + 3).
  arc.SetSweepAngle(60);
  EXPECT_EQ(arc.GetStartAngle(), 30);
  EXPECT_EQ(arc.GetEndPoint(), Point(1, 5));
}

}  // namespace
