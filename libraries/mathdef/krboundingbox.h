// Axis-aligned boxes. A new box is empty; sizes of an empty box raise "Uninitialized bounding box used".
#pragma once

#include <algorithm>
#include <type_traits>

#include "mathdef/krtpoint.h"

namespace cadcam {

// The coordinate that an empty box holds in its minima, and negated in its maxima.
template <class T>
inline constexpr T kEmptyBoxLimit = std::is_same_v<T, float> ? static_cast<T>(3e38) : static_cast<T>(1e308);

template <class T>
struct kr2dBoundingBox {
  krTPoint2d<T> min{kEmptyBoxLimit<T>, kEmptyBoxLimit<T>};
  krTPoint2d<T> max{-kEmptyBoxLimit<T>, -kEmptyBoxLimit<T>};

  constexpr kr2dBoundingBox() = default;
  constexpr kr2dBoundingBox(const krTPoint2d<T>& minimum, const krTPoint2d<T>& maximum)
      : min(minimum), max(maximum) {}
  friend constexpr bool operator==(const kr2dBoundingBox&, const kr2dBoundingBox&) = default;

  // False only while all four values are those of the empty box.
  constexpr bool IsInitialized() const { return *this != kr2dBoundingBox(); }
  void ThrowIfUninitialized() const {
    if (!IsInitialized()) throw misc::krException(0, L"Uninitialized bounding box used");
  }
  T GetSizeX() const { return ThrowIfUninitialized(), max.x - min.x; }
  T GetSizeY() const { return ThrowIfUninitialized(), max.y - min.y; }
  T GetDiagonalLength() const { return ThrowIfUninitialized(), (max - min).Length(); }
  krTPoint2d<T> GetCenter() const {
    ThrowIfUninitialized();
    return {T(0.5) * (max.x + min.x), T(0.5) * (max.y + min.y)};
  }
  // True when the box has no width or no height; false for the empty box.
  constexpr bool IsDegenerate() const {
    return IsInitialized() && (max.x - min.x == 0 || max.y - min.y == 0);
  }

  // Becomes the box of two points.
  void SetFromCorners(const krTPoint2d<T>& a, const krTPoint2d<T>& b) {
    min = {std::min(a.x, b.x), std::min(a.y, b.y)};
    max = {std::max(a.x, b.x), std::max(a.y, b.y)};
  }
  void Extend(const krTPoint2d<T>& p) {
    min = {std::min(min.x, p.x), std::min(min.y, p.y)};
    max = {std::max(max.x, p.x), std::max(max.y, p.y)};
  }
  void Extend(const kr2dBoundingBox& box) {
    min = {std::min(min.x, box.min.x), std::min(min.y, box.min.y)};
    max = {std::max(max.x, box.max.x), std::max(max.y, box.max.y)};
  }
  // Widens the box on all sides; a negative width shrinks it, down to the empty box.
  kr2dBoundingBox& Inflate(T width) {
    if (!IsInitialized()) return *this;
    min = {min.x - width, min.y - width};
    max = {max.x + width, max.y + width};
    if (max.x - min.x < 0 || max.y - min.y < 0) *this = {};
    return *this;
  }
};

// Whether two boxes come within the tolerance of each other along both axes; touching counts.
template <class T>
constexpr bool kr2dBoundingBoxesOverlap(const kr2dBoundingBox<T>& a, const kr2dBoundingBox<T>& b,
                                        T tolerance = 0) {
  return b.min.x - tolerance <= a.max.x && b.min.y - tolerance <= a.max.y && a.min.x - tolerance <= b.max.x &&
         a.min.y - tolerance <= b.max.y;
}

template <class T>
struct kr3dBoundingBox {
  krTPoint3d<T> min{kEmptyBoxLimit<T>, kEmptyBoxLimit<T>, kEmptyBoxLimit<T>};
  krTPoint3d<T> max{-kEmptyBoxLimit<T>, -kEmptyBoxLimit<T>, -kEmptyBoxLimit<T>};

  constexpr kr3dBoundingBox() = default;
  constexpr kr3dBoundingBox(const krTPoint3d<T>& minimum, const krTPoint3d<T>& maximum)
      : min(minimum), max(maximum) {}
  friend constexpr bool operator==(const kr3dBoundingBox&, const kr3dBoundingBox&) = default;

  constexpr bool IsInitialized() const { return *this != kr3dBoundingBox(); }
  void ThrowIfUninitialized() const {
    if (!IsInitialized()) throw misc::krException(0, L"Uninitialized bounding box used");
  }
  T GetSizeX() const { return ThrowIfUninitialized(), max.x - min.x; }
  T GetSizeY() const { return ThrowIfUninitialized(), max.y - min.y; }
  T GetSizeZ() const { return ThrowIfUninitialized(), max.z - min.z; }
  krTPoint3d<T> GetSize() const { return ThrowIfUninitialized(), max - min; }
  T GetDiagonalLength() const { return GetSize().Length(); }
  krTPoint3d<T> GetCenter() const {
    ThrowIfUninitialized();
    return {T(0.5) * (max.x + min.x), T(0.5) * (max.y + min.y), T(0.5) * (max.z + min.z)};
  }

  // Corner 0 to 7: bit 0 chooses the larger x, bit 1 the larger y, bit 2 the larger z.
  constexpr krTPoint3d<T> GetCorner(int corner) const {
    return {corner & 1 ? max.x : min.x, corner & 2 ? max.y : min.y, corner & 4 ? max.z : min.z};
  }

  void Extend(const krTPoint3d<T>& p) {
    min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
    max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
  }
  void Extend(const kr3dBoundingBox& box) {
    min = {std::min(min.x, box.min.x), std::min(min.y, box.min.y), std::min(min.z, box.min.z)};
    max = {std::max(max.x, box.max.x), std::max(max.y, box.max.y), std::max(max.z, box.max.z)};
  }
  // Widens the box along each axis; negative widths shrink it, down to the empty box.
  kr3dBoundingBox& Inflate(T dx, T dy, T dz) {
    if (!IsInitialized()) return *this;
    min -= {dx, dy, dz};
    max += {dx, dy, dz};
    if (max.x - min.x < 0 || max.y - min.y < 0 || max.z - min.z < 0) *this = {};
    return *this;
  }
  // Squared distance of a point from the box; 0 inside.
  T GetSquaredDistance(const krTPoint3d<T>& p) const {
    // Without branches: trees ask this for box after box.
    const auto gap = [](T value, T low, T high) {
      const T below = low - value, above = value - high, outside = below > above ? below : above;
      return outside > 0 ? outside : 0;
    };
    return krTPoint3d<T>(gap(p.x, min.x, max.x), gap(p.y, min.y, max.y), gap(p.z, min.z, max.z))
        .SquaredLength();
  }
};

}  // namespace cadcam

namespace misc {

// "BLN: (x, y) URF: (x, y)", the lowest and the highest corner, or "Not initialized".
template <class T>
krstring ToString(const cadcam::kr2dBoundingBox<T>& box, unsigned short decimals = 5) {
  if (!box.IsInitialized()) return L"Not initialized";
  return L"BLN: " + ToString(box.min, decimals) + L" URF: " + ToString(box.max, decimals);
}

}  // namespace misc
