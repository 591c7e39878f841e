// Walks along a channel in rows: the positions of its slices side by side, at one t.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

// Where the walk stands in one slice.
class krSliceIterator {
 public:
  // Slices all round and cuts without positions raise a krException, here and in Next.
  krSliceIterator(double place, const std::shared_ptr<krSlice>& slice);

  double GetPlace() const { return place_; }  // of the slice, across the channel
  krSlice& GetSlice() const { return *slice_; }
  bool IsAtEnd() const { return cut_ == slice_->end(); }
  bool IsAt(double t) const { return !IsAtEnd() && GetPosition().GetT() == t; }
  // Not at the end.
  krCut& GetCut() const { return **cut_; }
  krToolPosition& GetPosition() const { return **position_; }
  krCut::iterator GetPositionIterator() const { return position_; }
  // Whether this is the first position of the cut that stands in a row.
  bool IsNewCut() const { return isNewCut_; }
  void SetReached() { isNewCut_ = false; }

  void Next();
  // Of a slice that runs along the rows; brings it to the row unless it has none there.
  void AdvanceTo(double t);
  // Goes on to the next position and takes this one out. The cut ends there, and another one begins.
  void RemovePosition();
  // Takes out the position before this one if the cut's shape still keeps it.
  void MovePreviousToReservoir();

 private:
  void StartCut();

  double place_;
  std::shared_ptr<krSlice> slice_;
  krSlice::iterator cut_;
  krCut::iterator position_;
  bool isNewCut_ = true;
};

// The walk gives all slices positions at the same t first, and takes out those without another one beside
// them, unless the slice is extended or the channel's only one.
class krForEachDirRoughingAreaGroup {
 public:
  virtual ~krForEachDirRoughingAreaGroup() = default;

  virtual void Do(krDirRoughingArea& area);
  virtual void Do(krRoughingArea& area);
  virtual void Do(krRoughingAreas& areas);

 protected:
  using Row = std::vector<krSliceIterator>;

  // One entry for each slice, from left to right; some may be at their end or beyond t.
  virtual void ProcessRow(double t, Row& row) = 0;

  krRoughingArea* currentArea_ = nullptr;  // the last one that was walked as a whole
  // The work on a row may ask for what happens to it: its positions are taken out, or those in front of them
  // are, where the shape of the cuts keeps them.
  bool removesRow_ = false, movesToReservoir_ = false;
};

}  // namespace RotConfSpace
