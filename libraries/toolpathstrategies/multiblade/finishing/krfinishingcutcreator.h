// Makes one closed cut round each blade of a layer, from the flows along its walls.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

class krFinishingCutCreator {
 public:
  struct Options {
    // From the ends of a blade, in t, to its system points: the ball's radius and the blade's offsets.
    double edgeDistance = 0;
    // Leaves out the walls of holes where this holds; without it none.
    std::function<bool(const krToolPosition&)> isInBlade;
    // Slices are clockwise.
    bool isClockwise = false;
    // Paths will be helical: slices keep their whole round as well.
    bool keepsCompleteSlices = false;
    // Finds the system points by the blade's shape.
    bool detectsEdges = false;
    // How far the straight ways between positions may leave the layer; 0 where that doesn't matter.
    double tolerance = 0;
  };

  krFinishingCutCreator(const misc::krAutoPointer<krToolPositionCreator>& creator, const Options& options)
      : creator_(creator), options_(options) {}

  // Adds a blade for each colliding area. Its positions know where on the blade they are.
  void CreateCuts(const krRotaryConfigurationSpace& space, krImpellerLayer& layer) const;

  // Takes out positions closer to the one before than the distance. The last one stays.
  static void RemoveClosePositions(double distance, krCut& cut);
  // Gives the blade its chord and system points, and the positions of the slice's only cut, which is closed,
  // their places between them.
  void SetBladePositions(krSlice& slice, krBlade& blade) const;

 private:
  bool IsInBlade(const krCut& cut) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  Options options_;
};

// The slice remembers how it runs all round, with the directions of its cuts, before a helix opens it.
void KeepCompleteSlice(const krImpellerLayer& layer, krSlice& slice);

}  // namespace RotConfSpace
