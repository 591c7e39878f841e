/*
 * Finds the fewest ways that lead upwards through a network of free areas and passages, then draws
 * borders inside areas that several ways share. RouteChannels loads the network with ways, takes
 * off those it can do without and splits the loads into routes. SplitSharedAreas needs these
 * routes with the same list of areas, since their stops hold indices into it. Both count on lower
 * areas coming before the ones above them.
 */
#include "engine/slicer/routechannels.h"

#include <algorithm>
#include <deque>
#include <optional>

#include "mathdef/krangles.h"

namespace RotConfSpace {

namespace {

constexpr size_t kNone = ~size_t{0};

// The areas as a network. How many ways pass an area or a passage is its load.
class Network {
 public:
  Network(const std::vector<const krArea*>& areas, const std::vector<krAreaPassage>& passages,
          double toolRadius)
      : areas_(areas),
        passages_(passages),
        toolRadius_(toolRadius),
        below_(areas.size()),
        above_(areas.size()),
        areaLoad_(areas.size()),
        passageLoad_(passages.size()) {
    for (size_t p = 0; p < passages.size(); ++p) {
      below_[passages[p].upper].push_back(p);
      above_[passages[p].lower].push_back(p);
    }
    for (size_t a = 0; a < areas.size(); ++a) {
      const auto intervals = GetFreeIntervals(*areas[a]);
      SortFromLeft(below_[a], intervals.empty() ? nullptr : intervals.front().left);
      SortFromLeft(above_[a], intervals.empty() ? nullptr : intervals.back().left);
    }
  }

  // Loads every area as often as it must be, with the fewest ways.
  void Load() {
    // One pass is enough: a least load is 0 or 1, and AddWayThrough adds 1 to the area without
    // lowering another. Afterwards each chain of exchanges takes one way off and keeps the least
    // loads; when none is left, there are as few ways as can be.
    for (size_t a = 0; a < areas_.size(); ++a) {
      if (areaLoad_[a] < GetLeastLoad(a)) AddWayThrough(a);
    }
    while (TakeAwayOneWay()) {
    }
  }

  std::vector<krRoute> SplitIntoRoutes() const {
    std::vector<krRoute> routes;
    std::vector<std::vector<size_t>> inPassage(passages_.size());
    for (size_t a = 0; a < areas_.size(); ++a) {  // areas come in rising t
      // Ways come in from left to right and leave in the same order, so that they don't cross.
      // With ways 4, 7 and 9 here and loads of 1 and 2 on the passages above, the first passage
      // takes 4 and the second 7 and 9.
      std::vector<size_t> here;
      for (const size_t p : below_[a]) here.insert(here.end(), inPassage[p].begin(), inPassage[p].end());
      // Ways begin only where no passage leads in from below: elsewhere the loads of those
      // passages add up to the load of the area.
      while (here.size() < static_cast<size_t>(areaLoad_[a])) {
        here.push_back(routes.size());
        routes.emplace_back();
      }
      for (size_t i = 0; i < here.size(); ++i) routes[here[i]].push_back({a, static_cast<int>(i)});
      // The stops keep the order from before the turn; it only changes which passage each way
      // takes next.
      if (areas_[a]->IsCompleteRay()) TurnToNearest(a, here);
      auto next = here.begin();
      for (const size_t p : above_[a]) {
        inPassage[p].assign(next, next + passageLoad_[p]);
        next += passageLoad_[p];
      }
    }
    return routes;
  }

 private:
  int GetLeastLoad(size_t area) const {
    const bool isBlindEnd = below_[area].empty() || above_[area].empty();
    return areas_[area]->IsShort(isBlindEnd ? toolRadius_ : 0.1 * toolRadius_) ? 0 : 1;
  }

  // Measured from the left end onwards, passages keep their order across the end of the turn: from
  // 350 of 360, those at 10 and 355 lie 20 and 5 away, so 355 comes first. Without a left end the
  // measure starts at 0.
  void SortFromLeft(std::vector<size_t>& passages, const krPosition* left) const {
    const auto distance = [&](size_t p) {
      return mathdef::PositiveModulo(passages_[p].u - (left ? left->u : 0), kTurn);
    };
    std::sort(passages.begin(), passages.end(),
              [&](size_t a, size_t b) { return distance(a) < distance(b); });
  }

  // The new way goes down from the area to a blind end, then from the area up to another, and adds
  // one to all it passes. So as much comes in as goes out wherever there are passages on both
  // sides, on which SplitIntoRoutes relies.
  void AddWayThrough(size_t area) {
    ++areaLoad_[area];
    const auto follow = [this](size_t a, const std::vector<std::vector<size_t>>& passagesOf,
                               size_t krAreaPassage::* next) {
      while (!passagesOf[a].empty()) {
        const auto& choice = passagesOf[a];
        // Areas that no way has reached yet are preferred, as each one met here needs no way of
        // its own later; else the leftmost passage serves.
        const auto fresh = std::find_if(choice.begin(), choice.end(),
                                        [&](size_t p) { return areaLoad_[passages_[p].*next] == 0; });
        const size_t p = fresh == choice.end() ? choice.front() : *fresh;
        ++passageLoad_[p];
        a = passages_[p].*next;
        ++areaLoad_[a];
      }
    };
    follow(area, below_, &krAreaPassage::lower);
    follow(area, above_, &krAreaPassage::upper);
  }

  // Looks for a chain of exchanges from a top end to a bottom end that leaves every area its least load.
  // Each area has two places, where ways come in and where they leave; a chain that goes down takes a way
  // off, one that goes up adds one.
  bool TakeAwayOneWay() {
    struct Step {
      size_t from = kNone;     // the place before; itself at the start
      size_t passage = kNone;  // none inside an area
    };
    std::vector<Step> steps(2 * areas_.size());
    std::deque<size_t> open;
    const auto reach = [&](size_t place, size_t from, size_t passage) {
      if (steps[place].from != kNone) return;
      steps[place] = {from, passage};
      open.push_back(place);
    };
    const auto entry = [](size_t area) { return 2 * area; };
    const auto exit = [](size_t area) { return 2 * area + 1; };

    for (size_t a = 0; a < areas_.size(); ++a) {
      if (above_[a].empty()) reach(exit(a), exit(a), kNone);
    }
    while (!open.empty()) {
      const size_t place = open.front(), area = place / 2;
      open.pop_front();
      if (place == exit(area)) {
        // A chain may take a way off an area only above its least load, and off a passage only
        // above 0. Adding one has no limit, so those steps have no condition.
        if (areaLoad_[area] > GetLeastLoad(area)) reach(entry(area), place, kNone);
        for (const size_t p : above_[area]) reach(entry(passages_[p].upper), place, p);
        continue;
      }
      if (below_[area].empty()) {
        Apply(place, steps);
        return true;
      }
      reach(exit(area), place, kNone);
      for (const size_t p : below_[area]) {
        if (passageLoad_[p] > 0) reach(exit(passages_[p].lower), place, p);
      }
    }
    return false;
  }

  template <class Steps>
  void Apply(size_t place, const Steps& steps) {
    // Goes back from the bottom end to the start, which is its own predecessor. With area 0 below
    // area 1 and loads of 2, the places run 0, 1, 2, 3: the steps inside the areas take one off
    // each, the step from 2 to 1 takes one off the passage.
    for (; steps[place].from != place; place = steps[place].from) {
      const size_t from = steps[place].from, passage = steps[place].passage;
      if (passage == kNone) {
        areaLoad_[place / 2] += place % 2 == 0 ? -1 : 1;
      } else {
        passageLoad_[passage] += from % 2 == 0 ? -1 : 1;
      }
    }
  }

  // On free rays ways may begin anywhere in their order: each goes on to the nearest passage.
  void TurnToNearest(size_t area, std::vector<size_t>& ways) const {
    const auto places = [this](const std::vector<size_t>& passages) {
      std::vector<double> us;
      for (const size_t p : passages) us.insert(us.end(), passageLoad_[p], passages_[p].u);
      return us;
    };
    const std::vector<double> from = places(below_[area]), to = places(above_[area]);
    if (from.size() != to.size()) return;
    size_t best = 0;
    double shortest = 1e308;
    // Each turn keeps the order round the ray. With ways at 100 and 350 of 360 and passages at 5
    // and 95, no turn costs 95 + 105 = 200 and a turn by one 15 + 5 = 20, so the second way goes
    // to the first passage.
    for (size_t turn = 0; turn < from.size(); ++turn) {
      double sum = 0;
      for (size_t i = 0; i < from.size(); ++i)
        sum += std::abs(mathdef::WrapToNearest(0, from[(i + turn) % from.size()] - to[i], kTurn));
      if (sum < shortest) {
        shortest = sum;
        best = turn;
      }
    }
    std::rotate(ways.begin(), ways.begin() + static_cast<std::ptrdiff_t>(best), ways.end());
  }

  const std::vector<const krArea*>& areas_;
  const std::vector<krAreaPassage>& passages_;
  double toolRadius_;
  std::vector<std::vector<size_t>> below_, above_;  // the passages of each area, from left to right
  std::vector<int> areaLoad_, passageLoad_;
};

// Two neighbouring ways from where they meet to where they part.
class SharedStretch {
 public:
  SharedStretch(const std::vector<const krArea*>& areas, const std::vector<krRoute>& routes)
      : areas_(areas), routes_(routes) {}

  struct Stop {
    size_t route, stop;
    size_t GetArea(const std::vector<krRoute>& routes) const { return routes[route][stop].area; }
  };

  // The angle in the middle of what stands between the two, on the ray just beyond the stretch.
  std::optional<double> FindTip(const Stop& left, const Stop& right, bool isUpper) const {
    // Only where the ways go on into different areas does something stand between them. Its middle
    // is found across the end of the turn as well: from a right end at 350 to a left end at 10 of
    // 360 it is 350 + 20 / 2 = 360.
    const krArea *a = GetNeighbour(left, isUpper), *b = GetNeighbour(right, isUpper);
    if (!a || !b || a == b || a->IsCompleteRay() || b->IsCompleteRay()) return {};
    const auto atTip = [isUpper](const krArea& area) {
      const auto intervals = GetFreeIntervals(area);
      return isUpper ? intervals.front() : intervals.back();
    };
    const double begin = atTip(*a).right->u;
    return begin + mathdef::PositiveModulo(atTip(*b).left->u - begin, kTurn) / 2;
  }
  // The area that both share next; none when they part or when it's all free.
  const krArea* FindCommon(const Stop& left, const Stop& right, bool isUpper) const {
    const krArea *a = GetNeighbour(left, isUpper), *b = GetNeighbour(right, isUpper);
    return a == b && a && !a->IsCompleteRay() ? a : nullptr;
  }

 private:
  const krArea* GetNeighbour(const Stop& stop, bool isUpper) const {
    const krRoute& route = routes_[stop.route];
    if (isUpper ? stop.stop + 1 == route.size() : stop.stop == 0) return nullptr;
    return areas_[route[isUpper ? stop.stop + 1 : stop.stop - 1].area];
  }

  const std::vector<const krArea*>& areas_;
  const std::vector<krRoute>& routes_;
};

// The border that starts at a tip, as places across the areas of the stretch, from the tip on.
std::vector<std::vector<double>> FollowFromTip(const std::vector<std::vector<krFreeInterval>>& stretch,
                                               double tip, bool isUpper, bool keepsFraction) {
  // Places are stored by the area's number in the stretch, even when the walk goes down from an
  // upper tip. The fraction is taken on the ray nearest to the tip; on the farthest it gives the
  // angle with which the next area begins. Without keepsFraction the border stays at the tip's
  // angle instead.
  std::vector<std::vector<double>> places(stretch.size());
  double u = tip;
  for (size_t i = 0; i < stretch.size(); ++i) {
    const size_t a = isUpper ? stretch.size() - 1 - i : i;
    const auto& intervals = stretch[a];
    const double fraction = (isUpper ? intervals.back() : intervals.front()).GetFraction(u);
    for (const krFreeInterval& interval : intervals)
      places[a].push_back(keepsFraction ? fraction : interval.GetFraction(tip));
    u = (isUpper ? intervals.front() : intervals.back()).GetU(fraction);
  }
  return places;
}

}  // namespace

std::vector<krRoute> RouteChannels(const std::vector<const krArea*>& areas,
                                   const std::vector<krAreaPassage>& passages, double toolRadius) {
  Network network(areas, passages, toolRadius);
  network.Load();
  return network.SplitIntoRoutes();
}

std::vector<std::vector<krSelectedArea::Border>> SplitSharedAreas(const std::vector<const krArea*>& areas,
                                                                  const std::vector<krRoute>& routes,
                                                                  bool splitsAtFraction) {
  using Stop = SharedStretch::Stop;
  const SharedStretch shared(areas, routes);
  std::vector<std::vector<Stop>> stops(areas.size());  // from left to right
  for (size_t r = 0; r < routes.size(); ++r) {
    for (size_t s = 0; s < routes[r].size(); ++s) {
      auto& here = stops[routes[r][s].area];
      const size_t index = routes[r][s].index;
      if (here.size() <= index) here.resize(index + 1);
      here[index] = {r, s};
    }
  }

  // Places by area, border and ray.
  std::vector<std::vector<std::vector<double>>> places(areas.size());
  // There is one border less than ways; without the test, 0 - 1 would wrap round. These lists
  // aren't resized later, so the pointers in targets stay valid.
  for (size_t a = 0; a < areas.size(); ++a) places[a].resize(stops[a].empty() ? 0 : stops[a].size() - 1);
  for (size_t a = 0; a < areas.size(); ++a) {
    if (areas[a]->IsCompleteRay()) continue;
    for (size_t border = 0; border + 1 < stops[a].size(); ++border) {
      if (!places[a][border].empty()) continue;  // came with an area below
      Stop left = stops[a][border], right = stops[a][border + 1];
      const auto lowerTip = shared.FindTip(left, right, false);
      std::vector<std::vector<krFreeInterval>> stretch;
      std::vector<std::vector<double>*> targets;
      // The break comes before the step, so that left and right still stand in the highest shared
      // area when the upper tip is looked for.
      for (const krArea* area = areas[a]; area; ++left.stop, ++right.stop) {
        stretch.push_back(GetFreeIntervals(*area));
        targets.push_back(&places[left.GetArea(routes)][routes[left.route][left.stop].index]);
        area = shared.FindCommon(left, right, true);
        if (!area) break;
      }
      const auto upperTip = shared.FindTip(left, right, true);

      const double from = stretch.front().front().GetV(), to = stretch.back().back().GetV();
      std::vector<std::vector<double>> fromLower, fromUpper;
      if (lowerTip) fromLower = FollowFromTip(stretch, *lowerTip, false, splitsAtFraction);
      if (upperTip) fromUpper = FollowFromTip(stretch, *upperTip, true, splitsAtFraction);
      for (size_t i = 0; i < stretch.size(); ++i) {
        for (size_t ray = 0; ray < stretch[i].size(); ++ray) {
          const double v = stretch[i][ray].GetV();
          // The border passes from one tip to the other. Between heights 10 and 20 the weight at
          // 12.5 is 0.25, so places of 0.4 from below and 0.8 from above give 0.3 + 0.2 = 0.5. A
          // single tip counts alone.
          const double weight = !upperTip ? 0 : !lowerTip ? 1 : to > from ? (v - from) / (to - from) : 0.5;
          double place = 0;
          if (lowerTip) place += (1 - weight) * fromLower[i][ray];
          if (upperTip) place += weight * fromUpper[i][ray];
          // Nothing parts them: the ways get equal shares.
          if (!lowerTip && !upperTip) place = (border + 1.0) / static_cast<double>(stops[a].size());
          targets[i]->push_back(place);
        }
      }
    }
  }

  std::vector<std::vector<krSelectedArea::Border>> borders(areas.size());
  for (size_t a = 0; a < areas.size(); ++a) {
    borders[a].resize(places[a].size());
    const auto intervals = GetFreeIntervals(*areas[a]);
    for (size_t ray = 0; ray < intervals.size(); ++ray) {
      double leftmost = 0;
      for (size_t border = 0; border < borders[a].size(); ++border) {
        // Borders are found one by one and might cross. None may lie left of the one before, so
        // places of 0.5 and 0.4 become 0.5 and 0.5.
        leftmost = std::max(leftmost, places[a][border][ray]);
        borders[a][border].Insert(intervals[ray].GetV(), leftmost);
      }
    }
  }
  return borders;
}

}  // namespace RotConfSpace
