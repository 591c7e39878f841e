/*
 * Checks polynomials whose coefficients are stored from the constant term upwards: evaluation,
 * derivatives, changes of degree, root finding and fitting. The root finder returns only the real
 * roots from 0 to 1, in ascending order and with repetitions. Fitting turns conditions on values
 * and derivatives into a polynomial with one coefficient per condition; the linear solver is also
 * tested by itself.
 */
#include "mathdef/krpolynomial.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

using namespace mathdef;

// Needs at least one coefficient, since size() - 1 would wrap around for an empty list.
krPolynomial<double> Make(std::initializer_list<double> coefficients) {
  krPolynomial<double> p(coefficients.size() - 1);
  size_t i = 0;
  for (const double c : coefficients) p[i++] = c;
  return p;
}

TEST(krPolynomial, EvaluatesItselfAndItsDerivative) {
  const auto p = Make({1, 2, 3});
  EXPECT_EQ(p.Evaluate(1), 6);
  EXPECT_EQ(p.EvaluateDerivative(1), 8);
  EXPECT_EQ(p.GetDerivative().GetDegree(), 1);
  EXPECT_EQ(p.GetDerivative().Evaluate(2), p.EvaluateDerivative(2));
  EXPECT_EQ(Make({7}).EvaluateDerivative(3), 0);
  // The derivative of a constant is the constant 0, still of degree 0, so there is always a
  // coefficient to read.
  EXPECT_EQ(Make({7}).GetDerivative().GetDegree(), 0);
}

TEST(krPolynomial, ChangesItsDegree) {
  auto p = Make({1, 2, 3});
  // Raising the degree keeps the coefficients and fills up with zeros. With true as second
  // argument the kept ones are cleared as well, so p[1] turns from 2 to 0.
  p.SetDegree(4);
  EXPECT_EQ(p[2], 3);
  EXPECT_EQ(p[4], 0);
  EXPECT_THROW(p[5], krMathDefException);
  p.SetDegree(1, true);
  EXPECT_EQ(p[1], 0);
}

TEST(krPolynomial, FindsTheRootsBetweenZeroAndOne) {
  const std::pair<std::vector<double>, std::vector<double>> cases[] = {
      {{-0.25, 0, 1}, {0.5}},           // the other root is -0.5
      {{0.14, -0.9, 1}, {0.2, 0.7}},    //
      {{0, -1, 1}, {0, 1}},             // both ends belong to the range
      {{1, 0, 1}, {}},                  // i and -i
      {{1, 2, 3}, {}},                  //
      {{3}, {}},                        //
      {{-0.5, 1}, {0.5}},               //
      {{0.25, -1, 1}, {0.5, 0.5}},      // a double root
      {{-0.03, 0.31, -0.8, 0.52}, {}},  // checked below only
  };
  for (const auto& [coefficients, expected] : cases) {
    const auto roots = FindComplexPolynomialRoots(coefficients);
    const auto value = [&, &coefficients = coefficients](double x) {
      double sum = 0;
      // Horner's scheme, from the highest power down. The condition decrements i after the
      // comparison, so the unsigned index reaches 0 without wrapping.
      for (size_t i = coefficients.size(); i-- > 0;) sum = sum * x + coefficients[i];
      return sum;
    };
    for (const double root : roots) EXPECT_NEAR(value(root), 0, 1e-14);
    if (coefficients.size() == 4) {
      EXPECT_FALSE(roots.empty());
      continue;
    }
    ASSERT_EQ(roots.size(), expected.size()) << testing::PrintToString(coefficients);
    // Looser than the check of the values: near the double root at 0.5 an error of 1e-7 in x
    // changes the value by just 1e-14.
    for (size_t i = 0; i < roots.size(); ++i) EXPECT_NEAR(roots[i], expected[i], 1e-7);
  }
}

TEST(krPolynomial, FindsTheRealRootBesideComplexOnes) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit(0, 1), wide(-3, 3);
  for (int i = 0; i < 5000; ++i) {
    // q runs from 1 down to 1e-4, so the complex pair may lie very close to the real axis and must
    // still not be reported as real.
    const double root = unit(random), p = wide(random), q = std::pow(10, -4 * unit(random)),
                 s = p * p + q * q;
    // The product (x - root) * (x * x - 2 * p * x + s), multiplied out.
    const double cubic[] = {-root * s, s + 2 * p * root, -root - 2 * p,
                            1};  // the others are p + iq and p - iq
    const auto roots = FindComplexPolynomialRoots(cubic);
    ASSERT_EQ(roots.size(), 1) << root << " " << p << " " << q;
    EXPECT_NEAR(roots[0], root, 1e-6);
  }
}

TEST(krPolynomial, FindsRootsAboveDegree100) {
  // x^120 + 1 has no real roots; its 120 complex ones lie on the unit circle, around the single
  // real root.
  std::vector<double> coefficients(122);  // (x - 0.5) * (x^120 + 1)
  coefficients[0] = coefficients[120] = -0.5;
  coefficients[1] = coefficients[121] = 1;
  const auto roots = FindComplexPolynomialRoots(coefficients);
  ASSERT_EQ(roots.size(), 1);
  EXPECT_NEAR(roots[0], 0.5, 1e-12);
}

TEST(krPolynomial, FitsValuesAndDerivatives) {
  krPolynomial<double> p;
  // A condition holds a position, a value and the order of the derivative that takes this value.
  // These two give 1 + 2 * x, hence 21 at 10.
  const krSplineCondition line[] = {{0, 1, 0}, {1, 3, 0}};
  ASSERT_TRUE(FitPolynomialToConditions(line, p));
  EXPECT_EQ(p.Evaluate(10), 21);
  const krSplineCondition parabola[] = {{0, 0, 0}, {0, 1, 1}, {0, 4, 2}};
  ASSERT_TRUE(FitPolynomialToConditions(parabola, p));
  EXPECT_EQ(p[1], 1);
  // The second derivative is twice the coefficient, so a demand of 4 gives 2.
  EXPECT_EQ(p[2], 2);
  const krSplineCondition twice[] = {{1, 0, 0}, {1, 1, 0}};
  EXPECT_FALSE(FitPolynomialToConditions(twice, p));
  // Two values at one position have no solution. The failed fit leaves the parabola in p
  // untouched.
  EXPECT_EQ(p.GetDegree(), 2);

  // Value, slope and second derivative at both ends: six conditions, so a polynomial of degree 5.
  const krSplineCondition blend[] = {{0, 1, 0}, {0, -2, 1}, {0, 3, 2}, {2, 4, 0}, {2, 5, 1}, {2, -6, 2}};
  ASSERT_TRUE(FitPolynomialToConditions(blend, p));
  for (const krSplineCondition& c : blend) {
    krPolynomial<double> derivative = p;
    for (int i = 0; i < c.order; ++i) derivative = derivative.GetDerivative();
    EXPECT_NEAR(derivative.Evaluate(c.position), c.value, 1e-12);
  }
}

TEST(krPolynomial, SolvesSystemsThatNeedAPivot) {
  // The first pivot is 0, so elimination works only after the rows are swapped.
  const auto solution = SolveLinearSystem({{0, 1}, {1, 0}}, std::vector<double>{2, 3});
  ASSERT_TRUE(solution);
  EXPECT_EQ(*solution, (std::vector<double>{3, 2}));
  EXPECT_FALSE(SolveLinearSystem({{1, 2}, {2, 4}}, std::vector<double>{1, 1}));
}

}  // namespace
