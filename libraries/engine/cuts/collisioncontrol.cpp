/*
 * Marks the points of finished cuts at which the tool collides. MarkCollisions first refuses jobs
 * that want more than reports, then takes the operations that are switched on one by one:
 * GetSurfaces collects the meshes, GetToolClearances the margins, and GetSteps flattens the cuts
 * into one list that worker threads go through. The steps point into the cuts, so nothing may add
 * or remove points meanwhile. Marks are set but not cleared here, so those of several operations
 * add up, and marks that the cuts bring along stay.
 */
#include "engine/cuts/collisioncontrol.h"

#include "collision/checking/colloperation.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krtpengineex.h"

namespace {

using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;

// Each calculation method has its machining surfaces in another role. A shroud only says how high the blades
// are: tools reach through it.
Meshes GetSurfaces(const krCollCtrlOpParams& operation, const kr5axMeshes& checkSurfaces,
                   const kr5axGeoSet& geometry) {
  Meshes meshes;
  // A null list of surfaces is skipped like one that isn't to be checked. If nothing is left, the
  // result is empty and the caller passes over the operation.
  const auto add = [&](bool isChecked, const kr5axMeshes& surfaces) {
    if (isChecked && surfaces) meshes.insert(meshes.end(), surfaces->begin(), surfaces->end());
  };
  add(operation.GetCheckSurfaces(), checkSurfaces);
  for (const kr5axMeshes* surfaces :
       {&geometry.MachiningSurfaces, &geometry.RotaryMachiningGeos.WallSurfaces,
        &geometry.ImpellerGeos.BladeSurfaces, &geometry.ImpellerGeos.FilletSurfaces,
        &geometry.ImpellerGeos.HubSurfaces})
    add(operation.GetCheckMachiningSurfaces(), *surfaces);
  return meshes;
}

// Refers to points that stay in their contour; growing the vector there would leave these pointers
// dangling.
struct Step {
  CIntersectionPoint* point;
  // Null where the position alone is checked: at the first point of a contour, or if the job
  // doesn't ask for the way between points.
  const CIntersectionPoint* previous;  // where the way between two points is checked, too
};

std::vector<Step> GetSteps(TPCuts& cuts, const krCollCtrlParams& control) {
  std::vector<Step> steps;
  ForEachContour(cuts, [&](CContour& contour) {
    // Links are left out whole unless the job asks for them, so their points can't get a mark
    // then.
    if (contour.linkType && !control.GetCheckLinkMotionsFlg()) return;
    auto& points = contour.points;
    // Of three points a, b, c, with ways checked, come the steps (a, null), (b, a) and (c, b). The
    // way from one contour to the next isn't among them.
    for (size_t i = 0; i < points.size(); ++i)
      steps.push_back({&points[i], i > 0 && control.GetCheckBetweenPts() ? &points[i - 1] : nullptr});
  });
  return steps;
}

cc::krStaticPos GetPosition(const CIntersectionPoint& point) {
  const cadcam::krFrame3d frame = GetPointFrame(point);
  return {frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()};
}

}  // namespace

// Unless the clearance is conical, the lower value of the job is ignored and the upper one holds
// at both ends: with 1 below and 3 above, a conical holder gets {1, 3}, another one {3, 3}.
cc::krCollOpPartsParams GetToolClearances(const krCollCtrlParams& control) {
  const bool isConical = control.GetClearanceType() == krCollCtrlParams::CollCtrlClearanceType::CcCtConical;
  const auto get = [&](double lower, double upper) {
    return cc::krCollOpPartsParams::Offsets{isConical ? lower : upper, upper};
  };
  cc::krCollOpPartsParams parts;
  parts.holderOffsets = get(control.GetHolderLowerClearance(), control.GetHolderUpperClearance());
  parts.arborOffsets = get(control.GetArborLowerClearance(), control.GetArborUpperClearance());
  parts.shoulderOffsets = get(control.GetToolShaftLowerClearance(), control.GetToolShaftUpperClearance());
  parts.clearance = control.GetAngularClearance();
  return parts;
}

// Operations that are switched off may have any strategy, since they aren't looked at. The first
// one that doesn't fit ends the calculation.
void RequireReportsOnly(const krCollCtrlParams& control) {
  for (const krCollCtrlOpParams& operation : control.GetCollCtrlOperations()) {
    if (!operation.GetStatus()) continue;
    if (operation.GetStrategy() != collStrategy::CsReportCollisions)
      throw krTpengineEx(0, L"The collision control of this calculation can only report collisions");
    if (operation.GetCheckDriveSurfaces())
      throw krTpengineEx(0, L"The collision control can't check drive surfaces: choose machining surfaces");
  }
}

void MarkCollisions(TPCuts& cuts, const kr5axParams& params, const C5AxisTool& tool,
                    const kr5axGeoSet& geometry,
                    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) {
  const krCollCtrlParams& control = params.GetCollControl();
  // Comes before the loop, so that a job that is refused has no points marked by its earlier
  // operations.
  RequireReportsOnly(control);
  const auto& operations = control.GetCollCtrlOperations();
  std::vector<Step> steps;
  for (size_t i = 0; i < operations.size(); ++i) {
    const krCollCtrlOpParams& operation = operations[i];
    if (!operation.GetStatus()) continue;
    // Check surfaces belong to the operation with the same index. The list may be shorter than
    // that of the operations: the rest get a null list, which GetSurfaces skips, and may still
    // check machining surfaces.
    const Meshes meshes = GetSurfaces(
        operation, i < geometry.CheckSurfaces.size() ? geometry.CheckSurfaces[i] : kr5axMeshes(), geometry);
    if (meshes.empty()) continue;

    cc::krCollOpPartsParams parts = GetToolClearances(control);
    // One switch of the job covers both the tip and the cutting part; shaft, arbor and holder have
    // their own.
    parts.checkCuttingPart = parts.checkTip = operation.GetCheckToolTip();
    parts.checkShoulder = operation.GetCheckToolShaft();
    parts.checkArbor = operation.GetCheckArbor();
    parts.checkHolder = operation.GetCheckHolder();
    // Cuts touch the surfaces, within the tolerances of everything before.
    const cc::krCollOpToolParams offsets{2.5 * params.GetCutTolerance(), operation.GetStockToLeaveXY(),
                                         operation.GetStockToLeaveZ()};
    cc::CollOperation first(params.GetUnits(), misc::MakeAutoPointer<cc::CollOptMesh>(progress.Get(), meshes),
                            parts, operation.GetCheckSurfTolerance());
    first.SetTool(tool.GetTool());
    // Called for its effect, not its result. It needs the tool set above, and has to come before
    // the copies are made, or they would have no grown tool to share.
    first.HasExtenderFlag(offsets);  // builds the grown tool, which the copies share
    // One for each worker, picked by its number below, so that no two threads work with the same
    // checker at once.
    std::vector<cc::CollOperation> checkers(krOpenMPParams::GetWorkerCount(), first);

    // Filled at the first operation that has something to check, and used again by later ones:
    // which steps there are depends on the settings common to all operations.
    if (steps.empty()) steps = GetSteps(cuts, control);
    // A point is the target of one step only, so threads set marks without a lock. Where it is
    // also the start of the next step, just its place is read.
    misc::krParallelForEach({}, steps, [&](const auto& step, size_t i) {
      const auto [point, previous] = step;
      cc::CollOperation& checker = checkers[misc::GetWorkerNumber()];
      // Asked at the steps 0, 1000, 2000 and so on, which keeps the cost low beside the checks
      // themselves.
      if (i % 1000 == 0) progress->CheckAbort();
      // A collision anywhere on the way is charged to the point where the move ends; its start
      // gets no mark from this step.
      if (previous ? checker.CheckMove({GetPosition(*previous), GetPosition(*point)}, offsets)
                   : checker.CheckPosition(GetPosition(*point), offsets))
        point->isColliding = true;
    });
  }
  // Reached without any operation to check as well, so that this part of the progress is completed
  // either way.
  progress->SetFraction(1);
}
