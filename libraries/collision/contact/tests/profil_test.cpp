/*
 * Checks the curve and line functions of a profile against sampled distances, intersections worked
 * out by hand and inputs that must be refused. The random cases come from a fixed seed, so a
 * failure repeats. Each test builds its own curves and shares nothing with the others.
 */
#include "collision/contact/profil.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "collision/contact/fehler.h"

namespace {

using prof::Profilkurve;
using prof::Profilpunkt;

TEST(Profil, FindsTheFootOnALinesCurve) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> range(-20, 20);
  for (int run = 0; run < 500; ++run) {
    // Every fourth curve gets 0 as its last value and so has a corner.
    const Profilkurve curve{std::exp(range(random) / 4), range(random),
                            run % 4 == 0 ? 0 : std::abs(range(random))};
    const Profilpunkt point{range(random), std::abs(range(random))};
    // Corners are asked for only where the curve passes outside them.
    if (curve.GetPoint(curve.GetHeight(point.z)).r < point.r) continue;
    const auto distanceAt = [&](double z) { return (curve.GetPoint(curve.GetHeight(z)) - point).Length(); };
    double sampled = HUGE_VAL;
    // A sample can never be nearer than the true foot, so the comparison needs only one side and
    // 1e-9 for rounding.
    for (double z = -50; z < 50; z += 0.01) sampled = std::min(sampled, distanceAt(z));
    EXPECT_LT((curve.GetPoint(contactDebugSolve(point, curve)) - point).Length(), sampled + 1e-9)
        << curve.k << " " << curve.r0;
  }
}

TEST(Profil, EndsASearchThatMeetsNoNumber) {
  EXPECT_THROW(prof::contactDebugSolve({1, 1}, {NAN, 0, 2}), prof::WerkzeugFehler);
}

TEST(Profil, RefusesACurveThatOnlyApproachesALine) {
  double heights[2];
  EXPECT_THROW(prof::profileLineIntersect({0, 0, 2}, 0, 2, heights), prof::WerkzeugFehler);
  const Profilkurve curve(4, 1, 0);
  // The curve is r = 2|z - 1| and the line r = z + 1: 3z² - 10z + 3 = 0 gives 1/3 and 3.
  ASSERT_EQ(profileLineIntersect(curve, 1, 1, heights), 2);
  EXPECT_NEAR(curve.GetPoint(heights[0]).z, 1.0 / 3, 1e-12);
  EXPECT_NEAR(curve.GetPoint(heights[1]).z, 3, 1e-12);
}

TEST(Profil, NearPositionsAreStrictlyCloser) {
  const prof::Vektor up(0, 0, 1), leaning(0.6, 0, 0.8);
  // The axes are acos 0.8 = 0.64 rad apart, between the limits 0.5 and 0.7.
  EXPECT_TRUE(prof::isNearPosition(1, 0.7, {}, up, {0.9, 0, 0}, leaning));
  EXPECT_FALSE(prof::isNearPosition(1, 0.5, {}, up, {0.9, 0, 0}, leaning));
  // A distance equal to the limit no longer counts as near.
  EXPECT_FALSE(prof::isNearPosition(1, 0.7, {}, up, {1, 0, 0}, up));
  EXPECT_FALSE(prof::isNearPosition(0, 0, {}, up, {}, up));
}

}  // namespace
