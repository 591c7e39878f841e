/*
 * Checks the interpolation of vectors along a closed path whose parameters run from 0 to 2 and
 * then repeat. One method interpolates linearly in the parameter, another smoothly along the
 * length of the geometry. The sample set behind the smooth tests is used in a fixed order: add
 * geometry and values, call Smooth, then evaluate. Its results have to meet the samples and move
 * on without jumps.
 */
#include "mathdef/krsplinesampleset.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using mathdef::krParametricVectorInterpolation;
using mathdef::krSplineSampleSet;
using Point = cadcam::krTPoint3d<double>;
using Samples = krParametricVectorInterpolation::Samples;

// Takes the method as a plain number, so the tests can choose it without naming the enumerators.
std::vector<Point> Interpolate(const Samples& geometry, const Samples& values,
                               const std::vector<double>& parameters, int method) {
  return krParametricVectorInterpolation::MultiBladeVectorInterpolation(
      geometry, values, parameters, static_cast<krParametricVectorInterpolation::Method>(method));
}

TEST(krParametricVectorInterpolation, IsLinearAndPeriodicWithoutSmoothing) {
  const Point a(0, 0, 1), b(4, 0, 1);
  // The period is 2, so 1.25 lies a quarter of the way from b at 1 back to a at 2, which gives x =
  // 3. The second sample at 1 has no effect, and -0.5 is the same place as 1.5.
  const auto result = Interpolate({}, {{0, a}, {1, b}, {1, a}}, {0.5, 1.5, -0.5, 1 - 1e-13, 1.25}, 0);
  EXPECT_EQ(result, (std::vector<Point>{{2, 0, 1}, {2, 0, 1}, {2, 0, 1}, b, {3, 0, 1}}));
  // 0 and 2 are the same place.
  EXPECT_EQ(Interpolate({}, {{0, a}, {2, b}}, {-0.1, 2.1}, 0), (std::vector<Point>{b, b}));
  // Without values, each parameter still gets a default point.
  EXPECT_EQ(Interpolate({}, {}, {1}, 0), std::vector<Point>{Point()});
  EXPECT_THROW(Interpolate({}, {}, {}, 2), misc::krException);
}

// The square has a perimeter of 1.2e6, where neighbouring doubles are about 2.3e-10 apart, so
// subtracting 1e-12 changes nothing there. Each side takes half a unit of the parameter, so length
// and parameter stay proportional.
TEST(krParametricVectorInterpolation, FollowsTheLengthWhenSmooth) {
  // Long chords: 1e-12 below the whole length is the whole length again.
  const Samples square = {{0, {}}, {0.5, {3e5, 0, 0}}, {1, {3e5, 3e5, 0}}, {1.5, {0, 3e5, 0}}, {2, {}}};
  Samples values;
  for (int i = 0; i <= 20; ++i)
    values.push_back({i * 0.1, {std::cos(i * M_PI / 10), std::sin(i * M_PI / 10), 0}});
  const auto result = Interpolate(square, values, {0, 0.3, 0.35, 1, 2}, 1);
  EXPECT_LE(Distance(result[0], Point(1, 0, 0)), 1e-9);
  EXPECT_LE(Distance(result[1], Point(std::cos(0.3 * M_PI), std::sin(0.3 * M_PI), 0)), 1e-9);
  // 0.35 lies between two samples, so the result only has to stay near the unit circle; the other
  // parameters hit samples.
  EXPECT_NEAR(result[2].Length(), 1, 1e-2);
  EXPECT_LE(Distance(result[3], Point(-1, 0, 0)), 1e-9);
  EXPECT_LE(Distance(result[4], Point(1, 0, 0)), 1e-9);
}

TEST(krSplineSampleSet, BlendsBetweenStraightPieces) {
  krSplineSampleSet set;
  // The path goes out to x = 10 and back again, with its turning points at 1 and at the seam.
  for (const double t : {0.0, 1.0, 2.0}) set.AddGeometry(t, {t <= 1 ? t * 10 : 20 - t * 10, 0, 0});
  const Point a1(1, 0, 0), a2(0, 1, 0), a3(0, 0, 1), a4(1, 1, 1);
  set.AddValue(0.1, a1), set.AddValue(0.9, a2), set.AddValue(1.1, a3), set.AddValue(1.9, a4);
  set.Smooth(true);
  // Half-way along a straight piece the blend must not be felt: the result is the plain mean of
  // the two samples.
  EXPECT_LE(Distance(set.Evaluate(0.5), 0.5 * (a1 + a2)), 1e-12);
  EXPECT_LE(Distance(set.Evaluate(1.5), 0.5 * (a3 + a4)), 1e-12);
  EXPECT_LE(Distance(set.Evaluate(0), set.Evaluate(2)), 1e-12);
  // No jump and no kink anywhere.
  Point last = set.Evaluate(0), lastStep = set.Evaluate(1e-4) - last;
  for (int i = 1; i < 20000; ++i) {
    const Point p = set.Evaluate(i * 1e-4), step = p - last;
    ASSERT_LE(step.Length(), 2e-3) << i;
    // Step lengths on the straight pieces are about 1.8e-4 and about 7e-4 on average across the
    // turns, so an abrupt change between them would exceed 1e-5 by far.
    ASSERT_LE(Distance(step, lastStep), 1e-5) << i;
    last = p, lastStep = step;
  }
}

TEST(krSplineSampleSet, BlendsFewSamples) {
  // Covers a single sample, samples right at the turning point, and sides of the path with one
  // sample or none.
  const std::vector<double> cases[] = {{0.1, 1, 1.9},       {1}, {0.5}, {1, 1.5}, {0.1, 1.5}, {0.1, 0.9, 1.9},
                                       {0.1, 0.5, 1.4, 1.9}};
  for (const std::vector<double>& parameters : cases) {
    SCOPED_TRACE(testing::PrintToString(parameters));
    krSplineSampleSet set;
    for (const double t : {0.0, 1.0, 2.0}) set.AddGeometry(t, {t <= 1 ? t * 10 : 20 - t * 10, 0, 0});
    // x is constant, so it shows whether the blending weights add up to 1. y has the same value at
    // 0 and 2, which suits the closed path.
    const auto getValue = [](double t) { return Point(1, (t - 1) * (t - 1), 0); };
    for (const double t : parameters) set.AddValue(t, getValue(t));
    set.Smooth(true);
    for (const double t : parameters) EXPECT_LE(Distance(set.Evaluate(t), getValue(t)), 1e-9) << t;
    Point last = set.Evaluate(0);
    for (int i = 1; i <= 2000; ++i) {
      const Point p = set.Evaluate(i * 1e-3);
      ASSERT_NEAR(p.x, 1, 1e-9) << i;
      ASSERT_LE(Distance(p, last), 0.02) << i;
      last = p;
    }
  }
}

TEST(krSplineSampleSet, InterpolatesClampedMaps) {
  const krSplineSampleSet::PointMap points = {{1, {1, 0, 0}}, {3, {5, 0, 0}}};
  // Outside the range the nearest end value holds. 1.5 is a quarter of the way from 1 to 3, so x
  // is 1 + 4 / 4 = 2.
  EXPECT_EQ(krSplineSampleSet::InterpolateClamped(points, 0), Point(1, 0, 0));
  EXPECT_EQ(krSplineSampleSet::InterpolateClamped(points, 1.5), Point(2, 0, 0));
  EXPECT_EQ(krSplineSampleSet::InterpolateClamped(points, 9), Point(5, 0, 0));
  EXPECT_EQ(krSplineSampleSet::InterpolateClamped({}, 9), Point());
}

}  // namespace
