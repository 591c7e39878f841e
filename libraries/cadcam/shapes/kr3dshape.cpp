/*
 * Computes bounding boxes, volumes and surface areas of the primitive solids by formula; the
 * closed torus has only a box. Shapes with two centres refuse, when they are made, centres that
 * nearly coincide, so that the boxes can divide by the distance between them. Cylinders, cones and
 * the closed torus get their boxes from the same two-disc computation. The areas of cylinders and
 * cones add up the flagged faces, while their volumes are those of the whole solid whatever the
 * flags.
 */
#include "cadcam/shapes/kr3dshape.h"

#include <numbers>

#include "mathdef/krangles.h"

namespace cadcam {

namespace {

template <class T>
constexpr T kPi = std::numbers::pi_v<T>;

template <class T>
void CheckCentersDiffer(const krTPoint3d<T>& center1, const krTPoint3d<T>& center2, double limit) {
  // The limit is an absolute distance, not a fraction of the coordinates, and centres exactly that
  // far apart are refused too.
  if (Distance(center1, center2) <= static_cast<T>(limit)) {
    throw misc::krException(0, L"center1 and center2 should be not equal");
  }
}

// The box of two discs that stand upright on the line between their centres.
template <class T>
kr3dBoundingBox<T> GetBoxOfDiscs(const krTPoint3d<T>& center1, T radius1, const krTPoint3d<T>& center2,
                                 T radius2) {
  const krTPoint3d<T> axis = center1 - center2;
  const T length = axis.Length();
  // How far a disc of radius 1 reaches along a coordinate axis: the sine of the angle between that
  // axis and the line of centres. For a line along (3, 0, 4), of length 5, the reaches are 0.8, 1
  // and 0.6, so a disc of radius 10 extends 8, 10 and 6 from its centre.
  const auto reach = [=](T along) {
    // Rounding can take the difference slightly below 0 when the line runs along this axis; its
    // root would then be NaN.
    return std::sqrt(std::max<T>(0, length * length - along * along)) / length;
  };
  const krTPoint3d<T> extent(reach(axis.x), reach(axis.y), reach(axis.z));
  kr3dBoundingBox<T> box(center1 - radius1 * extent, center1 + radius1 * extent);
  // What lies on straight lines between the two discs can't leave a box that holds both, so the
  // lateral surface needs no look of its own.
  box.Extend(kr3dBoundingBox<T>(center2 - radius2 * extent, center2 + radius2 * extent));
  return box;
}

}  // namespace

template <class T>
krTPoint3d<T> krBox<T>::GetCorner(int i, int j, int k) const {
  // The indices 0 and 1 become minus and plus half an edge.
  const Point offset((i - T(0.5)) * edgeLengths_.x, (j - T(0.5)) * edgeLengths_.y,
                     (k - T(0.5)) * edgeLengths_.z);
  const Point axis = axis_.Normalized();
  // Only the part across the axis turns; the part along it stays. With edges of 50 and 90 degrees
  // around z, corner (1, 1, 0) starts at (25, 25, -25): along is (0, 0, -25), across turns from
  // (25, 25, 0) to (-25, 25, 0), and the corner ends at (-25, 25, -25) from the centre.
  const Point along = offset.Dot(axis) * axis;
  const Point across = offset - along;
  return center_ + along + across * mathdef::CosDeg(angle_) + axis.Cross(across) * mathdef::SinDeg(angle_);
}

template <class T>
kr3dBoundingBox<T> krBox<T>::GetBoundingBox() const {
  kr3dBoundingBox<T> box;
  // The three bits of the number are the three indices: 5 stands for corner (1, 0, 1).
  for (int corner = 0; corner < 8; ++corner) box.Extend(GetCorner(corner & 1, corner >> 1 & 1, corner >> 2));
  return box;
}

template <class T>
T krBox<T>::GetVolume() const {
  return edgeLengths_.x * edgeLengths_.y * edgeLengths_.z;
}

template <class T>
T krBox<T>::GetSurfaceArea() const {
  const auto& [a, b, c] = edgeLengths_;
  return 2 * (a * b + b * c + c * a);
}

template <class T>
kr3dBoundingBox<T> krSphere<T>::GetBoundingBox() const {
  const Point extent(radius_, radius_, radius_);
  return {center_ - extent, center_ + extent};
}

template <class T>
T krSphere<T>::GetVolume() const {
  return 4 * kPi<T> / 3 * radius_ * radius_ * radius_;
}

template <class T>
T krSphere<T>::GetSurfaceArea() const {
  return 4 * kPi<T> * radius_ * radius_;
}

template <class T>
krClosedTorus<T>::krClosedTorus(const Point& center1, const Point& center2, T radius)
    : center1_(center1), center2_(center2), radius_(radius) {
  // The coarser limit for float allows for its fewer digits.
  CheckCentersDiffer(center1, center2, std::is_same_v<T, float> ? 1e-6 : 1e-12);
}

template <class T>
kr3dBoundingBox<T> krClosedTorus<T>::GetBoundingBox() const {
  // The discs are the ends of a cylinder around the solid, so the box holds all of it, though on a
  // slanted axis it can be larger than needed.
  const T outerRadius = radius_ + GetMinorRadius();
  return GetBoxOfDiscs(center1_, outerRadius, center2_, outerRadius);
}

template <class T>
T krClosedTorus<T>::GetVolume() const {
  throw misc::krException(0, L"This function is not implemented yet.");
}

template <class T>
T krClosedTorus<T>::GetSurfaceArea() const {
  throw misc::krException(0, L"This function is not implemented yet.");
}

template <class T>
krCenterlineShape<T>::krCenterlineShape(const Point& center1, const Point& center2, uint32_t faces)
    : center1_(center1), center2_(center2), faces_(faces) {
  CheckCentersDiffer(center1, center2, 1e-12);
}

template <class T>
kr3dBoundingBox<T> krCylinder<T>::GetBoundingBox() const {
  return GetBoxOfDiscs(this->GetCenter1(), radius_, this->GetCenter2(), radius_);
}

template <class T>
T krCylinder<T>::GetVolume() const {
  return kPi<T> * radius_ * radius_ * this->GetHeight();
}

template <class T>
T krCylinder<T>::GetSurfaceArea() const {
  const uint32_t faces = this->GetFaces();
  T area = 0;
  if (faces & BottomFace) area += kPi<T> * radius_ * radius_;
  if (faces & TopFace) area += kPi<T> * radius_ * radius_;
  if (faces & LateralFace) area += 2 * kPi<T> * this->GetHeight() * radius_;
  return area;
}

template <class T>
kr3dBoundingBox<T> krTruncatedCone<T>::GetBoundingBox() const {
  return GetBoxOfDiscs(this->GetCenter1(), radius1_, this->GetCenter2(), radius2_);
}

template <class T>
T krTruncatedCone<T>::GetVolume() const {
  // Equal radii give the cylinder's volume, and a second radius of 0 gives the cone's, which is
  // how krCone gets by without a formula of its own.
  return kPi<T> / 3 * this->GetHeight() * (radius1_ * radius2_ + radius1_ * radius1_ + radius2_ * radius2_);
}

template <class T>
T krTruncatedCone<T>::GetSurfaceArea() const {
  const uint32_t faces = this->GetFaces();
  const T height = this->GetHeight(), taper = radius2_ - radius1_;
  T area = 0;
  if (faces & BottomFace) area += kPi<T> * radius1_ * radius1_;
  if (faces & TopFace) area += kPi<T> * radius2_ * radius2_;
  if (faces & LateralFace) {
    // The root is the slant height. Radii 30 and 0 with height 40 give 50, and so a lateral area
    // of 1500 pi.
    area += kPi<T> * (radius1_ + radius2_) * std::sqrt(taper * taper + height * height);
  }
  return area;
}

// The members are defined here and not in the header, so other number types would not link.
template class krBox<double>;
template class krBox<float>;
template class krSphere<double>;
template class krSphere<float>;
template class krClosedTorus<double>;
template class krClosedTorus<float>;
template class krCenterlineShape<double>;
template class krCenterlineShape<float>;
template class krCylinder<double>;
template class krCylinder<float>;
template class krTruncatedCone<double>;
template class krTruncatedCone<float>;
template class krCone<double>;
template class krCone<float>;

}  // namespace cadcam
