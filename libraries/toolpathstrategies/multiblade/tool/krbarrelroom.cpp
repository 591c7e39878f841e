#include "toolpathstrategies/multiblade/tool/krbarrelroom.h"

#include <algorithm>
#include <cmath>

#include "collision/checking/krcheckcolltool.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

// With its flank at the place. The lean is the share of what the mill may lean off the blade.
cc::krStaticPos Put(const krBarrelFlank& flank, const krBarrelContact& place, const Point& along,
                    double lean) {
  const double angle = std::lerp(flank.smallestLean, flank.largestLean, lean);
  const Point axis = along * std::cos(angle) + place.normal * std::sin(angle);
  const Point widest = place.point + place.normal * flank.ballRadius + flank.GetShift(place.normal, axis);
  return {widest - axis * flank.widestHeight, axis, {1, 0, 0}};
}

}  // namespace

krBarrelRoom::Room krBarrelRoom::GetRoom(const krBarrelFlank& flank, const krBarrelContact& place,
                                         const cc::krStaticPos& mill) const {
  constexpr int kHeights = 16;
  constexpr double kOpposite = 0.5;  // the cosine of the angle from the normal
  Room room = Room::Free;
  const auto look = [&](const Point& middle, const auto& getGap) {
    const Point wall = blades_.FindNearestBladePoint(middle).value_or(place.point), way = wall - middle;
    const double gap = getGap(wall);
    if (way.Dot(place.normal) > kOpposite * way.Length())
      room = gap < 0 ? Room::BesideNextBlade : room;
    else if (gap < -tolerance_)
      room = Room::None;
  };
  // Cuts are only made where the ball fits that stands for the mill.
  const Point ball = place.point + place.normal * flank.ballRadius;
  look(ball, [&](const Point& wall) { return Distance(ball, wall) - flank.ballRadius; });
  for (int i = 0; i <= kHeights && room != Room::None; ++i) {
    look(mill.point + mill.axis * (flank.highest * i / kHeights),
         [&](const Point& wall) { return flank.GetGap(mill.point, mill.axis, wall); });
  }
  return room;
}

bool krBarrelRoom::IsAllowed(const krBarrelContact& place, cc::krStaticPos mill) const {
  constexpr double kGap = 0.05;  // of the ball's radius: beside the blade only what stands out matters
  if (tool_.axisLimit && tool_.axisLimit->Keep(mill.axis).Dot(mill.axis) < 1 - 1e-6) return false;
  mill.point += place.normal * (kGap * flank_.ballRadius);
  return std::ranges::none_of(tool_.belowBarrel, [&](const krToolObstacle& hub) {
    return cc::CheckPosition(*hub.mesh, hub.tool->GetPrimitives(), mill);
  });
}

double krBarrelRoom::FindWidth(const krBarrelContact& place) const {
  constexpr int kTurns = 3, kLeans = 2;  // to each side, and in all
  constexpr double kTurn = 20 * mathdef::kDegToRad;
  const Point along = place.up - place.normal * place.normal.Dot(place.up);
  if (along.SquaredLength() < 1e-6) return 0;  // level places are no flanks
  const Point up = along.Normalized(), across = place.normal.Cross(up);
  const double accuracy = 0.005 * flank_.ballRadius;
  double widest = flank_.cornerRadius;
  const auto look = [&](const Point& direction, double lean) {
    const cc::krStaticPos mill = Put(flank_, place, direction, lean);
    const Room room = GetRoom(flank_, place, mill);
    if (room == Room::None || !IsAllowed(place, mill)) return;
    // Thinner mills get that much nearer to the hub, where channels are narrower.
    const auto isFree = [&](double radius) {
      const krBarrelFlank thinner = flank_.MakeThinner(radius);
      krBarrelContact lower = place;
      lower.point -= up * (flank_.ballRadius - radius);
      return GetRoom(thinner, lower, Put(thinner, lower, direction, lean)) == Room::Free;
    };
    double low = widest + accuracy, high = flank_.ballRadius;
    if (room == Room::Free) low = high;
    if (low < high && !isFree(low)) return;
    while (high - low > accuracy) {
      const double middle = (low + high) / 2;
      (isFree(middle) ? low : high) = middle;
    }
    widest = std::max(widest, low);
  };
  for (int i = -kTurns; i <= kTurns; ++i) {
    for (int k = 0; k <= kLeans && widest < flank_.ballRadius; ++k)
      look(up * std::cos(i * kTurn) + across * std::sin(i * kTurn), static_cast<double>(k) / kLeans);
  }
  return widest > flank_.cornerRadius ? 2 * widest : 0;
}

}  // namespace RotConfSpace
