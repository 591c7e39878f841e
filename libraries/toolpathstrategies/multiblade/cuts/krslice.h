// A slice: the cuts round a blade, or along one side of a channel, at one depth.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <utility>

#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// Seen from outside, with the trailing edge below. A right side is the flank of a blade at the larger angle,
// and so the left wall of a channel. The lowest bit turns the direction round.
enum class krSliceType {
  AllAroundClockwise = 0,
  AllAroundCounterClockwise = 1,
  LeftToTrailing = 2,
  LeftToLeading = 3,
  RightToTrailing = 4,
  RightToLeading = 5
};

// Copies share their cuts; Clone gives a slice of its own.
class krSlice : public std::list<std::shared_ptr<krCut>> {
 public:
  krSliceType GetType() const { return type_; }
  void SetType(krSliceType type) { type_ = type; }

  bool IsAllAround() const { return type_ <= krSliceType::AllAroundCounterClockwise; }
  bool IsOneSide() const { return !IsAllAround(); }
  bool IsLeft() const { return type_ == krSliceType::LeftToTrailing || type_ == krSliceType::LeftToLeading; }
  bool IsRight() const {
    return type_ == krSliceType::RightToTrailing || type_ == krSliceType::RightToLeading;
  }
  // Round the blade.
  bool IsCounterClockwise() const {
    return type_ == krSliceType::AllAroundCounterClockwise || type_ == krSliceType::LeftToTrailing ||
           type_ == krSliceType::RightToLeading;
  }
  bool IsClockwise() const { return !IsCounterClockwise(); }
  // Both are false for slices all round.
  bool IsLeadingToTrailing() const {
    return type_ == krSliceType::LeftToTrailing || type_ == krSliceType::RightToTrailing;
  }
  bool IsTrailingToLeading() const { return IsOneSide() && !IsLeadingToTrailing(); }
  // Make it one-sided. Of a slice all round, its orientation tells the side; others keep theirs.
  void SetLeadingToTrailing();
  void SetTrailingToLeading();
  // Whether the first position lies closer to the leading end of the slice than to the trailing one.
  bool StartNearLeadingEdge() const;

  std::shared_ptr<krSlice> Clone() const;
  // A copy that runs the other way.
  std::shared_ptr<krSlice> Reverse() const;
  // Makes the slice itself run the other way, with its cuts, which must be its own.
  void TurnRound();
  // Hands over all values but the cuts and the helical slice, to write or to read them.
  template <class Slice, class Archive>
  static void Exchange(Slice& s, Archive& archive) {
    archive(s.type_, s.isIncomplete_, s.isNonCutting_, s.isSlotting_, s.startExtension_.distance,
            s.startExtension_.isRadial, s.endExtension_.distance, s.endExtension_.isRadial, s.untrimmedTs_);
  }
  // Takes out cuts without positions.
  void Filter();
  // Of all cuts.
  void SetHeights();
  double GetLength() const;
  // False without positions.
  bool GetExtremeTs(double& lowest, double& highest) const;
  // The next position of the slice, if need be in its next cut. False at the end.
  bool AdvanceToNextPos(iterator& cut, krCut::iterator& position);
  // Keeps what can be reached from the start without a break. Shorter gaps are none: where one cut ends,
  // there is room for the tool to begin the next one. Returns what is taken out.
  std::list<std::shared_ptr<krCut>> RemoveUnreachableStuff(double shortestBreak);

  // Something was taken out of its cuts.
  bool IsIncomplete() const { return isIncomplete_; }
  void SetIncomplete(bool isIncomplete) { isIncomplete_ = isIncomplete; }
  bool IsNonCutting() const { return isNonCutting_; }
  void SetNonCutting(bool isNonCutting) { isNonCutting_ = isNonCutting; }
  // The only cut of a channel that has no room for two.
  bool IsSlottingSlice() const { return isSlotting_; }
  void SetSlottingSlice(bool isSlotting) { isSlotting_ = isSlotting; }

  // How far in t the slice is to be extended beyond what the job asks for, to make good for what was trimmed.
  // A radial extension keeps its angle.
  struct Extension {
    double distance = 0;
    bool isRadial = false;
  };
  const Extension& GetAdditionalStartExtension() const { return startExtension_; }
  void SetAdditionalStartExtension(double distance, bool isRadial) { startExtension_ = {distance, isRadial}; }
  const Extension& GetAdditionalEndExtension() const { return endExtension_; }
  void SetAdditionalEndExtension(double distance, bool isRadial) { endExtension_ = {distance, isRadial}; }

  // The lowest and the highest t before the slice was trimmed.
  bool HasUntrimmedTRange() const { return untrimmedTs_.has_value(); }
  double GetUntrimmedTStart() const { return untrimmedTs_->first; }
  double GetUntrimmedTEnd() const { return untrimmedTs_->second; }
  void SetUntrimmedTRange(double lowest, double highest) { untrimmedTs_ = {lowest, highest}; }

  // Of a helical path, which is opened: the closed round that it was made from. Empty elsewhere.
  const std::shared_ptr<krSlice>& GetHelicalCompleteSlice() const { return helicalCompleteSlice_; }
  void SetHelicalCompleteSlice(const std::shared_ptr<krSlice>& slice) { helicalCompleteSlice_ = slice; }

 private:
  krSliceType type_ = krSliceType::AllAroundClockwise;
  bool isIncomplete_ = false;
  bool isNonCutting_ = false;
  bool isSlotting_ = false;
  Extension startExtension_, endExtension_;
  std::optional<std::pair<double, double>> untrimmedTs_;
  std::shared_ptr<krSlice> helicalCompleteSlice_;
};

}  // namespace RotConfSpace
