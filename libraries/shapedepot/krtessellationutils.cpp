#include "shapedepot/krtessellationutils.h"

#include <cmath>

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/tools/krtoolfinder.h"
#include "params/kr5axparams.h"
#include "params/krtpcalcmethodsparams.h"

void krTessellationUtils::GetOptimumTessellationSettings(const misc::krAutoPointer<cadcam::krTool>& tool,
                                                         const kr5axParams& params,
                                                         krTessellator::TessellationParams& settings) {
  using Method = krTpCalcMethodsParams::Method;
  const Method method = params.GetTpCalculationMethodsParams().GetMethod();
  double tolerance = params.GetCutTolerance();
  if (method == Method::TcmPortMachiningBased) {
    if (!cadcam::krToolFinder::IsRevolvedTool(*tool)) return;
    // Where the tool touches, its scallops would be as high as the tolerance.
    const double diameter = cadcam::krToolCaster::Cast<cadcam::krRevolvedTool>(*tool).GetToolDiameter() *
                            measures::krUnitsFactory::GetScaleFactor(tool->GetUnits(), params.GetUnits());
    const double square = diameter * tolerance - tolerance * tolerance;
    if (!(square >= 0)) throw misc::krException(0, L"Invalid tool diameter to calculate tolerance!");
    tolerance = std::sqrt(square) * 1.6;
  } else if (method < Method::TcmSurfaceBased || method == Method(6) || method > Method::TcmOptic) {
    // No method has the number 6.
    throw misc::krException(0, L"Invalid Calculation method!");
  }
  settings = {};
  settings.SetTriangulationTolerance(tolerance / 3.6);
}
