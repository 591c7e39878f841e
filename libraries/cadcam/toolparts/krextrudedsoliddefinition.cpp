/*
 * Keeps plane contours together with polygons derived from them, and sweeps them along a vector.
 * Construction from contours and scaling both end in SetContourAndDirection, which rebuilds the
 * polygons, so the two can't drift apart. The constructor that takes a tolerance repairs its
 * contours before that. The bounding box comes from the contours and the vector on each call, not
 * from the polygons.
 */
#include "cadcam/toolparts/krextrudedsoliddefinition.h"

#include <optional>

#include "cadcam/contours/closecontour.h"
#include "cadcam/contours/transformcontour.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/planar/kr2dcontourgapcloser.h"

namespace cadcam {

namespace {

using Contour = kr2dContour<double>;
using PolyLine = kr2dPolyLine<double>;

std::optional<Contour> Repair(const Contour& source, double tolerance) {
  Contour contour(source);
  // Gaps are closed only if the contour fails the check at zero tolerance, so the tolerance has no
  // effect on one that is already exact.
  if (!contour.IsValid(0)) contour = kr2dContourGapCloser::CloseGaps(contour, tolerance, true);
  if (contour.GetElements().empty()) return std::nullopt;
  kr2dContourUtils::CloseContour(contour);
  if (!contour.IsValid(0) || contour.GetStartPoint() != contour.GetEndPoint()) {
    throw misc::krException(0, L"The contour is invalid, repairing it failed!");
  }
  return contour;
}

// A closed polygon with at least three corners, or nothing.
std::optional<PolyLine> MakePolygon(const Contour& contour) {
  // The tolerance follows the contour's size, so scaling doesn't change how fine the polygon is: a
  // diagonal of 50 gives 0.005.
  PolyLine polygon = kr2dGeometryPolygonizer<double>::Polygonize(
      contour, 0.0001 * contour.GetBoundingBox().GetDiagonalLength());
  if (!polygon.IsClosed()) polygon.Close();
  // The closing point repeats the first one, so a triangle has 4 points and anything shorter has
  // no area.
  if (polygon.GetPoints().size() < 4) return std::nullopt;
  return polygon;
}

}  // namespace

krExtrudedSolidDefinition::krExtrudedSolidDefinition(const std::vector<Contour>& contours, double tolerance,
                                                     const Point& extrusion, double planeOffset, Units units,
                                                     const Point& axisPoint)
    : krSolidDefinition(units), extrusion_(extrusion) {
  ContourAndDirection repaired{{}, planeOffset, axisPoint};
  for (const Contour& contour : contours) {
    if (contour.GetElements().empty()) continue;
    // SetContourAndDirection checks this again, but the repair already computes with the
    // coordinates.
    RequireUsableOutline(contour);
    if (const auto closed = Repair(contour, tolerance)) repaired.contours.push_back(*closed);
  }
  SetContourAndDirection(repaired);
}

// Contours without elements or area stay in contours_ but get no polygon, so an index into one
// list doesn't fit the other. The members are assigned last: if a contour is refused, the solid
// stays as it was.
void krExtrudedSolidDefinition::SetContourAndDirection(const ContourAndDirection& contours) {
  std::vector<PolyLine> polygons;
  for (const Contour& contour : contours.contours) {
    if (contour.GetElements().empty()) continue;
    RequireUsableOutline(contour);
    if (const auto polygon = MakePolygon(contour)) polygons.push_back(*polygon);
  }
  contours_ = ContourAndDirection(contours);
  polygons_ = std::move(polygons);
}

void krExtrudedSolidDefinition::Scale(Units, const double& factor) {
  ContourAndDirection scaled = contours_;
  for (Contour& contour : scaled.contours) contour = ScaleContour(contour, factor);
  // The axis point isn't scaled, because it selects an axis by a coordinate of exactly 1.
  scaled.planeOffset *= factor;
  SetContourAndDirection(scaled);
  // Comes after the call that can raise: at a factor of 25.4, a coordinate of 50000 becomes
  // 1270000 and is refused, and the old vector still fits the old contours.
  extrusion_ *= factor;
}

krSolidDefinition::Box krExtrudedSolidDefinition::GetBoundingBox() const {
  kr2dBoundingBox<double> plane;
  for (const Contour& contour : contours_.contours) plane.Extend(contour.GetBoundingBox());
  if (!plane.IsInitialized()) return {};
  Box box;
  for (const auto& corner : {plane.min, plane.max}) {
    const Point p(corner.x, corner.y, contours_.planeOffset);
    box.Extend(p);
    box.Extend(p + extrusion_);
  }
  // Only reorders coordinates, so the minimum stays the minimum. With the y axis, contours of 10
  // by 20 from the origin at offset 2, swept by (0, 0, 5), give a box from (0, 2, 0) to (10, 7,
  // 20).
  const auto turn = [&](const Point& p) {
    const Point& axis = contours_.axisPoint;
    return axis.x == 1.0 ? Point(p.z, p.x, p.y) : axis.y == 1.0 ? Point(p.x, p.z, p.y) : p;
  };
  const Point& axis = contours_.axisPoint;
  if (axis.x != 1.0 && axis.y != 1.0 && axis.z != 1.0) return {};
  return {turn(box.min), turn(box.max)};
}

misc::krAutoPointer<krSolidDefinition> krExtrudedSolidDefinition::Clone() const {
  return misc::MakeAutoPointer<krExtrudedSolidDefinition>(*this);
}

}  // namespace cadcam
