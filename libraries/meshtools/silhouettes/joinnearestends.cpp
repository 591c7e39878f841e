/*
 * Mends borders that are in pieces and cuts off narrow spikes. A join picks the two nearest ends
 * of open curves, searches a way between them over a second list of curves, and merges all that
 * into the first curve or closes it. Ends are plain numbers that all steps share: half the number
 * is the curve, odd means its front and even its back. Each call makes one join at most and may
 * erase from both lists, so such numbers are worthless after it.
 */
#include <algorithm>
#include <map>
#include <set>

#include "meshtools/silhouettes/curveends.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Curves = std::vector<krSilhouetteCurve>;

constexpr size_t kNoEnd = ~size_t(0);

// Fills no gap and drops no shared point. Joining 3 half-edges with 4 points to 2 with 3 gives 5
// with 7, so behind the junction half-edge i no longer begins at point i.
void Append(krSilhouetteCurve& target, const krSilhouetteCurve& tail) {
  target.halfedges.insert(target.halfedges.end(), tail.halfedges.begin(), tail.halfedges.end());
  target.points.insert(target.points.end(), tail.points.begin(), tail.points.end());
}

krSilhouetteCurve GetReversed(krSilhouetteCurve curve) {
  std::ranges::reverse(curve.halfedges);
  std::ranges::reverse(curve.points);
  return curve;
}

bool IsFront(size_t end) {
  return end % 2 == 1;
}

// Searches the cheapest way between two points over curves and the gaps between their ends.
class ChainFinder {
 public:
  ChainFinder(const Curves& curves, const Point& start, const Point& goal, double tolerance, double gapFactor)
      : curves_(curves), nodes_(curves, {start, goal}), tolerance_(tolerance), gapFactor_(gapFactor) {}

  // The ends of curves on the way, in its order; empty if there is none.
  std::vector<size_t> FindShortestPath() {
    // The two extra points come behind the ends of all curves, so a smaller number is always the
    // end of a curve.
    const size_t start = nodes_.GetCount() - 2, goal = start + 1;
    Reach(start, kNoEnd, 0);
    // An A* search: the node with the lowest cost so far plus straight distance to the goal comes
    // first. With a gapFactor of at least 1 this never overrates the rest, so the goal's way is
    // final when it is taken out, not when it is first reached.
    while (!open_.empty()) {
      const size_t node = open_.begin()->second;
      open_.erase(open_.begin());
      reached_[node].isDone = true;
      if (node == goal) return GetPath(goal);
      const double cost = reached_[node].cost;
      // Flipping the lowest bit gives the other end of the same curve, as 6 for 7.
      if (node < start) Reach(node ^ 1, node, cost + curves_[node / 2].GetLength());
      nodes_.VisitNear(nodes_.GetPoint(node), tolerance_, [&](size_t next, double) {
        if (next == node) return;
        const double gap = Distance(nodes_.GetPoint(node), nodes_.GetPoint(next));
        Reach(next, node, cost + gapFactor_ * gap);
      });
    }
    return {};
  }

 private:
  struct Reached {
    double cost = 0, estimate = 0;
    size_t previous = kNoEnd;
    bool isDone = false;
  };

  void Reach(size_t node, size_t previous, double cost) {
    const auto [found, isNew] = reached_.try_emplace(node);
    Reached& reached = found->second;
    if (!isNew) {
      if (reached.isDone || cost >= reached.cost) return;
      // The set finds its entries by their estimate, so the old one must go before the estimate is
      // overwritten.
      open_.erase({reached.estimate, node});
    }
    const Point& goal = nodes_.GetPoint(nodes_.GetCount() - 1);
    reached = {cost, cost + Distance(nodes_.GetPoint(node), goal), previous};
    open_.emplace(reached.estimate, node);
  }

  std::vector<size_t> GetPath(size_t goal) {
    std::vector<size_t> path;
    // Leaves out start and goal. A direct gap between them therefore gives an empty path, just as
    // no way does; the caller tells them apart by the distance.
    for (size_t node = reached_[goal].previous; reached_[node].previous != kNoEnd;
         node = reached_[node].previous)
      path.push_back(node);
    std::ranges::reverse(path);
    return path;
  }

  const Curves& curves_;
  CurveEnds nodes_;
  double tolerance_, gapFactor_;
  std::map<size_t, Reached> reached_;
  std::set<std::pair<double, size_t>> open_;  // by the estimated cost of the whole way
};

// Takes the curves that lead from one point to the other out of the list, joined.
krSilhouetteCurve FindBridgingChain(const Point& start, const Point& goal, Curves& others, double tolerance,
                                    double gapFactor) {
  krSilhouetteCurve chain;
  const std::vector<size_t> path = ChainFinder(others, start, goal, tolerance, gapFactor).FindShortestPath();
  // In descending order, so that erasing one curve doesn't shift the numbers of those still to be
  // erased.
  std::set<size_t, std::greater<>> used;
  for (size_t i = 1; i < path.size(); ++i) {
    const size_t curve = path[i] / 2;
    // Only two ends of one curve in a row mean a way along it. The path 5, 4, 8, 9 takes curve 2
    // forwards, skips the gap from 4 to 8 and takes curve 4 reversed. An end that is a mere
    // stepping stone between gaps leaves its curve unused.
    if (path[i - 1] / 2 != curve) continue;
    Append(chain, IsFront(path[i - 1]) ? others[curve] : GetReversed(others[curve]));
    used.insert(curve);
  }
  for (const size_t curve : used) others.erase(others.begin() + curve);
  return chain;
}

// Two ends of open curves, the first of equally near ones.
struct EndPair {
  size_t a = kNoEnd, b = kNoEnd;
  double squaredDistance = 1e308;
};

// Curves shorter than that aren't closed.
EndPair FindNearestEnds(const Curves& curves, const CurveEnds& ends, double shortestLoop) {
  EndPair best;
  for (size_t a = 0; a < ends.GetCount(); ++a) {
    if (curves[a / 2].IsClosed()) continue;
    ends.VisitNearest(
        ends.GetPoint(a), [&] { return best.squaredDistance; },
        [&](size_t b, double distance) {
          // Looks at each pair once, with a below b; the joining below relies on that order.
          if (b <= a || curves[b / 2].IsClosed()) return;
          if (a / 2 == b / 2 && curves[a / 2].GetLength() < shortestLoop) return;
          if (distance < best.squaredDistance ||
              (distance == best.squaredDistance && best.a == a && b < best.b))
            best = {a, b, distance};
        });
  }
  return best;
}

}  // namespace

bool krImpellerSilhouetteAnalyzer::JoinNearestEnds(Curves& curves, Curves& others, double tolerance,
                                                   double gapFactor) {
  const CurveEnds ends(curves);
  EndPair pair;
  krSilhouetteCurve chain;
  // The ends of a short piece are near to each other, but it goes on in other curves if it can.
  const auto find = [&](double shortestLoop) {
    const EndPair next = FindNearestEnds(curves, ends, shortestLoop);
    if (next.a == pair.a && next.b == pair.b) return false;  // there is none, or it was tried
    pair = next;
    chain = FindBridgingChain(ends.GetPoint(pair.a), ends.GetPoint(pair.b), others, tolerance, gapFactor);
    return !chain.points.empty() || pair.squaredDistance <= tolerance * tolerance;
  };
  // The second try admits short loops. If it finds the same pair again, nothing has changed and
  // the join fails.
  if (!find(2 * tolerance) && !find(0)) return false;

  krSilhouetteCurve& curve = curves[pair.a / 2];
  // As a is the smaller number, it is the back here and b the front, so the chain already runs the
  // right way to be appended.
  if (pair.a / 2 == pair.b / 2) {
    Append(curve, chain);
    curve.points.push_back(cadcam::krTPoint3d<double>(curve.points.front()));
    return true;
  }
  const auto second = curves.begin() + pair.b / 2;
  // The first curve keeps its direction. At its front, the second must end at b and the chain run
  // from b to a; at its back, the chain follows as it is and the second must start at b.
  if (IsFront(pair.a)) {
    krSilhouetteCurve joined = IsFront(pair.b) ? GetReversed(*second) : *second;
    Append(joined, GetReversed(std::move(chain)));
    Append(joined, curve);
    curve = std::move(joined);
  } else {
    Append(curve, chain);
    Append(curve, IsFront(pair.b) ? *second : GetReversed(*second));
  }
  // The second curve lies behind the first in the list, so erasing it leaves the first in place.
  curves.erase(second);
  return true;
}

void krImpellerSilhouetteAnalyzer::RemoveSpikes(krSilhouetteCurve& curve, double tolerance) {
  std::vector<Point>& points = curve.points;
  const bool isClosed = points.size() > 2 && curve.IsClosed();
  // Without the repeated point, neighbours can be looked up round the end. Open curves keep their
  // first and last points.
  if (isClosed) points.pop_back();
  for (size_t i = isClosed ? 0 : 1; i + (isClosed ? 0 : 1) < points.size();) {
    const Point& previous = points[i > 0 ? i - 1 : points.size() - 1];
    const Point& next = points[i + 1 < points.size() ? i + 1 : 0];
    const Point in = points[i] - previous, out = next - points[i];
    const double longest = std::max(in.SquaredLength(), out.SquaredLength());
    // The cross product divided by the longer side is the width of the spike. For in = (10, 0, 0)
    // and out = (-4, 0.1, 0) that is 1 / 10 = 0.1. All is squared to spare the roots.
    const bool isSpike = in.Dot(out) < 0 && in.Cross(out).SquaredLength() <= longest * tolerance * tolerance;
    if (isSpike) {
      points.erase(points.begin() + i);
    } else {
      ++i;
    }
  }
  // Closes with the point that is first now, as the old one may have been taken out.
  if (isClosed && !points.empty()) points.push_back(Point(points.front()));
}

}  // namespace RotConfSpace
