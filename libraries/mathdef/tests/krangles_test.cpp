/*
 * Pins down the angle helpers and small vector functions at the places where round-off, signed
 * zeros and interval ends decide the result. Fast functions are compared with the standard library
 * over long ranges, and some results are compared bit for bit because geometry depends on them.
 * The normalizing functions differ in which end of their range they include, so those ends are
 * tested one by one. Most checks are independent calls without shared state.
 */
#include "mathdef/krangles.h"

#include <gtest/gtest.h>

#include <limits>

#include "mathdef/krtvector.h"

namespace {

using namespace mathdef;
constexpr double kTurn = 2 * kPi;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

TEST(krAngles, FastTrigonometryFollowsTheMathLibrary) {
  for (double x = -1000; x < 1000; x += 0.0371) {
    ASSERT_NEAR(FastSin(x), std::sin(x), 4e-16) << x;
    ASSERT_NEAR(FastCos(x), std::cos(x), 4e-16) << x;
    // The tangent grows without limit near its poles, so its error is measured relative to the
    // value, unlike the absolute one of sine and cosine.
    ASSERT_NEAR(FastTan(x) / std::tan(x), 1, 2e-15) << x;
  }
  for (float x = -20; x < 20; x += 0.0171f) {
    ASSERT_NEAR(FastSin(x), std::sin(x), 3e-7f) << x;
    ASSERT_NEAR(FastCos(x), std::cos(x), 3e-7f) << x;
  }
  const std::array<float, 4> angles = {-4, -0.5f, 0.5f, 2.5f};
  for (int lane = 0; lane < 4; ++lane) {
    // No tolerance here: a lane must give the same value as the scalar function, so that code can
    // switch between them.
    EXPECT_EQ(SinPacked(angles)[lane], FastSin(angles[lane]));
    EXPECT_EQ(CosPacked(angles)[lane], FastCos(angles[lane]));
  }
}

// Bits that tool and mesh geometry relies on.
TEST(krAngles, FastTrigonometryHasKnownBits) {
  EXPECT_EQ(FastCos(0.0), 1);
  // std::sin would keep the sign of the negative zero; FastSin drops it.
  EXPECT_FALSE(std::signbit(FastSin(-0.0)));
  // kPi / 2 is not exactly a quarter turn as a double, and the tiny rest has to come through
  // unrounded.
  EXPECT_EQ(FastCos(kPi / 2), 6.123233995736766e-17);
  EXPECT_EQ(FastSin(kPi), 1.2246467991473532e-16);
  EXPECT_EQ(CosDeg(60.0), 0.5000000000000001);
  EXPECT_EQ(SinDeg(30.0), 0.49999999999999994);
  for (const double degrees : {90.0, -90.0, 270.0, -270.0}) EXPECT_EQ(CosDeg(degrees), 0);
  for (const float degrees : {180.f, -180.f, 360.f, -360.f}) EXPECT_EQ(SinDeg(degrees), 0);
  // The exact zeros end within one turn: 450 is 90 plus a full turn, yet its cosine is not 0.
  EXPECT_NE(CosDeg(450.0), 0);
}

TEST(krAngles, InverseFunctionsClamp) {
  EXPECT_EQ(SafeAcos(1.0000001), 0);
  EXPECT_EQ(SafeAcos(-1.0000001), kPi);
  EXPECT_EQ(SafeAsin(-2), -kPi / 2);
  // The second argument widens the clamp. 0.9999 is within 0.001 of 1 and counts as 1, where the
  // plain arc cosine would give about 0.014.
  EXPECT_EQ(SafeAcos(0.9999, 0.001), 0);
  EXPECT_EQ(SafeAtan2(0, -0.0), kPi);
  EXPECT_EQ(SafeAtan2(-0.0, -0.0), -kPi);
  // std::atan2 would return -kPi for this negative zero. A change to a plain call would flip the
  // sign of directions along negative x.
  EXPECT_EQ(SafeAtan2(-0.0, -5), kPi);
  EXPECT_EQ(SafeAtan2(-0.0, 5), 0);
  EXPECT_EQ(SafeAtan2(-3, 0), -kPi / 2);
}

TEST(krAngles, BringsAnglesIntoOneTurn) {
  // The function changes its argument in place, so the lambda hands back its own changed copy.
  const auto turned = [](double angle) { return NormalizeAngle2Pi(angle), angle; };
  // A full turn stays as it is, while NormalizeAngle360 below brings 720 to 0. Code that needs a
  // half-open range can't rely on the radian version.
  EXPECT_EQ(turned(kTurn), kTurn);
  EXPECT_EQ(turned(-0.5), kTurn - 0.5);
  EXPECT_NEAR(turned(1e6 * kTurn + 1), 1, 1e-8);
  EXPECT_LE(turned(-1e300), kTurn);
  EXPECT_EQ(turned(kInfinity), kInfinity);
  const auto degrees = [](double angle) { return NormalizeAngle360(angle), angle; };
  EXPECT_EQ(degrees(-90), 270);
  EXPECT_EQ(degrees(720), 0);
  // Adding 360 to -1e-20 rounds to 360 itself, which then has to become 0.
  EXPECT_EQ(degrees(-1e-20), 0);
}

TEST(krAngles, PeriodicValuesStayInTheirInterval) {
  EXPECT_EQ(WrapToNearest(0, 3 * kPi, kTurn), -kPi);
  // kPi and -kPi are equally near to 0. The tie goes to the lower one here, but to the upper one
  // in NormalizeAngleSigned.
  EXPECT_EQ(WrapToNearest(0, kPi, kTurn), -kPi);
  EXPECT_EQ(NormalizeAngleSigned(kPi), kPi);
  EXPECT_EQ(NormalizeAngleSigned(-kPi), kPi);
  EXPECT_NEAR(NormalizeAngleSigned(7), 7 - kTurn, 1e-15);
  EXPECT_NEAR(NormalizeAngleSigned(-0.5), -0.5, 1e-15);
  EXPECT_NEAR(AngleDistance(0.1, kTurn - 0.1), 0.2, 1e-15);
  EXPECT_EQ(AngleDistance(0, kPi), kPi);
  EXPECT_EQ(AngleDifferenceCCW(0.5, 1), 0.5);
  EXPECT_NEAR(AngleDifferenceCCW(1, 0.5), kTurn - 0.5, 1e-15);
  EXPECT_EQ(PositiveModulo(-1, 360), 359);
  EXPECT_EQ(PositiveModulo(359.5, 360), 359.5);
  EXPECT_EQ(PositiveModulo(-1e-20, 360), 0);
  for (double a = -9; a < 9; a += 0.37) {
    // The closest double under the start of the range is the hard case: one turn more can round to
    // a + kTurn, which the wrapped value must not reach.
    const double below = std::nextafter(a, -kInfinity);
    for (const double b : {below, a, a + kTurn, a - 3 * kTurn, a + 1}) {
      const double wrapped = WrapAngleFrom(a, b);
      EXPECT_GE(wrapped, a);
      EXPECT_LT(wrapped, a + kTurn);
      EXPECT_GE(AngleDifferenceCCW(a, b), 0);
      // The difference, unlike the wrapped angle, may come out as a full turn.
      EXPECT_LE(AngleDifferenceCCW(a, b), kTurn);
    }
  }
}

TEST(krAngles, RangesRunCounterClockwise) {
  // The range runs from 270 degrees through 0 to 90, so its start may be greater than its end.
  EXPECT_TRUE(IsAngleInRange(0, 1.5 * kPi, 0.5 * kPi));
  EXPECT_FALSE(IsAngleInRange(kPi, 1.5 * kPi, 0.5 * kPi));
  EXPECT_TRUE(IsAngleInRange(0.5 * kPi + kTurn, 1.5 * kPi, 0.5 * kPi));
  // Equal ends mean a range of one angle, not a full turn.
  EXPECT_TRUE(IsAngleInRange(1, 1, 1));
  EXPECT_FALSE(IsAngleInRange(1.1, 1, 1));
}

TEST(krAngles, MeasuresAnglesBetweenDirections) {
  using Point = cadcam::krTPoint3d<double>;
  EXPECT_EQ(GetClockwiseAngleDeg({1, 0}, {0, 1}), 270);
  // The exact angle is so close to 360 that it rounds to it, yet the result must stay below.
  EXPECT_LT(GetClockwiseAngleDeg({1, 0}, {1, 1e-20}), 360);
  EXPECT_EQ(GetPolarAngleDeg({0, -2}), 270);
  EXPECT_EQ(GetAngle3d({1, 0, 0}, {-1, 0, 0}), kPi);
  EXPECT_NEAR(GetAngle3d({1e-30, 0, 0}, {0, 1e-30, 0}), kPi / 2, 1e-15);

  const Point x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  EXPECT_EQ(GetAngInRad(x, y, z), kPi / 2);
  // The normal decides the sign: seen from the other side, the same quarter turn is negative.
  EXPECT_EQ(GetAngInRad(x, y, -z), -kPi / 2);
  EXPECT_EQ(GetAngInRad(x, x, z), 0);
  EXPECT_EQ(GetAngInRad(x, -x, z), kPi);
  const std::pair<std::array<Point, 3>, const wchar_t*> faults[] = {
      {{Point(), y, z}, L"first vector length is 0."},
      {{x, Point(), z}, L"second vector length is 0."},
      {{x, y, Point()}, L"normal vector length is 0."},
      {{x, y, x}, L"normal vector paralel with first vector."},
      {{x, y, y}, L"normal vector paralel with second vector."},
  };
  for (const auto& [vectors, text] : faults) {
    try {
      GetAngInRad(vectors[0], vectors[1], vectors[2]);
      // Reached when the call returns without an exception, which would otherwise pass unnoticed.
      ADD_FAILURE();
    } catch (const misc::krException& e) {
      EXPECT_EQ(e.GetMessage(), misc::krstring(L"Internal Error: ") + text + L" (function GetAngInRad)");
    }
  }
}

TEST(krAngles, RoundsHalvesAwayFromZero) {
  // -7.5 / 5 is -1.5, which goes to -2 and so to -10. Adding a half and rounding down would give
  // -5.
  EXPECT_EQ(RoundToNearestMultiple(-7.5, 5), -10);
  EXPECT_EQ(RoundToNearestMultiple(7.4, 5), 5);
  EXPECT_EQ(RoundToNearestMultiple(0, 5), 0);
}

TEST(krAngles, RoundOffGrowsWithScaleAndValue) {
  EXPECT_EQ(RoundOffTolerance(0, 5), 0);
  // The scale times the root of scale, value and machine epsilon: 4 * sqrt(36 * 2.2e-16), about
  // 3.6e-7.
  EXPECT_NEAR(RoundOffTolerance(4, 9), 4 * std::sqrt(4 * 9 * 2.220446049250313e-16), 1e-15);
}

TEST(krAngles, IntervalTestsTakeOrLeaveTheirEnds) {
  EXPECT_TRUE(is_within(1 - 1e-13, 1, 2));
  EXPECT_TRUE(is_within(2 + 1e-13, 1, 2));
  // Leaving out an end moves the limit inwards by the tolerance, so a value just inside is refused
  // too.
  EXPECT_FALSE(is_within(1 + 1e-13, 1, 2, false));
  EXPECT_FALSE(is_within(2 - 1e-13, 1, 2, true, false));
  EXPECT_TRUE(is_within(1.5, 1, 2, false, false));
  EXPECT_FALSE(is_within(2.2, 1, 2, true, true, 0.1));
}

TEST(krTVector, NormalizesAboveItsTolerance) {
  EXPECT_EQ(krTVector3<double>(1e-13, 0, 0).Normalized(), krTVector3<double>());
  EXPECT_EQ(krTVector3<double>(2e-12, 0, 0).Normalized(), krTVector3<double>(1, 0, 0));
  // Division by zero gives 1e308 in both coordinates, whatever they were, instead of infinity.
  EXPECT_EQ(krTVector2<double>(3, 4) / 0.0, krTVector2<double>(1e308, 1e308));
  EXPECT_EQ(krTVector2<float>(3, 4) / 2.f, krTVector2<float>(1.5f, 2));
}

TEST(krTVector, OrthonormalPairsMakeARightHandedFrame) {
  using Vector = krTVector3<double>;
  Vector first, second;
  GetOrthonormalPair(first, second, {0, 0, 1}, true);
  EXPECT_EQ(first, Vector(-1, 0, 0));
  EXPECT_EQ(second, Vector(0, -1, 0));
  GetOrthonormalPair(first, second, {0, 3, 0}, false);
  EXPECT_EQ(first, Vector(0, 0, -1));
  EXPECT_EQ(second, Vector(-1, 0, 0));
  for (const Vector& direction : {Vector(1, 2, 3), Vector(-4, 1, 0.1), Vector(0, 0, -2)}) {
    GetOrthonormalPair(first, second, direction, false);
    // The triple product is 1 for unit vectors that make a right-handed frame with the direction
    // and -1 for a left-handed one.
    EXPECT_NEAR(first.Cross(second).Dot(direction.Normalized()), 1, 1e-15);
  }
}

}  // namespace
