#include "engine/slicer/krcontourlayerdefinition.h"

#include <cmath>

#include "mathdef/krangles.h"
#include "misc/settings/krkeyextractor.h"

namespace RotConfSpace {

cadcam::krTPoint3d<double> krContourLayerDefinition::GetPoint(double u, double v) const {
  const krContourElement element = contour_->FindT(v);
  return space_.ToCartesian({element.x, element.y, u});
}

cadcam::krFrame3d krContourLayerDefinition::GetFrame(double u, double v) const {
  const krContourElement element = contour_->FindT(v);
  return {space_.ToCartesian({element.x, element.y, u}), TurnAboutAxis(space_, element.GetUnitNormal(), u),
          space_.GetTangentDirection(u)};
}

double krContourLayerDefinition::GetUDistance(double u0, double u1, double v) const {
  return std::abs(contour_->FindT(v).x * (u1 - u0));
}

double krContourLayerDefinition::GetUMax() const {
  return 2 * mathdef::kPi;
}

misc::krstring krContourLayerDefinition::GetKey() const {
  misc::krKeyExtractor key;
  auto space = space_;
  key << space;
  for (const krContourElement& element : contour_->GetElements()) key << element.x << element.y;
  return key.GetKey();
}

}  // namespace RotConfSpace
