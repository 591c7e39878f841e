/*
 * Checks the curves between two polylines, once at a fixed weight and once with a weight that
 * changes along the way. Lines and arcs with uneven, partly doubled points serve as input, because
 * the radius expected between two arcs round one centre is known for each weight.
 */
#include "toolpathstrategies/multiblade/blend/morphpolylines.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace RotConfSpace;
using Point = cadcam::krTPoint3d<double>;
using PolyLine = cadcam::kr3dPolyLine<double>;

PolyLine MakeLine(const std::vector<Point>& points) {
  PolyLine line;
  for (const Point& point : points) line.AddPoint(point);
  return line;
}

// Points at uneven places, some of them twice.
PolyLine MakeArc(double radius, int count) {
  PolyLine arc;
  for (int i = 0; i <= count; ++i) {
    // The arc ends at 3, just short of pi, so that an arc cosine can recover the angle of each
    // point.
    const double angle = 3 * std::pow(static_cast<double>(i) / count, 1.3);
    for (int times = i % 7 == 0 ? 2 : 1; times > 0; --times)
      arc.AddPoint({radius * std::cos(angle), radius * std::sin(angle), 0});
  }
  return arc;
}

TEST(MorphPolylines, PointsGetPartnersBesideThem) {
  const PolyLine a = MakeLine({{0, 0, 0}, {10, 0, 0}}), b = MakeLine({{0, 1, 0}, {5, 1, 0}, {10, 1, 0}});
  // The middle point of b finds its partner inside a's only segment, at (5, 0, 0).
  EXPECT_EQ(MorphPolylines(a, b, 0.5).GetPoints(),
            (std::vector<Point>{{0, 0.5, 0}, {5, 0.5, 0}, {10, 0.5, 0}}));
  // Points that already face each other are not doubled.
  EXPECT_EQ(MorphPolylines(b, b, 0.3).GetPoints().size(), 3);
  EXPECT_TRUE(MorphPolylines(a, PolyLine(), 0.5).GetPoints().empty());
}

TEST(MorphPolylines, BetweenArcsLieArcs) {
  const PolyLine outer = MakeArc(10, 200), inner = MakeArc(6, 83);
  for (const double weight : {0.0, 0.25, 1.0}) {
    const PolyLine between = MorphPolylines(outer, inner, weight);
    EXPECT_GT(between.GetPoints().size(), 200);
    for (const Point& p : between.GetPoints()) EXPECT_NEAR(p.Length(), 10 - 4 * weight, 0.02) << weight;
  }
}

TEST(MorphPolylinesByLength, LeadsFromOneCurveToTheOther) {
  mathdef::krPolynomial<double> weight(1);
  weight[1] = 1;
  const PolyLine way = MorphPolylinesByLength(MakeArc(10, 50), MakeArc(6, 70), weight);
  EXPECT_EQ(way.GetPoints().front(), Point(10, 0, 0));
  EXPECT_LT(cadcam::Distance(way.GetPoints().back(), Point(6 * std::cos(3), 6 * std::sin(3), 0)), 1e-12);
  // The radius falls from 10 to 6 in step with the angle: at 1.5, halfway, it is 8.
  for (const Point& p : way.GetPoints())
    EXPECT_NEAR(p.Length(), 10 - 4 * std::acos(p.x / p.Length()) / 3, 0.02);
  // A single point has no length by which a share of the way could be measured.
  const PolyLine dot = MakeLine({{0, 0, 1}});
  EXPECT_EQ(MorphPolylinesByLength(dot, dot, weight).GetPoints(), dot.GetPoints());
}

}  // namespace
