#include "toolpathstrategies/multiblade/layers/preparewheel.h"

#include <array>
#include <cmath>
#include <span>

#include "cadcam/mesh/mergemeshpoints.h"
#include "meshtools/orientmesh.h"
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
using Executant = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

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
std::vector<const cadcam::krTriangleTree*> GetTrees(const krWheel& wheel,
                                                    std::span<const krWheel::SurfaceKind> kinds) {
  std::vector<const cadcam::krTriangleTree*> trees;
  for (const krWheel::SurfaceKind kind : kinds) {
    if (const auto& mesh = wheel.GetMesh(kind)) trees.push_back(&mesh->GetTree());
  }
  return trees;
}

double GetClearance(krWheel::SurfaceKind kind, const krImpellerOffsetAndClearanceParams& offsets) {
  switch (kind) {
    case krWheel::CheckSurfaces:
      return offsets.GetCheckSurfacesClearance();
    case krWheel::Check2Surfaces:
      return offsets.GetCheck2SurfacesClearance();
    case krWheel::Collars:
    case krWheel::Hub:
    case krWheel::Rims:
      return offsets.GetHubOffset();
    case krWheel::Blades:
    case krWheel::BladeExtensions:
    case krWheel::Fillets:
      return offsets.GetBladeOffset();
    case krWheel::Stock:
    case krWheel::NumberOfKinds:
      break;
  }
  return 0;
}

void RequirePositive(double value, const wchar_t* what) {
  if (!(value > 0 && std::isfinite(value)))
    throw misc::krException(0, misc::krstring(what) + L" of an impeller job must be above 0");
}

// Checks only what the job's pattern uses.
void CheckParams(const krImpellerTask& task) {
  using Cuts = krImpellerCutParams;
  const Cuts& cuts = task.impellerParams.GetCutParams();
  const krImpellerMachLayerDefParams& layers = task.impellerParams.GetMachLayerDefParams();
  const bool isNumberOfLayersGiven =
      Helper::IsBlendBetweenHubAndShroud(task.params) && layers.GetLimitNumberOfLayersFlg();
  RequirePositive(task.params.GetCutTolerance(), L"The cut tolerance");
  if (!(task.impellerParams.GetOffsetAndClearanceParams().GetBladeOffset() > -task.ball.GetRadius()))
    throw misc::krException(
        0, L"The stock to leave on the blades of an impeller job must be above minus the tool's radius");
  if (Helper::IsHubFinish(task.params)) {
    if (cuts.GetNumberOfIntermediateSlices() > 0)
      RequirePositive(cuts.GetIntermediateSlicesDepthStep(), L"The depth of intermediate slices");
  } else if (!Helper::IsBlendFinish(task.params) && !Helper::IsOutputSwarfPass(task.params) &&
             !isNumberOfLayersGiven) {
    RequirePositive(layers.GetDistBetwLayers(), L"The layer distance");
  }
  if (Helper::NeedRoughAreas(task.params)) {
    const bool isAdaptive = Helper::IsAdaptive(task.params);
    if (isAdaptive || cuts.GetCutsPerSectionMode() == Cuts::CutsPerSectionMode::CpsMaximalStepover)
      RequirePositive(cuts.GetStepover(), L"The stepover");
    else
      RequirePositive(cuts.GetNoCutsPerSection(), L"The number of cuts in a channel");
    if (!isAdaptive && cuts.GetNumberOfFinalCuts() > 0)
      RequirePositive(cuts.GetFinalCutStepover(), L"The stepover of final cuts");
  }
  if (Helper::IsNewBlendFinish(task.params)) krNewBlendFinishCreator::CheckParams(task.params);
  if (task.params.GetDistanceFlag() && !Helper::IsOutputSwarfPass(task.params))
    RequirePositive(task.params.GetDistance(), L"The distance of points");
}

krWheel FindWheelOf(const krImpellerTask& task, const Executant& progress) {
  const kr5axImpellerGeos& surfaces = task.surfaces.ImpellerGeos;
  krFindWheelInput input;
  input.blades = OrientMeshes(GetMeshes(surfaces.BladeSurfaces));
  input.fillets = OrientMeshes(GetMeshes(surfaces.FilletSurfaces));
  input.hub = OrientMeshes(GetMeshes(surfaces.HubSurfaces));
  input.shroud = OrientMeshes(GetMeshes(surfaces.ShroudSurfaces));
  progress->SetFraction(0.05);
  const bool hasFlatTip = task.ball.cornerOffset > 0, hasFillets = !input.fillets.empty();
  krFindWheelOptions options;
  options.splitBlades = Helper::IsSwarfTilt(task.params) || Helper::IsHelical(task.params) ||
                        Helper::IsBlendFinish(task.params) || Helper::IsAdaptive(task.params);
  options.findEdgeCurves = Helper::IsTrimmedAtEdges(task.params) ||
                           task.visualizer->IsShown(krMultibladeDebugVisualizer::ProcessedGeometry);
  // Along blades, the ball that stands for a flat tip goes through their fillets, too. At the foot of a bare
  // blade it would stand in a fillet that is wider, and the tool would be lifted out far up the blade.
  const bool goesAlongBlades =
      !Helper::NeedRoughAreas(task.params) && !Helper::IsOutputSwarfPass(task.params);
  using Fillets = krFindWheelOptions::Fillets;
  if (hasFlatTip) options.filletsOfHub = goesAlongBlades ? Fillets::Joined : Fillets::Given;
  if (hasFillets) options.fillets = options.filletsOfHub;
  // Fillets that the host doesn't name stay with the blades: found ones have ragged borders, and blades that
  // are led on from there to the hub can close a channel.
  options.nonRotary = research::kNonRotary.Get(task.params);

  input.stock = GetMeshes(task.surfaces.StockDefinition);
  input.contactBasedSlicing = Helper::IsContactBasedSlicing(task.params);
  input.toolRadius = task.tool.GetDiameter() / 2;
  input.cornerRadius = task.ball.cornerRadius;
  input.tolerance = task.params.GetCutTolerance();
  input.autoReverse =
      research::kReverseImpellerMode.Get(task.params) == research::kReverseImpellerMode.defaultValue;
  input.reversed = research::kReverseImpeller.Get(task.params);
  input.stockMeshTolerance = research::kStockOutputMeshTolerance.Get(task.params);
  input.stockFileName = research::kStockOutputFileName.Get(task.params);
  input.progress = progress->CreateChild(L"FindWheel", 0, 0.05, 0.45);
  return FindWheel(task.impellerParams, std::move(input), options, *task.visualizer);
}

// For exact checks, and as points, by which it's found where a tilted tool collides.
void PrepareSurfaces(const krImpellerTask& task, const Executant& progress, krWheel& wheel) {
  const auto& offsets = task.impellerParams.GetOffsetAndClearanceParams();
  for (uint32_t kind = 0; kind < krWheel::NumberOfKinds; ++kind)
    wheel.checkedSurfaces[kind].clearance = GetClearance(static_cast<krWheel::SurfaceKind>(kind), offsets);
  // Clamps have large triangles. Between points as sparse as those of wheels the tool would seem to have
  // room, and cuts beside clamps would be tilted again and again.
  constexpr double kDetailOfClamps = 0.5;
  // A host may hand over all of its machine's table. The ball stays beside the blades, at any turn.
  cadcam::kr3dBoundingBox<double> profile;
  for (const auto& point : wheel.bladeSilhouette.GetPoints()) profile.Extend({point.x, point.y, 0});
  const auto getDistance = [&](const cadcam::krTPoint3d<double>& point) {
    const cadcam::krTPoint2d<double> place = wheel.space->ToProfile(point);
    return std::sqrt(profile.GetSquaredDistance({place.x, place.y, 0}));
  };
  struct Surface {
    krWheel::SurfaceKind kind;
    Meshes meshes;
    double detail = 1;  // against the tool's diameter
    Executant progress{};
  };
  Meshes closedBlades = wheel.blades;
  closedBlades.insert(closedBlades.end(), wheel.bladeLids.begin(), wheel.bladeLids.end());
  Meshes fillets = wheel.fillets;
  if (wheel.hasJoinedFillets) std::ranges::move(std::exchange(fillets, {}), std::back_inserter(closedBlades));
  std::vector<Surface> all{{krWheel::Blades, closedBlades},
                           {krWheel::BladeExtensions, wheel.bladeExtensions},
                           {krWheel::Fillets, fillets},
                           {krWheel::Collars, wheel.collars},
                           {krWheel::Hub, wheel.hub},
                           {krWheel::Rims, FindRims(wheel.hub, *wheel.space, *wheel.hubContour,
                                                    task.params.GetCutTolerance(), wheel.highestRim)}};
  for (const auto& [kind, meshes] : krWheel::GetGivenClamps(task.surfaces.ImpellerGeos, offsets))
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
        auto& checked = wheel.checkedSurfaces[surface.kind];
        if (surface.meshes.empty()) return;
        if (i % 2 == 0) {
          const Executant half = surface.progress->CreateChild(L"CollOptMesh", 0, 0, 0.5);
          checked.mesh = misc::MakeAutoPointer<cc::CollOptMesh>(half.Get(), surface.meshes);
        } else {
          surface.progress->CheckAbort();
          const double detail = surface.detail * task.tool.GetDiameter();
          checked.points =
              SamplePoints(detail, *wheel.rotator, surface.meshes, surface.progress.Get(), getDistance);
          surface.progress->SetFraction(1);
        }
      });
}

// Sectors that differ by less than the slicer can tell are equal. Others that are meshed a little differently
// tell it where to look: what only one of them has may be overlooked, so that they must not differ by more.
void CountEqualSectors(const kr5axParams& job, krWheel& wheel) {
  constexpr double kSame = 0.05, kLike = 2;
  const double tolerance = job.GetCutTolerance();
  const std::vector<const cadcam::krTriangleTree*> blades =
      GetTrees(wheel, std::array{krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets});
  krSectors& sectors = wheel.sectors;
  sectors.equal = CountSectors(blades, *wheel.space, kSame * tolerance);
  sectors.like = sectors.equal > 1 ? sectors.equal : CountSectors(blades, *wheel.space, kLike * tolerance);
  // Round hubs are parted into triangles anyhow. Only flat tips that cut them in blends ask for this.
  constexpr double kSameHub = 0.25;
  sectors.areHubsEqual = krImpellerParamsHelper::IsBlendFinish(job) && wheel.GetMesh(krWheel::Hub) &&
                         HaveSectors({&wheel.GetMesh(krWheel::Hub)->GetTree()}, *wheel.space, sectors.equal,
                                     kSameHub * tolerance);
}

}  // namespace

void RequireWheelSurfaces(const kr5axImpellerGeos& surfaces) {
  if (!HasNonEmptyGeometry(surfaces.BladeSurfaces))
    throw misc::krException(0, L"An impeller job needs blade surfaces");
  if (!HasNonEmptyGeometry(surfaces.HubSurfaces))
    throw misc::krException(0, L"An impeller job needs hub surfaces");
}

krWheel PrepareWheel(const krImpellerTask& task, const Executant& progress) {
  CheckParams(task);
  RequireWheelSurfaces(task.surfaces.ImpellerGeos);
  // Fractions are shares of the time that large wheels take.
  krWheel wheel = FindWheelOf(task, progress);
  if (Helper::IsHelical(task.params) && wheel.separateBlades.size() > 1)
    throw misc::krException(30801, L"Only single blades supported for helical milling.");
  PrepareSurfaces(task, progress->CreateChild(L"PrepareSurfaces", 0, 0.45, 0.95), wheel);
  CountEqualSectors(task.params, wheel);
  progress->SetFraction(1);
  return wheel;
}

int CountWholeSectors(const krWheel& wheel) {
  const auto clamps = GetTrees(wheel, krWheel::kClamps);
  if (clamps.empty()) return 1;
  auto surfaces =
      GetTrees(wheel, std::array{krWheel::Blades, krWheel::BladeExtensions, krWheel::Fillets, krWheel::Hub});
  surfaces.insert(surfaces.end(), clamps.begin(), clamps.end());
  // Shrouds are round, but their triangles lie otherwise in each sector.
  return CountSectors(surfaces, *wheel.space, kLikeSector * wheel.size);
}

}  // namespace RotConfSpace
