/*
 * Drops cuts from a slice when votes sampled along them say that the ball runs on the back of the
 * surface it touches. Each vote compares the ball's offset with the normal of the triangle its
 * position names.
 */
#include "toolpathstrategies/multiblade/tool/krbehindmaterialchecker.h"

#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

krBehindMaterialChecker::Side krBehindMaterialChecker::ClassifyPosition(
    const krToolPosition& position) const {
  using Point = krToolPosition::Point;
  if (!position.HasSphereTriangle()) return Side::Unknown;
  const cc::collTri& triangle = triangles_->GetTriangleByIndex(position.GetSphereTriangle());
  const Point normal = (triangle.p1 - triangle.p0).Cross(triangle.p2 - triangle.p0).Normalized();
  if (!skipsHubTest_ && normal.Dot(position.GetHubDir()) > std::cos(10 * mathdef::kDegToRad))
    return Side::Unknown;
  // What counts is on which side of the surface, round the part, the ball stands.
  const Point touched = cadcam::ClosestPointOnTriangle3d(triangle, position.GetSphereCenter());
  const Point round = (touched - space_->GetOrigin()).Cross(space_->GetRotationAxis());
  // The direction round the part enters twice, so its sign cancels: offset -2 and normal -0.5
  // along it give 1, Front. Zero counts as Behind.
  const double side = (position.GetSphereCenter() - touched).Dot(round) * round.Dot(normal);
  return side > 0 ? Side::Front : Side::Behind;
}

bool krBehindMaterialChecker::IsCutBehindMaterial(krCut& cut) const {
  constexpr int kSamples = 20;
  if (cut.empty()) return true;
  cut.SetHeights();
  int behind = 0;
  auto position = cut.begin();
  for (int i = 0; i < kSamples; ++i) {
    // Dividing by 19 puts samples on both ends.
    position = cut.AdvanceToHeight(position, cut.GetLength() * i / (kSamples - 1));
    const Side side = ClassifyPosition(**position);
    if (side != Side::Unknown) behind += side == Side::Behind ? 1 : -1;
  }
  // Unknown samples don't vote: 8 behind, 7 in front and 5 unknown give 1, true. Ties give false.
  return behind > 0;
}

void krEraseCutsBehindMaterial::operator()(krSlice& slice) {
  slice.remove_if([this](const auto& cut) { return checker_.IsCutBehindMaterial(*cut); });
}

}  // namespace RotConfSpace
