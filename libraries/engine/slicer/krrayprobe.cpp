#include "engine/slicer/krrayprobe.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "params/krtpengineex.h"

namespace RotConfSpace {

namespace {

constexpr double kMaxSamples = 1e7;

// Both ends, evenly spaced places between them, and the hints. The shift is that of the places, in steps.
std::vector<double> GetSamples(double from, double to, double count, double shift,
                               const std::vector<double>& hints) {
  std::vector<double> samples{from};
  for (int i = 0; i < count; ++i) samples.push_back(from + (to - from) * ((i + shift) / count));
  for (const double hint : hints)
    if (from < hint && hint < to) samples.push_back(hint);
  std::sort(samples.begin(), samples.end());
  samples.push_back(to);
  return samples;
}

}  // namespace

std::vector<krRayEnd> krManifoldRayProbe::FindEnds(double v, double from, double to,
                                                   const std::vector<double>& hints) {
  const double count = std::ceil(params_.layer->GetUDistance(from, to, v) / params_.maxRayDist);
  if (!(count <= kMaxSamples)) throw krTpengineEx(0, L"The layer is too long for the slicer's ray distance");
  // Each ray looks at other places: what one misses the next ones find. Multiples of the golden ratio spread
  // the shifts most evenly.
  const double turn = v / params_.maxRayDist * std::numbers::phi, shift = turn - std::floor(turn);
  const std::vector<double> samples =
      GetSamples(from, to, std::max(count, static_cast<double>(params_.minSamples)), shift, hints);

  std::vector<krRayEnd> ends;
  krCollCheck2Manifold::krStretch stretch = params_.collCheck->CheckFrom(from, v);
  const bool collidesAtStart = stretch.collides;
  bool before = collidesAtStart;
  for (size_t i = 1; i < samples.size(); ++i) {
    // A ray that runs all round ends where it began.
    const bool closes = i + 1 == samples.size() && params_.layer->IsUPeriodic();
    if (!closes && samples[i] > stretch.end) stretch = params_.collCheck->CheckFrom(samples[i], v);
    const bool here = closes ? collidesAtStart : stretch.collides;
    if (here != before) {
      ends.push_back(here ? Bisect(v, samples[i - 1], samples[i]) : Bisect(v, samples[i], samples[i - 1]));
    }
    before = here;
  }
  if (params_.layer->IsUPeriodic() && !ends.empty() && ends.back().u == to) {
    ends.back().u = from;
    std::rotate(ends.begin(), ends.end() - 1, ends.end());
  }
  return ends;
}

// The free side of the change: outlines lie outside of the colliding area.
krRayEnd krManifoldRayProbe::Bisect(double v, double free, double colliding) {
  const bool opens = free < colliding;
  params_.collCheck->NarrowDown(v, free, colliding, [&] {
    return params_.layer->GetUDistance(free, colliding, v) <= 0.1 * params_.calcTol;
  });
  if (!params_.wantsWitnesses) return {free, opens};
  params_.collCheck->CheckAndStoreWitness(colliding, v);
  return {free, opens, params_.collCheck->GetWitness()};
}

}  // namespace RotConfSpace
