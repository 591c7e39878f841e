/*
 * Places a primitive on the tool, at rest or on a move, and tells where a vertex lies along its
 * axis. Each setter leaves the data of the other state as it was, so IsDynamic has to be asked
 * before a position is read. ClassifyVertex works with the resting position, VertexStaysBelow with
 * the move.
 */
#include "collision/primitives/krcollprimitivegeoparams.h"

#include <cmath>

namespace cc {

namespace {

prof::Bewegung MakeMotion(const krDynamicPos& move, double z) {
  return {move.GetStartAxisPoint(z), move.GetStart().axis, move.GetEndAxisPoint(z), move.GetEnd().axis};
}

}  // namespace

krCollPrimitiveGeoParams::krCollPrimitiveGeoParams(double z, const krTolerance& tolerance)
    : z_(z), tolerance_(tolerance), accuracy_(tolerance), motion_(MakeMotion(dynamicPos_, z)) {
  SetStaticPos({});
}

void krCollPrimitiveGeoParams::SetStaticPos(const krStaticPos& position) {
  isDynamic_ = false;
  staticPos_ = position;
  tip_ = prof::Tippunkt(position.point + position.axis * z_, position.axis);
}

void krCollPrimitiveGeoParams::SetDynamicPos(const krDynamicPos& move) {
  const krStaticPos &start = move.GetStart(), &end = move.GetEnd();
  // After too short a move dynamicPos_ and motion_ still hold their former values.
  if (prof::isNearPosition(accuracy_.GetLevel(2), 1e-6, start.point, start.axis, end.point, end.axis)) {
    return SetStaticPos(start);
  }
  isDynamic_ = true;
  dynamicPos_ = move;
  motion_ = MakeMotion(move, z_);
}

krCollPrimitiveGeoParams::Slab krCollPrimitiveGeoParams::ClassifyVertex(const Point& vertex,
                                                                        double halfHeight) const {
  // With z_ 10 and half height 5, an upright tool at the origin spans 10 to 20; a vertex at height
  // 9 lies 6 below the middle and is Below.
  const Point middle = staticPos_.point + staticPos_.axis * (z_ + halfHeight);
  const double height = (vertex - middle).Dot(staticPos_.axis);
  if (std::abs(height) <= halfHeight + 1e-12) return Within;
  return height < 0 ? Below : Above;
}

bool krCollPrimitiveGeoParams::VertexStaysBelow(const Point& vertex) const {
  constexpr double kSlack = 1e-12;
  const Point axis = dynamicPos_.GetStart().axis, turn = dynamicPos_.GetEnd().axis - axis;
  const Point start = dynamicPos_.GetStartAxisPoint(z_), way = dynamicPos_.GetEndAxisPoint(z_) - start;
  // The height above the bottom is a t^2 + b t + c while the axis is interpolated in a straight line.
  const double a = -way.Dot(turn), b = turn.Dot(vertex - start) - axis.Dot(way), c = axis.Dot(vertex - start);
  if (c > kSlack || a + b + c > kSlack) return false;
  // Both ends are low enough here, so only a parabola that opens downwards can still rise above
  // the bottom in between. With a = -4, b = 4, c = -0.5 both ends lie at -0.5, but the peak at t =
  // 0.5 reaches 0.5. If a is 0 the quotient doesn't count.
  const double peak = -b / (2 * a);
  return !(a < 0 && peak > 0 && peak < 1) || c + b * peak / 2 < 0;
}

}  // namespace cc
