/*
 * Builds saws from a holder and a blade, checks their values and gives their bounding boxes. The
 * common base checks holder and blade thickness first, and the chain saw then checks the rest of
 * its blade. A saw's arbor is made from the units alone and takes no part in the box.
 */
#include "cadcam/tools/krsawingtool.h"

#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"

namespace cadcam {

krSawingTool::krSawingTool(const krHolderDefinition& holder, double bladeThickness, Units units)
    : krToolWithHolder(holder, krArborDefinition(units), units), bladeThickness_(bladeThickness) {
  // The holder is checked first, so its error wins if both are wrong.
  Construct(2300, [&] {
    ValidateRevolvedPart(holder, kHolderProfileRules);
    RequirePositive(bladeThickness, 2302);
  });
}

void krSawingTool::Scale(Units units, const double& factor) {
  krToolWithHolder::Scale(units, factor);
  bladeThickness_ *= factor;
}

krGenericSawingTool::krGenericSawingTool()
    : krToolOf(CreateCylindricalHolder(0, 0, Units::Metric), 5.0, Units::Metric) {}

krTool::Box krGenericSawingTool::GetBoundingBox(int) const {
  // Raised whichever parts are asked for.
  throw krcadcamException(2685);
}

krChainSawTool::krChainSawTool()
    : krChainSawTool(CreateHolderFromPoints({{6, 0}, {23, 0}, {25, 2}, {25, 30}}, Units::Metric), Blade(),
                     Units::Metric) {}

krChainSawTool::krChainSawTool(const krHolderDefinition& holder, const Blade& blade, Units units)
    : krToolOf(holder, blade.thickness, units), blade_(blade) {
  // The thickness was already checked by the base, under 2300; the codes here come without such a
  // wrapper.
  RequirePositive(blade.cornerRadius, 2163);
  RequirePositive(blade.width, 2303);
  RequirePositive(blade.length, 2304);
  RequirePositive(blade.straightLength, 2305);
  // The slack lets a straight part that is longer by a rounding error pass. The default second
  // mode is 1, which skips this test.
  if (blade.secondMode == 0 && blade.straightLength - kSlack > blade.length) throw krcadcamException(2306);
  RequirePositive(blade.upperWidth, 2307);
}

krTool::Box krChainSawTool::GetBoundingBox(int parts) const {
  PartStack stack(parts);
  // The blade is centred in x and y and starts at z = 0. The default blade spans -50 to 50, -2.5
  // to 2.5 and 0 to 500.
  stack.Add(CuttingPart, {{-blade_.width / 2, -blade_.thickness / 2, 0},
                          {blade_.width / 2, blade_.thickness / 2, blade_.length}});
  stack.Add(HolderPart, GetHolder().GetSolidDefinition().GetBoundingBox());
  return stack.GetResult();
}

void krChainSawTool::Scale(Units units, const double& factor) {
  // The thickness is held twice, in the base and in the blade. The base scales its own copy, the
  // loop the other, and both must stay equal.
  krSawingTool::Scale(units, factor);
  for (double* length : {&blade_.cornerRadius, &blade_.width, &blade_.thickness, &blade_.length,
                         &blade_.straightLength, &blade_.upperWidth}) {
    *length *= factor;
  }
}

}  // namespace cadcam
