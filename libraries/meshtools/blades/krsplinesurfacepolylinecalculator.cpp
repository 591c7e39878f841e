/*
 * Lays polylines along a spline surface at one v, and measures how high arcs rise over the edges
 * of a mesh. A path is followed twice: first at the spline's own u entries, whose bends tell how
 * long the straight pieces may be, then at u values spread by that spacing. The edge measure
 * stands apart from this and works on the mesh alone.
 */
#include "meshtools/blades/krsplinesurfacepolylinecalculator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "cadcam/mesh/kropenmeshutilities.h"
#include "mathdef/krpointdistributor.h"
#include "meshtools/blades/curvechords.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Spacing = cadcam::krPointDistributor::Spacing;

// Caps the chord, so that the step of u worked out from it stays finite however straight the path
// is.
constexpr double kLongest = 1e10;

// The entries on the longest stretch without a gap; the first one of several.
std::vector<double> GetLongestValidRange(const krAbstractSpline& spline, double v) {
  std::vector<double> longest, current;
  for (const double u : spline.GetUEntries()) {
    if (spline.IsEvaluationValid(u, v))
      current.push_back(u);
    else
      current.clear();
    if (current.size() > longest.size()) longest = current;
  }
  return longest;
}

// How far apart u may be at each point.
std::vector<Spacing> GetSpacing(const std::vector<krSphereCenterPoint>& path, double tolerance) {
  std::vector<Spacing> spacing;
  // Only inner points have the two neighbours that show a bend, so fewer than three points give no
  // spacing.
  for (size_t i = 1; i + 1 < path.size(); ++i) {
    const Point &point = path[i].center, &next = path[i + 1].center;
    const double chord = std::min(GetLongestChord(path[i - 1].center, point, next, tolerance), kLongest);
    // The local ratio turns the chord into a step of u: if 0.1 of u covers a distance of 5 and the
    // chord may be 2, the step is 0.04. Coinciding points would divide by zero.
    if (point != next)
      spacing.push_back({path[i].u, (path[i + 1].u - path[i].u) * chord / Distance(point, next)});
  }
  // The outermost corners are often cut short by the ends.
  if (spacing.size() < 2) return spacing;
  spacing.front() = {path.front().u, spacing[1].distance};
  spacing.back() = {path.back().u, spacing[spacing.size() - 2].distance};
  return spacing;
}

}  // namespace

std::vector<krSphereCenterPoint> krSplineSurfacePolylineCalculator::Calculate(const krAbstractSpline& spline,
                                                                              double offset, double v,
                                                                              double tolerance) {
  KR_ASSERT(IsWithinUnit(v));
  const auto follow = [&](const std::vector<double>& us) {
    std::vector<krSphereCenterPoint> path;
    for (const double u : us) {
      if (!spline.IsEvaluationValid(u, v)) continue;
      const krSplinePlace place = spline.EvaluateNormal(u, v);
      path.push_back({u, v, place.point + place.normal * offset, place.normal});
    }
    return path;
  };
  std::vector<krSphereCenterPoint> path = follow(GetLongestValidRange(spline, v));
  const std::vector<Spacing> spacing = GetSpacing(path, tolerance);
  // This also covers an empty path, which has no front or back to read below.
  if (spacing.empty()) return path;
  const double first = std::max(path.front().u, 0.0), last = std::min(path.back().u, 1.0);
  return follow(cadcam::krPointDistributor::DistributePointsScaled(first, last, spacing));
}

double krSplineSurfacePolylineCalculator::CalcMeanEdgeSagitta(const cadcam::krOpenMesh& mesh) {
  double sum = 0;
  size_t count = 0;
  for (const auto edge : mesh.edges()) {
    // Boundary edges and those without a finite radius count with height 0 and so lower the mean.
    ++count;
    if (edge.is_boundary()) continue;
    const auto toPoint = [&](OpenMesh::VertexHandle vertex) {
      return OpenMeshUtils::krOpenMeshUtilities::ToCadcamPoint(mesh, vertex);
    };
    const Point end = toPoint(edge.h0().to()), way = toPoint(edge.h0().from()) - end;
    // Across the edge the surface is taken for an arc through both opposite corners.
    Point sides[2] = {toPoint(edge.h0().next().to()) - end, toPoint(edge.h1().next().to()) - end};
    const Point direction = way.Normalized();
    for (Point& side : sides) side = side - direction * side.Dot(direction);
    const double radius = GetCircleRadius(sides[0], sides[1]);
    if (!std::isfinite(radius)) continue;
    for (const Point& side : sides) {
      // Height of the arc over its chord: radius 5 and a side of 6 give 5 - sqrt(25 - 9) = 1, of
      // which each side adds half.
      sum += (radius - std::sqrt(std::max(0.0, radius * radius - side.SquaredLength() / 4))) / 2;
    }
  }
  return count == 0 ? 0 : sum / static_cast<double>(count);
}

}  // namespace meshtools
