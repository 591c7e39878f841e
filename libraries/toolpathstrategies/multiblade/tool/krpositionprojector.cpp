/*
 * Finds where a tool that slides along its axis meets the mesh set, in two stages. Whole steps up
 * or down bracket the contact between a free offset and a colliding one, then halving narrows the
 * bracket. The place returned is its free end.
 */
#include "toolpathstrategies/multiblade/tool/krpositionprojector.h"

#include <algorithm>

#include "cadcam/spatial/closestpointontriangle.h"

namespace RotConfSpace {

krPositionProjector::Contact krPositionProjector::MoveToContact(const cc::krStaticPos& position,
                                                                double distance) {
  constexpr double kAccuracy = 1e-9;  // of a step
  const auto placeAt = [&](double offset) {
    cc::krStaticPos place = position;
    place.point = position.point + position.axis * offset;
    return place;
  };
  double free = std::max(distance, 0.0);
  const double lowest = std::min(distance, 0.0);
  std::optional<double> colliding;
  while (meshes_.CheckPosition(placeAt(free))) {
    colliding = free;
    free += step_;
  }
  while (!colliding && free > lowest) {
    const double next = std::max(free - step_, lowest);
    if (meshes_.CheckPosition(placeAt(next))) {
      colliding = next;
    } else {
      free = next;
    }
  }
  if (!colliding) return {placeAt(free), {}};

  double reach = (free - *colliding) / 2;
  cc::krCollOpMeshSet::Triangles near;
  // With a ball, the triangles around the bracket's middle are gathered once, and the checks below
  // get only these.
  if (ballHeight_) {
    const cc::krStaticPos between = placeAt((free + *colliding) / 2);
    near = meshes_.FindNear(between.point + between.axis * *ballHeight_, reach);
  }
  // From a bracket of a full step this takes 30 halvings, as 2^-30 is just under 1e-9.
  for (; free - *colliding > kAccuracy * step_; reach /= 2) {
    const double middle = (free + *colliding) / 2;
    if (ballHeight_ ? meshes_.CheckNear(placeAt(middle), reach, near)
                    : meshes_.CheckPosition(placeAt(middle))) {
      colliding = middle;
    } else {
      free = middle;
    }
  }
  Contact contact{placeAt(free), {}};
  // Asked again at the colliding end, because the free end has no triangles to report. The first
  // one found stands for all.
  if (meshes_.CheckPositionParts(placeAt(*colliding))) {
    contact.touched = cadcam::ClosestPointOnTriangle3d(
        meshes_.GetTriangleByIndex(meshes_.GetCollidingTriangles().front()), placeAt(free + step_).point);
  }
  return contact;
}

}  // namespace RotConfSpace
