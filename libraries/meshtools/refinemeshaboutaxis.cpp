/*
 * Splits triangles until no edge, seen along an axis, turns by more than the angle the tolerance
 * allows. Corners are projected to the plane across the axis, and the edge test looks at these
 * plane points alone. Refine cuts a triangle at the middles of its long edges and calls itself on
 * the parts until Add can store them. Middles are kept by edge, so neighbours get the same point.
 */
#include "meshtools/refinemeshaboutaxis.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krindextable.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/orientmesh.h"

namespace meshtools {
namespace {

using Mesh = cadcam::krTMesh<double>;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Triangle = cadcam::krTTriangle<double>;

PlanePoint SeeAlongAxis(const cadcam::krTCylCoordSpace<double>& space, const Point& point) {
  const Point offset = point - space.GetOrigin();
  return {offset.Dot(space.GetZeroDegreeVector()), offset.Dot(space.Get90DegreeVector())};
}

// A chord strays from an arc of radius r by r * (1 - cos(angle / 2)), which gives the greatest
// angle. For a radius of 10 and a tolerance of 0.1 it is 2 * acos(0.99), about 16 degrees.
bool IsShort(const PlanePoint& p, const PlanePoint& q, double tolerance) {
  const double inner = std::min(p.Length(), q.Length());
  if (std::max(p.Length(), q.Length()) < tolerance) return true;
  const double angle = std::atan2(std::abs(p.Cross(q)), p.Dot(q));
  // An end within the tolerance of the axis raises the limit to half a turn, so the edge is short
  // at any angle. That ends the halving of edges that run through the axis.
  return angle <= 2 * mathdef::SafeAcos(1 - tolerance / std::max(inner, tolerance)) + 1e-12;
}

class Refiner {
 public:
  Refiner(std::vector<Point> points, const cadcam::krTCylCoordSpace<double>& space, double tolerance)
      : points_(std::move(points)),
        firstMiddle_(points_.size()),
        tolerance_(tolerance),
        middles_(points_.size()) {
    for (const Point& point : points_) across_.push_back(SeeAlongAxis(space, point));
  }

  void Refine(uint32_t a, uint32_t b, uint32_t c);
  Mesh GetMesh(measures::krUnitsFactory::Units units) {
    return Mesh(std::move(points_), std::move(triangles_), units);
  }

 private:
  bool IsShort(uint32_t a, uint32_t b) const {
    return meshtools::IsShort(across_[a], across_[b], tolerance_);
  }
  uint32_t GetMiddle(uint32_t a, uint32_t b);
  void Add(uint32_t a, uint32_t b, uint32_t c);

  std::vector<Point> points_;
  std::vector<PlanePoint> across_;
  std::vector<Triangle> triangles_;
  // Point i from here on is the middle of halved_[i - firstMiddle_]. The initializer reads the
  // size of points_, which must therefore be declared earlier.
  const size_t firstMiddle_;
  std::vector<std::pair<uint32_t, uint32_t>> halved_;  // the edges whose middles were added
  const double tolerance_;
  cadcam::krIndexTable middles_;
};

uint32_t Refiner::GetMiddle(uint32_t a, uint32_t b) {
  // Neighbours may name a shared edge from either end, so the smaller number goes first.
  const std::pair<uint32_t, uint32_t> edge = std::minmax(a, b);
  const auto added = static_cast<uint32_t>(points_.size());
  const uint32_t found = middles_.FindOrInsert(cadcam::krIndexTable::Hash({edge.first, edge.second}), added,
                                               [&](uint32_t i) { return halved_[i - firstMiddle_] == edge; });
  if (found == added) {
    halved_.push_back(edge);
    points_.push_back((points_[a] + points_[b]) / 2);
    // The projection is linear, so the middle needs no new one. across_ must grow in step with
    // points_.
    across_.push_back((across_[a] + across_[b]) / 2);
  }
  return found;
}

void Refiner::Add(uint32_t a, uint32_t b, uint32_t c) {
  constexpr size_t kMostTriangles = 50'000'000;
  if (triangles_.size() >= kMostTriangles) throw misc::krException(0, L"The tolerance is too small");
  triangles_.emplace_back(a, b, c, cadcam::GetFaceNormal(points_[a], points_[b], points_[c]));
}

// Whether an edge is halved depends on the edge alone, so that both its triangles do the same.
void Refiner::Refine(uint32_t a, uint32_t b, uint32_t c) {
  const int halved = !IsShort(a, b) + !IsShort(b, c) + !IsShort(c, a);
  if (halved == 0) return Add(a, b, c);
  const auto turn = [&] {
    const uint32_t first = a;
    a = b;
    b = c;
    c = first;
  };
  if (halved == 1) {
    while (IsShort(a, b)) turn();
    const uint32_t middle = GetMiddle(a, b);
    Refine(a, middle, c);
    Refine(middle, b, c);
    return;
  }
  while (halved == 2 && !IsShort(c, a)) turn();
  // Either all edges are long here or only ca is short. In the second case cutting off corner b
  // leaves a, ab, bc and c, which are parted along the shorter diagonal. That new edge can be long
  // itself, so the parts are refined again.
  const uint32_t ab = GetMiddle(a, b), bc = GetMiddle(b, c);
  Refine(ab, b, bc);
  if (halved == 3) {
    const uint32_t ca = GetMiddle(c, a);
    Refine(a, ab, ca);
    Refine(ab, bc, ca);
    Refine(ca, bc, c);
  } else if (SquaredDistance(points_[a], points_[bc]) < SquaredDistance(points_[ab], points_[c])) {
    Refine(a, ab, bc);
    Refine(a, bc, c);
  } else {
    Refine(a, ab, c);
    Refine(ab, bc, c);
  }
}

}  // namespace

Mesh RefineMeshAboutAxis(Mesh mesh, const Point& axisDirection, const Point& axisPoint, double tolerance) {
  if (!(tolerance > 0))
    throw misc::krException(0, L"meshtools::RefineMeshAboutAxis: The tolerance must be positive");
  const cadcam::krTCylCoordSpace<double> space(axisPoint, axisDirection.Normalized());
  // Middles are looked up by corner numbers, so equal points must become one first, or neighbours
  // would each add their own.
  mesh = MendMesh(std::move(mesh));
  Refiner refiner(std::as_const(mesh).GetPoints(), space, tolerance);
  for (const Triangle& triangle : std::as_const(mesh).GetTriangles()) {
    const auto& [a, b, c] = triangle.vertices;
    refiner.Refine(a, b, c);
  }
  return refiner.GetMesh(mesh.GetUnits());
}

bool NeedsRefiningAboutAxis(const Mesh& mesh, const Point& axisDirection, const Point& axisPoint,
                            double tolerance) {
  const cadcam::krTCylCoordSpace<double> space(axisPoint, axisDirection.Normalized());
  std::vector<PlanePoint> across;
  across.reserve(mesh.GetPoints().size());
  for (const Point& point : mesh.GetPoints()) across.push_back(SeeAlongAxis(space, point));
  return std::ranges::any_of(mesh.GetTriangles(), [&](const Triangle& triangle) {
    const auto& [a, b, c] = triangle.vertices;
    // Must come before the lookups, which use the corner numbers as indices.
    cadcam::RequireCorners(triangle.vertices, across.size());
    return !IsShort(across[a], across[b], tolerance) || !IsShort(across[b], across[c], tolerance) ||
           !IsShort(across[c], across[a], tolerance);
  });
}

}  // namespace meshtools
