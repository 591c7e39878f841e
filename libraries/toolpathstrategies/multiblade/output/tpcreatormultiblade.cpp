#include "toolpathstrategies/multiblade/output/tpcreatormultiblade.h"

#include <algorithm>
#include <cmath>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "engine/cuts/mergeshortmoves.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/link/cutinsteps.h"
#include "engine/link/krbodyinstock.h"
#include "engine/link/krcartesianlinker.h"
#include "engine/link/krplannedstock.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "params/kr5axparamshelper.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellerrotationparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/researchswitches.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"
#include "toolpathstrategies/multiblade/output/adaptlinkparams.h"
#include "toolpathstrategies/multiblade/output/krrawcutcreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

using RotConfSpace::krImpellerParamsHelper;

namespace {

constexpr int kCreateLinks = 17;  // an operation of this strategy

// What hosts want to know of contacts: 1 where the tool touches at the end, 2 where it was meant to.
int GetContactInfo(const kr5axParams& params) {
  return research::kContactInfo.Get(params);
}

// A job that asks for a spiral gets it, whatever its cut direction.
void MakeSpiral(kr5axParams& params) {
  using Direction = krImpellerCutParams::CutDirection;
  krImpellerCutParams& cuts = params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  const bool startsFromLeadingEdge = cuts.GetCutDirection() == Direction::CdZigStartFromLeadEdge ||
                                     cuts.GetCutDirection() == Direction::CdZigZagStartFromLeadEdge;
  cuts.SetCutDirection(startsFromLeadingEdge ? Direction::CdHelicalStartFromLeadingEdge
                                             : Direction::CdHelicalStartFromTrailingEdge);
}

// In channels, and round blades that stay open at an edge, there is no helix: all cuts run the same way.
void StraightenOpenCuts(kr5axParams& params) {
  using Direction = krImpellerCutParams::CutDirection;
  if (!krImpellerParamsHelper::NeedRoughAreas(params) &&
      !krImpellerParamsHelper::IsOpenAtTrailingEdge(params))
    return;
  krImpellerCutParams& cuts = params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  if (cuts.GetCutDirection() == Direction::CdHelicalStartFromLeadingEdge)
    cuts.SetCutDirection(Direction::CdZigStartFromLeadEdge);
  if (cuts.GetCutDirection() == Direction::CdHelicalStartFromTrailingEdge)
    cuts.SetCutDirection(Direction::CdZigStartFromTrailEdge);
}

void WarnOfBodyInStock() {
  os::ShowWarning(
      L"The tool's shank or holder runs into stock that the cuts before have left standing: the tool has to "
      L"be longer, or that stock has to be cut first.");
}

void WarnOfShortenedCuts() {
  os::ShowWarning(
      L"Some places stay uncut: the tool's shank or holder would run into stock that the cuts before have "
      L"left standing.");
}

// Other jobs leave stock on purpose, or don't know what stands beside their channels.
bool ClearsAllChannels(const kr5axParams& params) {
  const krImpellerParams& impeller = krImpellerParamsHelper::GetImpellerParams(params);
  return impeller.GetRotationParams().GetMachineSegmentsMode() !=
             krImpellerRotationParams::MachineSegmentsMode::MsmMachineByGeometry &&
         (krImpellerParamsHelper::IsAdaptive(params) ||
          impeller.GetCutParams().GetCutsPerSectionMode() ==
              krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
}

void WarnOfAxisLimits(double degreesBeyond) {
  os::ShowWarning(L"On some places the tool leans beyond the limits of its axis, by up to " +
                  misc::ToString(degreesBeyond, 1).Wide() + L" degrees.");
}

void WarnOfEnclosedCuts() {
  os::ShowWarning(L"Some places stay uncut: the tool has room there, but finds no way in or out.");
}

// Tools are followed in steps that are as fine as their checks, of which most say nothing new.
void MergeShortMovesOfCuts(const kr5axParams& params, const C5AxisTool& tool, TPCuts& cuts) {
  constexpr double kShort = 0.03;  // mm: machines pass that in a millisecond
  constexpr double kShare = 0.1;   // of the tolerance
  const krShortMoves options{.length = kShort * measures::krUnitsFactory::GetScaleFactor(
                                                    measures::krUnitsFactory::Metric, params.GetUnits()),
                             .longest = params.GetDistanceFlag() ? params.GetDistance() : 1e308,
                             .tolerance = kShare * params.GetCutTolerance(),
                             .toolLength = tool.GetOverallLength(),
                             .maxAngleChange = params.GetMaxAngleChange() * mathdef::kDegToRad};
  ForEachContour(cuts, [&](CContour& contour) { MergeShortMoves(options, contour); });
}

bool AdaptsLinks(const kr5axParams& params) {
  return !research::kSurfBasedLinks.Get(params);
}

}  // namespace

TPCreatorMultiblade::TPCreatorMultiblade(const krTPCreatorArguments& arguments)
    : TPCreator(arguments), contacts_(GetContactInfo(params_) >= 2) {
  progress_.SetOperationsInfo({{krTpOperationsProgressData::CreateCuts, 0.8},
                               {krTpOperationsProgressData::Tilt, 0.9},
                               {kCreateLinks, 0.96},
                               {krTpOperationsProgressData::CollCtrl, 0.97},
                               {krTpOperationsProgressData::CreateRealTP, 0.98},
                               {krTpOperationsProgressData::Write, 0.99},
                               {krTpOperationsProgressData::PostWrite, 1}});
}

void TPCreatorMultiblade::CreateToolPath() {
  if (research::kSpiral.Get(params_)) MakeSpiral(params_);
  StraightenOpenCuts(params_);
  TPCuts cuts;
  CreateRawCuts(cuts);
  if (AdaptsLinks(params_))
    RotConfSpace::AdaptLinkParams(params_, axis_, arguments_.geoSet.ImpellerGeos, cuts, tool_.GetDiameter());

  // The layers have tilted the tool already, within the job's limits.
  krToolAxisControlParams toolAxisControl = params_.GetToolAxisControlParams();
  toolAxisControl.SetTiltStrategy(kr5axParams::tiltStrategy::NoTilt);
  toolAxisControl.SetLimitsFlg(false);
  Tilt(toolAxisControl);
  CreateLinks(cuts);
  CheckAxisLimits(cuts);
  CollCtrl(cuts);  // with the detours and leads that cuts have by now, and with links if the job asks for it
  Write(CreateRealTP(cuts));
  PostWrite();
  SetDetailedCollisionInfo();
  AttachContactInfo();
}

void TPCreatorMultiblade::CreateRawCuts(TPCuts& cuts) {
  const auto progress = progress_.GetZeroProgressUpdateHandler(krTpOperationsProgressData::CreateCuts,
                                                               L"TPCreator::CreateRawCuts");
  RotConfSpace::krImpellerMultiLayerCreator layerCreator(
      params_, arguments_.geoSet, tool_,
      progress->CreateChild(L"RotConfSpace::krImpellerMultiLayerCreator::Create", 0, 0, 0.8),
      arguments_.onTheFlyDataHandler, arguments_.onTheFlyData,
      RotConfSpace::krTiltCache::Create(params_, tool_, arguments_.geoSet, arguments_.cachingIOData));
  const auto space = layerCreator.Create();
  axis_ = layerCreator.GetCylCoordSpace();
  geometry_ = layerCreator.GetGeo();
  if (!space) return;
  contactFinder_ = space->GetContactAndNormalFinder();
  for (const auto& layer : space->GetRcs()) {
    if (firstLayer_ || !layer || !layer->contour) continue;
    firstLayer_ = layer->contour->GetContour();
    layerHeight_ = layer->layerHeight;
    if (layer->tilter) shortWay_ = layer->tilter->GetShortWay();
    beginsOnStock_ = HasNonEmptyGeometry(arguments_.geoSet.StockDefinition) && !AreBladesAboveFirstLayer();
  }

  RotConfSpace::krRawCutCreator cutCreator(params_, *space->GetVariableOffsetter(), contacts_,
                                           tool_.GetDiameter() / 2);
  cutCreator.AddSwarfPaths(space->GetSwarfPaths(), cuts);
  cutCreator.AddLayers(
      space->GetRcs(),
      *progress->CreateChild(L"TPCreatorImpeller::CreateRawCuts::krImpellerLayer::iterator", 0, 0.8, 1),
      cuts);
  doubtfulStock_ = cutCreator.GetDoubtfulStock();
  MergeShortMovesOfCuts(params_, tool_, cuts);
  const double minLeadAngle =
      krImpellerParamsHelper::GetImpellerParams(params_).GetTiltParams().GetMinLeadAngle();
  RotConfSpace::MarkSteepContours(cuts, minLeadAngle * mathdef::kDegToRad);
  progress->SetFraction(1);
}

// What the job begins on: its stock, or else all that the blades sweep when they turn, with the hub.
krTurnedBlank TPCreatorMultiblade::FindBlank() const {
  const kr5axImpellerGeos& geometry = arguments_.geoSet.ImpellerGeos;
  meshtools::krMeshes meshes;
  const auto add = [&](const kr5axMeshes& surfaces) {
    if (surfaces) meshes.insert(meshes.end(), surfaces->begin(), surfaces->end());
  };
  add(arguments_.geoSet.StockDefinition);
  if (meshes.empty()) {
    for (const kr5axMeshes& surfaces :
         {geometry.HubSurfaces, geometry.BladeSurfaces, geometry.FilletSurfaces, geometry.ShroudSurfaces})
      add(surfaces);
  }
  const double tolerance = 0.01 * tool_.GetDiameter();
  krTurnedBlank blank{*axis_, RotConfSpace::ComputeMeridianSilhouette(
                                  axis_->GetOrigin(), axis_->GetRotationAxis(), meshes, tolerance)};
  cadcam::kr2dPolyLineCleaner::Clean(blank.outline, tolerance);
  return blank;
}

void TPCreatorMultiblade::CreateLinks(TPCuts& cuts) {
  const auto progress =
      progress_.GetZeroProgressUpdateHandler(kCreateLinks, L"TPCreatorMultiblade::CreateLinks");
  const kr5axImpellerGeos& surfaces = arguments_.geoSet.ImpellerGeos;
  const krImpellerParams& impeller = krImpellerParamsHelper::GetImpellerParams(params_);
  const krImpellerOffsetAndClearanceParams& offsets = impeller.GetOffsetAndClearanceParams();
  krLinkCollisionUtils collisions(arguments_.tool, 0.25 * params_.GetCutTolerance());
  RotConfSpace::krBallOnContourCollisionChecker ball(axis_, tool_.GetDiameter() / 2);
  // Cuts come as near. The shroud only says how high the blades are: tools reach through it.
  using Geo = RotConfSpace::krRotaryConfigurationSpaceGeo;
  for (const auto& [kind, mesh, points, distance] : geometry_->GetSurfaces(
           {Geo::Blades, Geo::Fillets, Geo::Hub, Geo::CheckSurfaces, Geo::Check2Surfaces}, offsets)) {
    const bool isOfHub = kind == Geo::Fillets && geometry_->hasOwnFillets;
    const double least =
        (isOfHub ? std::min(distance, offsets.GetHubOffset()) : distance) - params_.GetCutTolerance();
    collisions.AddMesh(mesh, least);
    ball.AddMesh(mesh, least);
  }
  const bool isRoughing =
      impeller.GetPatternParams().GetPattern() == krImpellerPatternParams::Pattern::IpRoughing;
  std::vector<krClearanceBody::Mesh> meshes = RotConfSpace::GetImpellerMeshes(surfaces, params_);
  if (const kr5axMeshes& stock = arguments_.geoSet.StockDefinition; isRoughing && stock)
    meshes.insert(meshes.end(), stock->begin(), stock->end());
  const krClearanceBody clearance(params_.GetLinkParams(), meshes, tool_.GetDiameter() / 2);
  // The layer above was machined before.
  const double materialHeight = impeller.GetMachLayerDefParams().GetDistBetwLayers();
  krCartesianLinker linker(params_, tool_.GetDiameter(), collisions, clearance, materialHeight);
  // Finishing begins on a wheel that was roughed.
  std::optional<krBodyInStock> bodyInStock;
  std::optional<krPlannedStock> planned;
  auto ways = krBodyInStock::Ways::All;
  bool keepsOutOfStock = false;
  if (axis_ && isRoughing) {
    if (shortWay_ > 0) linker.SetSharpTurn(RotConfSpace::kTurnOnTheSpot, shortWay_);
    const krTurnedBlank blank = FindBlank();
    const std::optional<krTurnedBlank> solid = FindSolidBlank(blank);
    linker.SetBlank(blank, krToolOutline(tool_), [this, solid](const CIntersectionPoint::Point& p) {
      return solid && solid->IsInside(p) && !WasCutBefore(p);
    });
    if (solid) {
      bodyInStock = MakeBodyInStock(*solid);
      planned.emplace(*solid, krToolOutline(tool_), cuts, [this](const auto& p) { return WasCutBefore(p); });
    }
    if (bodyInStock) {
      ways = bodyInStock->CutWayForShank(cuts, collisions, *progress);
      keepsOutOfStock = ClearsAllChannels(params_);
      // Others take what their cuts have left on purpose, mostly with the tool's side.
      if (keepsOutOfStock)
        CutInSteps(bodyInStock->GetBlank(), krToolOutline(tool_), GetStepOptions(), cuts, collisions,
                   *progress);
    }
  }
  if (keepsOutOfStock) linker.KeepOutOfStock(*bodyInStock);
  const bool hasEnclosedCuts = linker.LinkReachableCuts(cuts, *progress);
  if (hasEnclosedCuts) ways = krBodyInStock::Ways::All;  // more stays standing
  // Others may have cut what is missing.
  if ((hasEnclosedCuts || linker.HasShortenedCuts()) && (!planned || planned->IsLeftBy(cuts, *progress))) {
    if (hasEnclosedCuts) WarnOfEnclosedCuts();
    if (linker.HasShortenedCuts()) WarnOfShortenedCuts();
  } else if (planned && !doubtfulStock_.empty()) {
    // As large as the tool is wide.
    const double lump = std::pow(tool_.GetDiameter(), 3);
    const auto hasRoom = [&](const CIntersectionPoint::Point& center) { return !ball.Check(center); };
    if (planned->MeasureLeft(doubtfulStock_, cuts, hasRoom, *progress) > lump)
      RotConfSpace::WarnOfUncutChannels();
  }
  if (keepsOutOfStock) ways = krBodyInStock::Ways::Links;
  if (bodyInStock && bodyInStock->Occurs(cuts, *progress, ways)) WarnOfBodyInStock();
}

// Links also beware of the room between hub and shroud in front of the blades, which was turned out before.
std::optional<krTurnedBlank> TPCreatorMultiblade::FindSolidBlank(krTurnedBlank blank) const {
  if (!firstLayer_) return {};
  if (HasNonEmptyGeometry(arguments_.geoSet.StockDefinition)) return blank;
  blank.outline = geometry_->bladeSilhouette;
  if (blank.outline.GetPoints().empty()) return {};
  blank.outline.AddPoint(geometry_->bladeSilhouette.GetPoints().front());
  cadcam::kr2dPolyLineCleaner::Clean(blank.outline, 0.005 * tool_.GetDiameter());
  return blank;
}

// Farther than what this layer is to take.
bool TPCreatorMultiblade::AreBladesAboveFirstLayer() const {
  constexpr double kSlack = 1.5;  // the next layer would leave twice its height
  return std::ranges::any_of(geometry_->bladeSilhouette.GetPoints(), [&](const auto& place) {
    return firstLayer_->GetSignedDistance(*axis_, axis_->ToCartesian({place.x, place.y, 0})) >
           kSlack * layerHeight_;
  });
}

// Jobs that begin lower down follow others. They are handed the first blank, too. Those that begin at the
// blades' tips find all that a bar or a casting has above these.
bool TPCreatorMultiblade::WasCutBefore(const CIntersectionPoint::Point& p) const {
  return !beginsOnStock_ && firstLayer_->GetSignedDistance(*axis_, p) > layerHeight_;
}

// Tools are tilted as if the layers above were cleared. These leave something where the tool had no room, and
// between cuts that lie far apart; and short flutes may not reach up to them.
std::optional<krBodyInStock> TPCreatorMultiblade::MakeBodyInStock(const krTurnedBlank& blank) const {
  const krToolOutline tool(tool_);
  // Of layers that are too deep for the flutes the host has been told.
  if (layerHeight_ > tool.GetFluteLength() + params_.GetCutTolerance()) return {};
  krBodyInStock::Options options;
  if (!krImpellerParamsHelper::GetImpellerParams(params_).GetTiltParams().GetCheckArborAndHolderFlg())
    options.length = tool_.GetTool()->GetShoulderLength();
  if (shortWay_ > 0) options.fastestTurn = RotConfSpace::kSharpTurn / shortWay_;
  options.wasCutBefore = [this](const CIntersectionPoint::Point& p) { return WasCutBefore(p); };
  return krBodyInStock(blank, tool, options);
}

krStepOptions TPCreatorMultiblade::GetStepOptions() const {
  const double highest = 1.5 * layerHeight_;  // layers may lie unevenly
  krStepOptions options{.depth = std::max(highest, tool_.GetDiameter()), .layerHeight = highest};
  if (shortWay_ > 0) options.fastestTurn = RotConfSpace::kSharpTurn / shortWay_;
  options.wasCutBefore = [this](const CIntersectionPoint::Point& p) { return WasCutBefore(p); };
  return options;
}

// Cuts with the tool's side follow the blades, whatever the limits say.
void TPCreatorMultiblade::CheckAxisLimits(const TPCuts& cuts) const {
  constexpr double kSlack = 0.1;  // degrees
  const krToolAxisControlParams& control = params_.GetToolAxisControlParams();
  if (!control.GetWOrtAngleLimitFlg() || !axis_) return;
  double beyond = 0;
  ForEachContour(cuts, [&](const CContour& contour) {
    for (const CIntersectionPoint& point : contour.points) {
      const double angle =
          mathdef::GetAngle3d(CIntersectionPoint::Point(point.toolAxis), axis_->GetRotationAxis()) *
          mathdef::kRadToDeg;
      beyond = std::max(
          {beyond, angle - control.GetWOrtAngleLimitEnd(), control.GetWOrtAngleLimitStart() - angle});
    }
  });
  if (beyond > kSlack) WarnOfAxisLimits(beyond);
}

void TPCreatorMultiblade::AttachContactInfo() {
  const int wanted = GetContactInfo(params_);
  if (wanted >= 2)
    contacts_.AttachContacts(*arguments_.toolPath);
  else if (wanted == 1 && contactFinder_)
    contactFinder_->AttachContactPointsAndNormals(*arguments_.toolPath);
}

bool TPCreatorFactoryMultiblade::IsApplicable(const kr5axParams& params) const {
  constexpr int kImpellerProject = 6;
  if (params.GetResearchProjectFlg() && params.GetResearchProjectID() != 0)
    return params.GetResearchProjectID() == kImpellerProject;
  return kr5axParamsHelper::IsImpellerBased(params);
}

std::unique_ptr<TPCreatorBase> TPCreatorFactoryMultiblade::Create(
    const krTPCreatorArguments& arguments) const {
  return std::make_unique<TPCreatorMultiblade>(arguments);
}

void TPCreatorFactoryMultiblade::RequireGeometry(const kr5axParams& params,
                                                 const kr5axGeoSet& geometry) const {
  RotConfSpace::krImpellerMultiLayerCreator::RequireSurfaces(geometry.ImpellerGeos);
  if (AdaptsLinks(params)) RotConfSpace::CheckClearanceType(params);
}

misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryMultiblade() {
  return misc::MakeAutoPointer<TPCreatorFactoryMultiblade>();
}
