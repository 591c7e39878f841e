/*
 * Decides whether a place collides from the two rays around it. Each linked end of the lower ray
 * is moved along its link to the height of the place, and the nearest one towards larger u tells
 * which side the place is on.
 */
#include "engine/slicer/krraylistchecker.h"

#include <algorithm>
#include <utility>

#include "engine/slicer/linkrays.h"
#include "engine/slicer/raystopolylines.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

krRayListChecker::krRayListChecker(const misc::krAutoPointer<std::list<krRay>>& rays, bool isPeriodic)
    : rays_(rays), isPeriodic_(isPeriodic) {
  for (const krRay& ray : *rays_) order_.push_back(&ray);
}

bool krRayListChecker::Check(double u, double v) const {
  const auto upper = std::ranges::lower_bound(order_, v, {}, &krRay::GetV);
  if (upper == order_.begin() || upper == order_.end()) return false;
  const krRay& below = **std::prev(upper);
  const double period = isPeriodic_ ? 2 * mathdef::kPi : 0;
  // CollidesAt below gets this u too, so it must lie within one turn.
  if (isPeriodic_) u = mathdef::PositiveModulo(u, period);
  const double share = (v - below.GetV()) / ((*upper)->GetV() - below.GetV());
  // The end that comes next towards larger u tells; behind the last one it is the first.
  const krPosition* next = nullptr;
  std::pair<bool, double> shortest;
  for (const krPosition& position : below.GetPositions()) {
    if (!position.above) continue;
    const double turn =
        position.opens ? GetWayToNext(position, period) : -GetWayToNext(*position.above, period);
    double way = position.u + turn * share - u;
    if (isPeriodic_) way = mathdef::PositiveModulo(way, period);
    if (way == 0) return true;
    // Ends ahead sort before those behind. Of the ways -3, -1 and 2 the 2 wins; of -3 and -1 the
    // -3, which is the first end.
    const std::pair<bool, double> order(way < 0, way);
    if (next && order >= shortest) continue;
    next = &position;
    shortest = order;
  }
  return next ? !next->opens : CollidesAt(below, u);
}

}  // namespace RotConfSpace
