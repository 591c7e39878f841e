#include "engine/slicer/krraylistchecker.h"

#include <algorithm>

#include "engine/slicer/linkrays.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {

krRayListChecker::krRayListChecker(const misc::krAutoPointer<std::list<krRay>>& rays, bool isPeriodic)
    : rays_(rays), isPeriodic_(isPeriodic) {
  for (const krRay& ray : *rays_) order_.push_back(&ray);
}

bool krRayListChecker::Check(double u, double v) const {
  const auto upper = std::ranges::lower_bound(order_, v, {}, &krRay::GetV);
  if (upper == order_.begin() || upper == order_.end()) return false;
  return CollidesAt(**std::prev(upper), isPeriodic_ ? mathdef::PositiveModulo(u, 2 * mathdef::kPi) : u);
}

}  // namespace RotConfSpace
