/*
 * Puts new slices half way between neighbouring ones of each channel, pass after pass, until a
 * pass finds no gap to halve. A pass collects the middles from places_, tilts them in parallel,
 * and only then writes to the areas, so that no thread reads an area while it changes. A middle
 * that is free is dropped and its gap isn't looked at again; the others become neighbours for the
 * next pass.
 */
#include "toolpathstrategies/multiblade/tilting/krchannelrefiner.h"

#include <algorithm>

#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"
#include "toolpathstrategies/multiblade/tilting/leaning.h"

namespace RotConfSpace {
namespace {

constexpr double kClosestSlices = 1.0 / 16;  // as a part of the channel's width

}  // namespace

krChannelRefiner::krChannelRefiner(const krSliceTilter& tilter, const krRoughAreaSliceCreator& creator,
                                   const std::vector<krTiltedChannel>& channels)
    : tilter_(tilter), creator_(creator), channels_(channels), places_(channels.size()) {
  for (size_t i = 0; i < channels.size(); ++i) {
    for (const auto& [place, slice] : *channels[i].area) places_[i].all.insert(place);
    // With each slice counted as new, the first pass looks at all gaps.
    places_[i].refined = places_[i].all;
  }
}

void krChannelRefiner::Run() {
  for (bool isFirstPass = true;; isFirstPass = false) {
    std::vector<Middle> middles = FindMiddles(isFirstPass);
    if (middles.empty()) break;
    misc::krParallelForEach({.chunkSize = 1}, middles, [&](Middle& middle) { Tilt(middle, isFirstPass); });
    // Cleared before the new places go in: the next pass then looks only at gaps that end at a
    // slice added in this one.
    for (Places& place : places_) place.refined.clear();
    for (const Middle& middle : middles) {
      if (middle.isFree) continue;
      middle.channel->area->emplace(middle.place, middle.slice);
      middle.places->all.insert(middle.place);
      middle.places->refined.insert(middle.place);
    }
  }
}

std::vector<krChannelRefiner::Middle> krChannelRefiner::FindMiddles(bool isFirstPass) {
  std::vector<Middle> middles;
  for (size_t i = 0; i < channels_.size(); ++i) {
    const krDirRoughingArea& area = *channels_[i].area;
    // In a channel that was incomplete before it was tilted, no slice counts as torn.
    const auto isTorn = [&](double place) {
      return area.at(place)->IsIncomplete() && !channels_[i].untilted->IsIncomplete();
    };
    const auto& [all, refined] = places_[i];
    for (auto before = all.begin(), after = before; before != all.end(); before = after) {
      if (++after == all.end()) break;
      if (!refined.contains(*before) && !refined.contains(*after)) continue;
      const double middle = (*before + *after) / 2;
      const int torn = isTorn(*before) + isTorn(*after);
      // Beside one torn slice, gaps are halved further if cuts are closer than 1/16: with a
      // cutStep of 0.02, a gap of 1/8 becomes 1/16, 1/32 and then 1/64, which is below 0.02 and
      // stays. Between two torn ones, just the first pass tries a slice.
      const double closest = torn == 1 ? std::min(kClosestSlices, channels_[i].cutStep) : kClosestSlices;
      if (*after - *before <= closest || area.contains(middle) || (torn == 2 && !isFirstPass)) continue;
      middles.push_back({&channels_[i], &places_[i], middle, torn > 0});
    }
  }
  return middles;
}

void krChannelRefiner::Tilt(Middle& middle, bool isFirstPass) const {
  if (middle.isBesideTorn) {
    // isFree stays false here, so this slice joins the area even if it is torn as well, and the
    // next pass can go on beside it.
    middle.slice = CreateSlice(*middle.channel->untilted, middle.place);
    tilter_(*middle.slice);
    return;
  }
  middle.slice = CreateSlice(*middle.channel->area, middle.place);
  if (const auto upright = CreateUprightSlice(middle, isFirstPass)) {
    middle.slice = upright;
  } else {
    middle.isFree = tilter_.TestSlice(*middle.slice);
  }
}

std::shared_ptr<krSlice> krChannelRefiner::CreateSlice(const krDirRoughingArea& area, double place) const {
  const auto slice = creator_.CreateOneSidedSlice(area, place);
  const double size = tilter_.GetImpellerSize();
  krSetCutDir setCutDir(krSetCutDir::kLookLength * size, krSetCutDir::kChannelEnd * size);
  for (const auto& cut : *slice) setCutDir(*slice, *cut);
  return slice;
}

std::shared_ptr<krSlice> krChannelRefiner::CreateUprightSlice(const Middle& middle, bool isFirstPass) const {
  constexpr double kLeastShare = 0.02, kLeaning = 15 * mathdef::kDegToRad;
  if (tilter_.GetTilter().GetParams().swarfTilt) return {};
  const auto untilted = CreateSlice(*middle.channel->untilted, middle.place);
  const auto getShare = [&](const krSlice& slice) {
    return GetLeaningShare(slice, *untilted, isFirstPass ? kLeaning : kFarLeaning);
  };
  const double share = getShare(*middle.slice);
  if (share < kLeastShare) return {};
  // Measuring writes heights, and others look at the same neighbours.
  const auto isUpright = [&](const auto& neighbour) {
    return getShare(*neighbour.second->Clone()) < share / 2;
  };
  if (!isFirstPass &&
      std::ranges::none_of(FindNeighbourSlices(*middle.channel->area, middle.place), isUpright))
    return {};
  // A clone is tilted, since getShare still measures against the untilted slice. With a share of
  // 0.3, the upright one has to be complete and below 0.15 to be taken.
  const auto slice = untilted->Clone();
  tilter_(*slice);
  return !slice->IsIncomplete() && getShare(*slice) < share / 2 ? slice : nullptr;
}

}  // namespace RotConfSpace
