/*
 * Keeps copies of holder and arbor and converts both together, at construction and on scaling, so
 * they share the tool's units; the revolved base also checks their profiles.
 */
#include "cadcam/toolparts/krrevolvedtool.h"

#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"

namespace cadcam {

krToolWithHolder::krToolWithHolder(const krHolderDefinition& holder, const krArborDefinition& arbor,
                                   Units units)
    : krTool(units), arbor_(arbor), holder_(holder) {
  arbor_.ChangeUnits(units);
  holder_.ChangeUnits(units);
}

void krToolWithHolder::Scale(Units units, const double& factor) {
  arbor_.ChangeUnits(units, factor == 1.0);
  holder_.ChangeUnits(units, factor == 1.0);
}

krRevolvedTool::krRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor, Units units)
    : krToolWithHolder(holder, arbor, units) {
  // The checks read the arguments in the units they came with, not the converted members.
  Construct(2106, [&] {
    ValidateRevolvedPart(holder, kHolderProfileRules);
    ValidateRevolvedPart(arbor, kArborProfileRules);
  });
}

}  // namespace cadcam
