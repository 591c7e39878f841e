// Tilts single slices, and again in other ways where they are torn, turn sharply or lean far.
#pragma once

#include <memory>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/tilting/followtip.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krslicemeasures.h"
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"

namespace RotConfSpace {

class krSliceTilter {
 public:
  // With a cache, slices that were tilted in the same way before aren't tilted again.
  explicit krSliceTilter(const krNewTilterParams& params, const misc::krAutoPointer<krTiltCache>& cache = {})
      : tilter_(params), cache_(cache) {}

  void operator()(krSlice& slice) const { TiltSliceKeepingEnds(slice, false, 0); }
  // With keepEnds, positions that are marked so keep their directions. The clearance, in radians, is how far
  // the tool may tilt further without touching anything.
  void TiltSliceKeepingEnds(krSlice& slice, bool keepEnds, double clearance) const;
  // The same, ends kept, for a slice that is of no use in pieces. One that would be split is only marked
  // incomplete.
  void TiltLink(krSlice& slice) const;
  // A copy of a cut that is free, along which a tip on this way turns evenly, and near the directions that it
  // had. Marked positions keep theirs. None where it would be split.
  std::shared_ptr<krCut> TiltAlongTip(const krCut& cut, const krTipWay& way) const;
  // Leaves cuts that are free as they are, and tilts the others. Returns whether all were free.
  bool TestSlice(krSlice& slice) const;
  // The same for a slice between others that are free, and that may be shorter: where they turn the tool
  // slowly, it may turn fast, which is levelled out first. Something is in the way so seldom that nothing is
  // cached.
  bool TestFinalSlice(krSlice& slice) const;
  // The same for a slice that was turned into a like sector, and grazes other triangles there. False where
  // it's torn by leaning away from them, or turns more sharply.
  bool Adapt(krSlice& slice) const;

  const krNewTilter& GetTilter() const { return tilter_; }
  const collMap::krVirtualRotator& GetFrame() const { return tilter_.GetFrame(); }
  double GetImpellerSize() const { return tilter_.GetParams().impellerSize; }
  double GetShortWay() const { return tilter_.GetShortWay(); }
  krFollowedTip MeasureTip(const std::vector<krToolStop>& stops) const { return {tilter_, stops}; }

  void SetMinLeadAngle(double angle);
  // Of krTiltMethods.
  void SetTiltMethods(uint32_t methods);

 protected:
  const misc::krAutoPointer<krTiltCache>& GetCache() const { return cache_; }

 private:
  // Each of them corrects what the next one leaves. All return whether all cuts were free.
  bool TiltUnlessCached(krSlice& slice, const krNewTilter::krRun& run) const;
  // Where turns stay sharp, the tool may find another way on finer maps.
  bool TiltOnFinerMaps(krSlice& slice, const krNewTilter::krRun& run) const;
  // Sharp turns are spread along the cuts.
  bool TiltSpreadingTurns(krSlice& slice, const krNewTilter::krRun& run) const;
  // Where turning near collisions tears cuts or turns the tool on the spot, more of them is turned.
  bool TiltTurningMore(krSlice& slice, const krNewTilter::krRun& run) const;
  // Tilts the original once more where a flat tip turns sharply, which goes another way than its ball.
  void TurnTipEvenly(const krSlice& original, const krNewTilter::krRun& run, krSlice& slice) const;
  // Of a slice whose ball doesn't turn on the spot: whether a flat tip will do neither.
  bool TurnsTipEvenly(const krSlice& slice) const;
  // Looks for a way on which it leans less. That may part it, where coming back turned costs less.
  void StayNearGiven(const krSlice& given, const krNewTilter::krRun& run, krSlice& slice) const;
  // The same for each piece of a torn slice by itself, which saves looking for the gaps again.
  void KeepPiecesNearGiven(const krSlice& given, const krNewTilter::krRun& run, krSlice& slice) const;
  krSliceMeasures Measure(const krSlice& slice) const { return {slice, GetShortWay()}; }

  krNewTilter tilter_;
  misc::krAutoPointer<krTiltCache> cache_;
};

}  // namespace RotConfSpace
