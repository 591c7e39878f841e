#include "toolpathstrategies/rotary/flatlands.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "misc/threads/krparallelfor.h"

namespace rotary {
namespace {

using Point = cadcam::krTPoint3d<double>;

// The radii of a triangle that lies on one cone; none for others, and for those near the axis.
std::optional<Band> ClassifyFlatLandTriangle(const Point (&corners)[3], const ConeMeasure& cone,
                                             double tolerance) {
  double radii[6];
  for (int i = 0; i < 3; ++i) radii[i] = cone.GetDistance(corners[i]);
  const auto [lowest, highest] = std::minmax({radii[0], radii[1], radii[2]});
  if (lowest < 10 * tolerance || highest - lowest >= tolerance / 50) return std::nullopt;
  // The sides sag.
  for (int i = 0; i < 3; ++i) radii[3 + i] = cone.GetDistance((corners[i] + corners[(i + 1) % 3]) * 0.5);
  const auto [lower, upper] = std::ranges::minmax(radii);
  if (upper - lower >= 1.1 * tolerance) return std::nullopt;
  return Band{lower, upper};
}

// More triangles than this close a ring around the narrower end of the cone.
double CountRingTriangles(double radius, const FlatLandSettings& settings) {
  const auto [low, high] = settings.axialRange;
  const double slope = mathdef::FastTan(settings.coneAngle);
  const double narrowest =
      radius / mathdef::FastCos(settings.coneAngle) + std::min(slope * low, slope * high);
  const double halfChord = mathdef::SafeAcos(1 - settings.tolerance / narrowest, 1e-10);
  return halfChord > 0 ? 2 * std::ceil(mathdef::kPi / halfChord - 1e-12) : 0;
}

double Snap(const Bands& bands, double radius, double tolerance) {
  for (const Band& band : bands) {
    if (band.lower - tolerance <= radius && radius <= band.upper + tolerance) return band.upper + tolerance;
  }
  return radius;
}

}  // namespace

Bands FindFlatLands(const cadcam::krTMesh<double>& mesh, const FlatLandSettings& settings) {
  const double tolerance = settings.tolerance;
  const ConeMeasure cone(settings.coneAngle, settings.axis);
  constexpr size_t kBlock = 4096;
  std::vector<Bands> blocks((mesh.GetNumberOfTriangles() + kBlock - 1) / kBlock);
  misc::krParallelForEach({}, blocks, [&](Bands& bands, size_t block) {
    const size_t end = std::min((block + 1) * kBlock, mesh.GetNumberOfTriangles());
    for (size_t i = block * kBlock; i < end; ++i) {
      const Point corners[] = {mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                               mesh.GetTrianglePoint(i, 2)};
      if (const auto band = ClassifyFlatLandTriangle(corners, cone, tolerance)) bands.push_back(*band);
    }
  });
  Bands found;
  for (const Bands& block : blocks) found.insert(found.end(), block.begin(), block.end());
  std::ranges::sort(found, {}, &Band::lower);
  Bands lands;
  for (size_t i = 0; i < found.size();) {
    // Bands that come within two tolerances are one face.
    Band land = found[i];
    size_t count = 0;
    for (; i < found.size() && found[i].lower <= land.upper + 2 * tolerance; ++i, ++count) {
      land.upper = std::max(land.upper, found[i].upper);
    }
    land.lower += settings.offset;
    land.upper += settings.offset;
    if (land.upper - land.lower <= 5 * tolerance &&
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
  return std::max(Snap(lands.partLands, radius, tolerance), Snap(lands.stockLands, radius, tolerance));
}

}  // namespace rotary
