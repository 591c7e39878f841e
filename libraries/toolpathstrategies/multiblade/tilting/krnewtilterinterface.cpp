#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>
#include <set>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/roughing/alikechannels.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

constexpr int kRefinements = 4;
constexpr double kSameEnd = 0.001;  // as a part of the wheel's size

// Areas may share their slices with blades, and with each other.
class SliceCollector : public krForEachSlice {
 public:
  void operator()(krSlice& slice) override {
    if (seen_.insert(&slice).second) slices.push_back(&slice);
  }
  void Collect(const krBlade& blade) {
    for (const auto& slice : blade) (*this)(*slice);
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

std::vector<std::shared_ptr<krSlice>> GetSlices(const krDirRoughingArea& area) {
  std::vector<std::shared_ptr<krSlice>> slices;
  for (const auto& [place, slice] : area) slices.push_back(slice);
  return slices;
}
std::vector<std::shared_ptr<krSlice>> GetSlices(const krBlade& blade) {
  return {blade.begin(), blade.end()};
}

// How far the middles of the cuts are from obstacles.
double GetRoom(const krNewTilter& tilter, const std::vector<std::shared_ptr<krSlice>>& slices) {
  double room = 1e308;
  if (!tilter.GetParams().obstacles) return room;
  for (const auto& slice : slices) {
    for (const auto& cut : *slice) {
      if (cut->empty()) continue;
      const auto& middle = **std::next(cut->begin(), static_cast<std::ptrdiff_t>(cut->size() / 2));
      const krToolPosition::Point center = tilter.GetFrame().Rotate(middle.GetSphereCenter());
      for (const krToolPosition::Point& point : *tilter.GetParams().obstacles)
        room = std::min(room, cadcam::Distance(center, point));
    }
  }
  return room;
}

bool TiltAllCuts(const krNewTilter& tilter, const krNewTilter::krRun& run, krSlice& slice) {
  bool areFree = true;
  for (auto cut = slice.begin(); cut != slice.end(); ++cut) areFree &= tilter.TiltCut(slice, cut, run);
  return areFree;
}

}  // namespace

void krNewTilterInterface::Do(krImpellerLayer& layer) const {
  TiltBlades(layer.GetBlades());

  // Where something stands beside the first channel of a kind, the second one may serve the others.
  std::vector<AlikeChannels> kinds = FindAlike(layer.GetRoughAreas());
  for (AlikeChannels& kind : kinds) {
    std::vector<double> rooms;
    for (const Channel& channel : kind.channels) rooms.push_back(GetRoom(tilter_, GetSlices(*channel.area)));
    const auto farthest = static_cast<size_t>(std::ranges::max_element(rooms) - rooms.begin());
    std::swap(kind.channels[0], kind.channels[farthest]);
    std::swap(kind.turns[0], kind.turns[farthest]);
  }
  for (int pass = 0; pass < 2; ++pass) kinds = TiltFirstOnes(kinds);
  std::vector<Channel> others;
  for (const AlikeChannels& kind : kinds)
    others.insert(others.end(), kind.channels.begin(), kind.channels.end());
  Tilt(others);
}

void krNewTilterInterface::TiltBlades(krBlades& blades) const {
  const krNewTilterParams& params = tilter_.GetParams();
  std::vector<krBladeKind> kinds;
  if (creator_.IsSet()) {
    krBlades others;
    for (const auto& blade : blades) {
      if (blade->size() != 1 || !TiltRing(*blade->front())) others.push_back(blade);
    }
    kinds = FindAlikeBlades(others, *creator_,
                            {.tolerance = kSameWay * params.calcTolerance,
                             .startTolerance = kSameEnd * params.impellerSize,
                             .comparesDirections = params.swarfTilt || params.keepCutEnds});
  } else {
    for (const auto& blade : blades) kinds.push_back({{blade}});
  }
  for (krBladeKind& kind : kinds) {
    std::ranges::iter_swap(kind.begin(), std::ranges::max_element(kind, {}, [&](const krAlikeBlade& blade) {
                             return GetRoom(tilter_, GetSlices(*blade.blade));
                           }));
  }
  // Where something stands beside the first blade of a kind, the second one may serve the others.
  for (int pass = 0; pass < 2; ++pass) kinds = TiltFirstOnes(kinds);
  SliceCollector others;
  for (const krBladeKind& kind : kinds) {
    for (const krAlikeBlade& blade : kind) others.Collect(*blade.blade);
  }
  ForEach(others.slices, *this);
}

std::vector<krBladeKind> krNewTilterInterface::TiltFirstOnes(const std::vector<krBladeKind>& kinds) const {
  std::vector<std::shared_ptr<krBlade>> untilted;
  SliceCollector collector;
  for (const krBladeKind& kind : kinds) {
    untilted.push_back(kind.size() > 1 ? kind[0].blade->Clone() : nullptr);
    collector.Collect(*kind[0].blade);
  }
  ForEach(collector.slices, *this);

  std::vector<krBladeKind> others;
  for (size_t i = 0; i < kinds.size(); ++i) {
    const krBladeKind& kind = kinds[i];
    if (kind.size() < 2) continue;
    const krBlade& first = *kind[0].blade;
    const std::vector<krGap> gaps = FindGaps(GetSlices(*untilted[i]), GetSlices(first));
    std::vector<char> isDone(kind.size(), false);
    misc::krParallelFor({.chunkSize = 1}, 1, static_cast<int32_t>(kind.size()), [&](int32_t number) {
      const krAlikeBlade& other = kind[static_cast<size_t>(number)];
      const double turn = other.turn - kind[0].turn;
      if (!HasGaps(gaps, turn)) return;
      const auto turned = first.Clone();
      for (const auto& slice : *turned) creator_->TurnAboutPart(*slice, turn);
      if (!AreFree(GetSlices(*turned))) return;
      auto slice = turned->begin();
      for (const auto& known : *other.blade) *known = **slice++;  // others may know it
      isDone[static_cast<size_t>(number)] = true;
    });
    krBladeKind left;
    for (size_t number = 1; number < kind.size(); ++number) {
      if (!isDone[number]) left.push_back(kind[number]);
    }
    if (!left.empty()) others.push_back(left);
  }
  return others;
}

void krNewTilterInterface::Do(krDirRoughingArea& area) const {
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
        return area->kind && known.kind == area->kind && known.isSecond == isSecond &&
               EndAlike(*part, other, kSameEnd * params.impellerSize) &&
               (!params.swarfTilt || LeanAlike(*part, other, area->turn - known.turns[0], *creator_));
      });
      if (kind == kinds.end()) {
        kinds.push_back({area->kind, isSecond, {channel}, {area->turn}});
      } else {
        kind->channels.push_back(channel);
        kind->turns.push_back(area->turn);
      }
    }
  }
  return kinds;
}

void krNewTilterInterface::Tilt(const std::vector<Channel>& channels) const {
  SliceCollector collector;
  for (const Channel& channel : channels) collector.krForEachSlice::Do(*channel.area);
  ForEach(collector.slices, *this);
  RefineChannels(channels);
}

// The others repeat them. Returns those that can't.
std::vector<krNewTilterInterface::AlikeChannels> krNewTilterInterface::TiltFirstOnes(
    const std::vector<AlikeChannels>& kinds) const {
  std::vector<Channel> firstOnes;
  for (const AlikeChannels& kind : kinds) firstOnes.push_back(kind.channels[0]);
  Tilt(firstOnes);

  struct Repetition {
    size_t kind, channel;
    bool isDone = false;
  };
  std::vector<std::vector<krGap>> gaps;
  std::vector<Repetition> repetitions;
  for (size_t i = 0; i < kinds.size(); ++i) {
    const size_t count = kinds[i].channels.size();
    gaps.push_back(count > 1 ? FindGaps(GetSlices(*firstOnes[i].untilted), GetSlices(*firstOnes[i].area))
                             : std::vector<krGap>());
    for (size_t channel = 1; channel < count; ++channel) repetitions.push_back({i, channel});
  }
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(repetitions.size()), [&](int32_t i) {
    auto& [number, channel, isDone] = repetitions[static_cast<size_t>(i)];
    const AlikeChannels& kind = kinds[number];
    const double turn = kind.turns[channel] - kind.turns[0];
    if (!HasGaps(gaps[number], turn)) return;
    const auto turned = kind.channels[0].area->Clone();
    for (const auto& [place, slice] : *turned) creator_->TurnAboutPart(*slice, turn);
    if (!AreFree(GetSlices(*turned))) return;
    for (const auto& [place, slice] : *turned) (*kind.channels[channel].area)[place] = slice;
    isDone = true;
  });

  std::vector<AlikeChannels> others;
  size_t last = kinds.size();
  for (const auto& [number, channel, isDone] : repetitions) {
    if (isDone) continue;
    const AlikeChannels& kind = kinds[number];
    if (last != number) others.push_back({kind.kind, kind.isSecond, {}, {}});
    last = number;
    others.back().channels.push_back(kind.channels[channel]);
    others.back().turns.push_back(kind.turns[channel]);
  }
  return others;
}

std::vector<krNewTilterInterface::krGap> krNewTilterInterface::FindGaps(const Slices& before,
                                                                        const Slices& after) const {
  const auto getCenter = [](const krToolPosition& position) {
    const krToolPosition::Point& center = position.GetSphereCenter();
    return std::array{center.x, center.y, center.z};
  };
  std::vector<krGap> gaps;
  const auto add = [&](const std::shared_ptr<krToolPosition>& position) {
    gaps.push_back({position->Clone(), GetArea(GetCollisionRegion(*position))});
  };
  std::set<std::array<double, 3>> kept;
  for (const auto& slice : after) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) kept.insert(getCenter(*position));
      // Slices that were put between others had no positions before.
      if (!cut->empty() && !cut->isStartComplete) add(cut->front());
      if (!cut->empty() && !cut->isEndComplete) add(cut->back());
    }
  }
  std::vector<std::shared_ptr<krToolPosition>> missing;
  const auto finishGap = [&] {
    if (missing.empty()) return;
    for (const size_t i : {size_t{0}, missing.size() / 2, missing.size() - 1}) add(missing[i]);
    missing.clear();
  };
  for (const auto& slice : before) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        if (kept.contains(getCenter(*position))) {
          finishGap();
        } else {
          missing.push_back(position);
        }
      }
      finishGap();
    }
  }
  return gaps;
}

bool krNewTilterInterface::HasGaps(const std::vector<krGap>& gaps, double turn) const {
  constexpr double kSame = 0.1, kSmallest = 0.01;  // maps are made of points
  return std::ranges::all_of(gaps, [&](const krGap& gap) {
    const auto turned = gap.position->Clone();
    creator_->TurnAboutPart(*turned, turn);
    return GetArea(GetCollisionRegion(*turned)) <= gap.freedom * (1 + kSame) + kSmallest;
  });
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
  // Slices between others go their own way, not that of the nearer wall: the walls may turn apart round the
  // edges of their blades.
  const auto createSlice = [&](const krDirRoughingArea& area, double place) {
    const auto slice = sliceCreator_.CreateOneSidedSlice(area, place);
    krSetCutDir setCutDir(krSetCutDir::kLookLength * tilter_.GetParams().impellerSize);
    for (const auto& cut : *slice) setCutDir(*slice, *cut);
    return slice;
  };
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
        middle.slice = createSlice(*middle.channel->untilted, middle.place);
        (*this)(*middle.slice);
      } else {
        middle.slice = createSlice(*middle.channel->area, middle.place);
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
  for (const auto& cut : slice) LevelSharpTurns(GetShortWay(), *cut);
  return TiltAnew(slice, {.checkFirst = true});
}

bool krNewTilterInterface::AreFree(const Slices& slices) const {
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
    for (const auto& cut : slice) LevelSharpTurns(GetShortWay(), *cut);
  }
  const auto original = slice.Clone();
  const bool areFree = TiltAllCuts(tilter_, run, slice);
  // Given directions may leave no way past what stands beside the cut, or only a sharp turn. Then more of it
  // is turned; and before it's torn all, whatever was given.
  const auto getSharpestTurn = [&](const krSlice& tilted) {
    double sharpest = 0;
    for (const auto& cut : tilted)
      sharpest = std::max(sharpest, GetSharpestTurn(GetShortWay(), *cut, cut->EndsAtStart()));
    return sharpest;
  };
  const bool mayBeSharp = areFree || getSharpestTurn(*original) > kTurnOnTheSpot;
  for (const double swellDistance : {10 * params.swellDistance, 1e308}) {
    const bool isTorn = slice.IsIncomplete();
    const double sharpest = getSharpestTurn(slice);
    if (!isTorn && (swellDistance == 1e308 || mayBeSharp || sharpest <= kTurnOnTheSpot)) break;
    params.swellDistance = swellDistance;
    params.swarfTilt = swellDistance < 1e308;
    const auto retried = original->Clone();
    TiltAllCuts(krNewTilter(params), run, *retried);
    if (!retried->IsIncomplete() && (isTorn || getSharpestTurn(*retried) < sharpest)) slice = *retried;
  }
  return areFree;
}

}  // namespace RotConfSpace
