// Matrices stored row by row. Points are column vectors: p' = M p, so the columns of a 4x4 matrix are the
// images of the axes and the translation. A new matrix is the identity.
#pragma once

#include <concepts>
#include <vector>

#include "mathdef/krboundingbox.h"
#include "mathdef/krtpoint.h"

namespace cadcam {

template <class T, int Rows, int Columns>
struct krMatrix {
  T values[Rows * Columns] = {};

  krMatrix() {
    for (int i = 0; i < std::min(Rows, Columns); ++i) (*this)(i, i) = 1;
  }
  constexpr T& operator()(int row, int column) { return values[row * Columns + column]; }
  constexpr const T& operator()(int row, int column) const { return values[row * Columns + column]; }
  friend constexpr bool operator==(const krMatrix&, const krMatrix&) = default;

  // Each Set overwrites the whole matrix. Angles are in degrees, axes are unit vectors.
  void SetTranslation(const krTPoint3d<T>& translation)
    requires(Rows == 4);
  void SetRotationAroundAxis(const krTPoint3d<T>& axis, double angle)
    requires(Rows >= 3);
  void SetRotationAroundAxis(const krTPoint3d<T>& axis, const krTPoint3d<T>& point, double angle)
    requires(Rows == 4);
  // Plane rotations, as homogeneous 3x3 matrices.
  void SetRotationAroundPoint(const krTPoint2d<T>& center, double angle)
    requires(Rows == 3);
  // (A template, since clang 14 would compile a plain function for all sizes.)
  void SetRotationAroundOrigin(std::convertible_to<double> auto angle)
    requires(Rows == 3)
  {
    SetRotationAroundPoint({}, angle);
  }
  // Reflection in the plane through the point; a zero normal raises 2189.
  void SetReflection(const krTPoint3d<T>& normal, const krTPoint3d<T>& point = {})
    requires(Rows == 4);
  // Turns the source direction onto the target direction, then translates. Both are unit vectors.
  void SetRotationOnto(const krTPoint3d<T>& target, const krTPoint3d<T>& source,
                       const krTPoint3d<T>& translation)
    requires(Rows == 4);

  T Determinant() const;
  // A determinant of exactly 0 raises.
  krMatrix Inverse() const;

  // A column's first three values.
  krTPoint3d<T> GetColumn(int column) const {
    return {(*this)(0, column), (*this)(1, column), (*this)(2, column)};
  }
  void SetColumn(int column, const krTPoint3d<T>& p) {
    for (int row = 0; row < 3; ++row) (*this)(row, column) = p[row];
  }
};

template <class T, int Size>
krMatrix<T, Size, Size> operator*(const krMatrix<T, Size, Size>& a, const krMatrix<T, Size, Size>& b) {
  krMatrix<T, Size, Size> product;
  for (int row = 0; row < Size; ++row) {
    for (int column = 0; column < Size; ++column) {
      T sum = 0;
      for (int i = 0; i < Size; ++i) sum += a(row, i) * b(i, column);
      product(row, column) = sum;
    }
  }
  return product;
}

extern template struct KR_EXPORT krMatrix<float, 3, 3>;
extern template struct KR_EXPORT krMatrix<float, 4, 4>;
extern template struct KR_EXPORT krMatrix<double, 3, 3>;
extern template struct KR_EXPORT krMatrix<double, 4, 4>;

template <class T>
krTPoint3d<T>& krTPoint3d<T>::Rotate(const krMatrix<T, 3, 3>& m) {
  return *this = {m(0, 0) * x + m(0, 1) * y + m(0, 2) * z, m(1, 0) * x + m(1, 1) * y + m(1, 2) * z,
                  m(2, 0) * x + m(2, 1) * y + m(2, 2) * z};
}

template <class T>
krTPoint3d<T>& krTPoint3d<T>::RotateAndTranslate(const krMatrix<T, 3, 3>& matrix,
                                                 const krTPoint3d& translation) {
  return Rotate(matrix) += translation;
}

template <class T>
krTPoint3d<T>& krTPoint3d<T>::Transform(const krMatrix<T, 4, 4>& m, bool isDirection) {
  const T w = isDirection ? 0 : 1;
  const auto row = [&](int r) { return m(r, 0) * x + m(r, 1) * y + m(r, 2) * z + m(r, 3) * w; };
  const krTPoint3d result(row(0), row(1), row(2));
  const T divisor = isDirection ? 1 : row(3);
  return *this = divisor == 1 ? result : result / divisor;
}

// The box of the eight transformed corners; an empty box stays empty.
template <class T>
kr3dBoundingBox<T> Transform(const kr3dBoundingBox<T>& box, const krMatrix<T, 4, 4>& matrix) {
  kr3dBoundingBox<T> result;
  if (!box.IsInitialized()) return result;
  for (int corner = 0; corner < 8; ++corner) {
    result.Extend(box.GetCorner(corner).Transform(matrix));
  }
  return result;
}

// Whether the matrix keeps all distances, within 1e-5; a reflection does.
template <class T>
bool IsIsometric(const krMatrix<T, 4, 4>& matrix);
// True for everything else than a rotation with a translation, reflections included.
KR_EXPORT bool IsNotRigidMotion(const krMatrix<float, 4, 4>& matrix);
// Whether the upper left 3x3 blocks differ by more than 1e-6 in any value.
KR_EXPORT bool RotationsDiffer(const krMatrix<double, 4, 4>& a, const krMatrix<double, 4, 4>& b);

inline krTPoint3d<double> GetTranslationColumn(const krMatrix<double, 4, 4>& matrix) {
  return matrix.GetColumn(3);
}
inline void SetTranslationColumn(krMatrix<double, 4, 4>& matrix, const krTPoint3d<double>& translation) {
  matrix.SetColumn(3, translation);
}

// The placements at i / steps for i = 0 to steps. Where the interpolated z or y axis vanishes, none is given.
KR_EXPORT std::vector<krMatrix<double, 4, 4>> InterpolateTransformations(const krMatrix<double, 4, 4>& start,
                                                                         const krMatrix<double, 4, 4>& end,
                                                                         unsigned int steps);

}  // namespace cadcam

namespace misc {

// "[(a, b) (c, d)]", row by row.
template <class T, int Rows, int Columns>
krstring ToString(const cadcam::krMatrix<T, Rows, Columns>& matrix, unsigned short decimals = 5) {
  krstring text = L"[";
  for (int i = 0; i < Rows * Columns; ++i) {
    text += i == 0 ? L"(" : i % Columns == 0 ? L") (" : L", ";
    text += ToString(matrix.values[i], decimals);
  }
  return text + L")]";
}

}  // namespace misc
