/*
 * Builds a flat layer from a normal and a reference direction and sizes it to a box. The
 * constructor fixes v first, derives u from it and then measures the box along both. Frames and
 * key only read what it stored.
 */
#include "engine/slicer/krplanelayerdefinition.h"

#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

namespace {

using Point = krPlaneLayerDefinition::Point;

constexpr double kMinSquaredLength = 1e-12;

// Perpendicular to the normal and the reference. Where the two are parallel, an arbitrary direction stands in
// for the reference.
Point GetVAxis(const Point& normal, const Point& reference) {
  for (const Point& direction : {reference, Point(1, 3.141592653589793, 9.869604401089358)}) {
    const Point axis = normal.Cross(direction);
    if (axis.SquaredLength() > kMinSquaredLength) return axis.Normalized();
  }
  return cadcam::GetPerpendicular(normal);
}

}  // namespace

krPlaneLayerDefinition::krPlaneLayerDefinition(const cadcam::kr3dBoundingBox<double>& box,
                                               const Point& origin, const Point& normal,
                                               const Point& reference, Point& toolAxis)
    : origin_(origin),
      toolAxis_(normal.Normalized()),
      vAxis_(GetVAxis(normal, reference)),
      uMin_(1e308),
      uMax_(-1e308),
      vMin_(1e308),
      vMax_(-1e308) {
  // Not in the initialiser list: uAxis_ is declared before vAxis_ and would be computed from an
  // unset v.
  uAxis_ = vAxis_.Cross(normal).Normalized();
  // A box reaches its extremes along any direction at corners, so these eight give the full
  // ranges, measured from the origin.
  for (int corner = 0; corner < 8; ++corner) {
    const Point fromOrigin = box.GetCorner(corner) - origin_;
    const double u = fromOrigin.Dot(uAxis_), v = fromOrigin.Dot(vAxis_);
    uMin_ = std::min(uMin_, u);
    uMax_ = std::max(uMax_, u);
    vMin_ = std::min(vMin_, v);
    vMax_ = std::max(vMax_, v);
  }
  if (toolAxis.SquaredLength() > kMinSquaredLength) toolAxis_ = toolAxis.Normalize();
}

cadcam::krFrame3d krPlaneLayerDefinition::GetFrame(double u, double v) const {
  return {GetPoint(u, v), toolAxis_, {1, 0, 0}};
}

misc::krstring krPlaneLayerDefinition::GetKey() const {
  misc::krKeyExtractor key;
  for (const Point& p : {origin_, toolAxis_, uAxis_, vAxis_}) key << p.x << p.y << p.z;
  // The same plane with another box gets another key, since its ranges differ.
  key << uMin_ << uMax_ << vMin_ << vMax_;
  return key.GetKey();
}

}  // namespace RotConfSpace
