/*
 * Checks frames, carries axes from a frame into global coordinates and sizes knot vectors.
 * TransformAxis first replaces a world axis by its exact points, then moves them and classifies
 * the result anew, so a world axis may come out as another type.
 */
#include "mathdef/krcoordinatesystem.h"

namespace {

using Point = krCoordinateSystem::Point;

Point NormalizedAxis(const Point& axis, int zeroAxisCode) {
  try {
    return axis.Normalized();
  } catch (const krcadcamException& earlier) {
    // The code tells the caller which axis was zero; the earlier exception goes along as the
    // cause.
    throw krcadcamException(zeroAxisCode, &earlier);
  }
}

constexpr Point kWorldAxes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

}  // namespace

bool krCoordinateSystem::IsCoordinateSystemValid() const {
  constexpr double kSquaredLengthLimit = 9.999999949504854e-13, kDotLimit = 9.999999974752427e-7;
  const Point x = NormalizedAxis(x_, 3420), y = NormalizedAxis(y_, 3421), z = NormalizedAxis(z_, 3422);
  for (const Point& axis : {x, y, z}) {
    if (axis.SquaredLength() <= kSquaredLengthLimit) return false;
  }
  if (std::abs(x.Dot(y)) > kDotLimit || std::abs(x.Dot(z)) > kDotLimit || std::abs(y.Dot(z)) > kDotLimit)
    return false;
  // In a left-handed frame x cross y points against z, at a squared distance of 4.
  return SquaredDistance(x.Cross(y).Normalized(), z) <= kSquaredLengthLimit;
}

krCoordinateSystem::Axis krCoordinateSystem::MakeAxis(AxisType type, const Point& p, const Point& q) {
  if (type < AxisX || type >= AxisOther) return {type, p, q};
  // The type is the index into kWorldAxes, and the points passed in are ignored.
  return {type, {}, kWorldAxes[type]};
}

krCoordinateSystem::AxisType krCoordinateSystem::ClassifyAxis(const Point& p, const Point& q) {
  if (p.Length() > 1e-12) return AxisOther;
  for (const AxisType type : {AxisX, AxisY, AxisZ}) {
    if (Distance(q, kWorldAxes[type]) <= 1e-12) return type;
  }
  return AxisOther;
}

krCoordinateSystem::Axis krCoordinateSystem::TransformAxis(const Axis& axis, bool directionOnly) const {
  const Axis local = MakeAxis(axis.type, axis.p, axis.q);
  const Point p = directionOnly ? Point() : ToGlobalPoint(local.p);
  const Point q = directionOnly ? ToGlobalVector(local.q).Normalized() : ToGlobalPoint(local.q);
  return {ClassifyAxis(p, q), p, q};
}

void cadcam::krUVKnotVectors::Resize(size_t uCount, size_t vCount) {
  // Checked first, so a failed call changes neither direction.
  if (uCount == 0 || vCount == 0) throw krcadcamException(2252);
  u_.resize(uCount);
  v_.resize(vCount);
}
