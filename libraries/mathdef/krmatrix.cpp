/*
 * Builds, inverts, checks and interpolates rotations, reflections and placements. The setters
 * start from identity matrices and fill in the values they need. Determinants and inverses rest on
 * minors and on one Sarrus formula, which reads its nine values through a callable; a matrix can
 * be that callable itself, and then its upper left 3x3 block counts. The free functions at the end
 * compare matrices within tolerances and step between two placements.
 */
#include "mathdef/krmatrix.h"

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

// Determinant by the rule of Sarrus of the 3x3 matrix that at(row, column) gives.
template <class At>
auto Sarrus(At at) {
  return at(0, 0) * at(1, 1) * at(2, 2) + at(0, 1) * at(1, 2) * at(2, 0) + at(0, 2) * at(1, 0) * at(2, 1) -
         at(0, 2) * at(1, 1) * at(2, 0) - at(0, 0) * at(1, 2) * at(2, 1) - at(0, 1) * at(1, 0) * at(2, 2);
}

template <class T, int Size>
T Minor(const krMatrix<T, Size, Size>& m, int row, int column) {
  // Skips the deleted row and column: without row 1, the indexes 0, 1, 2 read rows 0, 2, 3.
  const auto at = [&](int r, int c) { return m(r + (r >= row), c + (c >= column)); };
  if constexpr (Size == 4) {
    return Sarrus(at);
  } else {
    return at(0, 0) * at(1, 1) - at(0, 1) * at(1, 0);
  }
}

// The rotation part about a unit axis, written into the upper left 3x3 block.
template <class T, int Size>
void WriteRotation(krMatrix<T, Size, Size>& m, const krTPoint3d<T>& a, double angle) {
  const T c = static_cast<T>(mathdef::CosDeg<double>(angle));
  const T s = static_cast<T>(mathdef::SinDeg<double>(angle));
  const T t = 1 - c;
  for (int i = 0; i < 3; ++i) {
    const double component = a[i];
    // Both forms are equal but for rounding: a component of 0.8 with c = 0.5 gives 0.36 * 0.5 +
    // 0.64 = 0.82 and 0.64 * 0.5 + 0.5 = 0.82.
    m(i, i) = component > 0.7 || component < -0.7 ? (1 - a[i] * a[i]) * c + a[i] * a[i] : a[i] * a[i] * t + c;
  }
  m(0, 1) = a.x * a.y * t - s * a.z;
  m(0, 2) = a.x * a.z * t + s * a.y;
  m(1, 0) = a.x * a.y * t + s * a.z;
  m(1, 2) = a.y * a.z * t - s * a.x;
  m(2, 0) = a.x * a.z * t - s * a.y;
  m(2, 1) = a.y * a.z * t + s * a.x;
}

}  // namespace

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetTranslation(const krTPoint3d<T>& translation)
  requires(Rows == 4)
{
  *this = {};
  SetColumn(3, translation);
}

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetRotationAroundAxis(const krTPoint3d<T>& axis, double angle)
  requires(Rows >= 3)
{
  *this = {};
  WriteRotation(*this, axis, angle);
}

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetRotationAroundAxis(const krTPoint3d<T>& axis, const krTPoint3d<T>& point,
                                                       double angle)
  requires(Rows == 4)
{
  // The product below applies its factors from right to left: the point moves to the origin, the
  // turn happens there, and the point moves back. So the axis runs through the point.
  krMatrix there, back, rotation;
  there.SetColumn(3, point);
  back.SetColumn(3, -point);
  rotation.SetRotationAroundAxis(axis, angle);
  *this = there * rotation * back;
}

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetRotationAroundPoint(const krTPoint2d<T>& center, double angle)
  requires(Rows == 3)
{
  // The last column is the center minus its rotated image, which keeps the center in place: center
  // (1, 0) and 90 degrees give the column (1, -1), and (1, 0) turns to (0, 1) and returns to (1,
  // 0).
  const T c = static_cast<T>(mathdef::CosDeg<double>(angle));
  const T s = static_cast<T>(mathdef::SinDeg<double>(angle));
  *this = {};
  (*this)(0, 0) = c;
  (*this)(0, 1) = -s;
  (*this)(0, 2) = center.y * s - center.x * c + center.x;
  (*this)(1, 0) = s;
  (*this)(1, 1) = c;
  (*this)(1, 2) = center.y - (center.x * s + center.y * c);
}

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetReflection(const krTPoint3d<T>& normal, const krTPoint3d<T>& point)
  requires(Rows == 4)
{
  const krTPoint3d<T> n = normal.Normalized();
  // The plane is n * p + d = 0, and a point moves by -2 (n * p + d) along n. With n = (0, 0, 1)
  // and the point (0, 0, 2), d is -2 and z becomes 4 - z.
  const T d = -(n.x * point.x) - n.y * point.y - n.z * point.z;
  *this = {};
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) (*this)(i, j) = (i == j ? 1 : 0) - 2 * n[i] * n[j];
    (*this)(i, 3) = -2 * n[i] * d;
  }
}

template <class T, int Rows, int Columns>
void krMatrix<T, Rows, Columns>::SetRotationOnto(const krTPoint3d<T>& target, const krTPoint3d<T>& source,
                                                 const krTPoint3d<T>& translation)
  requires(Rows == 4)
{
  // In double precision, since the cosine of a small angle has only half of its digits.
  const krTPoint3d<double> from(source.x, source.y, source.z), to(target.x, target.y, target.z);
  const krTPoint3d<double> normal = from.Cross(to);
  // Compares the squared sine with the squared cosine, so it holds within about 1e-8 radians of
  // equal or opposite directions. There the cross product is too short to give a dependable axis.
  const bool parallel = normal.SquaredLength() < 1e-16 * from.Dot(to) * from.Dot(to);
  const krTPoint3d<double> k = parallel ? GetPerpendicular(to) : normal.Normalized();
  // Multiplying this matrix by v gives k x v. The sum below is then Rodrigues' formula, I + sin *
  // K + (1 - cos) * K * K.
  krMatrix<double, 3, 3> cross;
  cross.SetColumn(0, {0, k.z, -k.y});
  cross.SetColumn(1, {-k.z, 0, k.x});
  cross.SetColumn(2, {k.y, -k.x, 0});
  const krMatrix<double, 3, 3> square = cross * cross;
  const double angle = mathdef::GetAngle3d(from, to);
  const double sine = mathdef::FastSin(angle), rest = 1 - mathdef::FastCos(angle);
  *this = {};
  SetColumn(3, translation);
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j)
      (*this)(i, j) = static_cast<T>((i == j ? 1 : 0) + sine * cross(i, j) + rest * square(i, j));
  }
}

template <class T, int Rows, int Columns>
T krMatrix<T, Rows, Columns>::Determinant() const {
  if constexpr (Rows == 3) {
    return Sarrus(*this);
  } else {
    T sum = 0;
    for (int column = 0; column < 4; ++column) {
      // Expansion along the first row, with signs alternating from plus.
      sum += Minor(*this, 0, column) * (column % 2 == 0 ? (*this)(0, column) : -(*this)(0, column));
    }
    return sum;
  }
}

template <class T, int Rows, int Columns>
krMatrix<T, Rows, Columns> krMatrix<T, Rows, Columns>::Inverse() const {
  const T determinant = Determinant();
  if (determinant == 0) {
    throw misc::krMathException(L"Can compute inverse only for nonsingular matrices (det != 0)",
                                misc::krMathExceptionKind::ZeroDeterminant);
  }
  krMatrix result;
  // The cofactor of (i, j) goes to (j, i), which transposes. The minors keep reading this matrix,
  // so the result needs its own storage.
  for (int i = 0; i < Rows; ++i) {
    for (int j = 0; j < Columns; ++j)
      result(j, i) = Minor(*this, i, j) * ((i + j) % 2 == 0 ? 1 : -1) / determinant;
  }
  return result;
}

// The member definitions are visible only here, so a further type or size needs a line here and an
// extern one in the header.
template struct krMatrix<float, 3, 3>;
template struct krMatrix<float, 4, 4>;
template struct krMatrix<double, 3, 3>;
template struct krMatrix<double, 4, 4>;

template <class T>
bool IsIsometric(const krMatrix<T, 4, 4>& matrix) {
  constexpr T kBottomLimit = std::is_same_v<T, float> ? T(1e-6) : T(1e-12);
  for (int column = 0; column < 3; ++column) {
    // Written as a negated comparison so that NaN fails too.
    if (!(std::abs(matrix(3, column)) <= kBottomLimit)) return false;
  }
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      T product = 0;
      // Rows of a rotation or reflection have product 1 with themselves and 0 with each other. The
      // tolerance applies to these products: a scale of 1.00001 gives about 1.00002 and fails.
      for (int column = 0; column < 3; ++column) product += matrix(i, column) * matrix(j, column);
      if (!(std::abs(product - (i == j ? 1 : 0)) <= T(1e-5))) return false;
    }
  }
  return true;
}
template KR_EXPORT bool IsIsometric(const krMatrix<float, 4, 4>&);
template KR_EXPORT bool IsIsometric(const krMatrix<double, 4, 4>&);

bool IsNotRigidMotion(const krMatrix<float, 4, 4>& matrix) {
  // For an isometric matrix the 3x3 determinant is close to 1 or -1; the negative one means a
  // reflection.
  return !IsIsometric(matrix) || Sarrus(matrix) < 0;
}

bool RotationsDiffer(const krMatrix<double, 4, 4>& a, const krMatrix<double, 4, 4>& b) {
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      if (!(std::abs(a(i, j) - b(i, j)) <= 1e-6)) return true;
    }
  }
  return false;
}

std::vector<krMatrix<double, 4, 4>> InterpolateTransformations(const krMatrix<double, 4, 4>& start,
                                                               const krMatrix<double, 4, 4>& end,
                                                               unsigned int steps) {
  std::vector<krMatrix<double, 4, 4>> result;
  result.reserve(static_cast<size_t>(steps) + 1);
  for (unsigned int i = 0; i <= steps; ++i) {
    // Zero steps give the start placement alone, without dividing 0 by 0.
    const double t = steps == 0 ? 0 : static_cast<double>(i) / steps;
    const auto between = [&](int column) {
      const krTPoint3d<double> from = start.GetColumn(column);
      return from + t * (end.GetColumn(column) - from);
    };
    krTPoint3d<double> z = between(2), y = between(1);
    // Opposite axes cancel halfway: z from (0, 0, 1) to (0, 0, -1) in 2 steps vanishes at i = 1.
    // The result is then shorter than steps + 1, and its indexes no longer match i.
    if (z == krTPoint3d<double>() || y == krTPoint3d<double>()) continue;
    z.Normalize();
    y.Normalize();
    krMatrix<double, 4, 4> placement;
    // The x columns of start and end are not read; x follows from y and z, which makes the
    // placement right-handed.
    placement.SetColumn(0, y.Cross(z).Normalized());
    placement.SetColumn(1, y);
    placement.SetColumn(2, z);
    placement.SetColumn(3, between(3));
    result.push_back(placement);
  }
  return result;
}

}  // namespace cadcam
