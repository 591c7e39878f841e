#include "toolpathstrategies/rotary/conelayerdefinition.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/settings/krkeyextractor.h"

namespace kr::Rotary {

double ConeLayerDefinition::Cone::GetRadiusAt(double height) const {
  return mathdef::FastTan(angle) * height + radius;
}

ConeLayerDefinition::ConeLayerDefinition(const cadcam::kr3dBoundingBox<double>& box, const Space& space,
                                         const Cone& cone, double lateralOffset, double minimumRadius)
    : space_(space), cone_(cone), lateralOffset_(lateralOffset), minimumRadius_(minimumRadius) {
  box.ThrowIfUninitialized();
  vMin_ = vMax_ = space.ToCylindrical(box.GetCorner(0)).height;
  for (int corner = 1; corner < 8; ++corner) {
    const double height = space.ToCylindrical(box.GetCorner(corner)).height;
    vMin_ = std::min(vMin_, height);
    vMax_ = std::max(vMax_, height);
  }
  // Uneven, so that rays don't lie on the faces of regular parts.
  const double margin = (vMax_ - vMin_) * mathdef::kPi / 1000;
  vMin_ -= margin;
  vMax_ += 2 * margin;
}

ConeLayerDefinition::Point3d ConeLayerDefinition::GetPoint(double u, double v) const {
  return space_.ToCartesian({cone_.GetRadiusAt(v), v, u});
}

cadcam::krFrame3d ConeLayerDefinition::GetFrame(double u, double v) const {
  // Two points of the tool's axis: one on the cone, and one farther out along the cone's normal.
  const double inner = std::max(minimumRadius_, cone_.GetRadiusAt(v)), outer = 2 * inner;
  const double turn = std::atan2(lateralOffset_, outer) - std::atan2(lateralOffset_, inner);
  const double start = std::hypot(inner, lateralOffset_), end = std::hypot(outer, lateralOffset_);
  const double fall = mathdef::FastTan(cone_.angle) * std::hypot(turn, end - start);
  const Point3d origin = space_.ToCartesian({start, v, u});
  return {origin, space_.ToCartesian({end, v - fall, u + turn}) - origin, {1, 0, 0}};
}

double ConeLayerDefinition::GetUDistance(double u0, double u1, double v) const {
  return std::abs(cone_.GetRadiusAt(v) * (u1 - u0));
}

misc::krstring ConeLayerDefinition::GetKey() const {
  misc::krKeyExtractor key;
  key << space_ << cone_.angle << cone_.radius << lateralOffset_ << minimumRadius_ << vMin_ << vMax_;
  return key.GetKey();
}

}  // namespace kr::Rotary
