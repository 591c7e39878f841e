/*
 * Checks the solvers for polynomials of degree two to four, the refinement of a root and the
 * bracketed search. Known roots are compared one by one, and random quartics are multiplied out
 * from their roots and solved back. The remaining tests pin what happens without a leading
 * coefficient, at a slope of zero and when a function gives no number.
 */
#include "collision/contact/solvers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

using Roots = std::vector<double>;

// The number of coefficients, highest power first, picks the solver: three for quadsolve, four for
// kubsolve, five for quartsolve. Only the roots counted by the result are copied.
Roots solve(const Roots& c) {
  double two[2], three[3], four[4];
  const double* roots = c.size() == 3 ? two : c.size() == 4 ? three : four;
  const int count = c.size() == 3   ? prof::quadsolve(c[0], c[1], c[2], two)
                    : c.size() == 4 ? prof::kubsolve(c[0], c[1], c[2], c[3], three)
                                    : prof::quartsolve(c[0], c[1], c[2], c[3], c[4], four);
  return {roots, roots + count};
}

TEST(Solvers, GiveEachRootOnceInAscendingOrder) {
  const struct {
    Roots coefficients, roots;
  } cases[] = {
      {{0, 0, 1}, {}},
      {{0, 2, -4}, {2}},
      {{1, -2, 1}, {1}},
      {{1, 0, -1}, {-1, 1}},
      {{1, 0, 0, 0}, {0}},
      {{1, 0, -1, 0}, {-1, 0, 1}},
      {{1, 0, 1, 0}, {0}},
      {{1, -3, 3, -1}, {1}},
      {{1, 0, -3, 2}, {-2, 1}},
      {{2, -12, 22, -12}, {1, 2, 3}},
      {{1, 0, -5, 0, 4}, {-2, -1, 1, 2}},
      {{1, 0, 0, 0, 0}, {0}},
      {{1, 0, 1, 0, 0}, {0}},
      {{1, 0, -1, 0, 0}, {-1, 0, 1}},
      {{1, 0, 0, 0, 1}, {}},
      {{1, 0, -3, 0, -4}, {-2, 2}},
      {{1, 0, -2, 0, 1}, {-1, 1}},
  };
  for (const auto& [coefficients, expected] : cases) {
    const Roots roots = solve(coefficients);
    // The sizes must agree before the loop indexes both lists.
    ASSERT_EQ(roots.size(), expected.size()) << testing::PrintToString(coefficients);
    for (size_t i = 0; i < roots.size(); ++i) EXPECT_NEAR(roots[i], expected[i], 1e-12);
  }
  double roots[2];
  // When every number is a root the count is 3, more than the array holds, so this case does not
  // go through solve, which would copy three.
  EXPECT_EQ(prof::quadsolve(0, 0, 0, roots), 3);
}

TEST(Solvers, FindTheRootsOfRandomProducts) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> range(-10, 10);
  for (int run = 0; run < 1000; ++run) {
    Roots expected{range(random), range(random), range(random), range(random)};
    std::sort(expected.begin(), expected.end());
    bool isApart = true;
    // Roots that nearly coincide react strongly to rounding in the coefficients and could not meet
    // the 1e-7 below.
    for (int i = 0; i < 3; ++i) isApart &= expected[i + 1] - expected[i] > 0.1;
    if (!isApart) continue;
    Roots product{1};
    for (const double root : expected) {
      product.push_back(0);
      // Multiplies by (x - root) in place. It runs from the back so that product[i - 1] is still
      // the old value: {1, -2, 0} with root 3 becomes {1, -5, 6}.
      for (size_t i = product.size() - 1; i > 0; --i) product[i] -= root * product[i - 1];
    }
    const Roots roots = solve(product);
    ASSERT_EQ(roots.size(), 4u) << testing::PrintToString(expected);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(roots[i], expected[i], 1e-7);
  }
}

TEST(Solvers, FailWithoutALeadingCoefficient) {
  double three[3], four[4];
  testing::internal::CaptureStderr();
  EXPECT_THROW(prof::kubsolve(0, 1, 1, 1, three), prof::MathFehler);
  EXPECT_THROW(prof::quartsolve(0, 1, 1, 1, 1, four), prof::MathFehler);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "kubsolve: a=0\nquartsolve: a=0\n");
}

TEST(Solvers, RefineARoot) {
  // Here the lowest power comes first, the reverse of the solvers above: -2 + x².
  const double squareOfTwo[] = {-2, 0, 1};
  EXPECT_EQ(prof::newtonRefine(squareOfTwo, 1.4, 0), 1.4);
  EXPECT_NEAR(prof::newtonRefine(squareOfTwo, 1.4, 5), std::sqrt(2), 1e-15);
  // At 0 the slope 2x is zero and a Newton step would divide by it.
  EXPECT_THROW(prof::newtonRefine(squareOfTwo, 0, 5), prof::MathFehler);
}

TEST(Solvers, ASearchThatMeetsNoNumberEnds) {
  // Each end is followed by the function's value there: 0 with -2, then 2 with 2.
  EXPECT_NEAR(prof::pegasus([](double x) { return x * x - 2; }, 0, -2, 2, 2, 1e-14, 1e-14), std::sqrt(2),
              1e-13);
  // The values given for the ends are ordinary numbers, so NAN first turns up inside the search.
  EXPECT_THROW(prof::pegasus([](double) { return NAN; }, 0, -1, 1, 1, 1e-9, 1e-9), prof::WerkzeugFehler);
}

}  // namespace
