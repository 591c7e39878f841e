/*
 * Moves a tool position up from its layer to a level between this layer and the one above.
 * GetContour builds the level's contour by blending both layers' offsets and keeps it by level;
 * ApplyRetract then searches along one direction for the length at which the ball is as high above
 * that contour as it was above level 0.
 */
#include "platform/tpengine/impeller/krretracttolayer.h"

#include <cmath>

#include "mathdef/krangles.h"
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
  // An empty contour stays in the map, so asking for this level again raises the same error.
  if (!contour || contour->GetElements().empty())
    throw krTpengineEx(0, L"Nothing is left of a level between two layers: choose fewer of them");
  return *contour;
}

void krRetractToLayer::ApplyRetract(double level, krToolPosition& position) {
  if (level == 0) return;
  // Blades lean. Only along its own axis the tool stays clear of them.
  constexpr double kFlattest = 0.1;
  const krToolPosition::Point from = position.GetSphereCenter(), &up = position.GetHubDir();
  // An axis within about six degrees of the level surface gains too little height, so the hub
  // direction replaces it.
  const krToolPosition::Point& way =
      position.GetToolDir().Dot(up) > kFlattest ? position.GetToolDir() : position.GetHubDir();
  const double height = GetContour(0).GetSignedDistance(space_, from);
  const krContour& contour = GetContour(level);
  const auto getMissingHeight = [&](double length) {
    return height - contour.GetSignedDistance(space_, from + way * length);
  };

  // A secant search: the first slope is the way's share in the hub direction, so with 2 missing
  // and a slope of 0.5 it tries 4. Later slopes come from what that step really gained. A slope of
  // zero or less ends the search at the length reached.
  constexpr int kMostSteps = 20;
  double length = 0, missing = getMissingHeight(0), rise = way.Dot(up);
  for (int i = 0; i < kMostSteps && std::abs(missing) > 0.01 * tolerance_ && rise > 0; ++i) {
    const double step = missing / rise, stillMissing = getMissingHeight(length + step);
    rise = (missing - stillMissing) / step;
    missing = stillMissing;
    length += step;
  }

  const krToolPosition::Point center = from + way * length;
  const cadcam::krTCylPoint<double> place = space_.ToCylindrical(center);
  position.SetSphereCenter(center);
  position.SetR(place.radius);
  position.SetH(place.height);
  // Of the equal angles, take the one nearest to the old angle, lest the position jump by a full
  // turn.
  position.SetAngleAroundPart(
      mathdef::WrapToNearest(position.GetAngleAroundPart(), place.angle, 2 * mathdef::kPi));
}

}  // namespace RotConfSpace
