/*
 * Turns convex bodies, given as sets of planes, into one triangle mesh. A large square in each
 * closed plane is cut by the body's other planes until just the face is left. The faces of all
 * bodies then share one welded set of corners, and corners that lie on the edge of another face
 * are inserted there, so that neighbouring triangles meet corner to corner. This order matters,
 * since the insertion compares corners exactly and needs edges with a length.
 */
#include "cadcam/toolshape/createconvexmesh.h"

#include <algorithm>
#include <numeric>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/weldpoints.h"

namespace cadcam {

namespace {

using Point = krTPoint3d<double>;
using Plane = krTPlane<double>;
using Polygon = std::vector<Point>;
// An absolute length in the units of the mesh, also used as the limit for the difference of unit
// normals.
constexpr double kFaceSlack = 1e-9;

// A square in the plane, around the point next to the origin.
Polygon MakeSquare(const Plane& plane, double reach) {
  // The normal must have length 1, otherwise normal * offset isn't a point of the plane.
  const Point& n = plane.normal;
  // The helper axis changes near z because the cross product of nearly parallel vectors is too
  // short to normalize well.
  const Point aside = (std::abs(n.z) < 0.7 ? Point(0, 0, 1) : Point(1, 0, 0)).Cross(n).Normalized() * reach;
  const Point up = n.Cross(aside), middle = n * plane.offset;
  // Counterclockwise seen from outside; cutting keeps this order, so the triangles face outwards.
  return {middle - aside - up, middle + aside - up, middle + aside + up, middle - aside + up};
}

// Keeps the part on or below the plane. A polygon wholly above it becomes empty.
void Cut(Polygon& polygon, const Plane& plane) {
  const auto getHeight = [&](const Point& p) { return plane.normal.Dot(p) - plane.offset; };
  Polygon result;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Point &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
    const double from = getHeight(a), to = getHeight(b);
    if (from <= 0) result.push_back(a);
    // Heights of -1 and 3 give the share -1 / (-1 - 3) = 0.25 of the way. A corner exactly on the
    // plane has been kept already and adds no second point.
    if ((from < 0 && to > 0) || (from > 0 && to < 0)) result.push_back(a + (b - a) * (from / (from - to)));
  }
  polygon = std::move(result);
}

bool IsSamePlane(const Plane& a, const Plane& b) {
  return (a.normal - b.normal).Length() <= kFaceSlack && std::abs(a.offset - b.offset) <= kFaceSlack;
}

// Around its middle: a corner on a straight side gives no flat triangle so.
void AddFace(const Polygon& polygon, krTriangleCollector<double>& triangles) {
  const Point middle = std::accumulate(polygon.begin(), polygon.end(), Point()) / double(polygon.size());
  for (size_t i = 0; i < polygon.size(); ++i) {
    triangles.AddTriangle(middle, polygon[i], polygon[(i + 1) % polygon.size()]);
  }
}

void AddFaces(const std::vector<krBodyPlane>& planes, double reach, std::vector<Polygon>& faces) {
  for (size_t i = 0; i < planes.size(); ++i) {
    const Plane& plane = planes[i].plane;
    const auto isSame = [&](const krBodyPlane& other) { return IsSamePlane(other.plane, plane); };
    // An open plane gives no face but still cuts the others. Of equal planes the first one counts,
    // so an open one also suppresses a closed one after it.
    if (planes[i].isOpen || std::any_of(planes.begin(), planes.begin() + i, isSame)) continue;
    Polygon face = MakeSquare(plane, reach);
    for (const krBodyPlane& other : planes) {
      // Equal planes don't cut each other, as rounding could take the whole face away.
      if (!face.empty() && !isSame(other)) Cut(face, other.plane);
    }
    faces.push_back(std::move(face));
  }
}

std::vector<Point> WeldCorners(std::vector<Polygon>& faces) {
  std::vector<Point> corners;
  for (const Polygon& face : faces) corners.insert(corners.end(), face.begin(), face.end());
  auto welded = WeldPoints(corners, kFaceSlack, kFaceSlack);
  // The indices follow the order in which the corners were collected, so the faces must be walked
  // in that same order.
  auto index = welded.indices.begin();
  for (Polygon& face : faces) {
    for (Point& corner : face) corner = welded.points[*index++];
    // Corners that became one would leave edges of length zero, by which InsertCornersOnEdges
    // would divide.
    face.erase(std::unique(face.begin(), face.end()), face.end());
    while (face.size() > 1 && face.front() == face.back()) face.pop_back();
  }
  return std::move(welded.points);
}

// Where a plane only touches an edge, not all faces have its corners.
void InsertCornersOnEdges(const std::vector<Point>& corners, Polygon& face) {
  Polygon result;
  for (size_t i = 0; i < face.size(); ++i) {
    const Point &a = face[i], &b = face[(i + 1) % face.size()], way = b - a;
    const double square = way.SquaredLength();
    std::vector<std::pair<double, Point>> between;
    for (const Point& p : corners) {
      // The place of the foot point on the edge: for an edge from 0 to 10 and a corner at 4 it is
      // 40 / 100 = 0.4.
      const double share = (p - a).Dot(way) / square;
      if (share <= 0 || share >= 1 || (p - a - way * share).SquaredLength() > kFaceSlack * kFaceSlack)
        continue;
      if (p != a && p != b) between.emplace_back(share, p);
    }
    std::sort(between.begin(), between.end(), [](const auto& x, const auto& y) { return x.first < y.first; });
    result.push_back(a);
    for (const auto& [share, p] : between) result.push_back(p);
  }
  face = std::move(result);
}

}  // namespace

krTMesh<double> CreateConvexMesh(const std::vector<std::vector<krBodyPlane>>& bodies, double reach,
                                 measures::krUnitsFactory::Units units) {
  std::vector<Polygon> faces;
  for (const auto& planes : bodies) AddFaces(planes, reach, faces);
  const std::vector<Point> corners = WeldCorners(faces);
  krTriangleCollector<double> triangles(1e-12);
  for (Polygon& face : faces) {
    // Faces that were cut away or shrank to a point or a line end here.
    if (face.size() < 3) continue;
    InsertCornersOnEdges(corners, face);
    AddFace(face, triangles);
  }
  krTMesh<double> mesh(units);
  mesh.Assign(triangles);
  return mesh;
}

}  // namespace cadcam
