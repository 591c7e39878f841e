#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

#include <algorithm>
#include <cmath>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

// Flat tips that lean leave more than a ball does in the middle between two cuts, and some where they are
// close. Along fillets and twisted blades nearly every job has long strips that are little deeper.
void krUntouchedPlaces::AllowSpacing(double spacing) {
  const double radius = bullMajor_ + bullMinor_;
  limit_ = std::max(limit_, 2.5 * spacing * spacing / (8 * radius) + 0.05 * radius);
}

void krUntouchedPlaces::CutBlades(const misc::krAutoPointer<krContactAndNormalFinder>& blades,
                                  double layerDistance) {
  blades_ = blades;
  layerDistance_ = layerDistance;
}

void krUntouchedPlaces::AddCut(const std::vector<krToolStop>& stops) {
  const double radius = bullMajor_ + bullMinor_;
  std::vector<Stand> stands;
  double length = 0;
  for (size_t i = 0; i < stops.size(); ++i) {
    const krToolStop &from = stops[i == 0 ? 0 : i - 1], &to = stops[i];
    const auto between = [](const Point& a, const Point& b, double share) {
      return a * (1 - share) + b * share;
    };
    const double way = Distance(from.position->GetSphereCenter(), to.position->GetSphereCenter());
    const int steps = 1 + static_cast<int>(way / (radius / 4));
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      stands.push_back({between(from.position->GetSphereCenter(), to.position->GetSphereCenter(), share),
                        between(from.position->GetHubDir(), to.position->GetHubDir(), share).Normalized(),
                        between(from.tool.point, to.tool.point, share),
                        between(from.tool.axis, to.tool.axis, share).Normalized(), length + way * share});
    }
    length += way;
  }
  const std::lock_guard lock(mutex_);
  stands_.insert(stands_.end(), stands.begin(), stands.end());
}

krUntouchedPlaces::Tree krUntouchedPlaces::MakeTree(Point Stand::*point) const {
  std::vector<uint32_t> numbers(stands_.size());
  for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = i;
  return {numbers,
          [&](uint32_t i) { return cadcam::kr3dBoundingBox<double>(stands_[i].*point, stands_[i].*point); }};
}

// To the corner's ring, to the disc in it, or to the flutes above.
double krUntouchedPlaces::GetGap(const Point& place, const Stand& stand) const {
  const Point way = place - stand.tip;
  const double height = way.Dot(stand.axis) - bullMinor_;
  const double off = std::max(0.0, (way - stand.axis * way.Dot(stand.axis)).Length() - bullMajor_);
  return (height < 0 ? std::hypot(off, height) : off) - bullMinor_;
}

// What the stand leaves, and if that's more than the limit, all others.
double krUntouchedPlaces::MeasureLeft(const Point& place, const Stand& stand, const Tree& tips,
                                      double limit) const {
  double left = GetGap(place, stand);
  if (left <= limit) return left;
  const double reach = 2 * (bullMajor_ + bullMinor_);
  tips.Visit([&](const auto& box) { return box.GetSquaredDistance(place) <= reach * reach; },
             [&](uint32_t i) {
               left = std::min(left, GetGap(place, stands_[i]));
               return left <= limit;
             });
  return left;
}

// What a corner leaves more than a ball in the middle between two cuts, where the tip leans by half a right
// angle.
double krUntouchedPlaces::GetRidge(double distance) const {
  const double half = distance / 2;
  return (half < bullMinor_ ? std::hypot(half, bullMinor_) : (half + bullMinor_) * std::sqrt(0.5)) -
         bullMinor_;
}

// The nearest cut of the layers above. On walls that lean it lies farther away than the layers.
const krUntouchedPlaces::Stand* krUntouchedPlaces::FindAbove(const Stand& stand, const Tree& centers) const {
  const double reach = 4 * std::max(bullMajor_ + bullMinor_, layerDistance_);
  double nearest = reach * reach;
  const Stand* above = nullptr;
  centers.VisitNearest([&](const auto& box) { return box.GetSquaredDistance(stand.center); },
                       [&] { return nearest; },
                       [&](uint32_t i) {
                         const Point way = stands_[i].center - stand.center;
                         const double distance = way.SquaredLength();
                         if (way.Dot(stand.up) < layerDistance_ / 2 || distance >= nearest) return;
                         nearest = distance;
                         above = &stands_[i];
                       });
  return above;
}

double krUntouchedPlaces::MeasureOnBlade(const Stand& stand, const Tree& tips, const Tree& centers) const {
  const double radius = bullMajor_ + bullMinor_;
  const auto touched = blades_->FindNearestBladePoint(stand.center);
  if (!touched) return 0;
  const Stand* above = FindAbove(stand, centers);
  // In fillets the ball's way to the next layer is short, and so is what may be left on it.
  const double ridge = GetRidge(above ? Distance(stand.center, above->center) : layerDistance_);
  const auto measure = [&](const Point& place, double leftByBall) {
    const double limit = leftByBall + ridge + 0.03 * radius;
    const double left = MeasureLeft(place, stand, tips, limit);
    // The job may ask for less than the blade: then the ball leaves less than nothing.
    return left <= limit ? 0 : left / std::max(limit, 0.03 * radius);
  };
  double share = measure(*touched, Distance(*touched, stand.center) - radius);
  // In a fillet as wide as itself the ball touches the wall and, below it, where the fillet begins.
  const Point below = *blades_->FindNearestBladePoint(stand.center - stand.up * radius);
  const double leftBelow = Distance(below, stand.center) - radius;
  if (leftBelow < 0.01 * radius) share = std::max(share, measure(below, leftBelow));
  if (!above) return share;
  const Point between = (*touched + *blades_->FindNearestBladePoint(above->center)) / 2;
  const Point place = *blades_->FindNearestBladePoint(between);
  return std::max(
      share,
      measure(place, std::min(Distance(place, stand.center), Distance(place, above->center)) - radius));
}

double krUntouchedPlaces::MeasureOnHub(const Stand& stand, const Tree& tips) const {
  const Point place = stand.center - stand.up * (bullMajor_ + bullMinor_);
  const double left = MeasureLeft(place, stand, tips, limit_);
  return left > limit_ && fillets_ && fillets_->Check(stand.center, -limit_) ? 0 : left / limit_;
}

double krUntouchedPlaces::MeasureWorst(double badEnough, interact::krUpdateHandlerExecutant* progress) const {
  constexpr size_t kBlock = 4096;
  const Tree tips = MakeTree(&Stand::tip), centers = blades_ ? MakeTree(&Stand::center) : Tree();
  std::vector<double> shares(stands_.size());  // of what may be left
  double worst = 0, stretch = 0, start = 0;
  for (size_t first = 0; first < shares.size() && worst < badEnough; first += kBlock) {
    if (progress) progress->CheckAbort();
    const size_t end = std::min(first + kBlock, shares.size());
    misc::krParallelFor({}, static_cast<int32_t>(first), static_cast<int32_t>(end), [&](int32_t i) {
      const Stand& stand = stands_[static_cast<size_t>(i)];
      shares[static_cast<size_t>(i)] =
          blades_ ? MeasureOnBlade(stand, tips, centers) : MeasureOnHub(stand, tips);
    });
    for (size_t i = first; i < end; ++i) {
      const double length = stands_[i].length;
      stretch = length == 0 || shares[i] <= 1 ? 0 : stretch + shares[i] * (length - start);
      start = length;
      worst = std::max(worst, stretch);
    }
  }
  return worst;
}

}  // namespace RotConfSpace
