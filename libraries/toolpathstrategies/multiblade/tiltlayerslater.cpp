/*
 * Links slices of successive layers into chains, then gives the slices of each chain directions
 * that pass gradually from one to the next. A few slices per chain are tilted by their layer's own
 * tilter; the others take directions turned between those of such slices, place by place along
 * their cuts. SliceDirections serves both steps: it measures how far slices lie apart and tells
 * how a tilted one leans beside a place. Slices are changed in place, so one has to be finished
 * before another takes directions from it.
 */
#include "toolpathstrategies/multiblade/tiltlayerslater.h"

#include <algorithm>
#include <vector>

#include "cadcam/contours/kr3ddistcalcpolylineopt.h"
#include "mathdef/krangles.h"
#include "misc/krparallelfor.h"
#include "platform/tpengine/impeller/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/krnewtilterinterface.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;

// How the tool leans along a slice, for places beside it.
class SliceDirections {
 public:
  explicit SliceDirections(const krSlice& slice) {
    for (const auto& cut : slice) {
      // Begins anew with each cut, so that no line bridges the gap between two cuts.
      const krToolPosition* previous = nullptr;
      for (const auto& position : *cut) {
        const krToolPosition* from = std::exchange(previous, position.get());
        // A line without length is left out, but the position still becomes the start of the next
        // line. Where the tool turns on the spot, that line thus begins with the later direction.
        if (!from || from->GetSphereCenter() == position->GetSphereCenter()) continue;
        // Lines and pairs of directions are added in step, as GetDirection uses the index of the
        // nearest line for both.
        ways_.AddLine({from->GetSphereCenter(), position->GetSphereCenter()});
        directions_.emplace_back(from->GetToolDir(), position->GetToolDir());
      }
    }
    ways_.Init();
  }

  bool IsEmpty() const { return directions_.empty(); }
  double GetDistance(const Point& place) const { return ways_.Calculate(place).distance; }
  Point GetDirection(const Point& place) const {
    const auto nearest = ways_.Calculate(place);
    const auto& [from, to] = directions_[nearest.segment];
    return mathdef::TurnTowards(from, to, nearest.t);
  }

 private:
  cadcam::kr3dDistCalcPolyLineOpt ways_;
  std::vector<std::pair<Point, Point>> directions_;
};

struct Entry {
  std::shared_ptr<krSlice> slice;
  const krNewTilterInterface* tilter;
};
using Chain = std::vector<Entry>;

// Measured from the positions of the slice to the lines of the other. It stays at 1e308 if either
// has none, which ChainSlices takes as no neighbour.
double GetSmallestDistance(const krSlice& slice, const SliceDirections& other) {
  double smallest = 1e308;
  if (other.IsEmpty()) return smallest;
  for (const auto& cut : slice) {
    for (const auto& position : *cut)
      smallest = std::min(smallest, other.GetDistance(position->GetSphereCenter()));
  }
  return smallest;
}

std::vector<Entry> GetSlices(krImpellerLayer& layer) {
  std::vector<Entry> slices;
  layer.GetBlades().Filter();
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) slices.push_back({slice, layer.tilter.Get()});
  }
  return slices;
}

// Slices follow each other in a chain when either is the other's nearest one in its layer.
std::vector<Chain> ChainSlices(const std::vector<std::vector<Entry>>& layers) {
  std::vector<Chain> chains;
  std::vector<size_t> open;  // the chains of the layer's slices
  for (size_t k = 0; k < layers.size(); ++k) {
    const std::vector<Entry>& slices = layers[k];
    std::vector<size_t> next(slices.size(), ~size_t{0});
    if (k > 0) {
      const std::vector<Entry>& before = layers[k - 1];
      std::vector<std::vector<double>> distances;
      for (const Entry& earlier : before) {
        const SliceDirections ways(*earlier.slice);
        auto& row = distances.emplace_back();
        for (const Entry& later : slices) {
          const bool areOpposite = (earlier.slice->IsLeft() && later.slice->IsRight()) ||
                                   (earlier.slice->IsRight() && later.slice->IsLeft());
          row.push_back(areOpposite ? 1e308 : GetSmallestDistance(*later.slice, ways));
        }
      }
      for (size_t j = 0; j < slices.size(); ++j) {
        size_t nearest = 0;
        for (size_t i = 0; i < before.size(); ++i) {
          if (distances[i][j] < distances[nearest][j]) nearest = i;
        }
        // Without slices before there is no row to look at, so this has to be asked first.
        if (before.empty() || distances[nearest][j] >= 1e308) continue;
        const auto& row = distances[nearest];
        // The earlier slice must also have this one as its nearest. A row has one first minimum,
        // so a chain never gets two slices of the same layer.
        if (std::min_element(row.begin(), row.end()) - row.begin() == static_cast<ptrdiff_t>(j))
          next[j] = open[nearest];
      }
    }
    for (size_t j = 0; j < slices.size(); ++j) {
      // What found no partner opens a chain, as all slices of the first layer do. So no chain is
      // empty, which Do relies on.
      if (next[j] == ~size_t{0}) {
        next[j] = chains.size();
        chains.emplace_back();
      }
      chains[next[j]].push_back(slices[j]);
    }
    open = next;
  }
  return chains;
}

class ChainTilter {
 public:
  ChainTilter(const krTiltLaterOptions& options, const Chain& chain) : options_(options), chain_(chain) {}

  void Do() const {
    const int count = static_cast<int>(chain_.size());
    const double start = std::clamp(options_.startShare, 0.0, 1.0), end = std::min(options_.endShare, 1.0);
    // With 12 slices and both shares 0.25, first is 3 and last is 11 - 3 = 8.
    int first = std::min(count - 1, static_cast<int>(count * start));
    // A slice that is empty after tilting can't lead others, so the next one is tried. If none is
    // left, the chain is done.
    while (!TiltAlone(first)) {
      if (++first == count) return;
    }
    int last = first;
    // A negative share leaves all that follows to the first one.
    if (end >= 0) {
      last = std::max(first, count - 1 - static_cast<int>(count * end));
      while (last > first && !TiltAlone(last)) --last;
    }
    int previous = first;
    for (int i = 1; i <= options_.intermediateCount; ++i) {
      // Between 3 and 8, one intermediate slice is 3 + 5 * 1 / 2 = 5. In short chains the rounding
      // may hit a slice that is tilted already, which is then passed over.
      const int middle = first + (last - first) * i / (options_.intermediateCount + 1);
      if (middle <= previous || middle >= last || !TiltAlone(middle)) continue;
      Fill(previous, middle);
      previous = middle;
    }
    Fill(previous, last);
    for (int i = 0; i < count; ++i) {
      if (i < first) TiltBetween(i, first, first);
      if (i > last) TiltBetween(i, last, last);
    }
  }

 private:
  bool TiltAlone(int i) const {
    krSlice& slice = *chain_[i].slice;
    chain_[i].tilter->TiltSliceKeepingEnds(slice, false, options_.clearance);
    slice.Filter();
    return !slice.empty();
  }

  // Returns whether the tool was free as it was turned. Else it leans in its own way now.
  bool TiltBetween(int i, int from, int to) const {
    const SliceDirections before(*chain_[from].slice), after(*chain_[to].slice);
    // Slices outside the tilted range come with from equal to to, and take the directions of that
    // one slice.
    const double share = to > from ? static_cast<double>(i - from) / (to - from) : 0;
    for (const auto& cut : *chain_[i].slice) {
      for (const auto& position : *cut) {
        const Point& place = position->GetSphereCenter();
        position->SetToolDir(
            mathdef::TurnTowards(before.GetDirection(place), after.GetDirection(place), share));
        krToolPositionCreator::UpdateToolDirReverse(*position);
      }
    }
    const bool isFree = chain_[i].tilter->TestSlice(*chain_[i].slice);
    chain_[i].slice->Filter();
    // An emptied slice counts as free, so that Fill doesn't split there and take directions from a
    // slice that has none.
    return isFree || chain_[i].slice->empty();
  }

  // Where the middle slice had to lean in its own way, the others follow it.
  void Fill(int from, int to) const {
    // Between 3 and 8 the middle is 5. If it was free, 4, 6 and 7 get the shares 1/5, 3/5 and 4/5;
    // else 3 to 5 and 5 to 8 are filled separately. Neighbours leave no middle, which ends the
    // recursion.
    const int middle = (from + to) / 2;
    if (middle == from) return;
    if (!TiltBetween(middle, from, to)) {
      Fill(from, middle);
      Fill(middle, to);
      return;
    }
    for (int i = from + 1; i < to; ++i) {
      if (i != middle) TiltBetween(i, from, to);
    }
  }

  const krTiltLaterOptions& options_;
  const Chain& chain_;
};

}  // namespace

void TiltLayersLater(const krTiltLaterOptions& options, const krMultiLayerRotConfSpace::Layers& layers) {
  std::vector<std::vector<Entry>> slices;
  for (const auto& layer : layers) {
    // Layers that add no entry here don't break chains: those below and above them are compared
    // directly.
    if (!layer->tilter) continue;
    if (layer->GetRoughAreas().empty()) {
      slices.push_back(GetSlices(*layer));
    } else {
      layer->tilter->Do(*layer);  // channels are interpolated already
    }
  }
  const std::vector<Chain> chains = ChainSlices(slices);
  // Each slice belongs to one chain, so chains can be tilted side by side. Slices of one layer
  // share its tilter, though, which is then called from several threads.
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(chains.size()),
                      [&](int32_t i) { ChainTilter(options, chains[i]).Do(); });
}

}  // namespace RotConfSpace
