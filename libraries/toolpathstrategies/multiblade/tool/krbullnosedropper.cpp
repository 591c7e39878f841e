#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "params/krtpengineex.h"

namespace {

// How sharply a profile bends off a tool that stands on it, as 1 / radius. Its points lie as near to each
// other as the tolerance needs, but for those at corners.
double FindSharpestBend(const RotConfSpace::krContour& profile, double tolerance) {
  const auto& elements = profile.GetElements();
  double sharpest = 0;
  for (size_t i = 0; i < elements.size(); ++i) {
    const auto point = elements[i].GetPoint();
    if (point.x > 0) sharpest = std::max(sharpest, 1 / point.x);  // round the axis
    if (i == 0 || i + 1 == elements.size()) continue;
    const auto in = point - elements[i - 1].GetPoint(), out = elements[i + 1].GetPoint() - point;
    const double turn = std::atan2(in.Cross(out), in.Dot(out)), length = (in.Length() + out.Length()) / 2;
    if (turn * length > 8 * tolerance) return HUGE_VAL;
    sharpest = std::max(sharpest, turn / length);
  }
  return sharpest;
}

}  // namespace

krBullNoseDropper::krBullNoseDropper(const cadcam::krTCylCoordSpace<double>& space,
                                     const misc::krAutoPointer<RotConfSpace::krVirtualContour>& profile,
                                     double diameter, double cornerRadius, double tolerance)
    : space_(space),
      profile_(
          RotConfSpace::krVirtualContour::CreateOffset(profile, cornerRadius)->GetContour(tolerance / 2)),
      discRadius_(std::max(0.0, diameter / 2 - cornerRadius)),
      cornerRadius_(cornerRadius),
      tolerance_(tolerance) {
  if (!profile_ || profile_->GetElements().empty())
    throw krTpengineEx(0, L"Nothing is left of the profile that the tool is to touch");
  sharpestBend_ = FindSharpestBend(*profile_, tolerance);
  profile_ = RotConfSpace::krContourUtilities::AddPoints(profile_, profile_->GetLength() / 500);
}

// The least value between two places, sought beside all that are lower than their neighbours. While the tool
// goes down, that is asked again and again: what can't have become the lowest since is left out.
class krBullNoseDropper::LeastSearch {
 public:
  // The point that is measured goes along an arc of this radius, past what bends so sharply at most. The
  // places are angles.
  LeastSearch(double from, double to, double radius, double sharpestBend, double tolerance)
      : from_(from),
        to_(to),
        part_((to - from) / kParts),
        slope_(kSteepest * radius),
        bend_(kSteepest * (radius + radius * radius * sharpestBend)),
        fine_(tolerance / 20) {
    bounds_.fill(-HUGE_VAL);
  }

  void Move(double way) {
    for (double& bound : bounds_) bound -= kSteepest * way;
  }

  // No more than what is known already.
  template <class Function>
  double Find(const Function& function, double accuracy, double least) {
    const double reach = part_ / 2 > accuracy ? GetReach(part_) : 0;
    std::array<double, kParts + 1> values;
    values.fill(HUGE_VAL);
    const auto ask = [&](size_t i) {
      values[i] = bounds_[i] = function(from_ + static_cast<double>(i) * part_);
      least = std::min(least, values[i]);
    };
    const auto lowest = static_cast<size_t>(std::ranges::min_element(bounds_) - bounds_.begin());
    ask(lowest);
    for (size_t i = 0; i <= kParts; ++i)
      if (i != lowest && bounds_[i] - reach < least) ask(i);
    for (size_t i = 0; i <= kParts && reach > 0; ++i) {
      if (values[i] - reach >= least || values[i] > values[std::max<size_t>(i, 1) - 1] ||
          values[i] > values[std::min(i + 1, kParts)])
        continue;
      double place = from_ + static_cast<double>(i) * part_, value = values[i];
      for (double step = part_ / 2; step > accuracy && value - GetReach(2 * step) < least - fine_;
           step /= 2) {
        for (const double next : {std::min(place + step, to_), std::max(place - step, from_)}) {
          const double other = function(next);
          if (other < value) value = other, place = next;
        }
        least = std::min(least, value);
      }
    }
    return least;
  }

 private:
  static constexpr size_t kParts = 24;
  // Distances from a profile change by as much as the point moves, and beside its corners faster.
  static constexpr double kSteepest = 1.5;

  // How much less than at both ends of a stretch there may be between them.
  double GetReach(double length) const { return std::min(slope_ * length, bend_ * length * length / 8); }

  const double from_, to_, part_, slope_, bend_, fine_;
  std::array<double, kParts + 1> bounds_;  // below which no value lies
};

// The tip is a disc that is as thick as its corners are round: so far the profile was moved. How far is the
// disc's nearest point? Its middle and places round its rim tell nearly, at a fraction of the cost.
double krBullNoseDropper::GetGap(const cc::krStaticPos& position, bool isExact, LeastSearch& rim,
                                 LeastSearch& line) const {
  using Point = cc::krStaticPos::Point;
  const Point center = position.point + position.axis * cornerRadius_;
  const auto getDistance = [&](const Point& point) { return profile_->GetSignedDistance(space_, point); };
  double least = getDistance(center);
  if (discRadius_ <= 0) return least;

  // Across the hub it stands on two places of its rim.
  const Point side = cadcam::GetPerpendicular(position.axis), otherSide = position.axis.Cross(side);
  const auto onRim = [&](double angle) {
    return getDistance(center + (side * std::cos(angle) + otherSide * std::sin(angle)) * discRadius_);
  };
  constexpr double kAccuracy = 1e-3;
  least = rim.Find(onRim, isExact ? kAccuracy : HUGE_VAL, least);
  if (!isExact) return least;

  // Within the rim, as on the rim of the hub, it can only stand on what is nearest to the part's axis at some
  // height. Points of one height lie on a line.
  const Point across = space_.GetRotationAxis().Cross(position.axis);
  const Point level = across.SquaredLength() > 1e-12 ? across.Normalized() : side;
  const Point rising = position.axis.Cross(level), fromOrigin = center - space_.GetOrigin();
  const double along = -level.Dot(fromOrigin);
  const auto nearAxis = [&](double angle) {
    const double rise = discRadius_ * std::sin(angle), half = discRadius_ * std::cos(angle);
    return getDistance(center + rising * rise + level * std::clamp(along, -half, half));
  };
  return line.Find(nearAxis, kAccuracy, least);
}

// A step as long as the gap never leads past the first touch, but for what the quick search misses. That is
// made up for at the end.
bool krBullNoseDropper::Drop(cc::krStaticPos& position) const {
  constexpr int kMostSteps = 200;
  const double farthest = 1000 * profile_->GetLength();  // from there on it only runs away
  cc::krStaticPos dropped = position;
  LeastSearch rim(0, 2 * mathdef::kPi, discRadius_, sharpestBend_, tolerance_),
      line(-mathdef::kPi / 2, mathdef::kPi / 2, discRadius_, sharpestBend_, tolerance_);
  bool isExact = false;
  for (int i = 0; i < kMostSteps; ++i) {
    const double gap = GetGap(dropped, isExact, rim, line);
    if (std::abs(gap) > farthest) return false;
    dropped.point -= dropped.axis * gap;
    rim.Move(std::abs(gap));
    line.Move(std::abs(gap));
    if (std::abs(gap) > tolerance_ / 2) continue;
    if (isExact) {
      position = dropped;
      return true;
    }
    isExact = true;
  }
  return false;
}
