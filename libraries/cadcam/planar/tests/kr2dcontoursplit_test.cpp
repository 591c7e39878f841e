/*
 * Checks how a contour is divided by a directed line into a left and a right contour. The results
 * are compared as text, where a dash stands for a line, a number in brackets for the sweep of an
 * arc, and a bar for a jump between chains. Pieces that lie on the dividing line itself go where
 * the option sends them, and refused input is told by the message of the exception.
 */
#include "cadcam/planar/kr2dcontoursplit.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace intersect {
namespace {

using namespace cadcam;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;

TEST(ContourSplit, DividesAlongTheAxis) {
  // Points up, so left is where x is negative.
  const Line up({0, -5}, {0, 5});
  const Line onAxis({0, 2}, {0, 0});
  using enum ImpossibleSplit;
  const struct {
    const char* name;
    kr2dContour<double> contour;
    ImpossibleSplit option;
    // The square across the axis leaves two chains on the left, since its outline starts in the
    // middle of the left side: hence the bar between (0, 0) and (0, 1).
    const char *left, *right;
  } cases[] = {
      {"wholly left", Chain(Line({-3, 0}, {-1, 0}), Arc({-2, 0}, 1, 0, 90)), Throw, "-3,0 - -1,0 (90) -2,1",
       ""},
      {"a square across", Chain(PolyLine({{-1, 0}, {1, 0}, {1, 1}, {-1, 1}, {-1, 0}})), Throw,
       "-1,0 - 0,0 | 0,1 - -1,1 - -1,0", "0,0 - 1,0 - 1,1 - 0,1"},
      {"a half circle in a nested contour", Chain(Chain(Arc({0, 0}, 1, 0, 180))), Throw, "0,1 (90) -1,0",
       "1,0 (90) 0,1"},
      {"on the axis, right", Chain(Line({1, 2}, {0, 2}), onAxis), AddToSecond, "", "1,2 - 0,2 - 0,0"},
      {"on the axis, left", Chain(Line({1, 2}, {0, 2}), onAxis), AddToFirst, "0,2 - 0,0", "1,2 - 0,2"},
      {"on the axis, both", Chain(onAxis), AddToBoth, "0,2 - 0,0", "0,2 - 0,0"},
      {"on the axis, dropped", Chain(Line({1, 2}, {0, 2}), onAxis), Skip, "", "1,2 - 0,2"},
      {"polyline of one point", Chain(PolyLine({{1, 1}})), Throw, "", ""},
  };
  for (const auto& c : cases) {
    kr2dContour<double> left, right;
    kr2dContourSplit(c.contour, up, c.option, left, right);
    EXPECT_EQ(ToText(left), c.left) << c.name;
    EXPECT_EQ(ToText(right), c.right) << c.name;
  }
}

// The dividing line touches a round end in its middle, but for rounding errors.
TEST(ContourSplit, KeepsTheRoundEndOfASlot) {
  for (int degrees = 0; degrees < 360; ++degrees) {
    const double angle = degrees * M_PI / 180, radius = 1 + degrees * 0.07;
    const krTPoint2d<double> along(std::cos(angle), std::sin(angle)), left(-along.y, along.x);
    // The tip is the point of the round end farthest along the slot. A line through it at a right
    // angle touches the arc there, and no part of the slot may be taken for lying beyond it or on
    // it.
    const krTPoint2d<double> start(12.3456, -7.8912), end = start + along * 20, tip = end + along * radius;
    const auto slot = Chain(Line(start - left * radius, end - left * radius),
                            Arc(end, end - left * radius, end + left * radius, false),
                            Line(end + left * radius, start + left * radius),
                            Arc(start, start + left * radius, start - left * radius, false));
    kr2dContour<double> whole, nothing;
    // The line runs in the direction of left, which puts the slot on its left side. It reaches 100
    // to both sides, more than the largest radius of 26.13.
    kr2dContourSplit(slot, Line(tip - left * 100, tip + left * 100), ImpossibleSplit::Throw, whole, nothing);
    EXPECT_EQ(whole.GetElements().size(), 4) << degrees;
    EXPECT_TRUE(nothing.GetElements().empty()) << degrees;
  }
}

TEST(ContourSplit, RefusesWhatItCannotCut) {
  const Line up({0, -5}, {0, 5});
  kr2dContour<double> left, right;
  const auto getMessage = [&](const kr2dGeometry<double>& geometry, ImpossibleSplit option) {
    try {
      kr2dContourSplit(geometry, up, option, left, right);
    } catch (const misc::krException& exception) {
      return exception.GetMessage();
    }
    // Without an exception the text is empty and can't match an expected message, so a missing
    // refusal fails too.
    return misc::krstring();
  };
  const Line onAxis({0, 2}, {0, 0});
  EXPECT_EQ(getMessage(onAxis, ImpossibleSplit::Throw), L"Split geoemtry impossible");
  EXPECT_EQ(getMessage(onAxis, ImpossibleSplit(6)), L"Unknown type of impossible split option");
  // A point is refused even with the option that drops undecidable pieces.
  EXPECT_EQ(getMessage(kr2dPoint<double>(1, 1), ImpossibleSplit::Skip), L"Unable to split a point");
}

}  // namespace
}  // namespace intersect
