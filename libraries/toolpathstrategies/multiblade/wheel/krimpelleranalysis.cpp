/*
 * Works out an impeller's geometry once, in the constructor, and keeps it for the getters. The hub
 * comes first, because its axis and profile are the frame in which everything later is measured.
 * Then the surfaces are prepared, the shroud's profile and the blades' silhouette are taken, and
 * the silhouette helps to decide whether fillets are told from the blades. That decision steers
 * the detection of fillets, the sorting by blades and their extension to the hub. Lids, the stock
 * mesh and the debug view come last, since they read what the earlier steps stored in the members.
 */
#include "toolpathstrategies/multiblade/wheel/krimpelleranalysis.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "cadcam/stl/writeresearchmesh.h"
#include "mathdef/lengthtext.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/silhouettes/sortmeshgroupsaroundaxis.h"
#include "meshtools/splitintosmoothregions.h"
#include "misc/files/krfilename.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/debugoutput.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"
#include "toolpathstrategies/multiblade/wheel/createbladelid.h"
#include "toolpathstrategies/multiblade/wheel/evensectors.h"
#include "toolpathstrategies/multiblade/wheel/findbladeedgecurves.h"
#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/grouppatchesintoblades.h"
#include "toolpathstrategies/multiblade/wheel/leadbladestohub.h"
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

constexpr double kTolerance = 1e-12;

meshtools::krMeshes Join(meshtools::krMeshes meshes, const meshtools::krMeshes& others) {
  meshes.insert(meshes.end(), others.begin(), others.end());
  return meshes;
}

// False for an empty list as well as for meshes without a single triangle, so a shroud of empty
// meshes counts as no shroud.
bool HasTriangles(const meshtools::krMeshes& meshes) {
  return std::ranges::any_of(meshes, [](const auto& mesh) { return mesh->GetNumberOfTriangles() > 0; });
}

// From the start of the contour to its end, in radius and height. Only its direction matters to
// ExtractShroudContour.
PlanePoint GetWay(const krContour& contour) {
  return contour.GetElements().back().GetPoint() - contour.GetElements().front().GetPoint();
}

// Distances are signed, along the contour's normal at the place that belongs to each point: 2, -1
// and 5 give the range -1 to 5. Without points the range stays inverted, and ExtractBladeContours
// then raises its error, as -1e308 is below any limit.
krRange GetDistances(const krContour& contour, const std::vector<PlanePoint>& points) {
  krRange range = {1e308, -1e308};
  for (const PlanePoint& p : points) {
    const krContourElement element = contour.FindT(contour.GetTAtPoint(p.x, p.y));
    const double distance = element.GetUnitNormal().Dot(p - element.GetPoint());
    range.min = std::min(range.min, distance);
    range.max = std::max(range.max, distance);
  }
  return range;
}

// Of a vertex from the profile.
double GetLargestDistance(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                          const cadcam::krTMesh<double>& mesh) {
  // Only vertices are measured, not the inside of triangles, and without sign. A mesh without
  // points gives 0.
  double largest = 0;
  for (const Point& point : mesh.GetPoints()) {
    const auto place = space.ToCylindrical(point);
    const PlanePoint foot = contour.FindT(contour.GetTAtPoint(place.radius, place.height)).GetPoint();
    largest = std::max(largest, Distance(foot, {place.radius, place.height}));
  }
  return largest;
}

// Where fillets reach the tips, bits of the flanks may be left between that are no blades.
void RemoveCrumbs(std::vector<krImpellerAnalysis::Meshes>& blades) {
  // The largest must be known before anything is erased. Of the sizes 50, 48 and 4 the last goes,
  // being below 5. The largest group itself can't fall below a tenth of its own size, so one blade
  // remains if there was one.
  double largest = 0;
  for (const auto& blade : blades) largest = std::max(largest, GetSize(blade));
  std::erase_if(blades, [&](const auto& blade) { return GetSize(blade) < 0.1 * largest; });
}

// Runs before any other step, so that a coordinate out of range raises an error here rather than
// spoiling the axis or the profiles later.
void RequireFinite(const krImpellerAnalysisInput& input) {
  for (const auto* meshes : {&input.blades, &input.fillets, &input.hub, &input.shroud, &input.stock}) {
    for (const auto& mesh : *meshes)
      std::ranges::for_each(std::as_const(*mesh).GetPoints(), cadcam::RequireInRange<double>);
  }
}

}  // namespace

krImpellerAnalysis::krImpellerAnalysis(const krImpellerParams& params, krImpellerAnalysisInput input,
                                       const krImpellerAnalysisOptions& options,
                                       const krMultibladeDebugVisualizer& visualizer) {
  double steps = 0;
  const auto advance = [&] {
    // As many as there are calls of advance on the longest way, with detected fillets. Shorter
    // ways end lower: with fillets as part of the blades and no splitting there are four calls, or
    // 4/7. A new call needs a higher number here, or the bar is full too early.
    constexpr double kSteps = 7;
    if (input.progress) input.progress->SetFraction(std::min(1.0, ++steps / kSteps));
  };
  RequireFinite(input);
  using Fillets = krImpellerAnalysisOptions::Fillets;
  // A copy, as the steps below may replace the job's choice: fillets that came with the hub, a
  // second attempt at the hub, and fillets that reach the tips.
  Fillets fillets = options.fillets;
  hub_ = krHubFinder(
             params.GetMachLayerDefParams(), input.blades, input.fillets,
             {.autoReverse = input.autoReverse, .reversed = input.reversed, .nonRotary = options.nonRotary})
             .Find(input.hub);
  rotator_ = misc::MakeAutoPointer<collMap::krVirtualRotator>(hub_.space->GetRotationAxis());
  // The test for given fillets must come before the join, after which the list is no longer empty.
  // If the job named some, its own choice also holds for those of the hub.
  if (!hub_.fillets.empty()) {
    if (input.fillets.empty()) fillets = options.filletsOfHub;
    input.fillets = Join(input.fillets, hub_.fillets);
  }
  // Overrides both choices above. It also keeps LeadBladesOn from running, as that is skipped for
  // detected fillets.
  if (hub_.isFromSecondAttempt) fillets = Fillets::Detected;
  // Changes both lists in place, and so does LeadBladesOn with the blades. The members are copied
  // after that, so that the getters hand out the same surfaces that the rest of the analysis works
  // on.
  EvenOutSectors({&input.blades, &input.fillets}, *hub_.space, input.tolerance);
  if (input.fillets.empty() && fillets != Fillets::Detected) LeadBladesOn(params, input);
  blades_ = input.blades;
  givenFillets_ = input.fillets;
  advance();
  const Meshes bladesAndFillets = Join(input.blades, input.fillets);
  ExtractShroudContour(input.shroud, input.blades);

  ExtractBladeContours(bladesAndFillets);
  // ReachTips measures from the top contour, so the silhouette must exist by now. Joined fillets
  // are then treated as PartOfBlades: below, nothing is detected and no blade is extended.
  hasJoinedFillets_ = fillets == Fillets::Joined || (fillets == Fillets::Given && ReachTips(input.fillets));
  if (hasJoinedFillets_) fillets = Fillets::PartOfBlades;
  if (options.findEdgeCurves)
    bladeEdgeCurves_ = FindBladeEdgeCurves(bladesAndFillets, *hub_.space, silhouette_, input.toolRadius);
  advance();

  if (fillets == Fillets::Detected) {
    fillets_ =
        krFilletDetector::DetectFillets(input.blades, *hub_.space, *hub_.contour, *silhouette_.topContour);
    advance();
  }
  // Empty unless fillets were detected. Blades and fillets must come from the same source: bare
  // blades go with the detected fillets, the given blades with the given ones.
  const Meshes& bare = fillets_.bladesWithoutFillets;
  const Patches patches = SplitWheelIntoPatches(bare.empty() ? input.blades : bare, *hub_.space);
  if (fillets != Fillets::PartOfBlades || options.splitBlades) {
    separatedBlades_ =
        SplitBlades(patches, bare.empty() ? input.fillets : fillets_.fillets, input.toolRadius);
    advance();
    // The blades without fillets are the fallback. If one fillet ties two of 12 blades together,
    // the second split gives 11 groups, the numbers differ, and the fallback stays.
    bladesWithFillets_ = separatedBlades_;
    if (!input.fillets.empty() || !bare.empty()) {
      const std::vector<Meshes> joined =
          SplitBlades(SplitWheelIntoPatches(bladesAndFillets, *hub_.space), {}, input.toolRadius);
      if (joined.size() == separatedBlades_.size()) bladesWithFillets_ = joined;
    }
    advance();
  }
  // Needs separatedBlades_, which the block above has filled whenever this condition holds.
  if (fillets != Fillets::PartOfBlades) FindBladeExtensionsToHub(input.contactBasedSlicing);
  advance();
  FindLids(input, patches);
  advance();

  WriteStockMesh(input);
  // Comes after the extensions, which may have added their side edges to the curves. Init follows
  // once all curves are in. Without curves the pointer stays empty, which tells callers that there
  // are no edges.
  if (!bladeEdgeCurves_.empty()) {
    bladeEdgesDist_ = misc::MakeAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>();
    for (const auto& curve : bladeEdgeCurves_) bladeEdgesDist_->AddPolyLine(curve);
    bladeEdgesDist_->Init();
  }
  Show(input, visualizer);
}

// Replaces the blades in the caller's input. With a tool radius of 5 and a hub that lies up to
// 0.02 off its profile, the limit handed on is 0.1 * 5 + 0.02 = 0.52.
void krImpellerAnalysis::LeadBladesOn(const krImpellerParams& params, krImpellerAnalysisInput& input) const {
  constexpr double kLeast = 0.1;  // of the tool's radius: beside lower feet it touches the blade above them
  krLedBlades led = LeadBladesToHub(input.blades, hub_.surfaces, *hub_.space, *hub_.contour,
                                    kLeast * input.toolRadius + hub_.deviation);
  input.blades = std::move(led.blades);
  // Fillets end about as far above the hub as they are round.
  constexpr double kRounder = 1.1;
  // Without a corner radius the tip is a ball, and the tool's radius counts. For a corner radius
  // of 2 the warning comes once more than about 2.2 is missing.
  if (led.missing <= kRounder * input.cornerRadius.value_or(input.toolRadius)) return;
  os::ShowWarning(
      L"The blades end " + measures::GetLengthText(led.missing, params.GetUnits()).Wide() +
      L" above the hub: their fillets are missing. The tool works as if the blades went on to the "
      L"hub without any, and cuts into fillets with a larger radius than its tip has.");
}

void krImpellerAnalysis::ExtractShroudContour(const Meshes& shroud, const Meshes& blades) {
  if (!HasTriangles(shroud)) return;
  // Leaves shroudContour_ alone and returns false if the profile doesn't fit, so that a second try
  // with other surfaces can follow.
  const auto extract = [&](const Meshes& surfaces) {
    const krProfile profile = ExtractProfileContour(
        surfaces, hub_.space->GetOrigin(), hub_.space->GetRotationAxis(), {.reverse = hub_.isReversed});
    if (!profile.Fits(kProfileTolerance)) return false;
    // Hub and shroud must run the same way. With a hub's way of (50, -40) and a shroud's of (-30,
    // 35) the product is -2900, so the shroud's contour is turned round.
    const bool runsBack = GetWay(*hub_.contour).Dot(GetWay(*profile.contour)) < 0;
    shroudContour_ = runsBack ? krContourUtilities::ReverseContour(profile.contour) : profile.contour;
    return true;
  };
  if (extract(shroud)) return;
  // Its outer side may come with it, too. Faces without an area have no floor.
  const std::vector<Meshes> floors =
      ListFloors(meshtools::SplitMeshesIntoSmoothRegions(shroud, kSharpCorner), blades, *hub_.space);
  // The order of these tests matters: front() needs a floor, and GetHeights reads the contour that
  // extract has just stored. The floor is refused if part of the whole shroud lies too far on the
  // negative side of that contour.
  if (!floors.empty() && extract(floors.front()) &&
      GetHeights(*hub_.space, *shroudContour_, shroud).min >
          -kProfileTolerance * shroudContour_->GetLength()) {
    return;
  }
  throw misc::krException(3134, L"Could not extract shroud contour");
}

void krImpellerAnalysis::ExtractBladeContours(const Meshes& bladesAndFillets) {
  // Turning about the axis changes neither radius nor height, so turned copies add nothing to the
  // silhouette and can be left out.
  silhouette_ = PartitionBladeSilhouette(hub_.space->GetOrigin(), hub_.space->GetRotationAxis(),
                                         LeaveOutTurnedCopies(bladesAndFillets, *hub_.space), *hub_.contour,
                                         kTolerance);
  trailContour_ = krContour::FromPolyLine(silhouette_.trailingEdge);
  hubDistance_ = GetDistances(*hub_.contour, silhouette_.outline.GetPoints());
  // Looks at both sides of the hub's profile, as the distances are signed. The limit grows with
  // the length of the profile, so it suits small and large wheels alike.
  if (std::max(hubDistance_.max, -hubDistance_.min) < 0.1 * kProfileTolerance * hub_.contour->GetLength())
    throw misc::krException(0, L"The blades of an impeller job must stand out of its hub");
  // Without a shroud the tips take its place, so ExtractShroudContour must have run before.
  const Contour& shroud = shroudContour_ ? shroudContour_ : silhouette_.topContour;
  if (shroud) shroudDistance_ = GetDistances(*shroud, silhouette_.outline.GetPoints());
}

// Half way up they count as there.
bool krImpellerAnalysis::ReachTips(const Meshes& fillets) const {
  // One vertex is enough. At 6 above the hub and 4 from the top it counts as at the tips, at 4 and
  // 6 it doesn't. Points below the hub have a negative height and never count.
  return std::ranges::any_of(fillets, [&](const auto& fillet) {
    return std::ranges::any_of(std::as_const(*fillet).GetPoints(), [&](const Point& point) {
      return hub_.contour->GetSignedDistance(*hub_.space, point) >
             std::abs(silhouette_.topContour->GetSignedDistance(*hub_.space, point));
    });
  });
}

std::vector<krImpellerAnalysis::Meshes> krImpellerAnalysis::SplitBlades(Patches patches,
                                                                        const Meshes& fillets,
                                                                        double radius) const {
  // Small fillets end not far above the hub.
  const double foot = std::min(0.1 * radius, 0.01 * hubDistance_.max);
  // For a radius of 5 and blades that reach 40 from the hub, the foot is the smaller of 0.5 and
  // 0.4, so places up to 0.4 above the hub are ignored.
  const auto isAboveHub = [&](const Point& point) {
    return hub_.contour->GetSignedDistance(*hub_.space, point) > foot;
  };
  // Deep in the hub blades may come near to each other, and along it fillets of neighbours may meet: what
  // lies there joins nothing. Faces that end there are no blades of their own.
  std::erase_if(patches, [&](const meshtools::krSurfacePatch& patch) {
    return std::ranges::none_of(std::as_const(*patch.mesh).GetPoints(), isAboveHub);
  });
  for (meshtools::krSurfacePatch& patch : patches) patch.borders = GetStretches(patch.borders, isAboveHub);
  // Between open tips nothing is missing. Blades may be lower than the radius. Those that are round from hub
  // to hub have no edges that would join their flanks elsewhere, and may be thicker than the mill.
  constexpr double kThickest = 0.2;  // of their length
  const bool isRound = silhouette_.trailingEdge.GetLength() == 0 && silhouette_.leadingEdge.GetLength() == 0;
  // A tip is nearer to the top than to the hub, and nearer than the radius. With a radius of 5, a
  // point 2 below the top and 4 above the hub is one; at 3.5 and 2.5 it is not, so that the feet
  // of low blades don't pass for tips.
  const auto isTip = [&](const Point& point) {
    if (isRound) return false;
    const double depth = std::abs(silhouette_.topContour->GetSignedDistance(*hub_.space, point));
    return depth < std::min(radius, hub_.contour->GetSignedDistance(*hub_.space, point));
  };
  // For round blades with a root length of 40 and a radius of 5, surfaces may be 0.2 * 40 = 8
  // apart instead of 5.
  std::vector<Meshes> separated =
      GroupPatchesIntoBlades(patches, fillets, *hub_.space,
                             isRound ? std::max(radius, kThickest * silhouette_.rootLength) : radius, isTip);
  RemoveCrumbs(separated);
  meshtools::SortMeshGroupsAroundAxis(*hub_.space, separated);
  return separated;
}

void krImpellerAnalysis::FindBladeExtensionsToHub(bool contactBasedSlicing) {
  const double size = silhouette_.rootLength;
  std::vector<krBladeExtension> extensions(separatedBlades_.size());
  // The list has its full size beforehand and each task writes its own element alone, so no lock
  // is needed. The shared members are filled afterwards, in the loop below, which keeps the
  // blades' order.
  misc::krParallelForEach({.chunkSize = 1}, extensions, [&](auto& extension, size_t i) {
    Meshes selected;
    // Leaves out faces that lie along the tips, which can't be continued to the hub. At a root
    // length of 100, a surface needs at least one vertex more than 5 from the top contour to be
    // kept.
    std::ranges::copy_if(separatedBlades_[i], std::back_inserter(selected), [&](const auto& mesh) {
      return GetLargestDistance(*hub_.space, *silhouette_.topContour, *mesh) > 0.05 * size;
    });
    if (selected.empty()) {
      throw misc::krException(0,
                              L"RotConfSpace::krImpellerAnalysis::FindBladeExtensionsToHub: "
                              L"Multi Blade geometry detection failed");
    }
    extension = CreateBladeExtension(selected, *hub_.space, *hub_.contour, *silhouette_.topContour,
                                     {0.001 * size, 0.01 * size}, contactBasedSlicing);
  });
  for (const krBladeExtension& extension : extensions) {
    if (extension.mesh->GetNumberOfTriangles() == 0) continue;
    bladeExtensionsToHub_.push_back(extension.mesh);
    // An empty list means that no edges were asked for or found. Adding side edges to it would
    // create a distance calculator that knows nothing of the blades' own edges.
    if (bladeEdgeCurves_.empty()) continue;
    for (const auto& edge : extension.sideEdges)
      bladeEdgeCurves_.emplace_back(std::vector<Point>{edge.GetStartPoint(), edge.GetEndPoint()});
  }
}

void krImpellerAnalysis::FindLids(const krImpellerAnalysisInput& input, const Patches& patches) {
  if (!(input.tolerance > 0)) return;
  // If the blades weren't sorted before, they are sorted here for the lids alone. The result isn't
  // stored, so GetSeparatedBlades stays empty.
  const std::vector<Meshes> blades =
      separatedBlades_.empty() ? SplitBlades(patches, input.fillets, input.toolRadius) : separatedBlades_;
  const Contour leadContour = krContour::FromPolyLine(silhouette_.leadingEdge);
  // Each side is paired with the one across the blade from it.
  const std::vector<krSilhouetteSide> sides = {{*silhouette_.topContour, *hub_.contour},
                                               {*leadContour, *trailContour_},
                                               {*trailContour_, *leadContour}};
  std::vector<Meshes> lids(blades.size());
  misc::krParallelForEach({.chunkSize = 1}, blades, [&](const auto& surfaces, size_t i) {
    Patches blade;
    // Compares the mesh objects themselves, not their shape: a copy of a patch's mesh would not be
    // found, and its blade would lose that patch.
    std::ranges::copy_if(patches, std::back_inserter(blade), [&](const meshtools::krSurfacePatch& patch) {
      return std::ranges::any_of(surfaces, [&](const auto& mesh) { return mesh.Get() == patch.mesh.Get(); });
    });
    lids[i] = CreateBladeLids(blade, *hub_.space, sides, input.tolerance);
  });
  for (const Meshes& blade : lids) lids_.insert(lids_.end(), blade.begin(), blade.end());
}

void krImpellerAnalysis::WriteStockMesh(const krImpellerAnalysisInput& input) const {
  // Cleaning the outline and revolving it each get half: 0.05 of a tolerance of 0.1.
  const double tolerance = input.stockMeshTolerance / 2;
  if (tolerance == 0 || input.stockFileName.IsEmpty()) return;
  PolyLine outline = silhouette_.outline;
  cadcam::kr2dPolyLineCleaner::Clean(outline, tolerance);
  // Dropping points may make the outline cross itself. The full outline is used then.
  if (cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(outline)) outline = silhouette_.outline;
  const auto mesh =
      meshtools::RevolveProfileAroundAxis(outline, hub_.space->GetRotationAxis(), hub_.space->GetOrigin(),
                                          tolerance, input.blades.front()->GetUnits(), true);
  // The file is an extra, so a krException while writing it doesn't end the analysis. One raised
  // while the mesh is built still does.
  try {
    cadcam::WriteResearchMesh(input.stockFileName, *mesh);
  } catch (const misc::krException& failure) {
    os::WriteDebugOutput(L"The stock mesh was not written: " + failure.GetMessage().Wide() + L"\n");
  }
}

void krImpellerAnalysis::Show(const krImpellerAnalysisInput& input,
                              const krMultibladeDebugVisualizer& visualizer) const {
  using enum krMultibladeDebugVisualizer::Stage;
  visualizer.ShowMeshes(hub_.surfaces, "Hub", InputGeometry);
  visualizer.ShowMeshes(input.shroud, "Shroud", InputGeometry);
  visualizer.ShowMeshes(input.blades, "Blades", InputGeometry);
  visualizer.ShowMeshes(input.fillets, "Fillets", InputGeometry);
  visualizer.ShowMeshes(fillets_.bladesWithoutFillets, "BladesWithoutFillets", ProcessedGeometry);
  visualizer.ShowMeshes(fillets_.fillets, "Fillets", ProcessedGeometry);
  visualizer.ShowMeshes(bladeExtensionsToHub_, "BladeExtensionsToHub", ProcessedGeometry);
  for (size_t i = 0; i < separatedBlades_.size(); ++i) {
    visualizer.ShowMeshes(separatedBlades_[i], "SeprarateBlades/" + std::to_string(i), ProcessedGeometry);
  }
  for (const auto& curve : bladeEdgeCurves_) {
    visualizer.ShowPolyline(curve, "EdgesDist", ProcessedGeometry, true);
  }
  visualizer.ShowContour(hub_.contour, "Floor", ProcessedGeometry2d);
  visualizer.ShowContour(shroudContour_, "Shroud", ProcessedGeometry2d);
  visualizer.ShowContour(silhouette_.topContour, "Top", ProcessedGeometry2d);
  visualizer.ShowContour(trailContour_, "Trail", ProcessedGeometry2d);
  visualizer.ShowPolyline(silhouette_.outline, "BladeSilhouette", ProcessedGeometry2d, true);
  // What follows is computed for display alone, with a silhouette for every blade, so it is
  // skipped when nobody looks at this stage.
  if (!visualizer.IsShown(ProcessedGeometry2d)) return;
  const Point &origin = hub_.space->GetOrigin(), &axis = hub_.space->GetRotationAxis();
  visualizer.ShowPolyline(ComputeMeridianSilhouette(origin, axis, input.stock, kTolerance), "StockSilhouette",
                          ProcessedGeometry2d, true);
  for (const Meshes& blade : bladesWithFillets_) {
    const krBladeSilhouette sides = PartitionBladeSilhouette(origin, axis, blade, *hub_.contour, kTolerance);
    for (const PolyLine& edge : {sides.trailingEdge, sides.leadingEdge})
      visualizer.ShowPolyline(edge, "BladeEdges", ProcessedGeometry2d, true);
  }
}

}  // namespace RotConfSpace
