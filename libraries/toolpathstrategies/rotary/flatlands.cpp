/*
 * Finds the radii on which layers should lie, and moves given radii onto them. Triangles are
 * classified one by one in parallel, as bands of radii for round faces or as distances for flat
 * ones. Bands are then sorted and merged, and stay if they are narrow and have enough triangles to
 * close a ring. Flat distances are merely sorted, which the search in RaiseRadiusToFlats() depends
 * on.
 */
#include "toolpathstrategies/rotary/flatlands.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "misc/threads/krparallelfor.h"

namespace rotary {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr double kWidestLand = 5;  // in tolerances

// Whether the corners lie on a round face a little beside the axis: their radii change evenly on the way
// round it then, and not along it.
bool IsBesideAxis(const Point (&corners)[3], const double* radii, const Axis& axis, double tolerance) {
  // The way to the side is scaled by the distance from the axis, which the comparisons below make
  // up for. On a face whose centre is off by e, the radius changes by about e / r per unit of that
  // way. So the first test limits e to 2.5 tolerances, and the radii all round to a range of 5,
  // the widest land. The second test wants the middle corner on the line between the outer two. It
  // fails if the corners have no extent to the side.
  const Point way = (corners[0] + corners[1] + corners[2]) / 3 - axis.base;
  const Point outwards = way - axis.direction * way.Dot(axis.direction);
  const Point aside = axis.direction.Cross(outwards);
  cadcam::krTPoint2d<double> places[3];  // to the side, and the radius
  for (int i = 0; i < 3; ++i) places[i] = {aside.Dot(corners[i] - axis.base), radii[i]};
  std::ranges::sort(places);
  const auto across = places[2] - places[0], middle = places[1] - places[0];
  return std::abs(across.y) * outwards.SquaredLength() <= kWidestLand / 2 * tolerance * across.x &&
         std::abs(middle.Cross(across)) < tolerance / 50 * across.x;
}

// The radii of a triangle that lies on one cone; none for others, and for those near the axis.
std::optional<Band> ClassifyFlatLandTriangle(const Point (&corners)[3], const ConeMeasure& cone,
                                             const Axis& axis, double tolerance) {
  double radii[6];
  for (int i = 0; i < 3; ++i) radii[i] = cone.GetDistance(corners[i]);
  const auto [lowest, highest] = std::minmax({radii[0], radii[1], radii[2]});
  // So close to the axis a tolerance is too large a share of the radius to tell faces apart.
  if (lowest < 10 * tolerance) return std::nullopt;
  // Corners on one cone pass at once; with a tolerance of 0.01 their radii differ by less than
  // 0.0002.
  if (highest - lowest >= tolerance / 50 && !IsBesideAxis(corners, radii, axis, tolerance))
    return std::nullopt;
  // The sides sag.
  for (int i = 0; i < 3; ++i) radii[3 + i] = cone.GetDistance((corners[i] + corners[(i + 1) % 3]) * 0.5);
  // The middle of a chord lies nearer to the axis than its ends. On a radius of 50 a side 2 wide
  // sags by 0.01, giving a band from 49.99 to 50. With a tolerance of 0.01, a sag of 0.011 or more
  // is too coarse for a round face.
  const auto [lower, upper] = std::ranges::minmax(radii);
  if (upper - lower >= 1.1 * tolerance) return std::nullopt;
  return Band{lower, upper};
}

// The distance of a triangle's plane from the axis; none where it doesn't run along the axis, and for those
// that are narrow enough to stand for an arc.
std::optional<double> GetFlatDistance(const Point (&corners)[3], const Axis& axis, double tolerance) {
  const Point normal = cadcam::GetFaceNormal(corners[0], corners[1], corners[2]);
  const Point across = normal - axis.direction * normal.Dot(axis.direction);
  // Written as a negation, so that triangles without a normal are turned away before it is
  // normalized.
  if (!(across.SquaredLength() > 0.9 * normal.SquaredLength())) return {};
  const Point outwards = across.Normalized(), aside = axis.direction.Cross(outwards);
  Band distances{1e300, -1e300}, sides = distances;
  for (const Point& corner : corners) {
    const Point way = corner - axis.base;
    const double distance = way.Dot(outwards), side = way.Dot(aside);
    distances = {std::min(distances.lower, distance), std::max(distances.upper, distance)};
    sides = {std::min(sides.lower, side), std::max(sides.upper, side)};
  }
  const double width = sides.upper - sides.lower, distance = distances.upper;
  // A plane whose normal points towards the axis has a negative distance and drops out here as
  // well.
  if (distance < 10 * tolerance || distance - distances.lower >= tolerance / 50) return {};
  // At a distance of 20 with a tolerance of 0.01, triangles narrower than about 1.26 are taken for
  // chords.
  if (width * width < 8 * distance * tolerance) return {};
  return distance;
}

// What find(corners) tells of the triangles, in their order.
template <class Item, class Function>
std::vector<Item> FindInTriangles(const cadcam::krTMesh<double>& mesh, const Function& find) {
  constexpr size_t kBlock = 4096;
  // Blocks are rounded up: 10000 triangles make three, and the last one ends early. With a list
  // for each block the threads share nothing, and joining the lists in order gives the same result
  // however the work was spread.
  std::vector<std::vector<Item>> blocks((mesh.GetNumberOfTriangles() + kBlock - 1) / kBlock);
  misc::krParallelForEach({}, blocks, [&](std::vector<Item>& items, size_t block) {
    const size_t end = std::min((block + 1) * kBlock, mesh.GetNumberOfTriangles());
    for (size_t i = block * kBlock; i < end; ++i) {
      const Point corners[] = {mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                               mesh.GetTrianglePoint(i, 2)};
      if (const std::optional<Item> item = find(corners)) items.push_back(*item);
    }
  });
  std::vector<Item> found;
  for (const std::vector<Item>& items : blocks) found.insert(found.end(), items.begin(), items.end());
  return found;
}

// More triangles than this close a ring around the narrower end of the cone.
double CountRingTriangles(double radius, const FlatLandSettings& settings) {
  const auto [low, high] = settings.axialRange;
  const double slope = mathdef::FastTan(settings.coneAngle);
  // The narrower end needs the fewest chords, so it sets the lowest bar.
  const double narrowest =
      radius / mathdef::FastCos(settings.coneAngle) + std::min(slope * low, slope * high);
  const double halfChord = mathdef::SafeAcos(1 - settings.tolerance / narrowest, 1e-10);
  // Two triangles stand on each chord. For a radius of 50 and a tolerance of 0.01 half a chord
  // spans 0.02 radians, which makes 158 chords and 316 triangles. The small subtraction keeps a
  // quotient that is whole but for rounding from going up by one. If the angle is zero, a single
  // triangle is enough.
  return halfChord > 0 ? 2 * std::ceil(mathdef::kPi / halfChord - 1e-12) : 0;
}

double Snap(const Bands& bands, double radius, double tolerance) {
  for (const Band& band : bands) {
    // For a band from 49.99 to 50 and a tolerance of 0.01, a radius of 49.985 becomes 50.01. Bands
    // come from the outside in, so the outermost that fits wins.
    if (band.lower - tolerance <= radius && radius <= band.upper + tolerance) return band.upper + tolerance;
  }
  return radius;
}

}  // namespace

Bands FindFlatLands(const cadcam::krTMesh<double>& mesh, const FlatLandSettings& settings) {
  const double tolerance = settings.tolerance;
  const ConeMeasure cone(settings.coneAngle, settings.axis);
  Bands found = FindInTriangles<Band>(mesh, [&](const auto& corners) {
    return ClassifyFlatLandTriangle(corners, cone, settings.axis, tolerance);
  });
  std::ranges::sort(found, {}, &Band::lower);
  Bands lands;
  for (size_t i = 0; i < found.size();) {
    // Bands that come within two tolerances are one face.
    Band land = found[i];
    size_t count = 0;
    // The first band meets its own condition, so the outer loop moves on. With a tolerance of
    // 0.01, bands of 49.99 to 50 and 50.015 to 50.02 merge into one of 49.99 to 50.02. A slight
    // taper can chain many bands together; the group is then too wide and is dropped as a whole.
    for (; i < found.size() && found[i].lower <= land.upper + 2 * tolerance; ++i, ++count) {
      land.upper = std::max(land.upper, found[i].upper);
    }
    land.lower += settings.offset;
    land.upper += settings.offset;
    if (land.upper - land.lower <= kWidestLand * tolerance &&
        static_cast<double>(count) > CountRingTriangles(land.lower, settings)) {
      lands.push_back(land);
    }
  }
  std::ranges::reverse(lands);
  return lands;
}

FlatLands CalculateFlatLandsDescending(const krRotaryConfig& config) {
  const auto find = [&](const auto& mesh, const krRotaryConfig::Range& range, double offset) {
    return FindFlatLands(*mesh, {config.axis, range, offset, config.coneAngle, config.cutTolerance});
  };
  FlatLands lands;
  lands.partLands = find(config.partMesh, config.partAxialRange, config.wallStockToLeave);
  if (config.useStock)
    lands.stockLands = find(config.stockMesh, config.stockAxialRange, config.stockTolerance);
  return lands;
}

double SnapRadiusToFlatLands(const FlatLands& lands, double radius, double tolerance) {
  // Snap() returns the radius itself or a larger one, so the maximum prefers whichever land moves
  // it outwards.
  return std::max(Snap(lands.partLands, radius, tolerance), Snap(lands.stockLands, radius, tolerance));
}

std::vector<double> FindFlats(const cadcam::krTMesh<double>& mesh, const FlatLandSettings& settings) {
  if (settings.coneAngle != 0) return {};
  std::vector<double> flats = FindInTriangles<double>(
      mesh, [&](const auto& corners) { return GetFlatDistance(corners, settings.axis, settings.tolerance); });
  for (double& distance : flats) distance += settings.offset;
  std::ranges::sort(flats);
  return flats;
}

double RaiseRadiusToFlats(const std::vector<double>& flats, double radius, double tolerance) {
  // The flats must be rising. For flats at 10 and 12 and a tolerance of 0.01, a radius of 11.995
  // finds 12 and is raised to it. A radius of 11 finds 10, which is lower, and stays.
  const auto next = std::ranges::upper_bound(flats, radius + tolerance);
  return next == flats.begin() ? radius : std::max(radius, *std::prev(next));
}

}  // namespace rotary
