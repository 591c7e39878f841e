// Closed paths that are cut where they meet, so that they have nothing but nodes in common.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mathdef/krtpoint.h"

namespace cadcam {

using krClosedPath = std::span<const krTPoint2d<double>>;

// Paths may cross, touch, overlap and repeat in any way, also themselves. Where they come as near to each
// other as the width they count as touching, and their points move by up to twice as much to do so. What they
// run along together consists of the same links then. All other points stay where they are, bit for bit.
class krPathNetwork {
 public:
  using Point = krTPoint2d<double>;
  using Node = uint32_t;
  // A place on a path: where it comes to a node, and which edge it leaves it on. Edges are numbered through
  // all the paths given; both parts of one that was cut have its number.
  struct Stop {
    Node node;
    uint32_t edge;
  };

  // Paths end with their first point.
  krPathNetwork(const std::vector<krClosedPath>& paths, double width);

  size_t GetPathCount() const { return starts_.size() - 1; }
  // A path ends with its first node. It starts at a joint if it has one, else where it did. Without a length
  // it is empty.
  uint32_t GetStart(size_t path) const { return starts_[path]; }
  uint32_t GetEnd(size_t path) const { return starts_[path + 1]; }
  const Stop& GetStop(uint32_t place) const { return stops_[place]; }
  const Point& GetPoint(uint32_t place) const { return points_[stops_[place].node]; }

  // Whether paths come to the node more than once.
  bool IsJoint(uint32_t place) const { return isJoint_[stops_[place].node]; }

 private:
  struct Contacts;
  class ContactFinder;

  bool Connect(Contacts contacts);
  std::vector<Node> JoinNodes(Contacts& contacts, bool& isMoved) const;
  void AddCrossings(Contacts& contacts, bool& isMoved);
  void FindJoints();

  const double width_;
  std::vector<Point> points_;     // of the nodes
  std::vector<Stop> stops_;       // of all paths
  std::vector<uint32_t> starts_;  // of each path among the stops, and their end
  std::vector<bool> isJoint_;     // of the nodes
};

}  // namespace cadcam
