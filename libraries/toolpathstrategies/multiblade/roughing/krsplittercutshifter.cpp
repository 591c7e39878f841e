/*
 * Rearranges the cuts of each channel by the number that fits in. With room for one, both
 * directions are reduced to a single slice in the middle. With more, the first cuts of the two
 * outermost slices of the first direction are moved inwards, by an amount that grows with the
 * distance from the blade they touch.
 */
#include "toolpathstrategies/multiblade/roughing/krsplittercutshifter.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

namespace RotConfSpace {

namespace {

struct Range {
  double low = 1e308, high = -1e308;
};

// In t, where the cut touches a blade.
Range GetRangeOnSurface(const krCut& cut) {
  // If the cut touches nothing, the range stays inverted, and GetFreedom finds any ordinary t far
  // away from it. Gaps between touching positions count as touched.
  Range range;
  for (const auto& position : cut) {
    if (!position->IsOnSurface()) continue;
    range.low = std::min(range.low, position->GetT());
    range.high = std::max(range.high, position->GetT());
  }
  return range;
}

// 0 beside the blade, 1 from the distance on.
double GetFreedom(double t, const Range& onSurface, double distance) {
  const double away = t < onSurface.low ? onSurface.low - t : t - onSurface.high;
  if (away < 0) return 0;
  if (away >= distance) return 1;
  // The rise levels off towards 1, so the cut joins its new course without a kink: halfway through
  // the distance the freedom is 0.75.
  const double share = away / distance;
  return (2 - share) * share;
}

}  // namespace

void krSplitterCutShifter::ShiftCuts(krImpellerLayer& layer) const {
  for (const auto& area : layer.GetRoughAreas()) {
    // The outer cuts need two different slices, so narrower sets are left as they are.
    if (!area->first || area->first->size() < 2) continue;
    if (!area->cutCount) {
      throw misc::krException(
          0, L"RotConfSpace::krSplitterCutShifter::ShiftCuts: Unknown number of cuts in section");
    }
    *area->cutCount <= 1 ? ShiftOneCut(*area) : ShiftSeveralCuts(*area, *area->cutCount);
  }
}

void krSplitterCutShifter::ShiftOneCut(krRoughingArea& area) const {
  const krRoughAreaSliceCreator creator(creator_);
  for (const auto& direction : {area.second, area.first}) {
    if (!direction) continue;
    const auto known = direction->find(0.5);
    // Holds the slice on its own, as clearing the direction drops the entries.
    const auto middle =
        known != direction->end() ? known->second : creator.CreateOneSidedSlice(*direction, 0.5);
    middle->SetSlottingSlice(true);
    direction->clear();
    direction->emplace(0.5, middle);
  }
}

void krSplitterCutShifter::SetAngle(krToolPosition& position, double angle) const {
  // Positions that hardly move keep their reservoir and sphere centre.
  if (std::abs(angle - position.GetAngleAroundPart()) <= 1e-12) return;
  position.SetAngleAroundPart(mathdef::WrapToNearest(position.GetAngleAroundPart(), angle, 2 * mathdef::kPi));
  position.SetReservoir({});
  creator_->UpdateSphereCenter(position, false, true, true);
}

void krSplitterCutShifter::ShiftSeveralCuts(krRoughingArea& area, uint64_t cutCount) const {
  const krSlice &first = *area.first->begin()->second, &last = *area.first->rbegin()->second;
  if (first.empty() || last.empty()) return;
  const krCut &left = *first.front(), &right = *last.front();
  const Range leftRange = GetRangeOnSurface(left), rightRange = GetRangeOnSurface(right);
  // Two half steps for each gap between cuts; at least 2 here, so the sum below is never zero.
  const double steps = 2 * static_cast<double>(cutCount - 1);
  for (auto p = left.begin(), q = right.begin(); p != left.end() && q != right.end(); ++p, ++q) {
    const double t = (*p)->GetT();
    // Both cuts must have positions at the same t; from the first mismatch on, the rest stays in
    // place.
    if (t != (*q)->GetT()) return;
    const double a = (*p)->GetAngleAroundPart();
    // Both angles are taken before either position moves, as the two formulas need the old ones.
    const double b = a + krToolPositionCreator::GetWidth(**p, **q);
    const double leftFreedom = GetFreedom(t, leftRange, distance_);
    const double rightFreedom = GetFreedom(t, rightRange, distance_);
    // A free cut ends half a spacing from its old wall. With 3 cuts between 0 and 6 and both free,
    // the sum is 6 and the outer cuts go to 1 and 5, leaving a spacing of 2. With only the left
    // one free it goes to 1.2, and the spacing is 2.4.
    const double sum = steps + leftFreedom + rightFreedom;
    // Cuts that keep their wall keep their angle, whatever rounding makes of it.
    if (leftFreedom > 0) SetAngle(**p, ((steps + rightFreedom) * a + leftFreedom * b) / sum);
    if (rightFreedom > 0) SetAngle(**q, ((steps + leftFreedom) * b + rightFreedom * a) / sum);
  }
}

}  // namespace RotConfSpace
