// What the layers of an impeller job work on, made once before them.
#include <cmath>
#include <tuple>

#include "cadcam/mesh/mergemeshpoints.h"
#include "meshtools/orientmesh.h"
#include "meshtools/revolved/krvirtualcontour.h"
#include "misc/krexception.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/researchswitches.h"
#include "toolpathstrategies/multiblade/blend/krnewblendfinishcreator.h"
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/wheel/countsectors.h"
#include "toolpathstrategies/multiblade/wheel/krimpelleranalysis.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;
using Meshes = krRotaryConfigurationSpaceGeo::Meshes;

// Missing lists are empty.
Meshes GetMeshes(const kr5axMeshes& meshes) {
  return HasNonEmptyGeometry(meshes) ? *meshes : Meshes();
}

// Surfaces fall apart into single triangles where neighbours share no points or face opposite sides. Some
// come with both sides: one is enough.
Meshes OrientMeshes(Meshes meshes) {
  misc::krParallelForEach({.chunkSize = 1}, meshes, [&](auto& mesh) {
    cadcam::krTMesh<double> joined = *mesh;
    if (cadcam::JoinLooseTriangles(joined))
      mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(std::move(joined));
    if (meshtools::IsOriented(*mesh)) return;
    const meshtools::krOrientedMesh oriented =
        meshtools::OrientMesh(*mesh, {.byArea = true, .uniqueTriangles = true, .dropSlivers = true});
    if (oriented.isChanged || oriented.mesh.GetNumberOfTriangles() < mesh->GetNumberOfTriangles())
      mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(oriented.mesh);
  });
  return meshes;
}

double CountTriangles(const Meshes& meshes) {
  size_t count = 0;
  for (const auto& mesh : meshes) count += mesh->GetNumberOfTriangles();
  return static_cast<double>(count);
}

std::vector<const cadcam::krTriangleTree*> GetBladeTrees(const krRotaryConfigurationSpaceGeo& geo) {
  std::vector<const cadcam::krTriangleTree*> trees;
  for (const auto& mesh :
       {geo.GetBladeSurfacesCollOpt(), geo.GetBladeExtensionSurfacesCollOpt(), geo.filletMesh}) {
    if (mesh) trees.push_back(&mesh->GetTree());
  }
  return trees;
}

void RequirePositive(double value, const wchar_t* what) {
  if (!(value > 0 && std::isfinite(value)))
    throw misc::krException(0, misc::krstring(what) + L" of an impeller job must be above 0");
}

}  // namespace

void krImpellerMultiLayerCreator::RequireSurfaces(const kr5axImpellerGeos& surfaces) {
  if (!HasNonEmptyGeometry(surfaces.BladeSurfaces))
    throw misc::krException(0, L"An impeller job needs blade surfaces");
  if (!HasNonEmptyGeometry(surfaces.HubSurfaces))
    throw misc::krException(0, L"An impeller job needs hub surfaces");
}

void krImpellerMultiLayerCreator::Setup() {
  CheckParams();
  const kr5axImpellerGeos& surfaces = geoSet_.ImpellerGeos;
  RequireSurfaces(surfaces);
  // Shares of the time that large wheels take.
  const Executant progress = progress_.GetSetupProgress();
  geo_->SetBladeSurfaces(OrientMeshes(GetMeshes(surfaces.BladeSurfaces)));
  geo_->fillets = OrientMeshes(GetMeshes(surfaces.FilletSurfaces));
  geo_->SetFloorSurface(OrientMeshes(GetMeshes(surfaces.HubSurfaces)));
  geo_->SetShroudSurface(OrientMeshes(GetMeshes(surfaces.ShroudSurfaces)));
  progress->SetFraction(0.05);
  const krImpellerAnalysis analysis = Analyse(progress->CreateChild(L"krImpellerAnalysis", 0, 0.05, 0.45));
  SetAnalysis(analysis);
  PrepareSurfaces(analysis.HasJoinedFillets(), analysis.GetCollars(),
                  progress->CreateChild(L"krImpellerMultiLayerCreator::PrepareSurfaces", 0, 0.45, 0.95));
  SetSectorCount();
  progress->SetFraction(1);

  // A first layer tells how far the blades reach.
  krImpellerLayerInfo info;
  info.SetFindRayExtremaOnly(true);
  const Layer layer = CreateLayer(info, true);
  geo_->SetImpellerSize(layer->GetImpellerSize());
  SetLikeSectorCount();
  contactAndNormalFinder_ = layer->contactAndNormalFinder;
  if (Helper::IsOutputSwarfPass(params_)) {
    SetSwarfPaths();
  } else if (Helper::IsSwarfTilt(params_)) {
    SetRulings();
  }
}

// Checks only what the job's pattern uses.
void krImpellerMultiLayerCreator::CheckParams() const {
  using Cuts = krImpellerCutParams;
  const Cuts& cuts = impellerParams_.GetCutParams();
  const krImpellerMachLayerDefParams& layers = impellerParams_.GetMachLayerDefParams();
  const bool isNumberOfLayersGiven =
      Helper::IsBlendBetweenHubAndShroud(params_) && layers.GetLimitNumberOfLayersFlg();
  RequirePositive(params_.GetCutTolerance(), L"The cut tolerance");
  if (!(impellerParams_.GetOffsetAndClearanceParams().GetBladeOffset() > -ball_.GetRadius()))
    throw misc::krException(
        0, L"The stock to leave on the blades of an impeller job must be above minus the tool's radius");
  if (Helper::IsHubFinish(params_)) {
    if (cuts.GetNumberOfIntermediateSlices() > 0)
      RequirePositive(cuts.GetIntermediateSlicesDepthStep(), L"The depth of intermediate slices");
  } else if (!Helper::IsBlendFinish(params_) && !Helper::IsOutputSwarfPass(params_) &&
             !isNumberOfLayersGiven) {
    RequirePositive(layers.GetDistBetwLayers(), L"The layer distance");
  }
  if (Helper::NeedRoughAreas(params_)) {
    const bool isAdaptive = Helper::IsAdaptive(params_);
    if (isAdaptive || cuts.GetCutsPerSectionMode() == Cuts::CutsPerSectionMode::CpsMaximalStepover)
      RequirePositive(cuts.GetStepover(), L"The stepover");
    else
      RequirePositive(cuts.GetNoCutsPerSection(), L"The number of cuts in a channel");
    if (!isAdaptive && cuts.GetNumberOfFinalCuts() > 0)
      RequirePositive(cuts.GetFinalCutStepover(), L"The stepover of final cuts");
  }
  if (Helper::IsNewBlendFinish(params_)) krNewBlendFinishCreator::CheckParams(params_);
  if (params_.GetDistanceFlag() && !Helper::IsOutputSwarfPass(params_))
    RequirePositive(params_.GetDistance(), L"The distance of points");
}

krImpellerAnalysis krImpellerMultiLayerCreator::Analyse(const Executant& progress) const {
  const bool hasFlatTip = ball_.cornerOffset > 0, hasFillets = !geo_->fillets.empty();
  krImpellerAnalysisOptions options;
  options.splitBlades =
      Helper::IsSwarfTilt(params_) || Helper::IsHelical(params_) || Helper::IsBlendFinish(params_);
  options.findEdges = Helper::IsAdaptive(params_);
  options.findEdgeCurves = Helper::IsTrimmedAtEdges(params_) ||
                           visualizer_->IsShown(krMultibladeDebugVisualizer::ProcessedGeometry);
  // Along blades, the ball that stands for a flat tip goes through their fillets, too. At the foot of a bare
  // blade it would stand in a fillet that is wider, and the tool would be lifted out far up the blade.
  const bool goesAlongBlades = !Helper::NeedRoughAreas(params_) && !Helper::IsOutputSwarfPass(params_);
  using Fillets = krImpellerAnalysisOptions::Fillets;
  if (hasFlatTip) options.filletsOfHub = goesAlongBlades ? Fillets::Joined : Fillets::Given;
  if (hasFillets) options.fillets = options.filletsOfHub;
  // Fillets that the host doesn't name stay with the blades: found ones have ragged borders, and blades that
  // are led on from there to the hub can close a channel.
  options.nonRotary = research::kNonRotary.Get(params_);

  krImpellerAnalysisInput input;
  input.blades = geo_->GetBladeSurfaces();
  input.fillets = geo_->fillets;
  input.hub = geo_->GetFloorSurface();
  input.shroud = geo_->GetShroudSurface();
  input.stock = GetMeshes(geoSet_.StockDefinition);
  input.contactBasedSlicing = Helper::IsContactBasedSlicing(params_);
  input.toolRadius = tool_.GetDiameter() / 2;
  input.tolerance = params_.GetCutTolerance();
  input.autoReverse =
      research::kReverseImpellerMode.Get(params_) == research::kReverseImpellerMode.defaultValue;
  input.reversed = research::kReverseImpeller.Get(params_);
  input.stockMeshTolerance = research::kStockOutputMeshTolerance.Get(params_);
  input.stockFileName = research::kStockOutputFileName.Get(params_);
  input.progress = progress;
  return krImpellerAnalysis(impellerParams_, input, options, *visualizer_);
}

void krImpellerMultiLayerCreator::SetAnalysis(const krImpellerAnalysis& analysis) {
  if (Helper::IsHelical(params_) && analysis.GetSeparatedBlades().size() > 1)
    throw misc::krException(30801, L"Only single blades supported for helical milling.");
  cylCoordSpace_ = analysis.GetCylCoordSpace();
  rotator_ = analysis.GetRotator();
  geo_->SetFloorSurface(analysis.GetHub());
  geo_->SetBladeSurfaces(analysis.GetBlades());
  geo_->fillets = analysis.GetGivenFillets();
  geo_->hasOwnFillets = !geo_->fillets.empty();
  if (!geo_->hasOwnFillets && !analysis.GetFillets().empty()) {
    geo_->SetBladeSurfaces(analysis.GetBladesWithoutFillets());
    geo_->fillets = analysis.GetFillets();
  }
  geo_->bladeLids = analysis.GetLids();
  geo_->SetBladeExtensionSurfaces(analysis.GetBladeExtensionsToHub());
  geo_->separateBlades = analysis.GetSeparatedBlades();
  geo_->bladesWithFillets = analysis.GetBladesWithFillets();
  geo_->SetFloorContour(analysis.GetHubContour());
  geo_->SetShroudContour(analysis.GetShroudContour());
  geo_->topContour = analysis.GetTopContour();
  geo_->trailContour = analysis.GetTrailContour();
  geo_->bladeSilhouette = analysis.GetBladeSilhouette().outline;
  geo_->SetSmartTrimCurves(analysis.GetBladeEdgesDist());
  geo_->checksFullToolAgainstHub = analysis.IsHubFromSecondAttempt();
  hubSideHeight_ = analysis.GetHubDistance().max;
  double lowest = analysis.GetShroudDistance().min;
  if (Helper::IsOffsetFromShroud(params_)) lowest += MeasureDepthBelow(lowest);
  progression_.Init(impellerParams_, hubSideHeight_, lowest, ball_.GetExtraShroudOffset());
}

// Tips may turn aside at their ends. Layers far below run on straight there, and higher than the blades'
// feet.
double krImpellerMultiLayerCreator::MeasureDepthBelow(double shroudOffset) const {
  const auto& tips = geo_->GetShroudContour() ? geo_->GetShroudContour() : geo_->topContour;
  const auto layer = krVirtualContour::CreateOffset(krVirtualContour::CreateReal(tips), shroudOffset)
                         ->GetContour(params_.GetCutTolerance());
  double lowest = 0;
  if (!layer) return lowest;
  const krContour& hub = *geo_->GetFloorContour();
  for (auto point : geo_->bladeSilhouette.GetPoints()) {
    // What lies in the hub isn't cut.
    const krContourElement floor = hub.FindT(hub.GetTAtPoint(point.x, point.y));
    if (floor.GetUnitNormal().Dot(point - floor.GetPoint()) < 0) point = floor.GetPoint();
    const krContourElement above = layer->FindT(layer->GetTAtPoint(point.x, point.y));
    lowest = std::min(lowest, above.GetUnitNormal().Dot(point - above.GetPoint()));
  }
  return lowest;
}

// For exact checks, and as points, by which it's found where a tilted tool collides.
void krImpellerMultiLayerCreator::PrepareSurfaces(bool joinsFillets, const Meshes& collars,
                                                  const Executant& progress) {
  const auto& offsets = impellerParams_.GetOffsetAndClearanceParams();
  const kr5axImpellerGeos& surfaces = geoSet_.ImpellerGeos;
  // Clamps have large triangles. Between points as sparse as those of wheels the tool would seem to have
  // room, and cuts beside clamps would be tilted again and again.
  constexpr double kDetailOfClamps = 0.5;
  struct Surface {
    Meshes meshes;
    double detail = 1;  // against the tool's diameter
    krRotaryConfigurationSpaceGeo::CollMesh mesh{};
    collMap::krObstacles points{};
    Executant progress{};
  };
  Meshes closedBlades = geo_->GetBladeSurfaces();
  closedBlades.insert(closedBlades.end(), geo_->bladeLids.begin(), geo_->bladeLids.end());
  Meshes fillets = geo_->fillets;
  if (joinsFillets) std::ranges::move(std::exchange(fillets, {}), std::back_inserter(closedBlades));
  std::vector<Surface> all{
      {closedBlades},
      {geo_->GetFloorSurface()},
      {fillets},
      {geo_->GetBladeExtensionSurfaces()},
      {offsets.GetGougeCheckFlg() ? GetMeshes(surfaces.CheckSurfaces) : Meshes(), kDetailOfClamps},
      {offsets.GetGougeCheck2Flg() ? GetMeshes(surfaces.Check2Surfaces) : Meshes(), kDetailOfClamps},
      {collars}};
  double total = 1, done = 0;  // never divided by 0
  for (const Surface& surface : all) total += CountTriangles(surface.meshes);
  for (Surface& surface : all) {
    const double start = done / total;
    done += CountTriangles(surface.meshes);
    surface.progress = progress->CreateChild(L"Surface", 0, start, done / total);
  }
  misc::krParallelFor(
      {.chunkSize = 1, .sharesInnerLoops = true}, 0, 2 * static_cast<int32_t>(all.size()), [&](int32_t i) {
        Surface& surface = all[static_cast<size_t>(i / 2)];
        if (surface.meshes.empty()) return;
        if (i % 2 == 0) {
          const Executant half = surface.progress->CreateChild(L"CollOptMesh", 0, 0, 0.5);
          surface.mesh = misc::MakeAutoPointer<cc::CollOptMesh>(half.Get(), surface.meshes);
        } else {
          surface.progress->CheckAbort();
          surface.points = SamplePoints(surface.detail * tool_.GetDiameter(), *rotator_, surface.meshes);
          surface.progress->SetFraction(1);
        }
      });
  const auto& [blades, hub, apart, extensions, check, check2, collar] =
      std::tie(all[0], all[1], all[2], all[3], all[4], all[5], all[6]);
  geo_->SetBladeSurfacesCollOpt(blades.mesh);
  geo_->SetBladeExtensionSurfacesCollOpt(extensions.mesh);
  geo_->filletMesh = apart.mesh;
  geo_->hubMesh = hub.mesh;
  geo_->collarMesh = collar.mesh;
  geo_->SetCheckSurfacesCollOpt(check.mesh);
  geo_->SetCheck2SurfacesMesh(check2.mesh);
  geo_->bladePoints = blades.points;
  geo_->bladeExtensionPoints = extensions.points;
  geo_->filletPoints = apart.points;
  geo_->hubPoints = hub.points;
  geo_->checkPoints = check.points;
  geo_->check2Points = check2.points;
  geo_->collarPoints = collar.points;
}

// Sectors that differ by less than the slicer can tell are equal. Others that are meshed a little differently
// tell it where to look: what only one of them has may be overlooked, so that they must not differ by more.
void krImpellerMultiLayerCreator::SetSectorCount() {
  constexpr double kSame = 0.05, kLike = 2;
  const double tolerance = params_.GetCutTolerance();
  const std::vector<const cadcam::krTriangleTree*> blades = GetBladeTrees(*geo_);
  geo_->sectorCount = CountSectors(blades, *cylCoordSpace_, kSame * tolerance);
  geo_->likeSectorCount =
      geo_->sectorCount > 1 ? geo_->sectorCount : CountSectors(blades, *cylCoordSpace_, kLike * tolerance);
  // Round hubs are parted into triangles anyhow. Only flat tips that cut them in blends ask for this.
  constexpr double kSameHub = 0.25;
  geo_->isHubAlike =
      krImpellerParamsHelper::IsBlendFinish(params_) && geo_->hubMesh &&
      HaveSectors({&geo_->hubMesh->GetTree()}, *cylCoordSpace_, geo_->sectorCount, kSameHub * tolerance);
}

// Shrouds are round, but their triangles lie otherwise in each sector.
void krImpellerMultiLayerCreator::SetLikeSectorCount() {
  if (!geo_->GetCheckSurfacesCollOpt() && !geo_->GetCheck2SurfacesMesh() && !geo_->collarMesh) return;
  std::vector<const cadcam::krTriangleTree*> surfaces = GetBladeTrees(*geo_);
  for (const auto& mesh : {geo_->GetCheckSurfacesCollOpt(), geo_->GetCheck2SurfacesMesh(), geo_->hubMesh}) {
    if (mesh) surfaces.push_back(&mesh->GetTree());
  }
  likeSectorCount_ = CountSectors(surfaces, *cylCoordSpace_, kLikeSector * geo_->GetImpellerSize());
}

}  // namespace RotConfSpace
