/*
 * Lays splines through lists of parameters with value intervals and evaluates them at those
 * parameters again. Two tests draw random intervals and allow a margin of 1e-9; the other two pin
 * exact values, once where the intervals share a value and once where two of them exclude each
 * other. The random engines have fixed seeds, so a failure comes back on the next run.
 */
#include "mathdef/fitsplinetointervals.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

using mathdef::krValueInterval;
using Spline = mathdef::krExactSpline<double, double>;

TEST(FitSplineToIntervals, PassesThroughAllOfThem) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> width(0.01, 0.3);
  for (const uint32_t mode : {uint32_t(mathdef::kBuildFromFirst | mathdef::kBuildFromLast),
                              mathdef::kBuildFromNarrowest, uint32_t(mathdef::kBuildKeepSpline)}) {
    for (const bool isPeriodic : {false, true}) {
      std::vector<double> parameters;
      std::vector<krValueInterval> intervals;
      for (int i = 0; i < 300; ++i) {
        // The last parameter is 299/300, short of the end at 1, where a periodic spline takes no
        // sample.
        const double t = i / 300.0, value = std::sin(2 * M_PI * t);
        parameters.push_back(t);
        intervals.push_back({value - width(random), value + width(random)});
      }
      // Limits the first pass, which does not thin out. Afterwards it holds the size of that
      // result, so the thinned spline may not need more samples than the plain one.
      size_t count = 60;
      for (const uint32_t thinOut : {0u, uint32_t(mathdef::kBuildThinOut)}) {
        Spline spline(isPeriodic, 0, 1);
        FitSplineToIntervals(spline, parameters, intervals, mode | thinOut);
        for (size_t i = 0; i < parameters.size(); ++i) {
          EXPECT_GE(spline.Eval(parameters[i]), intervals[i].low - 1e-9);
          EXPECT_LE(spline.Eval(parameters[i]), intervals[i].high + 1e-9);
        }
        EXPECT_LE(spline.GetSamples().size(), count);
        count = spline.GetSamples().size();
      }
    }
  }
}

// Each sample that is added moves the spline elsewhere, also out of intervals that it passed through before.
TEST(FitSplineToIntervals, PassesThroughAnyNumberOfThem) {
  std::mt19937 random(5);
  // A width of 0 leaves a single value, which the spline has to meet within the margin.
  std::uniform_int_distribution<int> low(-5, 5), width(0, 2);
  for (int count = 1; count <= 40; ++count) {
    for (int i = 0; i < 50; ++i) {
      std::vector<double> parameters;
      std::vector<krValueInterval> intervals;
      for (int k = 0; k < count; ++k) {
        parameters.push_back(k);
        intervals.push_back({.low = static_cast<double>(low(random))});
        intervals.back().high = intervals.back().low + width(random);
      }
      Spline spline;
      FitSplineToIntervals(spline, parameters, intervals, mathdef::kBuildFromNarrowest);
      for (int k = 0; k < count; ++k) {
        ASSERT_GE(spline.Eval(k), intervals[k].low - 1e-9) << k << " of " << count;
        ASSERT_LE(spline.Eval(k), intervals[k].high + 1e-9) << k << " of " << count;
      }
    }
  }
}

TEST(FitSplineToIntervals, NeedsOneSampleForOneValue) {
  Spline spline;
  const std::vector<double> parameters = {0, 1, 2};
  const std::vector<krValueInterval> intervals = {{0, 5}, {2, 3}, {-4, 4}};
  FitSplineToIntervals(spline, parameters, intervals, mathdef::kBuildFromNarrowest);
  ASSERT_EQ(spline.GetSamples().size(), 1);
  // The intervals share 2 to 3, from the highest low and the lowest high. One sample in the middle
  // gives a constant, so 7, far outside the parameters, yields 2.5 as well.
  EXPECT_EQ(spline.Eval(7), 2.5);
}

// The two at 1 have a gap between them.
TEST(FitSplineToIntervals, PassesBetweenIntervalsOfOneParameter) {
  Spline spline;
  const std::vector<double> parameters = {0, 1, 1, 2};
  const std::vector<krValueInterval> intervals = {{0, 0}, {1, 2}, {4, 5}, {0, 0}};
  FitSplineToIntervals(spline, parameters, intervals, mathdef::kBuildFromNarrowest);
  // No value lies in both 1 to 2 and 4 to 5. The result is the middle of the gap from 2 to 4,
  // which misses both by 1.
  EXPECT_EQ(spline.Eval(1), 3);
}

}  // namespace
