/*
 * Turns the surfaces of an impeller, given as blades, fillets, hub and shroud, into one
 * description with axis, contours, separate blades, extensions to the hub and lids. WheelFinder
 * does this in steps that share input_, wheel_ and silhouette_, so their order matters: the hub
 * gives the axis and its contour, the shroud step may hand fillets to the blades, and the blades'
 * silhouette then gives the top and trailing contours that splitting, extending and closing them
 * rely on. The edited input is copied into the result at the end.
 */
#include "toolpathstrategies/multiblade/wheel/findwheel.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "cadcam/stl/writeresearchmesh.h"
#include "mathdef/lengthtext.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"
#include "meshtools/silhouettes/sortmeshgroupsaroundaxis.h"
#include "meshtools/splitintosmoothregions.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/debugoutput.h"
#include "platform/os/messagebox.h"
#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"
#include "toolpathstrategies/multiblade/wheel/createbladelid.h"
#include "toolpathstrategies/multiblade/wheel/evensectors.h"
#include "toolpathstrategies/multiblade/wheel/findbladeedgecurves.h"
#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/grouppatchesintoblades.h"
#include "toolpathstrategies/multiblade/wheel/krfilletdetector.h"
#include "toolpathstrategies/multiblade/wheel/krhubfinder.h"
#include "toolpathstrategies/multiblade/wheel/leadbladestohub.h"
#include "toolpathstrategies/multiblade/wheel/partfilletsfromhub.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"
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

bool HasTriangles(const meshtools::krMeshes& meshes) {
  return std::ranges::any_of(meshes, [](const auto& mesh) { return mesh->GetNumberOfTriangles() > 0; });
}

PlanePoint GetWay(const krContour& contour) {
  return contour.GetElements().back().GetPoint() - contour.GetElements().front().GetPoint();
}

// Signed, along the contour's normal at the foot of each point, so an offset along the contour
// isn't counted. Without points the range stays inverted, from 1e308 to -1e308.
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
  double largest = 0;
  for (const Point& point : mesh.GetPoints()) {
    const auto place = space.ToCylindrical(point);
    const PlanePoint foot = contour.FindT(contour.GetTAtPoint(place.radius, place.height)).GetPoint();
    largest = std::max(largest, Distance(foot, {place.radius, place.height}));
  }
  return largest;
}

// Where fillets reach the tips, bits of the flanks may be left between that are no blades.
void RemoveCrumbs(std::vector<meshtools::krMeshes>& blades) {
  double largest = 0;
  for (const auto& blade : blades) largest = std::max(largest, GetSize(blade));
  // With sizes 50, 48 and 4 the limit is 5 and the last one goes. The largest itself stays, even
  // at size 0.
  std::erase_if(blades, [&](const auto& blade) { return GetSize(blade) < 0.1 * largest; });
}

void RequireFinite(const krFindWheelInput& input) {
  for (const auto* meshes : {&input.blades, &input.fillets, &input.hub, &input.shroud, &input.stock}) {
    for (const auto& mesh : *meshes)
      std::ranges::for_each(std::as_const(*mesh).GetPoints(), cadcam::RequireInRange<double>);
  }
}

// Whether both have the same triangles, in any order and with either side out.
bool AreCopies(const cadcam::krTMesh<double>& a, const cadcam::krTMesh<double>& b) {
  if (a.GetNumberOfTriangles() != b.GetNumberOfTriangles() || a.GetBoundingBox() != b.GetBoundingBox())
    return false;
  const auto listTriangles = [](const cadcam::krTMesh<double>& mesh) {
    std::vector<std::array<Point, 3>> triangles(mesh.GetNumberOfTriangles());
    for (size_t i = 0; i < triangles.size(); ++i) {
      for (int corner = 0; corner < 3; ++corner) triangles[i][corner] = mesh.GetTrianglePoint(i, corner);
      // Sorted corners forget where a triangle starts and which way it turns: B, C, A and A, C, B
      // both become A, B, C. Coordinates must agree exactly, as nothing is rounded.
      std::ranges::sort(triangles[i]);
    }
    std::ranges::sort(triangles);
    return triangles;
  };
  return listTriangles(a) == listTriangles(b);
}

// Hosts may hand in a face twice.
void LeaveOutCopies(meshtools::krMeshes& meshes) {
  meshtools::krMeshes kept;
  for (const auto& mesh : meshes) {
    if (std::ranges::none_of(kept, [&](const auto& other) { return AreCopies(*other, *mesh); }))
      kept.push_back(mesh);
  }
  meshes = std::move(kept);
}

using Fillets = krFindWheelOptions::Fillets;

// The steps of FindWheel.
class WheelFinder {
 public:
  // One object serves one call of Find: the steps change input_ and append to wheel_, and a second
  // run would start from what the first left.
  explicit WheelFinder(krFindWheelInput input) : input_(std::move(input)) {}

  krWheel Find(const krImpellerParams& params, const krFindWheelOptions& options,
               const krMultibladeDebugVisualizer& visualizer);

 private:
  using Meshes = krWheel::Meshes;
  using Patches = std::vector<meshtools::krSurfacePatch>;

  void Advance();
  // Blades may come without their fillets. Warns of those that the tool would cut.
  void LeadBladesOn(const krImpellerParams& params, double hubDeviation);
  void ExtractShroudContour(bool isReversed);  // fillets that came with it become a part of the blades
  void ExtractBladeContours(const Meshes& bladesAndFillets);
  bool ReachTips(const Meshes& fillets) const;
  std::vector<Meshes> SplitBlades(Patches patches, const Meshes& fillets) const;
  void FindBladeExtensions();
  void FindLids(const Patches& patches);
  void WriteStockMesh() const;
  void Show(const krMultibladeDebugVisualizer& visualizer) const;

  krFindWheelInput input_;  // its blades and fillets are mended on the way
  krWheel wheel_;
  krBladeSilhouette silhouette_;
  // Stays empty if not asked for, and FindBladeExtensions then adds nothing to it.
  std::vector<cadcam::kr3dPolyLine<double>> edgeCurves_;
  // Empty unless fillets were looked for, which the later steps use to choose between its blades
  // and those of the input.
  krFilletDetector::Result detected_;
  int steps_ = 0;
};

krWheel WheelFinder::Find(const krImpellerParams& params, const krFindWheelOptions& options,
                          const krMultibladeDebugVisualizer& visualizer) {
  // Ahead of LeaveOutCopies, which sorts points: sorting needs a consistent order, and coordinates
  // that are not numbers have none.
  RequireFinite(input_);
  for (Meshes* surfaces : {&input_.blades, &input_.fillets, &input_.hub, &input_.shroud})
    LeaveOutCopies(*surfaces);
  Fillets fillets = options.fillets;
  const krHub hub =
      krHubFinder(
          params.GetMachLayerDefParams(), input_.blades, input_.fillets,
          {.autoReverse = input_.autoReverse, .reversed = input_.reversed, .nonRotary = options.nonRotary})
          .Find(input_.hub);
  wheel_.space = hub.space;
  wheel_.rotator = misc::MakeAutoPointer<collMap::krVirtualRotator>(hub.space->GetRotationAxis());
  wheel_.hub = hub.surfaces;
  wheel_.hubContour = hub.contour;
  wheel_.collars = hub.collars;
  wheel_.highestRim = hub.highestRim;
  wheel_.checksFullToolAgainstHub = hub.isFromSecondAttempt;
  if (!hub.fillets.empty()) {
    // Asked before the join, after which there are fillets in any case. Where fillets came with
    // the input, the caller's choice for them stands.
    if (input_.fillets.empty()) fillets = options.filletsOfHub;
    input_.fillets = Join(input_.fillets, hub.fillets);
  }
  if (hub.isFromSecondAttempt) fillets = Fillets::Detected;
  EvenOutSectors({&input_.blades, &input_.fillets}, *wheel_.space, input_.tolerance);
  if (input_.fillets.empty() && fillets != Fillets::Detected) LeadBladesOn(params, hub.deviation);
  Advance();
  ExtractShroudContour(hub.isReversed);

  // Joined after the shroud step, as that may add fillets to the blades.
  const Meshes bladesAndFillets = Join(input_.blades, input_.fillets);
  ExtractBladeContours(bladesAndFillets);
  // Needs the top contour from the step before. Joined fillets are treated as a part of the blades
  // from here on, so that no detection and no extensions follow.
  wheel_.hasJoinedFillets =
      fillets == Fillets::Joined || (fillets == Fillets::Given && ReachTips(input_.fillets));
  if (wheel_.hasJoinedFillets) fillets = Fillets::PartOfBlades;
  if (options.findEdgeCurves)
    edgeCurves_ = FindBladeEdgeCurves(bladesAndFillets, *wheel_.space, silhouette_, input_.toolRadius);
  Advance();

  if (fillets == Fillets::Detected) {
    detected_ =
        krFilletDetector::DetectFillets(input_.blades, *wheel_.space, *wheel_.hubContour, *wheel_.topContour);
    Advance();
  }
  const Meshes& bare = detected_.bladesWithoutFillets;
  const Patches patches = SplitWheelIntoPatches(bare.empty() ? input_.blades : bare, *wheel_.space);
  if (fillets != Fillets::PartOfBlades || options.splitBlades) {
    wheel_.separateBlades = SplitBlades(patches, bare.empty() ? input_.fillets : detected_.fillets);
    Advance();
    wheel_.bladesWithFillets = wheel_.separateBlades;
    if (!input_.fillets.empty() || !bare.empty()) {
      const std::vector<Meshes> joined =
          SplitBlades(SplitWheelIntoPatches(bladesAndFillets, *wheel_.space), {});
      // Fillets may join neighbours or bits that are apart without them. If that changes the
      // number, say from 12 to 11, the blades without them stay in place; otherwise both lists,
      // sorted round the axis, are taken to match one by one.
      if (joined.size() == wheel_.separateBlades.size()) wheel_.bladesWithFillets = joined;
    }
    Advance();
  }
  if (fillets != Fillets::PartOfBlades) FindBladeExtensions();
  Advance();
  FindLids(patches);
  Advance();

  WriteStockMesh();
  // Comes after FindBladeExtensions, which adds its side edges to the curves. Without curves
  // bladeEdges stays unset.
  if (!edgeCurves_.empty()) {
    wheel_.bladeEdges = misc::MakeAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>();
    for (const auto& curve : edgeCurves_) wheel_.bladeEdges->AddPolyLine(curve);
    wheel_.bladeEdges->Init();
  }
  Show(visualizer);

  wheel_.shroud = input_.shroud;
  wheel_.hasOwnFillets = !input_.fillets.empty();
  // Fillets in the input take precedence: with them the input's blades are handed out even if
  // detection found some.
  const bool areDetected = !wheel_.hasOwnFillets && !detected_.fillets.empty();
  wheel_.blades = areDetected ? bare : input_.blades;
  wheel_.fillets = areDetected ? detected_.fillets : input_.fillets;
  return wheel_;
}

// Seven calls lie on the longest way through Find. Steps that are left out don't count, so without
// detection and splitting the last fraction is 4 / 7. The double kSteps keeps the division from
// being one of integers.
void WheelFinder::Advance() {
  constexpr double kSteps = 7;
  if (input_.progress) input_.progress->SetFraction(std::min(1.0, ++steps_ / kSteps));
}

// Replaces the input's blades by those that LeadBladesToHub returns. The limit handed over grows
// with the hub's own deviation: a tool radius of 5 and a deviation of 0.02 give 0.52.
void WheelFinder::LeadBladesOn(const krImpellerParams& params, double hubDeviation) {
  constexpr double kLeast = 0.1;  // of the tool's radius: beside lower feet it touches the blade above them
  krLedBlades led = LeadBladesToHub(input_.blades, wheel_.hub, *wheel_.space, *wheel_.hubContour,
                                    kLeast * input_.toolRadius + hubDeviation);
  input_.blades = std::move(led.blades);
  // Fillets end about as far above the hub as they are round.
  constexpr double kRounder = 1.1;
  // A gap that a fillet of the tool's corner radius would explain is passed over: up to 2.2 for a
  // radius of 2. Without a corner radius the tool's radius takes its place. Beyond that the work
  // goes on after the warning.
  if (led.missing <= kRounder * input_.cornerRadius.value_or(input_.toolRadius)) return;
  os::ShowWarning(
      L"The blades end " + measures::GetLengthText(led.missing, params.GetUnits()).Wide() +
      L" above the hub: their fillets are missing. The tool works as if the blades went on to the "
      L"hub without any, and cuts into fillets with a larger radius than its tip has.");
}

// Goes to ever more effort to find a profile: the whole shroud, then the floor among its smooth
// regions, then the floor once fillets, if there are some, are parted and the rest is cut at
// rounds. Without triangles it leaves the contour unset; if all attempts fail it throws.
void WheelFinder::ExtractShroudContour(bool isReversed) {
  Meshes& shroud = input_.shroud;
  if (!HasTriangles(shroud)) return;
  const auto extract = [&](const Meshes& surfaces) {
    const krProfile profile = ExtractProfileContour(surfaces, wheel_.space->GetOrigin(),
                                                    wheel_.space->GetRotationAxis(), {.reverse = isReversed});
    if (!profile.Fits(kProfileTolerance)) return false;
    // Both contours are to run the same way. Ways of (50, -40) for the hub and (-30, 20) for the
    // shroud have the product -2300, so the shroud's is reversed.
    const bool runsBack = GetWay(*wheel_.hubContour).Dot(GetWay(*profile.contour)) < 0;
    wheel_.shroudContour = runsBack ? krContourUtilities::ReverseContour(profile.contour) : profile.contour;
    return true;
  };
  if (extract(shroud)) return;
  // Its outer side may come with it, too, and bends may be as tight as its edges are round.
  const auto extractInner = [&](const Meshes& surfaces) {
    // The first floor counts, and no part of the shroud may lie below its contour by more than the
    // tolerance, as the inner side would if the outer one was taken for the floor. A contour that
    // fails this is already stored, but a later attempt replaces it or the function throws.
    const std::vector<Meshes> floors = ListFloors(surfaces, input_.blades, *wheel_.space);
    // Faces without an area have no floor.
    return !floors.empty() && extract(floors.front()) &&
           GetHeights(*wheel_.space, *wheel_.shroudContour, shroud).min >
               -kProfileTolerance * wheel_.shroudContour->GetLength();
  };
  const Meshes regions = meshtools::SplitMeshesIntoSmoothRegions(shroud, kSharpCorner);
  if (extractInner(regions)) return;
  // With fillets still there, another profile may seem to fit. Tools reach through shrouds, but not through
  // blades: so these get them.
  if (MayHaveFillets(*wheel_.space, shroud)) {
    const distTool::krDistToolMeshPoint toBladesAndFillets(
        meshtools::NumberMeshes(Join(input_.blades, input_.fillets)));
    const krHubParts parts =
        PartFilletsFromHub(shroud, regions, input_.blades, toBladesAndFillets, *wheel_.space);
    if (AreFillets(*wheel_.space, parts.fillets)) {
      // shroud refers to input_, so both changes last: later steps see a shroud without these
      // fillets and blades that include them.
      shroud = parts.hub;
      input_.blades = Join(input_.blades, parts.fillets);
    }
  }
  // What is left between the cuts may lie off the floor.
  constexpr int kMost = 50;  // percent of the blades' reach
  // The second test reads the contour that the first has just stored, so they can't change places.
  if (extractInner(SplitAtRounds(shroud, input_.blades, *wheel_.space)) &&
      GetShareFollowed(*wheel_.space, *wheel_.shroudContour, shroud,
                       FindFeet(*wheel_.space, *wheel_.shroudContour, input_.blades)) >= kMost)
    return;
  throw misc::krException(3134, L"Could not extract shroud contour");
}

void WheelFinder::ExtractBladeContours(const Meshes& bladesAndFillets) {
  // Blades turned about the axis cover the same radii and heights, so one of a kind is enough for
  // the silhouette.
  silhouette_ = PartitionBladeSilhouette(wheel_.space->GetOrigin(), wheel_.space->GetRotationAxis(),
                                         LeaveOutTurnedCopies(bladesAndFillets, *wheel_.space),
                                         *wheel_.hubContour, kTolerance, true);
  wheel_.bladeSilhouette = silhouette_.outline;
  wheel_.topContour = silhouette_.topContour;
  wheel_.trailContour = krContour::FromPolyLine(silhouette_.trailingEdge);
  wheel_.hubDistance = GetDistances(*wheel_.hubContour, silhouette_.outline.GetPoints());
  // Points on either side of the hub's contour count. An outline without points leaves both values
  // at -1e308 and so ends here, too.
  if (std::max(wheel_.hubDistance.max, -wheel_.hubDistance.min) <
      0.1 * kProfileTolerance * wheel_.hubContour->GetLength())
    throw misc::krException(0, L"The blades of an impeller job must stand out of its hub");
  wheel_.shroudDistance = GetDistances(*wheel_.GetTips(), silhouette_.outline.GetPoints());
}

// Half way up they count as there.
bool WheelFinder::ReachTips(const Meshes& fillets) const {
  // One vertex is enough: at 12 above the hub and 10 from the top it is nearer to the top.
  return std::ranges::any_of(fillets, [&](const auto& fillet) {
    return std::ranges::any_of(std::as_const(*fillet).GetPoints(), [&](const Point& point) {
      return wheel_.hubContour->GetSignedDistance(*wheel_.space, point) >
             std::abs(wheel_.topContour->GetSignedDistance(*wheel_.space, point));
    });
  });
}

// Takes the patches by value, as it drops some and shortens their borders, while Find goes on
// using its own.
std::vector<krWheel::Meshes> WheelFinder::SplitBlades(Patches patches, const Meshes& fillets) const {
  const double radius = input_.toolRadius;
  // Small fillets end not far above the hub.
  const double foot = std::min(0.1 * radius, 0.01 * wheel_.hubDistance.max);
  // With a tool radius of 5 and blades 30 high, foot is the smaller of 0.5 and 0.3.
  const auto isAboveHub = [&](const Point& point) {
    return wheel_.hubContour->GetSignedDistance(*wheel_.space, point) > foot;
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
  const auto isTip = [&](const Point& point) {
    if (isRound) return false;
    const double depth = std::abs(wheel_.topContour->GetSignedDistance(*wheel_.space, point));
    // The height above the hub limits the depth too: with a radius of 5 on a blade 6 high, a point
    // 2 above the hub and 4 from the top would otherwise count as a tip.
    return depth < std::min(radius, wheel_.hubContour->GetSignedDistance(*wheel_.space, point));
  };
  // Round blades get more room: a radius of 5 and a root of 60 give 12 instead of 5.
  std::vector<Meshes> separated =
      GroupPatchesIntoBlades(patches, fillets, *wheel_.space,
                             isRound ? std::max(radius, kThickest * silhouette_.rootLength) : radius, isTip);
  RemoveCrumbs(separated);
  meshtools::SortMeshGroupsAroundAxis(*wheel_.space, separated);
  return separated;
}

void WheelFinder::FindBladeExtensions() {
  const double size = silhouette_.rootLength;
  std::vector<krBladeExtension> extensions(wheel_.separateBlades.size());
  // Each blade fills its own slot, and the results are gathered in a plain loop afterwards, so the
  // threads share no list and the order of the blades stays.
  misc::krParallelForEach({.chunkSize = 1}, extensions, [&](auto& extension, size_t i) {
    Meshes selected;
    // Faces that stay within 5 percent of the root's length from the top contour, such as the
    // tip's, are left out: with a root of 100, those with no vertex further off than 5.
    std::ranges::copy_if(wheel_.separateBlades[i], std::back_inserter(selected), [&](const auto& mesh) {
      return GetLargestDistance(*wheel_.space, *wheel_.topContour, *mesh) > 0.05 * size;
    });
    if (selected.empty()) {
      throw misc::krException(0,
                              L"RotConfSpace::krImpellerAnalysis::FindBladeExtensionsToHub: "
                              L"Multi Blade geometry detection failed");
    }
    extension = CreateBladeExtension(selected, *wheel_.space, *wheel_.hubContour, *wheel_.topContour,
                                     {0.001 * size, 0.01 * size}, input_.contactBasedSlicing);
  });
  for (const krBladeExtension& extension : extensions) {
    // Blades without an extension leave no gap, so the places in bladeExtensions may differ from
    // those in separateBlades.
    if (extension.mesh->GetNumberOfTriangles() == 0) continue;
    wheel_.bladeExtensions.push_back(extension.mesh);
    if (edgeCurves_.empty()) continue;
    for (const auto& edge : extension.sideEdges)
      edgeCurves_.emplace_back(std::vector<Point>{edge.GetStartPoint(), edge.GetEndPoint()});
  }
}

void WheelFinder::FindLids(const Patches& patches) {
  // Written this way round it also turns down a tolerance that is not a number.
  if (!(input_.tolerance > 0)) return;
  // The blades are split here if Find had no need to.
  const std::vector<Meshes> blades =
      wheel_.separateBlades.empty() ? SplitBlades(patches, input_.fillets) : wheel_.separateBlades;
  const krWheel::Contour leadContour = krContour::FromPolyLine(silhouette_.leadingEdge);
  const std::vector<krSilhouetteSide> sides = {{*wheel_.topContour, *wheel_.hubContour},
                                               {*leadContour, *wheel_.trailContour},
                                               {*wheel_.trailContour, *leadContour}};
  std::vector<Meshes> lids(blades.size());
  misc::krParallelForEach({.chunkSize = 1}, blades, [&](const auto& surfaces, size_t i) {
    Patches blade;
    // Patches are told by the identity of their mesh, not by its shape, so grouping has to hand on
    // the same mesh objects.
    std::ranges::copy_if(patches, std::back_inserter(blade), [&](const meshtools::krSurfacePatch& patch) {
      return std::ranges::any_of(surfaces, [&](const auto& mesh) { return mesh.Get() == patch.mesh.Get(); });
    });
    lids[i] = CreateBladeLids(blade, *wheel_.space, sides, input_.tolerance);
  });
  for (const Meshes& blade : lids)
    wheel_.bladeLids.insert(wheel_.bladeLids.end(), blade.begin(), blade.end());
}

void WheelFinder::WriteStockMesh() const {
  // Cleaning the outline and turning it each get half of the tolerance, so 0.1 becomes 0.05 and
  // 0.05.
  const double tolerance = input_.stockMeshTolerance / 2;
  if (tolerance == 0 || input_.stockFileName.IsEmpty()) return;
  cadcam::kr2dPolyLine<double> outline = silhouette_.outline;
  cadcam::kr2dPolyLineCleaner::Clean(outline, tolerance);
  // Cleaning may make the outline cross itself; the full one is used then.
  if (cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(outline)) outline = silhouette_.outline;
  const auto mesh =
      meshtools::RevolveProfileAroundAxis(outline, wheel_.space->GetRotationAxis(), wheel_.space->GetOrigin(),
                                          tolerance, input_.blades.front()->GetUnits(), true);
  // The file is an extra: a krException while writing is noted and the wheel is still returned.
  // Other exceptions pass through.
  try {
    cadcam::WriteResearchMesh(input_.stockFileName, *mesh);
  } catch (const misc::krException& failure) {
    os::WriteDebugOutput(L"The stock mesh was not written: " + failure.GetMessage().Wide() + L"\n");
  }
}

void WheelFinder::Show(const krMultibladeDebugVisualizer& visualizer) const {
  using enum krMultibladeDebugVisualizer::Stage;
  visualizer.ShowMeshes(wheel_.hub, "Hub", InputGeometry);
  visualizer.ShowMeshes(input_.shroud, "Shroud", InputGeometry);
  visualizer.ShowMeshes(input_.blades, "Blades", InputGeometry);
  visualizer.ShowMeshes(input_.fillets, "Fillets", InputGeometry);
  visualizer.ShowMeshes(detected_.bladesWithoutFillets, "BladesWithoutFillets", ProcessedGeometry);
  visualizer.ShowMeshes(detected_.fillets, "Fillets", ProcessedGeometry);
  visualizer.ShowMeshes(wheel_.bladeExtensions, "BladeExtensionsToHub", ProcessedGeometry);
  for (size_t i = 0; i < wheel_.separateBlades.size(); ++i) {
    visualizer.ShowMeshes(wheel_.separateBlades[i], "SeprarateBlades/" + std::to_string(i),
                          ProcessedGeometry);
  }
  for (const auto& curve : edgeCurves_) {
    visualizer.ShowPolyline(curve, "EdgesDist", ProcessedGeometry, true);
  }
  visualizer.ShowContour(wheel_.hubContour, "Floor", ProcessedGeometry2d);
  visualizer.ShowContour(wheel_.shroudContour, "Shroud", ProcessedGeometry2d);
  visualizer.ShowContour(wheel_.topContour, "Top", ProcessedGeometry2d);
  visualizer.ShowContour(wheel_.trailContour, "Trail", ProcessedGeometry2d);
  visualizer.ShowPolyline(silhouette_.outline, "BladeSilhouette", ProcessedGeometry2d, true);
  // The rest computes silhouettes of the stock and of each blade just to show them, so it is left
  // out if nobody looks.
  if (!visualizer.IsShown(ProcessedGeometry2d)) return;
  const Point &origin = wheel_.space->GetOrigin(), &axis = wheel_.space->GetRotationAxis();
  visualizer.ShowPolyline(ComputeMeridianSilhouette(origin, axis, input_.stock, kTolerance),
                          "StockSilhouette", ProcessedGeometry2d, true);
  for (const Meshes& blade : wheel_.bladesWithFillets) {
    const krBladeSilhouette sides =
        PartitionBladeSilhouette(origin, axis, blade, *wheel_.hubContour, kTolerance, true);
    for (const auto& edge : {sides.trailingEdge, sides.leadingEdge})
      visualizer.ShowPolyline(edge, "BladeEdges", ProcessedGeometry2d, true);
  }
}

}  // namespace

krWheel FindWheel(const krImpellerParams& params, krFindWheelInput input, const krFindWheelOptions& options,
                  const krMultibladeDebugVisualizer& visualizer) {
  return WheelFinder(std::move(input)).Find(params, options, visualizer);
}

}  // namespace RotConfSpace
