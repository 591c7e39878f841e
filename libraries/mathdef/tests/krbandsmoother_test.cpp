/*
 * Runs the band smoothers on lists of samples that hold an x, a lower and an upper limit and a
 * value. The smoothers change the values in place, so the tests copy a band first where they need
 * the original or several results. Three tests draw their bands from MakeRandomBand, and
 * ExpectInside checks values against limits. SmoothLinearPlainly is a slow reference that
 * SmoothBandLinear has to match, while the remaining tests use small bands whose outcome can be
 * worked out by hand.
 */
#include "mathdef/krbandsmoother.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

using namespace RotConfSpace;

constexpr double kTolerance = 1e-9;

// A band round a random walk, with steps of up to 1 in x. Some samples are pinned, some repeat an x.
krBand MakeRandomBand(std::mt19937& random, bool hasSpecials) {
  std::uniform_real_distribution<double> unit(0, 1);
  krBand band;
  double x = 3, middle = 0;
  for (int i = 0; i < 60; ++i) {
    const double width = hasSpecials && unit(random) < 0.1 ? 0 : 0.2 + unit(random);
    // The value lies within half a width of the middle, so a new band starts inside its limits. A
    // width of 0 pins it.
    band.push_back({x, middle - width, middle + width, middle + width * (unit(random) - 0.5), false});
    // Without specials x grows by at least 0.01, which SmoothLinearPlainly needs because it
    // divides by distances. With them about one sample in ten shares its x with the next.
    if (!hasSpecials || unit(random) > 0.1) x += 0.01 + unit(random);
    middle += unit(random) - 0.5;
  }
  return band;
}

// A failed ASSERT leaves this function but not the test, so a bad band is reported once and the
// caller goes on.
void ExpectInside(const krBand& band) {
  for (const krBandSample& sample : band) {
    ASSERT_GE(sample.value, sample.lower - kTolerance) << "at " << sample.x;
    ASSERT_LE(sample.value, sample.upper + kTolerance) << "at " << sample.x;
  }
}

TEST(krBandSmoother, CurvesStayInTheBand) {
  std::mt19937 random(5);
  for (int i = 0; i < 300; ++i) {
    const krBand band = MakeRandomBand(random, false);
    for (const double length : {kUnlimitedBandLength, 5.0}) {
      krBand line = band, smooth = band, bothWays = band;
      SmoothBandLinear(line, length, i % 2 == 0);
      ExpectInside(line);
      SmoothBandParabolic(smooth, 0.9, 1, length);
      ExpectInside(smooth);
      SmoothBandBothWays(bothWays, 5);
      ExpectInside(bothWays);
    }
  }
}

// The rule itself: from each corner, the slopes that pass through the band are looked at sample by sample.
void SmoothLinearPlainly(krBand& band, double maxLength, bool prefersLower) {
  for (size_t anchor = 0, next; anchor + 1 < band.size(); anchor = next) {
    const krBandSample from = band[anchor];
    // The slopes from the corner that pass through all samples so far. From value 0 at x = 0, the
    // limits -1 to 1 at x = 1 and 1 to 4 at x = 2 leave 0.5 to 1.
    double lowest = -1e308, highest = 1e308;
    size_t lowestAt = 0, highestAt = 0, j = anchor + 1;
    bool endsLow = prefersLower;
    for (; j < band.size(); ++j) {
      const double distance = band[j].x - from.x;
      const double low = (band[j].lower - from.value) / distance,
                   high = (band[j].upper - from.value) / distance;
      // The sample next to the corner is taken even if it is too far away. It sets both lowestAt
      // and highestAt, so the next corner lies beyond this one and the outer loop ends.
      if (distance > maxLength && j > anchor + 1) break;
      if (low > highest || lowest > high) {
        // A sample above the reachable slopes makes the line follow the highest one, a sample
        // below them the lowest. If the example goes on with 5 to 6 at x = 4, its low slope of
        // 1.25 exceeds 1, and the line turns at x = 1 with value 1.
        endsLow = low <= highest;
        break;
      }
      if (low > lowest) lowest = low, lowestAt = j;
      if (high < highest) highest = high, highestAt = j;
    }
    // The corner goes back to the sample that set the limiting slope, not to the last one that
    // fitted. The samples after it are looked at again from there.
    next = j == band.size() ? j - 1 : endsLow ? lowestAt : highestAt;
    // The last line has nothing to turn for. It takes the middle of its slopes if the length is
    // unlimited, otherwise the preferred limit.
    const double slope = j < band.size()                     ? (endsLow ? lowest : highest)
                         : maxLength == kUnlimitedBandLength ? (lowest + highest) / 2
                         : prefersLower                      ? lowest
                                                             : highest;
    for (size_t k = anchor + 1; k <= next; ++k) band[k].value = from.value + slope * (band[k].x - from.x);
  }
}

TEST(krBandSmoother, LinesTurnWhereTheyHaveTo) {
  std::mt19937 random(7);
  for (int i = 0; i < 2000; ++i) {
    const krBand band = MakeRandomBand(random, false);
    for (const double length : {kUnlimitedBandLength, 6.0}) {
      krBand line = band, expected = band;
      SmoothBandLinear(line, length, i % 2 == 0);
      SmoothLinearPlainly(expected, length, i % 2 == 0);
      for (size_t k = 0; k < band.size(); ++k) ASSERT_NEAR(line[k].value, expected[k].value, 1e-8);
    }
  }
}

// Evenly spaced samples often lie just as far apart as the greatest length.
TEST(krBandSmoother, UnitsDoNotMatter) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> any(0, 1);
  for (int i = 0; i < 200; ++i) {
    krBand metric, inch;
    for (int k = 0; k < 60; ++k) {
      const double low = std::sin(0.1 * k) + 0.05 * any(random), high = low + 0.05 + 0.1 * any(random);
      metric.push_back({0.3 * k, low, high, low, false});
      inch.push_back({0.3 * k / 25.4, low, high, low, false});
    }
    const auto smooth = [&](krBand& band, double unit) {
      // 1.8 is six steps of 0.3 and 2.4 further down is eight, so distances equal the greatest
      // length but for round-off, which differs between the units. Without a margin in that
      // comparison, the two bands could turn at different samples.
      SmoothBandLinear(band, 1.8 * unit, true);
      SmoothBandParabolic(band, 0.9, 0.5, kUnlimitedBandLength);
      SmoothBandParabolic(band, 0.9, 0.5, 2.4 * unit);
    };
    smooth(metric, 1);
    smooth(inch, 1 / 25.4);
    for (size_t k = 0; k < metric.size(); ++k) ASSERT_NEAR(metric[k].value, inch[k].value, 1e-6) << i;
  }
}

TEST(krBandSmoother, AnyBandGivesNumbers) {
  std::mt19937 random(6);
  for (int i = 0; i < 300; ++i) {
    const krBand band = MakeRandomBand(random, true);
    // Pinned samples that share an x can contradict each other, so this test doesn't ask for
    // values inside the band.
    krBand results[4] = {band, band, band, band};
    SmoothBandParabolic(results[0], 0.9, 1, kUnlimitedBandLength);
    SmoothBandParabolic(results[1], 0.9, 0.5, 4);
    SmoothBandBothWays(results[2], 3);
    SmoothBandLinear(results[3], 4, true);
    for (const krBand& result : results) {
      ASSERT_EQ(result.size(), band.size());
      // The middle walks at most 30 away from 0, so 1e3 leaves ample room. The comparison is also
      // false for NaN.
      for (const krBandSample& sample : result) ASSERT_LT(std::abs(sample.value), 1e3);
    }
  }
}

TEST(krBandSmoother, StraightLinesStay) {
  krBand band;
  for (double x = 0; x < 20; x += 0.5) band.push_back({x, 2 * x, 2 * x + 2, 2 * x + 1, false});
  krBand line = band, parabolas = band;
  // From 1 at x = 0 the last sample at 19.5 allows slopes of 2 - 1/19.5 to 2 + 1/19.5, and their
  // middle is the line itself.
  SmoothBandLinear(line, kUnlimitedBandLength, false);
  SmoothBandParabolic(parabolas, 0.9, 1, 4);
  for (size_t i = 0; i < band.size(); ++i) {
    EXPECT_NEAR(line[i].value, band[i].value, kTolerance);
    EXPECT_NEAR(parabolas[i].value, band[i].value, kTolerance);
  }
}

TEST(krBandSmoother, SmoothsAJumpWithinItsBand) {
  krBand band;
  for (double x = 0; x <= 20; x += 0.5) band.push_back({x, -1, 1, x < 10 ? -0.5 : 0.5, false});
  // Equal limits pin both ends, so the smoother can't flatten the jump by moving them.
  band.front().lower = band.front().upper = -0.5;
  band.back().lower = band.back().upper = 0.5;
  SmoothBandBothWays(band, 4);
  ExpectInside(band);
  EXPECT_NEAR(band.front().value, -0.5, kTolerance);
  EXPECT_NEAR(band.back().value, 0.5, kTolerance);
  // The jump of 1 between two neighbours has to spread over several samples.
  for (size_t i = 1; i < band.size(); ++i) EXPECT_LT(std::abs(band[i].value - band[i - 1].value), 0.5);
}

TEST(krBandSmoother, SamplesFarApartStay) {
  // The neighbours are 5 apart, more than the length of 4, so the zigzag has to come back bit for
  // bit.
  const krBand band = {{0, -1, 1, 0.5, false}, {5, -1, 1, -0.5, false}, {10, -1, 1, 0.5, false}};
  krBand smoothed = band;
  SmoothBandBothWays(smoothed, 4);
  EXPECT_EQ(smoothed, band);
}

TEST(krBandSmoother, FillsAndMirrorsBands) {
  const krBand band = {{0, 0, 2, 1, false}, {1, 1, 1, 1, false}, {4, 0, 4, 2, false}};
  krBand changed = band;
  DensifyBand(changed, 1);
  EXPECT_EQ(changed.size(), 5u);
  // Samples at 2 and 3 fill the gap. The upper limit at 2 is a third of the way from 1 to 4.
  EXPECT_EQ(changed[2].upper, 2);
  PadBandEnds(changed, 4, 2);
  EXPECT_EQ(changed.front().x, -6);
  EXPECT_EQ(changed.back().x, 10);
  MirrorBand(changed);
  // Mirroring negates x and reverses the order, so the former back at 10 becomes the front and x
  // still ascends.
  EXPECT_EQ(changed.front().x, -10);
  MirrorBand(changed);
  // Takes out the samples of both DensifyBand and PadBandEnds and leaves the three first ones
  // unchanged.
  RemoveInsertedSamples(changed);
  EXPECT_EQ(changed, band);
}

TEST(InterpolateMap, IsConstantBeyondTheEnds) {
  const std::map<double, double> map = {{1, 2}, {3, 6}};
  const std::pair<double, double> cases[] = {{0, 2}, {1, 2}, {2, 4}, {3, 6}, {9, 6}};
  for (const auto& [x, y] : cases) EXPECT_EQ(InterpolateMap(map, x), y);
  // An empty map gives 0 rather than an error.
  EXPECT_EQ(InterpolateMap({}, 1), 0);
}

}  // namespace
