// Ways round the blades for tools that cut with their side, one a layer.
#include <algorithm>

#include "collision/checking/krcollopmeshset.h"
#include "mathdef/krangles.h"
#include "meshtools/krcontour.h"
#include "meshtools/krimpellersilhouetteanalyzer.h"
#include "meshtools/krvirtualcontour.h"
#include "platform/os/messagebox.h"
#include "platform/tpengine/cuts/collisioncontrol.h"
#include "platform/tpengine/impeller/krimpellerswarfing.h"
#include "platform/tpengine/params/kr5axparams.h"
#include "platform/tpengine/params/krcollctrlparams.h"
#include "platform/tpengine/params/krimpelleroffsetandclearanceparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/params/krimpellertrimandextendparams.h"
#include "platform/tpengine/params/krswarfmillingbasedtpcalcparams.h"
#include "platform/tpengine/params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/krimpellermultilayercreator.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Seen from outside, with the trailing edge below.
bool IsCounterClockwise(const std::vector<cadcam::krTPoint3d<double>>& rail,
                        const cadcam::krTCylCoordSpace<double>& space, const krContour& hub) {
  // Twice the signed area between the rail and t = 0, summed as trapezoids with the angle to the
  // right and t upwards. The round (0,0), (1,0), (1,1), (0,1), (0,0) adds just -1 * (1 + 1) = -2
  // and so counts as counterclockwise.
  double area = 0, previousAngle = 0, previousT = 0;
  for (const auto& point : rail) {
    const auto place = space.ToCylindrical(point);
    // The angle is taken as the turn nearest to the point before, or a rail that crosses the seam
    // of the angles would add a jump of almost a full turn: after 3.1, an angle of -3.1 counts as
    // about 3.18.
    const double angle = mathdef::WrapToNearest(previousAngle, place.angle, 2 * mathdef::kPi);
    const double t = hub.GetTAtPoint(place.radius, place.height);
    // The first point has no step before it; its angle and t merely start the sum.
    if (&point != &rail.front()) area += (angle - previousAngle) * (previousT + t);
    previousAngle = angle;
    previousT = t;
  }
  return area < 0;
}

// Rails along both ends of a blade have four ends, or two where they go round it; none of them may touch. Nor
// may a rail come back the way it went: it has no outside.
bool AreUsable(const std::vector<cadcam::krTPoint3d<double>>& lower,
               const std::vector<cadcam::krTPoint3d<double>>& upper) {
  // Comes first because front() and back() below need points to exist.
  if (lower.size() < 2 || upper.size() < 2) return false;
  // A rail that reads the same from both ends, such as A, B, A, encloses nothing, so its area
  // couldn't tell a direction. The points are compared exactly.
  if (std::equal(lower.begin(), lower.end(), lower.rbegin()) ||
      std::equal(upper.begin(), upper.end(), upper.rbegin())) {
    return false;
  }
  // Just ends of different rails are compared: a rail that closes round the blade may meet itself.
  const auto isApart = [](const auto& a, const auto& b) { return cadcam::Distance(a, b) > 1e-12; };
  return isApart(lower.front(), upper.front()) && isApart(lower.front(), upper.back()) &&
         isApart(lower.back(), upper.front()) && isApart(lower.back(), upper.back());
}

}  // namespace

// Blades are handled in order, and each appends its curves to geo_->swarfCurves and its cuts to
// swarfPaths_. An exception from one blade ends the loop, so the blades after it get neither.
void krImpellerMultiLayerCreator::SetSwarfCurves() {
  bool areCut = true;
  const size_t count = geo_->bladesWithFillets.size();
  for (size_t i = 0; i < count; ++i) {
    // Counts down with the blades that are left: of five blades the first sees 5 and the last sees
    // 1.
    if (Helper::IsOutputSwarfPass(params_)) progress_.SetExpectedLayers(count - i);  // nothing else follows
    // The &= has no short circuit, so blades after one that is cut in part are still cut.
    areCut &= SwarfBlade(i, *progress_.GetCreateProgress());
  }
  // The message comes once for the whole job, however many blades are concerned, and just where
  // the swarf pass itself is the output.
  if (areCut || !Helper::IsOutputSwarfPass(params_)) return;
  constexpr uint32_t kWarning = 0x2030;
  os::ShowMessageBox(
      L"Some blades are cut only in part: they leave the tool no room, run into each other, or lack their "
      L"edges.",
      {}, kWarning);
}

// Finds the rails of one blade, sets up the swarfing between them and walks it on each wanted
// layer, splitting the way wherever the tool can't cut. Returns whether the last layer walked was
// cut nearly whole and the rails have no others beside them; throws if the rails are unusable.
bool krImpellerMultiLayerCreator::SwarfBlade(size_t blade, interact::krUpdateHandlerExecutant& progress) {
  using Contour = krVirtualContour;
  // The limits for the rails grow with the wheel: at a size of 200, spike is 0.2 and join is 1.
  const double size = geo_->GetImpellerSize();
  const auto rails = krImpellerSilhouetteAnalyzer::FindSwarfRails(
      geo_->bladesWithFillets[blade], *cylCoordSpace_, *geo_->GetFloorContour(), *geo_->topContour,
      *geo_->trailContour, {.spike = 0.001 * size, .join = 0.005 * size});
  const std::string name = "SwarfCurves/" + std::to_string(blade);
  // Both rails are shown before they are judged, so that they can be looked at even if the
  // exception follows.
  visualizer_->ShowPolyline(rails.upper, name + "/upper", krMultibladeDebugVisualizer::ProcessedGeometry,
                            false);
  visualizer_->ShowPolyline(rails.lower, name + "/lower", krMultibladeDebugVisualizer::ProcessedGeometry,
                            false);
  if (!AreUsable(rails.lower.GetPoints(), rails.upper.GetPoints())) {
    throw misc::krException(
        0, L"RotConfSpace::krImpellerMultiLayerCreator::SwarfBlade: Autodetection of swarf rails failed");
  }
  // A copy, so that turning it round leaves the found rails as they are.
  std::vector<cadcam::krTPoint3d<double>> lower = rails.lower.GetPoints();
  if (IsCounterClockwise(lower, *cylCoordSpace_, *geo_->GetFloorContour()) !=
      Helper::IsCounterClockwise(params_, false))
    std::reverse(lower.begin(), lower.end());

  krSwarfParams swarfParams;
  swarfParams.SetUnits(params_.GetUnits());
  swarfParams.SetStockRemain(impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset());
  swarfParams.SetCutTolerance(params_.GetCutTolerance());
  const krSwarfMillingBasedTpCalcParams& swarf =
      params_.GetTpCalculationMethodsParams().GetSwarfMillingBasedTpCalcParams();
  swarfParams.SetExtendPolylineLengthAtFront(swarf.GetExtensionAtStart());
  swarfParams.SetExtendPolylineLengthAtEnd(swarf.GetExtensionAtEnd());
  // The second style replaces both extensions set above by one length, the same at front and end.
  if (Helper::IsSecondStyleSwarf(params_)) {
    const double length = impellerParams_.GetTrimAndExtendParams().GetTrailTangentialExtensionLen();
    swarfParams.SetExtendPolylineLengthAtFront(length);
    swarfParams.SetExtendPolylineLengthAtEnd(length);
  }
  if (swarf.GetExtensionType() == krExtensionParams::ExtensionType::SetStartWithAngle)
    swarfParams.SetExtendAngle(swarf.GetExtensionStartAngle() * mathdef::kDegToRad);
  // Comes after the extension type on purpose: where both conditions hold, the angular clearance
  // replaces the start angle.
  if (Helper::IsSecondStyleSwarf(params_) && Helper::IsOutputSwarfPass(params_))
    swarfParams.SetExtendAngle(params_.GetCollControl().GetAngularClearance() * mathdef::kDegToRad);
  // The fillets are added to a copy of the surfaces; the rails keep their own list.
  meshtools::krMeshes surfaces = rails.surfaces;
  surfaces.insert(surfaces.end(), geo_->fillets.begin(), geo_->fillets.end());
  const krSwarfTool tool{ball_.GetRadius(), ball_.GetCenterHeight(), ball_.taperAngle * mathdef::kDegToRad};
  const krImpellerSwarfing swarfing(tool, swarfParams, surfaces, lower, rails.upper.GetPoints());
  const double tolerance = params_.GetCutTolerance();
  // The flank check covers cutting part, tip and shoulder, the body check holder and arbor. Moves
  // of the flank are tested with twice the depth of positions, so at a tolerance of 0.01 they get
  // 0.02.
  const cc::krCollOpMeshSet flankCheck = MakeSwarfCheck(false, tolerance),
                            bodyCheck = MakeSwarfCheck(true, tolerance),
                            flankWayCheck = MakeSwarfCheck(false, 2 * tolerance);
  const auto canGo = [&](const cc::krStaticPos& from, const cc::krStaticPos& to) {
    return !flankWayCheck.CheckMove({from, to}) && !bodyCheck.CheckMove({from, to});
  };

  const auto hub = Contour::CreateReal(geo_->GetFloorContour());
  // Keeps this value if there are no layers at all; the result then depends on the rails alone.
  double cutWay = 1;
  // Where tools only lean along the blades, the way on the lowest layer tells how.
  const int last = progression_.layerCount - 1;
  // With eight layers the output runs over 0 to 7, while otherwise layer 7 alone is walked.
  const int first = Helper::IsOutputSwarfPass(params_) ? 0 : std::max(0, last);
  for (int layer = first; layer <= last; ++layer) {
    // Can't divide by zero, as the loop body needs last >= first. With layers 0 to 7, layer 3
    // starts at 3/8.
    progress.SetFraction(static_cast<double>(layer - first) / (last - first + 1));
    auto guide = hub->Offset(progression_.GetHubOffset(layer));
    if (geo_->GetShroudContour()) {
      const auto shroud =
          Contour::CreateReal(geo_->GetShroudContour())->Offset(progression_.GetShroudOffset(layer));
      // Without a shroud the layer stays a plain offset of the hub; with one it is blended between
      // that offset and a top made from both contours.
      guide =
          Contour::CreateMorph(guide, Contour::CreateTop(guide, shroud), progression_.GetBlendValue(layer));
    }
    // The width is the full diameter of the tip: a corner radius of 1 whose centre is 4 from the
    // axis gives 2 * (1 + 4) = 10.
    const krBullNoseDropper dropper(*cylCoordSpace_, guide, 2 * (ball_.cornerRadius + ball_.cornerOffset),
                                    ball_.cornerRadius, params_.GetCutTolerance() / 2);

    // Where the tool passes over the blade, or something is in its way, the path has a gap.
    std::vector<cc::krStaticPos>& curve = geo_->swarfCurves.emplace_back();
    // Starts with one empty piece, so that pieces.back() exists from the first position on.
    std::list<std::list<cc::krStaticPos>> pieces(1);
    // Set back on each layer, so that after the loop it tells of the last one walked.
    cutWay = 0;
    double wayBefore = 0;
    for (const krSwarfPathPoint& position : swarfing.CalculateToolpath(dropper)) {
      // The curve takes every position, also those where the tool doesn't cut; the pieces below
      // take just the cutting ones.
      curve.push_back(position.tool);
      // The reach is asked first, which spares the collision checks where the tool doesn't meet
      // the blade.
      const bool isCutting = position.reach > 0 && !flankCheck.CheckPosition(position.tool) &&
                             !bodyCheck.CheckPosition(position.tool);
      // A piece ends at a position that doesn't cut, at a gap in the toolpath, or where the move
      // from the last position is blocked although both ends are free. Runs of positions that
      // don't cut leave empty pieces, which are removed below.
      if (!isCutting || position.isAfterGap ||
          (!pieces.back().empty() && !canGo(pieces.back().back(), position.tool)))
        pieces.emplace_back();
      if (!isCutting) continue;
      // Counts the way inside pieces, not across gaps. Cutting positions at 0, 0.1, 0.2 and, after
      // a gap, 0.5 and 0.6 give 0.3, which is far below kLeastCut.
      if (!pieces.back().empty()) cutWay += position.way - wayBefore;
      wayBefore = position.way;
      pieces.back().push_back(position.tool);
    }
    // A single position is no move. It added nothing to cutWay either, so dropping it keeps the
    // sum right.
    pieces.remove_if([](const auto& piece) { return piece.size() < 2; });
    // Moves the pieces over without copying their positions, in the order of the layers.
    swarfPaths_.splice(swarfPaths_.end(), pieces);
  }
  progress.SetFraction(1);
  // On the lowest layer the tool meets all of the blade.
  constexpr double kLeastCut = 0.95;
  return !rails.hasOthers && cutWay > kLeastCut;
}

// Builds a check for one half of the tool, either holder and arbor or the parts below them,
// against blades, check surfaces and hub. The depth varies with the caller, while the tolerance
// stays that of the job.
cc::krCollOpMeshSet krImpellerMultiLayerCreator::MakeSwarfCheck(bool isOfBody, double depth) const {
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  const double tolerance = params_.GetCutTolerance();
  cc::krCollOpPartsParams parts = GetToolClearances(params_.GetCollControl());
  parts.checkArbor = parts.checkHolder = isOfBody;
  parts.checkShoulder = parts.checkCuttingPart = parts.checkTip = !isOfBody;
  // No angle is left between the flank and the blade along which it lies.
  if (!isOfBody || Helper::IsSecondStyleSwarf(params_)) parts.clearance = 0;
  cc::krCollOpMeshSet check(tool_.GetTool(), parts);
  // Meshes that the job doesn't have are skipped.
  const auto add = [&](const krRotaryConfigurationSpaceGeo::CollMesh& mesh, double offset) {
    if (mesh) check.AddMesh(mesh, {depth, offset, offset}, tolerance);
  };
  // The same offset as the stock that SwarfBlade leaves on the blade; with a larger one here, the
  // tool would count as colliding where it is meant to lie.
  add(geo_->GetBladeSurfacesCollOpt(), offsets.GetBladeOffset());
  add(geo_->GetCheckSurfacesCollOpt(), offsets.GetCheckSurfacesClearance());
  add(geo_->GetCheck2SurfacesMesh(), offsets.GetCheck2SurfacesClearance());
  add(geo_->hubMesh, offsets.GetHubOffset());
  return check;
}

}  // namespace RotConfSpace
