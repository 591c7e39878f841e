#include "cadcam/measure/contourorientation.h"

#include "cadcam/measure/kr2dgeometrypolygonizer.h"

namespace cadcam::kr2dContourUtils {
namespace {

template <class Curve>
void RequireClosed(const Curve& curve) {
  if (!curve.IsClosed()) throw misc::krException(0, L"Can't orient open contour.");
}

}  // namespace

bool IsClockwise(const kr2dGeometry<double>& closed) {
  // Small curves need finer chords: a circle of two chords has no direction.
  const kr2dBoundingBox<double> box = closed.GetBoundingBox();
  const double size = box.IsInitialized() ? box.GetDiagonalLength() : 0;
  const double tolerance = size > 0 ? std::min(0.01, 0.01 * size) : 0.01;
  return kr2dGeometryPolygonizer<double>::Polygonize(closed, tolerance).SignedArea() < 0;
}

void Orient(kr2dContour<double>& contour, bool clockwise) {
  RequireClosed(contour);
  if (IsClockwise(contour) != clockwise) contour.Reverse();
}
void Orient(kr2dPolyLine<double>& polyline, bool clockwise) {
  RequireClosed(polyline);
  if ((polyline.SignedArea() < 0) != clockwise) polyline.Reverse();
}

}  // namespace cadcam::kr2dContourUtils
