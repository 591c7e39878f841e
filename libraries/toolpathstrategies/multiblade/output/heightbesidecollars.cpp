#include "toolpathstrategies/multiblade/output/heightbesidecollars.h"

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/output/milldowntotips.h"

namespace RotConfSpace {

std::function<double(const CIntersectionPoint& place)> FindHeightBesideCollars(
    const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& axis,
    const krRotaryConfigurationSpaceGeo& wheel, double toolRadius) {
  const auto& mesh = wheel.GetMesh(krRotaryConfigurationSpaceGeo::Collars);
  if (!mesh || !axis || !wheel.topContour) return {};
  krBallOnContourCollisionChecker collars(axis, toolRadius);
  collars.AddMesh(mesh, toolRadius);  // as far from them a larger mill has left next to nothing
  return [axis, collars, toolRadius,
          tips = StraightenEnds(*wheel.topContour, toolRadius)](const CIntersectionPoint& place) {
    using Point = CIntersectionPoint::Point;
    const Point up(place.toolAxis), center = place.position + up * toolRadius;
    if (!collars.Check(center)) return 0.0;
    double height = 0;
    while (height < tips->GetLength() &&
           GetHeightAboveTips(*tips, axis->ToProfile(center + up * height)) < toolRadius)
      height += toolRadius / 4;
    return height;
  };
}

}  // namespace RotConfSpace
