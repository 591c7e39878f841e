/*
 * Closes contours with gaps of several sizes in place and compares the results as text.
 */
#include "cadcam/contours/closecontour.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using namespace cadcam::kr2dContourUtils;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

TEST(CloseContour, JoinsTheEnds) {
  // A gap this small is shared between two lines, both ends moving to 5e-08; beside an arc the
  // line alone gives way. A gap of 0.001 gets a line of its own.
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
  // Takes a copy of each case, since the contour is changed in place.
  for (auto [name, contour, expected] : cases) {
    CloseContour(contour);
    EXPECT_TRUE(contour.IsClosed()) << name;
    EXPECT_EQ(ToText(contour), expected) << name;
  }
  // Without elements there are no ends to join.
  Contour empty;
  EXPECT_THROW(CloseContour(empty), krcadcamException);
}

}  // namespace
