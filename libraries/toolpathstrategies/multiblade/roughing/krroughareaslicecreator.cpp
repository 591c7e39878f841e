/*
 * Makes a slice at a given place by walking the slices next to it in pairs and interpolating
 * between their positions. The neighbours are cloned first, so the area keeps its own. The
 * interpolator writes straight into the slice it was given, opening a cut whenever the walk
 * reports a new one.
 */
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"

#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace RotConfSpace {
namespace {

class SliceInterpolator : public krForEachDirRoughingAreaPair {
 public:
  SliceInterpolator(const krToolPositionCreator& creator, double place, krSlice& slice)
      : creator_(creator), place_(place), slice_(slice) {}

 private:
  void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) override {
    // The share of the way from the lower to the upper slice: place 0.3 between slices at 0.2 and
    // 0.6 gives 0.25.
    const double fraction = (place_ - lower_->GetPlace()) / (upper_->GetPlace() - lower_->GetPlace());
    if (isNewCut) {
      const krCut &a = lower_->GetCut(), &b = upper_->GetCut();
      // An end counts as complete only if it is so in both neighbours.
      slice_.push_back(std::make_shared<krCut>(a.isStartComplete && b.isStartComplete,
                                               a.isEndComplete && b.isEndComplete));
    }
    slice_.back()->push_back(creator_.CreateToolPositionInterpolatedInArea(
        lower, upper, fraction, lower_->GetSlice().IsLeadingToTrailing()));
  }

  const krToolPositionCreator& creator_;
  const double place_;
  krSlice& slice_;
};

}  // namespace

std::shared_ptr<krSlice> krRoughAreaSliceCreator::CreateOneSidedSlice(const krDirRoughingArea& area,
                                                                      double place) const {
  // The walk changes what it walks.
  const auto neighbours = FindNeighbourSlices(area, place).Clone();
  auto slice = std::make_shared<krSlice>();
  // A single neighbour leaves nothing to interpolate, so its clone becomes the result.
  if (neighbours->size() == 1) {
    slice = neighbours->begin()->second;
  } else {
    SliceInterpolator(*creator_, place, *slice).Do(*neighbours);
  }
  // Read from the area, as there may be no neighbours; an empty area gives LeftToLeading.
  const bool isLeadingToTrailing = !area.empty() && area.begin()->second->IsLeadingToTrailing();
  slice->SetType(isLeadingToTrailing ? krSliceType::LeftToTrailing : krSliceType::LeftToLeading);
  return slice;
}

}  // namespace RotConfSpace
