/*
 * Keeps a turning holder's outline as a contour that is checked once, at construction, and
 * extrudes it anew for each bounding box, so the box follows later scaling.
 */
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"

#include "cadcam/contours/kr2dcontourcleaner.h"
#include "cadcam/contours/transformcontour.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/turningtools/krtypedextrudedtool.h"

namespace cadcam {

krContourTurningSolidDefinition::krContourTurningSolidDefinition(const kr2dContour<double>& contour,
                                                                 double depth, krToolHand hand,
                                                                 krShankKind shankKind, Units units)
    : krTypedExtrudedSolidDefinition(depth, shankKind, hand, units), contour_(contour) {
  // An empty contour skips the outline checks and is kept as it is; depth, hand and shank have
  // already been checked by the base.
  if (contour_.GetElements().empty()) return;
  RequireUsableOutline(contour_);
  if (!contour_.IsValid(0) || kr2dSelfIntersectionChecker::HasSelfIntersections(contour_)) {
    throw krcadcamException(3415);
  }
  // Comes after the checks, so they judge the contour as it was given.
  kr2dContourCleaner::ReplaceArcsNearTheirChords(contour_);
}

void krContourTurningSolidDefinition::Scale(Units units, const double& factor) {
  krTypedExtrudedSolidDefinition::Scale(units, factor);
  contour_ = ScaleContour(contour_, factor);
}

krSolidDefinition::Box krContourTurningSolidDefinition::GetBoundingBox() const {
  return ExtrudeHolderOutline(contour_, *this, 0.0).GetBoundingBox();
}

misc::krAutoPointer<krSolidDefinition> krContourTurningSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krContourTurningSolidDefinition>(*this);
}

}  // namespace cadcam
