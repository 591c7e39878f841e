/*
 * Checks the matrices that GetFrame returns for shapes. The first three columns are the axes of
 * the shape and the fourth is its centre, so the matrix takes local coordinates around the centre
 * to space.
 */
#include "cadcam/shapes/getframe.h"

#include <gtest/gtest.h>

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;

TEST(GetFrame, FollowsTheCentreLine) {
  const struct {
    Point end, x, z;
  } cases[] = {
      {{0, 0, 10}, {0, -1, 0}, {-1, 0, 0}},
      {{5, 0, 0}, {0, 0, -1}, {0, -1, 0}},
      {{-5, 0, 0}, {0, 0, -1}, {0, 1, 0}},
  };
  for (const auto& c : cases) {
    const auto frame = GetFrame(krCylinder<double>({0, 0, 0}, c.end, 3));
    EXPECT_EQ(frame.GetColumn(0), c.x);
    // The second column follows the centre line, and the fourth is its midpoint because the line
    // starts at the origin.
    EXPECT_EQ(frame.GetColumn(1), c.end.Normalized());
    EXPECT_EQ(frame.GetColumn(2), c.z);
    EXPECT_EQ(frame.GetColumn(3), c.end / 2);
  }
  const auto frame = GetFrame(krClosedTorus<double>({1, 2, 3}, {-4, 6, 5}, 7));
  EXPECT_TRUE(IsIsometric(frame));
  // A mirrored frame would be isometric too, but with determinant -1.
  EXPECT_NEAR(frame.Determinant(), 1, 1e-15);
}

TEST(GetFrame, MapsTheBoxToItsCorners) {
  const krBox<double> box({1, 2, 3}, {4, 6, 8}, {1, -2, 0.5}, 50);
  const auto frame = GetFrame(box);
  for (int corner = 0; corner < 8; ++corner) {
    // The bits of the number choose the sides: corner 5 gives i = 1, j = 0, k = 1, so p = (2, -3,
    // 4), half the sizes 4, 6 and 8.
    const int i = corner & 1, j = corner >> 1 & 1, k = corner >> 2;
    Point p(i ? 2 : -2, j ? 3 : -3, k ? 4 : -4);
    EXPECT_LE(Distance(p.Transform(frame), box.GetCorner(i, j, k)), 1e-14);
  }
  // A size of 0 along x must not spoil that axis, which the quarter turn about z takes to y.
  EXPECT_EQ(GetFrame(krBox<double>({1, 2, 3}, {0, 6, 8}, {0, 0, 1}, 90)).GetColumn(0), Point(0, 1, 0));
}

}  // namespace
