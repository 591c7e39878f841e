// Mills as hosts hand them in that only have their drawings.
#pragma once

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"

namespace cadcam::test {

// The shank cuts, too.
inline krGenericRevolvedTool MakeByOutline(const krRevolvedTool& mill) {
  const krRevolvedSolidDefinition body(*krToolProfileContourExtractor::GetContour(mill, ShoulderParts),
                                       mill.GetUnits());
  return {mill.GetHolder(), mill.GetArbor(), {krCuttingPartDefinition(body).ClonePart()}, mill.GetUnits()};
}

}  // namespace cadcam::test
