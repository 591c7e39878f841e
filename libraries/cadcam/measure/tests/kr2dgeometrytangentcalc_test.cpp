/*
 * Checks the tangent direction and tangent line at a parameter of arcs, polylines and contours,
 * and which curves and parameters raise. The first test runs a table of cases and then the
 * refusals; the second walks along a long contour to see that rounding at its joints does no harm.
 */
#include "cadcam/measure/kr2dgeometrytangentcalc.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/krvisitwith.h"
#include "misc/krrangeexception.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Calc = kr2dGeometryTangentCalc<double>;

TEST(TangentCalc, GivesDirectionAndLine) {
  const kr2dArc<double> arc({0, 0}, 2, 0, 90), clockwise({0, 0}, 2, 0, -90);
  const kr2dPolyLine<double> corner{{0, 0}, {1, 0}, {1, 1}};
  const double root = std::sqrt(2);
  // The line of length 0 is passed over.
  const kr2dContour<double> lines(kr2dPolyLine<double>{{0, 0}, {1, 0}, {1, 3}});
  kr2dContour<double> contour(lines);
  contour.GetElements().insert(contour.GetElements().begin(), misc::MakeAutoPointer<kr2dLine<double>>());
  contour.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(Point(1, 3), Point(1, 3)));
  // Directions are not of unit length: an arc gives its radius, a segment its own length. The
  // contour measures 1 + 3 = 4, so 0.25 is the joint, which counts to the line before it.
  const struct {
    const char* name;
    const kr2dGeometry<double>& geometry;
    double t;
    Point direction, lineStart;
  } cases[] = {
      {"arc start", arc, 0, {0, 2}, {2, 0}},         {"arc middle", arc, 0.5, {-root, root}, {2 * root, 0}},
      {"arc end", arc, 1, {-2, 0}, {2, 2}},          {"clockwise", clockwise, 0, {0, -2}, {2, 0}},
      {"first segment", corner, 0, {1, 0}, {0, 0}},  {"last segment", corner, 1, {0, 1}, {1, 0}},
      {"contour start", contour, 0, {1, 0}, {0, 0}}, {"joint", contour, 0.25, {1, 0}, {0, 0}},
      {"second line", contour, 0.5, {0, 3}, {1, 0}}, {"contour end", contour, 1, {0, 3}, {1, 0}},
  };
  for (const auto& [name, geometry, t, direction, lineStart] : cases) {
    EXPECT_NEAR(Distance(Point(Calc::GetDirection(geometry, t)), direction), 0, 1e-14) << name;
    // Past the start of an arc the tangent line begins one direction before the touching point: at
    // the arc's end, (0,2) less (-2,0) is (2,2).
    EXPECT_NEAR(Distance(Calc::GetTangentLine(geometry, t).GetStartPoint(), lineStart), 0, 1e-14) << name;
  }
  // Parameter 0.5 is refused for a polyline, although 0 and 1 work.
  EXPECT_THROW(Calc::GetDirection(corner, 0.5), misc::krException);
  EXPECT_THROW(Calc::GetDirection(kr2dContour<double>(), 0.5), misc::krException);
  EXPECT_THROW(Calc::GetDirection(kr2dPoint<double>(1, 1), 0.5), misc::krException);
  EXPECT_THROW(Calc::GetDirection(lines, 1.5), misc::krRangeException<double>);
}

TEST(TangentCalc, AcceptsEveryJointOfAContour) {
  // The length up to a joint may come out a rounding error larger than the elements before it.
  kr2dPolyLine<double> points{{0, 0}};
  // Lengths that differ and are mostly not exact in binary let rounding errors build up over 300
  // elements.
  for (int i = 1; i <= 300; ++i) points.AddPoint(points.GetEndPoint() + Point(0.1 * i, 1 / 3.0));
  const kr2dContour<double> contour(points);
  double length = 0;
  for (const auto& element : contour.GetElements()) {
    length += element->GetLength();
    // The sum may pass the total by rounding; without the limit a parameter above 1 would raise.
    EXPECT_NO_THROW(Calc::GetDirection(contour, std::min(1.0, length / contour.GetLength())));
  }
}

}  // namespace
