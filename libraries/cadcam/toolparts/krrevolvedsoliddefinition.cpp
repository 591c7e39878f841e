/*
 * Keeps a normalized half-profile and caches the radius, lowest height and box taken from it.
 * Setting and scaling the profile both end in Measure, and any other change to it must do so too,
 * or the cached values go stale.
 */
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
  // Not from chords: of a round side they leave out the widest place, in inches by tenths of a millimetre.
  const kr2dBoundingBox<double> outline = profile_.GetBoundingBox();
  // Reset before the early return, so an empty profile doesn't keep the measures of the one
  // before.
  maxRadius_ = minZ_ = 0;
  box_ = {};
  if (!outline.IsInitialized()) return;
  maxRadius_ = std::max(0.0, outline.max.x);
  minZ_ = outline.min.y;
  // A profile with x up to 5 and y from -2 to 30 gives a box from (-5, -5, -2) to (5, 5, 30).
  box_ = {{-maxRadius_, -maxRadius_, minZ_}, {maxRadius_, maxRadius_, outline.max.y}};
}

void krRevolvedSolidDefinition::Scale(Units, const double& factor) {
  profile_ = ScaleContour(profile_, factor);
  Measure();
}

misc::krAutoPointer<krSolidDefinition> krRevolvedSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krRevolvedSolidDefinition>(*this);
}

}  // namespace cadcam
