// Keeps the slices of a channel from crossing each other.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

namespace RotConfSpace {

// Where some have passed their neighbours, they meet in the middle.
class krRoughingCutCorrector : public krForEachDirRoughingAreaGroup {
 public:
  explicit krRoughingCutCorrector(const misc::krAutoPointer<krToolPositionCreator>& creator)
      : creator_(creator) {}

 private:
  void ProcessRow(double t, Row& row) override;
  void SetAngle(krToolPosition& position, double angle) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
};

}  // namespace RotConfSpace
