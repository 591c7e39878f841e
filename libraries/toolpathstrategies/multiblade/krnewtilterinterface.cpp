/*
 * Tilts the slices of a layer in parallel, those of the blades before the rough channels. Channels
 * that are alike but for a turn about the axis are grouped; the result of one is turned and
 * checked for the others, and tilting is done anew where that fails. Tilted channels are then
 * refined with slices in between. A single slice goes through TiltCuts, which asks the cache if it
 * may, to TiltAnew, which does the work. The setters replace tilter_, so they must not run while
 * slices are being tilted.
 */
#include "toolpathstrategies/multiblade/krnewtilterinterface.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <set>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/impeller/krforeachslice.h"
#include "toolpathstrategies/multiblade/alikechannels.h"
#include "toolpathstrategies/multiblade/sharpturns.h"

namespace RotConfSpace {
namespace {

// Four halvings split a distance of 1 between slices down to 1/16 at the finest.
constexpr int kRefinements = 4;
constexpr double kSameEnd = 0.001;  // as a part of the wheel's size

// Areas may share their slices with blades, and with each other.
class SliceCollector : public krForEachSlice {
 public:
  void operator()(krSlice& slice) override {
    // A slice that turns up again is left out, or two threads could tilt it at once.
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
  // A setting that changes the result and can differ between layers has to be part of this key, or
  // the cache would hand out slices tilted with other settings. The slice itself is passed to the
  // cache separately.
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
  // The checker adds its own key; without one, nothing is added here.
  const std::string checker =
      params.collisionChecker ? misc::ToNarrowString(params.collisionChecker->GetCacheKey()) : "";
  key.Calc(checker.data(), checker.size());
  return key;
}

bool HaveSameGaps(const krDirRoughingArea& a, const krDirRoughingArea& b) {
  constexpr double kSameLength = 0.002;
  // Slices must lie at exactly the same places and have equally many cuts, with lengths that
  // differ by at most 0.2 percent: 1 for a length of 500.
  return std::ranges::equal(a, b, [](const auto& one, const auto& other) {
    return one.first == other.first && one.second->size() == other.second->size() &&
           std::abs(one.second->GetLength() - other.second->GetLength()) <=
               kSameLength * one.second->GetLength();
  });
}

bool TiltAllCuts(const krNewTilter& tilter, const krNewTilter::krRun& run, krSlice& slice) {
  bool areFree = true;
  // The &= runs TiltCut for each cut, even after one that wasn't free.
  for (auto cut = slice.begin(); cut != slice.end(); ++cut) areFree &= tilter.TiltCut(slice, cut, run);
  return areFree;
}

}  // namespace

// Of alike channels one is tilted, and the others repeat it where nothing is in the way.
void krNewTilterInterface::Do(krImpellerLayer& layer) const {
  SliceCollector collector;
  collector.krForEachSlice::Do(layer.GetBlades());
  ForEach(collector.slices, *this);

  // Must come before the channels are tilted, since FindAlike keeps copies of them for
  // RefineChannels.
  std::vector<AlikeChannels> kinds = FindAlike(layer.GetRoughAreas());
  std::vector<Channel> due;
  // A kind is made together with its first channel, so this one exists.
  for (const AlikeChannels& kind : kinds) due.push_back(kind.channels[0]);
  Tilt(due);
  // What stands beside that one only must not leave gaps in the others: a second one shows whether these come
  // from the wheel.
  due.clear();
  for (AlikeChannels& kind : kinds) {
    // With two channels a second example would save nothing, as no other is left to repeat it. Of
    // five whose first is torn, the second is tilted as well and three are left to repeat.
    if (kind.channels.size() < 3 || !kind.channels[0].area->IsIncomplete()) continue;
    due.push_back(kind.channels[1]);
    kind.tiltedCount = 2;
  }
  Tilt(due);

  struct Repetition {
    const AlikeChannels* kind;
    size_t channel;
    bool isDone = false;
  };
  std::vector<Repetition> repetitions;
  // The repetitions point into kinds, which must not change until the last Tilt.
  for (const AlikeChannels& kind : kinds) {
    for (size_t i = kind.tiltedCount; i < kind.channels.size(); ++i) repetitions.push_back({&kind, i});
  }
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(repetitions.size()), [&](int32_t i) {
    Repetition& repetition = repetitions[static_cast<size_t>(i)];
    // Each task writes its own entry and its own channel, so no lock is needed here.
    repetition.isDone = Repeat(*repetition.kind, repetition.channel);
  });
  // Channels that couldn't repeat the example are tilted by themselves, all in one go.
  due.clear();
  for (const Repetition& repetition : repetitions) {
    if (!repetition.isDone) due.push_back(repetition.kind->channels[repetition.channel]);
  }
  Tilt(due);
}

void krNewTilterInterface::Do(krDirRoughingArea& area) const {
  // Takes the copy before tilting starts, so that RefineChannels can go back to the given
  // directions.
  Tilt({{&area, area.Clone()}});
}

std::vector<krNewTilterInterface::AlikeChannels> krNewTilterInterface::FindAlike(
    const krRoughingAreas& areas) const {
  const krNewTilterParams& params = tilter_.GetParams();
  std::vector<AlikeChannels> kinds;
  for (const auto& area : areas) {
    for (const auto& part : {area->first, area->second}) {
      if (!part) continue;
      const Channel channel{part.get(), part->Clone()};
      const bool isSecond = part == area->second;
      const auto kind = std::ranges::find_if(kinds, [&](const AlikeChannels& known) {
        const krDirRoughingArea& other = *known.channels[0].untilted;
        // Areas without a kind join no group. Each part is compared with the first channel of a
        // group rather than the latest, so small differences can't add up along the group.
        return area->kind && known.kind == area->kind && known.isSecond == isSecond &&
               EndAlike(*part, other, kSameEnd * params.impellerSize) &&
               (!params.swarfTilt || LeanAlike(*part, other, area->turn - known.turns[0], *creator_));
      });
      if (kind == kinds.end()) {
        kinds.push_back({area->kind, isSecond, {channel}, {area->turn}});
      } else {
        // Channels and turns grow together, as Repeat uses one index for both.
        kind->channels.push_back(channel);
        kind->turns.push_back(area->turn);
      }
    }
  }
  return kinds;
}

// The slices have to be tilted first: refining tests what is interpolated between them.
void krNewTilterInterface::Tilt(const std::vector<Channel>& channels) const {
  SliceCollector collector;
  for (const Channel& channel : channels) collector.krForEachSlice::Do(*channel.area);
  ForEach(collector.slices, *this);
  RefineChannels(channels);
}

// False if none of the tilted ones can serve, or something is in the way.
bool krNewTilterInterface::Repeat(const AlikeChannels& kind, size_t channel) const {
  // The channel tilted last is the example; if the first was torn by its neighbours alone, this
  // one may be whole.
  const size_t last = kind.tiltedCount - 1;
  const krDirRoughingArea& example = *kind.channels[last].area;
  // Gaps of a torn example are repeated just if two tilted channels show the same ones. With a
  // single example nothing tells whether they belong to the wheel.
  if (example.IsIncomplete() && (last == 0 || !HaveSameGaps(example, *kind.channels[0].area))) return false;
  const auto turned = example.Clone();
  std::vector<std::shared_ptr<krSlice>> slices;
  for (const auto& [place, slice] : *turned) {
    // Turns a copy by the difference alone: from an example at 0.4 to a channel at 1.6 that is
    // 1.2.
    creator_->TurnAboutPart(*slice, kind.turns[channel] - kind.turns[last]);
    slices.push_back(slice);
  }
  // Comes before anything is written, so a failed repetition leaves the channel as it was for the
  // tilting that follows.
  if (!AreFree(slices)) return false;
  // Goes by the places of the example, so slices that refining added there are carried over, too.
  for (const auto& [place, slice] : *turned) (*kind.channels[channel].area)[place] = slice;
  return true;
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
  // Gets its full size here, because the middles keep pointers to its elements.
  std::vector<Places> places(channels.size());
  for (size_t i = 0; i < channels.size(); ++i) {
    for (const auto& [place, slice] : *channels[i].area) places[i].all.insert(place);
    // At first all places count as new, so that the first pass looks at every gap.
    places[i].refined = places[i].all;
  }
  for (int pass = 0; pass < kRefinements; ++pass) {
    std::vector<Middle> middles;
    for (size_t i = 0; i < channels.size(); ++i) {
      const krDirRoughingArea& area = *channels[i].area;
      const auto isTorn = [&](double place) {
        // A channel that had gaps before tilting doesn't count as torn, as its untilted copy would
        // be no better.
        return area.at(place)->IsIncomplete() && !channels[i].untilted->IsIncomplete();
      };
      const auto& [all, refined] = places[i];
      for (auto before = all.begin(), after = before; before != all.end(); before = after) {
        if (++after == all.end()) break;
        // A gap with no new end was tested in an earlier pass and needs nothing more. If 0.5 was
        // added between 0 and 1, the next pass tries 0.25 and 0.75.
        if (!refined.contains(*before) && !refined.contains(*after)) continue;
        const double middle = (*before + *after) / 2;
        const int torn = isTorn(*before) + isTorn(*after);
        // Between two torn slices one middle is tried in the first pass, and none later.
        if (area.contains(middle) || (torn == 2 && pass > 0)) continue;
        middles.push_back({&channels[i], &places[i], middle, torn > 0});
      }
    }
    // The areas are just read while threads work on them; new slices go in afterwards, one by one.
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(middles.size()), [&](int32_t i) {
      Middle& middle = middles[static_cast<size_t>(i)];
      if (middle.isBesideTorn) {
        // isFree stays false here, so this slice is kept whatever the tilting finds.
        middle.slice = sliceCreator_.CreateOneSidedSlice(*middle.channel->untilted, middle.place);
        (*this)(*middle.slice);
      } else {
        middle.slice = sliceCreator_.CreateOneSidedSlice(*middle.channel->area, middle.place);
        // If the interpolated slice is free as it is, it isn't needed and is dropped below.
        // Otherwise the test has already tilted it, and it is added.
        middle.isFree = TestSlice(*middle.slice);
      }
    });
    // Cleared after the middles were chosen, so that it holds just what this pass adds.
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
  // The turns are levelled even if the slice is free already, so the directions may change here.
  // The call below goes past the cache.
  for (const auto& cut : slice) LevelSharpTurns(tilter_.GetParams().impellerSize, *cut);
  return TiltAnew(slice, {.checkFirst = true});
}

bool krNewTilterInterface::AreFree(const std::vector<std::shared_ptr<krSlice>>& slices) const {
  // Shared by all threads; once one finds a collision, slices not yet begun are skipped.
  std::atomic<bool> areFree = true;
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(slices.size()), [&](int32_t i) {
    if (!areFree) return;
    tilter_.CheckAbort();
    const krCutChecker checker(tilter_);
    for (const auto& cut : *slices[static_cast<size_t>(i)]) {
      // Clears the marks in the given slices for good, so callers should pass copies, as Repeat
      // does.
      for (const auto& position : *cut) position->keepsDirection = false;
      if (!checker.CheckCutAndSwell(*cut)) areFree = false;
    }
  });
  return areFree;
}

void krNewTilterInterface::SetProgress(const Progress& progress) {
  // The tilter is built anew from changed parameters; all other settings carry over.
  krNewTilterParams params = tilter_.GetParams();
  params.progress = progress;
  tilter_ = krNewTilter(params);
}

void krNewTilterInterface::SetTiltMethods(uint32_t methods) {
  krNewTilterParams params = tilter_.GetParams();
  // The methods are part of the cache key, so results made with other ones aren't taken up again.
  params.tiltMethods = methods;
  tilter_ = krNewTilter(params);
}

bool krNewTilterInterface::TiltCuts(krSlice& slice, const krNewTilter::krRun& run) const {
  // Jobs that are drawn go past the cache, since a stored result would skip the tilting itself.
  if (!cache_ || tilter_.GetParams().IsDrawn()) return TiltAnew(slice, run);
  return cache_->Run(MakeCacheKey(tilter_, run), slice,
                     [&](krSlice& tilted) { return TiltAnew(tilted, run); });
}

// Tilts once and, for swarf tilting, tries again with more freedom if the result is torn or has
// gained a sharp turn. Slices that are incomplete from the start get a single run.
bool krNewTilterInterface::TiltAnew(krSlice& slice, const krNewTilter::krRun& run) const {
  if (!tilter_.GetParams().swarfTilt || slice.IsIncomplete()) return TiltAllCuts(tilter_, run, slice);
  krNewTilterParams params = tilter_.GetParams();
  // Given directions may turn sharply, too.
  if (!params.keepCutEnds && !run.keepMarks) {
    for (const auto& cut : slice) LevelSharpTurns(params.impellerSize, *cut);
  }
  // Taken after levelling, so that each new try starts from the same directions as the first.
  const auto original = slice.Clone();
  const bool areFree = TiltAllCuts(tilter_, run, slice);
  // Given directions may leave no way past what stands beside the cut, or only a sharp turn. Then more of it
  // is turned; and before it's torn all, whatever was given.
  const auto isSharp = [&](krSlice& tilted) {
    return std::any_of(tilted.begin(), tilted.end(),
                       [&](const auto& cut) { return HasSharpTurn(params.impellerSize, *cut); });
  };
  // Sharp turns are accepted if nothing had to be tilted or the given directions had them already;
  // then just a torn slice leads to another try.
  const bool mayBeSharp = areFree || isSharp(*original);
  // A swell distance of 2 becomes 20 in the first try, which still follows the given directions;
  // the second drops them.
  for (const double swellDistance : {10 * params.swellDistance, 1e308}) {
    const bool isTorn = slice.IsIncomplete();
    // The second try is for torn slices alone. A sharp turn is worth the first try but not giving
    // up the directions.
    if (!isTorn && (swellDistance == 1e308 || mayBeSharp || !isSharp(slice))) break;
    params.swellDistance = swellDistance;
    params.swarfTilt = swellDistance < 1e308;
    const auto retried = original->Clone();
    TiltAllCuts(krNewTilter(params), run, *retried);
    // A try counts if it is whole. It may have a sharp turn just where it replaces a torn slice,
    // as that is worse.
    if (!retried->IsIncomplete() && (isTorn || !isSharp(*retried))) slice = *retried;
  }
  // Tells whether the given directions were free in the first run, not whether a later try
  // succeeded. TestSlice relies on this.
  return areFree;
}

}  // namespace RotConfSpace
