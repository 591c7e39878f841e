/*
 * Gives the bounding box of a tool described by outline values and scales those values with the
 * units. The shape is taken unchecked, so the box follows whatever was set.
 */
#include "cadcam/tools/krspeedshapetool.h"

#include "mathdef/krangles.h"

namespace cadcam {

krSpeedShapeTool::krSpeedShapeTool()
    : krToolOf(krHolderDefinition(Units::Metric), krArborDefinition(Units::Metric), Units::Metric) {}

krTool::Box krSpeedShapeTool::GetBoundingBox(int parts) const {
  // Half the width plus what the cone gains over its length. Width 4, conic length 10 and angles
  // of 45 and 0 degrees give a reach of 12 and a depth of 4.
  const double reach =
      std::tan(shape_.conicAngle * mathdef::kDegToRad) * shape_.conicLength + shape_.width / 2;
  const double depth = std::cos(shape_.rampAngle * mathdef::kDegToRad) * shape_.width;
  PartStack stack(parts);
  stack.Add(parts & CuttingPart ? CuttingPart : NonCuttingPart,
            {{-depth, -reach, 0}, {0, reach, shape_.conicLength}});
  stack.Add(ArborPart, GetArbor().GetSolidDefinition().GetBoundingBox());
  stack.Add(HolderPart, GetHolder().GetSolidDefinition().GetBoundingBox());
  return stack.GetResult();
}

void krSpeedShapeTool::Scale(Units units, const double& factor) {
  krToolWithHolder::Scale(units, factor);
  // The conic and ramp angles are left out, as they don't depend on units.
  for (double* length : {&shape_.width, &shape_.length, &shape_.cornerRadius, &shape_.conicLength,
                         &shape_.arcRadius, &shape_.depth}) {
    *length *= factor;
  }
}

}  // namespace cadcam
