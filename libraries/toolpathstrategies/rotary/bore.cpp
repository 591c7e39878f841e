/*
 * Measures how a mesh lies around an infinite axis, going through its triangles one by one without
 * any search structure. GetInnerRadius looks along the axis and takes the least distance in that
 * flat view. IsHollow looks outward from places on the axis instead and counts the faces ahead.
 */
#include "toolpathstrategies/rotary/bore.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/measure/krinfinitelines.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"
#include "mathdef/krtcylcoordspace.h"

namespace rotary {

using Point = cadcam::krTPoint3d<double>;

double GetInnerRadius(const cadcam::krTMesh<double>& mesh, const Axis& axis) {
  const cadcam::krTCylCoordSpace<double> space(axis.base, axis.direction);
  double least = std::numeric_limits<double>::infinity();
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const Point corners[] = {mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                             mesh.GetTrianglePoint(i, 2)};
    // Edges alone would miss this: an end face around the axis may have all its edges far away.
    if (cadcam::krIntersection::LineIntersectsTriangle(axis.base, axis.direction, corners[0], corners[1],
                                                       corners[2]))
      return 0;
    cadcam::krTPoint2d<double> seen[3];  // along the axis
    for (int k = 0; k < 3; ++k) {
      const Point p = corners[k] - axis.base;
      seen[k] = {p.Dot(space.GetZeroDegreeVector()), p.Dot(space.Get90DegreeVector())};
    }
    // If the axis misses the triangle, the nearest place is on an edge, not always at a corner:
    // from (3, -4) to (3, 4) the distance is 3, though both ends are 5 away.
    for (int k = 0; k < 3; ++k)
      least =
          std::min(least, cadcam::krMinSquaredDistance::PointToSegment2d({0, 0}, seen[k], seen[(k + 1) % 3]));
  }
  return std::sqrt(least);
}

// A way straight out from the axis passes through an even number of faces.
bool IsHollow(const cadcam::krTMesh<double>& mesh, const Axis& axis) {
  constexpr int kWays = 7;  // some may run along an edge
  const cadcam::krTCylCoordSpace<double> space(axis.base, axis.direction);
  const auto [low, high] = CalculateAxialRange(mesh, axis);
  for (int way = 0; way < kWays; ++way) {
    // With a range from 0 to 70 the ways start at 6.18, 16.18 and so on up to 66.18, each turned
    // by one radian from the last. Tangents are square to the axis, so they lead straight out from
    // it.
    const Point start = axis.base + axis.direction * std::lerp(low, high, (way + 0.618) / kWays),
                out = -space.GetTangentDirection(0.1 + way);
    int count = 0;
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
                  c = mesh.GetTrianglePoint(i, 2);
      if (!cadcam::krIntersection::LineIntersectsTriangle(start, out, a, b, c)) continue;
      const Point normal = cadcam::GetFaceNormal(a, b, c);
      // The line also meets faces behind the start. The quotient is the way along it to the face's
      // plane, negative for those, whichever side the normal points to.
      count += (a - start).Dot(normal) / out.Dot(normal) > 0;
    }
    if (count % 2 == 1) return false;
  }
  return true;
}

}  // namespace rotary
