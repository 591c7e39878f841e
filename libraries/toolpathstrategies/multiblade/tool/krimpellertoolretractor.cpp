#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
#include "collision/checking/krcheckcolltool.h"

namespace RotConfSpace {

namespace {

// Of the tolerance: so far beside walls tools stand that went off them. Any nearer, they might still touch.
constexpr double kGap = 0.25;
constexpr double kLying = 0.2;  // tools whose axes rise less off their layer

}  // namespace

// Beside a steep wall that it went off, the tool may graze that again by a hair, out of which the way up is
// long. It stays there as long as ways may pass as deep.
void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position, bool wentDown) const {
  cc::krStaticPos lifted = position;
  for (const Surface& surface : surfaces_) {
    if (surface.isOnTheWayDown && !wentDown) continue;
    lifted.point += lifted.axis * surface.obstacle.GetWayOut(lifted, lifted.axis);
  }
  const bool isLeap = Distance(lifted.point, position.point) > 2 * tolerance_;
  if (!walls_ || !isLeap || !IsWayFree({position, position}, true)) position = lifted;
}

// Onto the layer again after each step, as that bends. What can't be passed that way is left to the way up.
// Where the tool only grazed a wall that it stands along, that way would be long.
void krImpellerToolRetractor::StepAside(const krBullNoseDropper& dropper, bool toLargerAngles,
                                        cc::krStaticPos& position) const {
  constexpr int kMostSteps = 3;
  constexpr double kFarthest = 0.25;  // of the tool's radius: else it would go round the ends of blades
  const auto around = space_.GetRotationAxis().Cross(position.point - space_.GetOrigin());
  const auto level = around - position.axis * around.Dot(position.axis);
  if (level.SquaredLength() == 0) return;
  const auto aside = level.Normalized() * (toLargerAngles ? 1 : -1);
  cc::krStaticPos moved = position;
  for (int step = 0; step < kMostSteps; ++step) {
    double way = 0;
    for (const Surface& surface : surfaces_) {
      if (surface.isOnTheWayDown) way = std::max(way, surface.obstacle.GetWayOut(moved, aside));
    }
    if (way == 0) break;
    moved.point += aside * (way + kGap * tolerance_);
    if (Distance(moved.point, position.point) > kFarthest * (bullMajor_ + bullMinor_)) return;
    dropper.Drop(moved);
  }
  if (moved.point != position.point && IsWayAside(position, moved)) position = moved;
}

// A tool that lies on its side may have to slide far to be on its layer again.
bool krImpellerToolRetractor::IsWayAside(const cc::krStaticPos& from, const cc::krStaticPos& to) const {
  return std::abs(from.axis.Dot(to.point - from.point)) <= GetDiameter() && IsBodyFree(to);
}

bool krImpellerToolRetractor::IsBodyFree(const cc::krStaticPos& position) const {
  return std::ranges::none_of(bodies_, [&](const krToolObstacle& obstacle) {
    return obstacle.GetWayOut(position, position.axis) > 0;
  });
}

// Hubs needn't be alike in all channels, and what the tool leaps over may be one.
bool krImpellerToolRetractor::PassesAlike(const cc::krDynamicPos& way, const cc::krDynamicPos& there,
                                          bool isLeap) const {
  const bool isNearClamp = std::ranges::any_of(aroundClamps_, [&](const krToolObstacle& clamp) {
    return cc::CheckMove(*clamp.mesh, clamp.tool->GetPrimitives(), way) ||
           cc::CheckMove(*clamp.mesh, clamp.tool->GetPrimitives(), there);
  });
  if (isNearClamp) return false;
  const bool keepsOffHub = std::ranges::any_of(surfaces_, &Surface::isHub);
  return (keepsOffHub ? HasSameHub(way, there) : !isLeap) && IsBodyFree(way.GetEnd());
}

// Neither in it nor high above it, where that isn't so there.
bool krImpellerToolRetractor::HasSameHub(const cc::krDynamicPos& way, const cc::krDynamicPos& there) const {
  constexpr double kRounding = 0.1, kNear = 5;  // tolerances
  const auto touches = [&](const Surface& hub, const cc::krDynamicPos& ended, double lift) {
    cc::krStaticPos tool = ended.GetEnd();
    tool.point += tool.axis * lift;
    return cc::CheckPosition(*hub.obstacle.mesh, hub.obstacle.tool->GetPrimitives(), tool);
  };
  const bool standsAlike = std::ranges::all_of(surfaces_, [&](const Surface& surface) {
    return !surface.isHub ||
           (!touches(surface, way, kRounding * tolerance_) &&
            touches(surface, way, -kNear * tolerance_) == touches(surface, there, -kNear * tolerance_));
  });
  return standsAlike && (IsWayFree(way, false) || !IsWayFree(there, false));
}

void krImpellerToolRetractor::LiftOff(cc::krStaticPos& position) {
  const bool wasLowered = !bodies_.empty();  // on the hub's layer there are only such tools
  LiftOff(position, wasLowered);
  if (!wasLowered) return;
  for (const krToolObstacle& obstacle : belowLeaps_)
    position.point += position.axis * obstacle.GetWayOut(position, position.axis);
}

bool krImpellerToolRetractor::IsWayFree(const cc::krDynamicPos& way, bool isLeap) const {
  const auto isInWay = [&](const krToolObstacle& obstacle) {
    return cc::CheckMove(*obstacle.mesh, obstacle.tool->GetPrimitives(), way);
  };
  return std::ranges::none_of(besideWays_, isInWay) && !(isLeap && std::ranges::any_of(belowLeaps_, isInWay));
}

bool krImpellerToolRetractor::IsHubPlain(const cc::krDynamicPos& way) const {
  return IsForBalls() && std::ranges::none_of(besideBalls_, [&](const krToolObstacle& rim) {
           return cc::CheckMove(*rim.mesh, rim.tool->GetPrimitives(), way);
         });
}

krImpellerToolRetractor::Dropper krImpellerToolRetractor::GetDropper(double level) {
  const std::lock_guard lock(mutex_);
  Dropper& dropper = droppers_[level];
  if (!dropper) {
    const krContourCreator::Contours contours =
        contourCreator_->CreateContour(std::lerp(layer_.hubOffset, layer_.upperHubOffset, level),
                                       std::lerp(layer_.shroudOffset, layer_.upperShroudOffset, level),
                                       std::lerp(layer_.blendValue, layer_.upperBlendValue, level));
    dropper = misc::MakeAutoPointer<krBullNoseDropper>(space_, contours.layer, GetDiameter(), bullMinor_,
                                                       tolerance_);
  }
  return dropper;
}

// The tool's ball stands on the layer already: what a flat tip would only meet far below lies beyond an end
// of the hub that it leans over. A tool that lies on its side comes neither nearer to the layer nor out of
// it: for a hair it would slide far along it, or across the wheel.
void krImpellerToolRetractor::PutDown(const krBullNoseDropper& dropper, cc::krStaticPos& position) const {
  const double rise = dropper.GetRise(position);
  if (rise <= 0) return;
  cc::krStaticPos lowered = position;
  dropper.Drop(lowered);
  const double depth = position.axis.Dot(position.point - lowered.point);
  if (depth > GetDiameter()) return;
  double farthest = GetDiameter() * rise / kLying;
  // The rim reaches below the ball, until it has gone up to where the ball's centre was.
  if (depth < 0) farthest = std::max(farthest, bullMajor_ - tolerance_ / rise);
  if (rise >= kLying || std::abs(depth) <= farthest) {
    position = lowered;
  } else {
    position.point -= position.axis * std::copysign(farthest, depth);
  }
}

void krImpellerToolRetractor::Retract(double level, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  const auto ballCenter = position.point + position.axis * toolCenterToTipDist_;
  const Dropper dropper = GetDropper(level);
  PutDown(*dropper, position);
  const bool isFree = std::ranges::none_of(surfaces_, [&](const Surface& surface) {
    return cc::CheckPosition(*surface.obstacle.mesh, surface.obstacle.tool->GetPrimitives(), position);
  });
  if (isFree) return;
  if (walls_) GoOffWall(*dropper, ballCenter, position);
  LiftOff(position, true);
}

// The way is short, and it bends no more than the ball's.
void krImpellerToolRetractor::GoOffWall(const krBullNoseDropper& dropper,
                                        const cc::krStaticPos::Point& ballCenter,
                                        cc::krStaticPos& position) const {
  const uint64_t wall = walls_->FindNearestTriangle(ballCenter);
  if (wall == krBallOnContourCollisionChecker::NoTriangle) return;
  const auto away =
      ballCenter - cadcam::ClosestPointOnTriangle3d(walls_->GetTriangleByIndex(wall), ballCenter);
  if (away.SquaredLength() == 0) return;
  const auto direction = away.Normalized();
  const cc::krStaticPos from = position;
  const auto goOut = [&](bool isWall, const cc::krStaticPos::Point& way) {
    double length = 0;
    for (const Surface& surface : surfaces_) {
      if (surface.isOnTheWayDown != isWall || surface.isClamp) continue;
      const double out = surface.obstacle.GetWayOut(position, way);
      if (out <= bullMajor_ + bullMinor_) length = std::max(length, out);
    }
    if (length > 0) position.point += way * (length + kGap * tolerance_);
  };
  goOut(true, direction);
  goOut(false, (direction + position.axis).Normalized());  // fillets lie between walls and layer
  if (position.point == from.point) return;
  // Layers bend, and walls may hang over the tool.
  cc::krStaticPos onLayer = position;
  if (dropper.Drop(onLayer) && position.axis.Dot(onLayer.point - position.point) > 0) position = onLayer;
  if (!IsWayAside(from, position)) position = from;
}

void krImpellerToolRetractor::RetractAside(double level, bool toLargerAngles, cc::krStaticPos& position) {
  if (!contourCreator_) return LiftOff(position);
  const Dropper dropper = GetDropper(level);
  PutDown(*dropper, position);
  StepAside(*dropper, toLargerAngles, position);
  LiftOff(position, true);
}

}  // namespace RotConfSpace
