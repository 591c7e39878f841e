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

  // Append an untrimmed surface with trim loops; a failure leaves the list as it was. Each loop is one curve,
  // or pieces that follow each other: in the surface's parameter plane, or in space. Borders in space are
  // dropped onto the surface; where they reach across its seam, the surface runs on past it. See krSurfaceInt
  // for the other arguments, krTrimLoopService for failures.
  struct LoopKind {
    bool outerLoopIncluded = true, outerLoopFirst = true, isInSpace = false;
  };
  void AddTrimmedSurface(const krSurfaceInt& surface, const std::vector<krCurveInt>& loops,
                         const LoopKind& kind);
  void AddTrimmedSurfaceFromPieces(const krSurfaceInt& surface,
                                   const std::vector<std::vector<krCurveInt>>& loops, LoopKind kind,
                                   double tolerance);
  // Multiplies all lengths of a surface and its mesh. A factor of 1 does nothing, whatever the index.
  void ScaleSurface(size_t index, double factor);

 private:
  std::vector<krSurfaceInt> surfaces_;
};
