/*
 * Compares triangle meshes by area first, then by a single turn taken from the angles of their
 * middles, and last by distances. The constructor gathers area, angle and distance lookup once.
 * TurnsOnto measures in one direction, so both public tests call it with the turn and again with
 * its inverse.
 */
#include "toolpathstrategies/multiblade/swarf/krbladeshape.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/numbermeshes.h"

namespace {

using Point = cadcam::krTPoint3d<double>;

// Meshes hold each corner several times.
Point GetMiddle(const cadcam::krTMesh<double>& mesh, size_t triangle) {
  return (mesh.GetTrianglePoint(triangle, 0) + mesh.GetTrianglePoint(triangle, 1) +
          mesh.GetTrianglePoint(triangle, 2)) /
         3;
}

}  // namespace

krBladeShape::krBladeShape(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space)
    : space_(space), surfaces_(surfaces), distance_(meshtools::NumberMeshes(surfaces)) {
  Point middle;
  for (const auto& mesh : surfaces_) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                  c = mesh->GetTrianglePoint(i, 2);
      const double area = (b - a).Cross(c - a).Length() / 2;
      // Weighted by area, the middle hardly depends on how finely a surface is split into
      // triangles.
      middle += (GetMiddle(*mesh, i) - space.GetOrigin()) * area;
      area_ += area;
    }
  }
  // Without triangles the area is 0, and the tiny floor avoids dividing 0 by 0.
  angle_ = space.GetAngle(space.GetOrigin() + middle / std::max(area_, 1e-300));
}

std::optional<krBladeShape::Turn> krBladeShape::FindTurnOnto(const krBladeShape& other,
                                                             double tolerance) const {
  constexpr double kSameArea = 1e-3;
  // At an area of 2000, a difference above 2 rules the pair out before any distance is measured.
  if (std::abs(area_ - other.area_) > kSameArea * area_) return {};
  Turn turn;
  turn.SetRotationAroundAxis(space_.GetRotationAxis(), space_.GetOrigin(),
                             (other.angle_ - angle_) * mathdef::kRadToDeg);
  if (!TurnsOnto(other, turn, tolerance) || !other.TurnsOnto(*this, turn.Inverse(), tolerance)) return {};
  return turn;
}

bool krBladeShape::SurroundsAlike(const krBladeShape& blade, const krBladeShape& other, const Turn& turn,
                                  double reach, double tolerance) const {
  return TurnsOnto(*this, turn, tolerance, &blade, reach) &&
         TurnsOnto(*this, turn.Inverse(), tolerance, &other, reach);
}

bool krBladeShape::TurnsOnto(const krBladeShape& other, const Turn& turn, double tolerance,
                             const krBladeShape* blade, double reach) const {
  for (const auto& mesh : surfaces_) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      Point point = GetMiddle(*mesh, i);
      // Nearness counts where the triangle lies now, so it's tested before the turn. If no
      // triangle is near enough, the answer is true.
      if (blade && blade->distance_.GetDistance(point) > reach) continue;
      if (other.distance_.GetDistance(point.Transform(turn)) > tolerance) return false;
    }
  }
  return true;
}
