#include "engine/slicer/krrayprobe.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "misc/threads/krparallelfor.h"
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
  std::vector<Sample> even{{from, false}}, hinted;
  for (int i = 0; i < count; ++i) even.push_back({from + (to - from) * ((i + shift) / count), false});
  for (const double hint : hints)
    if (from < hint && hint < to) hinted.push_back({hint, true});
  std::ranges::sort(hinted, {}, &Sample::u);
  std::vector<Sample> samples;
  samples.reserve(even.size() + hinted.size() + 1);
  std::ranges::merge(even, hinted, std::back_inserter(samples), {}, &Sample::u, &Sample::u);
  samples.push_back({to, false});
  return samples;
}

// The last of the samples from the next one on that lies within the reach, and behind no hint.
size_t FindLeap(const std::vector<Sample>& samples, size_t next, double reach) {
  size_t i = next;
  while (!samples[i].isHint && i + 1 < samples.size() && samples[i + 1].u <= reach) ++i;
  return i;
}

using Answer = std::optional<krCollCheck2Manifold::krStretch>;

// At the ends of a body single rays have many hints, and take longer than all others of their round. What is
// asked in any case is then asked at once: the hints, and what follows them where the tool collides.
template <class Ray>
std::vector<Answer> AskAhead(const Ray& ray, const std::vector<Sample>& samples, size_t hints) {
  constexpr size_t kMany = 64;
  std::vector<Answer> answers(samples.size());
  if (hints < kMany) return answers;
  const auto ask = [&](const auto& isWanted) {
    std::vector<size_t> wanted;
    for (size_t i = 0; i + 1 < samples.size(); ++i)
      if (isWanted(i)) wanted.push_back(i);
    misc::krParallelForEach({.chunkSize = 8}, wanted,
                            [&](size_t i) { answers[i] = ray.CheckFrom(samples[i].u); });
  };
  ask([&](size_t i) { return samples[i].isHint; });
  bool collides = false;
  ask([&](size_t i) {
    if (samples[i].isHint) collides = answers[i]->collides;
    return collides && !samples[i].isHint;
  });
  return answers;
}

}  // namespace

std::vector<double> krManifoldRayProbe::Ray::GetUnknownPlaces() const {
  const krLayerDefinition& layer = *probe_.params_.layer;
  const double period = layer.GetUMax() - layer.GetUMin();
  std::vector<double> places;
  for (size_t i = 0; i < known_.size(); ++i) {
    const bool isLast = i + 1 == known_.size();
    const double next = isLast ? known_.front().from + period : known_[i + 1].from;
    const double middle = (known_[i].to + next) / 2;
    places.push_back(middle < layer.GetUMax() ? middle : middle - period);
  }
  return places;
}

std::vector<krRayEnd> krManifoldRayProbe::FindEnds(double v, double from, double to,
                                                   const std::vector<double>& knownHints) {
  const Ray ray(*this, v);
  std::vector<double> hints = params_.collCheck->GetNarrowPlaces(v);
  for (const auto& more : {knownHints, ray.GetUnknownPlaces()})
    hints.insert(hints.end(), more.begin(), more.end());
  const double count = std::ceil(params_.layer->GetUDistance(from, to, v) / params_.maxRayDist);
  if (!(count <= kMaxSamples)) throw krTpengineEx(0, L"The layer is too long for the slicer's ray distance");
  // Each ray looks at other places: what one misses the next ones find. Multiples of the golden ratio spread
  // the shifts most evenly.
  const double turn = v / params_.maxRayDist * std::numbers::phi, shift = turn - std::floor(turn);
  const std::vector<Sample> samples =
      GetSamples(from, to, std::max(count, static_cast<double>(params_.minSamples)), shift, hints);

  const std::vector<Answer> answers = AskAhead(ray, samples, hints.size());
  krCollCheck2Manifold::krStretch stretch = ray.CheckFrom(from);
  const bool collidesAtStart = stretch.collides;
  double start = from;
  const auto collidesAt = [&](size_t i) {
    // A ray that runs all round ends where it began.
    const bool closes = i + 1 == samples.size() && params_.layer->IsUPeriodic();
    if (closes) return collidesAtStart;
    if (const double u = samples[i].u; u < start || u > stretch.end) {
      start = u;
      stretch = answers[i] ? *answers[i] : ray.CheckFrom(u);
    }
    return stretch.collides;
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
  params_.collCheck->NarrowDown(v, free, colliding, [&] {
    return params_.layer->GetUDistance(free, colliding, v) <= kEndTolerance * params_.calcTol;
  });
  if (!params_.wantsWitnesses) return {free, opens};
  params_.collCheck->CheckAndStoreWitness(colliding, v);
  return {free, opens, params_.collCheck->GetWitness()};
}

}  // namespace RotConfSpace
