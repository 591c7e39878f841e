// An ordered list of NURBS surfaces.
#pragma once

#include "nurbs/surfaces/krsurfaceint.h"

class KR_EXPORT krSurfArrayInt {
 public:
  size_t Size() const { return surfaces_.size(); }
  // An index beyond the end raises krKRShapeDepotException 2012.
  const krSurfaceInt& GetAt(size_t index) const;
  krSurfaceInt& ChangeAt(size_t index);

  void AddSurface(const krSurfaceInt& surface) { surfaces_.push_back(surface); }
  // Appends the surfaces of another list, or this one's a second time.
  void Append(const krSurfArrayInt& other);
  // Appends a surface; see krSurfaceInt for the arguments and failures.
  const krSurfaceInt& AddUntrimmedSurface(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
                                          const cadcam::krUVKnotVectors& knots);

 private:
  std::vector<krSurfaceInt> surfaces_;
};
