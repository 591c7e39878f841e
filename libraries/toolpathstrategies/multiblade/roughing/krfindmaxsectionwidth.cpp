/*
 * Gathers pairs of wall positions as sections until a new cut begins; CloseSection then smooths
 * the channel's middle, works out its slant and raises maxWidth_ to the widest section found. Do
 * turns that width into a number of cuts. Sections pile up across the pairs of a stretch, so the
 * last stretch has to be closed before the width is read.
 */
#include "toolpathstrategies/multiblade/roughing/krfindmaxsectionwidth.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

krFindMaxSectionWidth::krFindMaxSectionWidth(const Options& options) : options_(options) {
  if (!options.fixedCutCount && !(options.stepover > 0 && std::isfinite(options.stepover)))
    throw misc::krException(0, L"Impeller roughing needs a positive stepover");
}

void krFindMaxSectionWidth::Do(krRoughingArea& area) {
  constexpr double kNarrowest = 1e-12, kMostCuts = 1e6;
  maxWidth_ = kNarrowest;
  for (const auto& direction : {area.first, area.second}) {
    // The walk adds and takes out positions, so it gets a clone.
    if (direction) Do(*direction->Clone());
  }
  // No new cut follows the last stretch to close it.
  CloseSection();

  const double sides = options_.finalCutSides;
  // A width of 10 with 2 sides, a final width of 1 and a stepover of 3 gives finalStep 1, steps
  // ceil(8 / 3) = 3, 4 cuts and a finalCutStep of 0.1.
  const double finalStep = std::min(maxWidth_ / sides, options_.finalCutWidth);
  const double steps = std::ceil((maxWidth_ - sides * finalStep) / options_.stepover);
  area.cutCount = options_.fixedCutCount.value_or(0);
  if (!options_.fixedCutCount) area.cutCount = static_cast<uint32_t>(std::clamp(steps + 1, 2.0, kMostCuts));
  area.maxWidth = maxWidth_;
  area.finalCutStep = finalStep / maxWidth_;
}

void krFindMaxSectionWidth::ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) {
  if (isNewCut) CloseSection();
  constexpr double kTurn = 2 * mathdef::kPi;
  const double from = lower.GetAngleAroundPart(), t = lower.GetT();
  const double turn = krToolPositionCreator::GetWidth(lower, upper);
  if (turn < 0) return;  // the walls cross here
  const bool isPeriodic = options_.definition->IsUPeriodic();
  const double to = from + turn;
  double middle = (from + to) / 2;
  // Keeps the middles continuous: after 359 degrees, 1 degree is taken as 361.
  if (isPeriodic && !sections_.empty())
    middle = mathdef::WrapToNearest(sections_.back().middle, middle, kTurn);
  sections_.push_back({t, lower.GetR(), middle, turn, options_.definition->GetUDistance(from, to, t),
                       !lower.IsExtended() && !upper.IsExtended()});
}

// Widths are measured around the part; across a channel that runs aslant they are smaller. Cuts lie farthest
// apart where they run least aslant, which is at one of the walls or between them.
void krFindMaxSectionWidth::CloseSection() {
  constexpr double kBand = mathdef::kDegToRad / 2;
  if (sections_.empty()) return;
  // The margins and slopes below need rising t.
  if (sections_.front().t > sections_.back().t) std::reverse(sections_.begin(), sections_.end());
  krBand middles;
  for (const Section& section : sections_) {
    middles.push_back({section.t, section.middle - kBand, section.middle + kBand, section.middle, false});
  }
  SmoothBandParabolic(middles, 0.9, 1, kUnlimitedBandLength);
  MirrorBand(middles);
  SmoothBandParabolic(middles, 0.9, 0.5, kUnlimitedBandLength);
  MirrorBand(middles);

  const double first = sections_.front().t, last = sections_.back().t;
  double margin = options_.endMargin;
  // Over a stretch of 30 a margin of 4 becomes 8, while one of 8 becomes only 10.
  if (options_.leavesOutBladeEnds) margin = std::max(margin, std::min(2 * margin, (last - first) / 3));
  for (size_t i = 0; i < sections_.size(); ++i) {
    const Section& section = sections_[i];
    if (!section.isExact || section.t < first + margin || section.t > last - margin) continue;
    const size_t before = i > 0 ? i - 1 : i, behind = i + 1 < sections_.size() ? i + 1 : i;
    const double middleTurn = std::abs(middles[behind].value - middles[before].value);
    // The walls turn by half the width's change more or less than the middle: 0.1 with a change of
    // 0.04 leaves 0.08 on the straighter one.
    const double wallTurn = std::abs(sections_[behind].turn - sections_[before].turn) / 2;
    const double slant = std::atan2(std::max(0.0, middleTurn - wallTurn) * section.radius,
                                    middles[behind].x - middles[before].x);
    maxWidth_ = std::max(maxWidth_, std::cos(slant) * section.width);
  }
  sections_.clear();
}

}  // namespace RotConfSpace
