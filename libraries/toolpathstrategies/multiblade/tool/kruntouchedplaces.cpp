#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

#include <algorithm>
#include <cmath>

#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {

// Flat tips that lean leave more than a ball does in the middle between two cuts, and some where they are
// close. Along fillets and twisted blades nearly every job has long strips that are little deeper.
void krUntouchedPlaces::AllowSpacing(double spacing) {
  const double radius = bullMajor_ + bullMinor_, leftByBall = spacing * spacing / (8 * radius);
  limit_ = std::max(limit_, 2.5 * leftByBall + 0.03 * radius);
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
    const Point ahead = to.position->GetSphereCenter() - from.position->GetSphereCenter();
    const double way = ahead.Length();
    const int steps = 1 + static_cast<int>(way / (radius / 4));
    for (int k = 1; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      stands.push_back({between(from.position->GetSphereCenter(), to.position->GetSphereCenter(), share),
                        between(from.position->GetHubDir(), to.position->GetHubDir(), share).Normalized(),
                        between(from.tool.point, to.tool.point, share),
                        between(from.tool.axis, to.tool.axis, share).Normalized(), length + way * share,
                        ahead});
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

template <class IsOnWay>
const krUntouchedPlaces::Stand* krUntouchedPlaces::FindNearest(const Stand& stand, const Tree& centers,
                                                               double reach, const IsOnWay& isOnWay) const {
  double nearest = reach * reach;
  const Stand* found = nullptr;
  centers.VisitNearest([&](const auto& box) { return box.GetSquaredDistance(stand.center); },
                       [&] { return nearest; },
                       [&](uint32_t i) {
                         const Point way = stands_[i].center - stand.center;
                         const double distance = way.SquaredLength();
                         if (distance >= nearest || !isOnWay(way)) return;
                         nearest = distance;
                         found = &stands_[i];
                       });
  return found;
}

// The nearest cut of the layers above. On walls that lean it lies farther away than the layers.
const krUntouchedPlaces::Stand* krUntouchedPlaces::FindAbove(const Stand& stand, const Tree& centers) const {
  return FindNearest(stand, centers, 4 * std::max(bullMajor_ + bullMinor_, layerDistance_),
                     [&](const Point& way) { return way.Dot(stand.up) >= layerDistance_ / 2; });
}

std::array<krUntouchedPlaces::Place, 2> krUntouchedPlaces::FindPlacesInCorner(const Point& center,
                                                                              const Point& up) const {
  const double height = blades_->GetHeightAboveHub(center) - cornerStock_->onHub;
  const Point off = center - blades_->FindNearestBladePoint(center).value_or(center);
  const double distance = off.Length(), gap = distance - cornerStock_->onBlades;
  const Place onHub{center - up * height, up};
  const Place onBlade = distance == 0 ? onHub : Place{center - off * (gap / distance), off / distance};
  return height <= gap ? std::array{onHub, onBlade} : std::array{onBlade, onHub};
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
  // Coarse facets begin farther aside. The less the ball finishes that place, the more may be left there.
  const double missed = std::max(0.0, leftBelow - 0.01 * radius);
  if (leftBelow < 0.05 * radius) share = std::max(share, measure(below, leftBelow + 4 * missed));
  // A tip that points into such a fillet stands on both sides of it.
  const Point faced = *blades_->FindNearestBladePoint(stand.center - stand.axis * radius);
  const double leftFaced = Distance(faced, stand.center) - radius;
  if (leftFaced < 0.05 * radius) share = std::max(share, measure(faced, leftFaced));
  if (!above) return share;
  const Point between = (*touched + *blades_->FindNearestBladePoint(above->center)) / 2;
  const Point place = *blades_->FindNearestBladePoint(between);
  return std::max(
      share,
      measure(place, std::min(Distance(place, stand.center), Distance(place, above->center)) - radius));
}

// Where the ball touches, and half way to the cuts on both sides. What lies beyond the outermost ones is
// another tool's.
double krUntouchedPlaces::MeasureInCorner(const Stand& stand, const Tree& tips, const Tree& centers) const {
  const double radius = bullMajor_ + bullMinor_;
  const auto getLeftByBall = [&](const Point& place) { return Distance(place, stand.center) - radius; };
  const auto measure = [&](const Point& place, double spacing) {
    spacing = std::max(spacing, cornerSpacing_);
    const double leftByBall = std::max(getLeftByBall(place), spacing * spacing / (8 * radius));
    const double limit = 1.25 * (leftByBall + GetRidge(spacing)) + 0.02 * radius;
    return MeasureLeft(place, stand, tips, limit) / limit;
  };
  const auto [touched, other] = FindPlacesInCorner(stand.center, stand.up);
  double share = measure(touched.point, 0);
  // Flat tips bridge the corner in which a ball touches both sides, and finishes a fillet that it nearly
  // fills.
  const auto isFinishedByBall = [&](const Place& place) {
    return getLeftByBall(place.point) < 0.05 * radius;
  };
  if (const Point out = touched.normal + other.normal; isFinishedByBall(other) && out != Point()) {
    share = std::max(share, measure(other.point, 0));
    const Place middle =
        FindPlacesInCorner(stand.center - out.Normalized() * (0.9 * radius), stand.up).front();
    if (isFinishedByBall(middle)) share = std::max(share, measure(middle.point, 0));
  }
  const Point across = stand.ahead.Cross(touched.normal);
  for (const Point& side : {across, -across}) {
    const Stand* beside = FindNearest(stand, centers, radius, [&](const Point& way) {
      return way.Dot(side) > 0.7 * way.Length() * side.Length();
    });
    if (!beside) continue;
    const Place between = FindPlacesInCorner((stand.center + beside->center) / 2, stand.up).front();
    share = std::max(share, measure(between.point, Distance(stand.center, beside->center)));
  }
  return share;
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
      shares[static_cast<size_t>(i)] = !blades_       ? MeasureOnHub(stand, tips)
                                       : cornerStock_ ? MeasureInCorner(stand, tips, centers)
                                                      : MeasureOnBlade(stand, tips, centers);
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
