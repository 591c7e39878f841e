/*
 * Checks the largest absolute coordinate found for single shapes and for contours nested in
 * contours.
 */
#include "cadcam/geometry/krscalecalculator.h"

#include <gtest/gtest.h>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"

namespace {

TEST(krScaleCalculator, IsTheLargestCoordinateInReach) {
  const auto scale = &cadcam::krScaleCalculator<double>::GetScale;
  // The larger center coordinate plus the radius, 4 + 2, whatever part of the circle the arc
  // covers.
  EXPECT_EQ(scale(cadcam::kr2dArc<double>({3, -4}, 2, 0, 10)), 6);
  EXPECT_EQ(scale(cadcam::kr2dLine<double>({-5, 1}, {2, 2})), 5);
  EXPECT_EQ(scale(cadcam::kr2dPoint<double>(1, -2)), 2);

  cadcam::kr2dContour<double> inner, outer;
  EXPECT_EQ(scale(outer), 0);
  inner.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dPolyLine<double>>(
      cadcam::kr2dPolyLine<double>{{1, 1}, {-7, 0}, {0, 2}}));
  outer.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dPoint<double>>(1, 1));
  outer.AddGeometry(misc::MakeAutoPointer<cadcam::kr2dContour<double>>(inner));
  // From the -7 of the polyline two levels down.
  EXPECT_EQ(scale(outer), 7);
}

}  // namespace
