#include "shapedepot/jobfile/oldjobs.h"

#include <algorithm>

#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krtoolfinder.h"
#include "platform/tpengine/params/kr5axparamshelper.h"
#include "platform/tpengine/params/krtoolaxiscontrolparams.h"
#include "shapedepot/krshapedepotint.h"

using cadcam::krToolFinder;

namespace {

// The numbers of krToolFinder.
enum ToolType : int32_t {
  Drill = 3,
  TapRH = 4,
  TapLH = 5,
  Reamer = 6,
  Countersink = 9,
  EndMill = 10,
  BarrelMill = 20,
  AdvancedBarrelMill = 46,
  BarrelTangentMill = 50,
  BarrelLensMill = 51,
  BarrelTaperMill = 52,
  BarrelMillWithSection = 53,
  DProfileBarrelMill = 54,
  ThreadTap = 56
};

bool IsOneOf(int32_t type, std::initializer_list<ToolType> types) {
  return std::find(types.begin(), types.end(), type) != types.end();
}

void AddLostData(krLostData& lostData, int32_t code) {
  lostData.push_back({L"BinLostData", code});
}

// The same mill with the largest corner radius that its shape allows.
misc::krAutoPointer<cadcam::krTool> RoundCorner(const cadcam::krTaperMill& mill) {
  const cadcam::krTypedRevolvedTool::Dimensions dimensions{mill.GetUnits(),
                                                           mill.GetToolDiameter(),
                                                           mill.GetFluteLength(),
                                                           mill.GetShoulderLength(),
                                                           mill.GetHolder(),
                                                           mill.GetArbor(),
                                                           mill.GetShoulderDefinitionExtender()};
  return misc::MakeAutoPointer<cadcam::krTaperMill>(
      dimensions, cadcam::krTaperedTool::Taper{mill.GetTaperAngle(), mill.GetCornerRadius(),
                                               cadcam::krCornerRadiusType::Full});
}

}  // namespace

misc::krAutoPointer<cadcam::krTool> ConvertOldTool(const misc::krAutoPointer<cadcam::krTool>& tool,
                                                   const kr5axParams& params, krLostData& lostData) {
  misc::krAutoPointer<cadcam::krTool> result = tool;
  const int32_t type = krToolFinder(*tool).GetToolType();
  const auto* taperMill = dynamic_cast<const cadcam::krTaperMill*>(tool.Get());
  if (taperMill && kr5axParamsHelper::IsDeburringBased(params) &&
      taperMill->GetCornerRadiusType() != cadcam::krCornerRadiusType::Full) {
    result = RoundCorner(*taperMill);
    AddLostData(lostData, 76);
  }
  if (kr5axParamsHelper::IsDrillingBased(params) &&
      !IsOneOf(type, {Drill, EndMill, Reamer, TapLH, TapRH, Countersink})) {
    result = misc::MakeAutoPointer<cadcam::krDrill>();
    AddLostData(lostData, 79);
  }
  if (kr5axParamsHelper::IsHoleMakingThreadTappingStrategy(params) && type != ThreadTap) {
    result = misc::MakeAutoPointer<cadcam::krThreadTapTool>();
    AddLostData(lostData, 90);
  }
  return result;
}

void FixUpOldJob(krShapeDepotInt& job, const misc::krAutoPointer<cadcam::krTool>& tool,
                 krLostData& lostData) {
  if (!tool) return;
  const int32_t type = krToolFinder(*tool).GetToolType();
  // Barrels can't be smoothed.
  if (IsOneOf(type, {BarrelMill, AdvancedBarrelMill, BarrelTangentMill, BarrelLensMill, BarrelTaperMill,
                     BarrelMillWithSection, DProfileBarrelMill})) {
    job.params.GetToolAxisControlParams().SetSmoothingFlg(false);
  }
  // Such a job can't make use of all that these have.
  if (kr5axParamsHelper::IsAutomaticTiltTool(job.params) &&
      IsOneOf(type, {AdvancedBarrelMill, BarrelMillWithSection, DProfileBarrelMill})) {
    AddLostData(lostData, 89);
  }
}
