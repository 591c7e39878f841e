#include "cadcam/shapes/getframe.h"

namespace cadcam {
namespace {

using Point = krTPoint3d<double>;

krMatrix<double, 4, 4> GetFrameAlong(const Point& center1, const Point& center2) {
  const Point y = (center2 - center1).Normalized(), sideways = Point(1, 0, 0).Cross(y);
  const bool isAlongX = sideways == Point();
  const Point x = isAlongX ? Point(0, 0, -1) : sideways.Normalized();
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
