/*
 * Tests that neighbouring elements which continue each other are merged: lines in line, arcs of
 * one circle, and flat arcs with whichever of the two they adjoin. Eliminate works in place, takes
 * a tolerance for the deviation, and may move the start of a closed contour unless the seam is to
 * be kept. It requires that each element starts exactly where the one before it ends.
 */
#include "cadcam/contours/krparallelsegmentseliminator.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

TEST(ParallelSegmentsEliminator, DrawsTheFewestElements) {
  const PolyLine square{{1, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}, {1, 0}};
  // The second arc is given its end points explicitly, so that it joins its neighbours without the
  // rounding of sines and cosines.
  const Arc first({0, 0}, 1, 270, 45), second({0, 0}, 1, 315, 45, first.GetEndPoint(), {1, 0});
  // Leaves its chord by 1e-5.
  const Arc flat({0, 0}, 1, 0, 0.5);
  const Point flatEnd = flat.GetEndPoint();
  const struct {
    const char* name;
    Contour contour;
    bool keepSeam;
    const char* expected;
  } cases[] = {
      {"lines in line", Contour(PolyLine{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}}), false, "0,0 - 4,0"},
      {"seam on a side", Contour(square), false, "2,0 - 2,2 - 0,2 - 0,0 - 2,0"},
      {"seam kept", Contour(square), true, "1,0 - 2,0 - 2,2 - 0,2 - 0,0 - 1,0"},
      {"a closed polyline", Chain(square), true, "1,0 - 2,0 - 2,2 - 0,2 - 0,0 - 1,0"},
      {"an L-shaped polyline", Chain(PolyLine{{0, 0}, {1, 0}, {2, 0}, {2, 5}}, Line({2, 5}, {2, 6})), false,
       "0,0 - 2,0 - 2,6"},
      {"contours in contours", Chain(Chain(Line({0, 0}, {1, 0}), Line({1, 0}, {1, 1})), Line({1, 1}, {1, 3})),
       false, "0,0 - 1,0 - 1,3"},
      {"arcs of one circle", Chain(first, second), false, "0,-1 (90) 1,0"},
      {"a line between arcs", Chain(second, Line({1, 0}, {1, 1}), Arc({2, 1}, 1, 180, -90)), false,
       "0.70711,-0.70711 (45) 1,0 - 1,1 (-90) 2,2"},
      {"a flat arc in a chain", Chain(Line({1, -1}, {1, 0}), flat, Line(flatEnd, flatEnd + Point(0, 1))),
       false, "1,-1 - 0.99996,1.0087"},
      {"a flat arc in a run", Chain(second, flat), false, "0.70711,-0.70711 (45.5) 0.99996,0.0087265"},
      {"a line of no length first", Chain(Line({1, 0}, {1, 0}), Arc({0, 0}, 1, 0, 90)), false,
       "1,0 (90) 0,1"},
      {"a line of no length last", Chain(Arc({0, 0}, 1, 0, 90), Line({0, 1}, {0, 1})), false, "1,0 (90) 0,1"},
      {"a line of no length and a circle", Chain(Line({0, 1}, {0, 1}), Arc({0, 0}, 1, 90, 360)), false,
       "0,1 (360) 0,1"},
      {"an arc of no length", Chain(second, Arc({5, 0}, 4, 180, 0), Line({1, 0}, {1, 1})), false,
       "0.70711,-0.70711 (45) 1,0 - 1,1"},
      {"no length at all", Chain(Line({1, 0}, {1, 0}), Line({1, 0}, {1, 0})), false, "1,0 - 1,0 - 1,0"},
      {"a loop between arcs",
       Chain(second, PolyLine{{1, 0}, {2, 0}, {3, 0}, {3, -1}, {1, -1}, {1, -0.5}, {1, 0}},
             Arc({2, 0}, 1, 180, -90)),
       false, "0.70711,-0.70711 (45) 1,0 - 3,0 - 3,-1 - 1,-1 - 1,0 (-90) 2,1"},
  };
  // Elements of no length vanish beside others that have one, but a contour made only of them
  // stays as it is. With the seam on a side, the start (1, 0) is dropped and the square begins at
  // (2, 0). In the loop case the closed polyline lies between arcs, so its ends are joints and not
  // a seam, and the point (1, 0) has to stay.
  for (auto [name, contour, keepSeam, expected] : cases) {
    krParallelSegmentsEliminator::Eliminate(contour, 0.001, keepSeam);
    EXPECT_EQ(ToText(contour), expected) << name;
  }
}

TEST(ParallelSegmentsEliminator, RejectsGaps) {
  // The gap of 1e-13 is far below the tolerance of 0.1, which therefore doesn't apply to gaps.
  Contour contour = Chain(Line({0, 0}, {1, 0}), Line({1, 1e-13}, {2, 0}));
  EXPECT_THROW(krParallelSegmentsEliminator::Eliminate(contour, 0.1, false), misc::krException);
  // The contour still has both elements after the exception.
  EXPECT_EQ(contour.GetElements().size(), 2u);
}

}  // namespace
