/*
 * Checks that a profile meets its samples without overshooting between them, and that a periodic
 * one, whose x is an angle, closes without a kink.
 */
#include "toolpathstrategies/multiblade/tilting/krmonotoneprofile.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

TEST(MonotoneProfile, RisesWhereItsSamplesDo) {
  const std::vector<krMonotoneProfile::krSample> samples{{0, {0, 1}}, {1, {0.2, 1}}, {2, {0.3, 0.5}},
                                                         {3, {3, 0}}, {5, {3.1, 0}}, {6, {3.2, -2}}};
  const krMonotoneProfile profile(samples);
  for (const auto& sample : samples) EXPECT_LT((profile.GetValue(sample.t) - sample.value).Length(), 1e-12);
  for (double t = 1; t < 6; t += 0.01) {
    // Over these samples x never falls and y never rises, so a curve that swings past a sample
    // shows up as a step the wrong way.
    const auto step = profile.GetValue(t + 0.01) - profile.GetValue(t);
    EXPECT_GT(step.x, -1e-12) << t;
    EXPECT_LT(step.y, 1e-12) << t;
  }
  EXPECT_EQ(profile.GetValue(4).y, 0);  // flat between equal values
  EXPECT_EQ(krMonotoneProfile({{1, {2, 3}}}).GetValue(7), krMonotoneProfile::Value(2, 3));
}

TEST(MonotoneProfile, GoesOnRoundThePeriod) {
  constexpr double kPi = std::numbers::pi;
  // The azimuth turns once on the way.
  const krMonotoneProfile profile({{0, {3, 0}}, {2, {5 - 2 * kPi, 0.1}}, {5, {7 - 2 * kPi, 0}}, {8, {3, 0}}},
                                  8);
  const auto start = profile.GetValue(0), end = profile.GetValue(8);
  // The raw step from 3 to 5 - 2 * kPi is about -4.28, but counts as +2; the three steps add up to
  // one turn.
  EXPECT_NEAR(end.x - start.x, 2 * kPi, 1e-12);
  const auto before = end - profile.GetValue(8 - 1e-6), after = profile.GetValue(1e-6) - start;
  // Over steps of 1e-6 this lets the slopes on both sides of the seam differ by 0.001 at most.
  EXPECT_NEAR(before.x, after.x, 1e-9);
}

}  // namespace
