#include "engine/slicer/krrayprobe.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "params/krtpengineex.h"

namespace RotConfSpace {

namespace {

constexpr double kMaxSamples = 1e7;

struct Sample {
  double u;
  bool isHint;
};

// Both ends, evenly spaced places between them, and the hints. The shift is that of the places, in steps.
std::vector<Sample> GetSamples(double from, double to, double count, double shift,
                               const std::vector<double>& hints) {
  std::vector<Sample> samples{{from, false}};
  for (int i = 0; i < count; ++i) samples.push_back({from + (to - from) * ((i + shift) / count), false});
  for (const double hint : hints)
    if (from < hint && hint < to) samples.push_back({hint, true});
  std::ranges::stable_sort(samples, {}, &Sample::u);
  samples.push_back({to, false});
  return samples;
}

// The last of the samples from the next one on that lies within the reach, and behind no hint.
size_t FindLeap(const std::vector<Sample>& samples, size_t next, double reach) {
  size_t i = next;
  while (!samples[i].isHint && i + 1 < samples.size() && samples[i + 1].u <= reach) ++i;
  return i;
}

}  // namespace

std::vector<krRayEnd> krManifoldRayProbe::FindEnds(double v, double from, double to,
                                                   const std::vector<double>& hints) {
  const double count = std::ceil(params_.layer->GetUDistance(from, to, v) / params_.maxRayDist);
  if (!(count <= kMaxSamples)) throw krTpengineEx(0, L"The layer is too long for the slicer's ray distance");
  // Each ray looks at other places: what one misses the next ones find. Multiples of the golden ratio spread
  // the shifts most evenly.
  const double turn = v / params_.maxRayDist * std::numbers::phi, shift = turn - std::floor(turn);
  const std::vector<Sample> samples =
      GetSamples(from, to, std::max(count, static_cast<double>(params_.minSamples)), shift, hints);

  const Ray ray(*this, v);
  const bool collidesAtStart = ray.Collides(from);
  const auto collidesAt = [&](size_t i) {
    // A ray that runs all round ends where it began.
    const bool closes = i + 1 == samples.size() && params_.layer->IsUPeriodic();
    return closes ? collidesAtStart : ray.Collides(samples[i].u);
  };
  const double leap = params_.freeStep / params_.layer->GetUDistance(0, 1, v);
  std::vector<krRayEnd> ends;
  bool before = collidesAtStart;
  for (size_t i = 1, leapt = 0; i < samples.size(); ++i) {
    if (!before && i > leapt) {
      leapt = FindLeap(samples, i, samples[i - 1].u + leap);
      if (leapt > i && !collidesAt(leapt)) {
        i = leapt;
        continue;
      }
    }
    const bool here = collidesAt(i);
    if (here != before) {
      const double last = samples[i - 1].u, u = samples[i].u;
      ends.push_back(here ? Bisect(v, last, u) : Bisect(v, u, last));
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
  while (params_.layer->GetUDistance(free, colliding, v) > 0.1 * params_.calcTol) {
    const double middle = 0.5 * (free + colliding);
    if (middle == free || middle == colliding) break;
    (Collides(middle, v) ? colliding : free) = middle;
  }
  if (!params_.wantsWitnesses) return {free, opens};
  params_.collCheck->CheckAndStoreWitness(colliding, v);
  return {free, opens, params_.collCheck->GetWitness()};
}

}  // namespace RotConfSpace
