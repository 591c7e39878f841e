#include "platform/tpengine/impeller/krretracttolayer.h"

#include <cmath>

#include "meshtools/krcontour.h"
#include "platform/tpengine/params/krtpengineex.h"

namespace RotConfSpace {

const krContour& krRetractToLayer::GetContour(double level) {
  misc::krAutoPointer<krContour>& contour = contours_[level];
  if (!contour) {
    contour = contourCreator_
                  ->CreateContour(std::lerp(layer_.GetHubOffset(), layer_.upperHubOffset, level),
                                  std::lerp(layer_.GetShroudOffset(), layer_.upperShroudOffset, level),
                                  std::lerp(layer_.GetBlendValue(), layer_.upperBlendValue, level))
                  .layer->GetContour(tolerance_);
  }
  if (!contour || contour->GetElements().empty())
    throw krTpengineEx(0, L"Nothing is left of a level between two layers: choose fewer of them");
  return *contour;
}

void krRetractToLayer::ApplyRetract(double level, krToolPosition& position) {
  if (level == 0) return;
  const double distance = GetContour(0).GetSignedDistance(space_, position.GetSphereCenter());
  cadcam::krTCylPoint<double> place = space_.ToCylindrical(position.GetSphereCenter());
  const krContour& contour = GetContour(level);
  const krContourElement foot = contour.FindT(contour.GetTAtPoint(place.radius, place.height));
  const krContour::Point center = foot.GetPoint() + foot.GetUnitNormal() * distance;
  place.radius = center.x;
  place.height = center.y;
  position.SetR(center.x);
  position.SetH(center.y);
  position.SetSphereCenter(space_.ToCartesian(place));
}

}  // namespace RotConfSpace
