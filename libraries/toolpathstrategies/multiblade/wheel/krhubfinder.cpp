#include "toolpathstrategies/multiblade/wheel/krhubfinder.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/splitintosmoothregions.h"
#include "toolpathstrategies/multiblade/wheel/floorsurfaces.h"
#include "toolpathstrategies/multiblade/wheel/krautoreversecontourfinder.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;

constexpr int kLeastGain = 2;  // percent of the blades' feet, by which a floor differs from another one
constexpr const wchar_t* kNoAxis = L"Could not detect rotary axis from hub surface";

// Directions are taken over this length at least: lower steps don't count.
bool IsSmooth(const krContour& contour, double reach = 0) {
  const krContour::Elements& elements = contour.GetElements();
  const double cosine = std::cos(kSharpCorner * mathdef::kDegToRad);
  size_t first = 0, last = 0;
  for (size_t i = 1; i < elements.size(); ++i) {
    while (first + 1 < i && elements[i].t - elements[first + 1].t >= reach) ++first;
    last = std::max(last, i + 1);
    while (last < elements.size() && elements[last].t - elements[i].t < reach) ++last;
    if (last == elements.size()) return true;
    if (elements[i].t - elements[first].t < reach) continue;
    const PlanePoint before = elements[i].GetPoint() - elements[first].GetPoint();
    const PlanePoint behind = elements[last].GetPoint() - elements[i].GetPoint();
    if (before.Dot(behind) < cosine * before.Length() * behind.Length()) return false;
  }
  return true;
}

// Against what the floor's contour may miss.
krRange MeasureHeights(const krHub& floor, const meshtools::krMeshPointer& surface) {
  const krRange heights = GetHeights(*floor.space, *floor.contour, {surface});
  const double tolerance = kProfileTolerance * floor.contour->GetLength();
  return {heights.min / tolerance, heights.max / tolerance};
}

distTool::krDistToolMeshPoint MakeSearchTree(meshtools::krMeshes blades, const meshtools::krMeshes& fillets) {
  blades.insert(blades.end(), fillets.begin(), fillets.end());
  return distTool::krDistToolMeshPoint(meshtools::NumberMeshes(blades));
}

// Whether all that the surface has above the floor are ends of blades. They are one face with the rim's side
// where both were turned together.
bool EndsBlades(const meshtools::krMeshPointer& surface, const distTool::krDistToolMeshPoint& toBlades,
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
  return !ends.empty() && std::ranges::all_of(ends, [&](const cadcam::krPointList& end) {
    return std::max(toBlades.GetDistance(end.front()), toBlades.GetDistance(end.back())) < tolerance;
  });
}

// Facets of a coarse mesh miss the axis a little.
bool TurnsAbout(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes) {
  return GetShareAside(space, meshes) < 0.05;
}

// With fillets and a step or a boss, the profile of a whole hub may fit another axis better.
cadcam::krTCylCoordSpace<double> FindAxisOfMostFaces(const meshtools::krMeshes& hub) {
  std::vector<cadcam::krTCylCoordSpace<double>> spaces;
  for (const Point& axis : {Point(0, 0, 1), Point(0, 1, 0), Point(1, 0, 0)})
    spaces.emplace_back(Point(), axis);
  return *std::ranges::min_element(spaces, {}, [&](const auto& space) { return GetShareAside(space, hub); });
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
//
// A border round another axis keeps its radius at two places only. If that axis is off by a hundredth of the
// radius, some tenth of the border still seems to run round: beyond that the hub isn't centred.
bool IsCentred(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes) {
  constexpr double kFarthestOff = 0.01;  // of the surface's size
  constexpr double kLeastRound = 0.1;    // of the borders
  constexpr double kSameRadius = 0.002;  // so little rises from end to end of a chord, by rounded points
  constexpr double kOutwards = 0.9;      // as the sides of a channel lead, whatever the axis: they don't tell
  double length = 0, round = 0, area = 0;
  for (const cadcam::krPointList& border : meshtools::FindBordersOfSmoothRegions(meshes, kSharpCorner)) {
    for (size_t i = 1; i < border.size(); ++i) {
      const double step = Distance(border[i - 1], border[i]);
      const double rise = space.ToCylindrical(border[i]).radius - space.ToCylindrical(border[i - 1]).radius;
      if (std::abs(rise) < kOutwards * step) length += step;
      if (std::abs(rise) < kSameRadius * step) round += step;
    }
  }
  if (round > kLeastRound * length) return true;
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
  return space.ToCylindrical(middle / area).radius < kFarthestOff * GetSize(meshes);
}

// As far as the blades stand on the floor.
double GetLengthOfFeet(const krHub& floor, const krRange& feet) {
  return std::min(feet.max, floor.contour->GetLength()) - std::max(feet.min, 0.0);
}

// Whether more of the blades' feet lies beyond its ends.
bool EndsEarlier(const krHub& later, const krRange& laterFeet, const krHub& floor, const krRange& feet) {
  return GetShareBeyond(*later.contour, laterFeet) >= GetShareBeyond(*floor.contour, feet) + kLeastGain;
}

// The smooth regions of what is left of the hub; given are those of the whole one.
meshtools::krMeshes SplitHub(const krHubParts& parts, const meshtools::krMeshes& regions) {
  return parts.isParted ? meshtools::SplitMeshesIntoSmoothRegions(parts.hub, kSharpCorner) : regions;
}

}  // namespace

krHubFinder::krHubFinder(const krImpellerMachLayerDefParams& layers, Meshes blades, const Meshes& fillets,
                         Options options)
    : layers_(layers),
      blades_(std::move(blades)),
      toBladesAndFillets_(MakeSearchTree(blades_, fillets)),
      options_(options) {}

krHub krHubFinder::Find(const Meshes& surfaces) const {
  const Space space =
      layers_.GetUserDefinedRotaryAxisFlg() ? *DetectRotaryAxis(surfaces) : FindAxisOfMostFaces(surfaces);
  const Meshes regions = meshtools::SplitMeshesIntoSmoothRegions(surfaces, kSharpCorner);
  // With the fillets that came with it, a floor may seem to fit, and be too high.
  krHubParts parts = {surfaces, {}};
  if (!options_.nonRotary) parts = PartFilletsFromHub(surfaces, regions, blades_, toBladesAndFillets_, space);
  std::optional<krHub> hub = FindFloor(parts, regions, space);
  if (!hub && HasRotaryAxis(space, parts.hub) && AreFillets(space, parts.fillets))
    hub = LeaveOutMarks({}, parts, regions, space);
  if (!hub && parts.isParted) {
    parts = {surfaces, {}};  // narrow channels may seem to be fillets throughout
    hub = FindFloor(parts, regions, space);
  }
  if (!hub && !HasRotaryAxis(space, parts.hub)) throw misc::krException(0, kNoAxis);
  hub = LeaveOutMarks(std::move(hub), parts, regions, space);
  if (!hub) throw misc::krException(3135, L"Could not extract hub contour");
  if (!layers_.GetUserDefinedRotaryAxisFlg() && IsFlat(*hub->contour) &&
      !IsCentred(*hub->space, hub->surfaces))
    throw misc::krException(0, kNoAxis);
  hub->fillets = parts.fillets;
  return *hub;
}

// The back of the hub, its bore or a shaft may come with the floor between the blades. Tools are kept off the
// floor by its contour alone, and off what stands out of it by its surfaces.
std::optional<krHub> krHubFinder::FindFloor(const krHubParts& parts, const Meshes& regions,
                                            const Space& space) const {
  const Meshes& hub = parts.hub;
  if (hub.empty()) return {};
  krHub found;
  found.space = DetectRotaryAxis(hub);
  found.surfaces = hub;
  if (ExtractContour(hub, found) && IsFloor(found)) return found;
  const Meshes surfaces = SplitHub(parts, regions);
  for (const Meshes& floor : ListFloors(surfaces, blades_, space)) {
    found.space = DetectRotaryAxis(floor);
    if (!ExtractContour(floor, found)) continue;
    found.collars = FindCollars(found, surfaces);
    if (const std::optional<krHub> longer = GoOn(found, floor, surfaces)) return longer;
    if (IsFloor(found)) return found;
  }
  return {};
}

bool krHubFinder::IsFloor(const krHub& hub) const {
  if (hub.isFromSecondAttempt) return true;  // needn't be a surface of revolution
  if (!IsProfileOfFloor(*hub.space, *hub.contour, hub.surfaces, FindFeet(hub))) return false;
  if (hub.collars.empty()) return true;
  if (!IsSmooth(*hub.contour, hub.highestRim) || !HasRotaryAxis(*hub.space, hub.surfaces)) return false;
  // What runs along the blades is no collar, but the floor itself, or belongs to them.
  const krRange reach = GetReach(*hub.space, *hub.contour, blades_);
  return std::ranges::all_of(hub.collars, [&](const auto& collar) {
    return IsBeside(GetReach(*hub.space, *hub.contour, {collar}, {hub.highestRim, 1e308}), reach);
  });
}

krRange krHubFinder::FindFeet(const krHub& floor) const {
  return RotConfSpace::FindFeet(*floor.space, *floor.contour, blades_);
}

int krHubFinder::GetShareFollowed(const krHub& floor, const krRange& feet, double tolerance) const {
  if (options_.nonRotary) return 100;  // it needn't follow a contour
  return RotConfSpace::GetShareFollowed(*floor.space, *floor.contour, floor.surfaces, feet, tolerance);
}

bool krHubFinder::BearsLittle(const krHub& floor, const krRange& feet) const {
  if (options_.nonRotary || blades_.empty()) return false;
  const double length = GetLengthOfFeet(floor, feet);
  // Blades are mostly no higher than their feet are long. Those of fans are.
  return length < GetSizeOfProfile(*floor.space, blades_) / 2 &&
         length < GetSizeOfFeet(*floor.space, floor.surfaces, blades_) / 2;
}

bool krHubFinder::BearsMore(const krHub& later, const krHub& floor, const krRange& feet) const {
  const krRange laterFeet = FindFeet(later);
  return GetLengthOfFeet(later, laterFeet) > 2 * GetLengthOfFeet(floor, feet) &&
         !EndsEarlier(later, laterFeet, floor, feet);
}

bool krHubFinder::FollowsBetter(const krHub& later, const krHub& floor, const krRange& feet,
                                double feetHeight) const {
  constexpr int kSteps = 100;
  for (int i = 0; i <= kSteps; ++i) {
    const double t = std::lerp(feet.min, feet.max, static_cast<double>(i) / kSteps);
    const krContourElement place = floor.contour->FindT(std::clamp(t, 0.0, floor.contour->GetLength()));
    const Point foot = floor.space->ToCartesian({place.x, place.y, 0});
    // Up to what the earlier contour may miss. The back of a thin disc may fit better than its floor.
    if (std::abs(later.contour->GetSignedDistance(*later.space, foot)) >
        kProfileTolerance * floor.contour->GetLength())
      return false;
  }
  const krRange laterFeet = FindFeet(later);
  if (EndsEarlier(later, laterFeet, floor, feet)) return false;
  // Coarse meshes lie off any profile, and so do feet of fillets: that counts against neither.
  const double tolerance = std::max(feetHeight, later.deviation);
  return GetShareFollowed(later, laterFeet, tolerance) >=
         GetShareFollowed(floor, feet, tolerance) + kLeastGain;
}

std::optional<krHub> krHubFinder::LeaveOutMarks(std::optional<krHub> floor, const krHubParts& parts,
                                                const Meshes& regions, const Space& space) const {
  constexpr double kHighestMark = 0.05;  // as a part of the contour's length
  constexpr int kWhole = 98;             // percent of the blades' feet

  // Of the best floor so far.
  krRange feet;
  bool bearsLittle = false;
  const auto isWhole = [&] {
    feet = FindFeet(*floor);
    bearsLittle = BearsLittle(*floor, feet);
    return !bearsLittle && GetShareFollowed(*floor, feet, parts.feetHeight) >= kWhole;
  };
  if (floor && isWhole()) return floor;
  const Meshes surfaces = SplitHub(parts, regions);
  krHub hub;
  hub.surfaces = parts.hub;
  // In degrees, for marks with soft edges, and 0 for rounds. Facets of a curved floor may turn by more.
  for (const double softCorner : {0, 10, 3}) {
    const bool wantsMore = softCorner > 0 && floor;
    if (wantsMore && !bearsLittle) break;
    const Meshes parted = softCorner > 0 ? meshtools::SplitMeshesIntoSmoothRegions(parts.hub, softCorner)
                                         : SplitAtRounds(parts.hub, blades_, space);
    for (const Meshes& smooth : ListFloors(parted, blades_, space)) {
      hub.space = DetectRotaryAxis(smooth);
      if (!ExtractContour(smooth, hub)) continue;
      const bool isBetter = !floor || (bearsLittle && BearsMore(hub, *floor, feet)) ||
                            (!wantsMore && FollowsBetter(hub, *floor, feet, parts.feetHeight));
      if (!isBetter) continue;
      hub.highestRim = kHighestMark * hub.contour->GetLength();
      hub.collars.clear();
      std::ranges::copy_if(surfaces, std::back_inserter(hub.collars), [&](const auto& surface) {
        return GetHeights(*hub.space, *hub.contour, {surface}).max > hub.highestRim;
      });
      if (!IsFloor(hub)) continue;
      floor = hub;
      if (isWhole()) return floor;
    }
  }
  return floor;
}

misc::krAutoPointer<krHubFinder::Space> krHubFinder::DetectRotaryAxis(const Meshes& hub) const {
  Point origin, axis;
  if (layers_.GetUserDefinedRotaryAxisFlg()) {
    origin = layers_.GetRotaryAxisBasePoint();
    axis = Point(layers_.GetRotaryAxisDirection());
  } else if (const std::optional<Point> found = FindCoordinateRotaryAxis(hub)) {
    axis = *found;
  } else {
    throw misc::krException(0, kNoAxis);
  }
  axis.Normalize();
  return misc::MakeAutoPointer<Space>(origin, axis);
}

bool krHubFinder::HasRotaryAxis(const Space& space, const Meshes& hub) const {
  return layers_.GetUserDefinedRotaryAxisFlg() || TurnsAbout(space, hub);
}

krHubFinder::Meshes krHubFinder::FindCollars(const krHub& floor, const Meshes& surfaces) const {
  const double tolerance = kProfileTolerance * floor.contour->GetLength();
  const auto standsOut = [&](const Point& point) {
    return floor.contour->GetSignedDistance(*floor.space, point) >= tolerance;
  };
  Meshes collars;
  std::ranges::copy_if(surfaces, std::back_inserter(collars), [&](const auto& surface) {
    return MeasureHeights(floor, surface).max >= 1 &&
           !EndsBlades(surface, toBladesAndFillets_, tolerance, standsOut);
  });
  return collars;
}

std::optional<krHub> krHubFinder::GoOn(const krHub& floor, Meshes ownSurfaces, const Meshes& surfaces) const {
  if (floor.collars.empty()) return {};
  for (const auto& surface : surfaces) {
    const krRange heights = MeasureHeights(floor, surface);
    if (heights.min > -1 && heights.max >= 1) ownSurfaces.push_back(surface);
  }
  krHub longer = floor;
  longer.collars = {};
  if (ExtractContour(ownSurfaces, longer) && IsSmooth(*longer.contour) &&
      FindCollars(longer, surfaces).empty() && IsFloor(longer))
    return longer;
  return {};
}

bool krHubFinder::ExtractContour(const Meshes& surfaces, krHub& hub) const {
  const Point &origin = hub.space->GetOrigin(), &axis = hub.space->GetRotationAxis();
  const double tolerance = options_.nonRotary ? 0.1 * kProfileTolerance : kProfileTolerance;
  for (const bool isSecond : {false, true}) {
    if (isSecond && !options_.nonRotary) break;
    krAutoReverseContourFinder::Found found = {{}, options_.reversed};
    if (options_.autoReverse) {
      found = krAutoReverseContourFinder::FindContourAutoReverse(surfaces, blades_, origin, axis, isSecond);
    } else {
      found.profile = ExtractProfileContour(surfaces, origin, axis, {isSecond, options_.reversed});
    }
    if (!found.profile.contour || (!isSecond && !found.profile.Fits(tolerance))) continue;
    hub.contour = found.profile.contour;
    hub.deviation = found.profile.deviation;
    hub.highestRim = kProfileTolerance * hub.contour->GetLength();
    hub.isReversed = found.isReversed;
    hub.isFromSecondAttempt = isSecond;
    return true;
  }
  return false;
}

}  // namespace RotConfSpace
