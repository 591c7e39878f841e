/*
 * Finds where a tool collides on a layer by scanning rays at fixed v, then halving the gaps
 * between them until the outlines are straight enough. The constructor settles tolerances and
 * distances, and both public methods hand these to a RayCreator with a probe of their own. That
 * scans the lowest and the highest ray first, then refines in rounds: scan all middles in
 * parallel, then link and insert them one after the other. Rays must be linked before their
 * straightness can be judged, since the test follows the links.
 */
#include "platform/tpengine/slicer/krslicer.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "misc/krparallelfor.h"
#include "platform/tpengine/params/krtpengineex.h"
#include "platform/tpengine/slicer/krrayprobe.h"
#include "platform/tpengine/slicer/linkrays.h"

namespace RotConfSpace {

namespace {

using RayIterator = std::list<krRay>::iterator;

// Limits the layer's height in units of maxRayDist. Refinement may still create more rays than
// that.
constexpr double kMaxRays = 1e6;

// Moves a place away from the body until the tool is free there.
template <class Collides>
double FindFreePlace(double place, double step, const Collides& collides) {
  // The place itself is tried first, then places 1, 3, 7, 15... steps away, as the step doubles.
  // The sign of the step gives the direction.
  for (int i = 0; i < 20; ++i, place += step, step *= 2) {
    if (!collides(place)) return place;
  }
  throw krTpengineEx(0, L"The slicer finds no end of the body: the tool collides however far it moves away");
}

// Keeps references to the parameters, the probe and the progress, so all of them must outlive it.
class RayCreator {
 public:
  RayCreator(const krSlicerParams& params, krRayProbe& probe, bool leavesLayer,
             const krSlicer::Progress& progress)
      : params_(params),
        layer_(*params.layer),
        probe_(probe),
        leavesLayer_(leavesLayer),
        progress_(progress) {}

  std::list<krRay> Create() const {
    const auto [from, to] = GetVRange();
    // Negated so that a NaN is refused, too. A range that is upside down passes and gives an empty
    // list below.
    if (!((to - from) / params_.maxRayDist <= kMaxRays)) {
      throw krTpengineEx(0, L"The layer is too high for the slicer's ray distance");
    }
    std::list<krRay> rays;
    if (to < from) return rays;
    rays.splice(rays.end(), ScanRay(from, nullptr, nullptr));
    if (from < to) {
      rays.splice(rays.end(), ScanRay(to, nullptr, nullptr));
      LinkRays(rays.front(), rays.back());
      Refine(rays);
    }
    return rays;
  }

 private:
  // Two neighbouring rays. The iterators stay valid while other rays are spliced in between.
  struct Gap {
    RayIterator lower, upper;
    double GetHeight() const { return upper->GetV() - lower->GetV(); }
  };

  std::pair<double, double> GetVRange() const {
    double from = layer_.GetVMin(), to = layer_.GetVMax();
    if (!leavesLayer_) {
      return {std::max(from, params_.vMin.value_or(from)), std::min(to, params_.vMax.value_or(to))};
    }
    const double step = std::max(params_.toolRadius, params_.maxRayDist);
    // A place in v is free only if the whole ray is.
    const auto collides = [&](double v) { return !ScanRay(v, nullptr, nullptr).front().IsCompleteRay(); };
    // A given limit is taken as it is, without a search. Otherwise the search starts no higher
    // than vMax, so that the range can't turn upside down.
    from = params_.vMin ? *params_.vMin
                        : FindFreePlace(std::min(from, params_.vMax.value_or(from)), -step, collides);
    to = params_.vMax ? *params_.vMax : FindFreePlace(std::max(to, from), step, collides);
    return {from, to};
  }

  // A list of one ray, which can move into another list without changing its address.
  std::list<krRay> ScanRay(double v, const krRay* lower, const krRay* upper) const {
    if (progress_) progress_->CheckAbort();
    double from = layer_.GetUMin(), to = layer_.GetUMax();
    if (leavesLayer_ && !layer_.IsUPeriodic()) {
      const double step = std::max(params_.toolRadius, params_.maxRayDist);
      const auto collides = [&](double u) { return probe_.Collides(u, v); };
      // Each ray is lengthened on its own until both ends are free.
      from = FindFreePlace(from, -step, collides);
      to = FindFreePlace(to, step, collides);
    }
    std::vector<double> hints;
    for (const krRay* neighbour : {lower, upper})
      if (neighbour) AddHints(*neighbour, hints);

    std::vector<krRayEnd> ends = probe_.FindEnds(v, from, to, hints);
    // If the first end closes an interval, the ray began inside it. Without ends, one probe tells
    // whether all of the ray collides or none of it.
    const bool collidesAtStart = ends.empty() ? probe_.Collides(from, v) : !ends.front().opens;
    if (!layer_.IsUPeriodic()) {
      // Intervals cut off by the layer's border get an end there, so that ends come in pairs. On a
      // periodic layer they run on across the seam instead.
      if (collidesAtStart) ends.insert(ends.begin(), {from, true});
      if (!ends.empty() && ends.back().opens) ends.push_back({to, false});
    }
    ends = DropNarrowGaps(ends, v);
    std::list<krRay> result;
    // A periodic ray can lose its only gap as too narrow. It then has no ends, but collidesAtStart
    // keeps it from counting as free.
    krRay& ray = result.emplace_back(v, ends.empty() && !collidesAtStart);
    for (const krRayEnd& end : ends) ray.AddPosition(end.u, end.opens).witness = end.witness;
    return result;
  }

  // Gaps that the search can't tell from none are left out.
  std::vector<krRayEnd> DropNarrowGaps(const std::vector<krRayEnd>& ends, double v) const {
    std::vector<krRayEnd> kept;
    for (const krRayEnd& end : ends) {
      // Dropping both ends of a gap joins its two intervals and keeps the ends alternating: with
      // calcTol 0.01, intervals 1 to 2 and 2.0005 to 3 become 1 to 3, if u is a length.
      const bool endsNarrowGap =
          end.opens && !kept.empty() && layer_.GetUDistance(kept.back().u, end.u, v) <= 0.1 * params_.calcTol;
      if (endsNarrowGap) {
        kept.pop_back();
      } else {
        kept.push_back(end);
      }
    }
    return kept;
  }

  // Gaps and intervals go on from ray to ray: their middles tell the next ray of narrow ones.
  void AddHints(const krRay& ray, std::vector<double>& hints) const {
    for (const krPosition& position : ray.GetPositions()) {
      // With a period of 360, a position at 350 and the next at 10 are 20 apart, so the middle is
      // 360, which is put back to 0.
      const double middle = position.u + 0.5 * GetWay(position.u, position.GetChainedPosition(true).u, true);
      hints.push_back(layer_.IsUPeriodic() && middle >= layer_.GetUMax() ? middle - GetPeriod() : middle);
    }
  }

  double GetPeriod() const { return layer_.GetUMax() - layer_.GetUMin(); }
  // From one u to another: upwards, or the shorter way round.
  double GetWay(double from, double to, bool upwards) const {
    const double way = to - from;
    if (!layer_.IsUPeriodic()) return way;
    // With a period of 360, the way from 10 to 350 is 340 upwards, but -20 the shorter way round.
    return way - GetPeriod() * (upwards ? std::floor(way / GetPeriod()) : std::round(way / GetPeriod()));
  }

  // Puts rays into the middle between two others until the outlines are straight between them. All middles of
  // a round are scanned at once, so that no ray depends on the order of the threads.
  void Refine(std::list<krRay>& rays) const {
    const double wholeHeight = rays.back().GetV() - rays.front().GetV();
    double finishedHeight = 0;
    std::vector<Gap> gaps{{rays.begin(), std::prev(rays.end())}};
    while (!gaps.empty()) {
      const std::vector<Gap> round = std::move(gaps);
      gaps.clear();
      std::vector<std::list<krRay>> middles(round.size());
      // Each thread writes only its own element of middles. The list and the links change only
      // after all are done.
      misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(round.size()), [&](int32_t i) {
        const krRay &lower = *round[i].lower, &upper = *round[i].upper;
        middles[i] = ScanRay(0.5 * (lower.GetV() + upper.GetV()), &lower, &upper);
      });
      for (size_t i = 0; i < round.size(); ++i) {
        if (!InsertIfNeeded(rays, round[i], middles[i], gaps)) finishedHeight += round[i].GetHeight();
      }
      if (progress_) progress_->SetFraction(std::min(1.0, finishedHeight / wholeHeight));
    }
  }

  // Returns whether it left new gaps to look at.
  bool InsertIfNeeded(std::list<krRay>& rays, const Gap& gap, std::list<krRay>& middle,
                      std::vector<Gap>& gaps) const {
    // These links serve the test below. If the middle ray is dropped, the outer two must be linked
    // again, or they would point to positions that vanish with it.
    LinkRays(*gap.lower, middle.front());
    LinkRays(middle.front(), *gap.upper);
    if (gap.GetHeight() <= params_.maxRayDist && IsStraight(*gap.lower, middle.front(), *gap.upper)) {
      LinkRays(*gap.lower, *gap.upper);
      return false;
    }
    const RayIterator inserted = middle.begin();
    // Splicing keeps the ray's address, so links to its positions stay valid.
    rays.splice(gap.upper, middle);
    // Ends the halving where outlines never get straight, as at their turning points. The ray just
    // inserted stays.
    if (0.5 * gap.GetHeight() <= std::max(params_.minRayDist, params_.linearDeviation)) return false;
    gaps.push_back({gap.lower, inserted});
    gaps.push_back({inserted, gap.upper});
    return true;
  }

  // Whether all outlines run through the three rays, and close to the chords between the outer two.
  bool IsStraight(const krRay& lower, const krRay& middle, const krRay& upper) const {
    const size_t count = middle.GetPositions().size();
    if (lower.GetPositions().size() != count || upper.GetPositions().size() != count) return false;
    // Rays without positions are alike only if all are free or all collide.
    if (count == 0) {
      return lower.IsCompleteRay() == middle.IsCompleteRay() &&
             upper.IsCompleteRay() == middle.IsCompleteRay();
    }
    // A missing link means that an outline turns back here, so more rays are needed to close in on
    // the turn.
    return std::ranges::all_of(middle.GetPositions(), [&](const krPosition& position) {
      return position.below && position.above && GetDeviation(position) <= params_.linearDeviation;
    });
  }

  // The distance of a position from the chord between its two neighbours on the outline.
  double GetDeviation(const krPosition& position) const {
    // The middle ray lies at half height, so the chord passes it at half its way in u. The
    // distance along u is then turned into one square to the chord: with run 3, height 4 and 0.5
    // aside it is 0.5 * 4 / 5 = 0.4.
    const double below = position.below->u, v = position.GetV();
    const double chord = GetWay(below, position.above->u, false);
    const double height = position.above->GetV() - position.below->GetV();
    const double run = layer_.GetUDistance(below, below + chord, v);
    const double aside =
        layer_.GetUDistance(below + 0.5 * chord, below + GetWay(below, position.u, false), v);
    return aside * height / std::hypot(run, height);
  }

  const krSlicerParams& params_;
  const krLayerDefinition& layer_;
  krRayProbe& probe_;
  bool leavesLayer_;
  const krSlicer::Progress& progress_;
};

bool IsPositive(double value) {
  return std::isfinite(value) && value > 0;
}

}  // namespace

krSlicer::krSlicer(const krSlicerParams& params) : params_(params) {
  params_.layer.GetChecked();
  params_.collCheck.GetChecked();
  // Checked first, because defaults below derive from it.
  if (!IsPositive(params_.calcTol))
    throw krTpengineEx(0, L"The slicer needs a calculation tolerance above 0");
  // A distance of 0 asks for a default: part size 200 and tool radius 5 give min(2, 1) = 1. If
  // either size is 0, the result stays 0 and is refused below.
  if (params_.maxRayDist == 0)
    params_.maxRayDist = std::min(0.01 * params_.partSize, 0.2 * params_.toolRadius);
  if (params_.minRayDist == 0) params_.minRayDist = std::max(1e-12, 1e-4 * params_.calcTol);
  if (params_.linearDeviation == 0) params_.linearDeviation = 0.25 * params_.calcTol;
  if (!IsPositive(params_.maxRayDist) || !IsPositive(params_.minRayDist) ||
      !IsPositive(params_.linearDeviation)) {
    throw krTpengineEx(0, L"The slicer needs a part size and a tool radius, or ray distances, above 0");
  }
}

// Goes beyond the layer to where the tool is free, and returns whether it collides on any ray. If
// the scan throws, the caller's rays stay as they were.
bool krSlicer::CreateRays(std::list<krRay>& rays, const Progress& progress) const {
  krManifoldRayProbe probe(params_);
  rays = RayCreator(params_, probe, true, progress).Create();
  return std::ranges::any_of(rays, [](const krRay& ray) { return !ray.IsCompleteRay(); });
}

// Stays within the layer, so outlines may be cut off at its borders. The empty progress turns off
// abort checks and reports.
void krSlicer::CreateRotaryConfigurationSpace(krRotaryConfigurationSpace& space) const {
  krManifoldRayProbe probe(params_);
  const Progress noProgress;
  space.rays =
      misc::MakeAutoPointer<std::list<krRay>>(RayCreator(params_, probe, false, noProgress).Create());
}

}  // namespace RotConfSpace
