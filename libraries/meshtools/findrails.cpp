/*
 * Finds the two curves along which a blade is bounded, one at each of two contours. FindSwarfRails
 * first strips the surfaces at the top and trail contours, puts the rest into one open mesh and
 * hands that to FindRails. There the silhouette curves are sorted by contour, their ends are
 * joined until nothing more fits, and FindRail takes one curve from each list. The order matters:
 * joining must be finished before a rail is picked, and what is left in the second list afterwards
 * decides whether there are others.
 */
#include <algorithm>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "mathdef/krangles.h"
#include "meshtools/krimpellersilhouetteanalyzer.h"
#include "meshtools/removemeshesoncontoursurface.h"
#include "meshtools/splitintosmoothregions.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Analyzer = krImpellerSilhouetteAnalyzer;

// Moves the rail out of the list but leaves its emptied place in front, which FindRails has to
// skip.
krSilhouetteCurve FindRail(Analyzer::Curves& curves, const Analyzer::Space& space, const krContour& contour,
                           const krRailTolerances& tolerances) {
  // Spikes go first, so that the sort sees the curves without them.
  for (krSilhouetteCurve& curve : curves) Analyzer::RemoveSpikes(curve, tolerances.spike);
  SortCurvesByContourSpan(space, contour, curves);
  if (curves.empty()) return {};
  krSilhouetteCurve& rail = curves.front();
  // Ends nearer than the join tolerance make the rail a closed one, whose start is arbitrary until
  // it is moved to the lowest t.
  if (Distance(rail.points.front(), rail.points.back()) < tolerances.join)
    StartClosedPolylineAtLowestT(space, contour, rail.points);
  return std::move(rail);
}

cadcam::kr3dPolyLine<double> GetWithoutRepeatedPoints(const std::vector<Point>& points) {
  std::vector<Point> kept;
  for (const Point& point : points) {
    // Compares with the last point kept, not the last one read, so many tiny steps can't vanish
    // together: of 0, 0.6e-12 and 1.2e-12 along a line, only the middle one goes.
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
  // Negative, not zero, if the meshes have no points.
  return high - low;
}

double GetHeight(const krContour& floor, const Analyzer::Space& space, const meshtools::krMeshes& blade) {
  double height = 0;
  for (const auto& mesh : blade) {
    for (const Point& point : mesh->GetPoints())
      height = std::max(height, std::abs(floor.GetSignedDistance(space, point)));
  }
  return height;
}

// Where blades are low, whole edges are near to the top, but begin at the floor.
bool LiesAtTop(const cadcam::krTMesh<double>& surface, const Analyzer::Space& space, const krContour& floor,
               const krContour& top) {
  // Every vertex has to be strictly nearer to the top: at 6 from the floor and 4 from the top it
  // passes, at 5 and 5 the whole surface fails.
  return std::ranges::all_of(surface.GetPoints(), [&](const Point& point) {
    return std::abs(top.GetSignedDistance(space, point)) < std::abs(floor.GetSignedDistance(space, point));
  });
}

// The top may be one mesh with the flanks, or several of its own. That of a leaning blade leans, too. Parts
// of the blade's edges can lie on the same contour, but are short.
meshtools::krMeshes RemoveTop(const meshtools::krMeshes& blade, const Analyzer::Space& space,
                              const krContour& floor, const krContour& top) {
  // With a greatest height of 30 over the floor, a region may lie up to 6 from the top contour.
  const double length = GetLengthAlong(top, space, blade), distance = 0.2 * GetHeight(floor, space, blade);
  meshtools::krMeshes kept;
  for (const auto& surface : blade) {
    meshtools::krMeshes regions = meshtools::SplitMeshesIntoSmoothRegions({surface}, 30);
    const bool isWhole = regions.size() == 1;
    // A region goes if it vanishes when tested alone against the top contour, and lies at the top.
    // If it is only a part of its surface, it must also be long: on a blade that spans 80 along
    // the top, one of 20 stays and one of 25 goes.
    const size_t removed = std::erase_if(regions, [&](const meshtools::krMeshPointer& region) {
      return RemoveMeshesOnContourSurface({region}, space, top, distance, 70).empty() &&
             LiesAtTop(*region, space, floor, top) &&
             (isWhole || GetLengthAlong(top, space, {region}) > length / 4);
    });
    // An untouched surface is passed on as it came, not as its regions. One that lost all its
    // regions adds nothing.
    if (removed == 0) {
      kept.push_back(surface);
    } else if (!regions.empty()) {
      kept.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(*regions.front()));
      for (size_t i = 1; i < regions.size(); ++i) kept.back()->Append(*regions[i]);
    }
  }
  return kept;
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
  // Each call empties only the front curve of its list. The others stay behind for the test below.
  Rails rails = {FindRail(curves.first, space, first, tolerances),
                 FindRail(curves.second, space, second, tolerances)};
  // Adds 1 to pass over the curve that was moved out, or 0 if the list is empty.
  rails.hasOthers = std::any_of(curves.second.begin() + !curves.second.empty(), curves.second.end(),
                                [&](const krSilhouetteCurve& curve) {
                                  // An open curve doesn't count beside a closed rail. Beside a
                                  // rail of length 100, a curve must be longer than 25.
                                  return (curve.IsClosed() || !rails.second.IsClosed()) &&
                                         curve.GetLength() > rails.second.GetLength() / 4;
                                });
  return rails;
}

Analyzer::SwarfRails Analyzer::FindSwarfRails(const meshtools::krMeshes& blade, const Space& space,
                                              const krContour& floor, const krContour& top,
                                              const krContour& trail, const krRailTolerances& tolerances) {
  SwarfRails result;
  result.surfaces = RemoveTop(blade, space, floor, top);
  result.surfaces = RemoveMeshesOnContourSurface(result.surfaces, space, trail, tolerances.join);
  cadcam::krOpenMesh mesh;
  for (const auto& surface : result.surfaces) meshtools::CreateOpenMesh(mesh, *surface);
  // Edges and fillets may be surfaces of their own. So may the root: then the lower rail is a sharp seam.
  Rails rails = FindRails(mesh, space, floor, top, tolerances, true);
  // If either rail is missing, both are sought again, so the two rails and hasOthers come from the
  // same run.
  if (rails.first.points.empty() || rails.second.points.empty())
    rails = FindRails(mesh, space, floor, top, tolerances);
  result.lower = GetWithoutRepeatedPoints(rails.first.points);
  result.upper = GetWithoutRepeatedPoints(rails.second.points);
  result.hasOthers = rails.hasOthers;
  return result;
}

}  // namespace RotConfSpace
