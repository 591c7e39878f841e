#include "toolpathstrategies/multiblade/roughing/endbesidecollars.h"

#include <algorithm>
#include <cmath>

#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/finishing/krtrimslices.h"

namespace RotConfSpace {
namespace {

// The angles about the part along a slice, by t.
std::map<double, double> GetAngles(const krSlice& slice) {
  std::map<double, double> angles;
  for (const auto& cut : slice) {
    for (const auto& position : *cut) angles[position->GetT()] = position->GetAngleAroundPart();
  }
  return angles;
}

double Interpolate(const std::map<double, double>& angles, double t) {
  const auto next = angles.lower_bound(t);
  if (next == angles.end()) return angles.rbegin()->second;
  if (next == angles.begin()) return next->second;
  const auto last = std::prev(next);
  return std::lerp(last->second, next->second, (t - last->first) / (next->first - last->first));
}

class Channel {
 public:
  Channel(const krBallOnContourCollisionChecker& collars, const krCachedContour& layer,
          const krDirRoughingArea& area)
      : collars_(collars),
        layer_(layer),
        height_(area.begin()->second->front()->front()->GetLayerDistance() + collars.GetRadius()),
        first_(GetAngles(*area.begin()->second)),
        last_(GetAngles(*area.rbegin()->second)),
        low_(std::min(first_.begin()->first, last_.begin()->first)),
        high_(std::max(first_.rbegin()->first, last_.rbegin()->first)) {}

  double GetMiddle() const { return (low_ + high_) / 2; }
  // Whether a ball that is wider by so much meets a collar there, somewhere between the walls.
  bool IsBlocked(double t, double widening = 0) const {
    const krContourElement element = layer_.FindT(t);
    const krContour::Point center = element.GetPoint() + element.GetUnitNormal() * height_;
    const double from = Interpolate(first_, t), turn = Interpolate(last_, t) - from;
    const int steps = 1 + static_cast<int>(std::abs(turn * center.x) / (collars_.GetRadius() / 4));
    for (int i = 0; i <= steps; ++i) {
      if (collars_.Check(Ball{center.x, center.y, widening}, from + turn * i / steps)) return true;
    }
    return false;
  }
  // How far the ball gets from the middle, with this room before what stops it.
  double FindEnd(bool isLow, double room) const {
    const double middle = GetMiddle(), end = isLow ? low_ : high_;
    const int steps = 1 + static_cast<int>(std::abs(end - middle) / (collars_.GetRadius() / 4));
    double free = middle;
    for (int i = 1; i <= steps; ++i) {
      double blocked = middle + (end - middle) * i / steps;
      if (!IsBlocked(blocked)) {
        free = blocked;
        continue;
      }
      while (std::abs(blocked - free) > 0.1 * room) {
        const double between = (free + blocked) / 2;
        (IsBlocked(between) ? blocked : free) = between;
      }
      return LeaveRoom(free, room);
    }
    return end;
  }

 private:
  using Ball = krBallOnContourCollisionChecker::Ball;

  // Steps may rise gently: then it takes a longer way back until the ball is as far off them. Where a collar
  // also goes on from the floor it never is.
  double LeaveRoom(double end, double room) const {
    const double toMiddle = GetMiddle() - end;
    const auto goBack = [&](double way) {
      return end + std::copysign(std::min(way, std::abs(toMiddle)), toMiddle);
    };
    for (double way = room; way < collars_.GetRadius() / 4; way *= 2) {
      if (!IsBlocked(goBack(way), room)) return goBack(way);
    }
    return goBack(room);
  }

  const krBallOnContourCollisionChecker& collars_;
  const krCachedContour& layer_;
  double height_;  // of the ball's centre above the layer
  std::map<double, double> first_, last_;
  double low_, high_;
};

}  // namespace

void EndBesideCollars(const krBallOnContourCollisionChecker& collars, const krCachedContour& layer,
                      double room, krRoughingAreas& areas) {
  areas.Filter();
  const std::vector<std::shared_ptr<krRoughingArea>> all(areas.begin(), areas.end());
  misc::krParallelForEach({.chunkSize = 1}, all, [&](const auto& area) {
    const Channel channel(collars, layer, area->GetDirection());
    if (channel.IsBlocked(channel.GetMiddle())) return;
    const double low = channel.FindEnd(true, room), high = channel.FindEnd(false, room);
    for (const auto& direction : {area->first, area->second}) {
      if (!direction) continue;
      for (const auto& [place, slice] : *direction) TrimSliceByT(*slice, low, high);
    }
  });
}

}  // namespace RotConfSpace
