/*
 * Takes the middle between the two slices around place 0.5, thins it out to about evenly spaced
 * samples and turns the slope at each sample into an angle to the meridian. The angles are
 * unwrapped on the way, as the slope would jump at a full turn.
 */
#include "toolpathstrategies/multiblade/roughing/krfindtwistanglesplinefrominterpolatedcut.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace RotConfSpace {
namespace {

constexpr double kTurn = 2 * mathdef::kPi;

// The angles of the channel's middle, by t.
struct MiddleFinder : krForEachDirRoughingAreaPair {
  void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool) override {
    const double width = krToolPositionCreator::GetWidth(lower, upper);
    // emplace keeps the first middle when a t comes again.
    middles.emplace(lower.GetT(), lower.GetAngleAroundPart() + width / 2);
  }
  std::map<double, double> middles;
};

struct Sample {
  double t, angle;
};

double GetSlope(const Sample& a, const Sample& b) {
  return a.t == b.t ? 0 : (b.angle - a.angle) / (b.t - a.t);
}

// About evenly spaced from one t to another.
std::vector<Sample> ChooseSamples(const std::map<double, double>& middles, double from, double to,
                                  int count) {
  std::vector<Sample> samples;
  const double step = (to - from) / (count - 1);
  // Walls without a common stretch give a negative step, and so no samples.
  if (!(step > 0)) return samples;
  double next = from;
  for (const auto& [t, angle] : middles) {
    if (t < next || t >= to + step / 2) continue;
    // From 0 to 10 with 5 samples the step is 2.5: after a middle at 3 is taken, the next one has
    // to reach 5.
    next = from + (std::floor((t - from) / step) + 1) * step;
    samples.push_back({t, samples.empty() ? mathdef::PositiveModulo(angle, kTurn)
                                          : mathdef::WrapToNearest(samples.back().angle, angle, kTurn)});
  }
  return samples;
}

}  // namespace

krPiecewiseQuadraticMap krFindTwistAngleSplineFromInterpolatedCut::CreateSpline(
    const krDirRoughingArea& area) const {
  // The neighbours share their slices with the area, and the walk changes them, hence the clone.
  const auto walls = FindNeighbourSlices(area, 0.5).Clone();
  double start = 0, end = 0, otherStart = 0, otherEnd = 0;
  if (walls->size() < 2 || !walls->begin()->second->GetExtremeTs(start, end) ||
      !walls->rbegin()->second->GetExtremeTs(otherStart, otherEnd)) {
    return {};
  }
  start = std::max(start, otherStart);
  end = std::min(end, otherEnd);
  const double margin = std::min(options_.margin, (end - start) / 4);
  const double from = start + margin, to = end - margin, ramp = options_.fadesOut ? (to - from) / 4 : 0;
  const auto getWeight = [&](double t) {
    // With fading from 0 to 8 the ramp is 2: the weight is 0 at 0, 0.5 at 1, and 1 from 2 to 6.
    return ramp > 0 ? std::clamp(std::min(t - from, to - t) / ramp, 0.0, 1.0) : 1.0;
  };

  MiddleFinder finder;
  finder.Do(*walls);
  const auto samples = ChooseSamples(finder.middles, from, to, options_.sampleCount);
  krPiecewiseQuadraticMap twist;
  if (samples.size() < 2) return twist;
  for (size_t i = 0; i < samples.size(); ++i) {
    // Central difference, one-sided at the first and last sample.
    const double slope = GetSlope(samples[i > 0 ? i - 1 : i], samples[std::min(i + 1, samples.size() - 1)]);
    const double t = samples[i].t, radius = contour_->FindT(t).x;
    // At radius 50 a slope of 0.02 gives atan(1), 45 degrees, which the factor raises to 54.
    twist.Insert(t, std::atan(radius * slope) * 1.2 * getWeight(t));
  }
  // Constant beyond both ends.
  const auto first = twist.GetSamples().front(), last = twist.GetSamples().back();
  twist.Insert(first.x - 1, first.y);
  twist.Insert(last.x + 1, last.y);
  return twist;
}

}  // namespace RotConfSpace
