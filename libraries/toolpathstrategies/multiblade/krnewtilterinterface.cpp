#include "toolpathstrategies/multiblade/krnewtilterinterface.h"

#include <algorithm>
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
  ForEach(collector.slices, *this);
  std::vector<krDirRoughingArea*> areas;
  for (const auto& area : layer.GetRoughAreas()) {
    for (const auto& part : {area->first, area->second}) {
      if (part) areas.push_back(part.get());
    }
  }
  RefineAreas(areas);
}

void krNewTilterInterface::Do(krDirRoughingArea& area) const {
  SliceCollector collector;
  collector.krForEachSlice::Do(area);
  ForEach(collector.slices, *this);
  RefineAreas({&area});
}

// Halves the distances between slices until those in the middle are free as they are interpolated.
void krNewTilterInterface::RefineAreas(const std::vector<krDirRoughingArea*>& areas) const {
  struct Places {
    std::set<double> all, refined;
  };
  struct Middle {
    size_t area;
    double place;
    std::shared_ptr<krSlice> slice{};
    bool isFree = false;
  };
  std::vector<Places> places(areas.size());
  for (size_t i = 0; i < areas.size(); ++i) {
    for (const auto& [place, slice] : *areas[i]) places[i].all.insert(place);
    places[i].refined = places[i].all;
  }
  for (int pass = 0; pass < kRefinements; ++pass) {
    std::vector<Middle> middles;
    for (size_t i = 0; i < areas.size(); ++i) {
      const auto& [all, refined] = places[i];
      for (auto before = all.begin(), after = before; before != all.end(); before = after) {
        if (++after == all.end()) break;
        if (!refined.contains(*before) && !refined.contains(*after)) continue;
        const double middle = (*before + *after) / 2;
        if (!areas[i]->contains(middle)) middles.push_back({i, middle});
      }
    }
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(middles.size()), [&](int32_t i) {
      Middle& middle = middles[static_cast<size_t>(i)];
      middle.slice = sliceCreator_.CreateOneSidedSlice(*areas[middle.area], middle.place);
      middle.isFree = TestSlice(*middle.slice);
    });
    for (Places& place : places) place.refined.clear();
    for (const Middle& middle : middles) {
      if (middle.isFree) continue;
      areas[middle.area]->emplace(middle.place, middle.slice);
      places[middle.area].all.insert(middle.place);
      places[middle.area].refined.insert(middle.place);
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
