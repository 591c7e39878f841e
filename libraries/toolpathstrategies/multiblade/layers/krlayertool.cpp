/*
 * Builds for one layer the objects that turn the place of a ball into a position of the real tool,
 * and those that tell what this tool touches. The constructor fills them in order: the checkers
 * for flanks and clamps, the retractor, the blade approach for flat tips outside channels, and the
 * position creator. They are shared: staticPosCreator holds the same retractor as toolRetractor,
 * and bladeChecker is handed on to the position creator and, for some jobs, to the retractor.
 * Retractor, approach and barrel lists get their surfaces through MakeObstacle, which pairs a mesh
 * with a tool grown by a clearance.
 */
#include "toolpathstrategies/multiblade/layers/krlayertool.h"

#include <algorithm>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krtoolmanager.h"
#include "engine/cuts/collisioncontrol.h"
#include "meshtools/revolved/krcontour.h"
#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellertiltparams.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace RotConfSpace {

using Helper = krImpellerParamsHelper;

namespace {

// Whether a floor rises so steeply somewhere that a flat tip, which touches it beside there, may have the
// tool's side in it.
bool HasSteps(const krContour& floor, double toolDiameter) {
  // With the normal (0, 1), a way (1, 1) rises by 1 over a length of 1.41 and is steep, as 1 >
  // 0.71. A way (2, 1) isn't, as 1 < 1.12. So the limit is at 30 degrees.
  constexpr double kSteep = 0.5;  // the sine, from the surface beside it
  const auto& elements = floor.GetElements();
  const auto isSteep = [](const krContourElement& from, const krContourElement& to) {
    const krContour::Point way = to.GetPoint() - from.GetPoint();
    // Scaled by the length instead of divided by it: two points that coincide give 0 > 0 and don't
    // count as steep.
    return way.Dot(from.GetUnitNormal()) > kSteep * way.Length();
  };
  for (size_t i = 1; i < elements.size(); ++i) {
    // Looks back along t for one tool diameter, as a flat tip spans no more; the first pair beyond
    // that is still tested. Counting down inside the condition keeps the unsigned k from being
    // used after it wraps below 0.
    for (size_t k = i; k-- > 0;) {
      // The normal is taken where the way starts, so a step may show from one of its ends and not
      // from the other.
      if (isSteep(elements[i], elements[k]) || isSteep(elements[k], elements[i])) return true;
      if (elements[i].t - elements[k].t > toolDiameter) break;
    }
  }
  return false;
}

cc::krCollOpPartsParams GetFlutesAndShoulder() {
  // The other switches keep their defaults. AddWaysToRetractor sets those of arbor and holder
  // itself.
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  return parts;
}

}  // namespace

krLayerTool::krLayerTool(const krLayerTask& task)
    : staticPosCreator(misc::MakeAutoPointer<krStaticPosCreator>()),
      task_(task),
      isInChannels_(task.cutsChannels) {
  // Has to exist before SetUpRetractor and SetUpPositionCreator run, as both pass on the pointer
  // that they find here.
  bladeChecker = MakeBladeChecker(task_.GetBladeOffset());
  if (const krLayerTask::Surfaces clamps = task_.GetClamps(); !clamps.empty()) {
    checkSurfaceChecker =
        misc::MakeAutoPointer<krBallOnContourCollisionChecker>(task_.GetWheel().space, task_.GetToolRadius());
    // Clamps come with a clearance each, while all flanks share the one given to MakeBladeChecker.
    for (const krWheel::Surface& clamp : clamps) checkSurfaceChecker->AddMesh(clamp.mesh, clamp.clearance);
  }
  staticPosCreator->toolCenterToTipDist = task_.ball.GetCenterHeight();
  if (task_.ball.IsBarrel()) SetUpBarrelPositionCreator();
  // Barrels and jobs that check the full tool get a retractor with the layer's contours and all
  // surfaces that matter to them. Others get one without contours, for the rims alone, or none if
  // the wheel has no rims.
  if (task_.ball.IsBarrel() || task_.checksFullTool) {
    SetUpRetractor();
  } else if (task_.GetWheel().GetMesh(krWheel::Rims)) {
    // Balls stand on their layer by themselves.
    staticPosCreator->retractor = toolRetractor = misc::MakeAutoPointer<krImpellerToolRetractor>(
        task_.info, misc::krAutoPointer<krContourCreator>(), *task_.GetWheel().space, task_.ball.cornerOffset,
        task_.ball.cornerRadius, task_.GetCalcTol());
    AddRimsToRetractor(true);
  }
  // In channels a flat tip does without the approach; there SetUpRetractor adds the tool's body to
  // the retractor instead.
  if (task_.ball.cornerOffset > 0 && !isInChannels_) SetUpBladeApproach();
  SetUpPositionCreator();
}

void krLayerTool::SetUpPositionCreator() {
  krToolPositionCreator::Layer layer;
  layer.cylCoordSpace = task_.GetWheel().space;
  layer.definition = task_.contours->GetLayerDefinition();
  layer.contour = task_.contours->GetContour();
  layer.bladeChecker = bladeChecker;
  layer.toolRadius = task_.GetToolRadius();
  layer.tiltsAroundToolpath =
      task_.impellerParams.GetTiltParams().GetTiltAroundToolpathFlg() && isInChannels_;
  layer.hasReferences = task_.info.transition.has_value();
  positionCreator = misc::MakeAutoPointer<krToolPositionCreator>(layer);
  const auto limit = task_.GetAxisLimit();
  // With the new tilt the position creator gets no limit, even if the job has one.
  // SetUpBarrelPositionCreator sets its limit regardless of that.
  if (limit && !Helper::IsNewTilt(task_.GetParams())) {
    positionCreator->SetAxisLimit(krToolPositionCreator::AxisLimit{task_.GetWheel().space->GetRotationAxis(),
                                                                   limit->first, limit->second});
  }
}

void krLayerTool::SetUpRetractor() {
  toolRetractor = misc::MakeAutoPointer<krImpellerToolRetractor>(
      task_.info, task_.contours, *task_.GetWheel().space, task_.ball.cornerOffset, task_.ball.cornerRadius,
      task_.GetCalcTol());
  staticPosCreator->retractor = toolRetractor;
  const krWheel& wheel = task_.GetWheel();
  const krLayerTask::Surfaces blades = task_.GetSurfaces({krWheel::Blades}),
                              hub = task_.GetSurfaces({krWheel::Hub}), clamps = task_.GetClamps();
  AddToRetractor(task_.GetSurfaces({krWheel::Fillets}), false);
  // Below the ball that stands for it, a flat tip comes closer to walls that lean.
  if (task_.ball.cornerOffset > 0) {
    AddToRetractor(blades, true);
    AddToRetractor(clamps, true, true);
    // The hub's contour is dereferenced, so it has to exist wherever there is a hub surface. The
    // last argument lets the tool come closer by the tolerance: a clearance of 0.5 and a tolerance
    // of 0.01 keep it 0.49 away.
    if (!hub.empty() && HasSteps(*wheel.hubContour, 2 * task_.GetToolRadius()))
      AddToRetractor(hub, false, false, task_.GetCalcTol());
  }
  if (task_.ball.IsBarrel()) AddToRetractor(blades, false);
  // Here the hub keeps its full clearance, other than for the steps above.
  if (task_.ball.IsBarrel() || wheel.checksFullToolAgainstHub) AddToRetractor(hub, false);
  const bool isFlatInChannels = task_.ball.cornerOffset > 0 && isInChannels_;
  if (isFlatInChannels) {
    AddToolBodyToRetractor();
    if (!clamps.empty()) TellClampsApart(clamps);
    if (!wheel.checksFullToolAgainstHub) staticPosCreator->sectorCount = wheel.sectors.equal;
  }
  AddRimsToRetractor(false);
  AddWaysToRetractor();
  if ((isFlatInChannels && !Helper::IsHubFinish(task_.GetParams())) || task_.info.isAdaptive)
    toolRetractor->GoOffWalls(bladeChecker, task_.ball.GetCenterHeight());
}

misc::krAutoPointer<krBallOnContourCollisionChecker> krLayerTool::MakeBladeChecker(double clearance) const {
  auto checker =
      misc::MakeAutoPointer<krBallOnContourCollisionChecker>(task_.GetWheel().space, task_.GetToolRadius());
  for (const auto& flank : task_.GetFlanks()) checker->AddMesh(flank.mesh, clearance);
  return checker;
}

// Each obstacle gets a tool of its own, as parts, tolerance and clearance differ even between
// obstacles of one mesh. The clearance is an offset of the tool, not of the mesh, so callers
// subtract from it where the tool may come closer.
krToolObstacle krLayerTool::MakeObstacle(const krWheel::CollMesh& mesh, const cc::krCollOpPartsParams& parts,
                                         double tolerance, double clearance) const {
  cc::krToolManager manager(tolerance);
  manager.SetTool(task_.GetTool(), parts, task_.GetUnits(), false);
  return {mesh, manager.GetCollTool(cc::krCollOpToolParams::FromOffset(clearance))};
}

// The tool may come closer to them than the job asks for.
void krLayerTool::AddToRetractor(const krLayerTask::Surfaces& surfaces, bool isOnTheWayDown, bool areClamps,
                                 double closer) {
  const cc::krCollOpPartsParams parts = GetFlutesAndShoulder();
  for (const auto& [kind, mesh, points, clearance] : surfaces) {
    const krToolObstacle obstacle = MakeObstacle(mesh, parts, task_.GetCalcTol(), clearance - closer);
    // The kind of the surface decides here: for hubs both flags are dropped, and only the distance
    // has an effect.
    if (kind == krWheel::Hub)
      toolRetractor->AddHub(obstacle);
    else
      toolRetractor->AddSurface(obstacle, isOnTheWayDown, areClamps);
  }
}

// Where they begin, tools stand on the floor beside them.
void krLayerTool::AddRimsToRetractor(bool isForBalls) {
  // With a tolerance of 0.04 and a clearance of 1 this is 0.01: the tool keeps 0.99 from rims
  // where it stands and 0.98 on its ways, and the rim of a ball is told at 1.04. The obstacles are
  // made to a tenth of the tolerance, 0.004, which is finer than the steps between these
  // distances.
  const double closer = 0.25 * task_.GetCalcTol();
  const cc::krCollOpPartsParams parts = GetFlutesAndShoulder();
  for (const auto& [kind, mesh, points, clearance] : task_.GetSurfaces({krWheel::Rims})) {
    const auto make = [&](double distance) {
      return MakeObstacle(mesh, parts, 0.1 * task_.GetCalcTol(), distance);
    };
    toolRetractor->AddHub(make(clearance - closer));
    toolRetractor->AddToWays(make(clearance - 2 * closer));
    if (isForBalls) toolRetractor->AddRimOfBall(make(clearance + 4 * closer));
  }
}

// Tools stand on what they cut but for the tolerance, and on their way they may pass as deep again. Clamps
// are also in the way of their holders.
void krLayerTool::AddWaysToRetractor() {
  cc::krCollOpPartsParams parts = GetFlutesAndShoulder();
  // When barrels go up a flank, their holder comes along.
  parts.checkArbor = parts.checkHolder =
      task_.ball.IsBarrel() && task_.impellerParams.GetTiltParams().GetCheckArborAndHolderFlg();
  const double tolerance = toolRetractor->GetAccuracy().tolerance;
  // Reads parts by reference: what is made after parts is replaced below gets the new switches, so
  // blades, fillets and hub have to come before the clamps.
  const auto make = [&](const krWheel::CollMesh& mesh, double clearance) {
    return MakeObstacle(mesh, parts, 0.1 * task_.GetCalcTol(), clearance - tolerance);
  };
  for (const auto& [kind, mesh, points, clearance] : task_.GetSurfaces({krWheel::Blades, krWheel::Fillets}))
    toolRetractor->AddToWays(make(mesh, clearance));
  // The tolerance goes off twice, here and in make. With a clearance of 0.5 and a tolerance of
  // 0.02, ways may come within 0.48 of blades, and leaps within 0.46 of the hub.
  for (const auto& [kind, mesh, points, clearance] : task_.GetSurfaces({krWheel::Hub}))
    toolRetractor->AddToLeaps(make(mesh, clearance - tolerance));
  parts = MakeLoweredToolBlock();
  // MakeToolPartsBlock switches both off for barrels, but clamps are in the way of their flutes as
  // well.
  parts.checkCuttingPart = parts.checkTip = true;
  for (const auto& [kind, mesh, points, clearance] : task_.GetClamps()) {
    toolRetractor->AddToWays(make(mesh, clearance));
    toolRetractor->AddToLeaps(make(mesh, clearance));
  }
}

void krLayerTool::AddToolBodyToRetractor() {
  cc::krCollOpPartsParams body = MakeLoweredToolBlock();
  // What cuts is left to the other obstacles, which let it come closer. The rest of the tool keeps
  // the full clearance from all surfaces.
  body.checkCuttingPart = body.checkTip = false;
  for (const auto& [kind, mesh, points, clearance] : task_.GetAllSurfaces())
    toolRetractor->AddToBody(MakeObstacle(mesh, body, task_.GetCalcTol(), clearance));
}

// Clamps change ways that come near them. They also make tools lean a little otherwise in each channel, which
// moves the rims of flat tips.
void krLayerTool::TellClampsApart(const krLayerTask::Surfaces& clamps) {
  constexpr double kSame = 0.25;  // of the tolerance
  const double radius = task_.GetToolRadius();
  // Grown by its radius as well, the tool notices clamps that it only passes: a clearance of 1 and
  // a radius of 5 give 6.
  for (const auto& [kind, mesh, points, clearance] : clamps)
    toolRetractor->AddAroundClamp(
        MakeObstacle(mesh, MakeLoweredToolBlock(), task_.GetCalcTol(), clearance + radius));
  // An angle times the radius is about the way that the rim moves. With a tolerance of 0.04 and a
  // radius of 5 this gives 0.002, which moves the rim by 0.01, a quarter of the tolerance. The
  // radius has to be above 0.
  staticPosCreator->sameDirection = kSame * task_.GetCalcTol() / radius;
}

void krLayerTool::SetUpBladeApproach() {
  const krWheel& wheel = task_.GetWheel();
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double bladeOffset = task_.GetBladeOffset() - task_.info.bladeOffset;
  // Less is no more than what cuts leave between them. Where the tool is to cut deeper than its corner is
  // round, the corner passes over edges that the ball touches.
  const double left = 10 * task_.GetCalcTol() + std::max(0.0, -task_.ball.cornerRadius - bladeOffset);
  // An example for what may be left: a corner radius of 2, a blade offset of -3 and a tolerance of
  // 0.01 give 0.1 + (3 - 2) = 1.1. From an offset of -2 upwards only the 0.1 remains.
  auto approach = misc::MakeAutoPointer<krBladeApproach>(
      task_.ball.cornerOffset, task_.GetToolRadius() + bladeOffset, task_.GetCalcTol());
  if (task_.info.isAdaptivePreFinish) approach->StayOnLayer();
  const bool cutsHub = Helper::IsBlendFinish(task_.GetParams());
  if (cutsHub) approach->CutHub(task_.GetToolRadius() + offsets.GetHubOffset());
  // Hubs needn't be alike beside all blades: where they are cut, each way may have to be found by itself.
  if (!cutsHub || wheel.sectors.areHubsEqual) staticPosCreator->sectorCount = wheel.sectors.equal;
  cc::krCollOpPartsParams flutes;
  flutes.checkCuttingPart = true;
  const cc::krCollOpPartsParams tool = MakeLoweredToolBlock();
  cc::krCollOpPartsParams body = tool;
  body.checkCuttingPart = body.checkTip = false;
  // Two distances for the same flutes enclose a band: how near they may come to the surface, and
  // how far from it they may stay. The body above them is an obstacle by itself, with the
  // surface's own clearance.
  const auto add = [&](const krWheel::Surface& surface, double distance) {
    approach->AddSurface(MakeObstacle(surface.mesh, flutes, 0.1 * task_.GetCalcTol(), distance),
                         MakeObstacle(surface.mesh, flutes, 0.1 * task_.GetCalcTol(), distance + left));
    approach->AddObstacle(MakeObstacle(surface.mesh, body, task_.GetCalcTol(), surface.clearance));
  };
  for (const krWheel::Surface& flank :
       task_.GetSurfaces({krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets}))
    add(flank, bladeOffset);
  for (const krWheel::Surface& hub : task_.GetSurfaces({krWheel::Hub})) {
    // It may stand there already.
    const double onHub = hub.clearance - task_.GetCalcTol() / 2;
    // Blends cut hub and blade, so the hub gets a band like a flank. For other cuts it is a floor
    // that the flutes mustn't go below.
    if (cutsHub) {
      add(hub, onHub);
    } else {
      approach->AddFloor(MakeObstacle(hub.mesh, flutes, 0.1 * task_.GetCalcTol(), onHub));
      approach->AddObstacle(MakeObstacle(hub.mesh, body, task_.GetCalcTol(), hub.clearance));
    }
  }
  // Clamps aren't cut, so the whole tool, flutes included, keeps their clearance.
  for (const krWheel::Surface& clamp : task_.GetClamps())
    approach->AddClamp(MakeObstacle(clamp.mesh, tool, task_.GetCalcTol(), clamp.clearance));
  staticPosCreator->bladeApproach = approach;
}

// For barrels only: the cast to a reference throws std::bad_cast if the tool is no
// krBarrelAdvancedMill. Blades and fillets count at the offset to which they are cut, the hub at
// its own clearance.
void krLayerTool::SetUpBarrelPositionCreator() {
  staticPosCreator->barrel.emplace(dynamic_cast<const cadcam::krBarrelAdvancedMill&>(*task_.GetTool()));
  const cc::krCollOpPartsParams parts = GetFlutesAndShoulder();
  for (const krWheel::Surface& surface : task_.GetSurfaces({krWheel::Blades, krWheel::Fillets})) {
    staticPosCreator->besideBarrel.push_back(MakeObstacle(surface.mesh, parts, 0.1 * task_.GetCalcTol(),
                                                          task_.GetBladeOffset() - task_.info.bladeOffset));
  }
  for (const krWheel::Surface& hub : task_.GetSurfaces({krWheel::Hub}))
    staticPosCreator->belowBarrel.push_back(MakeObstacle(hub.mesh, parts, task_.GetCalcTol(), hub.clearance));
  if (const auto limit = task_.GetAxisLimit()) {
    // The job may give its limits in either order: 30 and -10 become -10 and 30.
    const auto [lowest, highest] = std::minmax(limit->first, limit->second);
    staticPosCreator->axisLimit = {task_.GetWheel().space->GetRotationAxis(), lowest, highest};
  }
}

cc::krCollOpPartsParams krLayerTool::MakeToolPartsBlock(double angle, double extraClearance) const {
  cc::krCollOpPartsParams parts = GetToolClearances(task_.GetParams().GetCollControl());
  // The extra clearance goes to these three alone; cutting part and tip get none of it.
  for (auto* offsets : {&parts.holderOffsets, &parts.arborOffsets, &parts.shoulderOffsets}) {
    offsets->lower += extraClearance;
    offsets->upper += extraClearance;
  }
  // A flat tip is lowered onto its layer after it was tilted: all that hangs above comes down with it.
  const double descent = std::max(0.0, task_.GetToolRadius() - task_.ball.GetCenterHeight());
  // A tool radius of 5 with the ball's center 1 above the tip gives a descent of 4. Where the
  // center is as high as the radius, nothing comes down.
  parts.holderOffsets.axial = parts.arborOffsets.axial = descent;
  const auto getReach = [&](int toolParts) { return task_.GetTool()->GetBoundingBox(toolParts).max.x; };
  // A shoulder that is no wider than the cutting part keeps the axial offset that it came with.
  if (getReach(cadcam::ShoulderParts) > getReach(cadcam::CuttingPart)) parts.shoulderOffsets.axial = descent;
  parts.clearance += angle;
  parts.checkArbor = parts.checkHolder = task_.impellerParams.GetTiltParams().GetCheckArborAndHolderFlg();
  parts.checkCuttingPart = parts.checkTip = !task_.ball.IsBarrel();
  parts.checkShoulder = true;
  return parts;
}

cc::krCollOpPartsParams krLayerTool::MakeLoweredToolBlock() const {
  cc::krCollOpPartsParams tool = MakeToolPartsBlock(0, 0);
  // The tip is down already, so the descent would count twice.
  for (auto* parts : {&tool.holderOffsets, &tool.arborOffsets, &tool.shoulderOffsets}) parts->axial = 0;
  return tool;
}

misc::krAutoPointer<krUntouchedPlaces> krLayerTool::MakeUntouchedPlaces() const {
  using Cuts = krUntouchedPlaces::Cuts;
  const Cuts cuts = Helper::IsHubFinish(task_.GetParams())     ? Cuts::OnHub
                    : Helper::IsBlendFinish(task_.GetParams()) ? Cuts::InBlends
                                                               : Cuts::OnBlades;
  const auto places = misc::MakeAutoPointer<krUntouchedPlaces>(cuts, task_.ball.cornerOffset,
                                                               task_.ball.cornerRadius, task_.GetCalcTol());
  const krWheel& wheel = task_.GetWheel();
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // Blends stand off the blade where they cut the hub.
  const double onBlades = task_.GetBladeOffset() - task_.info.bladeOffset, onHub = offsets.GetHubOffset();
  for (const krWheel::Surface& surface : task_.GetSurfaces({krWheel::Blades, krWheel::Fillets, krWheel::Hub}))
    places->AddObstacle(surface.mesh, surface.kind == krWheel::Hub ? onHub : onBlades);
  // Obstacles are what the tool mustn't cut into, surfaces are where untouched places are looked
  // for: on the hub alone for its finish, on hub, blades and fillets for blends, and on blades and
  // fillets otherwise.
  if (cuts != Cuts::OnBlades) places->AddSurfaces(wheel.hub, onHub);
  if (cuts == Cuts::OnHub) {
    krTurnedBlank channels{*task_.GetWheel().space, wheel.bladeSilhouette};
    // Closes the outline by repeating its first point. An empty one has no front to repeat.
    if (!channels.outline.GetPoints().empty())
      channels.outline.AddPoint(channels.outline.GetPoints().front());
    places->SetChannels(std::move(channels));
    return places;
  }
  // Of the spacing allowed below, a blend's stepover counts up to the tool's radius: 20 with a
  // radius of 5 gives 5. Other cuts are as far apart as the layer is deep.
  for (const auto* meshes : {&wheel.blades, &wheel.fillets}) places->AddSurfaces(*meshes, onBlades);
  // Where the cuts of blends are spread by their number, the stepover may be anything.
  places->AllowSpacing(
      cuts == Cuts::InBlends
          ? std::min(task_.impellerParams.GetBlendFinishParams().GetStepover(), task_.GetToolRadius())
          : task_.info.depth);
  return places;
}

cc::krCollOpMeshSet krLayerTool::MakeBall(double clearance) const {
  const double radius = task_.GetToolRadius();
  const cadcam::krSpherMill::Dimensions dimensions{task_.GetUnits(),
                                                   2 * radius,
                                                   radius,
                                                   radius,
                                                   cadcam::krHolderDefinition(task_.GetUnits()),
                                                   cadcam::krArborDefinition(task_.GetUnits())};
  // Only the cutting part is checked, so the holder and arbor made above don't matter.
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krCollOpMeshSet ball(misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), parts);
  // Cuts that are only projected on the hub get a ball without any mesh, which has no flank to run
  // into.
  if (task_.info.projectsOnHubOnly) return ball;
  const auto offsets = cc::krCollOpToolParams::FromOffset(task_.GetBladeOffset() + clearance);
  for (const auto& flank : task_.GetFlanks()) ball.AddMesh(flank.mesh, offsets, 0);
  return ball;
}

}  // namespace RotConfSpace
