// Measures how wide the channels of a layer are, and how many cuts they need.
#pragma once

#include <optional>

#include "engine/slicer/krlayerdefinition.h"
#include "mathdef/krbandsmoother.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace RotConfSpace {

// The layer's cuts stay as they are.
class krFindMaxSectionWidth : public krForEachDirRoughingAreaPair {
 public:
  struct Options {
    misc::krAutoPointer<krLayerDefinition> definition;
    double endMargin = 0;  // in t; widths nearer to an end of a section don't count
    // Nor those up to twice as far from it, where walls that run aslant round the ends of blades: cuts fan
    // out there, on their last way.
    bool leavesOutBladeEnds = false;
    double stepover = 0;
    double finalCutWidth = 0;  // what the final cuts along one wall take
    uint32_t finalCutSides = 2;
    std::optional<uint32_t> fixedCutCount;
  };
  // A stepover that isn't positive raises a krException, unless the count is fixed.
  explicit krFindMaxSectionWidth(const Options& options);

  using krForEachDirRoughingAreaPair::Do;
  // Stores the count and the widths in the area.
  void Do(krRoughingArea& area) override;

 private:
  struct Section {
    double t, radius;
    double middle, turn;  // where the channel lies, and how wide it is: in radians around the part
    double width;
    bool isExact;  // both walls are where the blades put them
  };
  void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) override;
  void CloseSection();

  Options options_;
  std::vector<Section> sections_;  // along the stretch that is being walked
  double maxWidth_ = 0;
};

}  // namespace RotConfSpace
