/*
 * Answers how high the polylines reach over a range of U, and lets cuts lower that height. The
 * constructor splits U at all points and given places into pieces with a straight top, and Build
 * puts a binary tree of maxima over them. Lower leaves the pieces as they are and records limits
 * in the nodes, so GetMaximum has to apply the limit of each node on its way back up.
 */
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

#include <algorithm>

TurnMillRadiusTree::TurnMillRadiusTree(const TurnMillPolylines& polylines, const std::vector<double>& places)
    : places_(places) {
  for (const auto& polyline : polylines)
    for (const auto& point : polyline.GetPoints()) places_.push_back(point.x);
  std::sort(places_.begin(), places_.end());
  places_.erase(std::unique(places_.begin(), places_.end()), places_.end());
  // A single place spans no piece; GetMaximum then returns 0 and Lower does nothing.
  if (places_.size() < 2) return;

  pieces_.resize(places_.size() - 1);
  for (const auto& polyline : polylines) {
    const auto& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      const auto [a, b] = std::minmax(points[i - 1], points[i]);
      const auto getRadius = [&a = a, &b = b](double u) {
        return u == b.x ? b.y : a.y + (b.y - a.y) * (u - a.x) / (b.x - a.x);
      };
      size_t piece = std::lower_bound(places_.begin(), places_.end(), a.x) - places_.begin();
      // Both ends of the segment are among the places, so it covers whole pieces, and a vertical
      // one covers none. Where lines from 2 to 6 and from 5 to 1 share a piece, it runs from 5 to
      // 6, on or above both.
      for (; places_[piece] < b.x; ++piece) {
        pieces_[piece].start = std::max(pieces_[piece].start, getRadius(places_[piece]));
        pieces_[piece].end = std::max(pieces_[piece].end, getRadius(places_[piece + 1]));
      }
    }
  }
  // The root is node 1 and the children of n are 2n and 2n + 1; four times the pieces has room for
  // all of them.
  nodes_.resize(4 * pieces_.size());
  Build(1, 0, pieces_.size());
}

double TurnMillRadiusTree::Build(size_t node, size_t first, size_t last) {
  if (last - first == 1) return nodes_[node].maximum = std::max(pieces_[first].start, pieces_[first].end);
  const size_t middle = (first + last) / 2;
  return nodes_[node].maximum = std::max(Build(2 * node, first, middle), Build(2 * node + 1, middle, last));
}

double TurnMillRadiusTree::GetMaximum(double from, double to) const {
  return pieces_.empty() ? 0 : GetMaximum(1, 0, pieces_.size(), std::min(from, to), std::max(from, to));
}

double TurnMillRadiusTree::GetMaximum(size_t node, size_t first, size_t last, double from, double to) const {
  const double start = places_[first], end = places_[last];
  // A tool that stands right at a wall is free: pieces that only touch the range don't count.
  const bool isPlace = from == to;
  if (isPlace ? to < start || end < from : to <= start || end <= from) return 0;
  if (from <= start && end <= to) return nodes_[node].maximum;
  if (last - first == 1) {
    const Piece& piece = pieces_[first];
    // The piece is straight, so its maximum lies at an end of the overlap. From 4 to 8 over U 0 to
    // 10, the range 5 to 20 gives 6 and 8, hence 8.
    const auto getRadius = [&](double u) {
      return piece.start + (piece.end - piece.start) * (std::clamp(u, start, end) - start) / (end - start);
    };
    return std::min(std::max(getRadius(from), getRadius(to)), nodes_[node].limit);
  }
  const size_t middle = (first + last) / 2;
  return std::min(std::max(GetMaximum(2 * node, first, middle, from, to),
                           GetMaximum(2 * node + 1, middle, last, from, to)),
                  nodes_[node].limit);
}

void TurnMillRadiusTree::Lower(double from, double to, double radius) {
  if (!pieces_.empty()) Lower(1, 0, pieces_.size(), std::min(from, to), std::max(from, to), radius);
}

void TurnMillRadiusTree::Lower(size_t node, size_t first, size_t last, double from, double to,
                               double radius) {
  Node& own = nodes_[node];
  if (to <= places_[first] || places_[last] <= from) return;
  if (from <= places_[first] && places_[last] <= to) {
    own.limit = std::min(own.limit, radius);
    own.maximum = std::min(own.maximum, radius);
    return;
  }
  if (last - first == 1) return;  // the cut doesn't cover the piece
  const size_t middle = (first + last) / 2;
  Lower(2 * node, first, middle, from, to, radius);
  Lower(2 * node + 1, middle, last, from, to, radius);
  // An earlier cut over the whole node is recorded only in its own limit, so the children's maxima
  // may be too high without it.
  own.maximum = std::min(std::max(nodes_[2 * node].maximum, nodes_[2 * node + 1].maximum), own.limit);
}
