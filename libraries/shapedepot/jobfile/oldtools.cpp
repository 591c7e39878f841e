// Tools that their methods no longer take.
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "params/kr5axparams.h"
#include "params/kr5axparamshelper.h"
#include "params/researchswitches.h"
#include "shapedepot/jobfile/oldjobhelpers.h"

using namespace cadcam;
using Tool = misc::krAutoPointer<krTool>;

namespace {

// Carries over everything but the shape of the cutting part, including holder, arbor and shoulder
// extender, so that a rebuilt mill differs only in the shape passed beside it.
krTypedRevolvedTool::Dimensions GetDimensions(const krTypedRevolvedTool& tool) {
  return {tool.GetUnits(),
          tool.GetToolDiameter(),
          tool.GetFluteLength(),
          tool.GetShoulderLength(),
          tool.GetHolder(),
          tool.GetArbor(),
          tool.GetShoulderDefinitionExtender()};
}

// Deburring needs the largest corner radius that the shape allows.
Tool RoundCorner(const krTaperMill& mill) {
  // Angle and corner radius are passed on unchanged; only the type of the corner becomes Full.
  const krTaperedTool::Taper taper{mill.GetTaperAngle(), mill.GetCornerRadius(), krCornerRadiusType::Full};
  return misc::MakeAutoPointer<krTaperMill>(GetDimensions(mill), taper);
}

// The diameter of the flat was a research switch before mills had it.
Tool FlattenBottom(const krBarrelTaperMill& mill, double bottomDiameter) {
  const krBarrelTaperMill::Shape shape{mill.GetTaperAngle(), mill.GetLowerRadius(), mill.GetProfileRadius(),
                                       mill.GetUpperRadius(), bottomDiameter};
  return misc::MakeAutoPointer<krBarrelTaperMill>(GetDimensions(mill), shape);
}

double GetFlatnessDiameter(const kr5axParams& params) {
  // The switch counts only while research parameters are on. Otherwise the result is 0, for which
  // ConvertOldTool leaves the mill alone.
  return params.GetResearchParametersFlg() ? research::kBarrelTaperFlatnessDiameter.Get(params) : 0;
}

}  // namespace

Tool ConvertOldTool(const Tool& tool, const kr5axParams& params, uint32_t version, krLostData& lostData) {
  // Each step below tests the tool of the file and not this result. If several apply, the last one
  // wins, but the codes of the earlier ones stay in the list.
  Tool result = tool;
  const auto* taperMill = dynamic_cast<const krTaperMill*>(tool.Get());
  if (taperMill && kr5axParamsHelper::IsDeburringBased(params) &&
      taperMill->GetCornerRadiusType() != krCornerRadiusType::Full) {
    result = RoundCorner(*taperMill);
    AddLostData(lostData, 76);
  }
  if (kr5axParamsHelper::IsDrillingBased(params) &&
      !IsOneOf<krDrill, krEndMill, krReamer, krTapLH, krTapRH, krCSink>(*tool)) {
    // A default drill: no dimension of the old tool is kept.
    result = misc::MakeAutoPointer<krDrill>();
    AddLostData(lostData, 79);
  }
  const auto* barrelMill = dynamic_cast<const krBarrelTaperMill*>(tool.Get());
  // The flat is added without a code, since the mill keeps its other dimensions and radii. A file
  // of version 2031 or later is not changed here.
  if (barrelMill && version <= 2030 && GetFlatnessDiameter(params) > 0)
    result = FlattenBottom(*barrelMill, GetFlatnessDiameter(params));
  if (kr5axParamsHelper::IsHoleMakingThreadTappingStrategy(params) && !IsOneOf<krThreadTapTool>(*tool)) {
    // Also made with defaults, taking nothing from the tool it replaces.
    result = misc::MakeAutoPointer<krThreadTapTool>();
    AddLostData(lostData, 90);
  }
  return result;
}
