/*
 * Builds small curves whose points, lengths and contours can be worked out by hand, and compares
 * them with what the curve classes return. The polygons have parameters equal to the index of the
 * point, so expected parameters can be read off the point lists. Contours are taken as seen along
 * z, which is why tilted circles and vertical lines serve as inputs. Refused input is told apart
 * by the number of the exception.
 */
#include "nurbs/surfaces/krcurvent.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "cadcam/geometry/kr2darc.h"
#include "misc/tests/getexception.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/surfaces/krcurveaproximator.h"
#include "nurbs/surfaces/krgeosinthashcodecalculator.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

// Degree 1 needs the end knots twice, so three points get the knots 0, 0, 1, 2, 2, and point i
// lies at the parameter i.
krCurveInt MakeCurve(const std::vector<Point>& points) {
  std::vector<double> knots{0};
  for (size_t i = 0; i < points.size(); ++i) knots.push_back(double(i));
  knots.push_back(knots.back());
  return krCurveInt(points, std::vector<double>(points.size(), 1), 1, knots);
}
// Tilted: from above it is a circle, too.
krCurveInt MakeCircle(double radius) {
  // The plane is tilted by 1 radian about x, which shortens y by c as seen from above. The second
  // half axis is radius / c to make up for it.
  const double c = std::cos(1), s = std::sin(1);
  return krCurveInt(kit::MakeEllipticArc({{0, 0, 5}, {1, 0, 0}, {0, c, s}}, radius, radius / c, 0, 360).value,
                    krCurveSpace::euclidean3d);
}

TEST(CurvEnt, PolylineHasNoRepeatedPoints) {
  // The points have the parameters 0 to 4. One of each equal pair is dropped, which leaves three,
  // and the middle one keeps its parameter 2.
  const krCurvEnt curve(MakeCurve({{0, 0, 0}, {0, 0, 0}, {5, 0, 0}, {5, 5, 1}, {5, 5, 1}}));
  const std::vector<kit::PolylinePoint> polyline = curve.GetPolyline(0.01);
  ASSERT_EQ(polyline.size(), 3);
  EXPECT_EQ(polyline[1].point, Point(5, 0, 0));
  EXPECT_EQ(polyline[1].t, 2);
  EXPECT_EQ(misc::GetExceptionCode([&] { curve.GetPolyline(0); }), 2071);
  EXPECT_EQ(misc::GetExceptionCode([&] { krCurvEnt{krCurveInt()}; }), 2070);
}

TEST(CurvEnt, CircleBecomesArcs) {
  const auto contour = krCurvEnt(MakeCircle(20)).GetContourData(0.01);
  ASSERT_TRUE(contour);
  EXPECT_TRUE(contour->IsClosed());
  EXPECT_LE(contour->GetElements().size(), 2);
  // The length is that of the circle seen from above, 2 * pi * 20. The ellipse in space is longer.
  EXPECT_NEAR(contour->GetLength(), 40 * std::numbers::pi, 0.1);
  EXPECT_TRUE(krCurvEnt(MakeCircle(20)).IsSimple(0.01));
}

TEST(CurvEnt, ContoursOfOtherCurves) {
  // Seen from above the vertical line is a single point, which gives no contour.
  EXPECT_FALSE(krCurvEnt(MakeCurve({{1, 1, 0}, {1, 1, 9}})).GetContourData(0.01));
  // The first and the last piece cross at (1, 1).
  EXPECT_FALSE(krCurvEnt(MakeCurve({{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}})).IsSimple(0.01));
  // What the curve was made from comes back as it is.
  const auto arc =
      misc::MakeAutoPointer<const cadcam::kr2dArc<double>>(cadcam::krTPoint2d<double>(0, 0), 3.0, 0.0, 90.0);
  // The poles describe a straight line, while the arc handed in with them has the same ends. The
  // length tells which of the two is returned: 1.5 * pi for the arc, 3 * sqrt(2) for the line.
  krCurvEnt curve(krCurveInt({{3, 0, 0, 1}, {0, 3, 0, 1}}, 1, {0, 0, 1, 1}, krCurveSpace::euclidean3d, arc));
  EXPECT_NEAR(curve.GetContourData(1)->GetLength(), 1.5 * std::numbers::pi, 1e-12);
  // Until the curve is turned.
  curve.Rotate({0, 0, 2}, {3, 0, 0}, 90);
  EXPECT_NEAR(curve.GetContourData(1)->GetLength(), 3 * std::numbers::sqrt2, 1e-12);
  // The axis runs through (3, 0, 0) and needn't have length 1. The end (0, 3) is (-3, 3) from
  // there, which turns into (-3, -3) and so lands on (0, -3).
  EXPECT_LT((curve.Evaluate(0, 1)[0] - Point(0, -3, 0)).Length(), 1e-14);
}

TEST(CurveAproximator, ClosedContoursAreChecked) {
  const krCurve circle(MakeCircle(20)), open(MakeCurve({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}}));
  // Closed, but it crosses itself at (1, 1), so being closed isn't enough for the check.
  const krCurve eight(MakeCurve({{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 0}}));
  const krCurve point(MakeCurve({{1, 1, 0}, {1, 1, 9}}));
  EXPECT_TRUE(krCurveAproximator::GetContour2d(circle, 0.01, true).IsClosed());
  EXPECT_EQ(krCurveAproximator::GetContour2d(open, 0.01, false).GetElements().size(), 2);
  EXPECT_EQ(misc::GetExceptionCode([&] { krCurveAproximator::GetContour2d(open, 0.01, true); }), 20000);
  EXPECT_EQ(misc::GetExceptionCode([&] { krCurveAproximator::GetContour2d(eight, 0.01, true); }), 20000);
  // Without the check a curve that shrinks to a point gives an empty contour. With it there is an
  // exception of its own, 2190 instead of 20000.
  EXPECT_TRUE(krCurveAproximator::GetContour2d(point, 0.01, false).GetElements().empty());
  EXPECT_EQ(misc::GetExceptionCode([&] { krCurveAproximator::GetContour2d(point, 0.01, true); }), 2190);
  EXPECT_EQ(krCurveAproximator::GetPolyLine(open, 0.01)->GetPoints().size(), 3);
}

TEST(CurvEnt, Derivatives) {
  const krCurvEnt curve(MakeCurve({{0, 0, 0}, {1, 0, 0}, {1, 2, 0}}));
  // The parameter 1 is the corner. From the left the derivative is that of the first piece, and
  // without a side it is that of the second.
  EXPECT_EQ(curve.Evaluate(1, 1, kit::Side::Left), (std::vector<Point>{{1, 0, 0}, {1, 0, 0}}));
  EXPECT_EQ(curve.Evaluate(2, 1), (std::vector<Point>{{1, 0, 0}, {0, 2, 0}, {0, 0, 0}}));
  EXPECT_EQ(misc::GetExceptionCode([&] { curve.Evaluate(4, 1); }), 2043);
  EXPECT_EQ(misc::GetExceptionCode([&] { curve.Evaluate(0, NAN); }), 2075);
  // The corner at the parameter 1 parts the curve in two.
  EXPECT_EQ(curve.GetG1Segments().size(), 2);
}

TEST(CurvEnt, ExtensionsLieBeyondTheRange) {
  krCurvEnt curve(MakeCurve({{0, 0, 0}, {4, 0, 0}}));
  // The old ends keep their parameters, and the polyline goes on beyond them, to 4 + 3 = 7.
  curve.Extend(3);
  EXPECT_EQ(curve.Evaluate(0, curve.GetStartParameter())[0], Point(0, 0, 0));
  EXPECT_EQ(curve.Evaluate(0, curve.GetEndParameter())[0], Point(4, 0, 0));
  EXPECT_EQ(curve.GetPolyline(0.01).back().point, Point(7, 0, 0));
}

TEST(CurvEnt, KeysTellGeometryApart) {
  // The ends differ by 1e-15, so a key made of rounded coordinates would fail here.
  const krCurveInt line = MakeCurve({{0, 0, 0}, {1, 0, 0}}), other = MakeCurve({{0, 0, 0}, {1, 0, 1e-15}});
  EXPECT_EQ(krCurvEnt(line).GetHashKey(), krCurvEnt(MakeCurve({{0, 0, 0}, {1, 0, 0}})).GetHashKey());
  EXPECT_NE(krCurvEnt(line).GetHashKey(), krCurvEnt(other).GetHashKey());

  krSurfaceInt surface(kit::Surface{
      1, 1, 2, 2, {{0, 0, 0, 1}, {0, 1, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}}, {0, 0, 1, 1}, {0, 0, 1, 1}});
  const misc::krstring key = krGeosIntHashCodeCalculator::GetSurfaceKey(surface);
  // The poles and knots stay the same, so the direction has to be part of the key.
  surface.SetReversed(true);
  EXPECT_NE(krGeosIntHashCodeCalculator::GetSurfaceKey(surface), key);
}

}  // namespace
