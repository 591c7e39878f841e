#include "collision/primitives/krdynamicpos.h"
#include "collision/primitives/krcollcoreexception.h"

namespace cc {

krDynamicPos::krDynamicPos(const krStaticPos& start, const krStaticPos& end) : start_(start), end_(end) {
  constexpr double kShortest = 1e-12;
  if (!((start.axis + end.axis).SquaredLength() > kShortest)) {
    throw CollCoreException(0, L"Consecutive antiparallel orientations");
  }
  if (!(start.axis.SquaredLength() >= kShortest && end.axis.SquaredLength() >= kShortest)) {
    throw CollCoreException(0, L"Degenerate axis");
  }
}

krStaticPos krDynamicPos::GetPositionAt(double t) const {
  const auto interpolate = [t](const Point& a, const Point& b) { return a + (b - a) * t; };
  return {interpolate(start_.point, end_.point), interpolate(start_.axis, end_.axis),
          interpolate(start_.reference, end_.reference)};
}

}  // namespace cc
