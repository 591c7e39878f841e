/*
 * Collects the places where balls were to touch the hub and measures how far the real, flat-tipped
 * tool stays from them. AddCut samples each cut into stands, AllowSpacing raises the gap that is
 * tolerated, and MeasureWorst compares each stand's place with the tools of all cuts near it.
 * AllowSpacing has to come before MeasureWorst, which divides by the limit, and the threads that
 * add cuts have to be done by then.
 */
#include "toolpathstrategies/multiblade/tool/kruntouchedhub.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {

// Half as much more than a ball leaves in the middle between two cuts, and a little where they are close.
void krUntouchedHub::AllowSpacing(double spacing) {
  const double radius = bullMajor_ + bullMinor_;
  // With radius 5 and spacing 2 this is 1.5 * 4 / 40 + 0.15 = 0.3. The limit never shrinks.
  limit_ = std::max(limit_, 1.5 * spacing * spacing / (8 * radius) + 0.03 * radius);
}

void krUntouchedHub::AddCut(const std::vector<krToolStop>& stops) {
  const double radius = bullMajor_ + bullMinor_;
  std::vector<Stand> stands;
  double length = 0;
  for (size_t i = 0; i < stops.size(); ++i) {
    // The first stop is paired with itself, which gives a single stand of length 0. MeasureWorst
    // knows the start of a cut by that 0.
    const krToolStop &from = stops[i == 0 ? 0 : i - 1], &to = stops[i];
    const auto between = [](const Point& a, const Point& b, double share) {
      return a * (1 - share) + b * share;
    };
    const double way = Distance(from.position->GetSphereCenter(), to.position->GetSphereCenter());
    const int steps = 1 + static_cast<int>(way / (radius / 4));
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      const Point center = between(from.position->GetSphereCenter(), to.position->GetSphereCenter(), share);
      const Point up = between(from.position->GetHubDir(), to.position->GetHubDir(), share).Normalized();
      stands.push_back({center, center - up * radius, between(from.tool.point, to.tool.point, share),
                        between(from.tool.axis, to.tool.axis, share).Normalized(), length + way * share});
    }
    length += way;
  }
  // A cut goes in as one block, since MeasureWorst adds up stretches over neighbouring stands.
  const std::lock_guard lock(mutex_);
  stands_.insert(stands_.end(), stands.begin(), stands.end());
}

// To the corner's ring, to the disc in it, or to the flutes above.
double krUntouchedHub::GetGap(const Point& place, const Stand& stand) const {
  const Point way = place - stand.tip;
  const double height = way.Dot(stand.axis) - bullMinor_;
  const double off = std::max(0.0, (way - stand.axis * way.Dot(stand.axis)).Length() - bullMajor_);
  // Below the corner's centre the ring is nearest, above it the cylinder. On the axis at the tip
  // with bullMinor 1, height is -1 and off is 0, so the gap is 0. It is negative inside the tool.
  return (height < 0 ? std::hypot(off, height) : off) - bullMinor_;
}

double krUntouchedHub::MeasureWorst() const {
  using Box = cadcam::kr3dBoundingBox<double>;
  std::vector<uint32_t> numbers(stands_.size());
  for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = i;
  const cadcam::krBinarySpatialTree<uint32_t, Box> tips(
      numbers, [&](uint32_t i) { return Box(stands_[i].tip, stands_[i].tip); });
  const auto measureLeft = [&](const Stand& stand) {
    // The stand's own tool is tried first, which spares the search wherever it already comes close
    // enough.
    double left = GetGap(stand.place, stand);
    if (left <= limit_) return left;
    const double reach = 2 * (bullMajor_ + bullMinor_);
    tips.Visit([&](const Box& box) { return box.GetSquaredDistance(stand.place) <= reach * reach; },
               [&](uint32_t i) {
                 left = std::min(left, GetGap(stand.place, stands_[i]));
                 return left <= limit_;
               });
    return left;
  };
  const auto isFillet = [&](const Stand& stand) {
    return fillets_ && fillets_->Check(stand.center, -limit_);
  };
  double worst = 0, stretch = 0, start = 0;
  for (const Stand& stand : stands_) {
    const double left = measureLeft(stand);
    // Twice the limit left over a length of 3 counts as 6. At the start of the next cut the length
    // drops back to 0 and this term is meaningless, so the reset below must come before worst is
    // updated.
    stretch += left / limit_ * (stand.length - start);
    if (stand.length == 0 || left <= limit_ || isFillet(stand)) stretch = 0;
    start = stand.length;
    worst = std::max(worst, stretch);
  }
  return worst;
}

}  // namespace RotConfSpace
