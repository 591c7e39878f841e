#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <memory>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/kropenmeshtraits.h"
#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"
#include "meshtools/revolved/removemeshesoncontoursurface.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Analyzer = krImpellerSilhouetteAnalyzer;

constexpr double kCrease = 30;     // degrees
constexpr double kNoArea = 2e-12;  // twice the area of triangles on one line, up to rounding

krSilhouetteCurve FindRail(Analyzer::Curves& curves, const Analyzer::Space& space, const krContour& contour,
                           const krRailTolerances& tolerances) {
  for (krSilhouetteCurve& curve : curves) Analyzer::RemoveSpikes(curve, tolerances.spike);
  SortCurvesByContourSpan(space, contour, curves);
  if (curves.empty()) return {};
  krSilhouetteCurve& rail = curves.front();
  if (Distance(rail.points.front(), rail.points.back()) < tolerances.join)
    StartClosedPolylineAtLowestT(space, contour, rail.points);
  return std::move(rail);
}

// As the border of a surface's copy does, however that is meshed.
bool LiesOn(const krSilhouetteCurve& curve, const krSilhouetteCurve& rail, double tolerance) {
  const cadcam::kr3dDistCalcPolyLineOpt toRail(cadcam::kr3dPolyLine<double>(rail.points));
  return GetMaxDistanceToPolyLine(toRail, cadcam::kr3dPolyLine<double>(curve.points)) <= tolerance;
}

cadcam::kr3dPolyLine<double> GetWithoutRepeatedPoints(const std::vector<Point>& points) {
  std::vector<Point> kept;
  for (const Point& point : points) {
    if (kept.empty() || Distance(kept.back(), point) > 1e-12) kept.push_back(point);
  }
  return cadcam::kr3dPolyLine<double>(std::move(kept));
}

// Beyond the contour's ends nothing counts: feet of fillets reach far out there.
double GetLengthAlong(const krContour& contour, const Analyzer::Space& space,
                      const meshtools::krMeshes& meshes) {
  double low = 1e308, high = -1e308;
  for (const auto& mesh : meshes) {
    for (const Point& point : mesh->GetPoints()) {
      const auto place = space.ToCylindrical(point);
      const double t = std::clamp(contour.GetTAtPoint(place.radius, place.height), 0.0, contour.GetLength());
      low = std::min(low, t);
      high = std::max(high, t);
    }
  }
  return high - low;
}

double GetDepth(const krContour& top, const Analyzer::Space& space, const cadcam::krTMesh<double>& surface) {
  double depth = 0;
  for (const Point& point : surface.GetPoints())
    depth = std::max(depth, std::abs(top.GetSignedDistance(space, point)));
  return depth;
}

// Where blades are low, whole edges are near to the top, but begin at the floor.
bool LiesAtTop(const cadcam::krTMesh<double>& surface, const Analyzer::Space& space, const krContour& floor,
               const krContour& top) {
  return std::ranges::all_of(surface.GetPoints(), [&](const Point& point) {
    return std::abs(top.GetSignedDistance(space, point)) < std::abs(floor.GetSignedDistance(space, point));
  });
}

// The nearest place of surfaces that come one by one, often hundreds of them. Each part is at least twice as
// large as the next one, so that few are searched, and no triangle is sorted in often.
class GrowingSurface {
 public:
  void Add(const meshtools::krMeshPointer& mesh) {
    Part part{{mesh}, mesh->GetNumberOfTriangles(), nullptr};
    while (!parts_.empty() && parts_.back().size < 2 * part.size) {
      std::ranges::copy(part.meshes, std::back_inserter(parts_.back().meshes));
      parts_.back().size += part.size;
      part = std::move(parts_.back());
      parts_.pop_back();
      part.distance = nullptr;
    }
    parts_.push_back(std::move(part));
  }

  Point FindNormal(const Point& point) {
    double nearest = 1e308;
    Point normal;
    for (Part& part : parts_) {
      if (!part.distance) {
        part.distance = std::make_unique<distTool::krDistToolMeshPoint>(meshtools::NumberMeshes(part.meshes));
      }
      const auto next = part.distance->FindClosest(point);
      // Without any area there is no normal.
      if (next.distance >= nearest || next.normal.Length() <= kNoArea) continue;
      nearest = next.distance;
      normal = next.normal;
    }
    return normal;
  }

 private:
  struct Part {
    meshtools::krMeshes meshes;
    size_t size;  // in triangles
    std::unique_ptr<distTool::krDistToolMeshPoint> distance;
  };
  std::vector<Part> parts_;
};

// Whether the surface faces elsewhere than what lies next to it, but for a quarter of its area.
bool TurnsAway(const cadcam::krTMesh<double>& surface, GrowingSurface& others) {
  const double cosine = std::cos(kCrease * mathdef::kDegToRad);
  double area = 0, aligned = 0;
  for (size_t i = 0; i < surface.GetNumberOfTriangles(); ++i) {
    const Point a = surface.GetTrianglePoint(i, 0), b = surface.GetTrianglePoint(i, 1),
                c = surface.GetTrianglePoint(i, 2);
    const Point normal = (b - a).Cross(c - a), other = others.FindNormal((a + b + c) / 3);
    const double size = normal.Length();
    area += size;
    if (std::abs(normal.Dot(other)) > size * other.Length() * cosine) aligned += size;
  }
  return aligned < 0.25 * area;
}

// The top may be one mesh with the flanks, or several of its own. It may slope, but doesn't go on as the
// flanks do. Parts of the blade's edges can lie on the same contour, but are short.
meshtools::krMeshes RemoveTop(const meshtools::krMeshes& blade, const Analyzer::Space& space,
                              const krContour& floor, const krContour& top) {
  struct Region {
    meshtools::krMeshPointer mesh;
    size_t surface;
    double depth;
  };
  std::vector<Region> regions;
  std::vector<size_t> counts;
  for (size_t i = 0; i < blade.size(); ++i) {
    const meshtools::krMeshes split = meshtools::SplitMeshesIntoSmoothRegions({blade[i]}, kCrease);
    for (const auto& mesh : split) regions.push_back({mesh, i, GetDepth(top, space, *mesh)});
    counts.push_back(split.size());
  }
  // From below: each is compared with the flanks up to there.
  std::ranges::stable_sort(regions, std::greater(), &Region::depth);
  const double length = GetLengthAlong(top, space, blade);
  const auto mayBeTop = [&](const Region& region) {
    return LiesAtTop(*region.mesh, space, floor, top) &&
           (GetLengthAlong(top, space, {region.mesh}) > length / 4 ||
            (counts[region.surface] == 1 &&
             RemoveMeshesOnContourSurface({region.mesh}, space, top, length, 70).empty()));
  };
  GrowingSurface sides;
  std::vector<meshtools::krMeshes> kept(blade.size());
  for (const Region& region : regions) {
    if (mayBeTop(region) && TurnsAway(*region.mesh, sides)) continue;
    sides.Add(region.mesh);
    kept[region.surface].push_back(region.mesh);
  }
  meshtools::krMeshes result;
  for (size_t i = 0; i < blade.size(); ++i) {
    if (kept[i].size() == counts[i]) {
      result.push_back(blade[i]);
    } else if (!kept[i].empty()) {
      result.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(*kept[i].front()));
      for (size_t k = 1; k < kept[i].size(); ++k) result.back()->Append(*kept[i][k]);
    }
  }
  return result;
}

}  // namespace

Analyzer::Rails Analyzer::FindRails(const cadcam::krOpenMesh& mesh, const Space& space,
                                    const krContour& first, const krContour& second,
                                    const krRailTolerances& tolerances, bool leavesOutSharpSeams) {
  ClassifiedCurves curves = ClassifySilhouetteCurves(mesh, space, first, second, tolerances.join,
                                                     30 * mathdef::kDegToRad, leavesOutSharpSeams);
  for (Curves* list : {&curves.first, &curves.second}) {
    while (JoinNearestEnds(*list, curves.others, tolerances.join, tolerances.gapFactor)) continue;
  }
  Rails rails = {FindRail(curves.first, space, first, tolerances),
                 FindRail(curves.second, space, second, tolerances)};
  const auto other = std::find_if(curves.second.begin() + !curves.second.empty(), curves.second.end(),
                                  [&](const krSilhouetteCurve& curve) {
                                    return (curve.IsClosed() || !rails.second.IsClosed()) &&
                                           curve.GetLength() > rails.second.GetLength() / 4 &&
                                           !LiesOn(curve, rails.second, tolerances.spike);
                                  });
  if (other != curves.second.end()) rails.others = other->points[other->points.size() / 2];
  return rails;
}

Analyzer::SwarfRails Analyzer::FindSwarfRails(const meshtools::krMeshes& blade, const Space& space,
                                              const krContour& floor, const krContour& top,
                                              const krContour& trail, const krRailTolerances& tolerances) {
  const auto find = [&](const meshtools::krMeshes& surfaces) {
    SwarfRails result;
    result.surfaces = RemoveMeshesOnContourSurface(surfaces, space, trail, tolerances.join);
    cadcam::krOpenMesh mesh;
    for (const auto& surface : result.surfaces) meshtools::CreateOpenMesh(mesh, *surface);
    // Edges and fillets may be surfaces of their own. So may the root: then the lower rail is a sharp seam.
    Rails rails = FindRails(mesh, space, floor, top, tolerances, true);
    if (rails.first.points.empty() || rails.second.points.empty())
      rails = FindRails(mesh, space, floor, top, tolerances);
    result.lower = GetWithoutRepeatedPoints(rails.first.points);
    result.upper = GetWithoutRepeatedPoints(rails.second.points);
    result.others = rails.others;
    return result;
  };
  const SwarfRails withoutTop = find(RemoveTop(blade, space, floor, top));
  if (!withoutTop.others) return withoutTop;
  // Parts of a fillet at a shroud turn away from the flanks as a top does. But they close nothing: with them
  // the blade ends in a single border.
  const SwarfRails whole = find(blade);
  const bool isOpen = !whole.others && whole.upper.GetLength() > withoutTop.upper.GetLength() / 2;
  return isOpen ? whole : withoutTop;
}

}  // namespace RotConfSpace
