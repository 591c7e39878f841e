/*
 * Looks through meshes, curves and surfaces and returns hints on what may cause trouble. The
 * overloads for arrays go through AnalyzeAll, which calls the overload for one element and puts
 * kind and place in front of each message. For a trimmed surface, AnalyzeLoop checks every loop by
 * its control points and by places on the curve itself; a mesh that the surface has goes to the
 * overload for meshes. The params supply the tolerance and the units to compare with.
 */
#include "shapedepot/krgeoanalyzer.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/krpointlocation.h"
#include "nurbs/curves/krcurveutils.h"

namespace {

using Hints = krGeoAnalyzer::Hints;
using Params = krGeoAnalyzer::AnalysisParams;
using Polygon = std::vector<cadcam::krTPoint2d<double>>;

// Also added to the tolerance in comparisons of distances, so that a tolerance of 0 still lets
// rounding errors pass.
constexpr double kSamePoint = 1e-12;

const wchar_t* GetName(krGeoAnalyzer::Units units) {
  if (units == measures::krUnitsFactory::Metric) return L"METRIC";
  return units == measures::krUnitsFactory::Inch ? L"INCH" : L"UNKNOWN";
}

// Leaves out a point that equals the one before it.
void Add(Polygon& polygon, const cadcam::krTPoint2d<double>& point) {
  // Measures from the last point kept, not the last one given, so many tiny steps can't vanish
  // altogether: after steps of 0.6e-12 the first point is dropped and the second is kept.
  if (polygon.empty() || Distance(polygon.back(), point) > kSamePoint) polygon.push_back(point);
}

Polygon GetControlPolygon(const krCurve& loop) {
  Polygon polygon;
  // The net holds weighted coordinates. A point with u 2, v 4 and weight 2 lies at (1, 2).
  for (const cadcam::krUVControlPoint& p : loop.GetCurveUVNet())
    Add(polygon, {p.u / p.weight, p.v / p.weight});
  return polygon;
}

// Places along the loop. The control points of round ones lie outside of what they bound.
Polygon GetPlaces(const krCurve& loop) {
  constexpr int kStepsInSpan = 16;
  Polygon places;
  const kit::Curve* const curve = loop.GetInt().GetCurve();
  if (!curve) return places;
  for (const kit::Interval& span : kit::GetSpans(*curve)) {
    // Takes both ends of each span, 17 places in all, and Add drops the start that repeats the end
    // of the span before. Two spans give 33 places if no other neighbours coincide. The end of a
    // closed loop stays, because only neighbours are compared.
    for (int i = 0; i <= kStepsInSpan; ++i) {
      const kit::Point place = kit::Evaluate(*curve, span.low + span.GetLength() * i / kStepsInSpan);
      Add(places, {place.x, place.y});
    }
  }
  return places;
}

// Whether the polygon comes back to its start on the way.
bool HasMultipleLoops(const Polygon& polygon, double tolerance) {
  // A piece ends wherever the polygon is back at its first point, and at the last point in any
  // case. It counts from two steps on, which passes over points that linger near the start. For
  // the places O A B O C D O, pieces end at 3 and 6 with three steps each, so there are two loops.
  // A last piece that doesn't come back counts as well.
  int loops = 0;
  size_t start = 0;
  for (size_t i = 1; i < polygon.size(); ++i) {
    const bool isBack = Distance(polygon[0], polygon[i]) <= tolerance + kSamePoint;
    if (!isBack && i + 1 < polygon.size()) continue;
    if (i - start >= 2) ++loops;
    start = i;
  }
  return loops > 1;
}

// The parameters of a surface. Where it is closed they may go on beyond the border.
class Domain {
 public:
  explicit Domain(const krSurface& surface)
      : low_(surface.GetMinU(), surface.GetMinV()),
        size_(cadcam::krTPoint2d<double>(surface.GetMaxU(), surface.GetMaxV()) - low_),
        wrapsU_(surface.IsPeriodicOnU()),
        wrapsV_(surface.IsPeriodicOnV()) {}

  bool Contains(const cadcam::krTPoint2d<double>& p, double tolerance) const {
    const auto isInside = [&](double value, double size, bool wraps) {
      // A direction that wraps takes every value. Otherwise the tolerance widens both ends: a
      // domain from 2 to 5 with tolerance 0.1 takes 1.9 to 5.1.
      return wraps || (value >= -tolerance && value <= size + tolerance);
    };
    return isInside(p.x - low_.x, size_.x, wrapsU_) && isInside(p.y - low_.y, size_.y, wrapsV_);
  }

 private:
  // Has to stay in this order, as the constructor computes size_ from low_.
  cadcam::krTPoint2d<double> low_, size_;
  bool wrapsU_, wrapsV_;
};

void AnalyzeLoop(const krCurve& loop, const Domain& domain, double tolerance, const misc::krstring& name,
                 Hints& hints) {
  const Polygon polygon = GetControlPolygon(loop), places = GetPlaces(loop);
  const auto add = [&](krGeoAnalyzer::HintType type, const wchar_t* text) {
    hints.push_back({type, name + text});
  };
  // A loop without control points gets this hint and the next one. The branch for too few points
  // also keeps it away from places.front(), which needs at least one place.
  if (polygon.empty())
    add(krGeoAnalyzer::TRIM_LOOP_NO_UV_POINTS,
        L"doesn have any uv control points, you should provide some control points.");
  if (polygon.size() < 3)
    add(krGeoAnalyzer::TRIM_LOOP_TOO_FEW_UV_POINTS,
        L"doesn't have enough uv control points, please provide at least 3 points.");
  else if (Distance(places.front(), places.back()) > tolerance + kSamePoint)
    add(krGeoAnalyzer::TRIM_LOOP_NOT_CLOSED,
        L"uv control points don't define a closed domain.This may cause problems with surface.");
  // Without places neither this test nor the next adds a hint: no piece is counted, and all_of
  // holds for an empty range.
  if (HasMultipleLoops(places, tolerance))
    add(krGeoAnalyzer::TRIM_LOOP_MULTIPLE_LOOPS,
        L"uv control points define multiple loops in uv domain.This may cause problems with surface.");
  if (!std::ranges::all_of(places, [&](const auto& p) { return domain.Contains(p, tolerance); }))
    add(krGeoAnalyzer::TRIM_LOOP_OUTSIDE_DOMAIN,
        L"uv control points are not inside surface's uv domain.This may cause problems with surface.");
}

misc::krstring GetPlace(size_t index, size_t count) {
  // Counts from 1 for the reader, so index 0 of 3 becomes "1 of 3".
  return misc::ToString(index + 1) + L" of " + misc::ToString(count);
}

// Of all elements, which get(i) hands out.
template <class Get>
Hints AnalyzeAll(const wchar_t* kind, size_t count, const Params& params, Get get) {
  // Types stay as they are and only the messages grow: hints of the second of five curves start
  // with "Curve 2 of 5 -> ".
  Hints all;
  for (size_t i = 0; i < count; ++i)
    for (const krGeoAnalyzer::Hint& hint : krGeoAnalyzer::Analyze(get(i), params))
      all.push_back({hint.type, misc::krstring(kind) + L" " + GetPlace(i, count) + L" -> " + hint.message});
  return all;
}

}  // namespace

Hints krGeoAnalyzer::Analyze(const cadcam::krTMesh<double>& mesh, const Params& params) {
  Hints hints;
  // Doesn't end the analysis, so an empty mesh in other units gets both hints.
  if (mesh.GetNumberOfTriangles() == 0) hints.push_back({MESH_EMPTY, L"Mesh is empty (has no triangles)."});
  if (mesh.GetUnits() != params.GetUnits())
    hints.push_back(
        {MESH_UNITS_DIFFER,
         misc::krstring(L"Mesh measurement units is different from reference units.Mesh units is ") +
             GetName(mesh.GetUnits()) + L"." + L"Reference units is " + GetName(params.GetUnits()) + L"."});
  return hints;
}

Hints krGeoAnalyzer::Analyze(const krCurve& curve, const Params& params) {
  if (!curve.GetInt().GetCurve())
    return {{CURVE_NO_CONTROL_POINTS,
             L"Curve doesn't have any 3d euclidean control points, you should provide some control points."}};
  // Curves in other spaces get no hints here. Trimming loops are checked by AnalyzeLoop instead.
  if (curve.GetSpaceModel() != krCurveSpace::euclidean3d) return {};
  Hints hints;
  const double tolerance = params.GetTolerance();
  const std::vector<cadcam::krControlPoint> net = curve.GetCurveNet();
  // Only a gap between the two limits gives a hint. With a tolerance of 0.01, a gap of 0.005 is
  // reported, while one of 0.02 counts as an open curve and one of 0 as closed.
  const double distance = Distance(kit::ToPoint(net.front()), kit::ToPoint(net.back()));
  // krCurve::IsClosed would already pass over gaps as small as the usual tolerance.
  if (distance > kSamePoint && distance <= tolerance + kSamePoint)
    hints.push_back({CURVE_NEARLY_CLOSED,
                     L"Curve is not closed but distance between curve start/end 3d control points is " +
                         misc::ToString(distance, 12, true) + L".This is smaller than closing tolerance (" +
                         misc::ToString(tolerance, 12, true) + L")." +
                         L"Maybe you should provide a closed curve."});
  if (krCurveUtils::HasDuplicatedControlPoints(curve, tolerance))
    hints.push_back(
        {CURVE_DUPLICATED_CONTROL_POINTS,
         L"Curve has duplicated control points in analysis tolerance (" + misc::ToString(tolerance) + L")"});
  return hints;
}

Hints krGeoAnalyzer::Analyze(const krSurface& surface, const Params& params) {
  Hints hints;
  if (surface.IsTrimmed()) {
    const Domain domain(surface);
    const std::vector<krTrimLoop> loops = surface.GetTrimLoops();
    // Outer and inner are told apart by position alone: the first loop is named the outer one.
    for (size_t i = 0; i < loops.size(); ++i)
      AnalyzeLoop(loops[i].GetParameterSpaceLoop(), domain, params.GetTolerance(),
                  L"Surface's trimming loop " + GetPlace(i, loops.size()) +
                      (i == 0 ? L" (Outer loop) " : L" (Inner loop) "),
                  hints);
  }
  // Hints of the mesh follow those of the loops, with their text unchanged.
  if (surface.HasMesh())
    for (const Hint& hint : Analyze(surface.GetMesh(), params)) hints.push_back(hint);
  return hints;
}

Hints krGeoAnalyzer::Analyze(const krMeshArray& meshes, const Params& params) {
  // The return type is spelled out because a plain lambda would return the mesh by value.
  return AnalyzeAll(L"Mesh", meshes.Size(), params,
                    [&](size_t i) -> const auto& { return meshes.GetMesh(i); });
}
Hints krGeoAnalyzer::Analyze(const krCurvArray& curves, const Params& params) {
  return AnalyzeAll(L"Curve", curves.Size(), params, [&](size_t i) { return curves.GetCurve(i); });
}
Hints krGeoAnalyzer::Analyze(const krSurfArray& surfaces, const Params& params) {
  // Places add up in the messages, as in "Surface 2 of 3 -> Surface's trimming loop 1 of 2 (Outer
  // loop) ".
  return AnalyzeAll(L"Surface", surfaces.Size(), params, [&](size_t i) { return surfaces.GetSurface(i); });
}
