/*
 * Tests of helpers that flatten nested contours, make contours from polylines and boxes, close
 * open contours and draw flat arcs as lines. Flattening and extracting return independent copies,
 * while closing and replacing arcs change the contour they are given. Most results are compared as
 * text, where a number in parentheses is the sweep of an arc.
 */
#include "cadcam/contours/kr2dcontourutils.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using namespace cadcam::kr2dContourUtils;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

TEST(ContourUtils, FlattensToCopies) {
  // Contours within contours are resolved to any depth shown here, and the polyline falls apart
  // into its three lines.
  const Contour nested =
      Chain(Line({0, 0}, {1, 0}), Chain(Arc({1, 1}, 1, 270, 90), Chain(Line({2, 1}, {2, 2}))),
            PolyLine{{2, 2}, {3, 2}, {3, 3}, {0, 0}});
  Contour flat = Flatten(nested);
  EXPECT_EQ(ToText(flat), "0,0 - 1,0 (90) 2,1 - 2,2 - 3,2 - 3,3 - 0,0");
  flat.Reverse();
  // Reversing the flat contour must leave the nested one as it was, which would fail if both
  // shared their elements.
  EXPECT_EQ(nested.GetElements()[0]->GetEndPoint(), Point(1, 0));
  EXPECT_EQ(Flatten(kr2dPoint<double>(1, 2)).GetElements().size(), 1u);
  EXPECT_TRUE(Flatten(Contour()).GetElements().empty());

  ExtractGeometries(nested)[0]->Reverse();
  EXPECT_EQ(nested.GetElements()[0]->GetEndPoint(), Point(1, 0));
}

TEST(ContourUtils, MakesContoursOfLines) {
  EXPECT_EQ(ToText(ConvertPolyLineToContour({{0, 0}, {1, 0}, {1, 1}})), "0,0 - 1,0 - 1,1");
  // A single point has no side, so the contour has no elements. A default box gives none either.
  EXPECT_EQ(ToText(ConvertPolyLineToContour({{0, 0}})), "");
  EXPECT_EQ(ToText(ConvertBoxToContour({{0, 0}, {2, 1}})), "0,0 - 0,1 - 2,1 - 2,0 - 0,0");
  EXPECT_EQ(ToText(ConvertBoxToContour({})), "");
}

TEST(ContourUtils, ClosesContours) {
  // Between lines a small gap closes at its middle, 5e-08, but at an arc the line alone moves. A
  // gap of 0.001 is too large for that and gets a line of its own. In the near circle the ends are
  // 1.7453e-08 apart, so the start turns by half of that and the sweep becomes -360. The tiny arc
  // has the same gap but must not grow into a circle, so a line closes it.
  const double gap = 1e-7;
  const struct {
    const char* name;
    Contour contour;
    const char* expected;
  } cases[] = {
      {"closed", Contour(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, 0}}), "0,0 - 1,0 - 1,1 - 0,0"},
      {"small gap", Contour(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, gap}}), "0,5e-08 - 1,0 - 1,1 - 0,5e-08"},
      {"small gap at an arc", Chain(Arc({0, 0}, 1, 0, 180), Line({-1, 0}, {1 + gap, 0})),
       "1,0 (180) -1,0 - 1,0"},
      {"large gap", Contour(PolyLine{{0, 0}, {1, 0}, {1, 1}, {0, 0.001}}), "0,0 - 1,0 - 1,1 - 0,0.001 - 0,0"},
      {"almost a circle", Chain(Arc({0, 0}, 1, 90, -360 + 1e-6)), "-8.7266e-09,1 (-360) -8.7266e-09,1"},
      {"a tiny arc", Chain(Arc({0, 0}, 1, 90, 1e-6)), "0,1 (1e-06) -1.7453e-08,1 - 0,1"},
  };
  for (auto [name, contour, expected] : cases) {
    CloseContour(contour);
    EXPECT_TRUE(contour.IsClosed()) << name;
    EXPECT_EQ(ToText(contour), expected) << name;
  }
  Contour empty;
  // Without elements there are no ends to join, and that is an error rather than a contour that
  // counts as closed.
  EXPECT_THROW(CloseContour(empty), krcadcamException);
}

TEST(ContourUtils, DrawsFlatArcsAsLines) {
  // The heights are 1.25e-4 of 10, 5e-4 of 0.1, 0.00125 of 100, and that of a circle.
  const auto arc = [](double radius, double chord) {
    return Arc({0, 0}, radius, 0, 2 * std::asin(chord / 2 / radius) * 180 / M_PI);
  };
  // The chord of the circle is zero, so judging by chord length alone would take it for tiny. Its
  // height is the diameter, 20, and it stays.
  Contour contour = Chain(arc(10, 0.1), arc(0.1, 0.02), arc(100, 1), Arc({0, 0}, 10, 0, 360));
  ReplaceFlatArcsWithLines(contour);
  std::string kinds;
  for (const auto& element : contour.GetElements()) kinds += dynamic_cast<const Line*>(&*element) ? 'L' : 'A';
  EXPECT_EQ(kinds, "LAAA");
}

}  // namespace
