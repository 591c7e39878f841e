/*
 * Tilts a few slices in each stack of layers and gives the others directions between those. Slices
 * are first linked to their nearest ones in the layers above and below, and each chain becomes a
 * group. Sample tilts entries at chosen depths, Fill tests blends midway and goes on halving where
 * they don't serve, and Complete fills in the rest. Record keeps the angles of a tilted slice by
 * place on the blade and by slice coordinate, and Interpolate reads them for others. Groups are
 * worked on in parallel, each by one thread until Complete spreads its entries over several.
 */
#include "toolpathstrategies/multiblade/tilting/krslicesampler.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

namespace RotConfSpace {

namespace {

// A slice of a layer, and the nearest ones in the layers above and below.
struct Link {
  std::shared_ptr<krSlice> slice;
  const krImpellerLayer* layer;
  size_t turn;  // in the order of machining
  cadcam::kr3dDistCalcPolyLineOpt curves = {};
  // Point into the rows, which must not grow or move once they are linked.
  Link *next = nullptr, *previous = nullptr;
};
using Row = std::vector<Link>;

Row MakeRow(const krImpellerLayer& layer, size_t turn) {
  Row row;
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      Link& link = row.emplace_back(slice, &layer, turn);
      for (const auto& cut : *slice) {
        cadcam::kr3dPolyLine<double> curve;
        for (const auto& position : *cut) {
          const krToolPosition::Point& center = position->GetSphereCenter();
          // Leaves out repeated centers, which would give segments without length.
          if (curve.GetPoints().empty() || cadcam::Distance(curve.GetPoints().back(), center) > 1e-12)
            curve.AddPoint(center);
        }
        // A cut with a single center has no segment, so a slice of such cuts finds no neighbour.
        if (curve.GetPoints().size() > 1) link.curves.AddPolyLine(curve);
      }
      link.curves.Init();
    }
  }
  return row;
}

Link* FindNearest(const Link& link, Row& row) {
  Link* nearest = nullptr;
  double best = 1e308;
  if (link.curves.GetNumberOfSegments() == 0) return nullptr;
  for (Link& other : row) {
    const krSlice &a = *link.slice, &b = *other.slice;
    // Left and right slices never go together; one that is neither may go with both.
    if ((a.IsLeft() && b.IsRight()) || (a.IsRight() && b.IsLeft())) continue;
    const double before = best;
    for (const auto& cut : b) {
      for (const auto& position : *cut) link.curves.UpdateMinDistance(position->GetSphereCenter(), best);
    }
    // The best distance is shared by all slices of the row, so only one that comes closer than
    // those before it takes over.
    if (best < before) nearest = &other;
  }
  return nearest;
}

void LinkRows(std::vector<Row>& rows) {
  // Each thread writes only the links of its own row and reads just the slices of the others.
  misc::krParallelForEach({.chunkSize = 1}, rows, [&](auto& links, size_t row) {
    for (Link& link : links) {
      if (row + 1 < rows.size()) link.next = FindNearest(link, rows[row + 1]);
      if (row > 0) link.previous = FindNearest(link, rows[row - 1]);
    }
  });
  // Only what finds each other belongs together.
  for (Row& row : rows) {
    for (Link& link : row) {
      // If two slices find the same one below, it keeps the one it finds itself as its previous;
      // the other's chain ends there. Links must agree both ways, or BuildGroups would put a slice
      // into two groups.
      if (link.previous && link.previous->next != &link) link.previous = nullptr;
    }
  }
  for (Row& row : rows) {
    for (Link& link : row) {
      if (link.next && link.next->previous != &link) link.next = nullptr;
    }
  }
}

}  // namespace

// Linear between the two places around the one asked for. Beyond the ends the nearest two are
// carried on: with azimuths 0.1 at place 1 and 0.2 at place 2, place 2.5 has a share of 1.5 and
// gets 0.25.
krAnglePair krAngleMap::Evaluate(double place) const {
  if (angles_.empty()) return {};
  if (angles_.size() == 1) return angles_.begin()->second;
  auto next = angles_.lower_bound(place);
  if (next == angles_.begin()) ++next;
  if (next == angles_.end()) --next;
  const auto before = std::prev(next);
  const double share = (place - before->first) / (next->first - before->first);
  return before->second + (next->second - before->second) * share;
}

krSliceSampler::krSliceSampler(const Layers& layers, bool isHelical) : isHelical_(isHelical) {
  BuildGroups(layers);
}

void krSliceSampler::BuildGroups(const Layers& layers) {
  std::vector<size_t> sorted;
  for (size_t i = 0; i < layers.size(); ++i) {
    if (layers[i] && layers[i]->tilter) sorted.push_back(i);
  }
  // Groups go by depth, but the turn stays the index in the given layers, which JoinToLayers needs
  // to find what is machined just before and after.
  std::ranges::stable_sort(sorted, {}, [&](size_t i) { return layers[i]->place; });
  std::vector<Row> rows;
  for (const size_t i : sorted) rows.push_back(MakeRow(*layers[i], i));
  LinkRows(rows);
  for (const Row& row : rows) {
    for (const Link& first : row) {
      // Chains start where nothing comes before, so each slice gets into exactly one group.
      if (first.previous) continue;
      Group& group = groups_.emplace_back();
      for (const Link* link = &first; link; link = link->next)
        group.push_back({link->slice, link->layer->tilter.Get(), link->turn});
    }
  }
}

void krSliceSampler::Sample(const Range& range) {
  misc::krParallelForEach({.chunkSize = 1}, groups_, [&](Group& group) { Sample(group, range); });
}

void krSliceSampler::Sample(Group& group, const Range& range) const {
  const auto count = static_cast<int>(group.size());
  const auto tilt = [&](int index) { return Tilt(group, static_cast<size_t>(index), range.clearance); };
  const auto fill = [&](int index) { Fill(group, static_cast<size_t>(index), range.clearance); };
  // Ten entries and a start of 0.2 begin at entry 2; an entry that can't be tilted passes the task
  // on to the next one.
  int first = static_cast<int>(count * std::clamp(range.start, 0.0, 1.0));
  while (first < count && !tilt(first)) ++first;
  if (range.end < 0) {
    fill(count / 2);
  } else {
    // Counted from the far end: ten entries and an end of 0.2 give 10 - 2 - 1 = 7. An end of 1
    // gives -1, which is raised to 0 below.
    int last = count - static_cast<int>(count * std::min(range.end, 1.0)) - 1;
    while (last > 0 && !tilt(last)) --last;
    int previous = first;
    for (int k = 1; k <= range.between && last > first; ++k) {
      // From 2 to 7 with two between, these are 2 + 5 / 3 = 3 and 2 + 10 / 3 = 5. Each time the
      // middle of the stretch just passed is filled as well.
      int index = first + static_cast<int>(static_cast<int64_t>(k) * (last - first) / (range.between + 1));
      while (index < count && !tilt(index)) ++index;
      fill((index + previous) / 2);
      previous = index;
    }
    fill((previous + std::max(last, 0)) / 2);
  }
  Complete(group);
}

krSlice* krSliceSampler::GetRound(const Entry& entry) const {
  // Null for the transitions of a helix, which have no complete round to sample.
  return isHelical_ ? entry.slice->GetHelicalCompleteSlice().get() : entry.slice.get();
}

bool krSliceSampler::Tilt(Group& group, size_t index, double clearance) const {
  // A transition stands for the round after it.
  if (index < group.size() && !GetRound(group[index])) ++index;
  if (index >= group.size()) return false;
  Entry& entry = group[index];
  krSlice* round = GetRound(entry);
  if (!round) return false;
  if (entry.IsTilted()) return true;
  entry.tilter->TiltSliceKeepingEnds(*round, false, clearance);
  round->Filter();
  // Must come before Record, which takes the first and last position for granted.
  if (round->empty()) return false;
  Record(*round, entry);
  return entry.IsTilted();
}

void krSliceSampler::Record(krSlice& slice, Entry& entry) const {
  entry.layout = krSliceLayout(slice, isHelical_);
  double azimuth = 0;
  for (const auto& cut : slice) {
    // A closed cut may end with another direction than it begins with: the last one counts.
    const bool isClosed =
        cut->size() > 1 && cut->front()->GetSphereCenter() == cut->back()->GetSphereCenter();
    for (auto at = std::next(cut->begin(), isClosed); at != cut->end(); ++at) {
      const krToolPosition& position = **at;
      krAnglePair angles = AnglesFromDirection(entry.tilter->GetFrame(), position.GetToolDir());
      // Keeps the azimuth continuous along the slice: after 3.1, an angle of -3.1 is kept as 3.18.
      // Otherwise Evaluate would blend through the opposite side.
      angles.x = azimuth = mathdef::WrapToNearest(azimuth, angles.x, 2 * mathdef::kPi);
      entry.byCoordinate.Set(entry.layout.GetSliceCoordinate(*cut, position), angles);
      entry.byPlace.Set(position.GetBladePosition(), angles);
    }
  }
  const krToolPosition &first = *slice.front()->front(), &last = *slice.back()->back();
  // Only then does a place on the blade have one direction, also where the slice meets itself;
  // Interpolate relies on this.
  entry.closesOnItself = first.GetBladePosition() == last.GetBladePosition() &&
                         cadcam::Distance(first.GetToolDir(), last.GetToolDir()) < 1e-6;
}

// Tilts the entry only if directions between those of its neighbours don't serve it, and then looks at the
// entries midway to both.
void krSliceSampler::Fill(Group& group, size_t index, double clearance) const {
  if (index < group.size() && !GetRound(group[index])) ++index;
  if (index >= group.size() || !GetRound(group[index])) return;
  Entry& entry = group[index];
  // The mark ends the recursion, since halving comes back to the same entries.
  if (entry.isVisited || entry.IsTilted()) return;
  entry.isVisited = true;
  std::optional<size_t> lower, upper;
  for (size_t i = 0; i < group.size() && !upper; ++i) {
    // The entry itself isn't tilted, so this leaves the last tilted one before it and the first
    // one after it.
    if (group[i].IsTilted()) (i < index ? lower : upper) = i;
  }
  if (!lower && !upper) return;
  // With a neighbour on one side only, both ends are the same and the share has no effect.
  Blend blend{&group[lower ? *lower : *upper], &group[upper ? *upper : *lower]};
  if (lower && upper) {
    // Entry 3 between 2 and 6 gets a share of 0.25, the same all along the slice.
    blend.share = static_cast<double>(index - *lower) / static_cast<double>(*upper - *lower);
    blend.shareAtEnd = blend.share;
  }

  krSlice& round = *GetRound(entry);
  const krSliceLayout layout(round, isHelical_);
  if (layout.IsSameLayout(blend.lower->layout) && layout.IsSameLayout(blend.upper->layout)) {
    Interpolate(round, layout, blend);
    // A blend that passes isn't recorded, so the entry stays open and Complete blends it again,
    // perhaps between closer neighbours.
    if (entry.tilter->TestSlice(round)) return;
    round.Filter();
    if (!round.empty()) Record(round, entry);
  } else {
    // Sections that don't correspond can't be blended, so the slice is tilted by itself.
    Tilt(group, index, clearance);
  }
  Fill(group, (lower.value_or(0) + index) / 2, clearance);
  Fill(group, (index + upper.value_or(group.size())) / 2, clearance);
}

void krSliceSampler::Interpolate(krSlice& slice, const krSliceLayout& layout, const Blend& blend) const {
  // Places serve when all slices are one closed piece, wherever on the blade each of them begins.
  // Otherwise the slice coordinate is used, for each neighbour on its own.
  const bool isLowerByPlace =
      isHelical_ || (layout.IsSingle() && blend.lower->layout.IsSingle() && blend.lower->closesOnItself);
  const bool isUpperByPlace =
      isHelical_ || (layout.IsSingle() && blend.upper->layout.IsSingle() && blend.upper->closesOnItself);
  const double length = slice.GetLength();
  for (const auto& cut : slice) {
    for (const auto& position : *cut) {
      const double place = position->GetBladePosition();
      // Not asked for when both go by place, as it raises without sections.
      const double coordinate =
          isLowerByPlace && isUpperByPlace ? 0 : layout.GetSliceCoordinate(*cut, *position);
      const auto evaluate = [&](const Entry& entry, bool isByPlace) {
        return isByPlace ? entry.byPlace.Evaluate(place) : entry.byCoordinate.Evaluate(coordinate);
      };
      const krAnglePair lower = evaluate(*blend.lower, isLowerByPlace);
      krAnglePair upper = evaluate(*blend.upper, isUpperByPlace);
      // Takes the short way around between both azimuths.
      upper.x = mathdef::WrapToNearest(lower.x, upper.x, 2 * mathdef::kPi);
      const double along = length > 0 ? (position->GetHeight() + cut->GetHeight()) / length : 0;
      // Lets the blend change along the slice, as transitions need it; rounds have the same share
      // at both ends.
      const double share = std::lerp(blend.share, blend.shareAtEnd, along);
      position->SetToolDir(
          DirectionFromAngles(blend.lower->tilter->GetFrame(), lower + (upper - lower) * share));
      krToolPositionCreator::UpdateToolDirReverse(*position);
    }
  }
}

// A transition of a helix begins and ends with the directions that the layers have there.
void krSliceSampler::JoinToLayers(Entry& entry, const Group& group) {
  krToolPosition* const ends[] = {entry.slice->front()->front().get(), entry.slice->back()->back().get()};
  for (const Entry& layer : group) {
    // Written with additions, as an unsigned turn of 0 less 1 would wrap.
    if ((layer.turn + 1 != entry.turn && layer.turn != entry.turn + 1) || layer.slice->empty()) continue;
    for (const auto& position : {layer.slice->front()->front(), layer.slice->back()->back()}) {
      for (krToolPosition* end : ends) {
        if (cadcam::Distance(end->GetSphereCenter(), position->GetSphereCenter()) > 1e-9) continue;
        end->SetToolDir(position->GetToolDir());
        krToolPositionCreator::UpdateToolDirReverse(*end);
      }
    }
  }
}

// All slices that have no directions of their own get those between their neighbours. Along the transitions
// of a helix they go over from one layer to the next.
void krSliceSampler::Complete(Group& group) const {
  // Collected once before the threads start. Nothing below records angles, so neighbours stay as
  // they are while others read them.
  std::vector<int> tilted;
  for (size_t i = 0; i < group.size(); ++i) {
    if (group[i].IsTilted()) tilted.push_back(static_cast<int>(i));
  }
  if (tilted.empty()) return;
  const auto complete = [&](int32_t i, bool isTransition) {
    Entry& entry = group[static_cast<size_t>(i)];
    // Rounds belong to the first pass and transitions to the second, because JoinToLayers copies
    // directions that the rounds must have by then.
    if (isTransition == (GetRound(entry) != nullptr)) return;
    // Helical entries go on even if tilted, since the complete round was tilted there and not the
    // slice itself.
    if (!isHelical_ && entry.IsTilted()) return;
    const auto next = std::ranges::lower_bound(tilted, i);
    const int upper = next == tilted.end() ? tilted.back() : *next;
    // Tilted entries, and those beyond the first or last tilted one, take a single neighbour for
    // both ends.
    const int lower = next == tilted.begin() || next == tilted.end() || upper == i ? upper : *std::prev(next);
    const krSliceLayout layout(*entry.slice, isHelical_);
    Blend blend{&group[static_cast<size_t>(lower)], &group[static_cast<size_t>(upper)]};
    const double steps = std::max(1, upper - lower), reach = GetRound(entry) ? 0 : 1;
    // A transition reaches from the layer before to the one after: entry 3 between 2 and 6 goes
    // from (3 - 1 - 2) / 4 = 0 to (3 + 1 - 2) / 4 = 0.5.
    blend.share = std::clamp((i - reach - lower) / steps, 0.0, 1.0);
    blend.shareAtEnd = std::clamp((i + reach - lower) / steps, 0.0, 1.0);
    // When the upper neighbour is machined first, the slice begins on its side.
    if (blend.lower->turn > blend.upper->turn) std::swap(blend.share, blend.shareAtEnd);
    if (!isHelical_ &&
        !(layout.IsSameLayout(blend.lower->layout) && layout.IsSameLayout(blend.upper->layout))) {
      entry.tilter->TiltSliceKeepingEnds(*entry.slice, false, 0);
      return;
    }
    Interpolate(*entry.slice, layout, blend);
    if (isTransition) JoinToLayers(entry, group);
    entry.tilter->TestSlice(*entry.slice);
  };
  for (const bool isTransition : {false, true}) {
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(group.size()),
                        [&](int32_t i) { complete(i, isTransition); });
  }
}

}  // namespace RotConfSpace
