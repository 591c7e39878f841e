/*
 * Works out in which directions a tool is free at a position, and judges directions against the
 * limits. What the limits forbid is gathered as cones round axes in the rotator's frame; these are
 * taken out of a direction map, and the points in the tool's way are added to it. Limits of lead
 * and axis angle go in with a margin, and the exact axis limits are cut out at the end. The limits
 * are settled in the constructor and don't change afterwards. Maps may come from a cache of recent
 * ones.
 */
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

using collMap::krSweepPolySet;
using mathdef::kPi;
using Point = krToolPosition::Point;

}  // namespace

krNewTilter::krNewTilter(const krNewTilterParams& params) : params_(params) {
  // Written this way round, the test catches a NaN as well.
  if (!(params.impellerSize > 0)) {
    throw misc::krException(0, L"Tilting needs the size of the wheel");
  }
  params_.minAxisAngle = std::max(0.0, params.minAxisAngle);
  params_.maxAxisAngle = std::min(kPi, params.maxAxisAngle);
  const double margin = 2 * params.mapCreator->GetSectorTable().GetStep();
  minLeadAngleWide_ = params.minLeadAngle - margin;
  maxLeadAngleWide_ = params.maxLeadAngle + margin;
  minAxisAngleWide_ = params_.minAxisAngle - margin;
  maxAxisAngleWide_ = params_.maxAxisAngle + margin;
  // A band of few rows would leave the map no room. With rows of 1 degree the margin is 2, so
  // limits of 90 and 90 become 88 to 92, and then 86 to 94. The clamped middle keeps both ends
  // within 0 and 180 degrees.
  if (maxAxisAngleWide_ - minAxisAngleWide_ < 4 * margin) {
    const double middle =
        std::clamp((minAxisAngleWide_ + maxAxisAngleWide_) / 2, 2 * margin, kPi - 2 * margin);
    minAxisAngleWide_ = middle - 2 * margin;
    maxAxisAngleWide_ = middle + 2 * margin;
  }
}

double krNewTilter::GetShortWayOfTip() const {
  // On small wheels the given least length takes over.
  return std::max(kShortWay * params_.impellerSize, params_.leastShortWay);
}

double krNewTilter::GetShortWay() const {
  // While the tool turns, a flat tip stays behind the ball that stands for it; and farther where it goes up
  // to the blade, whose edge it passes by a shorter way. Slices of channels that were turned for the sake of
  // a flat tip would make all cuts between them lean.
  const bool goesToBlade = params_.staticPosCreator && params_.staticPosCreator->bladeApproach;
  const double descent = (goesToBlade ? 2.5 : 1) * params_.tipDescent;
  const double lag = params_.levelsFinalCuts ? 0 : kTurnOnTheSpot * descent;
  return GetShortWayOfTip() + lag;
}

bool krNewTilter::IsAboveBlade(const krToolPosition& position) const {
  constexpr double kFlattestFlank = 0.85;
  // The cosine 0.85 is about 32 degrees: the blade's normal lies closer than that to the hub's.
  // Tools without a minimum cone angle never count as above a blade.
  return params_.mapCreator->GetLargestMinimumConeAngle() > 0 && position.referenceNormal &&
         position.referenceNormal->Normalized().Dot(position.GetHubDir()) > kFlattestFlank;
}

bool krNewTilter::LiesAlongBlade(const krToolPosition& position) const {
  const collMap::krTiltRotaryMapCreator& creator = *params_.mapCreator;
  const double steepest = creator.GetLargestMinimumConeAngle() - 2 * creator.GetSectorTable().GetStep();
  if (steepest <= 0 || !position.referenceNormal) return true;
  const Point normal = position.referenceNormal->Normalized();
  // The normal's dot product with the direction is the sine of the lean away from the blade. Two
  // rows of tolerance let directions pass that a map offers at its edge.
  if (normal.Dot(position.GetToolDir()) <
      std::sin(GetLeastLean(position) - 2 * creator.GetSectorTable().GetStep()))
    return false;
  // The tool must not point too steeply along the normal either. A cone of 10 degrees and rows of
  // 1 degree demand 8 degrees between them.
  return !IsAboveBlade(position) && normal.Dot(position.GetToolDir()) <= std::cos(steepest);
}

bool krNewTilter::KeepsAxisLimit(const krToolPosition& position) const {
  if (params_.minAxisAngle <= 0 && params_.maxAxisAngle >= kPi) return true;
  const double angle = mathdef::GetAngle3d(position.GetToolDir(), GetFrame().GetAxis());
  // In the wrong order they leave a narrow band between them.
  const auto [lowest, highest] = std::minmax(params_.minAxisAngle, params_.maxAxisAngle);
  return angle >= lowest - kAxisSlack && angle <= highest + kAxisSlack;
}

double krNewTilter::GetLeastLean(const krToolPosition& position) const {
  // A lean of -90 degrees is no demand at all.
  if (!position.leastLean) return -kPi / 2;
  const double step = params_.mapCreator->GetSectorTable().GetStep();
  // The flank of conical barrels touches within a degree or two, in which cuts would find no way from row to
  // row. They are placed within them afterwards.
  const auto& tool = params_.staticPosCreator;
  const bool isConical = tool && tool->barrel && tool->barrel->smallestLean > 0;
  // The lean stays some rows below the cone round the normal, or nothing would be left between the
  // two. With rows of 1 degree, a cone of 10 and a least lean of 85, the result is 77 instead of
  // 86, and 74 for conical barrels.
  return std::min(*position.leastLean + step,
                  kPi / 2 - params_.mapCreator->GetLargestMinimumConeAngle() - (isConical ? 6 : 3) * step);
}

krSweepPolySet krNewTilter::ComputeRawMap(const krToolPosition& position, double clearance,
                                          const krLeadSlack& leadSlack, double hubSlack) const {
  CheckAbort();
  if (IsAboveBlade(position)) return {};
  const collMap::krTiltRotaryMapCreator& creator = *params_.mapCreator;
  const collMap::krVirtualRotator& frame = creator.GetRotator();
  std::vector<Cone> excluded;
  const auto exclude = [&](const Point& axis, double angle) {
    // Limits that exclude nothing give angles of zero or less and add no cone.
    if (angle > 0) excluded.push_back({frame.Rotate(axis), angle});
  };
  if (position.referencePoint) {
    const Point way = *position.referencePoint - position.GetSphereCenter();
    // A least lean of 5 degrees excludes 95 degrees round the way to the contact, so the tool
    // stays at least 5 degrees beyond the tangent plane.
    exclude(way, std::max(creator.GetLargestToolAngle(), GetLeastLean(position)) + kPi / 2);
    if (position.referenceNormal) {
      const Point& normal = *position.referenceNormal;
      // The normal is turned to point away from the contact, whichever side it was given for.
      exclude(way.Dot(normal) > 0 ? -normal : normal, creator.GetLargestMinimumConeAngle());
    }
  }
  exclude(-position.GetHubDir(), kPi / 2 - hubSlack);
  if (!position.IsNonCutting()) {
    // Lead is measured from the plane across the cut. Widened limits of -10 and 30 degrees exclude
    // 80 degrees round the backward direction and 60 round the forward one; slack makes these
    // cones smaller.
    exclude(-position.GetCutDir(), minLeadAngleWide_ - leadSlack.below + kPi / 2);
    exclude(position.GetCutDir(), kPi / 2 - maxLeadAngleWide_ - leadSlack.above);
  }
  exclude(frame.GetAxis(), minAxisAngleWide_);
  exclude(-frame.GetAxis(), kPi - maxAxisAngleWide_);

  const Point& center = position.GetSphereCenter();
  const auto make = [&] { return MakeRawMap(center, clearance, excluded); };
  if (!params_.recentMaps) return make();
  // The key has to hold all that the map depends on. The exact axis limits belong to it because
  // the cones contain only the widened ones. Whatever else comes to influence the map must be
  // added here, or a map of other conditions would be returned.
  std::vector<double> numbers{
      center.x, center.y, center.z, clearance, params_.minAxisAngle, params_.maxAxisAngle};
  for (const auto& [axis, angle] : excluded) numbers.insert(numbers.end(), {axis.x, axis.y, axis.z, angle});
  return params_.recentMaps->Get(params_.mapCreator, std::move(numbers), make);
}

krSweepPolySet krNewTilter::MakeRawMap(const Point& center, double clearance,
                                       const std::vector<Cone>& excluded) const {
  const collMap::krTiltRotaryMapCreator& creator = *params_.mapCreator;
  collMap::krDirectionMap map(creator.GetSectorTable());
  for (const auto& [axis, angle] : excluded) map.SubtractCap(axis, angle);
  creator.AddPoints(map, center, clearance);

  const krSweepPolySet region = map.ToSweepPolySet(0, creator.GetSectorTable().GetStep() / 2);
  // Limits in the wrong order leave the narrow band between them, which is in the map already.
  if (params_.minAxisAngle > params_.maxAxisAngle) return region;
  if (params_.minAxisAngle <= 0 && params_.maxAxisAngle >= kPi) return region;
  krSweepPolySet band;
  // Trims the margin off again over the whole azimuth. The tiny addition keeps the band from being
  // empty when both limits are equal.
  band.AddCrossSection(-kPi, {params_.minAxisAngle, params_.maxAxisAngle + 1e-12});
  band.AddCrossSection(kPi, {});
  return Intersect(region, band);
}

void krNewTilter::CheckAbort() const {
  // Without a progress handler the work can't be interrupted here.
  if (params_.progress.IsSet()) params_.progress->CheckAbort();
}

}  // namespace RotConfSpace
