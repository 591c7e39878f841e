/*
 * Builds the tool's frame at the start of a move and derives the one at t from it by a spin, a
 * swing of the axis and a straight shift.
 */
#include "collision/primitives/krtoolframe.h"

#include "mathdef/krangles.h"
#include "mathdef/krframe3d.h"

namespace cc::detail_ {

cadcam::krMatrix<double, 4, 4> GetFrame(const krStaticPos& position) {
  return cadcam::krFrame3d(position.point, position.axis, position.reference).GetMatrix();
}

ToolFrame::ToolFrame(const krDynamicPos& move)
    : start_(GetFrame(move.GetStart())), way_(move.GetEnd().point - move.GetStart().point) {
  const Point from = move.GetStart().axis, to = move.GetEnd().axis;
  const Point across = from.Cross(to);
  angle_ = std::atan2(across.Length(), from.Dot(to));
  if (across.Length() > 0) turnAxis_ = across.Normalized();
  // At(1) relies on angle_ and turnAxis_ being set and spin_ still being 0: it gives the start
  // frame after the swing alone.
  const Matrix end = GetFrame(move.GetEnd()), turned = At(1);
  spin_ = std::atan2(turned.GetColumn(1).Dot(end.GetColumn(0)), turned.GetColumn(0).Dot(end.GetColumn(0)));
}

ToolFrame::Matrix ToolFrame::At(double t) const {
  Matrix spin, turn;
  spin.SetRotationAroundAxis({0, 0, 1}, t * spin_ * mathdef::kRadToDeg);
  turn.SetRotationAroundAxis(turnAxis_, t * angle_ * mathdef::kRadToDeg);
  Matrix frame = turn * start_ * spin;
  // The swing also carries the start point about the origin, so the tip is set anew.
  frame.SetColumn(3, start_.GetColumn(3) + way_ * t);
  return frame;
}

}  // namespace cc::detail_
