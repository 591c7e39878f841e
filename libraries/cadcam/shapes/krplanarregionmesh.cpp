/*
 * Builds flat meshes from closed polylines in one of three coordinate planes. The polylines are
 * sorted into groups, each group is put together as one region with its outline ahead of its
 * holes, and the region is cut into triangles in 2d before the corners are lifted into space. The
 * meshes of the regions are joined at the end.
 */
#include "cadcam/shapes/krplanarregionmesh.h"

#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/shapes/triangulateregion.h"

namespace cadcam {
namespace {

using Mesh = krTMesh<double>;
using PolyLines = std::vector<kr2dPolyLine<double>>;
using Units = measures::krUnitsFactory::Units;

}  // namespace

krTPoint3d<double> PutInPlane(const krTPoint2d<double>& p, double height, int plane) {
  if (plane == 0) return {p.x, p.y, height};
  if (plane == 1) return {p.x, height, p.y};
  return {height, p.x, p.y};
}

misc::krAutoPointer<Mesh> CreatePolygonWithHolesMesh(const PolyLines& region, double height,
                                                     const Units& units, bool isReversed, int plane) {
  krTriangleCollector<double> collector(kDefaultPrecision<double>);
  for (const auto& [a, b, c] : TriangulatePolygonWithHoles(region)) {
    // Swapping b and c reverses the corner order and with it the normal. In plane 1 the corners
    // (0, 0), (1, 0), (0, 1) go to (0, h, 0), (1, h, 0), (0, h, 1), whose normal is -y.
    collector.AddTriangle(PutInPlane(a, height, plane), PutInPlane(isReversed ? c : b, height, plane),
                          PutInPlane(isReversed ? b : c, height, plane));
  }
  auto mesh = misc::MakeAutoPointer<Mesh>(units);
  mesh->Assign(collector);
  return mesh;
}

misc::krAutoPointer<Mesh> CreateClosedPolyLinesMesh(const PolyLines& polylines, double height,
                                                    const Units& units, bool isReversed, int plane,
                                                    bool validate) {
  std::vector<misc::krAutoPointer<Mesh>> parts;
  for (const auto& group : kr2dContourUtils::CreateInclusionGroups(polylines, 2, validate)) {
    // The outline has to come first, since CreatePolygonWithHolesMesh takes the first polyline as
    // the boundary.
    PolyLines region = kr2dContourUtils::GetOuterPolyLines(group.polylines, group.inclusionNumbers);
    for (const auto& hole : kr2dContourUtils::GetInnerPolyLines(group.polylines, group.inclusionNumbers)) {
      region.push_back(hole);
    }
    parts.push_back(CreatePolygonWithHolesMesh(region, height, units, isReversed, plane));
  }
  // These pointers are borrowed from parts, which has to live until the join is done.
  std::vector<const krContainerMesh<double>*> meshes;
  for (const auto& part : parts) meshes.push_back(part.Get());
  auto mesh = misc::MakeAutoPointer<Mesh>(units);
  mesh->JoinSorted(meshes, true);
  return mesh;
}

}  // namespace cadcam
