#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "params/krtpengineex.h"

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
  profile_ = RotConfSpace::krContourUtilities::AddPoints(profile_, profile_->GetLength() / 500);
}

namespace {

// The least value between two places, sought beside all that are lower than their neighbours.
template <class Function>
double FindLeast(const Function& function, double from, double to, double accuracy) {
  constexpr int kParts = 24;
  const double part = (to - from) / kParts;
  std::array<double, kParts + 1> values;
  for (int i = 0; i <= kParts; ++i) values[i] = function(from + i * part);
  double least = *std::ranges::min_element(values);
  for (int i = 0; i <= kParts; ++i) {
    if (values[i] > values[std::max(i - 1, 0)] || values[i] > values[std::min(i + 1, kParts)]) continue;
    double place = from + i * part, lowest = values[i];
    for (double step = part / 2; step > accuracy; step /= 2) {
      for (const double next : {std::min(place + step, to), std::max(place - step, from)}) {
        const double value = function(next);
        if (value < lowest) lowest = value, place = next;
      }
    }
    least = std::min(least, lowest);
  }
  return least;
}

}  // namespace

// The tip is a disc that is as thick as its corners are round: so far the profile was moved. How far is the
// disc's nearest point? Its middle and places round its rim tell nearly, at a fraction of the cost.
double krBullNoseDropper::GetGap(const cc::krStaticPos& position, bool isExact) const {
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
  least = std::min(least, FindLeast(onRim, 0, 2 * mathdef::kPi, isExact ? kAccuracy : HUGE_VAL));
  if (!isExact) return least;

  // Within the rim, as on the rim of the hub, it can only stand on what is nearest to the part's axis at some
  // height. Points of one height lie on a line.
  const Point across = space_.GetRotationAxis().Cross(position.axis);
  const Point level = across.SquaredLength() > 1e-12 ? across.Normalized() : side;
  const Point rising = position.axis.Cross(level), fromOrigin = center - space_.GetOrigin();
  const auto nearAxis = [&](double rise) {
    const double half = std::sqrt(std::max(0.0, (discRadius_ - rise) * (discRadius_ + rise)));
    const double along = -level.Dot(fromOrigin + rising * rise);
    return getDistance(center + rising * rise + level * std::clamp(along, -half, half));
  };
  return std::min(least, FindLeast(nearAxis, -discRadius_, discRadius_, kAccuracy * discRadius_));
}

// A step as long as the gap never leads past the first touch, but for what the quick search misses. That is
// made up for at the end.
bool krBullNoseDropper::Drop(cc::krStaticPos& position) const {
  constexpr int kMostSteps = 200;
  const double farthest = 1000 * profile_->GetLength();  // from there on it only runs away
  cc::krStaticPos dropped = position;
  bool isExact = false;
  for (int i = 0; i < kMostSteps; ++i) {
    const double gap = GetGap(dropped, isExact);
    if (std::abs(gap) > farthest) return false;
    dropped.point -= dropped.axis * gap;
    if (std::abs(gap) > tolerance_ / 2) continue;
    if (isExact) {
      position = dropped;
      return true;
    }
    isExact = true;
  }
  return false;
}
