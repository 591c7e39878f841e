/*
 * Turns flat contours in space into a triangle mesh. Plane fits a plane to all contours together,
 * and Face projects each contour onto it, cleans it and keeps its points in space beside the
 * projected ones. Once all contours are in, their nesting tells outlines from holes, and each
 * region is triangulated in the plane. The triangles are indices that hold for the points in space
 * as well, so no point has to be mapped back. Contours that leave the plane or cross themselves
 * raise.
 */
#include "cadcam/shapes/krplanarpolygonmesher.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/mesh/updatefacenormals.h"
#include "cadcam/shapes/triangulateregion.h"

namespace cadcam::krPlanarPolygonMesher {
namespace {

using Point3d = krTPoint3d<double>;
using Points3d = std::vector<Point3d>;
using PlanePoint = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Loop = std::vector<uint32_t>;

// The two axes and the normal are perpendicular, of length 1 and right-handed, so lengths and
// angles in the plane are those in space.
class Plane {
 public:
  // The plane through the first point by x, y and z, the farthest one from there, and the farthest one from
  // the line between them.
  Plane(const std::vector<Points3d>& contours, double tolerance) : tolerance_(tolerance) {
    Points3d points;
    for (const Points3d& contour : contours) points.insert(points.end(), contour.begin(), contour.end());
    if (points.empty()) throw krcadcamException(2190);
    const auto findFarthest = [&](const auto& getDistance) {
      return *std::max_element(points.begin(), points.end(), [&](const Point3d& a, const Point3d& b) {
        return getDistance(a) < getDistance(b);
      });
    };
    origin_ = *std::min_element(points.begin(), points.end());
    // Points far apart make the normal steady; three neighbours nearly on one line could tilt it
    // with the smallest error.
    const Point3d second = findFarthest([&](const Point3d& p) { return SquaredDistance(p, origin_); });
    const kr3dLine<double> axis(origin_, second);
    const Point3d third =
        findFarthest([&](const Point3d& p) { return krMinSquaredDistance::CalculateTo3dLine(p, axis); });
    x_ = (second - origin_).Normalized();
    normal_ = (second - origin_).Cross(third - origin_).Normalized();
    y_ = normal_.Cross(x_);
    // Swapping the axes along with the sign keeps the system right-handed. The normal then never
    // points down, so counter-clockwise in a plane that isn't upright is counter-clockwise seen
    // from above.
    if (normal_.z < 0) {
      std::swap(x_, y_);
      normal_ = -normal_;
    }
  }

  PlanePoint Project(const Point3d& p) const {
    const Point3d offset = p - origin_;
    // The distance is measured from the plane through the three chosen points; one equal to the
    // tolerance still passes.
    if (std::abs(offset.Dot(normal_)) > tolerance_) {
      throw misc::krException(0, L"Given points are not in one plane.");
    }
    return {offset.Dot(x_), offset.Dot(y_)};
  }

 private:
  const double tolerance_;
  Point3d origin_, x_, y_, normal_;
};

bool CrossesItself(const PolyLine& polyline) {
  return kr2dSelfIntersectionChecker::HasSelfIntersections(polyline);
}

// Thin contours collapse, and some cross themselves without the points that they lose.
PolyLine Simplify(const PolyLine& polyline) {
  PolyLine simple = kr2dPolyLineUtils::Simplify(polyline, 0.01);
  return simple.IsClosed() && !CrossesItself(simple) ? simple : polyline;
}

// The contours without points that repeat or are left out.
struct Face {
  // An index means the same vertex in points and projected, and the same contour in loops and
  // polylines. Points of all contours share one numbering.
  Points3d points;
  std::vector<PlanePoint> projected;
  std::vector<Loop> loops;  // indices of points
  std::vector<PolyLine> polylines;

  void AddContour(const Points3d& contour, const Plane& plane, bool simplify) {
    if (contour.empty()) throw krcadcamException(2190);
    Points3d kept;
    PolyLine polyline;
    for (const Point3d& p : contour) {
      polyline.AddPoint(plane.Project(p));
      // Keeps the points in space in step with the polyline, which may leave out a repeated one.
      // For A, A, B its size goes 1, 1, 2, so only the first A and B are kept.
      if (polyline.GetPoints().size() > kept.size()) kept.push_back(p);
    }
    polyline.Close();
    if (CrossesItself(polyline)) {
      throw misc::krException(0, L"Given points do not form a self-intersection free polygon.");
    }
    // Simplifying comes after the check for crossings, so that it can fall back on a contour known
    // to have none.
    polylines.push_back(simplify ? Simplify(polyline) : polyline);
    const std::vector<PlanePoint>& used = polylines.back().GetPoints();
    Loop& loop = loops.emplace_back();
    size_t source = 0;
    for (size_t i = 0; i + 1 < used.size(); ++i) {
      // Finds which original point each remaining one came from. The search goes on from the last
      // match and wraps around, as a simplified contour may start elsewhere: of points 0 to 4, the
      // remaining 2, 4, 0 are found in one round. Remaining points must be unchanged originals in
      // the same order, because only an exact match ends the search. The closing point is left out
      // on both sides.
      while (polyline.GetPoints()[source] != used[i])
        source = (source + 1) % (polyline.GetPoints().size() - 1);
      loop.push_back(static_cast<uint32_t>(points.size()));
      points.push_back(kept[source]);
      projected.push_back(used[i]);
    }
  }

  // Each outline with the holes in it.
  std::vector<std::vector<Loop>> GetRegions() const {
    const std::vector<size_t> parents = kr2dContourUtils::CalculateParents(polylines, false);
    const std::vector<size_t> depths = kr2dContourUtils::CalculateDepths(parents);
    std::vector<std::vector<Loop>> regions(loops.size());
    for (size_t i = 0; i < loops.size(); ++i) {
      // Even depths are outlines, odd ones holes. With three contours nested in each other, the
      // first two form one region and the innermost is a region of its own.
      if (depths[i] % 2 == 0) regions[i].push_back(loops[i]);
    }
    // A second pass, since a hole may come before its outline in the input; this way the outline
    // is first in its region.
    for (size_t i = 0; i < loops.size(); ++i) {
      if (depths[i] % 2 == 1) regions[parents[i]].push_back(loops[i]);
    }
    // Empty regions can go only now, because until here a region's index is that of its contour.
    std::erase_if(regions, [](const auto& region) { return region.empty(); });
    return regions;
  }
};

}  // namespace

misc::krAutoPointer<krTMesh<double>> CreateMesh(const std::vector<Points3d>& contours, const Point3d& normal,
                                                double offset, double tolerance,
                                                const measures::krUnitsFactory::Units& units, bool simplify) {
  const Plane plane(contours, tolerance);
  Face face;
  for (const Points3d& contour : contours) face.AddContour(contour, plane, simplify);

  std::vector<krTTriangle<double>> triangles;
  size_t pointCount = 0;
  for (const std::vector<Loop>& region : face.GetRegions()) {
    for (const auto& [a, b, c] : TriangulateRegion(face.projected, region)) {
      // Triangles left out here don't count towards pointCount either.
      if (GetFaceNormal(face.points[a], face.points[b], face.points[c]).Length() <= 1e-6) continue;
      triangles.emplace_back(a, b, c);
      pointCount = std::max<size_t>({pointCount, a + 1, b + 1, c + 1});
    }
  }
  // Cuts off the points after the last one in use; unused points before it stay, or the indices
  // would shift. If 4 is the highest index among seven points, five remain. Without triangles none
  // do.
  face.points.resize(pointCount);
  // The shift is the offset times the length of the given normal, so the offset is a distance only
  // for a normal of length 1.
  for (Point3d& p : face.points) p += normal * offset;
  auto mesh = misc::MakeAutoPointer<krTMesh<double>>(units);
  mesh->SetArrays(std::move(face.points), std::move(triangles), {normal});
  UpdateFaceNormals(*mesh);
  return mesh;
}

}  // namespace cadcam::krPlanarPolygonMesher
