/*
 * Exercises the exact spline, which passes through its samples, and the simpler linear one.
 * Samples can be inserted, removed or fitted by Build; an insertion that is deferred blocks
 * evaluation until Flush. The strongest test makes random changes and compares the spline after
 * each with one built afresh from the same samples. Others cover periodic splines, tolerances and
 * input that can't be met.
 */
#include "mathdef/krexactspline.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "mathdef/krlinearspline.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using PointSpline = mathdef::krExactSpline<double, Point>;
using ScalarSpline = mathdef::krExactSpline<double, double>;

TEST(krExactSpline, ReproducesLinesAndParabolas) {
  PointSpline line;
  line.Insert(0, {1, 2, 3});
  line.Insert(1, {2, 4, 6});
  // Two samples make a straight line, (1 + t) times (1, 2, 3), which goes on beyond both of them.
  EXPECT_EQ(line.Eval(3), Point(4, 8, 12));
  EXPECT_EQ(line.Eval(-1), Point(0, 0, 0));

  const auto parabola = [](double t) { return 2 * t * t - 3 * t + 5; };
  ScalarSpline spline;
  // The samples come out of order, and the loop below also evaluates outside their range of -2 to
  // 4.
  for (const double t : {1.0, -2.0, 4.0, 1.5, 0.0}) spline.Insert(t, parabola(t));
  for (double t = -4; t < 6; t += 0.1) {
    EXPECT_NEAR(spline.Eval(t), parabola(t), 1e-12) << t;
    EXPECT_NEAR(spline.EvalWithDerivatives(t).first, 4 * t - 3, 1e-12) << t;
  }
}

// Whatever the order of the changes, the curve is that of the samples, and it changes only where it says so.
TEST(krExactSpline, UpdatesItsNeighbourhoodOnly) {
  std::mt19937 random(1);
  for (const bool periodic : {false, true}) {
    ScalarSpline spline(periodic, 0, 40);
    std::map<double, double> samples;
    for (int step = 0; step < 400; ++step) {
      const ScalarSpline before = spline;
      // There are just 40 places, so samples are often hit again and then removed or overwritten.
      const double t = random() % 40;
      ScalarSpline::krInterval changed;
      if (samples.contains(t) && random() % 2) {
        changed = spline.Remove(t);
        samples.erase(t);
      } else {
        samples[t] = std::sin(static_cast<double>(random() % 100));
        changed = spline.Insert(t, samples[t]);
      }
      ScalarSpline fresh(periodic, 0, 40);
      // Deferred insertion computes the curve once in Flush. Exact equality below means that the
      // result may depend on the samples alone, not on the order of changes or on leftovers of
      // earlier ones.
      for (const auto& [key, value] : samples) fresh.Insert(key, value, true);
      fresh.Flush();
      // A periodic spline can't be evaluated outside its period, while the other kind is also
      // checked 3 beyond its ends.
      for (double x = periodic ? 0 : -3; x <= (periodic ? 40 : 43); x += 0.25) {
        ASSERT_EQ(spline.Eval(x), fresh.Eval(x)) << step << " " << x;
        // Outside the reported interval the curve must keep its exact values, so callers can limit
        // their own updates to it.
        if (x < changed.low || x > changed.high) {
          ASSERT_EQ(spline.Eval(x), before.Eval(x)) << step << " " << x;
        }
      }
    }
  }
}

TEST(krExactSpline, JoinsSmoothlyAcrossThePeriod) {
  ScalarSpline spline;
  for (const double t : {-1.0, 0.0, 5.0, 9.5, 10.0}) spline.Insert(t, t * t);
  spline.SetPeriodic(0, 10);
  // The period includes 0 but not 10, so the samples at -1 and 10 are dropped.
  EXPECT_EQ(spline.GetSamples().size(), 3);
  EXPECT_EQ(spline.Eval(10), spline.Eval(0));
  // Compares the slope at the end with that just after the start, which tells a smooth joint from
  // one that merely meets.
  EXPECT_NEAR(spline.EvalWithDerivatives(10).first, spline.EvalWithDerivatives(1e-9).first, 1e-6);
  EXPECT_THROW(spline.Eval(10.1), misc::krException);
  try {
    // Eval accepts the end of the period but Insert doesn't, as a sample there would compete with
    // the one at 0.
    spline.Insert(10, 1);
    ADD_FAILURE();
  } catch (const misc::krException& e) {
    EXPECT_EQ(e.GetMessage(),
              L"libraries\\mathdef\\include\\krexactspline (238): KR_ASSERT failed (!m_periodic || (t >= "
              L"m_beginPeriodic && t < m_endPeriodic))");
  }
}

TEST(krExactSpline, RefusesToEvaluateWhileChangesWait) {
  PointSpline spline;
  EXPECT_EQ(spline.Eval(3), Point());
  spline.Insert(1, {1, 1, 1}, true);
  try {
    spline.Eval(1);
    ADD_FAILURE();
  } catch (const misc::krException& e) {
    EXPECT_EQ(
        e.GetMessage(),
        L"mathdef::krExactSpline<double,struct cadcam::krTPoint3d<double> >::Eval: can't evaluate dirty "
        L"spline");
  }
  spline.Flush();
  // A single sample makes a constant.
  EXPECT_EQ(spline.Eval(7), Point(1, 1, 1));
}

TEST(krExactSpline, FitsWithinATolerance) {
  std::vector<double> parameters;
  std::vector<Point> points;
  for (int i = 0; i <= 1000; ++i) {
    const double t = i * 2 * M_PI / 1000;
    parameters.push_back(t);
    points.push_back({10 * std::cos(t), 10 * std::sin(t), t});
  }
  using namespace mathdef;
  const struct {
    double tolerance;
    uint32_t mode;
    size_t maxSamples;
  } cases[] = {{0.03, kBuildFromFirst | kBuildFromLast, 30},
               {0.03, kBuildFromFirst | kBuildFromLast | kBuildThinOut, 25},
               {1e-5, 0, 300},
               {0, 0, 1001}};
  for (const auto& c : cases) {
    PointSpline spline;
    spline.Build(parameters, points, c.tolerance, c.mode);
    EXPECT_LE(spline.GetSamples().size(), c.maxSamples);
    for (size_t i = 0; i < points.size(); ++i) {
      ASSERT_LE(Distance(spline.Eval(parameters[i]), points[i]), c.tolerance) << i;
    }
  }
}

TEST(krExactSpline, FitsClosedCurvesAndKeepsWhatIsAsked) {
  std::vector<double> parameters, values;
  for (int i = 0; i <= 100; ++i) {
    parameters.push_back(i);
    values.push_back(std::cos(i * 2 * M_PI / 100));
  }
  ScalarSpline spline;
  spline.Build(parameters, values, 0.01, mathdef::kBuildPeriodic);
  EXPECT_TRUE(spline.IsPeriodic());
  // The period runs from the first parameter to the last, whose values agree here.
  EXPECT_EQ(spline.GetEnd(), 100);
  for (int i = 0; i <= 100; ++i) EXPECT_NEAR(spline.Eval(i), values[i], 0.01);

  const std::vector<double> zeros(101);
  ScalarSpline empty;
  empty.Build(parameters, zeros, 0.01, 0);
  // An empty spline evaluates to 0 and so fits the zeros already. Callers that need a sample have
  // to ask for it with kBuildNeverEmpty.
  EXPECT_TRUE(empty.GetSamples().empty());
  empty.Build(parameters, zeros, 0.01, mathdef::kBuildNeverEmpty);
  EXPECT_EQ(empty.GetSamples().size(), 1);
  // Seven values don't match 101 parameters. Mode 0 would have made the spline non-periodic, so
  // the next check shows that it was left alone.
  spline.Build(parameters, std::vector<double>(7), 0.01, 0);
  EXPECT_TRUE(spline.IsPeriodic());  // nothing happened

  // Two values at one parameter can't both be met.
  ScalarSpline doubled;
  // Build still has to come to an end, though no number of samples brings both values within 0.1.
  doubled.Build(std::vector<double>{0, 1, 1, 2}, std::vector<double>{0, 5, 6, 0}, 0.1, 0);
  EXPECT_GE(doubled.Eval(1), 5);
}

TEST(krLinearSpline, GoesOnAlongItsEndPieces) {
  mathdef::krLinearSpline<double, double> spline;
  EXPECT_EQ(spline.Evaluate(5), 0);
  spline.Insert(2, 4);
  EXPECT_EQ(spline.Evaluate(5), 4);
  spline.Insert(0, 0);
  // The piece from (0, 0) to (2, 4) has slope 2, which holds on both sides: -2 at -1 and 8 at 4.
  EXPECT_EQ(spline.Evaluate(-1), -2);
  EXPECT_EQ(spline.Evaluate(4), 8);
  spline.Insert(1, 0);
  EXPECT_EQ(spline.Evaluate(1.5), 2);
  // Inserting at a parameter that exists replaces its value, so the middle between 2 and 4 is 3
  // and the count stays at three.
  spline.Insert(1, 2);
  EXPECT_EQ(spline.Evaluate(1.5), 3);
  EXPECT_EQ(spline.GetElements().size(), 3);
}

}  // namespace
