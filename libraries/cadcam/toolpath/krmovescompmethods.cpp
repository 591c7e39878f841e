/*
 * Decides whether two moves count as the same by their kind, position, tool direction and, for
 * 6-axis moves, side direction.
 */
#include "cadcam/toolpath/krmovescompmethods.h"

namespace cadcam::krMovesCompMethods {

namespace {

krMoveType GetKind(const krCNCMove& move) {
  const krMoveType type = move.GetType();
  return type == krMoveType::MarkedFiveAxis ? krMoveType::FiveAxis : type;
}

bool AreCodirectional(const krCNCMove::Vector& a, const krCNCMove::Vector& b, double cosineLimit) {
  return IsCodirectional(krCNCMove::Point(a), krCNCMove::Point(b), cosineLimit);
}

bool HaveSameSide(const kr6axMove& a, const kr6axMove& b, double cosineLimit) {
  // A side angle on only one of the moves makes them differ; with none on either there is nothing
  // to compare and they agree.
  if (!a.HasSideAngle() || !b.HasSideAngle()) return a.HasSideAngle() == b.HasSideAngle();
  return AreCodirectional(kr6axMove::ComputeSideVector(a.GetToolOrientation(), a.GetSideAngle()),
                          kr6axMove::ComputeSideVector(b.GetToolOrientation(), b.GetSideAngle()),
                          cosineLimit);
}

}  // namespace

bool ExactCompare(const krCNCMove& a, const krCNCMove& b, double tolerance, double cosineLimit) {
  // The kinds are compared first, since the casts at the end rely on both moves being 6-axis. With
  // a tolerance of 0 even identical positions fail, as 0 < 0 is false.
  return GetKind(a) == GetKind(b) &&
         SquaredDistance(a.GetPosition(), b.GetPosition()) < tolerance * tolerance &&
         AreCodirectional(a.GetToolOrientation(), b.GetToolOrientation(), cosineLimit) &&
         (GetKind(a) != krMoveType::SixAxis ||
          HaveSameSide(static_cast<const kr6axMove&>(a), static_cast<const kr6axMove&>(b), cosineLimit));
}

}  // namespace cadcam::krMovesCompMethods
