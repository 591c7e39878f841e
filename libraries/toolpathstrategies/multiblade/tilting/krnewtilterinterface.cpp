/*
 * Tilts the blades and channels of a layer by kinds: those that are alike are gathered, one of
 * each kind is tilted, and the others take its slices, turned about the part, if the sector check
 * allows it. Those that can't are tilted themselves. Blades that are only roughly alike go through
 * an earlier step, in which they keep their own positions and take over just the directions.
 * Slices are changed in place, so copies of the untilted ones have to be made before any tilting
 * that is later compared or undone.
 */
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"
#include "toolpathstrategies/multiblade/roughing/alikechannels.h"

namespace RotConfSpace {
namespace {

constexpr double kSameEnd = 0.001;     // as a part of the wheel's size
constexpr double kSameMiddle = 0.005;  // the same, for ways between walls that are alike

// So much farther blades let tools tilt whose directions serve others that are meshed differently.
constexpr double kLikeClearance = 0.5 * mathdef::kDegToRad;

// Areas may share their slices with blades, and with each other.
class SliceCollector : public krForEachSlice {
 public:
  void operator()(krSlice& slice) override {
    // The set drops slices that were met before, and the vector keeps the order in which they
    // came. ForEach gives its entries to several threads, so a slice listed twice could be changed
    // by two of them at once.
    if (seen_.insert(&slice).second) slices.push_back(&slice);
  }
  void Collect(const krBlade& blade) {
    for (const auto& slice : blade) (*this)(*slice);
  }

  std::vector<krSlice*> slices;

 private:
  std::set<krSlice*> seen_;
};

void ForEach(const std::vector<krSlice*>& slices, const krNewTilterInterface& tilter, double clearance = 0) {
  misc::krParallelForEach({.chunkSize = 1}, slices,
                          [&](const auto& slice) { tilter.TiltSliceKeepingEnds(*slice, false, clearance); });
}

using Slices = krNewTilterInterface::Slices;

// Blades and channels hold their slices in different ways.
krBlade& GetParts(const krAlikeBlade& alike) {
  return *alike.blade;
}
template <class Channel>
krDirRoughingArea& GetParts(const Channel& alike) {
  return *alike.area;
}
// The list shares the slices with the area: turning one of them changes the area too. Clone the
// area first to keep an earlier state.
Slices GetSlices(const krDirRoughingArea& area) {
  Slices slices;
  for (const auto& [place, slice] : area) slices.push_back(slice);
  return slices;
}
Slices GetSlices(const krBlade& blade) {
  return {blade.begin(), blade.end()};
}
void Repeat(const krBlade& turned, krBlade& blade) {
  auto slice = turned.begin();
  // The turned blade needs at least as many slices as this one, as its iterator runs along
  // unchecked.
  for (const auto& known : blade) *known = **slice++;  // others may know it
}
void Repeat(const krDirRoughingArea& turned, krDirRoughingArea& area) {
  // Pointers are replaced here, not contents, so afterwards both areas hold the same slices. That
  // is why TiltFirstOnes passes a clone made for this one area.
  for (const auto& [place, slice] : turned) area[place] = slice;
}

// For two cuts that go nearly the same way.
void LeanAs(krCut& other, krCut& cut) {
  other.SetHeights();
  cut.SetHeights();
  // A cut without length gets scale 0, so its positions all take the direction at the start of the
  // other one.
  const double scale = cut.GetLength() > 0 ? other.GetLength() / cut.GetLength() : 0;
  auto before = other.begin();
  for (const auto& position : cut) {
    const double height = position->GetHeight() * scale;
    before = other.AdvanceToHeight(before, height);
    const auto behind = std::next(before) != other.end() ? std::next(before) : before;
    const double way = (*behind)->GetHeight() - (*before)->GetHeight();
    // At the last position before and behind are the same, and positions may also coincide: then
    // there is no way to divide by, and the direction of the one before is taken. The limit of 1
    // keeps the direction from turning past the one behind.
    const double share = way > 0 ? std::min(1.0, (height - (*before)->GetHeight()) / way) : 0;
    position->SetToolDir(mathdef::TurnTowards((*before)->GetToolDir(), (*behind)->GetToolDir(), share));
    krToolPositionCreator::UpdateToolDirReverse(*position);
  }
}

// Other slices may lie beside those that are repeated. Between them angles about the part aren't taken modulo
// a full turn: so the turn may need some more of them.
double AddFullTurns(double turn, const Slices& from, const Slices& to) {
  const auto findStart = [](const Slices& slices) -> const krToolPosition* {
    for (const auto& slice : slices) {
      for (const auto& cut : *slice) {
        if (!cut->empty()) return cut->front().get();
      }
    }
    return nullptr;
  };
  // The first position of each list stands for the whole. If either list has none, there is
  // nothing to compare and the turn stays as it is.
  const krToolPosition *start = findStart(from), *end = findStart(to);
  if (!start || !end) return turn;
  return mathdef::WrapToNearest(end->GetAngleAroundPart() - start->GetAngleAroundPart(), turn,
                                2 * mathdef::kPi);
}

}  // namespace

void krNewTilterInterface::Do(krImpellerLayer& layer) const {
  TiltBlades(layer.GetBlades());
  TiltKinds<krTiltedChannel>(FindAlike(layer.GetRoughAreas()),
                             [&](const std::vector<krTiltedChannel>& channels) { TiltChannels(channels); });
}

void krNewTilterInterface::Do(krDirRoughingArea& area, double cutStep) const {
  if (area.untilted) {
    // Merging skips places that are already taken, so the area must be empty first. It takes the
    // slices of a clone, which leaves the kept untilted ones as they are for the next time.
    area.clear();
    area.merge(*area.untilted->Clone());
  }
  TiltChannels({{.area = &area, .untilted = area.Clone(), .cutStep = cutStep}});
}

// Each slice is wrapped in a blade of its own, so that the search and the tilting for blades serve
// here as well. The blades share the slices, hence the results arrive in the channels.
void krNewTilterInterface::TiltGroups(const std::vector<std::vector<krChannelSlice>>& groups) const {
  std::vector<std::vector<krBladeKind>> kindsOfGroups(groups.size());
  // Every group writes only to its own entry, so the threads need no lock, and the kinds are
  // joined in the order of the groups whichever thread ends first.
  misc::krParallelForEach({.chunkSize = 1}, groups, [&](const auto& group, size_t i) {
    krBlades blades;
    std::map<const krBlade*, double> turns;
    for (const auto& [slice, turn] : group) {
      blades.emplace_back(std::make_shared<krBlade>())->push_back(slice);
      turns[blades.back().get()] = turn;
    }
    // Between walls that are alike they needn't lie exactly alike.
    std::vector<krBladeKind>& kinds = kindsOfGroups[i];
    kinds = FindAlike(blades, kSameMiddle * GetImpellerSize());
    for (krBladeKind& kind : kinds) {
      // The turns of the channels, remembered by blade, replace those that FindAlike has set.
      for (krAlikeBlade& alike : kind) alike.turn = turns[alike.blade.get()];
    }
  });
  std::vector<krBladeKind> kinds;
  for (const auto& some : kindsOfGroups) kinds.insert(kinds.end(), some.begin(), some.end());
  TiltBladeKinds(std::move(kinds));
}

std::vector<krBladeKind> krNewTilterInterface::FindAlike(const krBlades& blades, double tolerance) const {
  const krNewTilterParams& params = GetTilter().GetParams();
  // Without a creator nothing can be turned about the part, so each blade becomes a kind of its
  // own and is tilted by itself.
  if (creator_.IsSet()) {
    // Starts may differ more than the rest. With an impellerSize of 200 and a tolerance of 0.01,
    // they may lie 0.001 * 200 = 0.2 apart; with a tolerance of 1, that one holds for both.
    return FindAlikeBlades(blades, *creator_,
                           {.tolerance = tolerance,
                            .startTolerance = std::max(tolerance, kSameEnd * params.impellerSize),
                            .comparesDirections = params.swarfTilt || params.keepCutEnds});
  }
  std::vector<krBladeKind> kinds;
  for (const auto& blade : blades) kinds.push_back({{blade}});
  return kinds;
}

void krNewTilterInterface::TiltBlades(krBlades& blades) const {
  krBlades others;
  for (const auto& blade : blades) {
    // A blade with a single slice may be a ring, which TiltRing finishes on the spot. If it
    // returns false the slice is unchanged and can go the usual way with the others.
    if (!creator_.IsSet() || blade->size() != 1 || !TiltRing(*blade->front())) others.push_back(blade);
  }
  TiltBladeKinds(TiltLikeKinds(FindAlike(others, kSameWay * GetTilter().GetParams().calcTolerance)));
}

std::vector<krBladeKind> krNewTilterInterface::TiltLikeKinds(const std::vector<krBladeKind>& kinds) const {
  if (kinds.size() < 2 || !creator_.IsSet()) return kinds;
  krBlades firstOnes;
  // Only the first blade of each kind is compared below; its address leads back to the whole kind.
  // The pointers hold as long as the caller's list isn't changed.
  std::map<const krBlade*, const krBladeKind*> kindsByBlade;
  for (const krBladeKind& kind : kinds) {
    firstOnes.push_back(kind.front().blade);
    kindsByBlade[kind.front().blade.get()] = &kind;
  }
  struct Task {
    krAlikeBlade first, blade;
    const krBladeKind* kind;
    bool isDone = false;
  };
  std::vector<krBladeKind> tilted, others;
  std::vector<Task> tasks;
  const krSectorCheck check = GetSectorCheck();
  for (krBladeKind& like : FindAlike(firstOnes, kLikeSector * GetImpellerSize())) {
    // A kind that resembles no other is handed back whole, for the caller to tilt.
    if (like.size() == 1) {
      others.push_back(*kindsByBlade.at(like.front().blade.get()));
      continue;
    }
    // The blade with the most room goes to the front, as its directions are offered to the others.
    std::ranges::iter_swap(like.begin(), std::ranges::max_element(like, {}, [&](const krAlikeBlade& blade) {
                             return check.GetRoom(GetSlices(*blade.blade));
                           }));
    tilted.push_back(*kindsByBlade.at(like.front().blade.get()));
    // Turns add up: if the first blade of a kind is turned by 0.6 and another one by 1.2 within
    // that kind, its task gets 1.8. TakeDirections then receives the difference from the blade
    // that was tilted.
    for (size_t i = 1; i < like.size(); ++i) {
      const krBladeKind& kind = *kindsByBlade.at(like[i].blade.get());
      for (const auto& [blade, turn] : kind)
        tasks.push_back({like.front(), {blade, like[i].turn + turn}, &kind});
    }
  }
  std::vector<std::pair<krAlikeBlade, std::shared_ptr<krBlade>>> given;
  for (const krBladeKind& kind : tilted) {
    // Cloned before tilting, as blades that turn out incomplete with the extra clearance are set
    // back to this state below.
    for (const krAlikeBlade& blade : kind) given.emplace_back(blade, blade.blade->Clone());
  }
  TiltBladeKinds(tilted, kLikeClearance);
  // This must follow the tilting, whose directions are read here. The tilted blades are only
  // cloned, and each task writes to its own blade.
  misc::krParallelForEach({.chunkSize = 1}, tasks, [&](Task& task) {
    auto& [first, blade, kind, isDone] = task;
    isDone = TakeDirections(*first.blade, blade.turn - first.turn, *blade.blade);
  });
  const krBladeKind* last = nullptr;
  for (const Task& task : tasks) {
    if (task.isDone) continue;
    // Tasks of one kind lie side by side, so a new kind begins when the pointer changes. If two
    // blades of one kind and one of the next fail, this gives a kind of two and a kind of one.
    if (std::exchange(last, task.kind) != task.kind) others.emplace_back();
    others.back().push_back(task.blade);
  }
  // Without the clearance they may be whole.
  for (const auto& [blade, untilted] : given) {
    if (std::ranges::none_of(*blade.blade, [](const auto& slice) { return slice->IsIncomplete(); })) continue;
    // Set back only after the tasks have read the tilted blades. Each such blade is then tilted
    // again as a kind of its own.
    Repeat(*untilted, *blade.blade);
    others.push_back({blade});
  }
  return others;
}

bool krNewTilterInterface::TakeDirections(const krBlade& tilted, double turn, krBlade& blade) const {
  const krSectorCheck check = GetSectorCheck();
  // All work is done on clones, and the blade is written only after its last slice has passed. So
  // returning false leaves it as it was.
  const auto own = blade.Clone(), turned = tilted.Clone();
  auto other = turned->begin();
  for (const auto& slice : *own) {
    krSlice& leaning = **other++;
    // Cuts are matched one by one, which needs the same number on both sides; a torn slice has no
    // directions to offer for its missing parts.
    if (leaning.IsIncomplete() || leaning.size() != slice->size()) return false;
    creator_->TurnAboutPart(leaning, turn);
    auto cut = leaning.begin();
    for (const auto& ownCut : *slice) LeanAs(**cut++, *ownCut);
    // A slice that isn't free gets a second chance through Adapt, but only if the turn leads to a
    // like sector.
    if (!check.AreFree({slice}) && !(check.MeetsLikeSector(turn) && Adapt(*slice))) return false;
  }
  Repeat(*own, blade);
  return true;
}

void krNewTilterInterface::TiltBladeKinds(std::vector<krBladeKind> kinds, double clearance) const {
  TiltKinds<krAlikeBlade>(std::move(kinds), [&](const krBladeKind& alikeBlades) {
    // One collector serves all blades, so a slice they share is tilted once, and the threads share
    // the work of all blades together.
    SliceCollector collector;
    for (const krAlikeBlade& blade : alikeBlades) collector.Collect(*blade.blade);
    ForEach(collector.slices, *this, clearance);
  });
}

template <class Alike>
void krNewTilterInterface::TiltKinds(std::vector<krKind<Alike>> kinds, const Tilt<Alike>& tilt) const {
  const krSectorCheck check = GetSectorCheck();
  for (krKind<Alike>& kind : kinds) {
    // The roomiest one has to be in front before the passes begin, as they tilt the first of each
    // kind. Where several have equal room, the earliest is taken.
    std::ranges::iter_swap(kind.begin(), std::ranges::max_element(kind, {}, [&](const Alike& alike) {
                             return check.GetRoom(GetSlices(GetParts(alike)));
                           }));
  }
  // Where something stands beside the first one of a kind, the second one may serve the others.
  for (int pass = 0; pass < 2; ++pass) kinds = TiltFirstOnes(kinds, tilt);
  std::vector<Alike> others;
  // Whatever is left of all kinds is tilted in one call, which may also get an empty list.
  std::ranges::copy(kinds | std::views::join, std::back_inserter(others));
  tilt(others);
}

template <class Alike>
std::vector<krKind<Alike>> krNewTilterInterface::TiltFirstOnes(const std::vector<krKind<Alike>>& kinds,
                                                               const Tilt<Alike>& tilt) const {
  const krSectorCheck check = GetSectorCheck();
  std::vector<Slices> untilted(kinds.size());
  std::vector<std::vector<krGap>> gaps(kinds.size());
  // Entry i of firstOnes belongs to kind i. Kinds of one are tilted too, but need neither copy nor
  // gaps, as nobody repeats them.
  const auto tiltFindingGaps = [&](const std::vector<Alike>& firstOnes) {
    for (size_t i = 0; i < kinds.size(); ++i) {
      if (kinds[i].size() > 1) untilted[i] = GetSlices(*GetParts(firstOnes[i]).Clone());
    }
    tilt(firstOnes);
    for (size_t i = 0; i < kinds.size(); ++i) {
      if (kinds[i].size() > 1) gaps[i] = check.FindGaps(untilted[i], GetSlices(GetParts(firstOnes[i])));
    }
  };
  return RepeatFirstOnes(kinds, tiltFindingGaps, [&](const Alike& other, size_t kind) {
    const Alike& first = kinds[kind][0];
    const double turn = other.turn - first.turn;
    // Checked before anything is copied: the gaps found round the first one have to be there at
    // the other one's angle too.
    if (!check.HasGaps(gaps[kind], turn)) return false;
    const auto turned = GetParts(first).Clone();
    const Slices slices = GetSlices(*turned);
    const double fullTurn = AddFullTurns(turn, untilted[kind], GetSlices(GetParts(other)));
    // The slices move by the angle with its full turns, while the checks take the plain one; the
    // two differ only by whole turns.
    for (const auto& slice : slices) creator_->TurnAboutPart(*slice, fullTurn);
    const auto isUsable = [&](const auto& slice) { return check.AreFree({slice}, turn) || Adapt(*slice); };
    // In a like sector each slice is judged alone and may be adapted. Elsewhere all of them must
    // be free together, just as they are. Only the clone is touched until Repeat, so the other one
    // is unchanged on failure.
    if (!(check.MeetsLikeSector(turn) ? std::ranges::all_of(slices, isUsable) : check.AreFree(slices, turn)))
      return false;
    Repeat(*turned, GetParts(other));
    return true;
  });
}

std::vector<krKind<krTiltedChannel>> krNewTilterInterface::FindAlike(const krRoughingAreas& areas) const {
  const krNewTilterParams& params = GetTilter().GetParams();
  // The kind of a channel, which may be like no other, and whether it is cut the other way.
  using Traits = std::pair<std::optional<int>, bool>;
  std::vector<Traits> traits;
  std::vector<krKind<krTiltedChannel>> kinds;
  for (const auto& area : areas) {
    for (const auto& part : {area->first, area->second}) {
      if (!part) continue;
      const krTiltedChannel channel{part.get(), part->Clone(), area->turn, area->GetCutStep()};
      // The area keeps the same copy as the channel, so that a later Do for this area can start
      // again from it.
      part->untilted = channel.untilted;
      const Traits own{area->kind, part == area->second};
      size_t i = 0;
      const auto isAlike = [&] {
        const krTiltedChannel& known = kinds[i][0];
        // A channel without a kind never matches and stays alone. Traits must be equal as well, so
        // the second area of a channel isn't grouped with the first area of one of the same kind.
        return area->kind && traits[i] == own &&
               EndAlike(*part, *known.untilted, kSameEnd * params.impellerSize) &&
               (!params.swarfTilt || LeanAlike(*part, *known.untilted, area->turn - known.turn, *creator_));
      };
      while (i < kinds.size() && !isAlike()) ++i;
      if (i == kinds.size()) {
        kinds.emplace_back();
        traits.push_back(own);
      }
      kinds[i].push_back(channel);
    }
  }
  return kinds;
}

void krNewTilterInterface::TiltChannels(const std::vector<krTiltedChannel>& channels) const {
  SliceCollector collector;
  for (const krTiltedChannel& channel : channels) collector.krForEachSlice::Do(*channel.area);
  ForEach(collector.slices, *this);
  // The refiner comes last, as it works on channels whose slices are already tilted. It also gets
  // this tilter and the untilted copies.
  krChannelRefiner(*this, sliceCreator_, channels).Run();
}

}  // namespace RotConfSpace
