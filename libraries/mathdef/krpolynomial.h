// Polynomials of one variable, their real roots, and polynomials fitted to values and derivatives.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "misc/krexception.h"

namespace mathdef {

class KR_EXPORT krMathDefException : public misc::krExceptionOf<krMathDefException> {
 public:
  explicit krMathDefException(const misc::krstring& message) : krExceptionOf(0, message) {}
};

template <class T>
class krPolynomial {
 public:
  // All coefficients are 0.
  krPolynomial() : krPolynomial(0) {}
  explicit krPolynomial(size_t degree) : coefficients_(degree + 1) {}

  size_t GetDegree() const { return coefficients_.size() - 1; }
  // Keeps the coefficients up to the new degree, unless they are cleared; added ones are 0.
  void SetDegree(size_t degree, bool clear = false) {
    if (clear) coefficients_.clear();
    coefficients_.resize(degree + 1);
  }

  // The coefficient of x to the power i; above the degree "Index Out of Range" is raised.
  T& operator[](size_t i) { return coefficients_[Checked(i)]; }
  const T& operator[](size_t i) const { return coefficients_[Checked(i)]; }

  T Evaluate(T x) const {
    T value = coefficients_.back();
    for (size_t i = GetDegree(); i-- > 0;) value = value * x + coefficients_[i];
    return value;
  }
  T EvaluateDerivative(T x) const {
    T value = 0;
    for (size_t i = coefficients_.size(); i-- > 1;) value = value * x + static_cast<T>(i) * coefficients_[i];
    return value;
  }
  krPolynomial GetDerivative() const {
    krPolynomial derivative(GetDegree() == 0 ? 0 : GetDegree() - 1);
    for (size_t i = 1; i < coefficients_.size(); ++i) {
      derivative.coefficients_[i - 1] = static_cast<T>(i) * coefficients_[i];
    }
    return derivative;
  }

 private:
  size_t Checked(size_t i) const {
    if (i >= coefficients_.size()) throw krMathDefException(L"Index Out of Range");
    return i;
  }
  std::vector<T> coefficients_;  // lowest power first
};

// The real roots in [0, 1], ascending, by Laguerre's method. The coefficients stand lowest power first and
// the last one is not 0. None are returned when the iteration does not converge.
KR_EXPORT std::vector<double> FindComplexPolynomialRoots(std::span<const double> coefficients);

// Asks for a value (order 0) or a derivative of that order at a position.
struct krSplineCondition {
  double position = 0;
  double value = 0;
  int order = 0;
};
// Makes the polynomial of degree n - 1 that meets n conditions. When there is none it stays as it was and
// the result is false.
KR_EXPORT bool FitPolynomialToConditions(std::span<const krSplineCondition> conditions,
                                         krPolynomial<double>& polynomial);

// Solves a square system whose rows carry the right-hand side as their last value; the solution replaces it.
// False for a singular system.
KR_EXPORT bool GaussJordanSolve(std::vector<std::vector<double>>& rows);
// The solution of rows * x = rightHandSide; none for a singular system.
KR_EXPORT std::optional<std::vector<double>> SolveLinearSystem(std::vector<std::vector<double>> rows,
                                                               std::span<const double> rightHandSide);

}  // namespace mathdef
