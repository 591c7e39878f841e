/*
 * Cuts the layers of a job down to a stripe or a region and then removes the layers that this has
 * emptied. The settings are read from the job once, and TrimLayers picks one of three ways by
 * them: a region goes before a stripe, and a stripe on a helical path is cut out of the path as a
 * whole, otherwise by whole slices. All three change the slices in place, through the pointers
 * that the layers hold.
 */
#include "toolpathstrategies/multiblade/layers/trimlayers.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "params/krimpellerparamshelper.h"
#include "params/researchswitches.h"

namespace RotConfSpace {
namespace {

using Layers = krMultiLayerRotConfSpace::Layers;
using Settings = krLayerCoverageSettings;

template <class Work>
void ForEachSlice(const Layers& layers, const Work& work) {
  for (const auto& layer : layers) {
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& slice : *blade) work(*slice);
    }
  }
}

// Rough areas and adaptive paths count as cuts as well, so a layer that has them is kept even when
// its slices are empty.
bool HasCuts(const krImpellerLayer& layer) {
  const auto isCut = [](const auto& slice) {
    return std::ranges::any_of(*slice, [](const auto& cut) { return !cut->empty(); });
  };
  return !layer.GetRoughAreas().empty() || !layer.adaptivePaths.empty() ||
         std::ranges::any_of(layer.GetBlades(),
                             [&](const auto& blade) { return std::ranges::any_of(*blade, isCut); });
}

void KeepCoveredCuts(const krSixParameterCoverage& coverage, krSlice& slice) {
  std::list<std::shared_ptr<krCut>> covered;
  for (const auto& cut : slice) {
    const std::vector<double> heights = coverage.GetCoveredHeights(*cut);
    // Heights come in pairs, the begin and end of each covered stretch. A cut that is covered from
    // end to end stays the same object, without new points.
    if (heights.size() == 2 && heights[0] <= 0 && heights[1] >= cut->GetLength()) {
      covered.push_back(cut);
      continue;
    }
    for (size_t i = 0; i + 1 < heights.size(); i += 2) {
      auto piece = std::make_shared<krCut>(cut->isStartComplete, cut->isEndComplete);
      // Every piece gets a copy of its own, so the points added at its ends appear neither in the
      // original cut nor in the other pieces.
      const auto copy = cut->Clone();
      const auto first = copy->AddInterpolatedPointByHeight(heights[i]);
      const auto last = copy->AddInterpolatedPointByHeight(heights[i + 1]);
      piece->assign(first, std::next(last));
      piece->back()->SetReservoir({});
      // One piece runs round the end of a closed cut, which repeats its start.
      const bool closesCut = i > 0 && i + 2 >= heights.size() && cut->IsClosed() && heights.front() <= 0 &&
                             heights.back() >= cut->GetLength();
      if (closesCut) {
        // This cut has added i / 2 pieces so far, so going back that many finds its first one.
        // With heights 0, 2, 5, 6, 9, 10 on a length of 10, i is 4 at the last pair and two steps
        // back lead to the piece from 0 to 2.
        krCut& start = **std::prev(covered.end(), static_cast<std::ptrdiff_t>(i / 2));
        // The end of the closed cut is its start again, which the first piece already has. The
        // joined piece then runs from 9 over the seam to 2.
        piece->pop_back();
        start.splice(start.begin(), *piece);
      } else {
        covered.push_back(piece);
      }
    }
  }
  slice.assign(covered.begin(), covered.end());
}

bool HasReached(const Settings& settings, double v, double limit) {
  return settings.isFromHub ? v <= limit : v >= limit;
}

// Whole layers, from the top of the blades down. Blends are machined in other orders, too.
void TrimSlicesToStripe(const Settings& settings, Layers layers) {
  // The layers came by value, so sorting leaves the caller's order alone.
  std::ranges::stable_sort(layers, {}, [](const auto& layer) { return layer->place; });
  bool hasBegun = false, hasEnded = false;
  ForEachSlice(layers, [&](krSlice& slice) {
    std::optional<double> v;
    for (const auto& cut : slice) {
      for (const auto& position : *cut) {
        if (position->v) v = position->v;
      }
    }
    // Without any v the slice can't be placed, so it stays and changes neither flag.
    if (!v) return;
    hasBegun |= HasReached(settings, *v, settings.top);
    // A slice exactly at the bottom still belongs to the stripe; the first one beyond it ends the
    // stripe for all later slices that have a v.
    hasEnded |= hasBegun && *v != settings.bottom && HasReached(settings, *v, settings.bottom);
    if (!hasBegun || hasEnded) slice.clear();
  });
}

// Whether the path passes the blade position between the two.
bool Passes(double from, double to, double place) {
  // Arriving at the place counts but leaving it doesn't, so a path that stops there isn't counted
  // again on its next step.
  if (to == place) return true;
  const auto [low, high] = std::minmax(from, to);
  // Blade positions wrap round at 4, so a step of more than 2 is taken to cross the seam: from 3.5
  // to 0.5 the path passes 3.8 and 0.2, but not 2.
  return high - low <= 2 ? low < place && place < high : place < low || place > high;
}

// One path through all layers begins and ends where it passes its start point.
void TrimHelixToStripe(const Settings& settings, const Layers& layers) {
  std::vector<const krToolPosition*> path;
  ForEachSlice(layers, [&](krSlice& slice) {
    for (const auto& cut : slice) {
      for (const auto& position : *cut) path.push_back(position.get());
    }
  });
  // Gives path.size() where the limit is never reached; positions without v are passed over.
  const auto find = [&](size_t from, double limit) {
    while (from < path.size() && !(path[from]->v && HasReached(settings, *path[from]->v, limit))) ++from;
    return from;
  };
  const size_t top = find(0, settings.top), bottom = find(top, settings.bottom);
  const size_t start = top < path.size() ? top : 0;
  const auto passesStart = [&](size_t i) {
    const double place = path[i]->GetBladePosition();
    return Passes(i > 0 ? path[i - 1]->GetBladePosition() : place, place, settings.startPoint);
  };
  // The last time before the stripe, else the first time in it.
  size_t first = 0, last = path.size();
  for (size_t i = 0; i < path.size() && (i <= start || (settings.cutsTop && first == 0)); ++i) {
    if (passesStart(i)) first = i;
  }
  // If the bottom is never reached but the stripe has to be cut there, the search goes over the
  // whole path. Otherwise last stays beyond the end and nothing is dropped.
  if (bottom < path.size() || settings.cutsBottom) {
    for (size_t i = 0; i < path.size() && i <= bottom; ++i) {
      if (passesStart(i)) last = i;
    }
  }
  // Counts in the same order in which path was filled, so the numbers match its indices. Both
  // first and last stay.
  size_t number = 0;
  ForEachSlice(layers, [&](krSlice& slice) {
    for (const auto& cut : slice) {
      std::erase_if(*cut, [&](const auto&) {
        const size_t i = number++;
        return i < first || i > last;
      });
    }
    slice.Filter();
  });
}

}  // namespace

krLayerCoverageSettings::krLayerCoverageSettings(const kr5axParams& params) {
  hasStripe = research::kStripe.Get(params);
  isFromHub = research::kKeepOldParameterDirection.Get(params);
  isHelical = krImpellerParamsHelper::IsHelical(params);
  startPoint = krImpellerParamsHelper::GetStartPoint(params);
  top = isFromHub ? 1 : 0;
  bottom = isFromHub ? 0 : 1;
  cutsTop = hasStripe && !research::kStripeFinishTop.Get(params);
  cutsBottom = hasStripe && !research::kStripeFinishBottom.Get(params);
  // A switch that isn't set leaves the edge of the blades, so top and bottom need their defaults
  // before this is called.
  const auto read = [&](const research::NumberOverride& place, double& v) {
    v = std::clamp(place.Get(params, v), 0.0, 1.0);
  };
  if (hasStripe && (cutsTop || !isHelical)) read(research::kStripeTop, top);
  if (hasStripe && (cutsBottom || !isHelical)) read(research::kStripeBottom, bottom);
  if (research::kSideEntry.Get(params)) coverage.emplace(params);
}

void TrimLayers(const krLayerCoverageSettings& settings, krMultiLayerRotConfSpace::Layers& layers) {
  // Where a layer has nothing to cut the job may end. So those that lose everything here go, too.
  std::set<const krImpellerLayer*> cut;
  for (const auto& layer : layers) {
    if (HasCuts(*layer)) cut.insert(layer.Get());
  }
  if (settings.coverage) {
    ForEachSlice(layers, [&](krSlice& slice) { KeepCoveredCuts(*settings.coverage, slice); });
  } else if (settings.hasStripe && settings.isHelical) {
    TrimHelixToStripe(settings, layers);
  } else if (settings.hasStripe) {
    TrimSlicesToStripe(settings, layers);
  }
  // Layers that had nothing to cut from the beginning aren't in the set and stay.
  std::erase_if(layers, [&](const auto& layer) { return cut.contains(layer.Get()) && !HasCuts(*layer); });
}

}  // namespace RotConfSpace
