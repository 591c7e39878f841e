#include "toolpathstrategies/multiblade/output/heightbesidecollars.h"

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/output/milldowntotips.h"

namespace RotConfSpace {

std::function<double(const CIntersectionPoint& place)> FindHeightBesideCollars(const krWheel& wheel,
                                                                               double toolRadius) {
  const auto surfaces = wheel.GetSurfaces({krWheel::Collars});
  if (surfaces.empty()) return {};
  krBallOnContourCollisionChecker collars(wheel.space, toolRadius);
  for (const auto& surface : surfaces) collars.AddMesh(surface.mesh, surface.clearance);
  return [axis = wheel.space, collars, toolRadius, floor = wheel.hubContour,
          tips = StraightenEnds(*wheel.topContour, toolRadius)](const CIntersectionPoint& place) {
    using Point = CIntersectionPoint::Point;
    const Point up(place.toolAxis), center = place.position + up * toolRadius;
    // A little farther along the floor the ball would be deep in a step that has stopped it. What only goes
    // on from the floor, or falls away from it, is no deeper there. A larger mill was stopped earlier, beside
    // steps that are higher than what it leaves on the floor.
    constexpr double kFarther = 0.3, kMuchFarther = 1.5, kDeep = 0.1;  // of its radius
    const auto there = axis->ToCylindrical(center);
    const krContour::Point middle(there.radius, there.height);
    const krContourElement nearest = floor->FindNearest(middle);
    const auto isInStep = [&](double farther, double higher) {
      const krContour::Point p = middle + nearest.GetTangent().Normalized() * (farther * toolRadius) +
                                 nearest.GetUnitNormal() * (higher * toolRadius);
      return collars.Check(krBallOnContourCollisionChecker::Ball{p.x, p.y, -kDeep * toolRadius}, there.angle);
    };
    if (!isInStep(kFarther, 0) && !isInStep(-kFarther, 0) && !isInStep(kMuchFarther, 2) &&
        !isInStep(-kMuchFarther, 2))
      return 0.0;
    // Where the step is higher than the blades, so is the corner.
    const auto isBesideCorner = [&](const Point& p) {
      return GetHeightAboveTips(*tips, axis->ToProfile(p)) < toolRadius || collars.Check(p, toolRadius / 2);
    };
    double height = 0;
    while (height < tips->GetLength() && isBesideCorner(center + up * height)) height += toolRadius / 4;
    return height;
  };
}

}  // namespace RotConfSpace
