/*
 * Turns two groups of closed paths into outlines with holes, filled wherever the caller's
 * predicate accepts the pair of winding numbers. A path network supplies the joints at which paths
 * meet. Division cuts the paths there into chains, starts from the winding numbers outside a set
 * of connected paths and carries them across from chain to chain. ChainTracer then reads those
 * chains and spokes by reference and links the ones with exactly one filled side into loops.
 * Finally the direction of a loop tells outline from hole, and a hole goes to the smallest outline
 * around it. Network and division must therefore outlive the tracer.
 */
#include "cadcam/planar/outlineregion.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krdisjointsets.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Loop = krOutlinedRegion::Loop;
using Winding = krWindingNumbers;
using Node = krPathNetwork::Node;
using IsFilled = std::function<bool(Winding)>;

constexpr uint32_t kNone = static_cast<uint32_t>(-1);

Winding operator+(const Winding& a, const Winding& b) {
  return {a.first + b.first, a.second + b.second};
}
Winding operator-(const Winding& a, const Winding& b) {
  return {a.first - b.first, a.second - b.second};
}

// How often closed paths run round points that don't lie on them.
class WindingCounter {
 public:
  explicit WindingCounter(const std::vector<krClosedPath>& paths)
      : paths_(paths), parts_(paths.size()), tree_(CutPaths()) {}

  // Calls visit(path, number) for the paths that run round the point.
  template <class Visit>
  void Run(const Point& p, const Visit& visit) const {
    // A path can only run round points within its box, so the tree passes over the others. Paths
    // whose count comes out as 0 are not reported either.
    tree_.Traverse(Box(p, p), [&](size_t path) {
      if (const int number = Count(p, path)) visit(path, number);
    });
  }

 private:
  struct Part {
    uint32_t first, last;
    Box box;
  };

  // Returns the boxes of the paths.
  std::vector<Box> CutPaths() {
    constexpr size_t kEdges = 64;
    std::vector<Box> boxes(paths_.size());
    for (size_t path = 0; path < paths_.size(); ++path) {
      const krClosedPath& points = paths_[path];
      // Neighbouring parts share a point, so no edge falls between them: 151 points give the parts
      // 0 to 64, 64 to 128 and 128 to 150. A path with fewer than two points gets no parts.
      for (size_t first = 0; first + 1 < points.size(); first += kEdges) {
        const size_t last = std::min(first + kEdges, points.size() - 1);
        Part& part =
            parts_[path].emplace_back(Part{static_cast<uint32_t>(first), static_cast<uint32_t>(last), {}});
        for (size_t i = first; i <= last; ++i) part.box.Extend(points[i]);
        boxes[path].Extend(part.box);
      }
    }
    return boxes;
  }

  // By what crosses the ray towards +x.
  int Count(const Point& p, size_t path) const {
    int number = 0;
    for (const auto& [first, last, box] : parts_[path]) {
      // A part wholly to the left can't meet the ray, but one wholly to the right can, so min.x is
      // not tested.
      if (box.min.y > p.y || box.max.y < p.y || box.max.x < p.x) continue;
      for (uint32_t i = first; i < last; ++i) {
        const Point &from = paths_[path][i], &to = paths_[path][i + 1];
        // An end at exactly the height of p counts as below. A vertex on the ray is thus crossed
        // once where the path passes through and not at all or twice, with opposite signs, where
        // it turns back; level edges drop out.
        const bool isRising = to.y > p.y;
        if (isRising == (from.y > p.y)) continue;
        // Positive when p lies left of the edge. For p = (1, 1) and the rising edge (4, 0) to (4,
        // 4) it is 12, so the edge is to the right of p and counts +1. The falling edge (0, 4) to
        // (0, 0) gives 4, which is not negative, so it lies behind the ray's start and doesn't
        // count.
        const double side = (to - from).Cross(p - from);
        if (isRising && side > 0) ++number;
        if (!isRising && side < 0) --number;
      }
    }
    return number;
  }

  // The order of these members matters: building the tree runs CutPaths, which reads the paths and
  // fills the parts, so both must be initialized before it.
  const std::vector<krClosedPath>& paths_;
  std::vector<std::vector<Part>> parts_;
  const krBoundingBoxesTree tree_;
};

// A stretch of a path from one joint to the next, or a whole path that has none.
struct Chain {
  uint32_t first, last;  // places
  uint32_t path;
  Winding step;                         // the winding numbers on its left less those on its right
  Winding right = {};                   // those on its right
  uint32_t spokes[2] = {kNone, kNone};  // of its start and its end, if these are joints
  // Until this is set, the numbers on the right mean nothing.
  bool isKnown = false;
  bool isDropped = false;  // it encloses nothing, or another one runs along it
};

// A chain as seen from the joint at one of its ends, leaving it.
struct Spoke {
  Node joint;
  double angle;
  uint32_t chain;
  bool isReversed;
  uint32_t next = 0;  // counter-clockwise
  uint32_t fan = 0;   // the joint's first one
};

// Finds the winding numbers everywhere.
class Division {
 public:
  Division(const krPathNetwork& network, const std::vector<krClosedPath>& paths, size_t countOfFirst)
      : network_(network), paths_(paths), countOfFirst_(countOfFirst), sets_(paths.size()) {
    for (uint32_t path = 0; path < paths.size(); ++path) CutPath(path);
    UniteLinks();
    FindSpokes();
    FindWindingNumbers();
  }

  const std::vector<Chain>& GetChains() const { return chains_; }
  const std::vector<Spoke>& GetSpokes() const { return spokes_; }

 private:
  // Crossing a path from its right to its left adds one turn of its own group. The group follows
  // from the path's index, as the first group's paths come first.
  Winding GetStep(size_t path) const { return path < countOfFirst_ ? Winding{1, 0} : Winding{0, 1}; }

  void CutPath(uint32_t path) {
    uint32_t first = network_.GetStart(path);
    for (uint32_t i = first + 1; i < network_.GetEnd(path); ++i) {
      if (i + 1 < network_.GetEnd(path) && !network_.IsJoint(i)) continue;
      // Consecutive chains share the joint's place: it is the last of one and the first of the
      // next. Chains are thus stored in ascending order of their first place, which Spread relies
      // on for its search.
      chains_.push_back({first, i, path, GetStep(path)});
      // Just there and back.
      chains_.back().isDropped = i - first == 2 && network_.GetStop(first).node == network_.GetStop(i).node;
      first = i;
    }
  }

  // Whatever runs from one joint straight to another is one link.
  void UniteLinks() {
    struct Link {
      Node low, high;
      uint32_t chain;
    };
    std::vector<Link> links;
    for (uint32_t i = 0; i < chains_.size(); ++i) {
      const Chain& chain = chains_[i];
      // Chains with places in between are left alone; only a single step is fixed by its two ends.
      if (chain.last != chain.first + 1) continue;
      const auto [low, high] =
          std::minmax({network_.GetStop(chain.first).node, network_.GetStop(chain.last).node});
      links.push_back({low, high, i});
    }
    const auto getEnds = [](const Link& link) { return std::tie(link.low, link.high); };
    // The chain number breaks ties, so the chain kept for a link is the one with the lowest
    // number.
    std::sort(links.begin(), links.end(), [&](const Link& a, const Link& b) {
      return std::tie(a.low, a.high, a.chain) < std::tie(b.low, b.high, b.chain);
    });
    for (size_t i = 1, first = 0; i < links.size(); ++i) {
      if (getEnds(links[i]) != getEnds(links[first])) {
        first = i;
        continue;
      }
      Chain &kept = chains_[links[first].chain], &other = chains_[links[i].chain];
      const bool isParallel = network_.GetStop(kept.first).node == network_.GetStop(other.first).node;
      // Steps add up along the kept chain's direction. Two paths of the first group give {2, 0}
      // when they run the same way and {0, 0} when they run opposite ways. A chain with step {0,
      // 0} stays, as it still passes winding numbers on, but it can't become a boundary.
      kept.step = isParallel ? kept.step + other.step : kept.step - other.step;
      other.isDropped = true;
      // The dropped chain gets no spokes, so FindLeftmostPlaces could not see through it that
      // these paths are connected.
      sets_.Join(kept.path, other.path);
    }
  }

  void FindSpokes() {
    spokes_.reserve(2 * chains_.size());
    for (uint32_t i = 0; i < chains_.size(); ++i) {
      const Chain& chain = chains_[i];
      // A chain without joints keeps kNone for both spokes, which is how later steps recognize a
      // loop of its own.
      if (chain.isDropped || !network_.IsJoint(chain.first)) continue;
      for (const bool isReversed : {false, true}) {
        const uint32_t place = isReversed ? chain.last : chain.first;
        const Point way =
            network_.GetPoint(isReversed ? chain.last - 1 : chain.first + 1) - network_.GetPoint(place);
        spokes_.push_back({network_.GetStop(place).node, std::atan2(way.y, way.x), i, isReversed});
      }
    }
    // The angles run from -pi to pi, so a joint's spokes start just past the direction to the left
    // and go on counter-clockwise. What lies to the left of the joint is therefore on the right of
    // its first spoke.
    std::sort(spokes_.begin(), spokes_.end(), [](const Spoke& a, const Spoke& b) {
      return std::tie(a.joint, a.angle, a.chain, a.isReversed) <
             std::tie(b.joint, b.angle, b.chain, b.isReversed);
    });
    for (uint32_t i = 0, first = 0; i < spokes_.size(); ++i) {
      Spoke& spoke = spokes_[i];
      chains_[spoke.chain].spokes[spoke.isReversed] = i;
      const bool isLast = i + 1 == spokes_.size() || spokes_[i + 1].joint != spoke.joint;
      spoke.fan = first;
      spoke.next = isLast ? first : i + 1;
      if (isLast) first = i + 1;
    }
  }

  // The leftmost place of each set of paths that hang together.
  std::vector<uint32_t> FindLeftmostPlaces() {
    for (const Spoke& spoke : spokes_) {
      // Going through all neighbours round a joint puts the paths that meet there into one set.
      sets_.Join(chains_[spoke.chain].path, chains_[spokes_[spoke.next].chain].path);
    }
    // Indexed by the set's representative. Other entries stay kNone, as do sets whose chains were
    // all dropped.
    std::vector<uint32_t> places(paths_.size(), kNone);
    for (const Chain& chain : chains_) {
      if (chain.isDropped) continue;
      uint32_t& leftmost = places[sets_.Find(chain.path)];
      for (uint32_t i = chain.first; i <= chain.last; ++i) {
        if (leftmost == kNone || network_.GetPoint(i) < network_.GetPoint(leftmost)) leftmost = i;
      }
    }
    return places;
  }

  void FindWindingNumbers() {
    const std::vector<uint32_t> places = FindLeftmostPlaces();
    // With a single set nothing else can lie around it, so the counter gets no paths and the
    // numbers outside stay 0. The empty list is a named variable because the counter keeps a
    // reference to it.
    const bool isOne =
        std::count_if(places.begin(), places.end(), [](uint32_t place) { return place != kNone; }) < 2;
    const std::vector<krClosedPath> none;
    const WindingCounter counter(isOne ? none : paths_);
    for (size_t set = 0; set < places.size(); ++set) {
      if (places[set] == kNone) continue;
      Winding outside;
      counter.Run(network_.GetPoint(places[set]), [&](size_t path, int number) {
        // The set's own paths can't run round its leftmost point, and counting them there would be
        // unreliable, as the point lies on them.
        if (sets_.Find(path) == set) return;
        (path < countOfFirst_ ? outside.first : outside.second) += number;
      });
      Spread(places[set], outside);
    }
  }

  // Goes on from the leftmost place, with the winding numbers on the left of that.
  void Spread(uint32_t place, const Winding& outside) {
    std::vector<uint32_t> open;
    // Only the first call changes the size; later ones keep the marks of the sets already done.
    isRoundKnown_.resize(spokes_.size());
    if (network_.IsJoint(place)) {
      const Node joint = network_.GetStop(place).node;
      const auto first = std::partition_point(spokes_.begin(), spokes_.end(),
                                              [&](const Spoke& s) { return s.joint < joint; });
      SetRight(*first, outside, open);
    } else {
      // The place lies inside a chain or starts a loop without joints, so it belongs to the last
      // chain that begins at or before it.
      Chain& chain = *std::prev(std::partition_point(chains_.begin(), chains_.end(),
                                                     [&](const Chain& c) { return c.first <= place; }));
      // At the start of a closed loop the last place repeats the first, so the point before it is
      // the last but one.
      const uint32_t before = place > chain.first ? place - 1 : chain.last - 1;
      const Point& p = network_.GetPoint(place);
      const bool turnsLeft = (p - network_.GetPoint(before)).Cross(network_.GetPoint(place + 1) - p) > 0;
      // At a leftmost point a left turn means that the outside is on the right. On a right turn
      // the outside is on the left and the step has to come off: a clockwise path of the first
      // group with {0, 0} outside has {-1, 0} on its right.
      chain.right = turnsLeft ? outside : outside - chain.step;
      chain.isKnown = true;
      open.push_back(static_cast<uint32_t>(&chain - chains_.data()));
    }
    while (!open.empty()) {
      const Chain& chain = chains_[open.back()];
      open.pop_back();
      for (const uint32_t spoke : chain.spokes) {
        if (spoke != kNone) GoRound(spoke, open);
      }
    }
  }

  void GoRound(uint32_t start, std::vector<uint32_t>& open) {
    // Marks are kept at the joint's first spoke, so a joint is gone round once, whichever spoke
    // leads to it.
    if (isRoundKnown_[spokes_[start].fan]) return;
    isRoundKnown_[spokes_[start].fan] = true;
    // Between two neighbouring spokes lies a single region: what is left of one is right of the
    // next. The walk needs the start's chain to be known already, and chains reached earlier keep
    // their numbers.
    for (uint32_t i = start; spokes_[i].next != start; i = spokes_[i].next) {
      const Spoke& next = spokes_[spokes_[i].next];
      if (!chains_[next.chain].isKnown) SetRight(next, GetLeft(spokes_[i]), open);
    }
  }

  Winding GetLeft(const Spoke& spoke) const {
    const Chain& chain = chains_[spoke.chain];
    // Seen against its direction, a chain has its right side on the left.
    return spoke.isReversed ? chain.right : chain.right + chain.step;
  }
  void SetRight(const Spoke& spoke, const Winding& right, std::vector<uint32_t>& open) {
    Chain& chain = chains_[spoke.chain];
    chain.right = spoke.isReversed ? right - chain.step : right;
    chain.isKnown = true;
    open.push_back(spoke.chain);
  }

  const krPathNetwork& network_;
  const std::vector<krClosedPath>& paths_;
  const size_t countOfFirst_;
  misc::krDisjointSets sets_;  // of paths that hang together
  std::vector<Chain> chains_;
  std::vector<Spoke> spokes_;       // round each joint counter-clockwise, from the left
  std::vector<bool> isRoundKnown_;  // of the joint whose first spoke it is
};

// Follows the chains that part what is filled from what isn't, with the filled side on the right.
class ChainTracer {
 public:
  ChainTracer(const krPathNetwork& network, const Division& division, const IsFilled& isFilled)
      : network_(network),
        chains_(division.GetChains()),
        spokes_(division.GetSpokes()),
        sides_(chains_.size()),
        isDone_(chains_.size()),
        places_(spokes_.size(), kNone) {
    for (size_t i = 0; i < chains_.size(); ++i) {
      const Chain& chain = chains_[i];
      // Dropped chains keep 0, so they never become part of a boundary.
      if (!chain.isDropped) sides_[i] = isFilled(chain.right) - isFilled(chain.right + chain.step);
    }
  }

  std::vector<Loop> Run() {
    for (uint32_t i = 0; i < chains_.size(); ++i) {
      if (sides_[i] == 0 || isDone_[i]) continue;
      // Running the chain backwards when its left side is the filled one puts the filled side on
      // the right.
      const Step start{i, sides_[i] < 0};
      if (chains_[i].spokes[0] == kNone) {
        AddLoop({&start, 1});
      } else {
        Follow(start);
      }
    }
    return std::move(loops_);
  }

 private:
  struct Step {
    uint32_t chain;
    bool isReversed;
  };

  // The next spoke counter-clockwise that parts filled from empty.
  uint32_t FindNext(uint32_t spoke) const {
    do {
      spoke = spokes_[spoke].next;
    } while (sides_[spokes_[spoke].chain] == 0);
    return spoke;
  }

  // A way that comes back to a joint has closed a loop.
  void Follow(const Step& start) {
    std::vector<Step> way;
    // Indexing by direction picks the spoke at the end where the step begins; the negated index
    // further down picks the one where it arrives.
    uint32_t spoke = chains_[start.chain].spokes[start.isReversed];
    do {
      uint32_t& place = places_[spokes_[spoke].fan];
      // If the way left joints P, Q and R as steps 0, 1 and 2 and now returns to Q, steps 1 and 2
      // form a loop. They are cut off and the way goes on from Q with step 0 alone. Loops thus
      // touch in corners instead of passing a joint twice.
      if (place != kNone) CloseLoop(way, place);
      place = static_cast<uint32_t>(way.size());
      const Step step{spokes_[spoke].chain, spokes_[spoke].isReversed};
      way.push_back(step);
      isDone_[step.chain] = true;
      // Looking back along the chain just run, the filled side is on the left, so the next
      // boundary counter-clockwise encloses that same filled sector and leaves with it on the
      // right. Sectors that only meet at the joint stay apart.
      spoke = FindNext(chains_[step.chain].spokes[!step.isReversed]);
    } while (spokes_[spoke].chain != start.chain);
    CloseLoop(way, 0);
  }

  void CloseLoop(std::vector<Step>& way, uint32_t first) {
    const std::span<const Step> loop = std::span<const Step>(way).subspan(first);
    AddLoop(loop);
    // Clearing the joints lets the rest of the way, or a later one, pass them afresh without
    // closing a loop that is already gone.
    for (const auto& [chain, isReversed] : loop)
      places_[spokes_[chains_[chain].spokes[isReversed]].fan] = kNone;
    // This has to come last, as the span looks into the way.
    way.resize(first);
  }

  void AddLoop(std::span<const Step> steps) {
    Loop loop;
    for (const auto& [number, isReversed] : steps) {
      const Chain& chain = chains_[number];
      const uint32_t count = chain.last - chain.first;
      // The last point of a chain is left to the next one, so joints are not repeated. Starting at
      // 1 also leaves out the joint at the beginning.
      for (uint32_t i = IsOnEdge(chain.spokes[isReversed]) ? 1 : 0; i < count; ++i) {
        loop.push_back(network_.GetPoint(isReversed ? chain.last - i : chain.first + i));
      }
    }
    if (loop.size() < 3) return;
    loop.push_back(Point(loop.front()));
    loops_.push_back(std::move(loop));
  }

  // Whether the boundary only passes the joint, along an edge that was cut there.
  bool IsOnEdge(uint32_t spoke) const {
    if (spoke == kNone) return false;
    const uint32_t before = FindNext(spoke);
    // Exactly two boundary spokes on the same edge mean that the corner is only a cut in a
    // straight line. With more of them the joint is a place where loops touch and has to stay.
    return FindNext(before) == spoke && GetEdge(before) == GetEdge(spoke);
  }
  uint32_t GetEdge(uint32_t spoke) const {
    const Chain& chain = chains_[spokes_[spoke].chain];
    // A stop names the edge that goes on from it, so for a spoke leaving a chain's end it is the
    // stop before that counts.
    return network_.GetStop(spokes_[spoke].isReversed ? chain.last - 1 : chain.first).edge;
  }

  const krPathNetwork& network_;
  const std::vector<Chain>& chains_;
  const std::vector<Spoke>& spokes_;
  std::vector<int8_t> sides_;  // of each chain: 1 with the filled side on its right alone, -1 on its left
  std::vector<bool> isDone_;
  std::vector<uint32_t> places_;  // on the way, of the joint whose first spoke it is
  std::vector<Loop> loops_;
};

// The area is negative for outlines, which run clockwise.
struct Extent {
  double area = 0, length = 0;
  // Twice the area over the length is about the width of a long strip: 100 by 0.1 gives 20 /
  // 200.2, just under 0.1. A loop without area counts as thin even when the limit is 0.
  bool IsThin(double thinnest) const { return 2 * std::abs(area) <= thinnest * length; }
};
Extent Measure(const Loop& loop) {
  Extent extent;
  for (size_t i = 1; i < loop.size(); ++i) {
    // Measuring from the loop's first point keeps the products small, and so the rounding, for
    // loops far from the origin.
    extent.area += (loop[i - 1] - loop[0]).Cross(loop[i] - loop[0]) / 2;
    extent.length += Distance(loop[i - 1], loop[i]);
  }
  return extent;
}

// Finds the smallest outline around a hole.
class OutlineFinder {
 public:
  OutlineFinder(const std::vector<krOutlinedRegion>& regions, const std::vector<Extent>& extents)
      : extents_(extents), outlines_(GetOutlines(regions)), counter_(outlines_) {
    // Outlines have negative areas, so the one with the greater value is the smaller: -4 is
    // smaller than -100.
    const auto isSmaller = [](const Extent& a, const Extent& b) { return a.area > b.area; };
    largest_ =
        static_cast<size_t>(std::max_element(extents.begin(), extents.end(), isSmaller) - extents.begin());
  }

  size_t Find(const Loop& hole) const {
    // A hole is never lost, whatever rounding does.
    size_t smallest = largest_;
    // It may touch the outline in its corners.
    counter_.Run((hole[0] + hole[1]) / 2, [&](size_t i, int) {
      if (extents_[i].area > extents_[smallest].area) smallest = i;
    });
    return smallest;
  }

 private:
  static std::vector<krClosedPath> GetOutlines(const std::vector<krOutlinedRegion>& regions) {
    std::vector<krClosedPath> outlines;
    if (regions.size() == 1) return outlines;  // there is no choice
    for (const krOutlinedRegion& region : regions) outlines.emplace_back(region.outline);
    return outlines;
  }

  // A copy, because the caller adds the holes to its own extents while it goes on searching, and
  // the choice must depend on the outlines alone.
  const std::vector<Extent> extents_;
  // The counter refers to these outlines, so they have to be declared before it.
  const std::vector<krClosedPath> outlines_;
  const WindingCounter counter_;
  size_t largest_;
};

// Loops and regions that are too thin are left out.
std::vector<krOutlinedRegion> GiveHolesToOutlines(std::vector<Loop> loops, double thinnest) {
  std::vector<krOutlinedRegion> regions;
  std::vector<Extent> extents;
  std::vector<std::pair<Loop, Extent>> holes;
  for (Loop& loop : loops) {
    const Extent extent = Measure(loop);
    // Leaving out a thin hole fills it in.
    if (extent.IsThin(thinnest)) continue;
    if (extent.area > 0) {
      holes.emplace_back(std::move(loop), extent);
    } else {
      regions.push_back({std::move(loop), {}});
      extents.push_back(extent);
    }
  }
  // Without holes the regions have passed the test already; without outlines there is nothing to
  // give the holes to.
  if (holes.empty() || regions.empty()) return regions;
  const OutlineFinder finder(regions, extents);
  for (auto& [hole, extent] : holes) {
    const size_t i = finder.Find(hole);
    regions[i].holes.push_back(std::move(hole));
    // A hole's area is positive and shrinks the region, while its length adds to the boundary. A
    // square of 10 with a hole of 6 has -100 + 36 = -64 and 40 + 24 = 64, so the test sees 2 * 64
    // / 64 = 2, the thickness of the wall.
    extents[i].area += extent.area;
    extents[i].length += extent.length;
  }
  size_t kept = 0;
  for (size_t i = 0; i < regions.size(); ++i) {
    // Moves the regions to keep to the front in their order; the rest ends up behind them and is
    // cut off.
    if (!extents[i].IsThin(thinnest)) std::swap(regions[kept++], regions[i]);
  }
  regions.resize(kept);
  return regions;
}

}  // namespace

std::vector<krOutlinedRegion> OutlineRegion(const std::vector<krClosedPath>& first,
                                            const std::vector<krClosedPath>& second, const IsFilled& isFilled,
                                            double width, double thinnest) {
  // The first group must come first, as Division tells the groups apart by the index alone.
  std::vector<krClosedPath> paths = first;
  paths.insert(paths.end(), second.begin(), second.end());
  const krPathNetwork network(paths, width);
  const Division division(network, paths, first.size());
  // Whatever thinnest is, pieces narrower than about twice the width are left out.
  return GiveHolesToOutlines(ChainTracer(network, division, isFilled).Run(), std::max(2 * width, thinnest));
}

}  // namespace cadcam
