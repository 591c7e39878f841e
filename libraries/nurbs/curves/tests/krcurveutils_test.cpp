/*
 * Checks the conversion of analytic curves to NURBS and the tools that cut, fit and simplify
 * curves. Shapes with known lengths and points, such as circles, arcs and a sine wave, go in, and
 * the results are measured against closed formulas. Conversions in space use double and give
 * euclidean3d curves; planar ones start from float data and give parameterUV curves, with wider
 * tolerances. The fitting functions hand their curve back through a pointer and tell by a bool
 * whether they succeeded.
 */
#include "nurbs/curves/krcurveutils.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"
#include "misc/tests/getexception.h"
#include "nurbs/curves/krgeos2nurbs.h"
#include "nurbs/curves/tests/getpoint.h"
#include "nurbs/kit/kitfit.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using mathdef::kPi;

template <class T>
using Convert2d = krGeos2Nurbs<T, geoDef::krTAbstractCoordSystem2d<T>>;
template <class T>
using Convert3d = krGeos2Nurbs<T, geoDef::krTAbstractCoordSystem3d<T>>;

TEST(Geos2Nurbs, AnalyticCurvesKeepTheirShape) {
  using Vector = mathdef::krTVector3<double>;
  using System = geoDef::krTAbstractCoordSystem3d<double>;
  // Angle 0 points along y and a quarter turn along z, around (1, 2, 3). The arc below starts at a
  // quarter turn and sweeps back by another, so it runs from (1, 2, 5) to (1, 4, 3).
  const geoDef::krTijCoordSystem3d<double> system(Vector(1, 2, 3), Vector(0, 1, 0), Vector(0, 0, 1));
  const krCurve circle =
      Convert3d<double>::Convert(geoDef::krTCircle<double, System>(geoDef::krTCircleBase<double>(2), system));
  EXPECT_EQ(circle.GetSpaceModel(), krCurveSpace::euclidean3d);
  EXPECT_NEAR(circle.Length(), 4 * kPi, 1e-10);
  const krCurve arc = Convert3d<double>::Convert(
      geoDef::krTArcCircle<double, System>(geoDef::krTArcCircleBase<double>(2, kPi / 2, -kPi / 2), system));
  EXPECT_LT((GetPoint(arc, 0) - Point(1, 2, 5)).Length(), 1e-14);
  EXPECT_LT((GetPoint(arc, 1) - Point(1, 4, 3)).Length(), 1e-14);
  const krCurve ellipse = Convert3d<double>::Convert(
      geoDef::krTArcEllipse<double, System>(geoDef::krTArcEllipseBase<double>(4, 2, 0, kPi), system));
  // Half of the sweep of kPi is a quarter turn, where the half-axis of 2 points along z.
  EXPECT_LT((GetPoint(ellipse, 0.5) - Point(1, 2, 5)).Length(), 1e-14);
  const krCurve smooth = Convert3d<double>::ConvertNonRational(
      geoDef::krTArcCircle<double, System>(geoDef::krTArcCircleBase<double>(2, 0, 3), system), 1e-6);
  EXPECT_FALSE(smooth.IsRational());
  // Radius 2 times the angle 3; the curve without weights only approaches the arc.
  EXPECT_NEAR(smooth.Length(), 6, 1e-5);
  EXPECT_THROW(
      Convert3d<double>::Convert(geoDef::krTCircle<double, System>(geoDef::krTCircleBase<double>(0), system)),
      misc::krException);
}

TEST(Geos2Nurbs, PlanarCurvesLieInAParameterPlane) {
  using Vector = mathdef::krTVector2<float>;
  using System = geoDef::krTAbstractCoordSystem2d<float>;
  const krCurve points = Convert2d<float>::Convert(std::vector<Vector>{{0, 0}, {1, 0}, {1, 0}, {1, 1}});
  EXPECT_EQ(points.GetSpaceModel(), krCurveSpace::parameterUV);
  // The knots rise by 10 for each span, also between the two equal points, so the doubled point
  // isn't merged.
  EXPECT_EQ(points.GetKnotVector(), (std::vector<double>{0, 0, 10, 20, 30, 30}));
  EXPECT_THROW(Convert2d<float>::Convert(std::vector<Vector>{{0, 0}}), misc::krException);
  const krCurve segment =
      Convert2d<float>::Convert(geoDef::krTSegment<float, System>(Vector(1, 1), Vector(1, 3)));
  EXPECT_LT((GetPoint(segment, 1) - Point(1, 3, 0)).Length(), 1e-6);
  const krCurve circle = Convert2d<float>::Convert(geoDef::krTCircle<float, System>(
      geoDef::krTCircleBase<float>(1), geoDef::krTiCoordSystem2d<float>(Vector(5, 0), Vector(0, 1))));
  EXPECT_NEAR(circle.Length(), 2 * kPi, 1e-6);
}

TEST(Geos2Nurbs, PlainDataHoldTheSameCurve) {
  using Vector = mathdef::krTVector2<float>;
  using System = geoDef::krTAbstractCoordSystem2d<float>;
  const geoDef::krTArcCircle<float, System> arc(geoDef::krTArcCircleBase<float>(2, 0, 1),
                                                geoDef::krTiCoordSystem2d<float>(Vector(5, 0), Vector(1, 0)));
  const geoDef::krTNURBSCurv<Vector> data = Convert2d<float>::ToNURBSCurve(arc);
  ASSERT_EQ(data.GetPoints().size(), 3);
  EXPECT_EQ(data.GetKnots(), (std::vector<float>{0, 0, 0, 1, 1, 1}));
  // Where the tangents meet, times its weight.
  EXPECT_NEAR(data.GetWeights()[1], std::cos(0.5), 1e-6);
  // The tangent at the start is the line x = 5 + 2, so the tangents meet at 7. The middle weight
  // is the cosine of half the angle 1.
  EXPECT_NEAR(data.GetPoints()[1].x, 7 * std::cos(0.5), 1e-5);
  EXPECT_NEAR(kit::GetLength(data.GetCurve()), 2, 1e-5);

  using Data = geoDef::krTNURBSCurv<Vector>;
  // Found in this order: no points, no knots, and then lists that don't fit each other.
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {}, {}); }), 2009);
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {{0, 0}}, {}); }), 2010);
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {{0, 0}}, {0}); }), 2068);
}

TEST(CurveUtils, PlaneCutsACircleInThree) {
  using System = geoDef::krTAbstractCoordSystem3d<double>;
  const geoDef::krTijCoordSystem3d<double> system({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
  const krCurve circle =
      Convert3d<double>::Convert(geoDef::krTCircle<double, System>(geoDef::krTCircleBase<double>(2), system));
  krCurvArray pieces;
  // The plane y = 1 is given by a point and a normal whose length needn't be 1. It meets the
  // circle of radius 2 where the sine is 1/2, at 30 and 150 degrees. The start of the circle stays
  // an end, so the pieces span 30, 120 and 210 degrees.
  krCurveUtils::CutCurveWithPlane(circle, {0, 1, 0}, {0, 5, 0}, pieces);
  ASSERT_EQ(pieces.Size(), 3);
  EXPECT_NEAR(pieces[0].Length(), kPi / 3, 1e-10);
  EXPECT_NEAR(pieces[1].Length(), 4 * kPi / 3, 1e-10);
  // The plane y = 3 misses the circle, which is appended whole to the three pieces already there.
  krCurveUtils::CutCurveWithPlane(circle, {0, 3, 0}, {0, 1, 0}, pieces);
  EXPECT_EQ(pieces.Size(), 4);

  Point closest;
  double t;
  EXPECT_TRUE(krCurveUtils::ClosestPointToCurve(circle, {0, 7, 1}, 1e-6, closest, t));
  EXPECT_LT((closest - Point(0, 2, 0)).Length(), 1e-7);
  EXPECT_NEAR(t, 0.25, 1e-7);
  EXPECT_FALSE(krCurveUtils::ClosestPointToCurve(circle, {0, NAN, 1}, 1e-6, closest, t));
}

TEST(CurveUtils, Interpolation) {
  misc::krAutoPointer<krCurve> curve;
  const std::vector<Point> points = {{0, 0, 0}, {1, 5, 0}, {4, 0, 1}};
  // Degree 3 needs four points; the pointer stays empty.
  EXPECT_FALSE(krCurveUtils::Interpolate(points, 3, curve));
  EXPECT_FALSE(curve);
  ASSERT_TRUE(krCurveUtils::Interpolate(points, 2, curve));
  Point closest;
  double t;
  // The parameter of the middle point is chosen inside Interpolate, so the point is looked for by
  // distance. With given parameters, as below, it can be evaluated at 3.
  krCurveUtils::ClosestPointToCurve(*curve, points[1], 1e-6, closest, t);
  EXPECT_LT((closest - points[1]).Length(), 1e-7);
  ASSERT_TRUE(krCurveUtils::Interpolate(points, {0, 3, 4}, 2, curve));
  EXPECT_LT((GetPoint(*curve, 3) - points[1]).Length(), 1e-12);
  EXPECT_FALSE(krCurveUtils::HasDuplicatedControlPoints(*curve, 1e-6));
  EXPECT_TRUE(krCurveUtils::HasDuplicatedControlPoints(
      krCurve({{0, 0, 0}, {0, 0, 0}, {1, 0, 0}}, {1, 1, 1}, 1, {0, 0, 1, 2, 2}), 1e-6));
}

TEST(CurveUtils, CurvesLeaveTheirEndsAsAsked) {
  misc::krAutoPointer<krCurve> curve;
  const std::vector<Point> points = {{0, 0, 0}, {1, 5, 0}, {4, 0, 1}};
  EXPECT_FALSE(krCurveUtils::InterpolateWithTangents(points, {}, {1, 0, 0}, curve));
  EXPECT_FALSE(krCurveUtils::InterpolateWithTangents({{1, 2, 3}, {1, 2, 3}}, {1, 0, 0}, {1, 0, 0}, curve));
  // The start tangent is given with length 2 and comes back below as a unit vector.
  ASSERT_TRUE(krCurveUtils::InterpolateWithTangents(points, {0, 0, 2}, {-1, 0, 0}, curve));
  Point tangent, closest;
  double t;
  EXPECT_TRUE(curve->EvaluateTangent(0, true, tangent));
  EXPECT_LT((tangent - Point(0, 0, 1)).Length(), 1e-12);
  EXPECT_TRUE(curve->EvaluateTangent(1, true, tangent));
  EXPECT_LT((tangent - Point(-1, 0, 0)).Length(), 1e-12);
  EXPECT_TRUE(krCurveUtils::ClosestPointToCurve(*curve, points[1], 1e-6, closest, t));
  EXPECT_LT((closest - points[1]).Length(), 1e-9);
}

TEST(CurveUtils, FewerKnotsAndDeviations) {
  const auto getWave = [](double t) { return Point(10 * t, std::sin(6 * t), 0); };
  krCurveUtils::SampledPath path{{}, {}, getWave};
  for (int i = 0; i <= 40; ++i) {
    path.parameters.push_back(i / 40.0);
    path.points.push_back(getWave(i / 40.0));
  }
  krCurve curve(
      krCurveInt(kit::Interpolate(path.points, path.parameters, 3).value, krCurveSpace::euclidean3d));
  EXPECT_TRUE(krCurveUtils::FindDeviations(curve, path, 1e-4).empty());
  // A bump between two of the points.
  path.evaluate = [&](double t) { return getWave(t) + Point(0, 0, t > 0.51 && t < 0.515 ? 0.1 : 0); };
  // The bump from 0.51 to 0.515 lies between the samples at 0.5 and 0.525, whose middle, 0.5125,
  // is the parameter reported.
  const std::vector<double> deviations = krCurveUtils::FindDeviations(curve, path, 1e-2);
  ASSERT_EQ(deviations.size(), 1);
  EXPECT_NEAR(deviations[0], 0.5125, 1e-9);

  // The curve starts with 41 control points, one for each sample. Once 1e-3 has let knots go,
  // 1e-12 lets no further one go.
  EXPECT_TRUE(krCurveUtils::RemoveKnots(curve, 1e-3));
  EXPECT_FALSE(krCurveUtils::RemoveKnots(curve, 1e-12));
  EXPECT_LT(curve.GetCurveNet().size(), 30);
  Point point;
  curve.EvaluatePoint(0.33, point);
  // The removal may move the curve by 1e-3, and the interpolation has an error of its own.
  EXPECT_LT((point - getWave(0.33)).Length(), 2e-3);
  // The same call went through before the knots were removed.
  EXPECT_THROW(krCurveUtils::FindDeviations(curve, path, 1e-2), misc::krException);
}

}  // namespace
