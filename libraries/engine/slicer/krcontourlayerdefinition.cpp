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

// Along the profile no point moves farther than the profile is long there, and than the axis turns; about the
// part's axis none farther than its arc.
double krContourLayerDefinition::GetSpread(const krLayerRange& range, double height) const {
  const krContourElement middle = contour_->FindT(range.GetMiddleV());
  const auto getTurn = [&](const krContourElement& element) {
    const auto a = middle.GetTangent(), b = element.GetTangent();
    const double lengths = a.Length() * b.Length(), cosine = a.Dot(b);
    // Between two elements the tangent keeps between theirs, if they are less than a right angle apart.
    return lengths > 0 && cosine > 0 ? std::sqrt(std::max(0.0, 2 - 2 * cosine / lengths)) : 2;
  };
  double turn = std::max(getTurn(contour_->FindT(range.vMin)), getTurn(contour_->FindT(range.vMax)));
  const auto& elements = contour_->GetElements();
  for (auto element = contour_->FindSegmentIndex(range.vMin);
       element != elements.end() && element->t < range.vMax; ++element)
    turn = std::max(turn, getTurn(*element));
  const double way = 0.5 * (range.vMax - range.vMin);
  return way + height * turn + 0.5 * (range.uMax - range.uMin) * (std::abs(middle.x) + way + height);
}

misc::krstring krContourLayerDefinition::GetKey() const {
  misc::krKeyExtractor key;
  auto space = space_;
  key << space;
  for (const krContourElement& element : contour_->GetElements()) key << element.x << element.y;
  return key.GetKey();
}

}  // namespace RotConfSpace
