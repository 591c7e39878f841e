/*
 * Maps the angle u and the height v to points and tool frames on a cone. StandTool places the tool
 * in a plane through the axis, and GetFrame then turns the result to u. The constructor takes only
 * the range of heights from the box.
 */
#include "toolpathstrategies/rotary/conelayerdefinition.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/settings/krkeyextractor.h"

namespace kr::Rotary {

ConeLayerDefinition::Cone::ToolAxis ConeLayerDefinition::Cone::StandTool(double height, double lateralOffset,
                                                                         double minimumRadius) const {
  const auto beside = [&](double out, double position) {
    return cadcam::krTCylPoint<double>{std::hypot(out, lateralOffset), position,
                                       std::atan2(lateralOffset, out)};
  };
  // The minimum bounds the part along the radial direction; the tip's own radius also includes the
  // offset: 3 out and 4 beside make 5.
  const double inner = std::max(minimumRadius, GetRadiusAt(height));
  // The radius grows by the slope per unit of height, so the normal goes 1 out and the slope down.
  // It isn't scaled to length 1.
  return {beside(inner, height), beside(inner + 1, height - slope)};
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
  // Heights from 0 to 100 become about -0.314 to 100.628.
  vMin_ -= margin;
  vMax_ += 2 * margin;
}

ConeLayerDefinition::Point3d ConeLayerDefinition::GetPoint(double u, double v) const {
  return space_.ToCartesian({cone_.GetRadiusAt(v), v, u});
}

cadcam::krFrame3d ConeLayerDefinition::GetFrame(double u, double v) const {
  const auto [tip, outer] = cone_.StandTool(v, lateralOffset_, minimumRadius_);
  // The tip itself lies at u, so only the difference of the two angles turns the tool's axis.
  // GetPoint, in contrast, knows neither offset nor minimum radius.
  const Point3d origin = space_.ToCartesian({tip.radius, v, u});
  const Point3d end = space_.ToCartesian({outer.radius, outer.height, u + outer.angle - tip.angle});
  return {origin, end - origin, {1, 0, 0}};
}

double ConeLayerDefinition::GetUDistance(double u0, double u1, double v) const {
  return std::abs(cone_.GetRadiusAt(v) * (u1 - u0));
}

misc::krstring ConeLayerDefinition::GetKey() const {
  misc::krKeyExtractor key;
  // The slope is left out as it follows from the angle; the box counts only through its heights.
  key << space_ << cone_.angle << cone_.radius << lateralOffset_ << minimumRadius_ << vMin_ << vMax_;
  return key.GetKey();
}

}  // namespace kr::Rotary
