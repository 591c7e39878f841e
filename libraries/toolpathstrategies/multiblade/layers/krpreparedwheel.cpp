#include "toolpathstrategies/multiblade/layers/krpreparedwheel.h"

#include <array>
#include <cmath>
#include <span>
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
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/wheel/countsectors.h"
#include "toolpathstrategies/multiblade/wheel/findrims.h"
#include "toolpathstrategies/multiblade/wheel/findwheel.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace RotConfSpace {

namespace {

using Helper = krImpellerParamsHelper;
using Meshes = krWheel::Meshes;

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

// Of those that there are.
std::vector<const cadcam::krTriangleTree*> GetTrees(const krWheel& geo,
                                                    std::span<const krWheel::SurfaceKind> kinds) {
  std::vector<const cadcam::krTriangleTree*> trees;
  for (const krWheel::SurfaceKind kind : kinds) {
    if (const auto& mesh = geo.GetMesh(kind)) trees.push_back(&mesh->GetTree());
  }
  return trees;
}

void RequirePositive(double value, const wchar_t* what) {
  if (!(value > 0 && std::isfinite(value)))
    throw misc::krException(0, misc::krstring(what) + L" of an impeller job must be above 0");
}

}  // namespace

void krPreparedWheel::RequireSurfaces(const kr5axImpellerGeos& surfaces) {
  if (!HasNonEmptyGeometry(surfaces.BladeSurfaces))
    throw misc::krException(0, L"An impeller job needs blade surfaces");
  if (!HasNonEmptyGeometry(surfaces.HubSurfaces))
    throw misc::krException(0, L"An impeller job needs hub surfaces");
}

void krPreparedWheel::Prepare(const Executant& progress) {
  CheckParams();
  RequireSurfaces(task_.surfaces.ImpellerGeos);
  // Shares of the time that large wheels take.
  geo = misc::MakeAutoPointer<krWheel>(Find(progress));
  if (Helper::IsHelical(task_.params) && geo->separateBlades.size() > 1)
    throw misc::krException(30801, L"Only single blades supported for helical milling.");
  PlaceLayers();
  PrepareSurfaces(progress->CreateChild(L"krPreparedWheel::PrepareSurfaces", 0, 0.45, 0.95));
  CountEqualSectors();
  progress->SetFraction(1);
}

// Checks only what the job's pattern uses.
void krPreparedWheel::CheckParams() const {
  using Cuts = krImpellerCutParams;
  const Cuts& cuts = task_.impellerParams.GetCutParams();
  const krImpellerMachLayerDefParams& layers = task_.impellerParams.GetMachLayerDefParams();
  const bool isNumberOfLayersGiven =
      Helper::IsBlendBetweenHubAndShroud(task_.params) && layers.GetLimitNumberOfLayersFlg();
  RequirePositive(task_.params.GetCutTolerance(), L"The cut tolerance");
  if (!(task_.impellerParams.GetOffsetAndClearanceParams().GetBladeOffset() > -task_.ball.GetRadius()))
    throw misc::krException(
        0, L"The stock to leave on the blades of an impeller job must be above minus the tool's radius");
  if (Helper::IsHubFinish(task_.params)) {
    if (cuts.GetNumberOfIntermediateSlices() > 0)
      RequirePositive(cuts.GetIntermediateSlicesDepthStep(), L"The depth of intermediate slices");
  } else if (!Helper::IsBlendFinish(task_.params) && !Helper::IsOutputSwarfPass(task_.params) &&
             !isNumberOfLayersGiven) {
    RequirePositive(layers.GetDistBetwLayers(), L"The layer distance");
  }
  if (Helper::NeedRoughAreas(task_.params)) {
    const bool isAdaptive = Helper::IsAdaptive(task_.params);
    if (isAdaptive || cuts.GetCutsPerSectionMode() == Cuts::CutsPerSectionMode::CpsMaximalStepover)
      RequirePositive(cuts.GetStepover(), L"The stepover");
    else
      RequirePositive(cuts.GetNoCutsPerSection(), L"The number of cuts in a channel");
    if (!isAdaptive && cuts.GetNumberOfFinalCuts() > 0)
      RequirePositive(cuts.GetFinalCutStepover(), L"The stepover of final cuts");
  }
  if (Helper::IsNewBlendFinish(task_.params)) krNewBlendFinishCreator::CheckParams(task_.params);
  if (task_.params.GetDistanceFlag() && !Helper::IsOutputSwarfPass(task_.params))
    RequirePositive(task_.params.GetDistance(), L"The distance of points");
}

krWheel krPreparedWheel::Find(const Executant& progress) const {
  const kr5axImpellerGeos& surfaces = task_.surfaces.ImpellerGeos;
  krFindWheelInput input;
  input.blades = OrientMeshes(GetMeshes(surfaces.BladeSurfaces));
  input.fillets = OrientMeshes(GetMeshes(surfaces.FilletSurfaces));
  input.hub = OrientMeshes(GetMeshes(surfaces.HubSurfaces));
  input.shroud = OrientMeshes(GetMeshes(surfaces.ShroudSurfaces));
  progress->SetFraction(0.05);
  const bool hasFlatTip = task_.ball.cornerOffset > 0, hasFillets = !input.fillets.empty();
  krFindWheelOptions options;
  options.splitBlades = Helper::IsSwarfTilt(task_.params) || Helper::IsHelical(task_.params) ||
                        Helper::IsBlendFinish(task_.params) || Helper::IsAdaptive(task_.params);
  options.findEdgeCurves = Helper::IsTrimmedAtEdges(task_.params) ||
                           task_.visualizer->IsShown(krMultibladeDebugVisualizer::ProcessedGeometry);
  // Along blades, the ball that stands for a flat tip goes through their fillets, too. At the foot of a bare
  // blade it would stand in a fillet that is wider, and the tool would be lifted out far up the blade.
  const bool goesAlongBlades =
      !Helper::NeedRoughAreas(task_.params) && !Helper::IsOutputSwarfPass(task_.params);
  using Fillets = krFindWheelOptions::Fillets;
  if (hasFlatTip) options.filletsOfHub = goesAlongBlades ? Fillets::Joined : Fillets::Given;
  if (hasFillets) options.fillets = options.filletsOfHub;
  // Fillets that the host doesn't name stay with the blades: found ones have ragged borders, and blades that
  // are led on from there to the hub can close a channel.
  options.nonRotary = research::kNonRotary.Get(task_.params);

  input.stock = GetMeshes(task_.surfaces.StockDefinition);
  input.contactBasedSlicing = Helper::IsContactBasedSlicing(task_.params);
  input.toolRadius = task_.tool.GetDiameter() / 2;
  input.cornerRadius = task_.ball.cornerRadius;
  input.tolerance = task_.params.GetCutTolerance();
  input.autoReverse =
      research::kReverseImpellerMode.Get(task_.params) == research::kReverseImpellerMode.defaultValue;
  input.reversed = research::kReverseImpeller.Get(task_.params);
  input.stockMeshTolerance = research::kStockOutputMeshTolerance.Get(task_.params);
  input.stockFileName = research::kStockOutputFileName.Get(task_.params);
  input.progress = progress->CreateChild(L"FindWheel", 0, 0.05, 0.45);
  return FindWheel(task_.impellerParams, input, options, *task_.visualizer);
}

void krPreparedWheel::PlaceLayers() {
  double lowest = geo->shroudDistance.min;
  if (Helper::IsOffsetFromShroud(task_.params)) lowest += MeasureDepthBelow(lowest);
  progression.Init(task_.impellerParams, geo->hubDistance.max, lowest);
}

// Tips may turn aside at their ends. Layers far below run on straight there, and higher than the blades'
// feet.
double krPreparedWheel::MeasureDepthBelow(double shroudOffset) const {
  const auto& tips = geo->shroudContour ? geo->shroudContour : geo->topContour;
  const auto layer = krVirtualContour::CreateOffset(krVirtualContour::CreateReal(tips), shroudOffset)
                         ->GetContour(task_.params.GetCutTolerance());
  double lowest = 0;
  if (!layer) return lowest;
  const krContour& hub = *geo->hubContour;
  for (auto point : geo->bladeSilhouette.GetPoints()) {
    // What lies in the hub isn't cut.
    const krContourElement floor = hub.FindT(hub.GetTAtPoint(point.x, point.y));
    if (floor.GetUnitNormal().Dot(point - floor.GetPoint()) < 0) point = floor.GetPoint();
    const krContourElement above = layer->FindT(layer->GetTAtPoint(point.x, point.y));
    lowest = std::min(lowest, above.GetUnitNormal().Dot(point - above.GetPoint()));
  }
  return lowest;
}

// For exact checks, and as points, by which it's found where a tilted tool collides.
void krPreparedWheel::PrepareSurfaces(const Executant& progress) {
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  // Clamps have large triangles. Between points as sparse as those of wheels the tool would seem to have
  // room, and cuts beside clamps would be tilted again and again.
  constexpr double kDetailOfClamps = 0.5;
  // A host may hand over all of its machine's table. The ball stays beside the blades, at any turn.
  cadcam::kr3dBoundingBox<double> profile;
  for (const auto& point : geo->bladeSilhouette.GetPoints()) profile.Extend({point.x, point.y, 0});
  const auto getDistance = [&](const cadcam::krTPoint3d<double>& point) {
    const cadcam::krTPoint2d<double> place = geo->space->ToProfile(point);
    return std::sqrt(profile.GetSquaredDistance({place.x, place.y, 0}));
  };
  struct Surface {
    krWheel::SurfaceKind kind;
    Meshes meshes;
    double detail = 1;  // against the tool's diameter
    Executant progress{};
  };
  Meshes closedBlades = geo->blades;
  closedBlades.insert(closedBlades.end(), geo->bladeLids.begin(), geo->bladeLids.end());
  Meshes fillets = geo->fillets;
  if (geo->hasJoinedFillets) std::ranges::move(std::exchange(fillets, {}), std::back_inserter(closedBlades));
  std::vector<Surface> all{{krWheel::Blades, closedBlades},
                           {krWheel::BladeExtensions, geo->bladeExtensions},
                           {krWheel::Fillets, fillets},
                           {krWheel::Collars, geo->collars},
                           {krWheel::Hub, geo->hub},
                           {krWheel::Rims, FindRims(geo->hub, *geo->space, *geo->hubContour,
                                                    task_.params.GetCutTolerance(), geo->highestRim)}};
  for (const auto& [kind, meshes] : krWheel::GetGivenClamps(task_.surfaces.ImpellerGeos, offsets))
    all.push_back({kind, GetMeshes(meshes), kDetailOfClamps});
  double total = 1, done = 0;  // never divided by 0
  for (const Surface& surface : all) total += CountTriangles(surface.meshes);
  for (Surface& surface : all) {
    const double start = done / total;
    done += CountTriangles(surface.meshes);
    surface.progress = progress->CreateChild(L"Surface", 0, start, done / total);
  }
  misc::krParallelFor(
      {.chunkSize = 1, .sharesInnerLoops = true}, 0, 2 * static_cast<int32_t>(all.size()), [&](int32_t i) {
        const Surface& surface = all[static_cast<size_t>(i / 2)];
        auto& [mesh, points] = geo->checkedSurfaces[surface.kind];
        if (surface.meshes.empty()) return;
        if (i % 2 == 0) {
          const Executant half = surface.progress->CreateChild(L"CollOptMesh", 0, 0, 0.5);
          mesh = misc::MakeAutoPointer<cc::CollOptMesh>(half.Get(), surface.meshes);
        } else {
          surface.progress->CheckAbort();
          const double detail = surface.detail * task_.tool.GetDiameter();
          points = SamplePoints(detail, *geo->rotator, surface.meshes, surface.progress.Get(), getDistance);
          surface.progress->SetFraction(1);
        }
      });
}

// Sectors that differ by less than the slicer can tell are equal. Others that are meshed a little differently
// tell it where to look: what only one of them has may be overlooked, so that they must not differ by more.
void krPreparedWheel::CountEqualSectors() {
  constexpr double kSame = 0.05, kLike = 2;
  const double tolerance = task_.params.GetCutTolerance();
  const std::vector<const cadcam::krTriangleTree*> blades =
      GetTrees(*geo, std::array{krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets});
  krSectors& sectors = geo->sectors;
  sectors.equal = CountSectors(blades, *geo->space, kSame * tolerance);
  sectors.like = sectors.equal > 1 ? sectors.equal : CountSectors(blades, *geo->space, kLike * tolerance);
  // Round hubs are parted into triangles anyhow. Only flat tips that cut them in blends ask for this.
  constexpr double kSameHub = 0.25;
  sectors.areHubsEqual =
      krImpellerParamsHelper::IsBlendFinish(task_.params) && geo->GetMesh(krWheel::Hub) &&
      HaveSectors({&geo->GetMesh(krWheel::Hub)->GetTree()}, *geo->space, sectors.equal, kSameHub * tolerance);
}

void krPreparedWheel::SetSize(double size) {
  geo->size = size;
  const auto clamps = GetTrees(*geo, krWheel::kClamps);
  if (clamps.empty()) return;
  auto surfaces =
      GetTrees(*geo, std::array{krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets, krWheel::Hub});
  surfaces.insert(surfaces.end(), clamps.begin(), clamps.end());
  // Shrouds are round, but their triangles lie otherwise in each sector.
  geo->sectors.whole = CountSectors(surfaces, *geo->space, kLikeSector * size);
}

}  // namespace RotConfSpace
