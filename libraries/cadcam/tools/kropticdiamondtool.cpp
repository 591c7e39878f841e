/*
 * Turns the stored shape of a diamond tool into geometry. The nose point gives the clearance
 * surface, points on that surface give the slant planes, and those join the flat sides in a list
 * of bounding planes. The same surface also yields a quadric matrix. The constructor that takes a
 * shape stores it before it validates, because the last two checks intersect planes built from the
 * stored values. Angles stay in degrees in the shape and are turned into radians where sines and
 * cosines need them.
 */
#include "cadcam/tools/kropticdiamondtool.h"

#include "cadcam/toolparts/krtoolchecks.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using mathdef::kDegToRad;

}  // namespace

krOpticDiamondTool::krOpticDiamondTool()
    : krToolOf(krHolderDefinition(Units::Metric), krArborDefinition(Units::Metric), Units::Metric) {}

krOpticDiamondTool::krOpticDiamondTool(const krHolderDefinition& holder, const krArborDefinition& arbor,
                                       const Shape& shape, Units units)
    : krToolOf(holder, arbor, units), shape_(shape) {
  Validate();
}

// The comparisons are worded so that NaN fails them too. The plain ranges come first, since the
// planes below divide by cosines of these angles.
void krOpticDiamondTool::Validate() const {
  constexpr double kRightAngle = 89.999999999999;
  const auto& s = shape_;
  Require(s.radius >= 1e-12 && std::isfinite(s.radius), 3400);
  Require(s.includedAngle >= 1e-12 && s.includedAngle <= kRightAngle, 3401);
  Require(std::abs(s.rakeAngle) <= kRightAngle, 3402);
  Require(s.clearanceAngle >= 0 && s.clearanceAngle <= kRightAngle, 3403);
  for (const double size : {s.length, s.width, s.thickness}) Require(size > 0 && std::isfinite(size), 3404);

  // Planes are picked by their place in the array: 0 front, 1 back, 2 the side at -y, 4 top, 6
  // nose height, 8 the slant plane at -y. The body's slants mirror each other in y, so testing the
  // one at -y is enough.
  const BoundingPlanes planes = ComputeBoundingPlanes(0, 0);
  Require(-s.width / 2 <= intersect::IntersectThreePlanes(planes[0], planes[6], planes[8]).y, 3407);
  // Follows the slant plane to the back, where it meets the side; that corner mustn't rise above
  // the top.
  Require(intersect::IntersectThreePlanes(planes[1], planes[8], planes[2]).z <= planes[4].offset, 3408);
}

// The point lies in the rake plane through the origin. Dividing by the cosine puts it where the
// generator in the reference direction passes through the origin, for a cone as for a cylinder.
// With the default shape (radius 0.5, rake -15, conical) it is about (0.134, 0, 0.5).
krOpticDiamondTool::Point krOpticDiamondTool::GetNosePoint() const {
  const double rake = shape_.rakeAngle * kDegToRad, clearance = shape_.clearanceAngle * kDegToRad;
  const double radius =
      shape_.radius / std::cos(shape_.clearanceType == CT_CONICAL ? rake : clearance + rake);
  return {-std::sin(rake) * radius, 0, std::cos(rake) * radius};
}

krOpticDiamondTool::ClearanceSurface krOpticDiamondTool::GetClearanceSurface() const {
  const double angle = shape_.clearanceAngle * kDegToRad;
  const Point nose = GetNosePoint();
  if (shape_.clearanceType == CT_CONICAL) {
    const double slope = std::tan(angle);
    // The radius is given at the nose point, so the growth from x = 0 to there is added and the
    // cone has the shape's own radius at x = 0. The default shape gives 0.466 * 0.134 + 0.5, about
    // 0.562.
    return {nose, {1, 0, 0}, {0, 0, -1}, slope * nose.x + shape_.radius, slope, std::cos(angle)};
  }
  return {
      nose, {std::cos(angle), 0, -std::sin(angle)}, {-std::sin(angle), 0, -std::cos(angle)}, shape_.radius, 0,
      1};
}

krOpticDiamondTool::SurfacePoint krOpticDiamondTool::GetClearanceSurfacePoint(const ClearanceSurface& surface,
                                                                              double angle, double offset) {
  const Point outward =
      std::cos(angle) * surface.reference + std::sin(angle) * surface.axis.Cross(surface.reference);
  return {surface.origin + (surface.radius - offset / surface.factor) * outward,
          surface.axis + surface.slope * outward, outward - surface.slope * surface.axis};
}

krOpticDiamondTool::BoundingPlanes krOpticDiamondTool::ComputeBoundingPlanes(double sideHeight,
                                                                             double offset) const {
  const double included = shape_.includedAngle * kDegToRad, rake = shape_.rakeAngle * kDegToRad,
               clearance = shape_.clearanceAngle * kDegToRad;
  const Point nose = GetNosePoint(), rakeNormal(std::cos(rake), 0, std::sin(rake));
  const ClearanceSurface surface = GetClearanceSurface();
  const SurfacePoint lower = GetClearanceSurfacePoint(surface, -included, offset),
                     upper = GetClearanceSurfacePoint(surface, included, offset);
  const double side = shape_.width / 2 - offset;
  const bool isFull = shape_.radiusType == RT_FULL;
  // The side of a half nose leans by the clearance angle, and its point moves back along that
  // normal by the offset. Left and right noses get the same plane here.
  const Point sideNormal = isFull ? Point(0, 1, 0) : Point(-std::sin(clearance), std::cos(clearance), 0);
  const Point sidePoint =
      isFull ? Point(0, sideHeight, 0)
             : Point(std::sin(clearance) * offset, sideHeight - std::cos(clearance) * offset, 0);
  // The order is part of the contract, as Validate reads planes by index. Normals point out of the
  // body, so a positive offset moves the sides inwards.
  return {BuildPlane<double>({1, 0, 0}, {nose.x - offset, 0, 0}),
          BuildPlane<double>({-1, 0, 0}, {nose.x - shape_.thickness + offset, 0, 0}),
          BuildPlane<double>({0, -1, 0}, {0, -side, 0}),
          BuildPlane<double>({0, 1, 0}, {0, side, 0}),
          BuildPlane<double>({0, 0, 1}, {0, 0, shape_.length - offset}),
          BuildPlane<double>(rakeNormal, nose - offset * rakeNormal),
          BuildPlane<double>({0, 0, 1}, {0, 0, nose.z}),
          BuildPlane<double>(Point(0, 1, 0).Cross(lower.generator), lower.point),
          BuildPlane<double>(lower.normal, lower.point),
          BuildPlane<double>(upper.normal, upper.point),
          BuildPlane<double>(sideNormal, sidePoint)};
}

krMatrix<double, 4, 4> krOpticDiamondTool::ComputeClearanceQuadric(double offset) const {
  const ClearanceSurface surface = GetClearanceSurface();
  const double clearance = shape_.clearanceAngle * kDegToRad, slope = surface.slope;
  const bool isConical = shape_.clearanceType == CT_CONICAL;
  const double radius = surface.radius - (isConical ? offset / std::cos(clearance) : offset);
  // y^2 + z^2 = (radius + slope x)^2 in the frame of the surface; the mixed term stands on one side only.
  krMatrix<double, 4, 4> local, translation, rotation;
  // The factors of y^2 and z^2 aren't set here; they come from the matrix's initial state.
  local(0, 0) = -slope * slope;
  local(3, 0) = -2 * radius * slope;
  local(3, 3) = -radius * radius;
  translation.SetTranslation(-surface.origin);
  // A cone's axis already runs along x, so only a cylinder has to be turned. The angle is handed
  // over in degrees, unlike those above.
  if (!isConical) rotation.SetRotationAroundAxis({0, 1, 0}, -shape_.clearanceAngle);
  const krMatrix<double, 4, 4> toLocal = rotation * translation;
  krMatrix<double, 4, 4> transposed;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) transposed(row, column) = toLocal(column, row);
  }
  // toLocal brings a point into the surface's frame, so wrapping the local matrix in it and its
  // transpose gives one that takes tool coordinates directly.
  return transposed * local * toLocal;
}

krTool::Box krOpticDiamondTool::GetBoundingBox(int parts) const {
  // The body is one piece for both parts: it is added once, as the cutting part if that is asked
  // for.
  const krToolPart cutting = parts & CuttingPart ? CuttingPart : NonCuttingPart;
  PartStack stack(parts);
  stack.Add(cutting, {{-shape_.width / 2, 0, 0}, {shape_.width / 2, shape_.thickness, shape_.length}});
  stack.Add(ArborPart, GetArbor().GetSolidDefinition().GetBoundingBox());
  stack.Add(HolderPart, GetHolder().GetSolidDefinition().GetBoundingBox());
  return stack.GetResult();
}

void krOpticDiamondTool::Scale(Units units, const double& factor) {
  krToolWithHolder::Scale(units, factor);
  // Only lengths are scaled; the angles hold in any unit.
  for (double* length : {&shape_.radius, &shape_.length, &shape_.width, &shape_.thickness}) *length *= factor;
}

}  // namespace cadcam
