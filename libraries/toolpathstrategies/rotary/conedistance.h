// Where points lie about the rotation axis, for layers that may be cones.
//
// A layer is a cone about the axis; the angle, in radians, is that between its side and the axis, 0 for a
// cylinder. The cone distance says which layer a point lies on: how far the cone lies from one through the
// axis's base point.
#pragma once

#include <utility>

#include "cadcam/mesh/krtmesh.h"

namespace rotary {

struct Axis {
  cadcam::krTPoint3d<double> base, direction;  // a unit vector

  double GetPosition(const cadcam::krTPoint3d<double>& p) const { return direction.Dot(p - base); }
};

class ConeMeasure {
 public:
  ConeMeasure(double coneAngle, const Axis& axis);

  double GetDistance(const cadcam::krTPoint3d<double>& point) const;

 private:
  Axis axis_;
  double cosine_, sine_;
};

// The lowest and the highest position along the axis; a mesh without points gives the first above the second.
std::pair<double, double> CalculateAxialRange(const cadcam::krTMesh<double>& mesh, const Axis& axis);

struct ConeRange {
  double referencePosition;  // along the axis, at the wider end of the cones
  double start;              // the distance of the cone through the axis at that place
  double largest;            // of all points
};
// A mesh without points raises.
ConeRange CalculateConeDistance(const cadcam::krTMesh<double>& mesh, const Axis& axis, double coneAngle);

}  // namespace rotary
