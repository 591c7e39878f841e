// Curves in space become curves in the parameter plane of the surface that they lie on.
#pragma once

#include "platform/nurbskit/kitsurfaceprojector.h"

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

// The surface must outlive the dropper. Queries are safe from many threads at once. Points hold u, v and 0.
class KR_EXPORT CurveDropper {
 public:
  explicit CurveDropper(const Surface& surface);

  // Drawn on the surface, the result is within the tolerance of the nearest places to the curve.
  // NotWithinTolerance for a curve that is farther from the surface than the tolerance and a hundredth of its
  // length, InvalidInput for one without a length and for a tolerance that isn't positive.
  Result<DroppedCurve> Drop(const Curve& curve, double tolerance) const;

  const Surface& GetSurface() const { return surface_; }
  // After which step in u and in v the surface repeats itself; 0 where it isn't closed.
  const Point& GetPeriods() const { return periods_; }
  // Whether the surface has only one point there, whatever the other parameter.
  bool IsAtPole(const Point& parameters) const;
  // The whole periods that bring a place closest to the last one. Where half a period is left either way, as
  // can be at poles, the way there then has the surface on its left.
  Point GetMove(const Point& last, const Point& next) const;

 private:
  const Surface& surface_;
  SurfaceProjector projector_;
  Point periods_;
  std::array<bool, 4> poles_;
};

KR_EXPORT void MoveCurve(Curve& curve, const Point& move);
// Cuts a dropped curve where it crosses seams, and moves all pieces into the domain.
KR_EXPORT std::vector<Curve> CutAtSeams(const CurveDropper& dropper, const Curve& curve);

}  // namespace kit
