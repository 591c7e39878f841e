// What every collision primitive keeps beside its shape: its place on the tool and where the tool is.
#pragma once

#include "collision/contact/bewegung.h"
#include "collision/primitives/krcollaccuracy.h"
#include "collision/primitives/krdynamicpos.h"

namespace cc {

class KR_EXPORT krCollPrimitiveGeoParams {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // The height of the primitive's origin above the tool tip.
  krCollPrimitiveGeoParams(double z, const krTolerance& tolerance);

  double GetZ() const { return z_; }
  const krTolerance& GetTolerance() const { return tolerance_; }
  const krCollAccuracy& GetAccuracy() const { return accuracy_; }

  void SetStaticPos(const krStaticPos& position);
  // A move that is too short to matter counts as standing at its start.
  void SetDynamicPos(const krDynamicPos& move);

  // Which of the two was set last.
  bool IsDynamic() const { return isDynamic_; }
  const krStaticPos& GetStaticPos() const { return staticPos_; }
  const krDynamicPos& GetDynamicPos() const { return dynamicPos_; }
  // The place of the primitive's own frame.
  const prof::Tippunkt& GetTippunkt() const { return tip_; }
  const prof::Bewegung& GetBewegung() const { return motion_; }

  // How a point lies to a primitive with this half height at the static position, along the axis.
  enum Slab { Within, Below, Above };
  Slab ClassifyVertex(const Point& vertex, double halfHeight) const;
  // Whether the point stays below the primitive's bottom during the whole move.
  bool VertexStaysBelow(const Point& vertex) const;

 private:
  double z_;
  krTolerance tolerance_;
  krCollAccuracy accuracy_;
  bool isDynamic_ = false;
  krStaticPos staticPos_;
  krDynamicPos dynamicPos_{{0, 0, 0}, {10, 0, 0}, {1, 0, 0}};  // until a move is set
  prof::Tippunkt tip_;
  prof::Bewegung motion_;
};

}  // namespace cc
