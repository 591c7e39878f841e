#include "cadcam/planar/krpathnetwork.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <tuple>
#include <utility>

#include "cadcam/planar/quadrants.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/krexception.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {
namespace {

using Point = krPathNetwork::Point;
using Node = krPathNetwork::Node;
using Box = kr2dBoundingBox<double>;

// Edges that follow each other and all point in the same quadrant: they never meet.
struct Section {
  static constexpr uint32_t kMostEdges = 16;
  uint32_t first, last;  // places
  Box box;
};

// A search tree of single sections would cost more than to compare a few.
struct Group {
  static constexpr uint32_t kMostSections = 8;
  uint32_t first, last;  // sections
  Box box;
};

}  // namespace

struct krPathNetwork::Contacts {
  struct Join {
    Node later, earlier;
    double distance;
  };
  // Where an edge, given by its place, has to pass a node.
  struct Cut {
    uint32_t edge;
    double share;  // of the edge before it
    Node node;
    friend bool operator<(const Cut& a, const Cut& b) {
      return std::tie(a.edge, a.share, a.node) < std::tie(b.edge, b.share, b.node);
    }
  };
  struct Crossing {
    uint32_t edges[2];
    double shares[2];
    Point point;
  };
  std::vector<Join> joins;
  std::vector<Cut> cuts;
  std::vector<Crossing> crossings;
  double farthestCut = 0;  // of a node from the edge
  bool isNarrow = false;   // whether edges cross at a narrow angle

  void Append(const Contacts& other) {
    joins.insert(joins.end(), other.joins.begin(), other.joins.end());
    cuts.insert(cuts.end(), other.cuts.begin(), other.cuts.end());
    crossings.insert(crossings.end(), other.crossings.begin(), other.crossings.end());
    farthestCut = std::max(farthestCut, other.farthestCut);
    isNarrow |= other.isNarrow;
  }
  bool IsEmpty() const { return joins.empty() && cuts.empty() && crossings.empty(); }
};

class krPathNetwork::ContactFinder {
 public:
  // Nodes keep twice the width between them, and cut edges that are nearer than the width. So the parts of an
  // edge are shorter than it was, and cutting comes to an end.
  explicit ContactFinder(const krPathNetwork& network)
      : network_(network), width_(network.width_), joinWidth_(2 * network.width_) {
    for (size_t path = 0; path < network.GetPathCount(); ++path) AddSections(path);
  }

  Contacts Run() const {
    std::vector<Box> boxes;
    boxes.reserve(groups_.size());
    for (const Group& group : groups_) boxes.push_back(group.box);
    const krBoundingBoxesTree tree(boxes);
    constexpr size_t kGroupsATime = 256;
    std::vector<Contacts> found((groups_.size() + kGroupsATime - 1) / kGroupsATime);
    misc::krParallelForEach(
        {.chunkSize = 1, .enabled = found.size() > 1}, found, [&](auto& own, size_t part) {
          const size_t first = part * kGroupsATime, last = std::min(first + kGroupsATime, groups_.size());
          for (size_t i = first; i < last; ++i) {
            CompareWithin(groups_[i], own);
            tree.TraversePairs(i, joinWidth_, [&](size_t k) { Compare(groups_[i], groups_[k], own); });
          }
        });
    Contacts all;
    for (const Contacts& part : found) all.Append(part);
    return all;
  }

 private:
  void AddSections(size_t path) {
    const uint32_t end = network_.GetEnd(path);
    uint32_t place = network_.GetStart(path);
    for (uint32_t count = 0; place + 1 < end; ++count) {
      Section section{place, place, Box(network_.GetPoint(place), network_.GetPoint(place))};
      uint8_t quadrants = 0b1111;
      while (section.last + 1 < end && section.last - place < Section::kMostEdges) {
        quadrants &= GetQuadrants(network_.GetPoint(section.last + 1) - network_.GetPoint(section.last));
        if (quadrants == 0) break;
        ++section.last;
      }
      section.box.Extend(network_.GetPoint(section.last));
      const auto number = static_cast<uint32_t>(sections_.size());
      if (count % Group::kMostSections == 0) groups_.push_back({number, number, {}});
      groups_.back().last = number + 1;
      groups_.back().box.Extend(section.box);
      place = section.last;
      sections_.push_back(section);
    }
  }

  void CompareWithin(const Group& group, Contacts& contacts) const {
    for (uint32_t a = group.first; a < group.last; ++a) {
      for (uint32_t b = a + 1; b < group.last; ++b) Compare(sections_[a], sections_[b], contacts);
    }
  }
  void Compare(const Group& first, const Group& second, Contacts& contacts) const {
    for (uint32_t a = first.first; a < first.last; ++a) {
      if (!kr2dBoundingBoxesOverlap(sections_[a].box, second.box, joinWidth_)) continue;
      for (uint32_t b = second.first; b < second.last; ++b) Compare(sections_[a], sections_[b], contacts);
    }
  }

  void Compare(const Section& a, const Section& b, Contacts& contacts) const {
    if (!kr2dBoundingBoxesOverlap(a.box, b.box, joinWidth_)) return;
    for (uint32_t m = a.first; m < a.last; ++m) {
      const Point &start = network_.GetPoint(m), &end = network_.GetPoint(m + 1);
      Box box;
      box.SetFromCorners(start, end);
      if (!kr2dBoundingBoxesOverlap(box, b.box, joinWidth_)) continue;
      box.Inflate(joinWidth_);
      const Point way = end - start;
      const double limit = joinWidth_ * joinWidth_ * way.SquaredLength();
      double side = way.Cross(network_.GetPoint(b.first) - start);
      for (uint32_t n = b.first; n < b.last; ++n) {
        const Point &from = network_.GetPoint(n), &to = network_.GetPoint(n + 1);
        // Nearly all edges have both ends clearly on the same side.
        const double before = side;
        side = way.Cross(to - start);
        if (before * side > 0 && before * before > limit && side * side > limit) continue;
        if (std::max(from.x, to.x) < box.min.x || std::min(from.x, to.x) > box.max.x ||
            std::max(from.y, to.y) < box.min.y || std::min(from.y, to.y) > box.max.y) {
          continue;
        }
        CompareEdges(m, n, before, side, contacts);
      }
    }
  }

  // The sides are those of the ends of the second edge, seen from the first one.
  void CompareEdges(uint32_t m, uint32_t n, double sideOfStart, double sideOfEnd, Contacts& contacts) const {
    const Point &start = network_.GetPoint(m), &from = network_.GetPoint(n);
    const Point way = network_.GetPoint(m + 1) - start, otherWay = network_.GetPoint(n + 1) - from;
    const double sides[] = {otherWay.Cross(start - from), otherWay.Cross(network_.GetPoint(m + 1) - from)};
    const double limit = joinWidth_ * joinWidth_ * otherWay.SquaredLength();
    if (sides[0] * sides[1] > 0 && sides[0] * sides[0] > limit && sides[1] * sides[1] > limit) return;
    bool isMet = false;
    for (const uint32_t place : {n, n + 1}) isMet |= PutOn(m, place, contacts);
    for (const uint32_t place : {m, m + 1}) isMet |= PutOn(n, place, contacts);
    // Edges that cross without it have all their ends farther than the width from the other's line. What
    // seems to cross nearer lies in line.
    const auto isAcross = [this](double before, double after, const Point& line) {
      const double least = width_ / 2 * line.Length();
      return std::min(before, after) < -least && std::max(before, after) > least;
    };
    if (isMet || !isAcross(sideOfStart, sideOfEnd, way) || !isAcross(sides[0], sides[1], otherWay)) return;
    // A third edge may run along one of the two, up to a thousandth of the width beside it, and cross the
    // other one in a place of its own. Connect notices if that is near; at a narrow angle it may be far away.
    contacts.isNarrow |= std::abs(way.Cross(otherWay)) < 0.02 * way.Length() * otherWay.Length();
    const double share = sides[0] / (sides[0] - sides[1]);
    contacts.crossings.push_back(
        {{m, n}, {share, sideOfStart / (sideOfStart - sideOfEnd)}, start + way * share});
  }

  // Whether the edge comes to the node at the place.
  bool PutOn(uint32_t edge, uint32_t place, Contacts& contacts) const {
    const Node node = network_.stops_[place].node;
    const Node ends[] = {network_.stops_[edge].node, network_.stops_[edge + 1].node};
    if (node == ends[0] || node == ends[1]) return true;
    const Point &p = network_.points_[node], &start = network_.points_[ends[0]],
                &end = network_.points_[ends[1]];
    bool isNear = false;
    for (const Node other : ends) {
      const double squared = SquaredDistance(p, network_.points_[other]);
      if (squared > joinWidth_ * joinWidth_) continue;
      contacts.joins.push_back({std::max(node, other), std::min(node, other), std::sqrt(squared)});
      isNear = true;
    }
    if (isNear) return true;
    const Point way = end - start;
    const double squaredLength = way.SquaredLength(), share = way.Dot(p - start) / squaredLength;
    const double aside = way.Cross(p - start) / std::sqrt(squaredLength);
    if (!(share > 0 && share < 1 && std::abs(aside) <= width_)) return false;
    contacts.cuts.push_back({edge, share, node});
    contacts.farthestCut = std::max(contacts.farthestCut, std::abs(aside));
    return true;
  }

  const krPathNetwork& network_;
  const double width_, joinWidth_;
  std::vector<Section> sections_;
  std::vector<Group> groups_;
};

krPathNetwork::krPathNetwork(const std::vector<krClosedPath>& paths, double width) : width_(width) {
  size_t count = 0;
  for (const krClosedPath& path : paths) count += path.size();
  if (count > std::numeric_limits<uint32_t>::max() / 4)
    throw misc::krException(0, L"There are too many points.");
  os::ReserveLarge(points_, count + count / 8);  // with room for crossings
  stops_.reserve(count);
  starts_.push_back(0);
  uint32_t edge = 0;
  for (const krClosedPath& path : paths) {
    const auto first = static_cast<Node>(points_.size());
    for (size_t i = 0; i + 1 < path.size(); ++i, ++edge) {
      if (path[i] == path[i + 1]) continue;
      stops_.push_back({static_cast<Node>(points_.size()), edge});
      points_.push_back(path[i]);
    }
    if (points_.size() > first) stops_.push_back({first, edge});
    starts_.push_back(static_cast<uint32_t>(stops_.size()));
  }
  // Where something moved, it may have come near to others.
  constexpr int kMostRounds = 100;
  for (int round = 0; round < kMostRounds; ++round) {
    if (!Connect(ContactFinder(*this).Run())) break;
  }
  FindJoints();
}

// The node that each one becomes. Those that stay keep the width between them, and none moves farther,
// however many lie side by side.
std::vector<Node> krPathNetwork::JoinNodes(Contacts& contacts, bool& isMoved) const {
  std::vector<Node> nodes;
  auto& joins = contacts.joins;
  if (joins.empty()) return nodes;
  nodes.resize(points_.size());
  std::iota(nodes.begin(), nodes.end(), 0);
  std::sort(joins.begin(), joins.end(), [](const auto& a, const auto& b) {
    return std::tie(a.later, a.distance, a.earlier) < std::tie(b.later, b.distance, b.earlier);
  });
  for (const auto& [later, earlier, distance] : joins) {
    if (nodes[later] != later) continue;
    const bool isKept = nodes[earlier] == earlier;
    if (isKept) nodes[later] = earlier;
    isMoved |= !isKept || distance > 1e-3 * width_;
  }
  return nodes;
}

// Where many edges run through one point, each two of them cross there. They find the node in a table by its
// cell, of which the last one to come takes the slot: what misses its node is joined to it in the next round.
void krPathNetwork::AddCrossings(Contacts& contacts, bool& isMoved) {
  if (contacts.crossings.empty()) return;
  const auto firstCrossing = static_cast<Node>(points_.size());
  const int bits = std::bit_width(contacts.crossings.size());
  std::vector<Node> slots(size_t{1} << bits, 0);
  contacts.cuts.reserve(contacts.cuts.size() + 2 * contacts.crossings.size());
  for (const auto& [edges, shares, point] : contacts.crossings) {
    const auto x = static_cast<uint64_t>(std::llround(point.x / width_)),
               y = static_cast<uint64_t>(std::llround(point.y / width_));
    Node& node = slots[(x * 0x9E3779B97F4A7C15 + y * 0xC2B2AE3D27D4EB4F) >> (64 - bits)];
    const double squared = SquaredDistance(points_[node], point);
    if (node < firstCrossing || squared > 4 * width_ * width_) {
      node = static_cast<Node>(points_.size());
      points_.push_back(point);
    } else {
      isMoved |= squared > 1e-6 * width_ * width_;
    }
    for (const int i : {0, 1}) contacts.cuts.push_back({edges[i], shares[i], node});
  }
}

// Whether the paths have to be compared again.
bool krPathNetwork::Connect(Contacts contacts) {
  if (contacts.IsEmpty()) return false;
  bool isMoved = contacts.farthestCut > 1e-3 * width_ || contacts.isNarrow;
  const std::vector<Node> nodes = JoinNodes(contacts, isMoved);
  const auto firstCrossing = static_cast<Node>(points_.size());
  AddCrossings(contacts, isMoved);
  std::sort(contacts.cuts.begin(), contacts.cuts.end());
  const auto getNode = [&](Node node) { return node < nodes.size() ? nodes[node] : node; };

  std::vector<Stop> stops;
  stops.reserve(stops_.size() + contacts.cuts.size());
  auto cut = contacts.cuts.cbegin();
  for (size_t path = 0; path < GetPathCount(); ++path) {
    const size_t first = stops.size();
    const auto add = [&](Node node, uint32_t edge) {
      if (stops.size() == first || stops.back().node != node) {
        // A crossing may lie near to another node.
        isMoved |= stops.size() > first && std::max(stops.back().node, node) >= firstCrossing &&
                   SquaredDistance(points_[stops.back().node], points_[node]) <= 4 * width_ * width_;
        stops.push_back({node, edge});
      } else {
        stops.back().edge = edge;
      }
    };
    for (uint32_t i = starts_[path]; i < starts_[path + 1]; ++i) {
      add(getNode(stops_[i].node), stops_[i].edge);
      for (; cut != contacts.cuts.cend() && cut->edge == i; ++cut) add(getNode(cut->node), stops_[i].edge);
    }
    if (stops.size() < first + 3) stops.resize(first);  // nothing but a point
    starts_[path] = static_cast<uint32_t>(first);
  }
  starts_.back() = static_cast<uint32_t>(stops.size());
  stops_ = std::move(stops);
  return isMoved;
}

void krPathNetwork::FindJoints() {
  std::vector<bool> isVisited(points_.size());
  isJoint_.resize(points_.size());
  for (size_t path = 0; path < GetPathCount(); ++path) {
    for (uint32_t i = starts_[path]; i + 1 < starts_[path + 1]; ++i) {
      const Node node = stops_[i].node;
      if (isVisited[node]) isJoint_[node] = true;
      isVisited[node] = true;
    }
  }
  for (size_t path = 0; path < GetPathCount(); ++path) {
    if (starts_[path] == starts_[path + 1]) continue;
    const auto first = stops_.begin() + starts_[path], last = stops_.begin() + starts_[path + 1] - 1;
    const auto joint = std::find_if(first, last, [&](const Stop& stop) { return isJoint_[stop.node]; });
    if (joint == last || joint == first) continue;
    std::rotate(first, joint, last);
    last->node = first->node;
  }
}

}  // namespace cadcam
