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

// The tip is a disc that is as thick as its corners are round: so far the profile was moved. How far is the
// disc's nearest point? Its middle and places round its rim tell nearly, at a fraction of the cost.
double krBullNoseDropper::GetGap(const cc::krStaticPos& position, bool isExact) const {
  using Point = cc::krStaticPos::Point;
  const Point center = position.point + position.axis * cornerRadius_;
  const Point side = cadcam::GetPerpendicular(position.axis), otherSide = position.axis.Cross(side);
  const auto getDistance = [&](double x, double y) {
    return profile_->GetSignedDistance(space_, center + side * x + otherSide * y);
  };
  double x = 0, y = 0, least = getDistance(0, 0);
  const auto tryPoint = [&](double newX, double newY) {
    const double radius = std::hypot(newX, newY);
    const double shrink = radius > discRadius_ ? discRadius_ / radius : 1;
    const double distance = getDistance(newX * shrink, newY * shrink);
    if (distance >= least) return false;
    x = newX * shrink;
    y = newY * shrink;
    least = distance;
    return true;
  };
  if (discRadius_ > 0) {
    constexpr int kRimPoints = 24;
    constexpr double kStep = 2 * mathdef::kPi / kRimPoints;
    const auto tryRim = [&](double angle) {
      const double newX = discRadius_ * std::cos(angle), newY = discRadius_ * std::sin(angle);
      const double distance = getDistance(newX, newY);
      if (distance < least) least = distance, x = newX, y = newY;
      return distance;
    };
    std::array<double, kRimPoints> rim;
    for (int i = 0; i < kRimPoints; ++i) rim[i] = tryRim(i * kStep);
    if (!isExact) return least;
    // Across the hub the disc stands on two places of its rim.
    for (int i = 0; i < kRimPoints; ++i) {
      if (rim[i] > rim[(i + 1) % kRimPoints] || rim[i] > rim[(i + kRimPoints - 1) % kRimPoints]) continue;
      double angle = i * kStep, lowest = rim[i];
      for (double step = kStep / 2; step > 1e-3; step /= 2) {
        for (const double next : {angle + step, angle - step}) {
          const double distance = tryRim(next);
          if (distance < lowest) lowest = distance, angle = next;
        }
      }
    }
    for (double step = discRadius_ / 4; step > discRadius_ * 1e-3; step /= 2) {
      while (tryPoint(x + step, y) || tryPoint(x - step, y) || tryPoint(x, y + step) ||
             tryPoint(x, y - step)) {
      }
    }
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
