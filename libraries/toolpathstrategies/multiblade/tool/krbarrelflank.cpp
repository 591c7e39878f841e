/*
 * Describes a barrel mill's flank as an arc and relates it to the ball that touches the blade in
 * its stead. Heights count from the tip along the axis, and leans are angles on the arc, measured
 * from its middle. A height h lies at the lean whose sine is the height of the arc's centre less
 * h, divided by the profile's radius. Shifts, radii and gaps all follow from this.
 */
#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

namespace RotConfSpace {

namespace {

// Where the profile's arc is widest, from where the flutes are. Only for conical barrels these are two
// places: their flutes end below the arc's middle.
struct ArcMiddle {
  // Both are zero unless the smallest lean is positive. With a profile radius of 100 and a lean of
  // 0.1 they are about 0.5 and 10.
  explicit ArcMiddle(const krBarrelFlank& flank)
      : beyond(flank.profileRadius * (1 - std::cos(std::max(flank.smallestLean, 0.0)))),
        above(flank.profileRadius * std::sin(std::max(flank.smallestLean, 0.0))) {}
  double beyond, above;
};

}  // namespace

// The initialisers build on each other in the order in which the members are declared: the
// profile's radius before the leans, and these before the lowest and highest place.
krBarrelFlank::krBarrelFlank(const cadcam::krBarrelAdvancedMill& mill)
    : profileRadius(mill.GetProfileRadius()),
      ballRadius(krToolEnclosingBallExtractor(mill).GetRadius()),
      cornerRadius(mill.GetCornerRadius()),
      widestHeight(krToolEnclosingBallExtractor(mill).GetCenterHeight()),
      smallestLean(mathdef::SafeAsin((mill.GetAxialDistance() - mill.GetFluteLength()) / profileRadius)),
      largestLean(mathdef::kPi / 2 - krToolEnclosingBallExtractor(mill).profileAngle),
      lowest(mill.GetAxialDistance() - profileRadius * std::sin(largestLean)),
      highest(mill.GetAxialDistance() - profileRadius * std::sin(smallestLean)) {}

krBarrelFlank krBarrelFlank::MakeThinner(double radius) const {
  krBarrelFlank thinner = *this;
  thinner.ballRadius = radius;
  const ArcMiddle arc(*this);
  const double arcRadius = radius + arc.beyond;
  // The corner's centre lies on the axis, and its circle touches the arc from inside. For radii of
  // 100 and 2 and an arc 5 wide, the cosine is 95 / 98, a lean of about 0.25.
  thinner.largestLean = mathdef::SafeAcos((profileRadius - arcRadius) / (profileRadius - cornerRadius));
  const double arcHeight = cornerRadius + (profileRadius - cornerRadius) * std::sin(thinner.largestLean);
  thinner.widestHeight = arcHeight - arc.above;
  thinner.lowest = arcHeight - profileRadius * std::sin(thinner.largestLean);
  // The flutes keep their length above and below the widest place, so their end moves along with
  // it.
  thinner.highest += thinner.widestHeight - widestHeight;
  return thinner;
}

krBarrelFlank::Point krBarrelFlank::GetShift(const Point& normal, const Point& axis) const {
  const double across = axis.Dot(normal);
  const Point off = normal - axis * across;
  if (off.SquaredLength() < 1e-6) return {};
  // Where the profile ends, its end touches.
  const double lean = std::clamp(mathdef::SafeAsin(across, 1e-9), smallestLean, largestLean);
  const Point aside = off.Normalized();
  const ArcMiddle arc(*this);
  // With radii of 100 and 5 and a lean of 0.1, the mill's middle rises by about 9.5 and moves
  // nearly 0.5 towards the blade.
  return (aside * (std::cos(lean) - 1) + axis * std::sin(lean)) * (profileRadius - ballRadius) +
         aside * arc.beyond - axis * arc.above;
}

double krBarrelFlank::ClampToFlank(double heightAboveTip) const {
  return std::clamp(heightAboveTip, lowest, highest);
}

double krBarrelFlank::GetRadius(double heightAboveTip) const {
  const ArcMiddle arc(*this);
  const double below = (ClampToFlank(heightAboveTip) - (widestHeight + arc.above)) / profileRadius;
  // With radii of 100 and 5, the flank is about 4.5 wide at 10 above or below its widest place.
  return ballRadius + arc.beyond - profileRadius * (1 - std::sqrt(1 - below * below));
}

double krBarrelFlank::GetGap(const Point& tip, const Point& axis, const Point& point) const {
  const Point way = point - tip;
  const double height = way.Dot(axis), onFlank = ClampToFlank(height);
  const double beside = (way - axis * height).Length() - GetRadius(onFlank);
  // Clamping returns heights within the flank unchanged, so the exact comparison holds. Beyond its
  // ends the distance to the end's rim or face counts: 3 beside and 4 above give 5.
  return height == onFlank ? beside : std::hypot(std::max(beside, 0.0), height - onFlank);
}

}  // namespace RotConfSpace
