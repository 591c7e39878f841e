/*
 * Passes a coordinate system on to what the object carries. A new coordinate system and a new
 * transformation both end in Propagate, which stores their product and hands it down.
 */
#include "rigkitmachdef/mkdcoordinatetransform.h"

namespace rigkit {

void mkdCoordinateTransform::Scale(Units, const double& factor) {
  // Column 3 is the translation; the rotation in the other columns has no length to convert.
  baseMatrix_.SetColumn(3, baseMatrix_.GetColumn(3) * static_cast<float>(factor));
  if (HasMotrexHandle()) CastMotrexHandle<motrex::krTransformationNode>().SetBaseMatrix(baseMatrix_);
}

void mkdCoordinateTransform::SetCoordinateSystem(const Matrix& matrix) {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdCoordinateTransform::SetCoordinateSystem");
  mkdKinematicObject::SetCoordinateSystem(matrix);
  Propagate();
}

const mkdKinematicObject::Matrix& mkdCoordinateTransform::GetPropagatedMatrix() const {
  KR_ASSERT(!HasMotrexHandle(), L"Do not use mkdCoordinateTransform::GetPropagatedMatrix");
  return propagatedMatrix_;
}

void mkdCoordinateTransform::SetTransformation(const Matrix& transformation) {
  transformation_ = transformation;
  Propagate();
}

void mkdCoordinateTransform::Propagate() {
  // In this order the transformation acts first, in the object's own frame.
  propagatedMatrix_ = GetCoordinateSystem() * transformation_;
  PropagateMatrix(propagatedMatrix_);
}

}  // namespace rigkit
