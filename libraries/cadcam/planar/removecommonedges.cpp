/*
 * Finds edges of closed loops that run along each other in opposite directions, and rebuilds the
 * loops without them. CutIntoSections and GroupSections prepare boxes for CommonEdgeFinder, which
 * reports pairs of such edges to a visitor. For HaveCommonEdges the visitor stops at the first
 * pair; for RemoveCommonEdges it passes them to Network, which merges ends that are near and notes
 * where edges must be cut. Only after the last pair may GetLinks cut the edges and cancel opposite
 * pieces, as it reads the merged nodes. LinkTracer then joins what is left to closed loops, of
 * which the thin ones are dropped.
 */
#include "cadcam/planar/removecommonedges.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "cadcam/planar/quadrants.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krdisjointsets.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Loops = std::vector<krBoundaryLoop>;

// Edges of a loop that follow each other and point in the same quadrants, so that none runs back along
// another.
struct LoopSection {
  static constexpr uint32_t kMostEdges = 16;
  // Both points belong to the section, and the next section of the loop starts at the last point
  // of this one.
  uint32_t loop, first, last;  // points
  uint8_t quadrants;
  Box box;  // of the ends
};

std::vector<LoopSection> CutIntoSections(const Loops& loops, double width) {
  std::vector<LoopSection> sections;
  size_t count = 0;
  // This only sizes the reservation; a loop with more turns makes the vector grow.
  for (const krBoundaryLoop& loop : loops) count += 4 + loop.size() / LoopSection::kMostEdges;
  sections.reserve(count);
  for (uint32_t loop = 0; loop < loops.size(); ++loop) {
    const krBoundaryLoop& points = loops[loop];
    const auto getQuadrants = [&](uint32_t i) { return GetQuadrants(points[i + 1] - points[i], width); };
    for (uint32_t first = 0, last = 0; first + 1 < points.size(); first = last) {
      const uint8_t quadrants = getQuadrants(first);
      const size_t most = std::min<size_t>(first + LoopSection::kMostEdges, points.size() - 1);
      // A section has at least one edge, so the outer loop moves on. 40 edges that point the same
      // way become sections of 16, 16 and 8.
      for (last = first + 1; last < most && getQuadrants(last) == quadrants;) ++last;
      Box& box = sections.emplace_back(LoopSection{loop, first, last, quadrants, {}}).box;
      // Both ends are enough for the box, as the points between go in the same direction along
      // each axis but for the width; slack_ in CommonEdgeFinder makes up for that.
      box.SetFromCorners(points[first], points[last]);
    }
  }
  return sections;
}

// A search tree of single sections would cost more than to compare a few.
struct LoopSectionGroup {
  // Indices of sections, the last one exclusive.
  size_t first, last;
};

std::vector<LoopSectionGroup> GroupSections(const std::vector<LoopSection>& sections) {
  constexpr size_t kMostSections = 8;
  std::vector<LoopSectionGroup> groups;
  for (size_t i = 0; i < sections.size(); ++i) {
    // A group stays within one loop, so its sections follow each other and its box stays small.
    if (groups.empty() || sections[groups.back().first].loop != sections[i].loop ||
        i - groups.back().first == kMostSections) {
      groups.push_back({i, i});
    }
    groups.back().last = i + 1;
  }
  return groups;
}

// Whether the second edge runs back along the first one, for more than a few widths.
bool RunsBack(const Point& start, const Point& end, const Point& otherStart, const Point& otherEnd,
              double width) {
  const Point way = end - start;
  // This also turns away edges without length, so that the division below is by more than zero.
  if (way.Dot(otherEnd - otherStart) >= 0) return false;
  const double length = way.Length();
  const Point along = way / length;
  // Where the other one lies, from its end to its start, and how far aside.
  const double from = along.Dot(otherEnd - start), to = along.Dot(otherStart - start);
  // The stretch that both share, measured along the first edge. For (0, 0) to (10, 0) and (12, 0)
  // to (4, 0), from is 4 and to is 12, which leaves 4 to 10.
  const double low = std::max(0.0, from), high = std::min(length, to);
  if (high - low <= 4 * width) return false;
  const double asideFrom = along.Cross(otherEnd - start), asideTo = along.Cross(otherStart - start);
  // The distance aside changes linearly along the stretch, so two near ends mean that all between
  // is near too. As the edges are opposed, to is greater than from.
  const auto isNear = [&](double t) {
    return std::abs(std::lerp(asideFrom, asideTo, (t - from) / (to - from))) <= width;
  };
  return isNear(low) && isNear(high);
}

struct Edge {
  uint32_t loop, start;
};

// Finds the edges that run along each other.
class CommonEdgeFinder {
 public:
  CommonEdgeFinder(const Loops& loops, double width)
      : loops_(loops), width_(width), sections_(CutIntoSections(loops, width)) {}

  // Calls visit(edge, other) for each two of them, until it returns true.
  template <class Visit>
  void Run(const Visit& visit) const {
    const std::vector<LoopSectionGroup> groups = GroupSections(sections_);
    std::vector<Box> boxes(groups.size());
    for (size_t i = 0; i < groups.size(); ++i) {
      for (size_t k = groups[i].first; k < groups[i].last; ++k) boxes[i].Extend(sections_[k].box);
    }
    const krBoundingBoxesTree tree(boxes);
    bool isDone = false;
    for (size_t i = 0; i < groups.size() && !isDone; ++i) {
      for (size_t a = groups[i].first; a < groups[i].last && !isDone; ++a) {
        // A section needs no comparison with itself, as edges with the same quadrants do not run
        // back along each other for more than a few widths.
        for (size_t b = a + 1; b < groups[i].last && !isDone; ++b) {
          isDone = CompareSections(sections_[a], sections_[b], visit);
        }
      }
      // The callback cannot end the traversal; once isDone is set, further calls just do nothing.
      tree.TraversePairs(i, slack_, [&](size_t k) {
        for (size_t a = groups[i].first; a < groups[i].last && !isDone; ++a) {
          if (!kr2dBoundingBoxesOverlap(sections_[a].box, boxes[k], slack_)) continue;
          for (size_t b = groups[k].first; b < groups[k].last && !isDone; ++b) {
            isDone = CompareSections(sections_[a], sections_[b], visit);
          }
        }
      });
    }
  }

 private:
  // Along a diagonal that both sections follow the first one only goes on, and the second one only comes
  // back.
  template <class Visit>
  bool CompareSections(const LoopSection& a, const LoopSection& b, const Visit& visit) const {
    // For a pointing right (1001) and b pointing left (0110), the opposite of b is 1001 too, so
    // both bits are shared and the diagonal becomes (1, 1).
    const uint8_t shared = a.quadrants & GetOppositeQuadrants(b.quadrants);
    if (shared == 0 || !kr2dBoundingBoxesOverlap(a.box, b.box, slack_)) return false;
    const Point diagonal(shared & kRightQuadrants ? 1 : -1, shared & kUpperQuadrants ? 1 : -1);
    const krBoundaryLoop &first = loops_[a.loop], &second = loops_[b.loop];
    uint32_t end = b.last;
    // A sweep over both sections: a is read forwards and b backwards, so that both rise along the
    // diagonal. Edges of b that end before the current edge of a are left behind for good, which
    // spares comparing each with each.
    for (uint32_t m = a.first; m < a.last; ++m) {
      const double from = diagonal.Dot(first[m]) - slack_, to = diagonal.Dot(first[m + 1]) + slack_;
      while (end > b.first && diagonal.Dot(second[end - 1]) < from) --end;
      const Point way = first[m + 1] - first[m];
      // The cross products are distances times the length of the edge, so their squares compare
      // with the squared width times the squared length, without a root.
      const double limit = width_ * width_ * way.SquaredLength();
      double side = way.Cross(second[end] - first[m]);
      for (uint32_t n = end; n > b.first && diagonal.Dot(second[n]) <= to; --n) {
        // Nearly all edges have both ends clearly on the same side.
        const double before = side;
        // The start of this edge is the end of the one looked at next, so each point needs one
        // cross product per edge of a.
        side = way.Cross(second[n - 1] - first[m]);
        if (before * side > 0 && before * before > limit && side * side > limit) continue;
        if (!RunsBack(first[m], first[m + 1], second[n - 1], second[n], width_)) continue;
        if (visit(Edge{a.loop, m}, Edge{b.loop, n - 1})) return true;
      }
    }
    return false;
  }

  const Loops& loops_;
  const double width_;
  // An edge may point in a quadrant but for the width, and a section but for that of all its edges.
  const double slack_ = (LoopSection::kMostEdges + 1) * width_;
  const std::vector<LoopSection> sections_;
};

using Node = uint32_t;

// Cuts edges where others end beside them, and makes one of ends that meet.
class Network {
 public:
  // The closing point of a loop gets no node of its own: loops of 5 and 4 points get the nodes 0
  // to 3 and 4 to 6, and firstNodes_ holds 0, 4, 7.
  Network(const Loops& loops, double width) : loops_(loops), width_(width) {
    firstNodes_.push_back(0);
    for (const krBoundaryLoop& loop : loops) {
      firstNodes_.push_back(firstNodes_.back() + static_cast<Node>(std::max<size_t>(loop.size(), 1) - 1));
      if (!loop.empty()) points_.insert(points_.end(), loop.begin(), loop.end() - 1);
    }
    sets_ = misc::krDisjointSets(points_.size());
  }

  const Point& GetPoint(Node node) const { return points_[node]; }
  size_t GetNodeCount() const { return points_.size(); }

  // Expects a pair for which RunsBack holds. Both edges are then longer than four widths, so a
  // node can be within two widths of only one end, and PutOn never divides by zero.
  void Join(const Edge& a, const Edge& b) {
    for (const Node node : {GetStart(a), GetEnd(a)}) PutOn(b, node);
    for (const Node node : {GetStart(b), GetEnd(b)}) PutOn(a, node);
  }

  struct Link {
    Node from, to;
    friend auto operator<=>(const Link&, const Link&) = default;
  };
  // The pieces of all edges but those that are there in both directions.
  std::vector<Link> GetLinks() {
    // Cuts sort by edge and then by place, the order in which the loops below meet them, so one
    // pass over them is enough.
    std::sort(cuts_.begin(), cuts_.end());
    std::vector<Link> links;
    auto cut = cuts_.cbegin();
    for (uint32_t loop = 0; loop < loops_.size(); ++loop) {
      for (uint32_t i = 0; i + 1 < loops_[loop].size(); ++i) {
        const Edge edge{loop, i};
        Node from = FindRoot(GetStart(edge));
        const auto goOnTo = [&](Node node) {
          const Node to = FindRoot(node);
          // Pieces whose ends have become one node vanish here, and so do repeated cuts. An edge
          // from 0 to 1 with a cut at node 6 gives 0 to 6 and 6 to 1.
          if (to != from) links.push_back({from, to});
          from = to;
        };
        for (; cut != cuts_.cend() && cut->edge == GetStart(edge); ++cut) goOnTo(cut->node);
        goOnTo(GetEnd(edge));
      }
    }
    return RemoveOpposites(std::move(links));
  }

 private:
  struct Cut {
    Node edge;  // its start
    double place;
    Node node;
    friend auto operator<=>(const Cut&, const Cut&) = default;
  };

  Node GetStart(const Edge& edge) const { return firstNodes_[edge.loop] + edge.start; }
  Node GetEnd(const Edge& edge) const {
    const bool isLast = edge.start + 2 == loops_[edge.loop].size();
    return isLast ? firstNodes_[edge.loop] : GetStart(edge) + 1;
  }
  Node FindRoot(Node node) { return static_cast<Node>(sets_.Find(node)); }

  void PutOn(const Edge& edge, Node node) {
    const Point &p = points_[node], &start = points_[GetStart(edge)], &end = points_[GetEnd(edge)];
    for (const Node other : {GetStart(edge), GetEnd(edge)}) {
      // Near an end the node becomes one with it; a cut there would leave a tiny piece.
      if (SquaredDistance(p, points_[other]) > 4 * width_ * width_) continue;
      return sets_.Join(node, other);
    }
    const Point way = end - start;
    const double place = way.Dot(p - start) / way.SquaredLength();
    // A node before or behind the edge lies outside the common stretch and cuts nothing.
    if (place > 0 && place < 1) cuts_.push_back({GetStart(edge), place, node});
  }

  // Links between the same two nodes cancel in pairs: three from 2 to 5 and one back leave two
  // from 2 to 5, and equal numbers leave none. Each pair takes one link in and one out at both
  // nodes, so as many still arrive at a node as leave it.
  static std::vector<Link> RemoveOpposites(std::vector<Link> links) {
    const auto getEnds = [](const Link& link) { return std::minmax(link.from, link.to); };
    std::sort(links.begin(), links.end(), [&](const Link& a, const Link& b) {
      return std::pair(getEnds(a), a.from) < std::pair(getEnds(b), b.from);
    });
    std::vector<Link> result;
    for (auto first = links.begin(); first != links.end();) {
      const auto last = std::find_if(first, links.end(),
                                     [&](const Link& link) { return getEnds(link) != getEnds(*first); });
      // One direction stands before the other.
      const auto turn = std::find_if(first, last, [&](const Link& link) { return link.from != first->from; });
      const ptrdiff_t more = (turn - first) - (last - turn);
      result.insert(result.end(), std::abs(more), more > 0 ? *first : *(last - 1));
      first = last;
    }
    return result;
  }

  const Loops& loops_;
  const double width_;
  std::vector<Node> firstNodes_;  // of each loop
  std::vector<Point> points_;
  misc::krDisjointSets sets_{0};  // of nodes that are one
  std::vector<Cut> cuts_;
};

// Follows links with the region on the left.
class LinkTracer {
 public:
  explicit LinkTracer(Network& network)
      : network_(network), links_(network.GetLinks()), places_(network.GetNodeCount(), kNone) {
    // FindNext relies on this order to find the links that leave a node side by side.
    std::sort(links_.begin(), links_.end());
    isDone_.resize(links_.size());
  }

  std::vector<std::vector<Point>> Run() {
    for (size_t first = 0; first < links_.size(); ++first) {
      // As arrivals and departures balance at each node, the path can only run out of links at the
      // node where it began.
      for (size_t link = first; link != kNone && !isDone_[link]; link = FindNext(links_[link])) {
        isDone_[link] = true;
        Visit(links_[link].from);
        path_.push_back(links_[link].from);
      }
      if (path_.empty()) continue;
      // The last loop is still open, as its closing node has not been visited again. The visit
      // also marks that node anew, which must be undone before the next path.
      Visit(links_[first].from);
      places_[links_[first].from] = kNone;
    }
    return std::move(loops_);
  }

 private:
  static constexpr size_t kNone = static_cast<size_t>(-1);

  // A path that comes back to a node has closed a loop.
  void Visit(Node node) {
    if (places_[node] != kNone) {
      const auto first = path_.begin() + static_cast<ptrdiff_t>(places_[node]);
      if (path_.end() - first > 2) {
        std::vector<Point>& loop = loops_.emplace_back();
        for (auto i = first; i != path_.end(); ++i) loop.push_back(network_.GetPoint(*i));
        loop.push_back(Point(loop.front()));
      }
      // Nodes of the closed loop leave the path, while what came before it stays and goes on from
      // this node.
      for (auto i = first; i != path_.end(); ++i) places_[*i] = kNone;
      path_.erase(first, path_.end());
    }
    places_[node] = path_.size();
  }

  // Clockwise from the way back, so that the region between both belongs to the loop.
  size_t FindNext(const Network::Link& link) const {
    const Point at = network_.GetPoint(link.to), back = network_.GetPoint(link.from) - at;
    size_t best = kNone;
    double smallest = 0;
    const auto first = std::lower_bound(links_.begin(), links_.end(), Network::Link{link.to, 0});
    for (auto i = first; i != links_.end() && i->from == link.to; ++i) {
      const auto next = static_cast<size_t>(i - links_.begin());
      if (isDone_[next]) continue;
      const Point way = network_.GetPoint(i->to) - at;
      // Coming from the west, a way north gives 90 degrees, east 180 and south 270, so the
      // leftmost turn wins. The way straight back gives 0, which the next line makes a full turn,
      // the last choice.
      double angle = std::atan2(way.Cross(back), way.Dot(back));
      if (angle <= 0) angle += 2 * M_PI;
      if (best == kNone || angle < smallest) std::tie(best, smallest) = std::pair(next, angle);
    }
    return best;
  }

  Network& network_;
  std::vector<Network::Link> links_;
  std::vector<bool> isDone_;
  std::vector<Node> path_;
  std::vector<size_t> places_;  // of each node on the path
  std::vector<std::vector<Point>> loops_;
};

}  // namespace

bool HaveCommonEdges(const Loops& loops, double width) {
  bool isFound = false;
  CommonEdgeFinder(loops, width).Run([&](const Edge&, const Edge&) { return isFound = true; });
  return isFound;
}

std::vector<std::vector<Point>> RemoveCommonEdges(const Loops& loops, double width) {
  Network network(loops, width);
  // The visitor returns false, so that all pairs reach the network before it is traced.
  CommonEdgeFinder(loops, width).Run([&](const Edge& a, const Edge& b) { return network.Join(a, b), false; });
  std::vector<std::vector<Point>> result = LinkTracer(network).Run();
  std::erase_if(result, [width](const std::vector<Point>& loop) {
    double area = 0, length = 0;
    for (size_t i = 1; i < loop.size(); ++i) {
      // Measured from the first point, which keeps the products small for loops far from the
      // origin.
      area += (loop[i - 1] - loop[0]).Cross(loop[i] - loop[0]) / 2;
      length += Distance(loop[i - 1], loop[i]);
    }
    // A long strip has about twice its length as boundary, so it goes if it is up to about two
    // widths wide. With a width of 0.1, a 10 by 0.1 strip has area 1 against 2.02 and is dropped.
    return std::abs(area) <= width * length;
  });
  return result;
}

}  // namespace cadcam
