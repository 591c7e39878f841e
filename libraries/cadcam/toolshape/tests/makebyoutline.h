// Mills as hosts hand them in that only have their drawings.
#pragma once

#include "cadcam/contours/transformcontour.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"

namespace cadcam::test {

// Flutes and shank are rebuilt from the mill's own contour, while holder, arbor and units are
// taken over as they are.
inline krGenericRevolvedTool MakeByOutline(const krRevolvedTool& mill) {
  const auto getBody = [&](krToolPart part, double base) {
    krMatrix<double, 3, 3> down;
    // Contours come at their height on the tool, but each body has to start at 0: a shank from 20
    // to 40 moves down by 20.
    down(1, 2) = -base;
    return krRevolvedSolidDefinition(
        TransformContour(*krToolProfileContourExtractor::GetContour(mill, part), down), mill.GetUnits());
  };
  const krCuttingPartDefinition flutes(getBody(CuttingPart, 0));
  // The top of the flutes is the base of the shank, so the flutes must be built first.
  const krNonCuttingPartDefinition shank(
      getBody(NonCuttingPart, flutes.GetSolidDefinition().GetBoundingBox().max.z));
  return {mill.GetHolder(), mill.GetArbor(), shank, flutes, mill.GetUnits()};
}

}  // namespace cadcam::test
