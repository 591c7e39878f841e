/*
 * Reduces computed layers in place to the part that the user wants cut. StripeSettings reads the
 * limits from the parameters, and TrimLayers then takes one of three ways: it splits cuts by
 * coverage, clears whole slices outside a range of v, or shortens a helix at both ends. All of
 * them rely on the layers, blades and slices being stored in cutting order.
 */
#include "toolpathstrategies/multiblade/trimlayers.h"

#include <algorithm>
#include <vector>

#include "platform/tpengine/params/krimpellerparamshelper.h"
#include "platform/tpengine/params/krresearchproject.h"

namespace RotConfSpace {

namespace {

using Layers = krMultiLayerRotConfSpace::Layers;

template <class Work>
void ForEachSlice(Layers& layers, const Work& work) {
  for (const auto& layer : layers) {
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& slice : *blade) work(*slice);
    }
  }
}

void KeepCovered(const krSixParameterCoverage& coverage, Layers& layers) {
  // A cut can come back in several pieces or not at all. They are collected apart, because the
  // slice can't change while it is being walked through.
  ForEachSlice(layers, [&](krSlice& slice) {
    krSlice pieces;
    for (const auto& cut : slice) coverage.SplitCut(cut, pieces);
    slice.swap(pieces);
  });
}

// The v of the last position that has one.
std::optional<double> GetV(const krSlice& slice) {
  std::optional<double> v;
  for (const auto& cut : slice) {
    for (const auto& position : *cut) {
      if (position->v) v = position->v;
    }
  }
  return v;
}

// Grows from the first layer to the last one, also when v falls.
double GetProgress(const StripeSettings& settings, double v) {
  return settings.isReversed ? -v : v;
}

void KeepStripe(const StripeSettings& settings, Layers& layers) {
  const double top = GetProgress(settings, settings.top), bottom = GetProgress(settings, settings.bottom);
  // Both flags outlive a slice: once the bottom is passed, all later slices that have a v are
  // cleared. With top 0.25 and bottom 0.5, slices at 0.2, 0.3, 0.5 and 0.6 leave those at 0.3 and
  // 0.5.
  bool isReached = false, isPassed = false;
  ForEachSlice(layers, [&](krSlice& slice) {
    const std::optional<double> v = GetV(slice);
    // Without any v there is nothing to compare, so the slice stays as it is.
    if (!v) return;
    const double progress = GetProgress(settings, *v);
    isReached |= progress >= top;
    isPassed |= isReached && progress > bottom;
    if (!isReached || isPassed) slice.clear();
  });
}

// Whether the way from one blade position to the next passes the point, the shorter way round.
bool IsPassed(double point, double from, double to) {
  const auto [low, high] = std::minmax(from, to);
  // Blade positions wrap around at 4, so a step of more than 2 goes through the seam: from 3.8 to
  // 0.3 it passes 3.9 and 0.1, but not 2. The ends themselves don't count.
  return high - low <= 2 ? low < point && point < high : point < low || high < point;
}

// Cuts a helix where it passes the start point of the blade, so that it begins and ends there.
void KeepHelixInStripe(const StripeSettings& settings, Layers& layers) {
  constexpr size_t kNone = ~size_t{0};
  // The cuts keep owning the positions; the index in this list numbers them across all layers.
  std::vector<const krToolPosition*> path;
  ForEachSlice(layers, [&](krSlice& slice) {
    for (const auto& cut : slice) {
      for (const auto& position : *cut) path.push_back(position.get());
    }
  });

  size_t start = kNone, end = kNone;  // where the path reaches top and bottom
  for (size_t i = 0; i < path.size() && end == kNone; ++i) {
    if (!path[i]->v) continue;
    const double progress = GetProgress(settings, *path[i]->v);
    if (start == kNone && progress >= GetProgress(settings, settings.top)) start = i;
    if (start != kNone && progress >= GetProgress(settings, settings.bottom)) end = i;
  }
  if (start == kNone) start = 0;

  // Each i that gets past the check below is the first position at or behind the start point. With
  // such places at 10, 50, 90 and 130, start 60 and end 100, the range kept is 50 to 90, both
  // included.
  size_t first = 0, last = kNone;
  for (size_t i = 0; i < path.size(); ++i) {
    const double u = path[i]->GetBladePosition();
    if (u != settings.startPoint &&
        (i == 0 || !IsPassed(settings.startPoint, path[i - 1]->GetBladePosition(), u)))
      continue;
    // The last such place up to start wins. If first is still 0 after that, a top that is cut
    // takes a later one.
    if (i <= start || (first == 0 && settings.cutsTop)) first = i;
    // If the bottom is never reached, a cut bottom ends at the last such place of all; otherwise
    // last stays kNone and the path is kept to its end.
    if (i <= end && (end != kNone || settings.cutsBottom)) last = i;
  }

  // Has to count in the same order in which the path was collected, or the wrong positions go.
  size_t index = 0;
  std::erase_if(layers, [&](const misc::krAutoPointer<krImpellerLayer>& layer) {
    const size_t begin = index;
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) {
          cut->remove_if([&](const auto&) {
            const size_t i = index++;
            return i < first || i > last;
          });
        }
      }
    }
    // Drops layers that lie wholly before or behind the range.
    return index <= first || begin > last;
  });
}

}  // namespace

StripeSettings::StripeSettings(const kr5axParams& params) {
  const auto isSet = [&](const wchar_t* name) {
    return krResearchProject::GetBoolParam(params, name, false);
  };
  const auto readV = [&](const wchar_t* name, double defaultValue) {
    return std::clamp(krResearchProject::GetDoubleParam(params, name, defaultValue), 0.0, 1.0);
  };
  isStripe = isSet(L"Stripe");
  isReversed = isSet(L"KeepOldParameterDirection");
  isHelical = krImpellerParamsHelper::IsHelical(params);
  cutsTop = isStripe && !isSet(L"StripeFinishTop");
  cutsBottom = isStripe && !isSet(L"StripeFinishBottom");
  startPoint = krImpellerParamsHelper::GetStartPoint(params);
  top = isReversed ? 1 : 0;
  // Has to come before top is read, as it is the opposite end of the full range and not of the
  // stripe.
  bottom = 1 - top;
  // A helix that isn't cut at this end keeps the full range there, whatever the parameter says.
  if (isStripe && (cutsTop || !isHelical)) top = readV(L"StripeTop", top);
  if (isStripe && (cutsBottom || !isHelical)) bottom = readV(L"StripeBottom", bottom);
  if (isSet(L"SideEntry")) coverage = misc::MakeAutoPointer<krSixParameterCoverage>(params);
}

void TrimLayers(const StripeSettings& settings, Layers& layers) {
  // Coverage takes precedence over a stripe. With neither of them the layers stay untouched.
  if (settings.coverage) {
    KeepCovered(*settings.coverage, layers);
  } else if (settings.isStripe && settings.isHelical) {
    KeepHelixInStripe(settings, layers);
  } else if (settings.isStripe) {
    KeepStripe(settings, layers);
  }
}

}  // namespace RotConfSpace
