/*
 * Checks area, circle, distance and length functions for plane geometry, along with the
 * translation and conversion of contours. Counter-clockwise contours have positive area and
 * clockwise ones negative. The slot of MakeSlot, with known area and length, serves the area,
 * translation and length tests. For flat arcs a series supplies the expected value, and for the
 * largest distance a search over all pairs.
 */
#include "cadcam/measure/krplanarmeasures.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/krarccreator.h"
#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/lengthtests.h"
#include "cadcam/planar/kr2dtranslator.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using misc::MakeAutoPointer;

// A slot of width 2 along x from 0 to 3, counter-clockwise: area 6 + pi.
kr2dContour<double> MakeSlot() {
  kr2dContour<double> slot;
  slot.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(0, -1), Point(3, -1)));
  slot.AddGeometry(MakeAutoPointer<kr2dArc<double>>(Point(3, 0), 1.0, 270.0, 180.0));
  slot.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(3, 1), Point(0, 1)));
  slot.AddGeometry(MakeAutoPointer<kr2dArc<double>>(Point(0, 0), 1.0, 90.0, 180.0));
  return slot;
}

TEST(GetContourSignedArea, IsExactForFlatArcs) {
  for (double height = 1; height > 1e-9; height /= 10) {
    // across points to the left of the chord and is subtracted below, so the arc bulges to the
    // right; arc and line back then run counter-clockwise and the area is positive.
    const Point start(3, 4), end(13, 9), chord = end - start, across(-chord.y, chord.x);
    const auto arc = krArcCreator::CreateArcThroughThreePoints(
        start, (start + end) / 2 - across.Normalized() * height, end);
    const kr2dLine<double> back(end, start);
    // Two thirds of the box around it, but for the next term of the series.
    const double length = chord.Length(), expected = length * height * 2 / 3;
    // The next term is height^3 / (2 * length), so a factor of 0.6 covers it; 1e-12 is left for
    // rounding once the height is tiny.
    EXPECT_NEAR(GetContourSignedArea(Chain(*arc, back).GetElements()), expected,
                0.6 * height * height * height / length + 1e-12);
  }
}

TEST(GetContourSignedArea, CountsArcsOnBothSides) {
  kr2dContour<double> slot = MakeSlot();
  EXPECT_NEAR(GetContourSignedArea(slot.GetElements()), 6 + mathdef::kPi, 1e-12);
  slot.Reverse();
  EXPECT_NEAR(GetContourSignedArea(slot.GetElements()), -6 - mathdef::kPi, 1e-12);
  const std::vector<kr2dContour<double>::Element> circle{
      MakeAutoPointer<kr2dArc<double>>(Point(5, 5), 1.0, 20.0, 360.0)};
  EXPECT_NEAR(GetContourSignedArea(circle), mathdef::kPi, 1e-12);
  slot.AddGeometry(MakeAutoPointer<kr2dPoint<double>>(Point(0, 0)));
  EXPECT_THROW(GetContourSignedArea(slot.GetElements()), misc::krException);
}

TEST(GetCircleThroughPoints, WorksInThePlaneAndInSpace) {
  Point center;
  double radius = 0;
  EXPECT_TRUE(GetCircleThroughPoints<Point>({0, 0}, {2, 0}, {0, 2}, center, radius));
  EXPECT_EQ(center, Point(1, 1));
  EXPECT_DOUBLE_EQ(radius, std::sqrt(2));
  // Points in line have no circle, and center must keep its former value.
  EXPECT_FALSE(GetCircleThroughPoints<Point>({0, 0}, {2, 0}, {4, 0}, center, radius));
  EXPECT_EQ(center, Point(1, 1));
  krTPoint3d<double> center3d;
  // The three points lie in the plane y = 5, at distance 1 from (0, 5, 0).
  EXPECT_TRUE(GetCircleThroughPoints<krTPoint3d<double>>({1, 5, 0}, {0, 5, 1}, {-1, 5, 0}, center3d, radius));
  EXPECT_NEAR(Distance(center3d, {0, 5, 0}), 0, 1e-15);
}

TEST(GetMaxPointDistance, AgreesWithAllPairs) {
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    // Small grids give repeated points, points in line and parallel hull sides.
    kr2dPolyLine<double> lines[2];
    // Each coordinate takes one of size values; with size 1 the points all coincide.
    const int size = 1 + static_cast<int>(random() % 9);
    for (auto& line : lines) {
      for (size_t count = 1 + random() % 12; count > 0; --count) {
        line.GetPoints().emplace_back(random() % size, random() % size + 3);
      }
    }
    double largest = 0;
    for (const Point& a : lines[0].GetPoints()) {
      for (const Point& b : lines[1].GetPoints()) largest = std::max(largest, Distance(a, b));
    }
    ASSERT_EQ(GetMaxPointDistance(lines[0], lines[1]), largest) << "round " << round;
  }
  EXPECT_EQ(GetMaxPointDistance({{1, 1}}, {}), 0);
}

TEST(GetPointParametersOnSegment, FindsPointsWithinTheRounding) {
  // The 7 shows that results are appended. (12, 12) is beyond the end and 1e-9 beside the segment
  // is too far; the rest keep the order of the points, unsorted.
  std::vector<double> parameters{7};
  GetPointParametersOnSegment({0, 0}, {10, 10}, {{12, 12}, {5, 5}, {5, 5 + 1e-9}, {0, 0}, {2, 2 + 1e-12}},
                              parameters);
  ASSERT_EQ(parameters.size(), 4);
  EXPECT_EQ(parameters[1], 0.5);
  EXPECT_EQ(parameters[2], 0);
  EXPECT_NEAR(parameters[3], 0.2, 1e-12);
}

TEST(kr2dTranslator, MovesAllKindsOfElements) {
  kr2dContour<double> outer;
  outer.AddGeometry(MakeAutoPointer<kr2dContour<double>>(MakeSlot()));
  outer.AddGeometry(MakeAutoPointer<kr2dPolyLine<double>>(kr2dPolyLine<double>{{0, -1}, {5, 5}}));
  const kr2dContour<double> moved = kr2dTranslator::TranslateContour(outer, {10, 20});
  EXPECT_TRUE(moved.IsValid(0));
  EXPECT_EQ(moved.GetEndPoint(), Point(15, 25));
  const auto slot = moved.GetElements()[0].DynamicCast<kr2dContour<double>>();
  ASSERT_TRUE(slot);
  EXPECT_NEAR(GetContourSignedArea(slot->GetElements()), 6 + mathdef::kPi, 1e-11);
  // The right half circle reaches x = 4 and the top y = 1, so moved by (10, 20) the corner is (14,
  // 21).
  EXPECT_EQ(slot->GetBoundingBox().max, Point(14, 21));
  EXPECT_THROW(kr2dTranslator::Translate(kr2dPoint<double>(0, 0), {1, 1}), misc::krException);
}

TEST(ToContours, KeepsOneContourForEachPolyline) {
  // A lone point and an empty polyline keep their places, so contour i still belongs to polyline
  // i.
  const auto contours = kr2dContourUtils::ToContours({{{0, 0}, {1, 0}, {1, 1}, {0, 0}}, {{5, 5}}, {}});
  ASSERT_EQ(contours.size(), 3);
  EXPECT_TRUE(contours[0].IsClosed());
  EXPECT_EQ(contours[0].GetElements().size(), 3);
  EXPECT_EQ(contours[1].GetStartPoint(), Point(5, 5));
  EXPECT_TRUE(contours[2].GetElements().empty());
}

TEST(kr2dGeometryUtils, AddsUpShortElements) {
  kr2dContour<double> contour;
  // Two steps make 8e-13 and three 1.2e-12. Each element is short enough by itself, so only the
  // sum can pass the limit.
  const double step = 4e-13;
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(kr2dGeometryUtils::IsZeroLength(contour));
    contour.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(i * step, 0), Point((i + 1) * step, 0)));
  }
  EXPECT_FALSE(kr2dGeometryUtils::IsZeroLength(contour));
  EXPECT_TRUE(kr2dGeometryUtils::IsLongerThan(MakeSlot(), 12));
  // The comparison is strict: a length isn't longer than itself.
  EXPECT_FALSE(kr2dGeometryUtils::IsLongerThan(MakeSlot(), MakeSlot().GetLength()));
  EXPECT_TRUE(kr2dGeometryUtils::IsLengthWithin(kr2dPolyLine<double>{{1, 1}}, 0));
  // Start and end coincide, but the length travelled is 2.
  EXPECT_FALSE(kr2dGeometryUtils::IsLengthWithin(kr2dPolyLine<double>{{1, 1}, {1, 2}, {1, 1}}, 1.5));
}

}  // namespace
}  // namespace cadcam
