/*
 * Turns the settings for one channel and one layer into a list of cuts in the order they are to be
 * made. The planner first reads the settings into its fields, then plans the shifted levels from
 * the top down, the main level and the final cuts at the walls, twice if the channel is cut from
 * both ends. All cuts pass through Add, which picks the direction by side_ and turns it for the
 * next cut where directions alternate. side_ is the caller's variable, so the choice carries over
 * to the next call.
 */
#include "toolpathstrategies/multiblade/roughing/planroughingcuts.h"

#include <algorithm>
#include <cmath>

#include "meshtools/revolved/krsequence.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krtpengineex.h"
#include "params/researchswitches.h"

namespace RotConfSpace {

namespace {

using Kind = krPlannedCut::Kind;
using Ordering = krImpellerCutParams::CutOrdering;
using Direction = krImpellerCutParams::CutDirection;
using Helper = krImpellerParamsHelper;

class Planner {
 public:
  // Needs a known number of cuts, at least one; PlanRoughingCuts checks this before. The
  // references are kept, so the arguments must outlive the planner.
  Planner(const kr5axParams& params, const krRoughingArea& area, const krRoughingLayer& layer, bool& side)
      : params_(params),
        cutParams_(Helper::GetImpellerParams(params).GetCutParams()),
        area_(area),
        layer_(layer),
        side_(side),
        cutCount_(*area.cutCount),
        connectsByShortestDistance_(Helper::GetConnectByShortestDistanceFlag(params)) {
    ChooseSides();
    ReadLevels();
    ReadFinalCuts();
  }

  std::vector<krPlannedCut> Plan() {
    for (passIndex_ = 0; passIndex_ < (hasTwoPasses_ ? 2 : 1); ++passIndex_) {
      if (!layer_.isFinalCutLayer && hasRoughCuts_) {
        PlanShiftedLevels();
        PlanMainLevel();
      }
      // Along the wall, final cuts have layers of their own, on which no rough cuts are planned.
      // Otherwise they follow the rough cuts of the layer, on finalCutLevels_ levels from the top
      // down.
      if (Helper::IsFinalCutAlongWall(params_)) {
        if (layer_.isFinalCutLayer) PlanFinalCuts(0);
      } else {
        // Levels are fractions of the layer's height, so the offset is converted to one; a layer
        // without height gets none.
        const double lift = layer_.height > 0 ? Helper::GetFinalCutHeightOffset(params_) / layer_.height : 0;
        for (int level = finalCutLevels_ - 1; level >= 0; --level)
          PlanFinalCuts(static_cast<double>(level) / finalCutLevels_ + lift);
      }
      // After two passes the side is back where it was. A zigzag that is held to one direction
      // here hands the opposite one to the next call.
      if (hasTwoPasses_ || (isZigZag_ && !alternates_)) side_ = !side_;
    }
    if (!isZigZag_) side_ = Helper::IsStartFromLeadingEdge(params_);  // as the next channel wants it
    return std::move(cuts_);
  }

 private:
  enum class Order { Ascending, Descending, FromCenter };
  // Of the places across the channel, by their number from the first wall.
  struct Sequence {
    Order order;
    krSequenceFromMiddleToBorders fromCenter;

    // Descending counts from the far wall: of 5 places, number 0 is place 4. The sequence from the
    // centre yields doubles, hence the rounding.
    uint32_t GetPlace(uint32_t i, uint32_t count) const {
      if (order == Order::Ascending) return i;
      if (order == Order::Descending) return count - i - 1;
      return static_cast<uint32_t>(std::lround(fromCenter.GetValue(i)));
    }
  };

  // Where a wall ends on the way, the channel is cut from both ends, each up to there.
  void ChooseSides() {
    isZigZag_ = cutParams_.GetCutDirection() == Direction::CdZigZagStartFromLeadEdge ||
                cutParams_.GetCutDirection() == Direction::CdZigZagStartFromTrailEdge;
    alternates_ = isZigZag_;
    order_ = cutParams_.GetCutOrdering() == Ordering::CoLeftToRight   ? Order::Ascending
             : cutParams_.GetCutOrdering() == Ordering::CoRightToLeft ? Order::Descending
                                                                      : Order::FromCenter;
    // One-way cutting keeps its given side unless the hub is finished.
    if (!isZigZag_ && !Helper::IsHubFinish(params_)) return;
    if (!research::kRemoveUnreachableAreas.Get(params_)) return;
    // A missing direction counts as incomplete.
    const bool isFirstIncomplete = !area_.first || area_.first->IsIncomplete();
    const bool isSecondIncomplete = !area_.second || area_.second->IsIncomplete();
    // If just one direction is complete, all cuts take it: with the first incomplete, side_
    // becomes true, which stands for the second.
    if (isFirstIncomplete != isSecondIncomplete) {
      alternates_ = false;
      side_ = isFirstIncomplete;
    } else if (!area_.first != !area_.second) {
      // Both count as incomplete here, but one is missing altogether, so the existing one is used.
      alternates_ = false;
      side_ = !area_.first;
    } else if (isFirstIncomplete && area_.first && area_.second) {
      // Both exist and neither gets through, so each gets a pass of its own.
      alternates_ = false;
      hasTwoPasses_ = true;
    }
    const bool isClimb = cutParams_.GetCutOrdering() == Ordering::CoFromCenterAwayClimb;
    if (isZigZag_ && (isFirstIncomplete || isSecondIncomplete) &&
        (isClimb || cutParams_.GetCutOrdering() == Ordering::CoFromCenterAwayConventional)) {
      // Instead of working outwards from the centre, a zigzag now goes across the channel from one
      // wall to the other.
      order_ = side_ != isClimb ? Order::Ascending : Order::Descending;
    }
  }

  void ReadLevels() {
    cutsPerLevel_ = std::max(0, research::kCutsOnShiftedLevels.Get(params_));
    // Added to the 1 for the main level, so levels_ is never below 1.
    levels_ += std::max(0, cutParams_.GetNumberOfIntermediateSlices());
    alternatesLevels_ = research::kAlternateBetweenShiftedLevels.Get(params_);
    hasLevelOffset_ = research::kUseOffsetBetweenLevels.Get(params_);
    slotWidth_ = research::kSlotCutWidthMultiplier.Get(params_);
    // The offset replaces the other pattern: one cut on each level, without alternation.
    if (!hasLevelOffset_) return;
    levelOffset_ = research::kOffsetBetweenLevels.Get(params_);
    cutsPerLevel_ = 1;
    alternatesLevels_ = false;
  }

  void ReadFinalCuts() {
    const int side = Helper::GetFinalCutSide(params_), outputSide = Helper::GetFinalCutOutputSide(params_);
    const int outputType = Helper::GetFinalCutOutputType(params_);
    const auto isWanted = [](int choice, int wall) { return choice == Helper::BothWalls || choice == wall; };
    finalCuts_ = std::max(0, Helper::GetFinalCutNum(params_));
    finalCutLevels_ = Helper::GetFinalCutShiftedLevels(params_);
    hasRoughCuts_ = outputType != Helper::FinalCutsOnly;
    hasFirstWall_ = outputType != Helper::OtherCutsOnly && isWanted(side, Helper::LeftWall) &&
                    isWanted(outputSide, Helper::LeftWall);
    hasSecondWall_ = outputType != Helper::OtherCutsOnly && isWanted(side, Helper::RightWall) &&
                     isWanted(outputSide, Helper::RightWall);
    // The bands follow the chosen side but not the output settings. So the rough cuts keep their
    // places even if the final cuts themselves are left out of the output.
    band_ = finalCuts_ > 0 ? area_.finalCutStep.value_or(0) : 0;
    firstBand_ = isWanted(side, Helper::LeftWall) ? band_ : 0;
    secondBand_ = isWanted(side, Helper::RightWall) ? band_ : 0;
  }

  // Towards the side from which the tool comes: so chips are as thick as the cut direction wants them.
  bool GetNearSide() const {
    return side_ ^ (cutParams_.GetCutOrdering() == Ordering::CoFromCenterAwayClimb) ^
           (cutParams_.GetCutDirection() == Direction::CdZigStartFromTrailEdge);
  }
  Sequence MakeSequence(uint32_t count, bool isForMainLevel) const {
    // An even count has two middle places instead of one centre, so the side to begin with is
    // turned for it.
    bool lowerFirst = GetNearSide() ^ (count % 2 == 0);
    // The tool arrives at the main level after all cuts above it.
    if (isForMainLevel && connectsByShortestDistance_ && (levels_ - 1) % 2 == 1 && cutsPerLevel_ % 2 == 1)
      lowerFirst = !lowerFirst;
    return {order_, {0, count - 1.0, count, lowerFirst}};
  }
  double GetPlace(const Sequence& sequence, uint32_t i, double shift) const {
    double t = 0.5;
    // A single cut goes to the middle. Of 5 cuts, place 1 is at 0.25; with bands of 0.1 and 0.2
    // it's squeezed into the remaining 0.7 and ends at 0.275.
    if (cutCount_ > 1) t = sequence.GetPlace(i, cutCount_) / (cutCount_ - 1.0);
    if (cutCount_ > 2) t += shift;
    return std::clamp((1 - firstBand_ - secondBand_) * t + firstBand_, 0.0, 1.0);
  }

  // Where a way is blocked the side was chosen before.
  void StartRun() {
    // Each run starts from the set edge again. When connecting by the shortest distance, it goes
    // on from the side where the last run left off.
    if (alternates_ && !connectsByShortestDistance_) side_ = Helper::IsStartFromLeadingEdge(params_);
  }
  void Add(double level, int index, double place, Kind kind) {
    if (!(side_ ? area_.second : area_.first)) return;
    // The index starts anew in each run, while the number counts through the whole list, over both
    // passes.
    cuts_.push_back({.place = place,
                     .level = level,
                     .kind = kind,
                     .isSecondArea = side_,
                     .passIndex = passIndex_,
                     .index = index,
                     .number = static_cast<int>(cuts_.size())});
    if (alternates_) side_ = !side_;
  }

  void PlanMainLevel() {
    StartRun();
    // False, as alternating cuts above have already turned side_ by now; PlanShiftedLevels asks
    // before they are made and has to foresee it.
    const Sequence sequence = MakeSequence(cutCount_, false);
    for (uint32_t i = 0; i < cutCount_; ++i)
      Add(0, static_cast<int>(i), GetPlace(sequence, i, 0), Kind::MainLevel);
  }

  void PlanShiftedLevels() {
    if (levels_ > 1 && hasLevelOffset_ && order_ != Order::FromCenter) {
      throw krTpengineEx(
          30800,
          L"Unsupported cut sequence for shifted levels with offset - please select From Center "
          L"Away");
    }
    // Round the first cut of the main level.
    const double base = GetPlace(MakeSequence(cutCount_, true), 0, 0);
    for (int k = levels_ - 1; k >= 1; --k) {
      // From the top down: with 3 levels the cuts stand at 2/3, then at 1/3; 0 is the main level.
      const double level = static_cast<double>(k) / levels_;
      if (hasLevelOffset_) {
        // The offset is measured in spacings between cuts. With one cut the quotient isn't finite,
        // but GetPlace adds a shift only from three cuts on.
        const double shift = (GetNearSide() ? 1 : -1) * levelOffset_ / (cutCount_ - 1.0);
        Add(level, 0, GetPlace(MakeSequence(cutCount_, false), 0, shift), Kind::ShiftedLevel);
        continue;
      }
      StartRun();
      // When levels alternate, those with an odd k skip the first place of the sequence: with 2
      // cuts per level they take 1 and 2, the others 0 and 1.
      const int first = alternatesLevels_ ? k % 2 : 0;
      const Sequence sequence = MakeSequence(first + cutsPerLevel_, false);
      for (int i = first; i < first + cutsPerLevel_; ++i) {
        // Only the distance from the start of the sequence counts, narrowed or widened by
        // slotWidth_. With 5 cuts, no bands and a factor of 0.5, a place next to the start lies
        // 0.125 from the base.
        const double way = GetPlace(sequence, i, 0) - GetPlace(sequence, 0, 0);
        Add(level, i, way * slotWidth_ + base, Kind::ShiftedLevel);
      }
    }
  }

  // From the wall up to where the other cuts begin.
  void PlanFinalCuts(double level) {
    if (finalCuts_ == 0 || !(hasFirstWall_ || hasSecondWall_)) return;
    const uint32_t count = finalCuts_;
    const Sequence sequence = MakeSequence(2 * count, false);
    // The last share of the band is left as the spacing to the rough cuts. With 3 cuts and a band
    // of 0.3, the width is 0.2: cuts at 0, 0.1 and 0.2, at the other wall at 0.8, 0.9 and 1, and
    // rough cuts from 0.3 to 0.7 if both bands are kept.
    const double width = (count - 1) * band_ / count;
    for (uint32_t i = 0; i < 2 * count; ++i) {
      // Both walls share one sequence, the lower half of its places belonging to the first wall,
      // so cuts can change between the walls.
      const uint32_t place = sequence.GetPlace(i, 2 * count);
      const bool isFirstWall = place < count;
      const double t = count == 1 ? 0 : (place % count) / (count - 1.0);
      if (isFirstWall ? hasFirstWall_ : hasSecondWall_) {
        Add(level, static_cast<int>(i), isFirstWall ? width * t : 1 - width + width * t,
            isFirstWall ? Kind::FinalFirstWall : Kind::FinalSecondWall);
      } else if (alternates_) {
        side_ = !side_;  // as if it had been cut
      }
    }
  }

  const kr5axParams& params_;
  const krImpellerCutParams& cutParams_;
  const krRoughingArea& area_;
  const krRoughingLayer& layer_;
  bool& side_;
  const uint32_t cutCount_;
  const bool connectsByShortestDistance_;

  bool isZigZag_ = false, alternates_ = false, hasTwoPasses_ = false;
  Order order_ = Order::FromCenter;
  int levels_ = 1;  // this one, and those above it
  int cutsPerLevel_ = 1;
  bool alternatesLevels_ = false, hasLevelOffset_ = false;
  double levelOffset_ = 0, slotWidth_ = 1;
  uint32_t finalCuts_ = 0;
  int finalCutLevels_ = 0;
  bool hasRoughCuts_ = true, hasFirstWall_ = false, hasSecondWall_ = false;
  double band_ = 0, firstBand_ = 0, secondBand_ = 0;  // the room of the final cuts

  int passIndex_ = 0;
  std::vector<krPlannedCut> cuts_;
};

}  // namespace

std::vector<krPlannedCut> PlanRoughingCuts(const kr5axParams& params, const krRoughingArea& area,
                                           const krRoughingLayer& layer, bool& startSide) {
  if (!area.cutCount || *area.cutCount == 0)
    throw misc::krException(0, L"TPCreatorMultiblade::CreateRoughingCuts: Unknown number of cuts in section");
  return Planner(params, area, layer, startSide).Plan();
}

}  // namespace RotConfSpace
