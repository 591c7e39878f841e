/*
 * Answers geometric questions about one surface: derivatives, normals, closest points, ray hits,
 * crossings with trim loops and meshes. The surface is a private copy, and Prepare derives from it
 * the parameter range, a bounding box, the list of meshes and the projector. Whatever changes the
 * geometry has to run Prepare afterwards, as the constructor, SetDomain and Rotate do. Tessellate
 * only adds a mesh, so the rest stays valid. Queries in space go through the projector, whose
 * costly parts are built on first use.
 */
#include "nurbs/surfaces/krsurfent.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>

#include "cadcam/intersect/krlinearcintersection.h"
#include "cadcam/mesh/transformmesh.h"
#include "misc/krkrshapedepotexception.h"
#include "nurbs/kit/kitsurfaceprojector.h"
#include "nurbs/kit/kitsurfacerays.h"
#include "nurbs/surfaces/krgeosinthashcodecalculator.h"
#include "nurbs/surfaces/krtessellator.h"

// Made when it is first needed: its samples cost more than most surfaces are asked for.
struct krSurfEnt::Projector {
  explicit Projector(const krSurfaceInt& source) : surface(source) {}
  const kit::SurfaceProjector& Get() {
    // Concurrent callers wait here until one of them has built the projector. If building throws,
    // the flag stays unset and the next call tries again. The rays have a flag of their own, so
    // neither part pays for the other.
    std::call_once(once, [&] { projector.emplace(surface.GetNativeSurface()); });
    return *projector;
  }
  const kit::SurfaceRays& GetRays() {
    std::call_once(onceForRays, [&] { rays.emplace(surface.GetNativeSurface()); });
    return *rays;
  }

  krSurfaceInt surface;  // keeps alive what the projector refers to
  std::once_flag once, onceForRays;
  std::optional<kit::SurfaceProjector> projector;
  std::optional<kit::SurfaceRays> rays;
};

namespace {

std::vector<double> FindCreases(const std::vector<double>& knots, double low, double high) {
  std::vector<double> creases;
  // Leaves out the groups of equal knots at both ends, then steps from one inner group to the
  // next. A group of three or more counts: 0,0,0,0,1,1,1,2,3,3,3,3 gives only 1, where a cubic
  // surface may have a sharp edge.
  const auto end = std::lower_bound(knots.begin(), knots.end(), knots.back());
  for (auto first = std::upper_bound(knots.begin(), end, knots.front()), next = first; first != end;
       first = next) {
    next = std::upper_bound(first, end, *first);
    if (next - first >= 3 && *first != low && *first != high) creases.push_back(*first);
  }
  return creases;
}

std::vector<double> GetControlParameters(const std::vector<double>& knots, int degree) {
  // Dropping degree + 1 knots in all leaves one parameter for each control point. For degree 3,
  // two go at either end: 0,0,0,0,1,2,2,2,2 leaves 0,0,1,2,2 for five points.
  const int skipped = (degree + 1) / 2;
  return {knots.begin() + skipped, knots.end() - (degree + 1 - skipped)};
}

// Loops end at the surface's border; those beyond it go.
void CutTrimLoops(krSurfaceInt& surface, double tolerance) {
  // Needs a trimmed surface, since GetTrimLoops raises 2098 otherwise. Old polygons are dropped
  // because they were made for the wider surface, and new ones are made at the end.
  krSurfaceInt::Loops loops;
  for (krTrimLoopInt loop : surface.GetTrimLoops()) {
    if (loop.GetMaxU() <= surface.GetMinU() || loop.GetMinU() >= surface.GetMaxU() ||
        loop.GetMaxV() <= surface.GetMinV() || loop.GetMinV() >= surface.GetMaxV())
      continue;
    loop.ResetPolygon();
    loops.push_back(loop);
  }
  surface = krSurfaceInt(surface, loops);
  surface.PolygonizeTrimLoops(tolerance);
}

}  // namespace

krSurfEnt::krSurfEnt(const krSurfaceInt& surface, double tolerance)
    : surface_(surface), tolerance_(tolerance) {
  if (!surface.HasSurface()) throw krKRShapeDepotException(2072);
  bool hasPolygons = true;
  // One loop without a polygon is enough to polygonize the surface again. If all have one, they
  // stay, whatever tolerance they were made with. Only the copy changes, not the caller's surface.
  for (size_t i = 0; i < GetTrimLoopCount(); ++i) hasPolygons &= surface.GetTrimLoop(i).IsPolygonValid();
  if (!hasPolygons) surface_.PolygonizeTrimLoops(tolerance);
  Prepare();
}

// Derives everything from surface_ anew. Without it, the projector would go on answering for the
// surface as it was before a change.
void krSurfEnt::Prepare() {
  range_ = {{surface_.GetMinU(), surface_.GetMinV()}, {surface_.GetMaxU(), surface_.GetMaxV()}};
  if (IsTrimmed()) {
    const krTrimLoopInt& outline = surface_.GetTrimLoop(0);
    range_ = {{outline.GetMinU(), outline.GetMinV()}, {outline.GetMaxU(), outline.GetMaxV()}};
  }
  box_ = {};
  // With positive weights a NURBS surface lies within the hull of its control points, so this box
  // encloses it without any evaluation. It may be larger than the surface.
  for (const cadcam::krControlPoint& p : GetNative().net) box_.Extend(kit::ToPoint(p));
  meshes_.clear();
  // Meshes from earlier calls are dropped; only the attached one stays, listed under the tolerance
  // of this object.
  if (surface_.HasMesh()) meshes_.emplace_back(tolerance_, surface_.GetMesh());
  projector_ = misc::MakeAutoPointer<Projector>(surface_);
}

void krSurfEnt::SetDomain(double minU, double minV, double maxU, double maxV) {
  // Works on a copy, so that a range that leaves nothing raises before this object has changed.
  krSurfaceInt narrowed = surface_;
  narrowed.NarrowURange(minU, maxU);
  narrowed.NarrowVRange(minV, maxV);
  if (IsTrimmed()) CutTrimLoops(narrowed, tolerance_);
  // The mesh still covers the old extent, and Prepare would list it again.
  narrowed.SetMesh({});
  surface_ = std::move(narrowed);
  Prepare();
  // Has to follow Prepare, which sets the range of a trimmed surface to its outline; here the
  // whole narrowed domain counts.
  range_ = {{surface_.GetMinU(), surface_.GetMinV()}, {surface_.GetMaxU(), surface_.GetMaxV()}};
}

std::vector<double> krSurfEnt::GetUCreaseKnots() const {
  return FindCreases(GetNative().knotsU, GetMinU(), GetMaxU());
}
std::vector<double> krSurfEnt::GetVCreaseKnots() const {
  return FindCreases(GetNative().knotsV, GetMinV(), GetMaxV());
}
std::vector<double> krSurfEnt::GetUControlParameters() const {
  return GetControlParameters(GetNative().knotsU, GetNative().degreeU);
}
std::vector<double> krSurfEnt::GetVControlParameters() const {
  return GetControlParameters(GetNative().knotsV, GetNative().degreeV);
}

std::vector<misc::krAutoPointer<krCurvEnt>> krSurfEnt::GetTrimLoopCurves() const {
  std::vector<misc::krAutoPointer<krCurvEnt>> curves;
  // An untrimmed surface raises 2098 here, although it has a loop.
  for (const krTrimLoopInt& loop : surface_.GetTrimLoops()) {
    curves.push_back(misc::MakeAutoPointer<krCurvEnt>(loop.GetCurve()));
  }
  return curves;
}

std::vector<krSurfEnt::Point> krSurfEnt::EvaluateDerivatives(unsigned order, double u, double v) const {
  if (order > kit::kMaxOrder) throw krKRShapeDepotException(2043);
  if (std::isnan(u) || std::isnan(v)) throw krKRShapeDepotException(2074);
  kit::SurfaceDerivatives derivatives;
  kit::EvaluateDerivatives(GetNative(), u, v, static_cast<int>(order), kit::Side::Right, kit::Side::Right,
                           derivatives);
  std::vector<Point> result;
  // Sorted by total order, then by the share of v: order 2 gives S, Su, Sv, Suu, Suv, Svv.
  // IntersectRay relies on Su and Sv at 1 and 2.
  for (unsigned sum = 0; sum <= order; ++sum) {
    for (unsigned byV = 0; byV <= sum; ++byV) result.push_back(derivatives[sum - byV][byV]);
  }
  return result;
}

krSurfEnt::Point krSurfEnt::GetNormal(double u, double v) const {
  const kit::Result<Point> normal = kit::GetNormal(GetNative(), u, v);
  if (normal.status != kit::Status::Success) throw krKRShapeDepotException(2042);
  return normal.value;
}

bool krSurfEnt::ContainsPoleInsideTrimLoop() const {
  if (!IsTrimmed()) return false;
  const std::array<bool, 4> poles = FindPoles();
  const auto reaches = [](double loop, double border) { return std::abs(loop - border) <= 1e-12; };
  // The four poles belong to low u, high u, low v and high v. One counts only if the range of the
  // outline reaches that border of the surface.
  return (poles[0] && reaches(GetMinU(), surface_.GetMinU())) ||
         (poles[1] && reaches(GetMaxU(), surface_.GetMaxU())) ||
         (poles[2] && reaches(GetMinV(), surface_.GetMinV())) ||
         (poles[3] && reaches(GetMaxV(), surface_.GetMaxV()));
}

std::pair<double, double> krSurfEnt::GetSampleDensity(double step, bool byMesh) const {
  double countU = static_cast<double>(GetNative().rows), countV = static_cast<double>(GetNative().columns);
  if (byMesh) {
    if (meshes_.empty()) throw krKRShapeDepotException(2017);
    // Samples per unit of parameter: a diagonal of 50 with step 2 gives 25 samples, which over a u
    // range of 10 is a density of 2.5. A range without length gets 1 instead of a division by
    // zero.
    countU = countV = std::ceil(meshes_.back().second->GetBoundingBox().GetDiagonalLength() / step);
  }
  const auto getDensity = [](double count, double length) {
    return std::abs(length) > 1e-12 ? count / length : 1;
  };
  return {getDensity(countU, GetMaxU() - GetMinU()), getDensity(countV, GetMaxV() - GetMinV())};
}

bool krSurfEnt::GetClosestPoint(const Point& point, double distance, double offset, bool anywhere,
                                kit::ParameterPoint& parameters) const {
  // Rejects distant points before the projector has to be built. Written as a negation, it also
  // rejects a distance that is no number.
  if (!(box_.GetSquaredDistance(point) <= distance * distance)) return false;
  const auto accept = [&](const kit::Foot& foot) {
    const Point way = point - foot.point;
    if (!(way.Length() <= distance + 1e-12) || !(anywhere || IsInside({foot.u, foot.v}))) return false;
    const kit::Result<Point> normal = kit::GetNormal(GetNative(), foot.u, foot.v);
    // The cross product measures how far the point lies beside the normal at the foot. With normal
    // (0,0,1) and way (3,0,4) that is 3, so an offset of 1 rejects the foot although it is only 5
    // away. An offset of 0 rejects every foot.
    if (normal.status != kit::Status::Success || !(normal.value.Cross(way).Length() < offset)) return false;
    parameters = {foot.u, foot.v};
    return true;
  };
  const kit::SurfaceProjector& projector = projector_->Get();
  // The parameters passed in are the starting guess. A foot accepted from there ends the search,
  // even if another one is nearer.
  if (accept(projector.Approach(point, parameters.x, parameters.y))) return true;
  const std::vector<kit::Foot> feet = projector.FindFeet(point, distance + 1e-12);
  return std::any_of(feet.begin(), feet.end(), accept);
}

kit::ParameterPoint krSurfEnt::ProjectPoint(const Point& point, double distance) const {
  const std::vector<kit::Foot> feet = projector_->Get().FindFeet(point, distance);
  // Trim loops aren't considered. Without a foot within the distance, the result is a default
  // point and no error.
  return feet.empty() ? kit::ParameterPoint() : kit::ParameterPoint(feet[0].u, feet[0].v);
}

bool krSurfEnt::IntersectRay(const Point& origin, const Point& direction, bool bothWays,
                             kit::ParameterPoint& parameters) const {
  for (const kit::Foot& hit : projector_->GetRays().FindHits(origin, direction)) {
    // Polygons leave the border by up to the tolerance: rays don't slip through between two surfaces.
    const std::vector<Point> ways = EvaluateDerivatives(1, hit.u, hit.v);
    // Turns the tolerance from a length into parameters: 0.01 with a longer derivative of 20
    // becomes 0.0005. Where both derivatives vanish, nothing is added.
    const double scale = std::max(ways[1].Length(), ways[2].Length());
    if (!surface_.IsPointInside(hit.u, hit.v, scale > 0 ? tolerance_ / scale : 0)) continue;
    parameters = {hit.u, hit.v};
    return true;
  }
  // Backwards is tried only when nothing was hit forwards, so a nearer hit behind the origin
  // loses. Passing false ends the recursion.
  return bothWays && IntersectRay(origin, -direction, false, parameters);
}

std::vector<kit::ParameterPoint> krSurfEnt::IntersectSegmentWithTrimLoops(
    const kit::ParameterPoint& start, const kit::ParameterPoint& end) const {
  std::vector<kit::ParameterPoint> crossings;
  const cadcam::kr2dLine<double> segment(start, end);
  cadcam::kr2dBoundingBox<double> box;
  box.SetFromCorners(start, end);
  for (size_t loop = 0; loop < GetTrimLoopCount(); ++loop) {
    const krTrimLoopInt::Polygon& polygon = GetTrimLoopPolygon(loop);
    for (size_t i = 1; i < polygon.size(); ++i) {
      cadcam::kr2dBoundingBox<double> edge;
      edge.SetFromCorners(polygon[i - 1], polygon[i]);
      if (!kr2dBoundingBoxesOverlap(box, edge)) continue;
      for (const auto& record :
           cadcam::krIntersection::IntersectLines({polygon[i - 1], polygon[i]}, segment)) {
        // A segment through a corner of the polygon meets both edges there, and the point is kept
        // once. The crossings follow the loops and their edges, not the segment.
        const bool isKnown = std::any_of(crossings.begin(), crossings.end(), [&](const auto& other) {
          return std::max(std::abs(other.x - record.point.x), std::abs(other.y - record.point.y)) < 1e-12;
        });
        if (!isKnown) crossings.push_back(record.point);
      }
    }
  }
  return crossings;
}

void krSurfEnt::Tessellate(measures::krUnitsFactory::Units units) {
  krTessellator tessellator;
  const krTessellator::Mesh mesh =
      tessellator.GetTessellationFromSurf(krSurface(surface_), tolerance_, units);
  const krTessellator::SurfaceTessellationReport& report = tessellator.GetLastReport();
  if (report.GetErrorCode() == krTessellator::AttachedMesh) {
    throw misc::krException(0, report.GetErrorMessage());
  }
  surface_.SetMesh(mesh);
  // Added at the end: GetSampleDensity takes the latest mesh, while GetTriangulation takes the
  // first that fits.
  meshes_.emplace_back(tolerance_, mesh);
}

krSurfEnt::Mesh krSurfEnt::GetTriangulation(double tolerance) const {
  for (const auto& [meshTolerance, mesh] : meshes_) {
    // Accepts any finer mesh and coarser ones up to just under 2.1 times the tolerance: for 0.01,
    // a mesh made with 0.02 fits and one with 0.022 doesn't. A tolerance of 0 fits none.
    if (std::abs(meshTolerance - tolerance) < 1.1 * tolerance) return mesh;
  }
  throw krKRShapeDepotException(2017);
}

void krSurfEnt::Rotate(const Point& axis, const Point& point, double angle) {
  cadcam::krMatrix<double, 4, 4> matrix;
  matrix.SetRotationAroundAxis(axis.Normalized(), point, angle);
  // Trim loops lie in the parameter plane, so their polygons survive the turn; box, projector and
  // list of meshes don't.
  surface_.Transform(matrix);
  Prepare();
}

misc::krstring krSurfEnt::GetHashKey() const {
  // The tolerance isn't passed on, so it doesn't take part in the key.
  return krGeosIntHashCodeCalculator::GetSurfaceKey(surface_);
}
