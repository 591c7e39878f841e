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

// Beside a place where a function is lower than around it.
template <class Function>
double FindLeast(const Function& function, double place, double least, double step, double accuracy) {
  for (; step > accuracy; step /= 2) {
    for (const double next : {place + step, place - step}) {
      const double value = function(next);
      if (value < least) least = value, place = next;
    }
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

  const Point side = cadcam::GetPerpendicular(position.axis), otherSide = position.axis.Cross(side);
  constexpr int kRimPoints = 24;
  constexpr double kStep = 2 * mathdef::kPi / kRimPoints;
  const auto onRim = [&](double angle) {
    return getDistance(center + (side * std::cos(angle) + otherSide * std::sin(angle)) * discRadius_);
  };
  std::array<double, kRimPoints> rim;
  for (int i = 0; i < kRimPoints; ++i) least = std::min(least, rim[i] = onRim(i * kStep));
  if (!isExact) return least;
  // Across the hub the disc stands on two places of its rim.
  for (int i = 0; i < kRimPoints; ++i) {
    if (rim[i] > rim[(i + 1) % kRimPoints] || rim[i] > rim[(i + kRimPoints - 1) % kRimPoints]) continue;
    least = std::min(least, FindLeast(onRim, i * kStep, rim[i], kStep / 2, 1e-3));
  }

  // Inside of its rim the disc can only stand on what is nearest to the part's axis at some height. Points of
  // one height lie on a line.
  const Point across = space_.GetRotationAxis().Cross(position.axis);
  const Point level = across.SquaredLength() > 1e-12 ? across.Normalized() : side;
  const Point rising = position.axis.Cross(level), fromOrigin = center - space_.GetOrigin();
  const auto nearAxis = [&](double height) {
    const double rise = std::clamp(height, -discRadius_, discRadius_);
    const double half = std::sqrt(std::max(0.0, (discRadius_ - rise) * (discRadius_ + rise)));
    const double along = -level.Dot(fromOrigin + rising * rise);
    return getDistance(center + rising * rise + level * std::clamp(along, -half, half));
  };
  constexpr int kLines = 8;  // on either side of the middle
  const double gap = discRadius_ / kLines;
  std::array<double, 2 * kLines + 1> lines;
  for (int i = 0; i <= 2 * kLines; ++i) lines[i] = nearAxis((i - kLines) * gap);
  for (int i = 0; i <= 2 * kLines; ++i) {
    if ((i > 0 && lines[i] > lines[i - 1]) || (i < 2 * kLines && lines[i] > lines[i + 1])) continue;
    least = std::min(least, FindLeast(nearAxis, (i - kLines) * gap, lines[i], gap / 2, discRadius_ * 1e-3));
  }
  return least;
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
