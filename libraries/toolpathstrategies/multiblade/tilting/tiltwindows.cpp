// Narrows maps of free directions down to what a path along the cut can use.
#include <algorithm>
#include <cmath>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"

namespace RotConfSpace {
namespace {

using collMap::krSweepPolySet;
using mathdef::kDegToRad;
using mathdef::kPi;
using Point = krToolPosition::Point;

constexpr double kSlack = 1e-12;
constexpr double kPreferredPolar = kPi / 4;
// Targets that turn faster than this over the wheel's size are a jump; their windows are widened.
constexpr double kSteepTurn = 40 * kPi, kJumpMargin = 25 * kDegToRad;

struct Target {
  double height;
  krAnglePair angles;  // azimuths go on beyond pi
};

std::vector<Target> CollectTargets(double size, krCut& cut, krPositionTiltInfos& infos) {
  std::vector<Target> targets;
  for (const auto& position : cut) {
    const krPositionTiltInfo& info = infos[position];
    if (!info.hasTarget) continue;
    krAnglePair angles = info.target;
    if (!targets.empty()) {
      angles.x = mathdef::WrapToNearest(targets.back().angles.x, angles.x, 2 * kPi);
    }
    targets.push_back({position->GetHeight(), angles});
  }
  const krAnglePair margin(kJumpMargin, kJumpMargin);
  for (size_t i = 1; i < targets.size();) {
    const double steepest = kSteepTurn / size * (targets[i].height - targets[i - 1].height);
    if ((targets[i].angles - targets[i - 1].angles).Length() <= steepest) {
      ++i;
      continue;
    }
    const Target raised{targets[i].height, targets[i].angles + margin};
    targets[i].angles = targets[i].angles - margin;
    targets.insert(targets.begin() + static_cast<std::ptrdiff_t>(i), raised);
    i += 3;
  }
  return targets;
}

// The start again behind the end, as far as windows reach.
void RunOnRoundTheEnd(double window, double length, std::vector<Target>& targets) {
  const double shift = length + kSlack;
  const size_t count = targets.size();
  for (size_t i = 0; i < count && targets[i].height <= std::min(window, shift); ++i) {
    Target next = targets[i];
    next.height += shift;
    next.angles.x = mathdef::WrapToNearest(targets.back().angles.x, next.angles.x, 2 * kPi);
    targets.push_back(next);
  }
}

krSweepPolySet MakeBox(const cadcam::kr2dBoundingBox<double>& box) {
  const krSweepPolySet::Boundaries polar{box.min.y - kSlack, box.max.y + kSlack};
  const double width = box.GetSizeX() + 2 * kSlack;
  krSweepPolySet set;
  if (width > 2 * kPi - kSlack) {
    set.AddCrossSection(-kPi, polar);
    set.AddCrossSection(kPi, {});
    return set;
  }
  const double low = mathdef::NormalizeAngleSigned(box.min.x) - kSlack;
  for (const double turn : {-2 * kPi, 0.0, 2 * kPi}) {
    set.AddCrossSection(low + turn, polar);
    set.AddCrossSection(low + width + turn, {});
  }
  return set;
}

struct Sample {
  double height;
  krPositionTiltInfo* info;
};

std::vector<Sample> CollectSamples(krCut& cut, krPositionTiltInfos& infos) {
  std::vector<Sample> samples;
  for (const auto& position : cut) {
    krPositionTiltInfo& info = infos[position];
    if (info.hasMap) samples.push_back({position->GetHeight(), &info});
  }
  return samples;
}

using Regions = std::vector<krSweepPolySet>;

// The first samples that can share a direction are held to those that they share.
template <class Iterator>
void IntersectLeadingMaps(Iterator first, Iterator end) {
  if (first == end) return;
  krSweepPolySet common = *first;
  Iterator last = first;
  for (Iterator next = first + 1; next != end; last = next++) {
    krSweepPolySet smaller = Intersect(common, *next);
    if (smaller.IsEmpty()) break;
    common = std::move(smaller);
  }
  if (last + 1 == end) {
    std::fill(first, end, common);
    return;
  }
  for (Iterator at = last; at != first; --at) {
    if (at - 1 != first) at[-1] = Intersect(at[-1], *at);
  }
  *first = common;
}

// Whether a path that turns no faster leads through all regions, and what of them it can reach. Otherwise
// `failed` tells the sample that can't be reached.
bool IsSlopeFeasible(double slope, const std::vector<Sample>& samples, bool isClosed, const Regions& regions,
                     Regions& reached, size_t& failed) {
  const size_t count = regions.size();
  reached.resize(count);
  if (count > 0) reached[0] = regions[0];
  const auto pass = [&](bool isForward, bool stopsWhenSame, const Regions& allowed) {
    for (size_t i = 1; i < count; ++i) {
      const size_t from = isForward ? i - 1 : count - i, to = isForward ? i : count - i - 1;
      const double margin = std::abs(samples[to].height - samples[from].height) * slope;
      krSweepPolySet region = IntersectWithDilated(reached[from], allowed[to], margin, margin);
      failed = std::max(from, to);
      if (region.IsEmpty()) return false;
      if (stopsWhenSame && GetArea(region) >= GetArea(reached[to])) break;
      reached[to] = std::move(region);
    }
    return true;
  };
  // The ends of a closed cut share their directions; what that takes goes on round it.
  const auto close = [&](size_t from, size_t to, bool isForward) {
    reached[to] = Intersect(reached[from], reached[to]);
    failed = 1;
    return !reached[to].IsEmpty() && pass(isForward, true, reached);
  };
  if (!pass(true, false, regions) || (isClosed && !close(count - 1, 0, true))) return false;
  return pass(false, false, reached) && (!isClosed || close(0, count - 1, false));
}

// Turns are counted in steps, 32 of which are half a turn over the wheel's size.
constexpr int kTurnSteps = 32, kFastestTurn = 600 * kTurnSteps;

// The slowest turn above one that isn't feasible; 0 without one. What is feasible stays so for faster turns.
template <class Function>
int FindSlowestTurn(int infeasible, const Function& isFeasible) {
  int feasible = 0;
  for (int step = 1; feasible == 0; step *= 2) {
    const int turn = std::min(infeasible + step, kFastestTurn);
    if (isFeasible(turn)) {
      feasible = turn;
    } else if (turn == kFastestTurn) {
      return 0;
    } else {
      infeasible = turn;
    }
  }
  while (feasible - infeasible > 1) {
    const int middle = (feasible + infeasible) / 2;
    (isFeasible(middle) ? feasible : infeasible) = middle;
  }
  return feasible;
}

// The same for a path from the first sample to the last. Where the next one can't be reached, the tool has to
// turn faster. That changes nothing up to the last sample of which all was reached.
int FindSlowestTurnThroughAll(double step, const std::vector<Sample>& samples, const Regions& regions,
                              size_t& failed) {
  int turn = 1;
  size_t start = 0;
  Regions reached(regions.size());
  if (!regions.empty()) reached[0] = regions[0];
  const auto reach = [&](size_t i, int candidate) {
    const double margin = (samples[i].height - samples[i - 1].height) * step * candidate;
    reached[i] = IntersectWithDilated(reached[i - 1], regions[i], margin, margin);
    return !reached[i].IsEmpty();
  };
  for (size_t i = 1; i < regions.size(); ++i) {
    if (!reach(i, turn)) {
      const auto isFeasible = [&](int candidate) {
        for (size_t j = start + 1; j <= i; ++j) {
          if (!reach(j, candidate)) return false;
        }
        return true;
      };
      turn = FindSlowestTurn(turn, isFeasible);
      if (turn == 0) {
        failed = i;
        return 0;
      }
      isFeasible(turn);
    }
    if (reached[i] == regions[i]) start = i;
  }
  return turn;
}

// All directions at these angles to the axis.
krSweepPolySet MakePolarBand(double polar) {
  return MakeBox({{-kPi, polar}, {kPi, polar}});
}

}  // namespace

bool TiltSingleDirection(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos) {
  krSweepPolySet common = MakePolarBand(kPreferredPolar);
  for (const Sample& sample : CollectSamples(cut, infos)) common = Intersect(common, sample.info->rawMap);
  if (common.IsEmpty()) return false;
  const Point direction = DirectionFromAngles(tilter.GetFrame(), GetCenterPoint(common));
  for (const auto& position : cut) {
    position->SetToolDir(direction);
    krToolPositionCreator::UpdateToolDirReverse(*position);
  }
  return true;
}

bool TiltCommonPolar(krCut& cut, krPositionTiltInfos& infos) {
  const std::vector<Sample> samples = CollectSamples(cut, infos);
  std::vector<double> polars{kPreferredPolar, kPi};
  for (const Sample& sample : samples) {
    cadcam::krContourArcFitterInternal::IntersectIntervals(polars, GetYProjection(sample.info->rawMap));
  }
  if (polars.empty()) return false;
  const krSweepPolySet band = MakePolarBand(polars.front());
  for (const Sample& sample : samples) sample.info->reducedMap = Intersect(band, sample.info->rawMap);
  return true;
}

void TiltWindowBand(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos, bool isClosed,
                    double window) {
  const double length = cut.GetLength();
  std::vector<Target> targets = CollectTargets(tilter.GetParams().impellerSize, cut, infos);
  if (isClosed) RunOnRoundTheEnd(window, length, targets);

  for (const Sample& sample : CollectSamples(cut, infos)) {
    krPositionTiltInfo& info = *sample.info;
    info.reducedMap = info.rawMap;
    if (!info.hasTarget || info.targetFilled) continue;
    double low = sample.height - window / 2;
    if (isClosed && low < 0) low += length + kSlack;
    cadcam::kr2dBoundingBox<double> box;
    for (const Target& target : targets) {
      if (target.height >= low && target.height < low + window) box.Extend(target.angles);
    }
    if (box.IsInitialized()) info.reducedMap = Intersect(info.rawMap, MakeBox(box));
  }
}

std::optional<double> FindSlopeBound(const krNewTilter& tilter, krCut& cut, krPositionTiltInfos& infos,
                                     bool isClosed) {
  const std::vector<Sample> samples = CollectSamples(cut, infos);
  Regions regions;
  for (const Sample& sample : samples) regions.push_back(sample.info->reducedMap);
  if (!isClosed) {
    IntersectLeadingMaps(regions.begin(), regions.end());
    IntersectLeadingMaps(regions.rbegin(), regions.rend());
  }
  const double step = kPi / (kTurnSteps * tilter.GetParams().impellerSize);
  size_t failed = 0;
  Regions reached;
  const auto isFeasible = [&](int turn) {
    return turn > 0 && IsSlopeFeasible(step * turn, samples, isClosed, regions, reached, failed);
  };
  int turn = FindSlowestTurnThroughAll(step, samples, regions, failed);
  bool leadsBack = isFeasible(turn);
  if (turn > 0 && isClosed && !leadsBack) {
    turn = FindSlowestTurn(turn, isFeasible);
    leadsBack = isFeasible(turn);
  }
  if (turn == 0) {
    samples[failed].info->splitBefore = true;
    return {};
  }
  // Within rounding what leads to an open cut's end may not lead back: then the regions stay whole.
  if (leadsBack) regions.swap(reached);
  for (size_t i = 0; i < samples.size(); ++i) samples[i].info->reducedMap = std::move(regions[i]);
  return step * turn;
}

}  // namespace RotConfSpace
