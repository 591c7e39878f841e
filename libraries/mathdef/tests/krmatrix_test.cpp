#include "mathdef/krmatrix.h"

#include <gtest/gtest.h>

namespace {

using Matrix = cadcam::krMatrix<double, 4, 4>;
using Point = cadcam::krTPoint3d<double>;

void ExpectNear(const Point& a, const Point& b, double tolerance = 1e-12) {
  EXPECT_LE(Distance(a, b), tolerance) << a.x << " " << a.y << " " << a.z;
}

TEST(krMatrix, QuarterAndHalfTurnsAreExact) {
  Matrix m;
  m.SetRotationAroundAxis({0, 0, 1}, 90);
  EXPECT_EQ(m(0, 0), 0);
  EXPECT_EQ(m(2, 2), 1);
  m.SetRotationAroundAxis({0, 0, 1}, 180);
  EXPECT_EQ(m(0, 1), 0);
  EXPECT_EQ(m(1, 0), 0);
}

TEST(krMatrix, TurnsOneDirectionOntoAnother) {
  const Point directions[] = {{0, 0, 1},
                              {0, 0, -1},
                              {1, 0, 0},
                              Point(1, 1, 1).Normalized(),
                              Point(-1, -1, -1).Normalized(),
                              Point(0.3, -2, 5).Normalized()};
  for (const Point& target : directions) {
    for (const Point& source : directions) {
      Matrix m;
      m.SetRotationOnto(target, source, {1, 2, 3});
      Point turned = source;
      ExpectNear(turned.Transform(m, true), target);
      EXPECT_NEAR(m.Determinant(), 1, 1e-12);
    }
  }
}

TEST(krMatrix, InverseUndoesAndRefusesSingular) {
  Matrix m;
  m.SetRotationAroundAxis(Point(1, 2, 3).Normalized(), {4, 5, 6}, 33);
  Point p(7, 8, 9);
  ExpectNear(p.Transform(m).Transform(m.Inverse()), {7, 8, 9}, 1e-11);
  m = {};
  m(0, 0) = 0;
  EXPECT_THROW(m.Inverse(), misc::krMathException);
  m(0, 0) = 1e-300;
  EXPECT_NO_THROW(m.Inverse());
}

TEST(krMatrix, ReflectsInAPlane) {
  Matrix m;
  m.SetReflection({0, 0, 2}, {0, 0, 5});
  Point p(1, 2, 3);
  ExpectNear(p.Transform(m), {1, 2, 7});
}

}  // namespace
