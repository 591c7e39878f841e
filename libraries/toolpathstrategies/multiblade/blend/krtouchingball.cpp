/*
 * Sets a ball against meshes: a query for the nearest point gives its direction, and moves along
 * that are repeated until the distance equals the radius or the steps run out.
 */
#include "toolpathstrategies/multiblade/blend/krtouchingball.h"

#include <cmath>

#include "meshtools/numbermeshes.h"

namespace RotConfSpace {

krTouchingBall::krTouchingBall(const Meshes& surfaces, double radius)
    : distance_(meshtools::NumberMeshes(surfaces)), radius_(radius) {}

krTouchingBall::Place krTouchingBall::GetPlace(const Point& center) const {
  return {center, center - distance_.FindClosest(center).closest};
}

krTouchingBall::Place krTouchingBall::MoveToSurface(const Point& center) const {
  constexpr int kMostSteps = 50;  // under an overhang each one leads from one side to the other
  constexpr double kTouch = 1e-6;
  Place place = GetPlace(center);
  for (int i = 0; i < kMostSteps; ++i) {
    const double distance = place.direction.Length();
    if (std::abs(distance - radius_) <= kTouch * radius_ || distance == 0) break;
    // With radius 5, distance 4 gives the factor 0.25, a move of 1 away; distance 10 gives -0.5, 5
    // closer.
    place = GetPlace(place.center + place.direction * (radius_ / distance - 1));
  }
  return place;
}

}  // namespace RotConfSpace
