/*
 * Checks the profiles of holder and arbor when a revolved tool is built, and hands a tool's change
 * of units on to both parts.
 */
#include "cadcam/tools/krrevolvedtool.h"

#include "cadcam/tools/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krtoolpartprofilevalidation.h"

namespace cadcam {

namespace {

// Solids of other kinds aren't checked.
void ValidatePart(const krToolPartDefinition& part, const krToolPartProfileRules& rules) {
  if (const auto* solid = dynamic_cast<const krRevolvedSolidDefinition*>(&part.GetSolidDefinition())) {
    ValidateToolPartProfile(solid->GetProfile(), rules);
  }
}

}  // namespace

void krToolWithHolder::Scale(Units units, const double& factor) {
  // The parts don't get the factor itself, only whether it is exactly 1.
  arbor_.ChangeUnits(units, factor == 1.0);
  holder_.ChangeUnits(units, factor == 1.0);
}

krRevolvedTool::krRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor, Units units)
    : krToolWithHolder(holder, arbor, units) {
  // The base is built before this block, so only errors of the profile checks are wrapped in 2106.
  try {
    ValidatePart(holder, kHolderProfileRules);
    ValidatePart(arbor, kArborProfileRules);
  } catch (const misc::krException& cause) {
    throw krcadcamException(2106, &cause);
  }
}

}  // namespace cadcam
