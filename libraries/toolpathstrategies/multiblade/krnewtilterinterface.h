// Tilts the slices of a layer, for the steps that make and refine them.
#pragma once

#include "platform/tpengine/impeller/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/krnewtilter.h"

namespace RotConfSpace {

class krNewTilterInterface {
 public:
  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  explicit krNewTilterInterface(const krNewTilterParams& params) : tilter_(params) {}

  // All slices of the layer, side by side. The result doesn't depend on the number of threads.
  void Do(krImpellerLayer& layer) const;

  void operator()(krSlice& slice) const { TiltSliceKeepingEnds(slice, false, 0); }
  // With keepEnds, positions that are marked so keep their directions. The clearance, in radians, is how far
  // the tool may tilt further without touching anything.
  void TiltSliceKeepingEnds(krSlice& slice, bool keepEnds, double clearance) const;
  // Leaves cuts that are free as they are, and tilts the others. Returns whether all were free.
  bool TestSlice(krSlice& slice) const;

  // The free directions at a position, over azimuth and polar angle.
  collMap::krSweepPolySet GetCollisionRegion(const krToolPosition& position) const {
    return tilter_.ComputeRawMap(position, 0);
  }

  void SetProgress(const Progress& progress);

 private:
  bool TiltCuts(krSlice& slice, const krNewTilter::krRun& run) const;

  krNewTilter tilter_;
};

}  // namespace RotConfSpace
