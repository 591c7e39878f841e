/*
 * Cuts a triangle mesh by a row of parallel planes and returns the outlines as polylines. Each
 * vertex is first placed among the planes, and this placing alone decides which edges are crossed.
 * One pass over the triangles then gives the planes their segments, which are linked at shared
 * edges into chains of points. Slice joins loose ends of the chains if a gap tolerance is set, and
 * only then makes polylines of them.
 */
#include "meshtools/krmeshgapbyplaneslicefixer.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krindextable.h"
#include "meshtools/cutmeshbyplanes.h"

namespace meshtools {
namespace {

using Point = krMeshGapByPlaneSliceFixer::Point;
using Section = krMeshGapByPlaneSliceFixer::Section;
using Mesh = cadcam::krTMesh<double>;

// The planes normal * p = offset + i * distance for 0 <= i < count. With a negative distance they follow each
// other downwards, and each cuts as it would in the other order.
class PlaneSet {
 public:
  // A single plane gets the distance 1, so the given one may be 0 there and its sign has no
  // effect.
  PlaneSet(const Mesh& mesh, const Point& normal, const Point& point, double distance, uint32_t count)
      : offset_(normal.Dot(point)), distance_(count > 1 ? distance : 1), count_(count) {
    for (const Point& vertex : mesh.GetPoints()) {
      heights_.push_back(normal.Dot(vertex));
      slabs_.push_back(FindSlab(heights_.back()));
    }
  }

  double GetOffset(uint32_t plane) const { return offset_ + plane * distance_; }
  double GetHeight(uint32_t vertex) const { return heights_[vertex]; }
  // The first plane that the vertex doesn't lie beyond, or the number of planes. All decisions come from
  // here.
  uint32_t GetSlab(uint32_t vertex) const { return slabs_[vertex]; }
  bool RunsDown() const { return distance_ < 0; }

 private:
  // A vertex in a plane counts as below it, whichever way the planes run. With five planes from
  // offset 0 and distance 1, height 2.5 gives slab 3 and height 2 gives slab 2. With distance -1,
  // height -2 gives slab 3, since it lies beyond plane 2 as well.
  uint32_t FindSlab(double height) const {
    const double place = std::ceil((height - offset_) / distance_);
    // The division can round differently from GetOffset, so this is a first guess that the loops
    // move until it agrees with the comparison. Clamping comes first because a double outside the
    // range of uint32_t can't be cast.
    auto slab = static_cast<uint32_t>(std::clamp<double>(place, 0, count_));
    const auto isBeyond = [&](uint32_t plane) { return (height > GetOffset(plane)) != RunsDown(); };
    while (slab > 0 && !isBeyond(slab - 1)) --slab;
    while (slab < count_ && isBeyond(slab)) ++slab;
    return slab;
  }

  double offset_, distance_;
  uint32_t count_;
  std::vector<double> heights_;
  std::vector<uint32_t> slabs_;
};

// An edge that goes through a plane: the vertex that isn't beyond it, and the one that is.
struct CrossedEdge {
  uint32_t low, high;
  friend bool operator==(const CrossedEdge&, const CrossedEdge&) = default;
};
// Of a triangle with its corners counter-clockwise, one edge rises through the plane and one falls.
struct Segment {
  CrossedEdge rising, falling;
};

std::vector<std::vector<Segment>> CrossTriangles(const Mesh& mesh, const PlaneSet& planes, uint32_t count) {
  std::vector<std::vector<Segment>> segments(count);
  for (const auto& triangle : mesh.GetTriangles()) {
    const auto& v = triangle.vertices;
    cadcam::RequireCorners(v, mesh.GetPoints().size());
    const uint32_t slabs[] = {planes.GetSlab(v[0]), planes.GetSlab(v[1]), planes.GetSlab(v[2])};
    const auto [first, last] = std::minmax({slabs[0], slabs[1], slabs[2]});
    // Slabs 0, 2 and 1 give one segment in plane 0 and one in plane 1. Three equal slabs give
    // none.
    for (uint32_t plane = first; plane < last; ++plane) {
      Segment& segment = segments[plane].emplace_back();
      for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3;
        if (slabs[i] <= plane && slabs[j] > plane) segment.rising = {v[i], v[j]};
        if (slabs[i] > plane && slabs[j] <= plane) segment.falling = {v[j], v[i]};
      }
      // Beyond means lower when the planes run down, so the edges change roles to keep the
      // direction of the lines.
      if (planes.RunsDown()) std::swap(segment.rising, segment.falling);
    }
  }
  return segments;
}

// Joins the segments where they end on the same edge. A third triangle at an edge starts another line.
class SegmentJoiner {
 public:
  SegmentJoiner(const Mesh& mesh, const PlaneSet& planes) : mesh_(mesh), planes_(planes) {}

  // Each segment runs from its falling to its rising edge. A neighbour with the same orientation
  // passes the shared edge the other way, so the rising point of one is the falling point of the
  // other.
  std::vector<krLinkedPoint> Join(uint32_t plane, const std::vector<Segment>& segments) {
    table_.Clear();
    crossings_.clear();
    points_.clear();
    for (const Segment& segment : segments) {
      const uint32_t rising = FindPoint(plane, segment.rising, &krLinkedPoint::previous);
      const uint32_t falling = FindPoint(plane, segment.falling, &krLinkedPoint::next);
      points_[rising].previous = falling;
      points_[falling].next = rising;
    }
    return std::move(points_);
  }

 private:
  // Reuses a point on this edge only if the side to be linked is still free, so no link is
  // overwritten. points_ and crossings_ must grow together, since the table's indices apply to
  // both.
  uint32_t FindPoint(uint32_t plane, const CrossedEdge& crossing, uint32_t krLinkedPoint::* freeSide) {
    const auto added = static_cast<uint32_t>(points_.size());
    const uint32_t hash = cadcam::krIndexTable::Hash({crossing.low, crossing.high});
    const uint32_t found = table_.FindOrInsert(
        hash, added, [&](uint32_t i) { return crossings_[i] == crossing && points_[i].*freeSide == kNone; });
    if (found == added) {
      crossings_.push_back(crossing);
      points_.push_back({GetCutPoint(plane, crossing)});
    }
    return found;
  }

  Point GetCutPoint(uint32_t plane, const CrossedEdge& crossing) const {
    const Point &low = mesh_.GetPoints()[crossing.low], &high = mesh_.GetPoints()[crossing.high];
    const double start = planes_.GetHeight(crossing.low);
    // The two heights lie on different sides of the plane, so the divisor isn't 0. Heights 1 and 5
    // with the plane at 2 give 0.25.
    const double part = (planes_.GetOffset(plane) - start) / (planes_.GetHeight(crossing.high) - start);
    return low + (high - low) * part;
  }

  const Mesh& mesh_;
  const PlaneSet& planes_;
  cadcam::krIndexTable table_;
  std::vector<CrossedEdge> crossings_;  // of the points
  std::vector<krLinkedPoint> points_;
};

Section ToPolyLines(const std::vector<krLinkedPoint>& points) {
  Section section;
  for (const std::vector<uint32_t>& indices : CollectLines(points)) {
    cadcam::kr3dPolyLine<double> line;
    for (const uint32_t i : indices) line.AddPoint(points[i].point);
    if (line.GetPoints().size() < 2) continue;  // the mesh only touches the plane here
    // A repeated index marks a closed line; two separate points in the same place don't.
    if (indices.size() > 1 && indices.front() == indices.back()) line.Close();
    section.push_back(std::move(line));
  }
  return section;
}

}  // namespace

// Calls take once for each plane, in ascending order. It may change the points, which aren't used
// afterwards.
void CutMeshByPlanes(const Mesh& mesh, const Point& normal, const Point& point, double distance,
                     uint32_t count, const std::function<void(uint32_t, std::vector<krLinkedPoint>&)>& take) {
  const PlaneSet planes(mesh, normal, point, distance, count);
  const auto segments = CrossTriangles(mesh, planes, count);
  SegmentJoiner joiner(mesh, planes);
  for (uint32_t i = 0; i < count; ++i) {
    std::vector<krLinkedPoint> points = joiner.Join(i, segments[i]);
    take(i, points);
  }
}

std::vector<Section> krMeshGapByPlaneSliceFixer::Slice(const Mesh& mesh, const Point& normal,
                                                       const Point& point,
                                                       const krPlaneSliceOptions& options) {
  if (std::abs(options.planeDist) <= 1e-12 && options.planeCount > 1) {
    throw misc::krException(0, L"meshtools::krMeshGapByPlaneSliceFixer::Slice: planeDist can't be 0");
  }
  std::vector<Section> sections(options.planeCount);
  const auto finish = [&](uint32_t i, std::vector<krLinkedPoint>& points) {
    if (options.gapTolerance > 0) JoinLineEnds(points, options.gapTolerance, options.keepDirection);
    sections[i] = ToPolyLines(points);
    if (options.progress) options.progress->SetFraction((i + 1.0) / options.planeCount);
  };
  CutMeshByPlanes(mesh, normal, point, options.planeDist, options.planeCount, finish);
  return sections;
}

}  // namespace meshtools
