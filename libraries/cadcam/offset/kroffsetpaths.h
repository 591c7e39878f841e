// Raw offsets of the curves of a graph, and what of them lies far enough from all curves.
#pragma once

#include <array>
#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <vector>

#include "cadcam/offset/kr2dcontouroffsetgraph.h"

namespace cadcam {

inline constexpr uint32_t kNoVertex = static_cast<uint32_t>(-1);

// A piece of a raw offset: the offset of a curve, or of the join around a vertex.
struct kr2dContourGraphOffsetGeometry {
  krMonotoneCurve geometry;
  size_t curve;  // the one that was offset, or in front of the join
  bool isJoin;
  // The vertices of the graph where the path goes on from the ends of the piece; kNoVertex where the next
  // piece starts elsewhere, as it does in a narrow corner.
  std::array<uint32_t, 2> vertices;
};

// A set of intervals (krparameterintervals.h) of chord positions; there is seldom more than one.
using krChordIntervals = boost::container::small_vector<double, 2>;

// Consecutive pieces; a closed path goes on from the last to the first.
struct krOffsetPath {
  std::vector<kr2dContourGraphOffsetGeometry> pieces;
  bool isClosed;
  // One of the vertices that the path goes round if these curves enclose nothing, as they go out and come
  // back the same way; otherwise kNoVertex.
  uint32_t flatLoopVertex;
};

// Offsets to the left, as if a disc rolled along each chain of the given half-edges. Around vertices where
// the path turns to the right, and around open ends, it is joined by arcs. Arcs that shrink to nothing are
// missing.
std::vector<krOffsetPath> GetOffsetPaths(const kr2dContourOffsetGraph& graph,
                                         const std::vector<bool>& halfEdges, double distance,
                                         double tolerance);
// The clockwise circle around a lone vertex.
krOffsetPath MakePointCircle(const kr2dContourOffsetGraph& graph, uint32_t vertex, double distance);

// For each piece of the paths, in order, the chord positions that keep the distance from the curves of the
// graph and from the lone vertices.
std::vector<krChordIntervals> FindClearPositions(const kr2dContourOffsetGraph& graph,
                                                 const std::vector<uint32_t>& loneVertices,
                                                 const std::vector<krOffsetPath>& paths, double distance,
                                                 double scale);

}  // namespace cadcam
