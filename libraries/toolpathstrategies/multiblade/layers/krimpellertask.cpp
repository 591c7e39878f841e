/*
 * Bundles the parameters, surfaces and tool of one job, derives the enclosing ball and a debug
 * visualizer from them, and refuses unsuitable tools already during construction.
 */
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"

#include <algorithm>

#include "params/kr5axparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// What barrels need, which cut with their flank.
bool LaysToolsAlongBlades(const kr5axParams& params) {
  return !Helper::NeedRoughAreas(params) && !Helper::IsBlendFinish(params) &&
         !Helper::IsOutputSwarfPass(params) && Helper::IsNewTilt(params) && !Helper::IsTiltLater(params) &&
         !Helper::IsSkipTilt(params);
}

}  // namespace

krImpellerTask::krImpellerTask(const kr5axParams& job, const kr5axGeoSet& jobSurfaces,
                               const C5AxisTool& jobTool)
    : params(job),
      impellerParams(Helper::GetImpellerParams(job)),
      surfaces(jobSurfaces),
      tool(jobTool),
      ball(*jobTool.GetTool()),
      visualizer(misc::MakeAutoPointer<krMultibladeDebugVisualizer>(
          research::kMultibladeDebugVisualization.Get(job))) {
  // A radius of 0 is refused for every tool, a barrel only if it isn't laid along the blades. The
  // test needs ball, so it runs after the initializer list.
  if (ball.GetRadius() == 0 || (ball.IsBarrel() && !LaysToolsAlongBlades(job)))
    throw misc::krException(0, L"Unsupported tool type for multi blade parts.");
}

double krImpellerTask::GetReferenceRadius() const {
  // A former tool of radius 3 before one of diameter 10 gives max(3, 5) = 5.
  return std::max(Helper::GetRefToolRadius(params, krReferenceTool::OnHub), tool.GetDiameter() / 2);
}

}  // namespace RotConfSpace
