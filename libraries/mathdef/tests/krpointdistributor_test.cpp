/*
 * Checks how an interval is divided into steps that are as long as a list of spacings allows. Each
 * spacing gives a position and the largest step there, with linear interpolation in between. The
 * internal variant may run past the end, while the scaled one shrinks its steps to hit the end
 * exactly. Random spacings and a sudden jump then test the limit step by step.
 */
#include "mathdef/krpointdistributor.h"

#include <gtest/gtest.h>

#include <random>

#include "misc/krexception.h"

namespace {

using cadcam::krPointDistributor;
using Values = std::vector<double>;

TEST(krPointDistributor, TakesTheLongestSteps) {
  const krPointDistributor::Spacing even[] = {{0, 2}}, shrinking[] = {{0, 4}, {1, 0.5}};
  EXPECT_EQ(krPointDistributor::DistributePointsInternal(0, 5, even), (Values{0, 2, 4, 6}));
  // The unscaled values end at 6, so the steps of 2 shrink by 5 / 6 to 5 / 3.
  const Values scaled = krPointDistributor::DistributePointsScaled(0, 5, even);
  ASSERT_EQ(scaled.size(), 4u);
  EXPECT_NEAR(scaled[1], 5 / 3.0, 1e-5);
  EXPECT_EQ(scaled.back(), 5);
  // The limit at the step's end counts: it falls as 4 - 3.5 * x, and x = 4 - 3.5 * x gives x = 8 /
  // 9.
  EXPECT_NEAR(krPointDistributor::DistributePointsInternal(0, 2, shrinking)[1], 8 / 9.0, 1e-12);
  EXPECT_EQ(krPointDistributor::DistributePointsScaled(0, 1, even), (Values{0, 1}));
  EXPECT_EQ(krPointDistributor::DistributePointsScaled(3, 3, even), Values{3});
  const double fixed[] = {1, 1.5};
  // Fixed values appear unchanged in the result, and the stretches between them are divided
  // separately.
  EXPECT_EQ(krPointDistributor::DistributePointsWithFixed(0, 3, even, fixed), (Values{0, 1, 1.5, 3}));
  EXPECT_THROW(krPointDistributor::DistributePointsScaled(0, 1, {}), misc::krException);
  // With an allowed distance of 0 no step could ever move forward.
  const krPointDistributor::Spacing none[] = {{0, 0}};
  EXPECT_THROW(krPointDistributor::DistributePointsScaled(0, 1, none), misc::krException);
}

TEST(krPointDistributor, NoStepIsLongerThanAllowedOnItsWay) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> distance(0.05, 2);
  for (int i = 0; i < 100; ++i) {
    std::vector<krPointDistributor::Spacing> spacing;
    for (int k = 0; k < 10; ++k) spacing.push_back({k * 1.0, distance(random)});
    const Values values = krPointDistributor::DistributePointsScaled(0, 9, spacing);
    for (size_t k = 1; k < values.size(); ++k) {
      const double step = values[k] - values[k - 1];
      ASSERT_GT(step, 0);
      for (const auto& [position, allowed] : spacing) {
        const bool isOnTheWay = position >= values[k - 1] && position < values[k];
        // The sample lies on the step: what it asks for holds from the step's start on.
        if (isOnTheWay) {
          // For a step from 2.5 to 3.4, a sample at 3 limits only the way up to it, 0.5. A sample
          // at the step's end belongs to the next step.
          EXPECT_LE(position == values[k - 1] ? step : position - values[k - 1], allowed);
        }
      }
    }
  }
}

// Moving the end by 0.03 at a time lets the last step fall differently each time. A step starting
// at 4.95 must keep to about 0.1, although ten times as much is allowed just beyond 5.
TEST(krPointDistributor, NoLastStepIsStretchedWhereTheSpacingJumpsUp) {
  const krPointDistributor::Spacing jump[] = {{0, 0.1}, {5, 0.1}, {5 + 1e-6, 1}};
  for (double end = 4; end < 12; end += 0.03) {
    const Values values = krPointDistributor::DistributePointsScaled(0, end, jump);
    EXPECT_EQ(values.back(), end);
    for (size_t k = 1; k < values.size(); ++k)
      EXPECT_LE(values[k] - values[k - 1], values[k - 1] < 5 ? 0.102 : 1.01) << end;
  }
}

}  // namespace
