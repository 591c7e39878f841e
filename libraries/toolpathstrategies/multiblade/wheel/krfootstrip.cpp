/*
 * Carries a blade's lower border on towards the hub and below it. The constructor sums lengths and
 * normals along the border once, so that the normals around a joint are the difference of two
 * running sums. GetWay turns them into a direction, from which GetTip finds the end of the strip.
 */
#include "toolpathstrategies/multiblade/wheel/krfootstrip.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {
namespace {

using Point = krFootStrip::Point;

Point GetAcross(const Point& p, const Point& unitNormal) {
  return GetUnitOrZero(p - unitNormal * p.Dot(unitNormal));
}

}  // namespace

Point GetUnitOrZero(const Point& p) {
  return p == Point() ? p : p.Normalized();
}

krFootStrip::krFootStrip(std::vector<krFootSegment> segments, bool isClosed, const Space& space,
                         const krContour& hub)
    : space_(space), hub_(hub), isClosed_(isClosed), segments_(std::move(segments)) {
  Measure();
}

void krFootStrip::Measure() {
  for (const krFootSegment& segment : segments_) {
    const double length = Distance(segment.start, segment.end);
    // Stored before the segment is added: lengths 2, 3 and 5 give starts 0, 2 and 5.
    starts_.push_back(length_);
    normalsBefore_.push_back(normals_);
    length_ += length;
    normals_.Add(segment.normal, length);
    height_ = std::max(height_, hub_.GetSignedDistance(space_, segment.start));
  }
}

double krFootStrip::GetHubT(const Point& point) const {
  const auto place = space_.ToCylindrical(point);
  return hub_.GetTAtPoint(place.radius, place.height);
}

Point krFootStrip::GetDown(const Point& point) const {
  const krContourElement foot = hub_.FindT(GetHubT(point));
  return -TurnAboutAxis(space_, foot.GetUnitNormal(), space_.GetAngle(point));
}

Point krFootStrip::GetWay(const Point& point, size_t joint) const {
  const Point normal = GetNormal(joint);
  // Taken across the normal once more, as what the neighbouring normals give needn't lie in the
  // surface at this joint.
  return GetAcross(SumNormalsNear(joint).FindAcross(GetAcross(GetDown(point), normal)), normal);
}

Point krFootStrip::GetTip(const Point& point, const Point& way, bool endsOnHub) const {
  const double depth = std::max(0.0, hub_.GetSignedDistance(space_, point)) + height_;
  // From 3 above the hub, with a border up to 4 high, the depth is 7; a way at 60 degrees to
  // straight down needs 14. The 0.2 limits flat ways to five times the depth.
  const Point tip = point + way * (depth / std::max(way.Dot(GetDown(point)), 0.2));
  return endsOnHub ? FindHub(point, tip) : tip;
}

Point krFootStrip::GetNormal(size_t joint) const {
  const size_t count = segments_.size();
  const size_t before = joint > 0 ? joint - 1 : isClosed_ ? count - 1 : 0;
  const size_t behind = joint < count ? joint : isClosed_ ? 0 : count - 1;
  return GetUnitOrZero(segments_[before].normal + segments_[behind].normal);
}

mathdef::krSquareSum krFootStrip::SumNormalsNear(size_t joint) const {
  const double place = joint < segments_.size() ? starts_[joint] : length_;
  mathdef::krSquareSum normals = SumNormalsUpTo(place + 0.05 * length_);
  normals.Add(SumNormalsUpTo(place - 0.05 * length_), -1);
  return normals;
}

mathdef::krSquareSum krFootStrip::SumNormalsUpTo(double place) const {
  // On a closed border of length 100, place -5 becomes 95 less one round, which leaves minus the
  // last 5. Open borders are cut off at their ends instead.
  const double rounds = isClosed_ ? std::floor(place / length_) : 0;
  place = std::clamp(place - rounds * length_, 0.0, length_);
  const auto i = static_cast<size_t>(std::ranges::upper_bound(starts_, place) - starts_.begin()) - 1;
  mathdef::krSquareSum normals = normalsBefore_[i];
  normals.Add(segments_[i].normal, place - starts_[i]);
  normals.Add(normals_, rounds);
  return normals;
}

// Halves the stretch, with the hub between low and high. If below doesn't reach the hub, high
// stays 1 and below itself is returned.
Point krFootStrip::FindHub(const Point& above, const Point& below) const {
  double low = 0, high = 1;
  while (high - low > 1e-14) {
    const double middle = (low + high) / 2;
    (hub_.GetSignedDistance(space_, above + (below - above) * middle) > 0 ? low : high) = middle;
  }
  return above + (below - above) * high;
}

}  // namespace RotConfSpace
