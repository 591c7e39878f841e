/*
 * Runs the quadratic solver over a table of equations, from those without any unknown to those
 * with two roots. Where roots exist, a single one is written to both outputs, and of two the one
 * with the larger magnitude comes first.
 */
#include "mathdef/krquadraticequation.h"

#include <gtest/gtest.h>

namespace mathdef {
namespace {

TEST(krSolveQuadraticEquation, TellsAllKindsOfSolutions) {
  using enum krQuadraticSolution;
  // Marks outputs that the solver must leave alone when there is no root to report.
  const double unset = 77;
  const struct {
    krQuadraticEquation equation;
    krQuadraticSolution solution;
    double x1, x2;
  } cases[] = {
      {{0, 0, 0}, AllNumbers, unset, unset},
      {{0, 0, 1}, NoNumber, unset, unset},
      {{0, 2, 4}, OneRoot, -2, -2},
      {{1, 0, -4}, TwoRoots, 2, -2},
      {{1, 0, 4}, NoRoot, unset, unset},
      {{3, 0, 0}, OneRoot, 0, 0},
      {{1, -3, 0}, TwoRoots, 3, 0},
      {{1, -2, 1}, OneRoot, 1, 1},
      {{1, -3, 2}, TwoRoots, 2, 1},
      {{1, 1e9, 1}, TwoRoots, -1e9, -1e-9},  // without cancellation
      {{1, -2, 1 + 1e-10, -1, 0, 1e-12}, NoRoot, unset, unset},
      {{1, -2, 1 + 1e-10, -1, 0, 1e-9}, OneRoot, 1, 1},
      {{1, -2, 1 + 1e-10, -1, 1e-9, 0}, OneRoot, 1, 1},
  };
  // The discriminant of the last three is about -4e-10. An allowance of 1e-12 is too small to
  // treat it as 0, whereas 1e-9 in either of the last two fields is enough. For b = 1e9 the
  // textbook formula would give 0 instead of -1e-9, because 1e18 - 4 rounds to 1e18.
  for (auto c : cases) {
    SCOPED_TRACE(testing::Message() << c.equation.a << ' ' << c.equation.b << ' ' << c.equation.c);
    double x1 = unset, x2 = unset;
    EXPECT_EQ(krSolveQuadraticEquation(c.equation, x1, x2), c.solution);
    EXPECT_DOUBLE_EQ(x1, c.x1);
    EXPECT_DOUBLE_EQ(x2, c.x2);
  }
}

}  // namespace
}  // namespace mathdef
