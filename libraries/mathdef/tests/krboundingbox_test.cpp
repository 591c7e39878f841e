/*
 * Tests bounding boxes where they are empty, flat or shrunk. A default box is empty, which is not
 * the same as flat: measuring it throws, while inflating or transforming it leaves it empty.
 */
#include "mathdef/krboundingbox.h"

#include <gtest/gtest.h>

#include "mathdef/krmatrix.h"

namespace {

using Box2d = cadcam::kr2dBoundingBox<double>;
using Box3d = cadcam::kr3dBoundingBox<double>;

TEST(krBoundingBox, TellsEmptyFromFlat) {
  EXPECT_FALSE(Box2d().IsDegenerate());
  EXPECT_TRUE(Box2d({0, 0}, {0, 5}).IsDegenerate());
  EXPECT_FALSE(Box2d({0, 0}, {2, 4}).IsDegenerate());
  EXPECT_EQ(Box2d({0, 0}, {2, 4}).GetCenter(), (cadcam::krTPoint2d<double>(1, 2)));
  Box2d almostEmpty;
  // One coordinate that is set is enough to pass the check.
  almostEmpty.min.x = 0;
  EXPECT_NO_THROW(almostEmpty.ThrowIfUninitialized());
  EXPECT_THROW(Box2d().GetCenter(), misc::krException);
  EXPECT_THROW(Box3d().GetDiagonalLength(), misc::krException);
  EXPECT_THROW(cadcam::kr3dBoundingBox<float>().GetSizeZ(), misc::krException);
}

TEST(krBoundingBox, ShrinksDownToEmpty) {
  EXPECT_EQ(Box2d({0, 0}, {1, 1}).Inflate(-0.5), Box2d({0.5, 0.5}, {0.5, 0.5}));
  // Both sides would shrink to 1 - 1.2 = -0.2, so the box becomes the default one instead of
  // turning inside out. In three dimensions one such axis is enough.
  EXPECT_EQ(Box2d({0, 0}, {1, 1}).Inflate(-0.6), Box2d());
  EXPECT_EQ(Box2d().Inflate(5), Box2d());
  EXPECT_EQ(Box3d({0, 0, 0}, {1, 1, 1}).Inflate(1, 2, -0.6), Box3d());
}

TEST(krBoundingBox, MeasuresDistancesAndTransforms) {
  const Box3d box({0, 0, 0}, {1, 2, 3});
  EXPECT_EQ(box.GetSquaredDistance({0.5, 1, 2}), 0);
  // The point is 3 outside in x, inside in y and 4 outside in z: 9 + 16 = 25.
  EXPECT_EQ(box.GetSquaredDistance({-3, 1, 7}), 25);
  cadcam::krMatrix<double, 4, 4> turn;
  turn.SetRotationAroundAxis({0, 0, 1}, 90);
  const Box3d turned = Transform(box, turn);
  // The quarter turn takes (x, y) to (-y, x), so the y range of 0 to 2 becomes -2 to 0 in x.
  EXPECT_NEAR(turned.min.x, -2, 1e-15);
  EXPECT_NEAR(turned.max.y, 1, 1e-15);
  EXPECT_EQ(Transform(Box3d(), turn), Box3d());
}

}  // namespace
