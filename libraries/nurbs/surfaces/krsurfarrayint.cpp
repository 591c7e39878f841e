#include "nurbs/surfaces/krsurfarrayint.h"

#include "misc/krkrshapedepotexception.h"

const krSurfaceInt& krSurfArrayInt::GetAt(size_t index) const {
  if (index >= surfaces_.size()) throw krKRShapeDepotException(2012);
  return surfaces_[index];
}

krSurfaceInt& krSurfArrayInt::ChangeAt(size_t index) {
  return const_cast<krSurfaceInt&>(GetAt(index));
}

void krSurfArrayInt::Append(const krSurfArrayInt& other) {
  const size_t count = other.surfaces_.size();  // the other list may be this one
  surfaces_.reserve(surfaces_.size() + count);
  for (size_t i = 0; i < count; ++i) surfaces_.push_back(other.surfaces_[i]);
}

const krSurfaceInt& krSurfArrayInt::AddUntrimmedSurface(const cadcam::kr2dControlMatrix& net, short degreeU,
                                                        short degreeV, const cadcam::krUVKnotVectors& knots) {
  return surfaces_.emplace_back(net, degreeU, degreeV, knots);
}
