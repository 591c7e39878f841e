#include "engine/slicer/krslicer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <unordered_set>
#include <vector>

#include "engine/slicer/krlikesectorprobe.h"
#include "engine/slicer/krrayprobe.h"
#include "engine/slicer/linkrays.h"
#include "misc/threads/krparallelfor.h"
#include "params/krtpengineex.h"

namespace RotConfSpace {

namespace {

using RayIterator = std::list<krRay>::iterator;

constexpr double kMaxRays = 1e6;

// Moves a place away from the body until the tool is free there.
template <class Collides>
double FindFreePlace(double place, double step, const Collides& collides) {
  for (int i = 0; i < 20; ++i, place += step, step *= 2) {
    if (!collides(place)) return place;
  }
  throw krTpengineEx(0, L"The slicer finds no end of the body: the tool collides however far it moves away");
}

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
    std::list<krRay> rays;
    const std::vector<double> heights = GetFirstHeights();
    if (heights.empty()) return rays;
    std::vector<std::list<krRay>> scanned(heights.size());
    misc::krParallelForEach({.chunkSize = 1}, scanned,
                            [&](std::list<krRay>& ray, size_t i) { ray = ScanRay(heights[i], {}); });
    for (std::list<krRay>& ray : scanned) rays.splice(rays.end(), ray);
    std::unordered_set<const krRay*> followed;
    FollowNeighbours(rays, followed, true);

    std::vector<Gap> gaps;
    for (RayIterator ray = std::next(rays.begin()); ray != rays.end(); ++ray)
      AddGap(gaps, {std::prev(ray), ray});
    while (!gaps.empty()) {
      Refine(rays, std::move(gaps));
      gaps = FollowNeighbours(rays, followed, false);
    }
    return rays;
  }

 private:
  struct Gap {
    RayIterator lower, upper;
    bool isStraight = false;  // as far as the middle of both halves tells
    double GetHeight() const { return upper->GetV() - lower->GetV(); }
  };

  // Rays that are close enough need none between them.
  void AddGap(std::vector<Gap>& gaps, const Gap& gap) const {
    if (!params_.wantsOutlines && !gap.lower->IsCompleteRay() && !gap.upper->IsCompleteRay()) return;
    if (!HasWantedOutlines(gap)) return;
    const double deviation =
        TurnsBetween(*gap.lower, *gap.upper) ? params_.endDeviation : params_.linearDeviation;
    if (gap.GetHeight() > std::max(params_.minRayDist, deviation)) gaps.push_back(gap);
  }

  bool HasWantedOutlines(const Gap& gap) const {
    return !params_.outlineHeights || std::ranges::any_of(*params_.outlineHeights, [&](const auto& range) {
      return range.first <= gap.upper->GetV() && gap.lower->GetV() <= range.second;
    });
  }

  // Whether an outline turns back between two linked rays.
  static bool TurnsBetween(const krRay& lower, const krRay& upper) {
    return std::ranges::any_of(lower.GetPositions(), [](const krPosition& p) { return !p.above; }) ||
           std::ranges::any_of(upper.GetPositions(), [](const krPosition& p) { return !p.below; });
  }

  // In rising order, no farther apart than the parameters say.
  std::vector<double> GetFirstHeights() const {
    const auto [from, to] = GetVRange();
    const double steps = std::ceil((to - from) / params_.maxRayDist);
    if (!(steps <= kMaxRays)) throw krTpengineEx(0, L"The layer is too high for the slicer's ray distance");
    std::vector<double> heights;
    if (to < from) return heights;
    for (int i = 0; i < steps; ++i) heights.push_back(from + (to - from) * (i / steps));
    heights.push_back(to);
    for (const double height : params_.wantedHeights)
      if (from < height && height < to) heights.push_back(height);
    std::ranges::sort(heights);
    const auto repeated = std::ranges::unique(heights);
    heights.erase(repeated.begin(), repeated.end());
    return heights;
  }

  std::pair<double, double> GetVRange() const {
    double from = layer_.GetVMin(), to = layer_.GetVMax();
    if (!leavesLayer_) {
      return {std::max(from, params_.vMin.value_or(from)), std::min(to, params_.vMax.value_or(to))};
    }
    const double step = std::max(params_.toolRadius, params_.maxRayDist);
    // No other rays follow beyond these: what they leap over would stand out of the outlines.
    const std::vector<double> places =
        params_.freeStep > params_.maxRayDist
            ? GetPlaces(layer_.GetUMin(), GetPeriod(), layer_.GetVMin(), params_.maxRayDist)
            : std::vector<double>();
    const auto collides = [&](double v) { return !ScanRay(v, places).front().IsCompleteRay(); };
    // Faces of parts stand at round heights, where the tool only grazes them. So the rays get odd ones.
    const double odd = (std::numbers::phi - 1) * params_.maxRayDist;
    from = params_.vMin ? *params_.vMin
                        : FindFreePlace(std::min(from, params_.vMax.value_or(from)), -step, collides) - odd;
    to = params_.vMax ? *params_.vMax : FindFreePlace(std::max(to, from), step, collides) + 0.5 * odd;
    return {from, to};
  }

  // A list of one ray, which can move into another list without changing its address.
  // The hints are places worth a look.
  std::list<krRay> ScanRay(double v, const std::vector<double>& hints) const {
    if (progress_) progress_->CheckAbort();
    double from = layer_.GetUMin(), to = layer_.GetUMax();
    if (leavesLayer_ && !layer_.IsUPeriodic()) {
      const double step = std::max(params_.toolRadius, params_.maxRayDist);
      const auto collides = [&](double u) { return probe_.Collides(u, v); };
      from = FindFreePlace(from, -step, collides);
      to = FindFreePlace(to, step, collides);
    }
    std::vector<krRayEnd> ends = probe_.FindEnds(v, from, to, hints);
    const bool collidesAtStart = ends.empty() ? probe_.Collides(from, v) : !ends.front().opens;
    if (!layer_.IsUPeriodic()) {
      if (collidesAtStart) ends.insert(ends.begin(), {from, true});
      if (!ends.empty() && ends.back().opens) ends.push_back({to, false});
    }
    return MakeRay(v, ends, collidesAtStart);
  }

  // The ray in the middle of a gap. In the gaps between the first rays it looks all round, so that small
  // areas are found as well. From there on the neighbours tell where the ends are.
  std::list<krRay> ScanMiddle(const Gap& gap) const {
    const krRay &lower = *gap.lower, &upper = *gap.upper;
    const double v = 0.5 * (lower.GetV() + upper.GetV());
    if (gap.GetHeight() < 0.75 * params_.maxRayDist) {
      if (progress_) progress_->CheckAbort();
      const std::vector<krRayDifference> differences = FindDifferences(lower, upper);
      if (const auto ends = probe_.FollowEnds(v, differences)) {
        const bool collides = ends->empty() ? !differences[0].left->opens : !ends->front().opens;
        return MakeRay(v, *ends, collides);
      }
    }
    std::vector<double> hints = GetHints({&lower, &upper});
    const std::vector<double> places = GetLeaptPlaces(lower, upper, params_.GetOutlineStep());
    hints.insert(hints.end(), places.begin(), places.end());
    return ScanRay(v, hints);
  }

  std::list<krRay> MakeRay(double v, const std::vector<krRayEnd>& ends, bool collidesWithoutEnds) const {
    bool collidesElsewhere = ends.empty() ? collidesWithoutEnds : !ends.front().opens;
    std::vector<krRayEnd> kept = DropPairs(ends);
    if (layer_.IsUPeriodic() && !kept.empty() && IsPair(kept.back().u - GetPeriod(), kept.front().u)) {
      collidesElsewhere = kept.front().opens;  // between the two lies all but the seam
      kept.pop_back();
      kept.erase(kept.begin());
    }
    std::list<krRay> result;
    krRay& ray = result.emplace_back(v, kept.empty() && !collidesElsewhere);
    for (const krRayEnd& end : DropSmallGaps(kept, v))
      ray.AddPosition(end.u, end.opens).witness = end.witness;
    return result;
  }

  // Two ends at the same place, but for rounding, are none: nobody could tell which comes first, and outlines
  // would go once round the layer from one to the other.
  bool IsPair(double from, double to) const { return to - from <= 1e-12 * GetPeriod(); }
  std::vector<krRayEnd> DropPairs(const std::vector<krRayEnd>& ends) const {
    std::vector<krRayEnd> kept;
    for (const krRayEnd& end : ends) {
      if (!kept.empty() && IsPair(kept.back().u, end.u))
        kept.pop_back();
      else
        kept.push_back(end);
    }
    return kept;
  }

  std::vector<krRayEnd> DropSmallGaps(const std::vector<krRayEnd>& ends, double v) const {
    const bool showsFacets = ShowsFacets(ends, v);
    const auto isSmall = [&](double from, double to) {
      return IsNarrow(from, to, v) || (showsFacets && IsShallow(from, to, v));
    };
    std::vector<krRayEnd> kept;
    for (const krRayEnd& end : ends) {
      if (end.opens && !kept.empty() && isSmall(kept.back().u, end.u)) {
        kept.pop_back();
      } else {
        kept.push_back(end);
      }
    }
    const bool hasGapAtSeam = layer_.IsUPeriodic() && !kept.empty() && kept.front().opens;
    if (hasGapAtSeam && isSmall(kept.back().u - GetPeriod(), kept.front().u)) {
      kept.pop_back();
      kept.erase(kept.begin());
    }
    return kept;
  }

  // Whether there are shallow gaps that are narrower than the tool. A face that the tool just clears on a
  // long way is none of facets.
  bool ShowsFacets(const std::vector<krRayEnd>& ends, double v) const {
    if (!params_.deeperCheck.IsSet()) return false;
    for (size_t i = 1; i < ends.size(); ++i) {
      const double from = ends[i - 1].u, to = ends[i].u;
      if (ends[i].opens && layer_.GetUDistance(from, to, v) < 2 * params_.toolRadius &&
          IsShallow(from, to, v))
        return true;
    }
    return false;
  }

  // Whether the tool is free by a hair's breadth only, all along a gap and on either side of the ray: beside
  // a slope it would be clear on one of them.
  bool IsShallow(double from, double to, double v) const {
    const double aside = 10 * params_.endDeviation;
    const double count = std::ceil(layer_.GetUDistance(from, to, v) / params_.maxRayDist);
    for (int i = 0; i < count; ++i) {
      // From the middle on the places are spread evenly. Mostly the first one tells.
      const double turn = 0.5 + i * std::numbers::phi, u = std::lerp(from, to, turn - std::floor(turn));
      for (const double height : {v, v - aside, v + aside})
        if (!params_.deeperCheck->Check(u, height)) return false;
    }
    return true;
  }

  // Ends are known within a part of the tolerance. That must not decide on every ray anew whether the tool
  // fits a slot that is as wide everywhere.
  bool IsNarrow(double from, double to, double v) const {
    const double width = layer_.GetUDistance(from, to, v);
    if (params_.leastGap == 0) return width <= params_.calcTol;
    const double endTolerance = krRayProbe::kEndTolerance * params_.calcTol;
    if (width > params_.leastGap) return false;
    if (width + 2 * endTolerance <= params_.leastGap) return true;
    const double way = endTolerance / layer_.GetUDistance(0, 1, v);
    return layer_.GetUDistance(FindWall(from, -way, v), FindWall(to, way, v), v) <= params_.leastGap;
  }
  // Between a free place and the end of a way that leads into the body.
  double FindWall(double free, double way, double v) const {
    constexpr int kHalvings = 10;
    for (int i = 0; i < kHalvings; ++i) {
      way /= 2;
      if (!probe_.Collides(free + way, v)) free += way;
    }
    return free;
  }

  // The middles of the gaps and intervals of other rays: narrow ones go on from ray to ray. Those that are
  // hardly wider than the tolerance come from rough surfaces and lead nowhere, unless the job wants such
  // gaps. Those that run aslant may lie beside themselves on the next ray: with its height there are hints
  // where they lead to as well.
  std::vector<double> GetHints(std::initializer_list<const krRay*> rays, std::optional<double> v = {}) const {
    std::vector<double> hints;
    for (const krRay* ray : rays) {
      for (const krPosition& position : ray->GetPositions()) {
        const krPosition& next = position.GetChainedPosition(true);
        const double width = GetWay(position.u, next.u, true);
        const bool isLastOfLine = width < 0;
        const double least = position.opens || params_.leastGap == 0 ? GetRoughness() : 0;
        if (isLastOfLine || layer_.GetUDistance(position.u, position.u + width, ray->GetV()) < least)
          continue;
        const double middle = position.u + 0.5 * width;
        hints.push_back(GetPlace(middle));
        if (!v) continue;
        const double way = 0.5 * (GetWayTo(*v, position) + GetWayTo(*v, next));
        if (0.5 * width < std::abs(way) && std::abs(way) < 0.5 * GetPeriod())
          hints.push_back(GetPlace(middle + way));
      }
    }
    return hints;
  }

  // How far an outline leads along the rays on its way to another height, as it came from the next ray on the
  // other side.
  double GetWayTo(double v, const krPosition& position) const {
    const double height = v - position.GetV();
    const krPosition* last = height > 0 ? position.below : position.above;
    return last && height != 0
               ? GetWay(last->u, position.u, false) * height / (position.GetV() - last->GetV())
               : 0;
  }

  // On periodic layers places may lie beyond the range by less than a turn.
  double GetPlace(double u) const {
    if (!layer_.IsUPeriodic()) return u;
    return u < layer_.GetUMin() ? u + GetPeriod() : u >= layer_.GetUMax() ? u - GetPeriod() : u;
  }

  // Where only one of two rays collides, a ray beside or between them may cross the top of an outline. The
  // search leaps over narrow ones, unless it gets these places as hints, no farther apart than the step.
  std::vector<double> GetLeaptPlaces(const krRay& lower, const krRay& upper, double step) const {
    std::vector<double> places;
    if (std::max(params_.freeStep, params_.maxRayDist) <= step) return places;
    const auto add = [&](double from, double way) {
      const std::vector<double> more = GetPlaces(from, way, lower.GetV(), step);
      places.insert(places.end(), more.begin(), more.end());
    };
    const bool differsAllRound = lower.GetPositions().empty() && upper.GetPositions().empty() &&
                                 CollidesAtStart(lower) != CollidesAtStart(upper);
    if (differsAllRound) add(layer_.GetUMin(), GetPeriod());
    for (const auto& [left, right] : FindDifferences(lower, upper))
      add(left->u, GetWay(left->u, right->u, true));
    return places;
  }

  // Between both ends of a way along a ray, no farther apart than the step.
  std::vector<double> GetPlaces(double from, double way, double v, double step) const {
    std::vector<double> places;
    const double count = std::ceil(layer_.GetUDistance(from, from + way, v) / step);
    for (int i = 1; i < count; ++i) places.push_back(GetPlace(from + way * (i / count)));
    return places;
  }

  // How far outlines may stray from the surface that they stand for.
  double GetRoughness() const { return 5 * params_.calcTol; }
  double GetPeriod() const { return layer_.GetUMax() - layer_.GetUMin(); }
  // From one u to another: upwards, or the shorter way round.
  double GetWay(double from, double to, bool upwards) const {
    const double way = to - from;
    if (!layer_.IsUPeriodic()) return way;
    return way - GetPeriod() * (upwards ? std::floor(way / GetPeriod()) : std::round(way / GetPeriod()));
  }

  // The search may step over a narrow gap on one ray and find it on the next. Looks on every ray where its
  // neighbours have gaps and intervals, and scans those again that have missed one. Links all rays, and
  // returns what lies between the new ones and their neighbours. Those that were followed before only need a
  // look again near rays that were added.
  std::vector<Gap> FollowNeighbours(std::list<krRay>& rays, std::unordered_set<const krRay*>& followed,
                                    bool mayHaveLeapt) const {
    std::vector<RayIterator> order;
    for (RayIterator ray = rays.begin(); ray != rays.end(); ++ray) order.push_back(ray);
    const auto count = static_cast<int32_t>(order.size());
    std::vector<int32_t> lower(count), upper(count);
    for (int32_t i = 0; i < count; ++i) {
      lower[i] = FindNeighbour(order, i, -1);
      upper[i] = FindNeighbour(order, i, 1);
    }
    std::vector<char> isDue(count), isNew(count);
    for (int32_t i = 0; i < count; ++i) isNew[i] = !followed.contains(&*order[i]);
    for (int32_t i = 0; i < count; ++i) {
      // Hints tell where outlines lead to, as they come from the ray beyond.
      const auto first = isNew.begin() + std::max(0, lower[i] - 1),
                 end = isNew.begin() + std::min(count, upper[i] + 2);
      isDue[i] = std::find(first, end, true) != end;
    }
    std::ranges::fill(isNew, false);
    while (std::ranges::find(isDue, true) != isDue.end()) {
      std::vector<std::list<krRay>> scanned(count);
      misc::krParallelFor({}, 0, count, [&](int32_t i) {
        if (isDue[i]) scanned[i] = ScanAgain(*order[i], *order[lower[i]], *order[upper[i]], mayHaveLeapt);
      });
      for (int32_t i = 0; i < count; ++i) isDue[i] = !scanned[lower[i]].empty() || !scanned[upper[i]].empty();
      for (int32_t i = 0; i < count; ++i) {
        if (scanned[i].empty()) continue;
        const RayIterator replacement = scanned[i].begin();
        rays.splice(order[i], scanned[i]);
        rays.erase(std::exchange(order[i], replacement));
        isNew[i] = true;
      }
      for (int32_t i = 1; i < count; ++i)
        if (isNew[i - 1] || isNew[i]) LinkRays(*order[i - 1], *order[i]);
    }
    std::vector<Gap> gaps;
    for (int32_t i = 1; i < count; ++i) {
      LinkRays(*order[i - 1], *order[i]);
      if (isNew[i - 1] || isNew[i]) AddGap(gaps, {order[i - 1], order[i]});
    }
    followed.clear();
    for (int32_t i = 0; i < count; ++i)
      if (!isNew[i]) followed.insert(&*order[i]);
    return gaps;
  }

  // The next ray that is worth following, or the ray itself. Where an outline runs along the rays, those
  // within its roughness cross it at ever more places the more often they are scanned: two of them would send
  // each other back without end.
  int32_t FindNeighbour(const std::vector<RayIterator>& order, int32_t ray, int32_t step) const {
    const auto count = static_cast<int32_t>(order.size());
    for (int32_t i = ray + step; 0 <= i && i < count; i += step) {
      if (std::abs(order[i]->GetV() - order[ray]->GetV()) >= GetRoughness()) return i;
    }
    return ray;
  }

  // A ray that has more ends than the one before; no ray if nothing was missed.
  std::list<krRay> ScanAgain(const krRay& ray, const krRay& lower, const krRay& upper,
                             bool mayHaveLeapt) const {
    std::vector<double> places = GetLeaptPlaces(lower, ray, params_.maxRayDist);
    const std::vector<double> morePlaces = GetLeaptPlaces(ray, upper, params_.maxRayDist);
    places.insert(places.end(), morePlaces.begin(), morePlaces.end());
    const auto hasMissed = [&](double u) {
      return CollidesAt(ray, u) != probe_.CollidesInMiddle(u, ray.GetV());
    };
    const auto hasLeapt = [&](double u) { return !CollidesAt(ray, u) && probe_.Collides(u, ray.GetV()); };
    if (std::ranges::none_of(GetHints({&lower, &upper}, ray.GetV()), hasMissed) &&
        (!mayHaveLeapt || std::ranges::none_of(places, hasLeapt))) {
      return {};
    }
    const std::vector<double> middles = GetHints({&lower, &ray, &upper}, ray.GetV());
    places.insert(places.end(), middles.begin(), middles.end());
    std::list<krRay> result = ScanRay(ray.GetV(), places);
    if (result.front().GetPositions().size() <= ray.GetPositions().size()) result.clear();
    return result;
  }

  // Puts rays into the middle between two others until the outlines are straight between them. All middles of
  // a round are scanned at once, so that no ray depends on the order of the threads.
  void Refine(std::list<krRay>& rays, std::vector<Gap> gaps) const {
    while (!gaps.empty()) {
      ReportProgress(rays, gaps);
      const std::vector<Gap> round = std::move(gaps);
      gaps.clear();
      std::vector<std::list<krRay>> middles(round.size());
      misc::krParallelForEach({.chunkSize = 1, .sharesInnerLoops = true}, round,
                              [&](const Gap& gap, size_t i) { middles[i] = ScanMiddle(gap); });
      for (size_t i = 0; i < round.size(); ++i) InsertIfNeeded(rays, round[i], middles[i], gaps);
    }
  }

  // The first rays count as a third of the work.
  void ReportProgress(const std::list<krRay>& rays, const std::vector<Gap>& gaps) const {
    double openHeight = 0;
    for (const Gap& gap : gaps) openHeight += gap.GetHeight();
    if (progress_)
      progress_->SetFraction(1 - openHeight / (1.5 * (rays.back().GetV() - rays.front().GetV())));
  }

  // Leaves the new gaps if they need a look.
  void InsertIfNeeded(std::list<krRay>& rays, const Gap& gap, std::list<krRay>& middle,
                      std::vector<Gap>& gaps) const {
    LinkRays(*gap.lower, middle.front());
    LinkRays(middle.front(), *gap.upper);
    // The middle may lie on the chord by chance: on a long way along the rays, with corners on both sides, or
    // where an outline swings from one side to the other.
    const bool isStraight = IsStraight(*gap.lower, middle.front(), *gap.upper);
    if (isStraight && (gap.isStraight || !(IsLong(middle.front()) || MaySwing(middle.front())))) {
      LinkRays(*gap.lower, *gap.upper);
      if (LinksItsNeighbours(middle.front())) return;
      LinkRays(*gap.lower, middle.front());
      LinkRays(middle.front(), *gap.upper);
    }
    const RayIterator inserted = middle.begin();
    rays.splice(gap.upper, middle);
    AddGap(gaps, {gap.lower, inserted, isStraight});
    AddGap(gaps, {inserted, gap.upper, isStraight});
  }

  // Whether the outlines run from one of them to the other as they do through this ray. Beside each other,
  // those of a narrow channel that runs aslant look like the ends of two.
  static bool LinksItsNeighbours(const krRay& middle) {
    return std::ranges::all_of(middle.GetPositions(),
                               [](const krPosition& p) { return p.below->above == p.above; });
  }

  bool IsLong(const krRay& middle) const {
    return std::ranges::any_of(middle.GetPositions(), [&](const krPosition& position) {
      const double from = position.below->u, way = GetWay(from, position.above->u, false);
      return layer_.GetUDistance(from, from + way, middle.GetV()) > params_.maxRayDist;
    });
  }

  // Whether an outline seems to cross the chord between the neighbours of a position in its middle: then it
  // comes from one side of the chord and leaves to the other, as the next rays beyond tell.
  bool MaySwing(const krRay& middle) const {
    constexpr double kShare =
        0.25;  // of what the outline would stray if it kept its direction; less for arcs
    return std::ranges::any_of(middle.GetPositions(), [&](const krPosition& position) {
      const krPosition &from = *position.below, &to = *position.above;
      if (!from.below || !to.above) return false;
      const auto [run, height] = GetStep(from, to);
      const auto getStray = [&](const krPosition& lower, const krPosition& upper) {
        const auto [aside, up] = GetStep(lower, upper);
        return kShare * (aside * height - up * run) / std::hypot(aside, up);
      };
      const double before = getStray(*from.below, from), after = getStray(to, *to.above);
      return before * after > 0 && std::min(std::abs(before), std::abs(after)) > params_.linearDeviation;
    });
  }

  // The way from one position to another, along the rays and across them.
  std::pair<double, double> GetStep(const krPosition& from, const krPosition& to) const {
    const double way = GetWay(from.u, to.u, false);
    return {std::copysign(layer_.GetUDistance(from.u, from.u + way, from.GetV()), way),
            to.GetV() - from.GetV()};
  }

  // Whether all outlines run through the three rays, and close to the chords between the outer two.
  bool IsStraight(const krRay& lower, const krRay& middle, const krRay& upper) const {
    const size_t count = middle.GetPositions().size();
    if (lower.GetPositions().size() != count || upper.GetPositions().size() != count) return false;
    if (count == 0) {
      return lower.IsCompleteRay() == middle.IsCompleteRay() &&
             upper.IsCompleteRay() == middle.IsCompleteRay();
    }
    if (GetBend(lower.GetV(), middle.GetV(), upper.GetV()) > params_.linearDeviation) return false;
    return std::ranges::all_of(middle.GetPositions(), [&](const krPosition& position) {
      return position.below && position.above && GetDeviation(position) <= params_.linearDeviation;
    });
  }

  // How far the tool's ball leaves the layer where it goes straight from one ray to the next.
  double GetBend(double lower, double middle, double upper) const {
    const auto getCenter = [&](double v) {
      const cadcam::krFrame3d frame = layer_.GetFrame(layer_.GetUMin(), v);
      return frame.GetOrigin() + frame.GetMainAxis() * params_.toolRadius;
    };
    const auto from = getCenter(lower), way = getCenter(upper) - from, aside = getCenter(middle) - from;
    return way.SquaredLength() > 0 ? way.Cross(aside).Length() / way.Length() : 0;
  }

  // The distance of a position from the chord between its two neighbours on the outline.
  double GetDeviation(const krPosition& position) const {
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

misc::krAutoPointer<krRayProbe> GetProbe(const krSlicerParams& params) {
  if (params.rayProbe) return params.rayProbe;
  if (params.collCheck && params.likeSectors > 1) return misc::MakeAutoPointer<krLikeSectorProbe>(params);
  if (params.collCheck) return misc::MakeAutoPointer<krManifoldRayProbe>(params);
  throw krTpengineEx(0, L"The slicer needs a collision check");
}

bool IsPositive(double value) {
  return std::isfinite(value) && value > 0;
}

}  // namespace

krSlicer::krSlicer(const krSlicerParams& params) : params_(params) {
  params_.layer.GetChecked();
  if (!IsPositive(params_.calcTol))
    throw krTpengineEx(0, L"The slicer needs a calculation tolerance above 0");
  if (params_.maxRayDist == 0)
    params_.maxRayDist = std::min(0.01 * params_.partSize, 0.2 * params_.toolRadius);
  if (params_.minRayDist == 0) params_.minRayDist = std::max(1e-12, 1e-4 * params_.calcTol);
  if (params_.linearDeviation == 0) params_.linearDeviation = 0.25 * params_.calcTol;
  if (params_.endDeviation == 0) params_.endDeviation = params_.linearDeviation;
  if (!IsPositive(params_.maxRayDist) || !IsPositive(params_.minRayDist) ||
      !IsPositive(params_.linearDeviation)) {
    throw krTpengineEx(0, L"The slicer needs a part size and a tool radius, or ray distances, above 0");
  }
}

bool krSlicer::CreateRays(std::list<krRay>& rays, const Progress& progress) const {
  const misc::krAutoPointer<krRayProbe> probe = GetProbe(params_);
  rays = RayCreator(params_, *probe, true, progress).Create();
  return std::ranges::any_of(rays, [](const krRay& ray) { return !ray.IsCompleteRay(); });
}

void krSlicer::CreateRotaryConfigurationSpace(krRotaryConfigurationSpace& space,
                                              const Progress& progress) const {
  const misc::krAutoPointer<krRayProbe> probe = GetProbe(params_);
  space.rays = misc::MakeAutoPointer<std::list<krRay>>(RayCreator(params_, *probe, false, progress).Create());
}

}  // namespace RotConfSpace
