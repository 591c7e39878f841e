/*
 * Gives points of cut lines flat coordinates, the angle about the axis as u and the length along
 * the profile as v, and sums a signed area in them. The constructor adds up the profile's lengths
 * once, so that Create only has to add the distance from the start of the point's segment.
 */
#include "meshtools/slicing/krcutpointfactory.h"

#include <numbers>

#include "mathdef/krangles.h"

namespace meshtools {

krCutPointFactory::krCutPointFactory(const cadcam::krTCylCoordSpace<double>& space,
                                     const cadcam::kr2dPolyLine<double>& profile)
    : space_(space), profile_(profile) {
  const auto& points = profile.GetPoints();
  for (size_t i = 0; i < points.size(); ++i) {
    // Profile points (1, 0), (2, 0), (2, 3) give 0, 1, 4.
    lengths_.push_back(i == 0 ? 0 : lengths_.back() + Distance(points[i - 1], points[i]));
  }
}

CutPoint krCutPointFactory::Create(const CutLinePoint& source) const {
  KR_ASSERT(source.lineIndex < lengths_.size());
  const cadcam::krTCylPoint<double> place = space_.ToCylindrical(source.position);
  const cadcam::krTPoint2d<double>& start = profile_.GetPoints()[source.lineIndex];
  const double v = lengths_[source.lineIndex] + Distance(start, {place.radius, place.height});
  return {source.position, place.angle, v, source.normal, !source.isInnerEdge};
}

double krCutPointFactory::ComputeSignedArea(const std::vector<CutPoint>& points) {
  constexpr double kTurn = 2 * std::numbers::pi;
  double area = 0, angle = points.empty() ? 0 : points[0].u;
  for (size_t i = 1; i < points.size(); ++i) {
    // Keeps u continuous across the jump of the angle: after 3.1, an angle of -3.1 counts as about
    // 3.18.
    const double next = mathdef::WrapToNearest(angle, points[i].u, kTurn);
    area += angle * points[i].v - next * points[i - 1].v;
    angle = next;
  }
  return area;
}

}  // namespace meshtools
