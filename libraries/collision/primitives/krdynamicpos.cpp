/*
 * Checks that the two tool axes of a move leave one clear way to turn, and finds the position
 * along it: tip and axis from prof::Bewegung, the reference from detail_::ToolFrame.
 */
#include "collision/primitives/krdynamicpos.h"

#include "collision/contact/bewegung.h"
#include "collision/primitives/krcollcoreexception.h"
#include "collision/primitives/krtoolframe.h"

namespace cc {

krDynamicPos::krDynamicPos(const krStaticPos& start, const krStaticPos& end) : start_(start), end_(end) {
  constexpr double kShortest = 1e-12;
  // Opposite unit axes add up to zero. The negated comparisons refuse NaN, too.
  if (!((start.axis + end.axis).SquaredLength() > kShortest)) {
    throw CollCoreException(0, L"Consecutive antiparallel orientations");
  }
  if (!(start.axis.SquaredLength() >= kShortest && end.axis.SquaredLength() >= kShortest)) {
    throw CollCoreException(0, L"Degenerate axis");
  }
}

krStaticPos krDynamicPos::GetPositionAt(double t) const {
  // A round tool may have its reference along the axis: that stays as it is.
  const auto hasSide = [](const krStaticPos& position) {
    return position.reference == Point(1, 0, 0) ||
           position.axis.Cross(position.reference).SquaredLength() > 1e-20;
  };
  const prof::Tippunkt tip = prof::Bewegung(start_.point, start_.axis, end_.point, end_.axis).TippunktBei(t);
  // Without a side at both ends ToolFrame isn't asked, and the start's reference is handed back
  // unturned.
  return {tip.ursprung, tip.z,
          hasSide(start_) && hasSide(end_) ? detail_::ToolFrame(*this).At(t).GetColumn(0) : start_.reference};
}

}  // namespace cc
