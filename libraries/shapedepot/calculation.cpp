// From a job to its toolpath.
#include <new>
#include <stdexcept>

#include "misc/settings/krcachingsettings.h"
#include "params/kr5axparamshelper.h"
#include "params/krprojectcurvesparams.h"
#include "params/krtpengineex.h"
#include "params/researchswitches.h"
#include "shapedepot/krshapedepotint.h"

namespace {

constexpr unsigned int kOutOfMemory = 2913;

// Looks through the history too, since a shortage of memory may have been wrapped in another error
// on its way up.
bool IsOutOfMemory(const misc::krException& failure) {
  if (failure.GetErrorCode() == kOutOfMemory) return true;
  for (const auto& [code, message] : failure.GetHistory())
    if (code == kOutOfMemory) return true;
  return false;
}

// Raises what may help a host whose job has run out of memory, if there is such advice.
void ThrowMemoryHint(const krShapeDepotInt& job) {
  // Returns normally when there is no advice, so each caller has to raise its own error
  // afterwards.
  std::vector<misc::krstring> reasons;
  if (!GetPossibleFailureReasons(job.params, job.geoSet, reasons)) return;
  misc::krstring hint = L": ";
  for (const misc::krstring& reason : reasons) hint += reason + L";";
  const misc::krException cause(0, hint);
  throw krKRShapeDepotException(2067, &cause);
}

// Tools are shared with hosts: one in other units is converted on a copy.
misc::krAutoPointer<cadcam::krTool> InUnits(misc::krAutoPointer<cadcam::krTool> tool,
                                            krShapeDepot::Units units) {
  // No tool stays no tool, because some jobs may run without one.
  if (!tool || tool->GetUnits() == units) return tool;
  tool = tool->Clone();
  tool->ChangeUnits(units);
  return tool;
}

void CheckMachiningDirection(const kr5axParams& params) {
  // Checked only if the switch is on and the pattern is a 3 axis one.
  if (research::kValidateMachiningDirection.Get(params) &&
      (kr5axParamsHelper::IsTmb3AxisPatterns(params) || kr5axParamsHelper::IsWfb3AxisPatterns(params)) &&
      !kr5axParamsHelper::IsValidMachiningDirection(params))
    throw krKRShapeDepotException(21002);
}

}  // namespace

bool GetPossibleFailureReasons(const kr5axParams& params, const krGeoSetInt& geoSet,
                               std::vector<misc::krstring>& reasons) {
  using Projection = krProjectCurvesParams::ProjectionDirection;
  // Advice exists only for projected curves on a surface based job with more than 500 drive
  // surfaces: 500 give none, 501 do. The reason is appended, and what the list held before stays.
  const krRole<krSurfArray> surfaces = geoSet.GetDriveSurfArray();
  if (!kr5axParamsHelper::IsSurfaceBased(params) ||
      params.GetCurCutType() != kr5axParams::cutType::CutProjectCurves ||
      params.GetProjectCurvesParams().GetProjectionDirection() == Projection::PcpPdSurfaceNormal ||
      !surfaces || surfaces->Size() <= 500)
    return false;
  reasons.push_back(
      L"Possible reason: reduce number of surfaces from drive surface array ( try to merge them )");
  return true;
}

bool krShapeDepotInt::IsToolMissing() const {
  return !tool && !kr5axParamsHelper::IsExcludeToolContourSupported(params);
}

const cadcam::krToolPath& krShapeDepotInt::CalcToolPath(krShapeDepot::krCollisionsReport& report,
                                                        bool keepDataProxy) {
  kr5axDetailedCollInfo collisions;
  try {
    RunStrategy(collisions);
  } catch (const misc::krException& failure) {
    // If there is a hint, it leaves from here as the error. Otherwise the failure is wrapped like
    // others, with its cause kept.
    if (IsOutOfMemory(failure)) ThrowMemoryHint(*this);
    throw krKRShapeDepotException(2067, &failure);
  } catch (const std::bad_alloc&) {
    ThrowMemoryHint(*this);
    throw;
  } catch (const std::length_error&) {
    // Containers raise this when asked for more elements than they can ever hold, so it is treated
    // like a lack of memory.
    ThrowMemoryHint(*this);
    throw;
  }
  // Replaced by a fresh proxy and not by null, as the next run dereferences it.
  if (!keepDataProxy) dataProxy = misc::MakeAutoPointer<kr5axDataProxy>();
  toolPathHostInfo = {krShapeDepot::BuildVersionInfo(), krShapeDepot::BuildSystemInfo(),
                      krShapeDepot::BuildHardwareInfo(), false};
  report = krShapeDepot::krCollisionsReport(collisions);
  // The reference is to the job's own toolpath, which the next successful calculation overwrites.
  return *toolPath;
}

void krShapeDepotInt::RunStrategy(kr5axDetailedCollInfo& collisions) {
  CheckMachiningDirection(params);
  const kr5axGeoSet engineGeoSet = Get5axGeoSet();
  const kr5axParams adjustedParams = AdjustParamsForCoordinateSystem();
  // These checks come before the first change to the job, so a refused run leaves the earlier
  // results alone.
  if (IsToolMissing()) throw krKRShapeDepotException(2015);
  if (!updateHandler) throw krKRShapeDepotException(2016);
  krtpengineIf::Validate(adjustedParams, engineGeoSet, strategies);

  // Cleared ahead of the calculation: if that fails, no cache of an earlier run is left to be
  // taken for its output.
  cachingInfoOut.clear();
  isCachingInfoOpened = false;
  if (!misc::krCachingSettings::IsDebugCache()) cachingInfoIn.clear();
  krCachingIOData caching{cachingInfoIn};
  // The units are those of the adjusted parameters, which have been unified by then.
  const misc::krAutoPointer<cadcam::krTool> engineTool = InUnits(tool, adjustedParams.GetUnits());
  krOnTheFly5axData data = onTheFlyData;  // the job's own goes with its toolpath, which failures keep
  *toolPath = krtpengineIf::Calculate(
      {engineTool, adjustedParams, *updateHandler,
       userOnTheFly5axDataHandler ? *userOnTheFly5axDataHandler : defaultOnTheFly5axDataHandler, data,
       engineGeoSet, *dataProxy, collisions, caching, machineDefinition, simulationEngine},
      strategies, fpeFlag);
  // Reached only when the calculation has succeeded, so the data and version always belong to the
  // toolpath in the job.
  onTheFlyData = std::move(data);
  calculatedVersionInfo = versionInfo;
  cachingInfoOut = std::move(caching.outputInfo);
}

void krShapeDepotInt::Validate() const {
  if (!updateHandler) throw krKRShapeDepotException(2016);
  krtpengineIf::Validate(params, Get5axGeoSet(), strategies);
}

std::vector<misc::krException> krShapeDepotInt::BatchValidation() const {
  std::vector<misc::krException> problems = krtpengineIf::BatchValidation(params, Get5axGeoSet(), strategies);
  // Both go to the front, the tool last, so a missing tool is listed before a missing handler, the
  // order in which RunStrategy checks them.
  if (!updateHandler) problems.insert(problems.begin(), krKRShapeDepotException(2016));
  if (IsToolMissing()) problems.insert(problems.begin(), krKRShapeDepotException(2015));
  return problems;
}
