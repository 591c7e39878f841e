// Tilts the slices of a layer, for the steps that make and refine them.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"
#include "toolpathstrategies/multiblade/tilting/krchannelrefiner.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/krsectorcheck.h"
#include "toolpathstrategies/multiblade/tilting/krslicetilter.h"

namespace RotConfSpace {

class krNewTilterInterface : public krSliceTilter {
 public:
  // Channels need the creator of the layer's positions, to interpolate slices. With a cache, slices that were
  // tilted in the same way before aren't tilted again.
  explicit krNewTilterInterface(const krNewTilterParams& params,
                                const misc::krAutoPointer<krToolPositionCreator>& creator = {},
                                const misc::krAutoPointer<krTiltCache>& cache = {})
      : krSliceTilter(params, cache), creator_(creator), sliceCreator_(creator) {}

  // All slices of the layer, side by side. The result doesn't depend on the number of threads.
  void Do(krImpellerLayer& layer) const;
  // Those of a channel. Where the tool couldn't just lean from one slice to the next, others are put between
  // them, up to 15; and more beside one that is torn, until they lie as close as the cuts, which are given as
  // a part of the channel's width. What was tilted before begins anew from what it was then: torn slices
  // don't tell where the tool finds a way beside them.
  void Do(krDirRoughingArea& area, double cutStep = 1) const;
  // Cuts side by side in torn channels, which nobody could interpolate between the walls. Most of them are
  // torn where both neighbours are, and repeat how the tool leans there.
  struct TornChannel {
    const krRoughingArea* channel;
    bool isSecondArea = false;
    // The number of the channel's cuts in the other direction, if these come earlier.
    std::optional<size_t> wayThere{};
    krDirRoughingArea slices{};
  };
  void Do(const std::vector<TornChannel>& channels) const;

  // Whether what a tool does in one sector serves another one.
  krSectorCheck GetSectorCheck() const { return {GetTilter(), creator_}; }
  using Slices = krSectorCheck::Slices;
  using krGap = krSectorCheck::krGap;
  bool AreFree(const Slices& slices) const { return GetSectorCheck().AreFree(slices); }

  // The free directions at a position, over azimuth and polar angle.
  collMap::krSweepPolySet GetCollisionRegion(const krToolPosition& position) const {
    return GetTilter().ComputeRawMap(position, 0);
  }
  // The one of a region that comes nearest to the wanted angles. Maps are made of points: what the tool
  // touches between them is left out too. Nothing if no direction is free.
  std::optional<krToolPosition::Point> FindFreeDirection(const krToolPosition& position,
                                                         const collMap::krSweepPolySet& region,
                                                         const krAnglePair& wanted) const {
    return krCutChecker(GetTilter()).FindFreeDirection(position, region, wanted);
  }

 private:
  class AcrossTilter;
  // Of a group of slices that lie at the same place of channels that are alike, one serves the others where
  // nothing else stands beside them.
  struct krChannelSlice {
    std::shared_ptr<krSlice> slice;
    double turn;  // of its channel, see krRoughingArea
  };
  void TiltGroups(const std::vector<std::vector<krChannelSlice>>& groups) const;

  template <class Alike>
  using Tilt = std::function<void(const std::vector<Alike>&)>;
  // Tilts one of each kind, which the others repeat; those that can't are tilted, too.
  template <class Alike>
  void TiltKinds(std::vector<krKind<Alike>> kinds, const Tilt<Alike>& tilt) const;
  template <class Alike>
  std::vector<krKind<Alike>> TiltFirstOnes(const std::vector<krKind<Alike>>& kinds,
                                           const Tilt<Alike>& tilt) const;

  std::vector<krBladeKind> FindAlike(const krBlades& blades, double tolerance) const;
  void TiltBlades(krBlades& blades) const;
  void TiltBladeKinds(std::vector<krBladeKind> kinds, double clearance = 0) const;
  // Equal blades that are meshed differently are of several kinds, as the ways round them lie a little apart.
  // One kind is tilted, and the others take the directions; those that can't are returned.
  std::vector<krBladeKind> TiltLikeKinds(const std::vector<krBladeKind>& kinds) const;
  // For a blade that keeps its own positions. The other one turns by the angle to lie where it does.
  bool TakeDirections(const krBlade& tilted, double turn, krBlade& blade) const;
  // For a cut that runs round all blades of a wheel: one sector serves the others. Returns false, and changes
  // nothing, where that can't be.
  bool TiltRing(krSlice& slice) const;

  std::vector<krKind<krTiltedChannel>> FindAlike(const krRoughingAreas& areas) const;
  void TiltChannels(const std::vector<krTiltedChannel>& channels) const;

  // How far the ways of the ball round two blades may lie apart, as a part of the tolerance.
  static constexpr double kSameWay = 0.25;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  krRoughAreaSliceCreator sliceCreator_;
};

}  // namespace RotConfSpace
