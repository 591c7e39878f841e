/*
 * Writes the placement of a solid into a matrix whose first three columns are its axes and whose
 * last is its origin.
 */
#include "cadcam/shapes/getframe.h"

namespace cadcam {
namespace {

using Point3d = krTPoint3d<double>;

krMatrix<double, 4, 4> GetFrameAlong(const Point3d& center1, const Point3d& center2) {
  const Point3d y = (center2 - center1).Normalized(), sideways = Point3d(1, 0, 0).Cross(y);
  // The cross product vanishes for a y axis along x, so x is fixed there. Otherwise y = (0, 0, 1),
  // for example, gives x = (0, -1, 0) and z = (-1, 0, 0).
  const bool isAlongX = sideways == Point3d();
  const Point3d x = isAlongX ? Point3d(0, 0, -1) : sideways.Normalized();
  krMatrix<double, 4, 4> frame;
  frame.SetColumn(0, x);
  frame.SetColumn(1, y);
  frame.SetColumn(2, x.Cross(y).Normalized());
  frame.SetColumn(3, (center1 + center2) / 2);
  return frame;
}

}  // namespace

krMatrix<double, 4, 4> GetFrame(const krBox<double>& box) {
  krMatrix<double, 4, 4> frame;
  frame.SetRotationAroundAxis(box.GetAxis().Normalized(), box.GetAngle());
  frame.SetColumn(3, box.GetCenter());
  return frame;
}

krMatrix<double, 4, 4> GetFrame(const krCenterlineShape<double>& shape) {
  return GetFrameAlong(shape.GetCenter1(), shape.GetCenter2());
}

krMatrix<double, 4, 4> GetFrame(const krClosedTorus<double>& torus) {
  return GetFrameAlong(torus.GetCenter1(), torus.GetCenter2());
}

}  // namespace cadcam
