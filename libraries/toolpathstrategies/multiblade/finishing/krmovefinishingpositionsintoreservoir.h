// Thins out the cuts round the blades.
#pragma once

#include <optional>
#include <set>

#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/finishing/krbladepointdistributiondata.h"

namespace RotConfSpace {

// Positions stay as close as the cuts' bends need, at the places where earlier layers have some. What is
// taken out still tells the cuts' shape.
class krMoveFinishingPositionsIntoReservoir : public krForEachSliceAndCut {
 public:
  struct Options {
    double maxSpacing = 0;
    std::optional<double> tolerance;  // of the chords; without it only the spacing counts
    double ballRadius = 0;
    bool createsPositions = true;  // else the nearest ones stay
  };
  // The data are those of all layers, with one entry for each blade; this one adds to them.
  krMoveFinishingPositionsIntoReservoir(const Options& options,
                                        std::vector<krBladePointDistributionData>& data);

  using krForEachSliceAndCut::operator();
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  // Positions closer than this are one.
  double GetSmallestGap() const { return 1e-4 * options_.maxSpacing; }
  std::set<double>& GetBladePointSet();
  void Distribute(krCut& cut);
  void KeepPositionsAtHeights(krCut& cut, const std::vector<double>& heights) const;

  Options options_;
  std::vector<krBladePointDistributionData>& data_;
  bool isFirstLayer_;
  std::vector<std::shared_ptr<krBlade>> seenBlades_;  // of the first layer
};

}  // namespace RotConfSpace
