/*
 * Checks how a tool's placement changes during a move: the point goes in a straight line while the
 * axis turns at an even rate. Opposite axes are refused, since they don't settle in which plane to
 * turn.
 */
#include "collision/primitives/krdynamicpos.h"

#include <gtest/gtest.h>

#include <numbers>

#include "collision/primitives/krcollcoreexception.h"

namespace cc {
namespace {

using Point = krStaticPos::Point;

TEST(DynamicPos, InterpolatesAndRefusesOppositeAxes) {
  const krDynamicPos move({{0, 0, 0}, {0, 0, 2}, {1, 0, 0}}, {{4, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  const double half = std::sqrt(0.5);
  // Axes needn't have length 1: the start axis of length 2 has no more weight than the end axis.
  EXPECT_LT(Distance(move.GetPositionAt(0.5).axis, {half, 0, half}), 1e-15);
  EXPECT_EQ(move.GetSubMove(0.25, 0.75).GetEnd().point, Point(3, 0, 0));
  EXPECT_EQ(move.GetEndAxisPoint(10), Point(14, 0, 0));
  EXPECT_THROW(krDynamicPos({{}, {0, 0, 1}, {1, 0, 0}}, {{}, {0, 0, -1}, {1, 0, 0}}), CollCoreException);
}

TEST(DynamicPos, TurnsEvenly) {
  const auto lean = [](double degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    return Point(std::sin(angle), 0, std::cos(angle));
  };
  // Two thirds of the way along the chord the axis would lean by 40.9 degrees.
  const krDynamicPos move({{}, lean(0), {0, 1, 0}}, {{3, 0, 0}, lean(60), {0, 1, 0}});
  const krStaticPos there = move.GetPositionAt(2.0 / 3);
  EXPECT_LT(Distance(there.axis, lean(40)), 1e-15);
  EXPECT_LT(Distance(there.reference, {0, 1, 0}), 1e-15);
  // The second half leans from 30 to 60 degrees, so its own middle is at 45.
  EXPECT_LT(Distance(move.GetSubMove(0.5, 1).GetPositionAt(0.5).axis, lean(45)), 1e-15);
  // A round tool may have its reference along the axis.
  const krDynamicPos round({{}, lean(0), lean(0)}, {{}, lean(60), lean(0)});
  EXPECT_LT(Distance(round.GetPositionAt(0.25).axis, lean(15)), 1e-15);
}

}  // namespace
}  // namespace cc
