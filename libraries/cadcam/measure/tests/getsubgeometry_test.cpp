/*
 * Checks pieces cut from lines and arcs, by parameters and by points, including reversed ones. The
 * first test mostly compares them as text, the second demands exact end points where rounding has
 * moved them.
 */
#include "cadcam/measure/getsubgeometry.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/intersect/krsplitcontour.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;

std::string Cut(const kr2dGeometry<double>& geometry, double from, double to) {
  kr2dContour<double> contour;
  contour.AddGeometry(intersect::GetSubGeometry(geometry, from, to));
  return ToText(contour);
}

TEST(GetSubGeometry, BetweenParametersAndPoints) {
  const kr2dLine<double> line({0, 0}, {4, 2});
  const kr2dArc<double> quarter({0, 0}, 1, 0, 90), circle({0, 0}, 1, 90, -360);
  EXPECT_EQ(Cut(line, 0.25, 1), "1,0.5 - 4,2");
  EXPECT_EQ(Cut(line, 1, 0.25), "4,2 - 1,0.5");
  EXPECT_EQ(Cut(quarter, 0, 0.5), "1,0 (45) 0.70711,0.70711");
  EXPECT_EQ(Cut(quarter, 1, 0.5), "0,1 (-45) 0.70711,0.70711");
  // A sweep of only 9e-6 degrees is expected without an angle, as a line is written.
  EXPECT_EQ(Cut(quarter, 0.5, 0.5 + 1e-7), "0.70711,0.70711 - 0.70711,0.70711");
  EXPECT_EQ(Cut(circle, 0, 1), "0,1 (-360) 0,1");
  // The circle starts at 90 degrees and runs clockwise: 0.125 is at 90 - 45 = 45 degrees, 0.875 at
  // 90 - 315 = -225.
  EXPECT_EQ(Cut(circle, 0.125, 0.875), "0.70711,0.70711 (-270) -0.70711,0.70711");

  const auto piece = intersect::GetSubGeometry(quarter, Point(0, 1), Point(1, 0));
  EXPECT_EQ(piece->GetStartPoint(), Point(0, 1));
  EXPECT_EQ(piece->GetEndPoint(), Point(1, 0));
  EXPECT_THROW(intersect::GetSubGeometry(quarter, Point(0, 1), Point(2, 0)), misc::krException);
  EXPECT_THROW(intersect::GetSubGeometry(Chain(line), 0, 1), misc::krException);
}

TEST(GetSubGeometry, TakesOverEndsThatRoundingMoved) {
  // The allowance for the end of the whole is larger than that of its first half.
  const Point end(20 + 9.6e-11, 0);
  // The start is 10 from the center, the end 9.6e-11 more, so no single radius fits both exactly.
  const kr2dArc<double> arc({10, 0}, Point(0, 0), end, false);
  EXPECT_EQ(intersect::GetSubGeometry(arc, 0, 0.5)->GetStartPoint(), Point(0, 0));
  const std::vector<kr2dArc<double>> pieces = SplitArc(arc, 1e-12);
  ASSERT_EQ(pieces.size(), 2u);
  EXPECT_EQ(pieces[0].GetStartPoint(), Point(0, 0));
  EXPECT_EQ(pieces[1].GetEndPoint(), end);
}

}  // namespace
