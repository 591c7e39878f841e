// Thins out the cuts along the sides of channels.
#pragma once

#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareagroup.h"

namespace RotConfSpace {

// All slices of a direction keep positions at the same t. What is taken out still tells the cuts' shape.
class krMoveRoughingPairsIntoReservoir : public krForEachDirRoughingAreaGroup {
 public:
  struct Options {
    double maxSpacing = 0;
    std::optional<double> tolerance;  // of the chords; without it only the spacing counts
  };
  explicit krMoveRoughingPairsIntoReservoir(const Options& options) : options_(options) {}

  using krForEachDirRoughingAreaGroup::Do;
  void Do(krDirRoughingArea& area) override;
  void Do(krRoughingArea& area) override;

 private:
  void ProcessRow(double t, Row& row) override;
  bool CanSkipPrevious(double t, const Row& row) const;

  Options options_;
  std::vector<krCut::iterator> anchors_;  // the last positions that stay, one for each slice
  bool isAnchorFresh_ = false;            // nothing lies between the anchors and the row before
};

}  // namespace RotConfSpace
