#include "toolpathstrategies/multiblade/wheel/krimpelleranalysis.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "cadcam/stl/krstlwriter.h"
#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/silhouettes/sortmeshgroupsaroundaxis.h"
#include "meshtools/splitintosmoothregions.h"
#include "misc/files/krfilename.h"
#include "misc/threads/krparallelfor.h"
#include "params/krimpellermachlayerdefparams.h"
#include "platform/os/debugoutput.h"
#include "toolpathstrategies/multiblade/wheel/createbladeextension.h"
#include "toolpathstrategies/multiblade/wheel/createbladelid.h"
#include "toolpathstrategies/multiblade/wheel/findbladeedgecurves.h"
#include "toolpathstrategies/multiblade/wheel/findfloorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/grouppatchesintoblades.h"
#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"
#include "toolpathstrategies/multiblade/wheel/partfilletsfromhub.h"
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

constexpr double kTolerance = 1e-12;
constexpr double kHubTolerance = 0.01;  // as a part of its contour's length

constexpr double kSharpCorner = 40;  // degrees

constexpr const wchar_t* kNoAxis = L"Could not detect rotary axis from hub surface";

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

bool IsSmooth(const krContour& contour) {
  const krContour::Elements& elements = contour.GetElements();
  const double cosine = std::cos(kSharpCorner * mathdef::kDegToRad);
  for (size_t i = 2; i < elements.size(); ++i) {
    const PlanePoint before = elements[i - 1].GetPoint() - elements[i - 2].GetPoint();
    const PlanePoint behind = elements[i].GetPoint() - elements[i - 1].GetPoint();
    if (before.Dot(behind) < cosine * before.Length() * behind.Length()) return false;
  }
  return true;
}

krImpellerAnalysis::Range GetDistances(const krContour& contour, const std::vector<PlanePoint>& points) {
  krImpellerAnalysis::Range range = {1e308, -1e308};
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

// How far the meshes reach to the right of the profile.
krImpellerAnalysis::Range GetHeights(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                     const meshtools::krMeshes& meshes) {
  krImpellerAnalysis::Range range = {1e308, -1e308};
  for (const auto& mesh : meshes) {
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const double height = contour.GetSignedDistance(space, point);
      range.min = std::min(range.min, height);
      range.max = std::max(range.max, height);
    }
  }
  return range;
}

// What part of the meshes' length along the profile the other ones have, too.
double GetSharedLength(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                       const meshtools::krMeshes& meshes, const meshtools::krMeshes& others) {
  const auto getStretch = [&](const meshtools::krMeshes& surfaces) {
    krImpellerAnalysis::Range stretch = {1e308, -1e308};
    for (const auto& mesh : surfaces) {
      for (const Point& point : std::as_const(*mesh).GetPoints()) {
        const auto place = space.ToCylindrical(point);
        const double t = contour.GetTAtPoint(place.radius, place.height);
        stretch = {std::min(stretch.min, t), std::max(stretch.max, t)};
      }
    }
    return stretch;
  };
  const auto own = getStretch(meshes), other = getStretch(others);
  return (std::min(own.max, other.max) - std::max(own.min, other.min)) / (own.max - own.min);
}

// The parts of the lines whose points are wanted.
std::vector<cadcam::krPointList> GetStretches(const std::vector<cadcam::krPointList>& lines,
                                              const std::function<bool(const Point&)>& isWanted) {
  std::vector<cadcam::krPointList> stretches;
  for (const cadcam::krPointList& line : lines) {
    bool goesOn = false;
    for (const Point& point : line) {
      const bool wasWanted = std::exchange(goesOn, isWanted(point));
      if (!goesOn) continue;
      if (!wasWanted) stretches.emplace_back();
      stretches.back().push_back(point);
    }
  }
  return stretches;
}

// Whether all that the surface has above the floor are ends of blades. They are one face with the rim's side
// where both were turned together.
bool EndsBlades(const meshtools::krMeshPointer& surface, const krImpellerAnalysis::Meshes& blades,
                double tolerance, const std::function<bool(const Point&)>& isAboveFloor) {
  std::vector<cadcam::krPointList> borders;
  for (const meshtools::krSurfacePatch& patch : meshtools::SplitMeshesIntoPatches({surface})) {
    for (cadcam::krPointList border : patch.borders) {
      border.pop_back();
      const auto onFloor = std::ranges::find_if_not(border, isAboveFloor);
      if (onFloor == border.end()) return false;  // a collar
      std::ranges::rotate(border, onFloor);
      borders.push_back(border);
    }
  }
  const std::vector<cadcam::krPointList> ends = GetStretches(borders, isAboveFloor);
  const distTool::krDistToolMeshPoint toBlades(meshtools::NumberMeshes(blades));
  return !ends.empty() && std::ranges::all_of(ends, [&](const cadcam::krPointList& end) {
    return std::max(toBlades.GetDistance(end.front()), toBlades.GetDistance(end.back())) < tolerance;
  });
}

double GetSize(const krImpellerAnalysis::Meshes& meshes) {
  cadcam::kr3dBoundingBox<double> box;
  for (const auto& mesh : meshes) box.Extend(mesh->GetBoundingBox());
  return box.GetDiagonalLength();
}

// Where fillets reach the tips, bits of the flanks may be left between that are no blades.
void RemoveCrumbs(std::vector<krImpellerAnalysis::Meshes>& blades) {
  double largest = 0;
  for (const auto& blade : blades) largest = std::max(largest, GetSize(blade));
  std::erase_if(blades, [&](const auto& blade) { return GetSize(blade) < 0.1 * largest; });
}

// Whether most normals point to the axis or along it. Facets of a coarse mesh miss it a little.
bool TurnsAbout(const cadcam::krTCylCoordSpace<double>& space, const krImpellerAnalysis::Meshes& meshes) {
  double area = 0, missing = 0;
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                  c = mesh->GetTrianglePoint(i, 2);
      const Point normal = (b - a).Cross(c - a),
                  around = space.GetRotationAxis().Cross((a + b + c) / 3 - space.GetOrigin());
      const double radius = around.Length();
      area += normal.Length();
      if (radius > 0) missing += std::abs(normal.Dot(around)) / radius;
    }
  }
  return missing < 0.05 * area;
}

// Flat floors fit any axis that stands on them.
bool IsFlat(const krContour& contour) {
  double low = 1e308, high = -1e308;
  for (const krContourElement& element : contour.GetElements()) {
    low = std::min(low, element.GetPoint().y);
    high = std::max(high, element.GetPoint().y);
  }
  return high - low < 0.1 * contour.GetLength();
}

// Whether much of the borders runs round the axis, or the surface has its middle there, as between cut-outs.
// Borders round another axis have the same radius at two places only.
bool IsCentred(const cadcam::krTCylCoordSpace<double>& space, const krImpellerAnalysis::Meshes& meshes) {
  double length = 0, round = 0, area = 0;
  for (const cadcam::krPointList& border : meshtools::FindBordersOfSmoothRegions(meshes, kSharpCorner)) {
    for (size_t i = 1; i < border.size(); ++i) {
      const double step = Distance(border[i - 1], border[i]);
      const double rise = space.ToCylindrical(border[i]).radius - space.ToCylindrical(border[i - 1]).radius;
      // The sides of a channel lead outwards whatever the axis.
      if (std::abs(rise) < 0.9 * step) length += step;
      if (std::abs(rise) < 0.002 * step) round += step;
    }
  }
  if (round > 0.1 * length) return true;
  Point middle;
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                  c = mesh->GetTrianglePoint(i, 2);
      const double size = (b - a).Cross(c - a).Length();
      area += size;
      middle += (a + b + c) / 3 * size;
    }
  }
  return space.ToCylindrical(middle / area).radius < 0.01 * GetSize(meshes);
}

void RequireFinite(const krImpellerAnalysisInput& input) {
  for (const auto* meshes : {&input.blades, &input.fillets, &input.hub, &input.shroud, &input.stock}) {
    for (const auto& mesh : *meshes)
      std::ranges::for_each(std::as_const(*mesh).GetPoints(), cadcam::RequireInRange<double>);
  }
}

bool IsStlFile(const misc::krFileName& file) {
  misc::krstring extension = file.GetExtension();
  extension.ToLower();
  return extension == L"stl";
}

}  // namespace

krImpellerAnalysis::krImpellerAnalysis(const krImpellerParams& params, krImpellerAnalysisInput input,
                                       const krImpellerAnalysisOptions& options,
                                       const krMultibladeDebugVisualizer& visualizer) {
  const auto checkAbort = [&] {
    if (input.progress) input.progress->CheckAbort();
  };
  RequireFinite(input);
  using Fillets = krImpellerAnalysisOptions::Fillets;
  Fillets fillets = options.fillets;
  const bool isHubFound = FindHub(params, input, options);
  // Some fillets are so small that the floor fits with them. The second attempt has seen past them.
  if (!isHubFound ||
      (!isHubFromSecondAttempt_ && hubDeviation_ > 0.1 * kHubTolerance * hubContour_->GetLength()))
    PartFillets(params, input, options, isHubFound);
  if (!filletsOfHub_.empty()) {
    if (input.fillets.empty()) fillets = options.filletsOfHub;
    input.fillets = Join(input.fillets, filletsOfHub_);
  }
  hub_ = input.hub;
  if (!params.GetMachLayerDefParams().GetUserDefinedRotaryAxisFlg() && IsFlat(*hubContour_) &&
      !IsCentred(*space_, hub_))
    throw misc::krException(0, kNoAxis);
  if (isHubFromSecondAttempt_) fillets = Fillets::Detected;
  checkAbort();
  const Meshes bladesAndFillets = Join(input.blades, input.fillets);
  ExtractShroudContour(input.shroud, input.blades);

  ExtractBladeContours(bladesAndFillets);
  hasJoinedFillets_ = fillets == Fillets::Joined || (fillets == Fillets::Given && ReachTips(input.fillets));
  if (hasJoinedFillets_) fillets = Fillets::PartOfBlades;
  if (options.findEdgeCurves)
    bladeEdgeCurves_ = FindBladeEdgeCurves(bladesAndFillets, *space_, silhouette_, input.toolRadius);
  checkAbort();

  if (fillets == Fillets::Detected) {
    fillets_ = krFilletDetector::DetectFillets(input.blades, *space_, *hubContour_, *silhouette_.topContour);
    checkAbort();
  }
  const Meshes& bare = fillets_.bladesWithoutFillets;
  const Patches patches = SplitWheelIntoPatches(bare.empty() ? input.blades : bare, *space_);
  std::vector<Meshes> joined;  // with their fillets
  if (fillets != Fillets::PartOfBlades || options.splitBlades || options.findEdges) {
    separatedBlades_ =
        SplitBlades(patches, bare.empty() ? input.fillets : fillets_.fillets, input.toolRadius);
    checkAbort();
    const bool areSame = input.fillets.empty() && bare.empty();
    joined = areSame ? separatedBlades_
                     : SplitBlades(SplitWheelIntoPatches(bladesAndFillets, *space_), {}, input.toolRadius);
    checkAbort();
  }
  bladesWithFillets_ = joined.size() == separatedBlades_.size() ? joined : separatedBlades_;
  if (fillets != Fillets::PartOfBlades) FindBladeExtensionsToHub(input.contactBasedSlicing);
  checkAbort();
  if (options.findEdges) FindBladeEdges(joined);
  FindLids(input, patches);
  checkAbort();

  stockSilhouette_ =
      ComputeMeridianSilhouette(space_->GetOrigin(), space_->GetRotationAxis(), input.stock, kTolerance);
  cadcam::kr2dPolyLineCleaner::Clean(stockSilhouette_, kTolerance);
  WriteStockMesh(input);
  if (!bladeEdgeCurves_.empty()) {
    bladeEdgesDist_ = misc::MakeAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>();
    for (const auto& curve : bladeEdgeCurves_) bladeEdgesDist_->AddPolyLine(curve);
    bladeEdgesDist_->Init();
  }
  Show(input, visualizer);
}

void krImpellerAnalysis::DetectRotaryAxis(const krImpellerParams& params, const Meshes& hub) {
  const krImpellerMachLayerDefParams& layers = params.GetMachLayerDefParams();
  Point origin, axis;
  if (layers.GetUserDefinedRotaryAxisFlg()) {
    origin = layers.GetRotaryAxisBasePoint();
    axis = Point(layers.GetRotaryAxisDirection());
  } else if (const std::optional<Point> found = FindCoordinateRotaryAxis(hub)) {
    axis = *found;
  } else {
    throw misc::krException(0, kNoAxis);
  }
  axis.Normalize();
  space_ = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(origin, axis);
  rotator_ = misc::MakeAutoPointer<collMap::krVirtualRotator>(axis);
}

// The back of the hub, its bore or a shaft may come with the floor between the blades. Tools are kept off the
// floor by its contour alone, and off what stands out of it by its surfaces.
bool krImpellerAnalysis::FindHub(const krImpellerParams& params, const krImpellerAnalysisInput& input,
                                 const krImpellerAnalysisOptions& options) {
  collars_.clear();
  DetectRotaryAxis(params, input.hub);
  if (ExtractHubContour(input, input.hub, options)) return true;
  const Meshes bladesAndFillets = Join(input.blades, input.fillets);
  const Meshes surfaces = meshtools::SplitMeshesIntoSmoothRegions(input.hub, kSharpCorner);
  Meshes floor = FindFloorSurfaces(surfaces, input.blades);
  DetectRotaryAxis(params, floor);
  floor = FindFloorSurfaces(surfaces, input.blades, &*space_);
  DetectRotaryAxis(params, floor);
  const auto getHeights = [&](const auto& surface) {
    const Range heights = GetHeights(*space_, *hubContour_, {surface});
    const double tolerance = kHubTolerance * hubContour_->GetLength();
    return Range{heights.min / tolerance, heights.max / tolerance};
  };
  const auto findCollars = [&] {
    const double tolerance = kHubTolerance * hubContour_->GetLength();
    const auto standsOut = [&](const Point& point) {
      return hubContour_->GetSignedDistance(*space_, point) >= tolerance;
    };
    Meshes collars;
    std::ranges::copy_if(surfaces, std::back_inserter(collars), [&](const auto& surface) {
      return getHeights(surface).max >= 1 && !EndsBlades(surface, bladesAndFillets, tolerance, standsOut);
    });
    return collars;
  };
  // Beside a hollow floor, the face at its end may seem to be next to the blades, too. So may the back that
  // they reach through.
  for (;; floor.pop_back(), DetectRotaryAxis(params, floor)) {
    if (ExtractHubContour(input, floor, options)) {
      const Meshes collars = findCollars();
      if (collars.empty()) return true;
      const auto found = std::tuple(hubContour_, hubDeviation_, isReversed_, isHubFromSecondAttempt_);
      // A cylinder beside a cone, for one, stands out of what the cone would run on to: the floor goes on
      // there.
      Meshes longer = floor;
      for (const auto& surface : surfaces) {
        const Range heights = getHeights(surface);
        if (heights.min > -1 && heights.max >= 1) longer.push_back(surface);
      }
      if (ExtractHubContour(input, longer, options) && IsSmooth(*hubContour_) && findCollars().empty())
        return true;
      std::tie(hubContour_, hubDeviation_, isReversed_, isHubFromSecondAttempt_) = found;
      // Collars stand beside the blades. What runs along them is the floor itself, or the blades.
      const auto standsBeside = [&](const auto& collar) {
        return GetSharedLength(*space_, *hubContour_, input.blades, {collar}) < 0.5;
      };
      if (IsSmooth(*hubContour_) && std::ranges::all_of(collars, standsBeside)) {
        collars_ = collars;
        return HasRotaryAxis(params, input.hub);
      }
    }
    if (floor.size() < 2) return false;
  }
}

bool krImpellerAnalysis::HasRotaryAxis(const krImpellerParams& params, const Meshes& hub) const {
  return params.GetMachLayerDefParams().GetUserDefinedRotaryAxisFlg() || TurnsAbout(*space_, hub);
}

void krImpellerAnalysis::PartFillets(const krImpellerParams& params, krImpellerAnalysisInput& input,
                                     const krImpellerAnalysisOptions& options, bool isHubFound) {
  const krImpellerAnalysis before = *this;
  if (!isHubFound) DetectRotaryAxis(params, input.hub);
  krHubParts parts = PartFilletsFromHub(input.hub, input.blades, input.fillets, *space_);
  if (parts.isParted && !parts.hub.empty()) {
    std::swap(input.hub, parts.hub);
    if (FindHub(params, input, options)) {
      filletsOfHub_ = parts.fillets;
      return;
    }
    std::swap(input.hub, parts.hub);
  }
  *this = before;
  if (isHubFound) return;
  if (!HasRotaryAxis(params, parts.hub)) throw misc::krException(0, kNoAxis);
  throw misc::krException(3135, L"Could not extract hub contour");
}

bool krImpellerAnalysis::ExtractHubContour(const krImpellerAnalysisInput& input, const Meshes& hub,
                                           const krImpellerAnalysisOptions& options) {
  const Point &origin = space_->GetOrigin(), &axis = space_->GetRotationAxis();
  const double tolerance = options.nonRotary ? 0.1 * kHubTolerance : kHubTolerance;
  for (const bool isSecond : {false, true}) {
    if (isSecond && !options.nonRotary) break;
    krAutoReverseContourFinder::Found found = {{}, input.reversed};
    if (input.autoReverse) {
      found = krAutoReverseContourFinder::FindContourAutoReverse(hub, input.blades, origin, axis, isSecond);
    } else {
      found.profile = ExtractProfileContour(hub, origin, axis, {isSecond, input.reversed});
    }
    if (!found.profile.contour || (!isSecond && !found.profile.Fits(tolerance))) continue;
    hubContour_ = found.profile.contour;
    hubDeviation_ = found.profile.deviation;
    isReversed_ = found.isReversed;
    isHubFromSecondAttempt_ = isSecond;
    return true;
  }
  return false;
}

void krImpellerAnalysis::ExtractShroudContour(const Meshes& shroud, const Meshes& blades) {
  if (!HasTriangles(shroud)) return;
  const auto extract = [&](const Meshes& surfaces) {
    const krProfile profile = ExtractProfileContour(surfaces, space_->GetOrigin(), space_->GetRotationAxis(),
                                                    {.reverse = isReversed_});
    if (!profile.Fits(kHubTolerance)) return false;
    const bool runsBack = GetWay(*hubContour_).Dot(GetWay(*profile.contour)) < 0;
    shroudContour_ = runsBack ? krContourUtilities::ReverseContour(profile.contour) : profile.contour;
    return true;
  };
  // Its outer side may come with it, too.
  if (extract(shroud) ||
      (extract(FindFloorSurfaces(meshtools::SplitMeshesIntoSmoothRegions(shroud, kSharpCorner), blades,
                                 &*space_)) &&
       GetHeights(*space_, *shroudContour_, shroud).min > -kHubTolerance * shroudContour_->GetLength())) {
    return;
  }
  throw misc::krException(3134, L"Could not extract shroud contour");
}

void krImpellerAnalysis::ExtractBladeContours(const Meshes& bladesAndFillets) {
  silhouette_ =
      PartitionBladeSilhouette(space_->GetOrigin(), space_->GetRotationAxis(),
                               LeaveOutTurnedCopies(bladesAndFillets, *space_), *hubContour_, kTolerance);
  trailContour_ = krContour::FromPolyLine(silhouette_.trailingEdge);
  hubDistance_ = GetDistances(*hubContour_, silhouette_.outline.GetPoints());
  if (std::max(hubDistance_.max, -hubDistance_.min) < 0.1 * kHubTolerance * hubContour_->GetLength())
    throw misc::krException(0, L"The blades of an impeller job must stand out of its hub");
  const Contour& shroud = shroudContour_ ? shroudContour_ : silhouette_.topContour;
  if (shroud) shroudDistance_ = GetDistances(*shroud, silhouette_.outline.GetPoints());
}

// Half way up they count as there.
bool krImpellerAnalysis::ReachTips(const Meshes& fillets) const {
  return std::ranges::any_of(fillets, [&](const auto& fillet) {
    return std::ranges::any_of(std::as_const(*fillet).GetPoints(), [&](const Point& point) {
      return hubContour_->GetSignedDistance(*space_, point) >
             std::abs(silhouette_.topContour->GetSignedDistance(*space_, point));
    });
  });
}

// Large fillets may leave flanks that end in a corner, or part them. All fillets together may be one surface.
void krImpellerAnalysis::FindBladeEdges(const std::vector<Meshes>& joined) {
  for (const std::vector<Meshes>* blades : {&std::as_const(bladesWithFillets_), &joined}) {
    bladeEdges_ = FindMeridianEdges(*blades, *space_, *hubContour_, silhouette_.rootLength);
    if (!bladeEdges_.empty()) return;
  }
  throw misc::krException(0,
                          L"A blade of an impeller job has no leading or trailing edge between hub and tip");
}

std::vector<krImpellerAnalysis::Meshes> krImpellerAnalysis::SplitBlades(Patches patches,
                                                                        const Meshes& fillets,
                                                                        double radius) const {
  // Small fillets end not far above the hub.
  const double foot = std::min(0.1 * radius, 0.01 * hubDistance_.max);
  const auto isAboveHub = [&](const Point& point) {
    return hubContour_->GetSignedDistance(*space_, point) > foot;
  };
  // Deep in the hub blades may come near to each other, and along it fillets of neighbours may meet: what
  // lies there joins nothing. Faces that end there are no blades of their own.
  std::erase_if(patches, [&](const meshtools::krSurfacePatch& patch) {
    return std::ranges::none_of(std::as_const(*patch.mesh).GetPoints(), isAboveHub);
  });
  for (meshtools::krSurfacePatch& patch : patches) patch.borders = GetStretches(patch.borders, isAboveHub);
  // Between open tips nothing is missing. Blades may be lower than the radius.
  const auto isTip = [&](const Point& point) {
    const double depth = std::abs(silhouette_.topContour->GetSignedDistance(*space_, point));
    return depth < std::min(radius, hubContour_->GetSignedDistance(*space_, point));
  };
  std::vector<Meshes> separated = GroupPatchesIntoBlades(patches, fillets, *space_, radius, isTip);
  RemoveCrumbs(separated);
  meshtools::SortMeshGroupsAroundAxis(*space_, separated);
  return separated;
}

void krImpellerAnalysis::FindBladeExtensionsToHub(bool contactBasedSlicing) {
  const double size = silhouette_.rootLength;
  std::vector<krBladeExtension> extensions(separatedBlades_.size());
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(extensions.size()), [&](int32_t i) {
    Meshes selected;
    std::ranges::copy_if(separatedBlades_[i], std::back_inserter(selected), [&](const auto& mesh) {
      return GetLargestDistance(*space_, *silhouette_.topContour, *mesh) > 0.05 * size;
    });
    if (selected.empty()) {
      throw misc::krException(0,
                              L"RotConfSpace::krImpellerAnalysis::FindBladeExtensionsToHub: "
                              L"Multi Blade geometry detection failed");
    }
    extensions[i] = CreateBladeExtension(selected, *space_, *hubContour_, *silhouette_.topContour,
                                         {0.001 * size, 0.01 * size}, contactBasedSlicing);
  });
  for (const krBladeExtension& extension : extensions) {
    if (extension.mesh->GetNumberOfTriangles() == 0) continue;
    bladeExtensionsToHub_.push_back(extension.mesh);
    if (bladeEdgeCurves_.empty()) continue;
    for (const auto& edge : extension.sideEdges)
      bladeEdgeCurves_.emplace_back(std::vector<Point>{edge.GetStartPoint(), edge.GetEndPoint()});
  }
}

void krImpellerAnalysis::FindLids(const krImpellerAnalysisInput& input, const Patches& patches) {
  if (!(input.tolerance > 0)) return;
  const std::vector<Meshes> blades =
      separatedBlades_.empty() ? SplitBlades(patches, input.fillets, input.toolRadius) : separatedBlades_;
  const Contour leadContour = krContour::FromPolyLine(silhouette_.leadingEdge);
  const std::vector<krSilhouetteSide> sides = {{*silhouette_.topContour, *hubContour_},
                                               {*leadContour, *trailContour_},
                                               {*trailContour_, *leadContour}};
  std::vector<Meshes> lids(blades.size());
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(blades.size()), [&](int32_t i) {
    Patches blade;
    std::ranges::copy_if(patches, std::back_inserter(blade), [&](const meshtools::krSurfacePatch& patch) {
      return std::ranges::any_of(blades[i], [&](const auto& mesh) { return mesh.Get() == patch.mesh.Get(); });
    });
    lids[i] = CreateBladeLids(blade, *space_, sides, input.tolerance);
  });
  for (const Meshes& blade : lids) lids_.insert(lids_.end(), blade.begin(), blade.end());
}

void krImpellerAnalysis::WriteStockMesh(const krImpellerAnalysisInput& input) const {
  const misc::krFileName file(input.stockFileName);
  const double tolerance = input.stockMeshTolerance / 2;
  if (tolerance == 0 || file.GetFullName().IsEmpty()) return;
  // The name comes with the job: it must not name anything but a mesh.
  if (!IsStlFile(file)) {
    os::WriteDebugOutput(L"The stock mesh was not written: its file name does not end in .stl\n");
    return;
  }
  PolyLine outline = silhouette_.outline;
  cadcam::kr2dPolyLineCleaner::Clean(outline, tolerance);
  if (cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(outline)) outline = silhouette_.outline;
  const auto mesh =
      meshtools::RevolveProfileAroundAxis(outline, space_->GetRotationAxis(), space_->GetOrigin(), tolerance,
                                          input.blades.front()->GetUnits(), true);
  cadcam::krSTLWriter::WriteFile(file.GetFullName(), *mesh);
}

void krImpellerAnalysis::Show(const krImpellerAnalysisInput& input,
                              const krMultibladeDebugVisualizer& visualizer) const {
  using enum krMultibladeDebugVisualizer::Stage;
  visualizer.ShowMeshes(input.hub, "Hub", InputGeometry);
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
  visualizer.ShowContour(hubContour_, "Floor", ProcessedGeometry2d);
  visualizer.ShowContour(shroudContour_, "Shroud", ProcessedGeometry2d);
  visualizer.ShowContour(silhouette_.topContour, "Top", ProcessedGeometry2d);
  visualizer.ShowContour(trailContour_, "Trail", ProcessedGeometry2d);
  visualizer.ShowPolyline(stockSilhouette_, "StockSilhouette", ProcessedGeometry2d, true);
  visualizer.ShowPolyline(silhouette_.outline, "BladeSilhouette", ProcessedGeometry2d, true);
  for (const krMeridianEdge& edge : bladeEdges_) {
    visualizer.ShowPolyline(edge.line, "BladeEdges", ProcessedGeometry2d, true);
  }
}

}  // namespace RotConfSpace
