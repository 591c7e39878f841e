// The holder of a turning tool, given by its outline.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

namespace cadcam {

class KR_EXPORT krContourTurningSolidDefinition : public krTypedExtrudedSolidDefinition {
 public:
  explicit krContourTurningSolidDefinition(Units units) : krTypedExtrudedSolidDefinition(units) {}
  // The elements must join exactly and may not cross: else 3415 is raised. Very flat arcs become lines.
  krContourTurningSolidDefinition(const kr2dContour<double>& contour, double depth, krToolHand hand,
                                  krShankKind shankKind, Units units);

  const kr2dContour<double>& GetContour() const { return contour_; }

  void Scale(Units units, const double& factor) override;
  Box GetBoundingBox() const override;
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

 private:
  kr2dContour<double> contour_;
};

}  // namespace cadcam
