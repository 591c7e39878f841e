/*
 * Checks 4x4 and 3x3 matrices through the points and directions they move, and through the entries
 * they hold. A test sets a matrix up, applies it with Transform or Rotate and compares the result
 * within a tolerance, or exactly where rounding is not acceptable. Translation sits in column 3,
 * and a default matrix is the identity, which the tests use as their starting point. The later
 * tests cover interpolation between two placements and the predicates that tell rigid motions and
 * rotations apart.
 */
#include "mathdef/krmatrix.h"

#include <gtest/gtest.h>

namespace {

using Matrix = cadcam::krMatrix<double, 4, 4>;
using Point = cadcam::krTPoint3d<double>;

// A NaN in either point fails the check too, since NaN <= tolerance is false.
void ExpectNear(const Point& a, const Point& b, double tolerance = 1e-12) {
  EXPECT_LE(Distance(a, b), tolerance) << a.x << " " << a.y << " " << a.z;
}

// Compared with == on purpose: the cosine of pi / 2 in double is about 6e-17 and the sine of pi
// about 1.2e-16, so plain trigonometry would fail here.
TEST(krMatrix, QuarterAndHalfTurnsAreExact) {
  Matrix m;
  m.SetRotationAroundAxis({0, 0, 1}, 90);
  EXPECT_EQ(m(0, 0), 0);
  EXPECT_EQ(m(2, 2), 1);
  m.SetRotationAroundAxis({0, 0, 1}, 180);
  EXPECT_EQ(m(0, 1), 0);
  EXPECT_EQ(m(1, 0), 0);
}

// Without a second argument five decimals are written, rounded: 0.12345678 becomes 0.12346. The
// -7.5 in row 0, column 2 shows that matrices are written row by row.
TEST(ToString, HasTheDecimalsThatAreAskedFor) {
  const cadcam::krTPoint2d<double> low(-1.25, 0.12345678), high(2, 3);
  cadcam::krMatrix<double, 3, 3> m;
  m(0, 2) = -7.5;
  const struct {
    misc::krstring text;
    const wchar_t* expected;
  } cases[] = {
      {misc::ToString(low), L"(-1.25000, 0.12346)"},
      {misc::ToString(Point(1, 2, 0.0625), 4), L"(1.0000, 2.0000, 0.0625)"},
      {misc::ToString(cadcam::kr2dBoundingBox(low, high), 3), L"BLN: (-1.250, 0.123) URF: (2.000, 3.000)"},
      {misc::ToString(cadcam::kr2dBoundingBox<double>()), L"Not initialized"},
      {misc::ToString(m, 1), L"[(1.0, 0.0, -7.5) (0.0, 1.0, 0.0) (0.0, 0.0, 1.0)]"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

// Pairs each of 60 directions (5 points, 3 lengths, 4 offsets) with each other one and itself.
// Nearly parallel and nearly opposite pairs are the hard ones, since the rotation axis is then
// badly determined.
template <class T>
void ExpectToTurnOneDirectionOntoAnother(double tolerance) {
  std::vector<cadcam::krTPoint3d<T>> directions;
  for (const Point& p :
       {Point(0, 0, 1), Point(1, 0, 0), Point(1, 1, 1), Point(0.3, -2, 5), Point(2, 7, -1)}) {
    // Equal and opposite ones, also by a rounding error and by a little more.
    for (const double length : {1.0, -1.0, -1 / 3.0}) {
      for (const double aside : {0.0, 1e-7, 1e-4, 1e-3})
        directions.push_back(cadcam::krTPoint3d<T>((length * (p + Point(0, aside, 0))).Normalized()));
    }
  }
  for (const auto& target : directions) {
    for (const auto& source : directions) {
      cadcam::krMatrix<T, 4, 4> m;
      m.SetRotationOnto(target, source, {1, 2, 3});
      auto turned = source;
      EXPECT_LE(Distance(turned.Transform(m, true), target), tolerance);
      // A reflection could also carry source onto target; its determinant of -1 rules it out here.
      EXPECT_NEAR(m.Determinant(), 1, tolerance);
    }
  }
}

TEST(krMatrix, TurnsOneDirectionOntoAnother) {
  ExpectToTurnOneDirectionOntoAnother<double>(2e-8);
  ExpectToTurnOneDirectionOntoAnother<float>(1e-6);
}

TEST(krMatrix, InverseUndoesAndRefusesSingular) {
  Matrix m;
  m.SetRotationAroundAxis(Point(1, 2, 3).Normalized(), {4, 5, 6}, 33);
  Point p(7, 8, 9);
  ExpectNear(p.Transform(m).Transform(m.Inverse()), {7, 8, 9}, 1e-11);
  // Back to the identity, so that clearing one diagonal entry makes the determinant exactly 0.
  m = {};
  m(0, 0) = 0;
  EXPECT_THROW(m.Inverse(), misc::krMathException);
  // The determinant is now 1e-300: tiny, but still invertible, so a threshold such as 1e-12 on it
  // would be wrong.
  m(0, 0) = 1e-300;
  EXPECT_NO_THROW(m.Inverse());
}

TEST(krMatrix, ReflectsInAPlane) {
  Matrix m;
  // The normal comes first and need not have length 1; the plane is z = 5. The point at z = 3
  // lands at 2 * 5 - 3 = 7.
  m.SetReflection({0, 0, 2}, {0, 0, 5});
  Point p(1, 2, 3);
  ExpectNear(p.Transform(m), {1, 2, 7});
}

TEST(krMatrix, TurnsInThePlane) {
  cadcam::krMatrix<double, 3, 3> m;
  m.SetRotationAroundPoint({1, 0}, 90);
  Point p(2, 0, 1);
  // Rotate changes p itself: (2, 0) goes to (1, 1), and the next line turns that p back to (2, 0).
  // The third coordinate of 1 lets the 3x3 matrix shift the point.
  ExpectNear(p.Rotate(m), {1, 1, 1});
  ExpectNear(p.Rotate(m.Inverse()), {2, 0, 1});
}

TEST(krMatrix, DividesPointsButNotDirections) {
  Matrix m;
  m(3, 3) = 2;
  // The bottom right entry makes the homogeneous coordinate 2, so the point is halved. With true
  // as second argument there is no division.
  EXPECT_EQ(Point(1, 2, 3).Transform(m), Point(0.5, 1, 1.5));
  EXPECT_EQ(Point(1, 2, 3).Transform(m, true), Point(1, 2, 3));
}

TEST(krMatrix, InterpolatesPlacements) {
  Matrix start, end;
  end.SetRotationAroundAxis({1, 0, 0}, 180);
  end.SetColumn(3, {4, 0, 0});
  // Two steps normally give three placements. Here the z axes (0, 0, 1) and (0, 0, -1) average to
  // zero, so the middle one is left out.
  EXPECT_EQ(cadcam::InterpolateTransformations(start, end, 2).size(), 2);  // z vanishes half-way
  end.SetRotationAroundAxis({1, 0, 0}, 90);
  end.SetColumn(3, {4, 0, 0});
  const auto placements = cadcam::InterpolateTransformations(start, end, 2);
  ASSERT_EQ(placements.size(), 3);
  EXPECT_EQ(placements[0], start);
  // The z axis goes from (0, 0, 1) to (0, -1, 0); their mean is (0, -0.5, 0.5), which has to be
  // normalized again.
  ExpectNear(placements[1].GetColumn(2), Point(0, -1, 1).Normalized());
  ExpectNear(placements[1].GetColumn(3), {2, 0, 0});
}

template <class T>
cadcam::krMatrix<T, 4, 4> Diagonal(T x, T y, T z) {
  cadcam::krMatrix<T, 4, 4> m;
  m(0, 0) = x, m(1, 1) = y, m(2, 2) = z;
  return m;
}

TEST(krMatrix, TellsRigidFromOtherMotions) {
  Matrix turn;
  turn.SetRotationAroundAxis({0, 0, 1}, 30);
  turn.SetColumn(3, {5, 6, 7});
  EXPECT_TRUE(IsIsometric(turn));
  // Even a small entry in the bottom row makes the matrix projective, so it no longer counts as
  // isometric.
  turn(3, 2) = 1e-5;
  EXPECT_FALSE(IsIsometric(turn));
  // These two scales enclose the tolerance: 4e-6 off is accepted, 1e-5 off is not.
  const double large = 1 + 1e-5, small = 1 + 4e-6;
  EXPECT_FALSE(IsIsometric(Diagonal(large, large, large)));
  EXPECT_TRUE(IsIsometric(Diagonal(small, small, small)));

  EXPECT_FALSE(IsNotRigidMotion(Diagonal<float>(1, 1, 1)));
  EXPECT_TRUE(IsNotRigidMotion(Diagonal<float>(2, 1, 1)));
  EXPECT_TRUE(IsNotRigidMotion(Diagonal<float>(1, 1, -1)));
  // A reflection whose determinant misses -1 by more than a rounding error.
  EXPECT_TRUE(IsNotRigidMotion(Diagonal<float>(1.000004f, 1.000004f, -1.000004f)));
}

TEST(krMatrix, ComparesRotationsOnly) {
  Matrix a, b;
  b.SetColumn(3, {1, 2, 3});
  // Neither the translation nor the bottom row counts as a part of the rotation.
  b(3, 0) = 4;
  EXPECT_FALSE(RotationsDiffer(a, b));
  b(0, 1) = 5e-7;
  EXPECT_FALSE(RotationsDiffer(a, b));
  b(0, 1) = 2e-6;
  EXPECT_TRUE(RotationsDiffer(a, b));
  // NaN has to count as a difference, although a test like difference > tolerance would be false
  // for it.
  b(0, 1) = std::nan("");
  EXPECT_TRUE(RotationsDiffer(a, b));
}

}  // namespace
