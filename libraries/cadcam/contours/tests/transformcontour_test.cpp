#include "cadcam/contours/transformcontour.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Matrix = krMatrix<double, 3, 3>;

TEST(ContourTransformation, MovesAllElements) {
  const Contour contour = Chain(Line({0, 0}, {1, 0}), Arc({1, 1}, 1, 270, 90));
  Matrix turn, mirror, grow;
  turn.SetRotationAroundPoint({1, 0}, 90);
  mirror(1, 1) = -1;
  grow(0, 0) = grow(1, 1) = 2;
  grow(0, 2) = 5;
  EXPECT_EQ(ToText(TransformContour(contour, Matrix())), ToText(contour));
  EXPECT_EQ(ToText(TransformContour(contour, turn)), "1,-1 - 1,0 (90) 0,1");
  EXPECT_EQ(ToText(TransformContour(contour, mirror)), "0,0 - 1,0 (-90) 2,-1");
  EXPECT_EQ(ToText(TransformContour(contour, grow)), "5,0 - 7,0 (90) 9,2");

  const Contour nested = TransformContour(Chain(contour, PolyLine{{2, 1}, {3, 3}}), grow);
  ASSERT_EQ(nested.GetElements().size(), 2u);
  EXPECT_EQ(ToText(dynamic_cast<const Contour&>(*nested.GetElements()[0])), "5,0 - 7,0 (90) 9,2");
  const auto& polyline = dynamic_cast<const PolyLine&>(*nested.GetElements()[1]);
  EXPECT_EQ(polyline.GetPoints(), (PolyLine{{9, 2}, {11, 6}}.GetPoints()));

  grow(0, 0) = 3;
  EXPECT_THROW(TransformContour(contour, grow), misc::krException);
  Matrix stretch, shear;
  stretch(0, 0) = 2;
  shear(0, 1) = 0.1;
  for (const Matrix& matrix : {stretch, shear}) {
    EXPECT_THROW(TransformContour(Chain(Arc({0, 0}, 1, 0, 360)), matrix), misc::krException);
    EXPECT_NO_THROW(TransformContour(Chain(Line({0, 0}, {1, 0})), matrix));
  }
  EXPECT_THROW(TransformContour(Chain(kr2dPoint<double>(0, 0)), turn), misc::krException);
}

}  // namespace
