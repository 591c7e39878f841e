// Puts slices between those of a channel until tools just lean from one to the next.
#pragma once

#include <memory>
#include <set>
#include <vector>

#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"
#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"

namespace RotConfSpace {

struct krTiltedChannel {
  krDirRoughingArea* area;
  std::shared_ptr<const krDirRoughingArea> untilted;
  double turn = 0;     // about the part, against others of its kind
  double cutStep = 1;  // as a part of its width
};

// Halves the distances between slices until those in the middle are free as they are interpolated. A torn one
// has nothing to interpolate where the tool doesn't fit: slices beside it are made from what the channel was
// before, so that only what lies next to a wall is lost with it: less than there is between two cuts.
class krChannelRefiner {
 public:
  krChannelRefiner(const krSliceTilter& tilter, const krRoughAreaSliceCreator& creator,
                   const std::vector<krTiltedChannel>& channels);

  void Run();

 private:
  struct Places {
    std::set<double> all, refined;  // the latter by the last pass
  };
  struct Middle {
    const krTiltedChannel* channel;
    Places* places;
    double place;
    bool isBesideTorn;
    std::shared_ptr<krSlice> slice{};
    bool isFree = false;
  };

  std::vector<Middle> FindMiddles(bool isFirstPass);
  void Tilt(Middle& middle, bool isFirstPass) const;
  // Slices between others go their own way, not that of the nearer wall: the walls may turn apart round the
  // edges of their blades.
  std::shared_ptr<krSlice> CreateSlice(const krDirRoughingArea& area, double place) const;
  // Half way between walls the tool would lean half as far as these need it. Where that's far, it may stand
  // upright instead. So it may nearer to one of them if a slice beside it does: below a shroud one may have
  // to lean far, and the next one hardly.
  std::shared_ptr<krSlice> CreateUprightSlice(const Middle& middle, bool isFirstPass) const;

  const krSliceTilter& tilter_;
  const krRoughAreaSliceCreator& creator_;
  const std::vector<krTiltedChannel>& channels_;
  std::vector<Places> places_;  // of each channel
};

}  // namespace RotConfSpace
