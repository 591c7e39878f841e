#include "toolpathstrategies/multiblade/krnewtilterinterface.h"

#include <algorithm>
#include <atomic>
#include <set>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/impeller/krforeachslice.h"
#include "toolpathstrategies/multiblade/sharpturns.h"

namespace RotConfSpace {
namespace {

constexpr int kRefinements = 4;

// Areas may share their slices with blades, and with each other.
class SliceCollector : public krForEachSlice {
 public:
  void operator()(krSlice& slice) override {
    if (seen_.insert(&slice).second) slices.push_back(&slice);
  }

  std::vector<krSlice*> slices;

 private:
  std::set<krSlice*> seen_;
};

void ForEach(const std::vector<krSlice*>& slices, const krNewTilterInterface& tilter) {
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(slices.size()),
                      [&](int32_t i) { tilter(*slices[static_cast<size_t>(i)]); });
}

// All that layers of one job may differ in.
misc::krSha1 MakeCacheKey(const krNewTilter& tilter, const krNewTilter::krRun& run) {
  const krNewTilterParams& params = tilter.GetParams();
  misc::krSha1 key;
  const double numbers[] = {params.minLeadAngle,
                            params.maxLeadAngle,
                            params.maxSideTiltAngle,
                            params.minAxisAngle,
                            params.maxAxisAngle,
                            params.calcTolerance,
                            params.impellerSize,
                            params.sideTiltSmoothDistance,
                            params.swellDistance,
                            params.staticPosCreator ? params.staticPosCreator->toolCenterToTipDist : 0,
                            run.clearance};
  key.Calc(numbers, sizeof numbers);
  const uint32_t choices[] = {params.tiltMethods,       static_cast<uint32_t>(params.smoothing),
                              params.keepCutEnds,       params.swarfTilt,
                              params.closedCutsAllowed, params.checkPositionsOnly,
                              run.checkFirst,           run.keepMarks,
                              run.isWholeOrNothing};
  key.Calc(choices, sizeof choices);
  const std::string checker =
      params.collisionChecker ? misc::ToNarrowString(params.collisionChecker->GetCacheKey()) : "";
  key.Calc(checker.data(), checker.size());
  return key;
}

bool TiltAllCuts(const krNewTilter& tilter, const krNewTilter::krRun& run, krSlice& slice) {
  bool areFree = true;
  for (auto cut = slice.begin(); cut != slice.end(); ++cut) areFree &= tilter.TiltCut(slice, cut, run);
  return areFree;
}

}  // namespace

void krNewTilterInterface::Do(krImpellerLayer& layer) const {
  SliceCollector collector;
  collector.Do(layer);
  std::vector<Channel> channels;
  for (const auto& area : layer.GetRoughAreas()) {
    for (const auto& part : {area->first, area->second}) {
      if (part) channels.push_back({part.get(), part->Clone()});
    }
  }
  ForEach(collector.slices, *this);
  RefineChannels(channels);
}

void krNewTilterInterface::Do(krDirRoughingArea& area) const {
  SliceCollector collector;
  collector.krForEachSlice::Do(area);
  const Channel channel{&area, area.Clone()};
  ForEach(collector.slices, *this);
  RefineChannels({channel});
}

// Halves the distances between slices until those in the middle are free as they are interpolated. A torn one
// has nothing to interpolate where the tool doesn't fit: slices beside it are made from what the channel was
// before, so that only what lies next to a wall is lost with it.
void krNewTilterInterface::RefineChannels(const std::vector<Channel>& channels) const {
  struct Places {
    std::set<double> all, refined;
  };
  struct Middle {
    const Channel* channel;
    Places* places;
    double place;
    bool isBesideTorn;
    std::shared_ptr<krSlice> slice{};
    bool isFree = false;
  };
  std::vector<Places> places(channels.size());
  for (size_t i = 0; i < channels.size(); ++i) {
    for (const auto& [place, slice] : *channels[i].area) places[i].all.insert(place);
    places[i].refined = places[i].all;
  }
  for (int pass = 0; pass < kRefinements; ++pass) {
    std::vector<Middle> middles;
    for (size_t i = 0; i < channels.size(); ++i) {
      const krDirRoughingArea& area = *channels[i].area;
      const auto isTorn = [&](double place) {
        return area.at(place)->IsIncomplete() && !channels[i].untilted->IsIncomplete();
      };
      const auto& [all, refined] = places[i];
      for (auto before = all.begin(), after = before; before != all.end(); before = after) {
        if (++after == all.end()) break;
        if (!refined.contains(*before) && !refined.contains(*after)) continue;
        const double middle = (*before + *after) / 2;
        const int torn = isTorn(*before) + isTorn(*after);
        if (area.contains(middle) || (torn == 2 && pass > 0)) continue;
        middles.push_back({&channels[i], &places[i], middle, torn > 0});
      }
    }
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(middles.size()), [&](int32_t i) {
      Middle& middle = middles[static_cast<size_t>(i)];
      if (middle.isBesideTorn) {
        middle.slice = sliceCreator_.CreateOneSidedSlice(*middle.channel->untilted, middle.place);
        (*this)(*middle.slice);
      } else {
        middle.slice = sliceCreator_.CreateOneSidedSlice(*middle.channel->area, middle.place);
        middle.isFree = TestSlice(*middle.slice);
      }
    });
    for (Places& place : places) place.refined.clear();
    for (const Middle& middle : middles) {
      if (middle.isFree) continue;
      middle.channel->area->emplace(middle.place, middle.slice);
      middle.places->all.insert(middle.place);
      middle.places->refined.insert(middle.place);
    }
  }
}

void krNewTilterInterface::TiltSliceKeepingEnds(krSlice& slice, bool keepEnds, double clearance) const {
  TiltCuts(slice, {.keepMarks = keepEnds, .clearance = clearance});
}

void krNewTilterInterface::TiltLink(krSlice& slice) const {
  TiltCuts(slice, {.keepMarks = true, .isWholeOrNothing = true});
}

bool krNewTilterInterface::TestSlice(krSlice& slice) const {
  return TiltCuts(slice, {.checkFirst = true});
}

bool krNewTilterInterface::TestFinalSlice(krSlice& slice) const {
  for (const auto& cut : slice) LevelSharpTurns(tilter_.GetParams().impellerSize, *cut);
  return TiltAnew(slice, {.checkFirst = true});
}

bool krNewTilterInterface::AreFree(const krBlade& blade) const {
  const std::vector<std::shared_ptr<krSlice>> slices(blade.begin(), blade.end());
  std::atomic<bool> areFree = true;
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(slices.size()), [&](int32_t i) {
    if (!areFree) return;
    tilter_.CheckAbort();
    const krCutChecker checker(tilter_);
    for (const auto& cut : *slices[static_cast<size_t>(i)]) {
      for (const auto& position : *cut) position->keepsDirection = false;
      if (!checker.CheckCutAndSwell(*cut)) areFree = false;
    }
  });
  return areFree;
}

void krNewTilterInterface::SetProgress(const Progress& progress) {
  krNewTilterParams params = tilter_.GetParams();
  params.progress = progress;
  tilter_ = krNewTilter(params);
}

void krNewTilterInterface::SetTiltMethods(uint32_t methods) {
  krNewTilterParams params = tilter_.GetParams();
  params.tiltMethods = methods;
  tilter_ = krNewTilter(params);
}

bool krNewTilterInterface::TiltCuts(krSlice& slice, const krNewTilter::krRun& run) const {
  if (!cache_ || tilter_.GetParams().IsDrawn()) return TiltAnew(slice, run);
  return cache_->Run(MakeCacheKey(tilter_, run), slice,
                     [&](krSlice& tilted) { return TiltAnew(tilted, run); });
}

bool krNewTilterInterface::TiltAnew(krSlice& slice, const krNewTilter::krRun& run) const {
  if (!tilter_.GetParams().swarfTilt || slice.IsIncomplete()) return TiltAllCuts(tilter_, run, slice);
  krNewTilterParams params = tilter_.GetParams();
  // Given directions may turn sharply, too.
  if (!params.keepCutEnds && !run.keepMarks) {
    for (const auto& cut : slice) LevelSharpTurns(params.impellerSize, *cut);
  }
  const auto original = slice.Clone();
  const bool areFree = TiltAllCuts(tilter_, run, slice);
  // Given directions may leave no way past what stands beside the cut, or only a sharp turn. Then more of it
  // is turned; and before it's torn all, whatever was given.
  const auto isSharp = [&](krSlice& tilted) {
    return std::any_of(tilted.begin(), tilted.end(),
                       [&](const auto& cut) { return HasSharpTurn(params.impellerSize, *cut); });
  };
  const bool mayBeSharp = areFree || isSharp(*original);
  for (const double swellDistance : {10 * params.swellDistance, 1e308}) {
    const bool isTorn = slice.IsIncomplete();
    if (!isTorn && (swellDistance == 1e308 || mayBeSharp || !isSharp(slice))) break;
    params.swellDistance = swellDistance;
    params.swarfTilt = swellDistance < 1e308;
    const auto retried = original->Clone();
    TiltAllCuts(krNewTilter(params), run, *retried);
    if (!retried->IsIncomplete() && (isTorn || !isSharp(*retried))) slice = *retried;
  }
  return areFree;
}

}  // namespace RotConfSpace
