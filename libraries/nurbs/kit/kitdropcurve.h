// Curves in space become curves in the parameter plane of the surface that they lie on.
#pragma once

#include "nurbs/kit/kitsurfaceprojector.h"
#include "nurbs/kit/kitunrolledsurface.h"

namespace kit {

// How far dropped curves were from their surface.
struct DropDistances {
  double largest = 0, mean = 0;
};

// Parameters run on where a curve crosses the seam of a closed surface, and leave the domain there.
struct DroppedCurve {
  std::vector<Curve> pieces;  // that follow each other; gaps between them lie at poles
  DropDistances distances;
};

// The surface must outlive the dropper. Queries are safe from many threads at once.
class KR_EXPORT CurveDropper {
 public:
  explicit CurveDropper(const Surface& surface);

  // Drawn on the surface, the result is within the tolerance of the nearest places to the curve.
  // NotWithinTolerance for a curve that is farther from the surface than the tolerance and a hundredth of its
  // length, InvalidInput for one without a length and for a tolerance that isn't positive.
  Result<DroppedCurve> Drop(const Curve& curve, double tolerance) const;

  const UnrolledSurface& GetSurface() const { return surface_; }

 private:
  UnrolledSurface surface_;
  SurfaceProjector projector_;
};

// Cuts a dropped curve where it crosses seams, and moves all pieces into the domain.
KR_EXPORT std::vector<Curve> CutAtSeams(const UnrolledSurface& surface, const Curve& curve);

}  // namespace kit
