/*
 * Checks a manager that holds one current curve and replaces it by arcs, circles, interpolations
 * or given data. After a change the curve is fetched anew and evaluated or measured. A failed
 * replacement must leave the current curve in place, and a curve that was backed up can be
 * restored after others have taken its place.
 */
#include "nurbs/curves/krtnurbscurvmanager.h"

#include <gtest/gtest.h>

#include "misc/tests/getexception.h"

namespace {

using Vector2 = mathdef::krTVector2<float>;
using Vector3 = mathdef::krTVector3<double>;
using System = geoDef::krTAbstractCoordSystem3d<double>;

struct Parabola : krSampledPath<Vector3> {
  Parabola() {
    // The steps are uneven, so a quadratic through these samples follows the parabola between them
    // only if it uses the given parameters.
    parameters = {0, 1, 1.5, 3};
    for (const double t : parameters) points.push_back(Evaluate(t));
  }
  Vector3 Evaluate(double t) const override { return {t, t * t, 1}; }
};

kit::Curve GetCurve(const krTNURBSCurvManager<Vector3>& manager) {
  return manager.GetNURBSCurve().GetCurve();
}

TEST(NURBSCurvManager, CurvesAreReplacedAsAWhole) {
  krTNURBSCurvManager<Vector3> manager;
  EXPECT_TRUE(manager.GetNURBSCurve().GetPoints().empty());
  manager.CreateArc(
      geoDef::krTArcCircle<double, System>(geoDef::krTArcCircleBase<double>(2, 0, 1),
                                           geoDef::krTijCoordSystem3d<double>({}, {1, 0, 0}, {0, 1, 0})));
  EXPECT_NEAR(kit::GetLength(GetCurve(manager)), 2, 1e-12);
  manager.BackupCurve();

  const Parabola path;
  manager.Interpolate(path, 2);
  // 0.7 and 2.2 lie between the samples.
  for (const double t : {0.0, 0.7, 2.2, 3.0}) {
    EXPECT_LT((kit::Evaluate(GetCurve(manager), t) - kit::Point(t, t * t, 1)).Length(), 1e-12);
  }
  // Four samples are too few for degree 4, which needs five. The failure carries its cause in the
  // history, and the curve of degree 2 stays.
  const misc::krException failure = misc::GetException([&] { manager.Interpolate(path, 4); });
  EXPECT_EQ(failure.GetErrorCode(), 2069);
  ASSERT_EQ(failure.GetHistory().size(), 1);
  EXPECT_EQ(failure.GetHistory()[0].second, L"Nlib error occurred: 0 - Nlib internal exception.");
  EXPECT_EQ(GetCurve(manager).degree, 2);
  manager.RestoreCurve();
  EXPECT_NEAR(kit::GetLength(GetCurve(manager)), 2, 1e-12);
}

TEST(NURBSCurvManager, DerivativesArePassed) {
  krTNURBSCurvManager<Vector3> manager;
  const std::vector<Vector3> points = {{0, 0, 0}, {3, 4, 0}, {3, 6, 0}, {0, 6, 5}},
                             ways = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {2, 0, 0}};
  manager.FitFirstDerivatives(points, ways);
  const kit::Curve curve = GetCurve(manager);
  // Distances summed along the points: 5, then 2, then the root of 3 * 3 + 5 * 5.
  const double parameters[] = {0, 5, 7, 7 + std::sqrt(34)};
  for (size_t i = 0; i < 4; ++i) {
    // An edge at a knot would show as different derivatives on the two sides.
    for (const kit::Side side : {kit::Side::Left, kit::Side::Right}) {
      kit::Point derivatives[kit::kMaxOrder + 1];
      kit::EvaluateDerivatives(curve, parameters[i], 1, side, derivatives);
      EXPECT_LT((derivatives[0] - kit::Point(points[i])).Length(), 1e-12);
      EXPECT_LT((derivatives[1] - kit::Point(ways[i])).Length(), 1e-12);
    }
  }
}

TEST(NURBSCurvManager, PlanarCurvesHaveNoZ) {
  krTNURBSCurvManager<Vector2> manager;
  using FloatSystem = geoDef::krTAbstractCoordSystem3d<float>;
  manager.CreateCircle(geoDef::krTCircle<float, FloatSystem>(
      geoDef::krTCircleBase<float>(1), geoDef::krTijCoordSystem3d<float>({5, 6, 7}, {1, 0, 0}, {0, 0, 1})));
  const geoDef::krTNURBSCurv<Vector2> circle = manager.GetNURBSCurve();
  // The circle starts at (6, 6, 7), and the z is dropped.
  EXPECT_EQ(circle.GetPoints()[0], Vector2(6, 6));
  manager.SetNURBSCurve({{1, 1}, {{0, 0}, {1, 0}}, {0, 0, 1, 1}});
  EXPECT_EQ(manager.GetNURBSCurve().GetPoints()[1], Vector2(1, 0));
  using Data = geoDef::krTNURBSCurv<Vector2>;
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {}, {}); }), 2009);
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {{0, 0}}, {}); }), 2010);
  EXPECT_EQ(misc::GetExceptionCode([] { Data({}, {{0, 0}}, {0}); }), 2068);
}

}  // namespace
