#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

namespace RotConfSpace {

krBarrelFlank::krBarrelFlank(const cadcam::krBarrelAdvancedMill& mill)
    : profileRadius(mill.GetProfileRadius()),
      ballRadius(mill.GetToolDiameter() / 2),
      cornerRadius(mill.GetCornerRadius()),
      widestHeight(mill.GetAxialDistance()),
      smallestLean(-std::asin(std::clamp((mill.GetFluteLength() - widestHeight) / profileRadius, 0.0, 1.0))),
      largestLean(mathdef::kPi / 2 - krToolEnclosingBallExtractor(mill).profileAngle),
      lowest(widestHeight - profileRadius * std::sin(largestLean)),
      highest(widestHeight - profileRadius * std::sin(smallestLean)) {}

krBarrelFlank krBarrelFlank::MakeThinner(double radius) const {
  krBarrelFlank thinner = *this;
  thinner.ballRadius = radius;
  thinner.largestLean = mathdef::SafeAcos((profileRadius - radius) / (profileRadius - cornerRadius));
  thinner.widestHeight = cornerRadius + (profileRadius - cornerRadius) * std::sin(thinner.largestLean);
  thinner.lowest = thinner.widestHeight - profileRadius * std::sin(thinner.largestLean);
  thinner.highest += thinner.widestHeight - widestHeight;
  return thinner;
}

krBarrelFlank::Point krBarrelFlank::GetShift(const Point& normal, const Point& axis) const {
  const double across = axis.Dot(normal);
  const Point off = normal - axis * across;
  if (off.SquaredLength() < 1e-6) return {};
  // Where the profile ends, its end touches.
  const double lean = std::clamp(mathdef::SafeAsin(across, 1e-9), smallestLean, largestLean);
  return (off.Normalized() * (std::cos(lean) - 1) + axis * std::sin(lean)) * (profileRadius - ballRadius);
}

double krBarrelFlank::ClampToFlank(double heightAboveTip) const {
  return std::clamp(heightAboveTip, lowest, highest);
}

double krBarrelFlank::GetRadius(double heightAboveTip) const {
  const double below = (ClampToFlank(heightAboveTip) - widestHeight) / profileRadius;
  return ballRadius - profileRadius * (1 - std::sqrt(1 - below * below));
}

double krBarrelFlank::GetGap(const Point& tip, const Point& axis, const Point& point) const {
  const Point way = point - tip;
  const double height = way.Dot(axis), onFlank = ClampToFlank(height);
  const double beside = (way - axis * height).Length() - GetRadius(onFlank);
  return height == onFlank ? beside : std::hypot(std::max(beside, 0.0), height - onFlank);
}

}  // namespace RotConfSpace
