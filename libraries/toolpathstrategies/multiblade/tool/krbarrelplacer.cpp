#include "toolpathstrategies/multiblade/tool/krbarrelplacer.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tool/krbarrelcontacts.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

// The lowest curve above all values that rises and falls by at most so much from the one before.
void RaiseToSlope(const std::vector<double>& changes, std::vector<double>& values) {
  for (size_t i = 1; i < values.size(); ++i) values[i] = std::max(values[i], values[i - 1] - changes[i]);
  for (size_t i = values.size(); i-- > 1;) values[i - 1] = std::max(values[i - 1], values[i] - changes[i]);
}

}  // namespace

krBarrelPlacer::krBarrelPlacer(const krCut& cut, const krStaticPosCreator& creator) : creator_(creator) {
  FindLeans(cut);
}

// In the middle between the curves that are as steep above and below the given leans. Round the blades' edges
// the given ones stay: with an even lean the mill would swing round as fast as the edge.
void krBarrelPlacer::FindLeans(const krCut& cut) {
  constexpr double kRise = 0.5;  // against the way
  const krBarrelFlank& flank = *creator_.barrel;
  // The flank of conical barrels touches within fewer degrees than the tilter's maps have between their rows.
  // It is to reach above the place that it touches, but not to touch with its lower end.
  const bool isConical = flank.smallestLean > 0;
  const double middle = (flank.smallestLean + flank.largestLean) / 2;
  const double step = flank.ballRadius / 8;
  std::vector<double> changes, above, below, given, edges, fades;
  Point lastNormal;
  const auto add = [&](const krToolPosition& position) {
    const double way = leans_.empty() ? 0 : position.GetHeight() - leans_.back().height;
    double angle = 0;
    given.push_back(0);
    const bool isOnFlank = IsOnFlank(position);
    const Point normal = isOnFlank ? position.referenceNormal->Normalized() : Point();
    const double turn = mathdef::SafeAsin(std::min(1.0, normal.Cross(lastNormal).Length()));
    lastNormal = normal;
    changes.push_back(kRise * way / flank.profileRadius);
    edges.push_back(way < 2 * flank.ballRadius * turn ? 1 : 0);
    fades.push_back(way / flank.ballRadius);
    if (isOnFlank) {
      angle = mathdef::SafeAsin(position.GetToolDir().Dot(normal), 1e-9);
      given.back() = angle;
      const double least =
          isConical ? std::min(position.leastLean.value_or(middle), middle) : flank.smallestLean;
      angle = std::clamp(angle, least, flank.largestLean);
      if (isConical) given.back() = angle;
    }
    leans_.push_back({position.GetHeight(), angle});
    above.push_back(isOnFlank ? angle : -1e308);
    below.push_back(isOnFlank ? -angle : -1e308);
  };
  const krToolPosition* last = nullptr;
  for (const auto& position : cut) {
    const double way = last ? position->GetHeight() - last->GetHeight() : 0;
    const int count = static_cast<int>(std::ceil(way / step));
    for (int i = 1; i < count; ++i)
      add(*krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(*last, *position,
                                                                         static_cast<double>(i) / count));
    add(*position);
    last = position.get();
  }
  for (auto* values : {&above, &below}) RaiseToSlope(changes, *values);
  RaiseToSlope(fades, edges);
  for (size_t i = 0; i < leans_.size(); ++i)
    leans_[i].angle = std::lerp((above[i] - below[i]) / 2, given[i], edges[i]);
}

Point krBarrelPlacer::GetAxis(const krToolPosition& position) const {
  const Point& axis = position.GetToolDir();
  if (!IsOnFlank(position)) return axis;
  const auto after = std::ranges::lower_bound(leans_, position.GetHeight(), {}, &Lean::height);
  const Lean &to = after == leans_.end() ? leans_.back() : *after,
             &from = after == leans_.begin() ? to : *std::prev(after);
  const double way = to.height - from.height,
               share = way > 0 ? std::min(1.0, (position.GetHeight() - from.height) / way) : 1;
  const double lean = std::lerp(from.angle, to.angle, share);
  const Point normal = position.referenceNormal->Normalized(), along = axis - normal * axis.Dot(normal);
  if (along.SquaredLength() < 1e-6) return axis;
  const Point even = along.Normalized() * std::cos(lean) + normal * std::sin(lean);
  return creator_.axisLimit ? creator_.axisLimit->Keep(even) : even;
}

cc::krStaticPos krBarrelPlacer::Place(const krToolPosition& position) const {
  krToolPosition leaning = position;
  leaning.SetToolDir(GetAxis(position));
  cc::krStaticPos tool = CreateToolTipFrame(creator_, leaning);
  if (position.referenceNormal) LiftOffBlade(position.referenceNormal->Normalized(), tool);
  LiftOff(tool);
  return tool;
}

void krBarrelPlacer::LiftOff(cc::krStaticPos& tool) const {
  cc::krStaticPos lifted = tool;
  creator_.retractor->LiftOff(lifted);
  if (Distance(lifted.point, tool.point) < creator_.barrel->ballRadius) tool = lifted;
}

// Over the hub and the blade's fillet, up along the flank that it touches, then off that: what the ball
// doesn't meet may be in the barrel's way.
void krBarrelPlacer::LiftOffBlade(const Point& normal, cc::krStaticPos& tool) const {
  constexpr double kGap = 0.05;  // of the ball's radius: beside the flank only what stands out of it matters
  const auto getWay = [](const std::vector<krToolObstacle>& obstacles, cc::krStaticPos from,
                         const Point& direction) {
    const auto start = from.point;
    for (const krToolObstacle& obstacle : obstacles)
      from.point += direction * obstacle.GetWayOut(from, direction);
    return Distance(start, from.point);
  };
  const double gap = kGap * creator_.barrel->ballRadius;
  double off = getWay(creator_.besideBarrel, tool, normal);
  const auto up = (tool.axis - normal * tool.axis.Dot(normal)).Normalized();
  cc::krStaticPos beside = tool;
  beside.point += normal * gap;
  double rise = getWay(creator_.belowBarrel, beside, up);
  beside.point += up * rise;
  if (off > gap) {
    // So far up the flank, it stands off the place that it is to touch. On hollow blades it would go far.
    const double all = rise + getWay(creator_.besideBarrel, beside, up);
    if (all * all / (2 * creator_.barrel->profileRadius) < off) rise = all;
  }
  // Longer ways lead past other blades.
  if (rise > 0 && rise < creator_.barrel->widestHeight) {
    tool.point += up * rise;
    off = getWay(creator_.besideBarrel, tool, normal);
  }
  if (off < creator_.barrel->widestHeight / 4) tool.point += normal * off;
}

}  // namespace RotConfSpace
