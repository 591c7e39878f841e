/*
 * Sweeps each contour of a solid along the extrusion vector and closes it to a mesh. A contour is
 * first offset and turned into polylines, which serve as the bottom; a shifted copy is the top.
 * Walls join the two point by point, two caps close the ends, and the pieces of all contours are
 * merged. The heights carry the offset along the sweep.
 */
#include "cadcam/toolshape/createextrudedsolidmesh.h"

#include "cadcam/contours/closecontour.h"
#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/krparallelsegmentseliminator.h"
#include "cadcam/contours/removepoints.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/krmeshutils.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "cadcam/shapes/krplanarregionmesh.h"

namespace cadcam {
namespace {

using PolyLines = std::vector<kr2dPolyLine<double>>;
using MeshPointer = misc::krAutoPointer<krTMesh<double>>;

// The outlines of the offset region, with the material on their left.
PolyLines MakeOutlines(const kr2dContour<double>& contour, double offset, double tolerance,
                       measures::krUnitsFactory::Units units) {
  // Scales the fixed limits below, so that they mean the same real length for solids in inch,
  // where 0.001 mm is about 0.0000394.
  const double millimetre = measures::krUnitsFactory::GetScaleFactor(measures::krUnitsFactory::Metric, units);
  kr2dContour<double> prepared = kr2dContourUtils::Flatten(contour);
  if (prepared.GetElements().empty()) return {};
  kr2dContourUtils::CloseContour(prepared);
  krParallelSegmentsEliminator::Eliminate(prepared, 1e-6 * millimetre, false);
  // The offset may split a contour into several outlines or, when it shrinks, leave none; the
  // caller then skips the contour.
  PolyLines outlines = kr2dGeometryPolygonizer<double>::PolygonizeContours(
      kr2dContourOffsetter::Offset({prepared}, offset), tolerance);
  // Without an offset the outline comes back in its own direction.
  if (outlines.size() == 1 && outlines[0].SignedArea() < 0) outlines[0].Reverse();
  kr2dPolyLineUtils::RemovePoints(outlines, 0.001 * millimetre, false);
  return outlines;
}

// Keeps the number and order of the points, on which the pairing of bottom and top in the walls
// relies.
PolyLines Translate(PolyLines outlines, const krTPoint2d<double>& way) {
  for (auto& outline : outlines) {
    std::vector<krTPoint2d<double>> points = outline.GetPoints();
    for (auto& p : points) p += way;
    outline = kr2dPolyLine<double>(points);
  }
  return outlines;
}

// The bottom lies at the contour and the top at the far end, so with a downward extrusion the top
// is the lower one.
struct Heights {
  double bottom, top;
};

Heights GetHeights(const krExtrudedSolidDefinition& solid, double offset) {
  const double base = solid.GetContourAndDirection().planeOffset, way = solid.GetExtrusionVector().z;
  // Growth follows the direction: base 0 and an offset of 1 give -1 and 11 for a way of 10, but 1
  // and -11 for a way of -10.
  const double grown = way > 0 ? offset : -offset;
  const Heights heights{base - grown, base + way + grown};
  // A changed sign means that the shrink has passed the middle: a way of 10 with an offset of -6
  // gives 6 and 4, so both become 5.
  if ((heights.top - heights.bottom) * way >= 0) return heights;
  return {base + way / 2, base + way / 2};
}

}  // namespace

MeshPointer CreateExtrudedSolidMesh(const krExtrudedSolidDefinition& solid, double offset, double tolerance,
                                    int plane) {
  const krTPoint3d<double> way = solid.GetExtrusionVector();
  const Heights heights = GetHeights(solid, offset);
  // Of all combinations half are mirror images.
  const bool isMirrored = (plane == 1) != (way.z < 0);
  std::vector<MeshPointer> parts;

  for (const auto& contour : solid.GetContourAndDirection().contours) {
    const PolyLines bottom = MakeOutlines(contour, offset, tolerance, solid.GetUnits());
    if (bottom.empty()) continue;
    const PolyLines top = Translate(bottom, {way.x, way.y});
    krTriangleCollector<double> walls(1e-12);
    // Swapping two corners turns the triangle back where the placement mirrors the solid. Plane 1
    // and a downward way each mirror it, and together they cancel out.
    const auto addTriangle = [&](const auto& a, const auto& b, const auto& c) {
      isMirrored ? walls.AddTriangle(a, c, b) : walls.AddTriangle(a, b, c);
    };
    for (size_t k = 0; k < bottom.size(); ++k) {
      const auto &low = bottom[k].GetPoints(), &high = top[k].GetPoints();
      // Walls stand between consecutive points alone, so an outline has to end on its first point
      // for the ring to close.
      for (size_t i = 1; i < low.size(); ++i) {
        const auto a = PutInPlane(low[i - 1], heights.bottom, plane),
                   b = PutInPlane(low[i], heights.bottom, plane);
        const auto c = PutInPlane(high[i], heights.top, plane),
                   d = PutInPlane(high[i - 1], heights.top, plane);
        // For an edge along x from 0 to 10 and a height from 0 to 5 the normal points to -y, away
        // from the material on the left.
        addTriangle(a, b, c);
        addTriangle(a, c, d);
      }
    }
    MeshPointer side = misc::MakeAutoPointer<krTMesh<double>>(solid.GetUnits());
    side->Assign(walls);
    parts.push_back(side);
    // Outlines may touch themselves: some rings are drawn with a bridge, and slivers have no area left.
    parts.push_back(
        CreateClosedPolyLinesMesh(bottom, heights.bottom, solid.GetUnits(), !isMirrored, plane, false));
    // The far cap takes the opposite flag of the near one, as the two face opposite ways.
    parts.push_back(CreateClosedPolyLinesMesh(top, heights.top, solid.GetUnits(), isMirrored, plane, false));
  }
  MeshPointer mesh = misc::MakeAutoPointer<krTMesh<double>>(solid.GetUnits());
  krMeshUtils::MergeMeshes(*mesh, parts);
  return mesh;
}

}  // namespace cadcam
