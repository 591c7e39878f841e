/*
 * Walks a curve with a visitor that appends points to one output polyline, so the elements of a
 * contour join up in order. Lines give their ends, polylines their points and arcs a row of evenly
 * spaced points. Afterwards the result is closed if the curve ends where it starts.
 */
#include "cadcam/measure/kr2dgeometrypolygonizer.h"

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/measure/krarcchords.h"
#include "cadcam/measure/lengthtests.h"

namespace cadcam {
namespace {

class Compiler final : public kr2dGeometryConstVisitor<double> {
 public:
  explicit Compiler(double tolerance) : tolerance_(tolerance) {}

  void Visit(const kr2dPoint<double>& point) override { output.AddPoint(point); }
  void Visit(const kr2dLine<double>& line) override {
    output.AddPoint(line.GetStartPoint());
    output.AddPoint(line.GetEndPoint());
  }
  // Only the joint loses points; the polyline's own points stay as they are.
  void Visit(const kr2dPolyLine<double>& polyline) override {
    auto first = polyline.GetPoints().begin();
    const auto last = polyline.GetPoints().end();
    // Leading points within 1e-12 of the last output point are skipped, as the distance is
    // compared squared.
    auto& points = output.GetPoints();
    while (!points.empty() && first != last && SquaredDistance(points.back(), *first) <= 1e-24) ++first;
    points.insert(points.end(), first, last);
  }
  void Visit(const kr2dArc<double>& arc) override {
    if (arc.GetRadius() < 1e-12) return output.AddPoint(arc.GetCenter());
    const double sweep = arc.GetSweepAngle();
    // A limit of 360 degrees for one chord leaves the choice to the tolerance in practice.
    const uint64_t count = GetArcChordCount(tolerance_, 360, arc.GetRadius(), sweep);
    // Checked before the first point is added, so a huge count costs no memory.
    if (count > kMostArcChords) {
      throw misc::krException(0,
                              L"cadcam::kr2dGeometryPolygonizer<double>::CompileArc: Polygonized arc size "
                              L"exceeded 1Gb memory.Polygonization tolerance is too small");
    }
    output.AddPoint(arc.GetStartPoint());
    // The step has the sign of the sweep, so clockwise arcs need no case of their own. A sweep of
    // 90 degrees in 3 chords gives inner points at 30 and 60 degrees from the start; multiplying
    // instead of adding up keeps rounding errors from growing.
    const double start = arc.GetStartAngle(), step = sweep / static_cast<double>(count);
    for (uint64_t i = 1; i < count; ++i) {
      output.AddPoint(arc.GetPointAtAngle(start + static_cast<double>(i) * step));
    }
    output.AddPoint(arc.GetEndPoint());
  }
  void Visit(const kr2dContour<double>& contour) override {
    const auto& elements = contour.GetElements();
    // Empty contours must not get here, as they have no start point to give; they leave the output
    // empty.
    if (!elements.empty() && kr2dGeometryUtils::IsZeroLength(contour)) {
      return output.AddPoint(contour.GetStartPoint());
    }
    for (const auto& element : elements) element->AcceptVisitor(*this);
  }

  kr2dPolyLine<double> output;

 private:
  const double tolerance_;
};

}  // namespace

kr2dPolyLine<double> kr2dGeometryPolygonizer<double>::Polygonize(const kr2dGeometry<double>& geometry,
                                                                 double tolerance) {
  Compiler compiler(tolerance);
  geometry.AcceptVisitor(compiler);
  kr2dPolyLine<double>& output = compiler.output;
  // The last point is missing where it lies close to the one before it.
  if (output.GetPoints().size() > 1 && !output.IsClosed() &&
      geometry.GetStartPoint() == geometry.GetEndPoint()) {
    output.Close();
  }
  // The output is a member of the visitor, so without the move it would be copied.
  return std::move(output);
}

std::vector<kr2dPolyLine<double>> kr2dGeometryPolygonizer<double>::PolygonizeContours(
    const std::vector<kr2dContour<double>>& contours, double tolerance) {
  std::vector<kr2dPolyLine<double>> result;
  result.reserve(contours.size());
  for (const kr2dContour<double>& contour : contours) {
    result.push_back(Polygonize(contour, tolerance));
    // Dropped contours leave no gap, so positions in the result may differ from those in the
    // input.
    if (result.back().GetPoints().size() < 2) result.pop_back();
  }
  return result;
}

}  // namespace cadcam
