/*
 * Judges the tool that is said to have roughed before against the tool that now cuts the rest.
 */
#include "params/kr5axparamsvalidator.h"

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krtoolfinder.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"

bool kr5axParamsValidator::AreRestRoughingToolParamsValid(const krTriangleMeshBasedTpCalcParams& params,
                                                          const cadcam::krTool& tool) {
  const krMachiningAreaRoughingParams& roughing = params.GetMachiningAreaRoughingParams();
  if (!roughing.GetRestRoughFlg()) return true;
  const double diameter = roughing.GetRoughingToolDiameter();
  const double cornerRadius = roughing.GetRoughingToolCornerRad();
  // The new tool may have other units than the parameters, so its diameter is converted before the
  // two are compared.
  const double smallest = cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(tool).GetToolDiameter() *
                          measures::krUnitsFactory::GetScaleFactor(tool.GetUnits(), params.GetUnits());
  // A diameter of 10 allows corner radii from 0 to 5, a full ball. The 1e-9 absorbs rounding by
  // the conversion.
  return diameter >= smallest - 1e-9 && cornerRadius >= 0 && 2 * cornerRadius <= diameter + 1e-9;
}
