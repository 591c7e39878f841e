/*
 * Tests that a line or arc can be redrawn between new end points with its shape roughly kept.
 * Redraw also checks that the new ends are met exactly, not just within rounding.
 */
#include "cadcam/contours/reconstruct.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;

std::string Redraw(const kr2dGeometry<double>& geometry, const Point& start, const Point& end) {
  kr2dContour<double> contour;
  contour.AddGeometry(kr2dGeometryUtils::Reconstruct(geometry, start, end));
  EXPECT_EQ(contour.GetStartPoint(), start);
  EXPECT_EQ(contour.GetEndPoint(), end);
  return ToText(contour);
}

TEST(Reconstruct, KeepsTheShapeBetweenNewEnds) {
  const Arc quarter({0, 0}, 1, 0, 90), circle({0, 0}, 1, 0, -360), dot({0, 0}, 1, 0, 0);
  EXPECT_EQ(Redraw(kr2dLine<double>({0, 0}, {1, 0}), {5, 5}, {6, 7}), "5,5 - 6,7");
  const auto moved = kr2dGeometryUtils::Reconstruct(quarter, {1.1, 0}, {0, 0.9});
  // The moved arc still passes through the middle of the old one, (0.7071, 0.7071). The distance
  // is squared, so 1e-28 means 1e-14.
  EXPECT_NEAR(krMinSquaredDistance::CalculateToGeometry(Point(0.5, 0.5) * std::sqrt(2), *moved), 0, 1e-28);
  EXPECT_NEAR(moved->GetLength(), quarter.GetLength(), 0.05);
  // Equal ends alone don't tell a circle from a dot, so the old sweep decides: -360 stays a full
  // turn and 0 stays 0. A dot pulled apart has no curvature to keep and becomes a line.
  EXPECT_EQ(Redraw(circle, {1, 0}, {1, 0}), "1,0 (-360) 1,0");
  EXPECT_EQ(Redraw(dot, {1.5, 0}, {1.5, 0}), "1.5,0 (0) 1.5,0");
  EXPECT_EQ(Redraw(dot, {1, 0}, {2, 0}), "1,0 - 2,0");
  EXPECT_THROW(Redraw(kr2dPolyLine<double>{{0, 0}, {1, 0}}, {0, 0}, {1, 0}), misc::krException);
}

}  // namespace
