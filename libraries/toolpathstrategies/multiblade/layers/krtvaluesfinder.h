// Finds the places on the layer of positions that were made elsewhere, by the centres of their balls.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// Positions keep their places on the blade and what they were made from; all else is new.
class krTValuesFinder : public krForEachSliceAndCut {
 public:
  explicit krTValuesFinder(const misc::krAutoPointer<krToolPositionCreator>& creator) : creator_(creator) {}

  using krForEachSliceAndCut::operator();
  void operator()(krSlice&, krCut& cut) override {
    for (const auto& position : cut) {
      const auto found = creator_->CreateToolPositionByPoint(position->GetSphereCenter());
      found->SetBladePosition(position->GetBladePosition());
      found->referencePoint = position->referencePoint;
      found->referenceNormal = position->referenceNormal;
      *position = *found;
    }
  }

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
};

}  // namespace RotConfSpace
