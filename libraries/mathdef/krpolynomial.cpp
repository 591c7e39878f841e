/*
 * Finds polynomial roots and fits polynomials to conditions. For roots, Laguerre's iteration finds
 * one at a time, each is divided out of a working copy, and all are then refined on the original
 * coefficients. For a fit, each condition becomes one row of a linear system, whose solution is
 * the list of coefficients. Coefficients stand lowest power first throughout.
 */
#include "mathdef/krpolynomial.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <cmath>
#include <complex>

namespace mathdef {
namespace {

using Complex = std::complex<double>;
// Up to degree 100 root finding needs no heap.
using Coefficients = boost::container::small_vector<Complex, 101>;

// Smith's scaled form; division by zero gives NaN in both parts.
Complex Divide(const Complex& a, const Complex& b) {
  // Dividing by the larger part keeps the ratio within 1 and avoids squaring b, which could
  // overflow. For 25 / (3 + 4i) the ratio is 0.75 and the divisor 6.25, which gives 3 - 4i.
  if (std::abs(b.real()) >= std::abs(b.imag())) {
    const double ratio = b.imag() / b.real(), divisor = b.real() + ratio * b.imag();
    return {(a.real() + ratio * a.imag()) / divisor, (a.imag() - ratio * a.real()) / divisor};
  }
  const double ratio = b.real() / b.imag(), divisor = b.imag() + ratio * b.real();
  return {(a.real() * ratio + a.imag()) / divisor, (a.imag() * ratio - a.real()) / divisor};
}

// A polynomial of that degree at x.
struct Evaluation {
  Evaluation(const Coefficients& a, size_t degree, const Complex& x)
      : value(a[degree]), error(std::abs(value)) {
    const double size = std::abs(x);
    // One Horner pass for all three. The order matters, as each line needs the value below it from
    // before this step. For 1 + 2x + 3x^2 at 2 it ends with value 17, slope 14 and half curvature
    // 3.
    for (size_t j = degree; j-- > 0;) {
      halfCurvature = x * halfCurvature + slope;
      slope = x * slope + value;
      value = x * value + a[j];
      error = std::abs(value) + size * error;
    }
  }
  // As near to 0 as can be told.
  bool IsZero() const { return std::abs(value) <= 1e-12 * error; }

  // Has to be declared before the error, which is initialized from it.
  Complex value, slope = 0, halfCurvature = 0;
  double error;
};

// Moves x to a root of the polynomial of that degree. Every tenth step takes only a fraction of the way,
// which breaks the rare cycles.
bool LaguerreRoot(const Coefficients& a, size_t degree, Complex& x) {
  constexpr double kFractions[] = {0, 0.5, 0.25, 0.75, 0.13, 0.38, 0.62, 0.88, 1.0};
  const double m = static_cast<double>(degree);
  for (int iteration = 1; iteration <= 80; ++iteration) {
    const Evaluation at(a, degree, x);
    if (at.IsZero()) return true;
    const Complex g = Divide(at.slope, at.value), g2 = g * g;
    const Complex h = g2 - 2.0 * Divide(at.halfCurvature, at.value);
    const Complex root = std::sqrt((m - 1) * (m * h - g2));
    const Complex plus = g + root, minus = g - root;
    // The larger divisor avoids cancellation and gives the shorter step, towards the nearer root.
    const Complex divisor = std::abs(plus) < std::abs(minus) ? minus : plus;
    // Without a divisor there is no direction, as for x^3 + 1 at 0. A step of length 1 + |x|, at
    // an angle that changes with the iteration, leads away from there.
    const Complex step = std::abs(divisor) > 0
                             ? Divide(m, divisor)
                             : (1 + std::abs(x)) * Complex(std::cos(iteration), std::sin(iteration));
    const Complex next = x - step;
    // The step is too small to change x, so going on would gain nothing.
    if (next == x) return true;
    x = iteration % 10 == 0 ? x - kFractions[iteration / 10] * step : next;
  }
  return false;
}

// All roots, sorted by their real parts; false when one doesn't converge.
bool FindAllPolynomialRoots(const Coefficients& a, Coefficients& roots) {
  const size_t degree = a.size() - 1;
  Coefficients work = a;
  roots.resize(degree);
  for (size_t j = degree; j > 0; --j) {
    Complex x = 0;
    if (!LaguerreRoot(work, j, x)) return false;
    if (std::abs(x.imag()) <= 2e-12 * std::abs(x.real())) x = x.real();
    roots[j - 1] = x;
    // Divides the working polynomial by (x - root) in place and drops the remainder. For 2 - 3x +
    // x^2 and root 1, the lower coefficients become -2 and 1, that is x - 2.
    Complex carry = work[j];
    for (size_t i = j; i-- > 0;) {
      const Complex coefficient = work[i];
      work[i] = carry;
      carry = x * carry + coefficient;
    }
  }
  for (Complex& root : roots) {
    if (!LaguerreRoot(a, degree, root)) return false;  // deflation has cost some digits
    // An imaginary part that makes no difference is nothing but rounding.
    if (Evaluation(a, degree, root.real()).IsZero()) root = root.real();
  }
  std::stable_sort(roots.begin(), roots.end(),
                   [](const Complex& p, const Complex& q) { return p.real() < q.real(); });
  return true;
}

// The row of the condition: the coefficients of its derivative of each power at its position.
std::vector<double> MakeRow(const krSplineCondition& condition, size_t columns) {
  std::vector<double> row(columns);
  const size_t order = static_cast<size_t>(condition.order);
  double power = 1;
  // Powers below the order vanish in the derivative and keep their 0. Order 2 at position 3 with
  // four columns gives 0, 0, 2, 18. An order beyond the degree leaves a row of zeros, which makes
  // the system singular.
  for (size_t j = order; j < columns; ++j) {
    double factor = 1;
    for (size_t k = j - order + 1; k <= j; ++k) factor *= static_cast<double>(k);
    row[j] = factor * power;
    power *= condition.position;
  }
  return row;
}

// Subtracts a multiple of one row from another so that the column becomes exactly 0.
void Eliminate(std::vector<double>& row, const std::vector<double>& pivot, size_t column) {
  // Also prevents a division by 0: in the first pass the pivot is the largest of its column, so it
  // can only be 0 when this value is, and in the second it is 1.
  if (row[column] == 0) return;
  const double factor = row[column] / pivot[column];
  for (size_t i = 0; i < row.size(); ++i) row[i] -= factor * pivot[i];
  row[column] = 0;
}

void RequireIndex(bool isInRange) {
  if (!isInRange) throw krMathDefException(L"Index Out of Range");
}

}  // namespace

std::vector<double> FindComplexPolynomialRoots(std::span<const double> coefficients) {
  std::vector<double> result;
  Coefficients roots;
  if (coefficients.size() < 2) return result;
  if (!FindAllPolynomialRoots(Coefficients(coefficients.begin(), coefficients.end()), roots)) return result;
  for (const Complex& root : roots) {
    // The exact comparison works because FindAllPolynomialRoots has removed imaginary parts that
    // are mere rounding.
    if (root.imag() == 0 && root.real() >= 0 && root.real() <= 1) result.push_back(root.real());
  }
  return result;
}

bool FitPolynomialToConditions(std::span<const krSplineCondition> conditions,
                               krPolynomial<double>& polynomial) {
  std::vector<std::vector<double>> rows;
  std::vector<double> values;
  for (const krSplineCondition& condition : conditions) {
    rows.push_back(MakeRow(condition, conditions.size()));
    values.push_back(condition.value);
  }
  const auto solution = SolveLinearSystem(std::move(rows), values);
  if (!solution || solution->empty()) return false;
  // Happens only after solving has succeeded, so a failure leaves the caller's polynomial alone,
  // and before the loop, because indexing above the degree raises.
  polynomial.SetDegree(solution->size() - 1);
  for (size_t i = 0; i < solution->size(); ++i) polynomial[i] = (*solution)[i];
  return true;
}

bool GaussJordanSolve(std::vector<std::vector<double>>& rows) {
  const size_t count = rows.size();
  // A wrong shape raises, while false is kept for singular systems.
  for (const std::vector<double>& row : rows) RequireIndex(row.size() == count + 1);
  // Clears everything above the diagonal, from the last column back. The pivot comes from the rows
  // not yet finished; swapping rows reorders the equations, not the unknowns.
  for (size_t column = count; column-- > 1;) {
    size_t pivot = column;
    for (size_t r = 0; r < column; ++r) {
      if (std::abs(rows[r][column]) > std::abs(rows[pivot][column])) pivot = r;
    }
    std::swap(rows[pivot], rows[column]);
    for (size_t r = 0; r < column; ++r) Eliminate(rows[r], rows[column], column);
  }
  // Row k now holds only its diagonal and the right-hand side, so scaling it yields unknown k,
  // which is then taken out of the rows below. Rows {1, 1, 3} and {1, 2, 5} end with 1 and 2 in
  // the last column. A singular system is left partly changed.
  for (size_t k = 0; k < count; ++k) {
    if (rows[k][k] == 0) return false;
    const double scale = 1 / rows[k][k];
    for (double& value : rows[k]) value *= scale;
    rows[k][k] = 1;
    for (size_t r = k + 1; r < count; ++r) Eliminate(rows[r], rows[k], k);
  }
  return true;
}

std::optional<std::vector<double>> SolveLinearSystem(std::vector<std::vector<double>> rows,
                                                     std::span<const double> rightHandSide) {
  RequireIndex(rows.size() <= rightHandSide.size());
  // Works on the function's own copy of the rows; surplus values on the right-hand side are
  // ignored.
  for (size_t i = 0; i < rows.size(); ++i) rows[i].push_back(rightHandSide[i]);
  if (!GaussJordanSolve(rows)) return std::nullopt;
  std::vector<double> solution;
  for (const std::vector<double>& row : rows) solution.push_back(row.back());
  return solution;
}

}  // namespace mathdef
