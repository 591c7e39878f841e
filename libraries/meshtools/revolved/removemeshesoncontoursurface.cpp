/*
 * Compares meshes and points with the surface that a contour sweeps about an axis, taking contour
 * x as the radius and y as the height. FindFoot carries both jobs: it takes a point into that
 * plane, finds its place on the contour and brings place and direction back into space. Meshes are
 * sorted out by the distance to this foot and by how their triangles face it. Points are moved in
 * place, by backing a ball out of the hub along the foot's direction.
 */
#include "meshtools/revolved/removemeshesoncontoursurface.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krmills.h"
#include "collision/checking/colloperation.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Space = cadcam::krTCylCoordSpace<double>;

// The place on the contour next to a point, and the direction across the contour there.
struct Foot {
  double distance;
  Point point, up;
};

// Point and up are turned to the angle of the given point, so all three lie in one half-plane
// through the axis and the distance in the plane is also that in space. FindT goes on straight
// beyond the contour's ends, so a point past an end is measured against that extension.
Foot FindFoot(const Space& space, const krContour& contour, const Point& point) {
  const auto place = space.ToCylindrical(point);
  const krContourElement element = contour.FindT(contour.GetTAtPoint(place.radius, place.height));
  return {Distance(element.GetPoint(), PlanePoint(place.radius, place.height)),
          space.ToCartesian({element.x, element.y, place.angle}),
          TurnAboutAxis(space, element.GetUnitNormal(), place.angle)};
}

bool IsOnContourSurface(const cadcam::krTMesh<double>& mesh, const Space& space, const krContour& contour,
                        double distance, double maxDegrees) {
  // A single point at the distance or beyond it settles the matter, before any triangle is looked
  // at.
  for (const Point& point : mesh.GetPoints()) {
    if (FindFoot(space, contour, point).distance >= distance) return false;
  }
  const double cosine = std::cos(maxDegrees * mathdef::kDegToRad);
  double area = 0, facing = 0;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const Point a = mesh.GetTrianglePoint(i, 0), b = mesh.GetTrianglePoint(i, 1),
                c = mesh.GetTrianglePoint(i, 2);
    const Point normal = (b - a).Cross(c - a);
    // This is twice the triangle's area. Both sums carry the same factor, so their ratio is right
    // without halving.
    const double size = normal.Length();
    area += size;
    // The absolute value makes the winding of the triangle irrelevant. Multiplying by the size,
    // instead of dividing the product by it, lets triangles without area through as 0 > 0, which
    // adds nothing.
    if (std::abs(normal.Dot(FindFoot(space, contour, (a + b + c) / 3).up)) > size * cosine) facing += size;
  }
  // A mesh without any area fails this strict comparison and is therefore kept.
  return facing > 0.75 * area;
}

// The ball and, above it, all that keeps it from entering the hub from inside.
cc::krCollOpPartsParams GetCheckedParts() {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = parts.checkExtender = true;
  parts.extenderLength = 100;
  return parts;
}

}  // namespace

meshtools::krMeshes RemoveMeshesOnContourSurface(const meshtools::krMeshes& meshes, const Space& space,
                                                 const krContour& contour, double distance,
                                                 double maxDegrees) {
  if (contour.GetLength() == 0) return meshes;  // a blade's silhouette may have no such side
  meshtools::krMeshes kept;
  std::ranges::copy_if(meshes, std::back_inserter(kept), [&](const meshtools::krMeshPointer& mesh) {
    return !IsOnContourSurface(*mesh, space, contour, distance, maxDegrees);
  });
  return kept;
}

void ProjectPointsOnHub(const krHubProjection& projection, const Space& space, const krContour& contour,
                        std::vector<Point>& points) {
  const double radius = projection.toolDiameter / 2;
  cc::CollOperation operation(projection.units, projection.hub, GetCheckedParts(), 0);
  operation.SetTool(cadcam::krSpherMill({projection.units, projection.toolDiameter, 100, 100,
                                         cadcam::krHolderDefinition(projection.units),
                                         cadcam::krArborDefinition(projection.units)})
                        .Clone());
  const auto offsets = cc::krCollOpToolParams::FromOffset(projection.hubOffset);
  for (Point& point : points) {
    const Point up = FindFoot(space, contour, point).up;
    // The ball starts behind the point and retracts along up. With a diameter of 6 and a point on
    // the hub, the tip starts 13 behind, the way is 13, and adding the radius puts the centre 3
    // above the hub.
    const Point below = point - up * (radius + 10);
    const double way =
        operation.GetRetractDistanceAlongVector({below, up, GetPerpendicular(up)}, up, offsets);
    // A way of zero means that the ball was free from the start. Going on would put the point 10
    // behind its old place, without any contact.
    if (way == 0) throw misc::krException(30636, L"Projection on hub failed");
    point = below + up * (way + radius);
  }
}

}  // namespace RotConfSpace
