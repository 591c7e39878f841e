#include "cadcam/toolparts/krrevolvedsoliddefinition.h"

#include "cadcam/contours/transformcontour.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/profiles/krrevolvedprofilenormalization.h"

namespace cadcam {

void krRevolvedSolidDefinition::SetProfile(const kr2dContour<double>& profile) {
  RequireUsableOutline(profile);
  profile_ = krRevolvedProfileNormalization::ToNormedProfile(profile, 1e-5);
  Measure();
}

kr2dPolyLine<double> krRevolvedSolidDefinition::GetPolyLine(double tolerance) const {
  return kr2dGeometryPolygonizer<double>::Polygonize(profile_, tolerance);
}

void krRevolvedSolidDefinition::Measure() {
  const std::vector<krTPoint2d<double>> points = GetPolyLine().GetPoints();
  maxRadius_ = minZ_ = 0;
  box_ = {};
  if (points.empty()) return;
  minZ_ = points.front().y;
  for (const auto& point : points) {
    maxRadius_ = std::max(maxRadius_, point.x);
    minZ_ = std::min(minZ_, point.y);
  }
  const double height = profile_.GetBoundingBox().GetSizeY();
  box_ = {{-maxRadius_, -maxRadius_, minZ_}, {maxRadius_, maxRadius_, minZ_ + height}};
}

void krRevolvedSolidDefinition::Scale(Units, const double& factor) {
  profile_ = ScaleContour(profile_, factor);
  Measure();
}

misc::krAutoPointer<krSolidDefinition> krRevolvedSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krRevolvedSolidDefinition>(*this);
}

}  // namespace cadcam
