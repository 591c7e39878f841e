#include "meshtools/revolved/edgeenvelope.h"

#include <algorithm>
#include <array>
#include <utility>

#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/mesh/pointbits.h"
#include "cadcam/spatial/requiremeasurable.h"

namespace meshtools {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using mathdef::krSegmentMap1d;
using Segments = krSegmentMap1d::krSegments;

// A piece of some mesh that one thread works on.
struct Block {
  const krTMesh<double>* mesh;
  size_t begin, end;
};

std::vector<Block> SplitIntoBlocks(const std::vector<const krTMesh<double>*>& meshes) {
  constexpr size_t kSize = 4096;
  std::vector<Block> blocks;
  for (const krTMesh<double>* mesh : meshes) {
    const size_t count = mesh->GetNumberOfTriangles();
    for (size_t begin = 0; begin < count; begin += kSize) {
      blocks.push_back({mesh, begin, std::min(begin + kSize, count)});
    }
  }
  return blocks;
}

constexpr uint64_t Mix(uint64_t value) {
  return value * 0x9E3779B97F4A7C15;
}

// Recognises most that was seen not long ago: triangles mostly stand near their neighbours.
template <class Item>
class Recent {
 public:
  bool Insert(uint64_t hash, const Item& item) {
    return std::exchange(items_[Mix(hash) >> (64 - kBits)], item) != item;
  }

 private:
  static constexpr int kBits = 12;
  std::vector<Item> items_ = std::vector<Item>(size_t{1} << kBits);
};

// Without the first place. The distance from the line between both ends has one extreme on the way, and at
// half the way at least half of it. What is narrower than the deviation is seen as a step anyway.
void FollowOn(const PlacedPoint& a, const PlacedPoint& b, const ToPlane& toPlane, double deviation,
              int halvings, std::vector<PlanePoint>& places) {
  const Point half = (a.point + b.point) / 2;
  const PlacedPoint middle{half, toPlane(half)};
  const auto isNarrow = [&](const PlanePoint& place) {
    return std::abs(place.x - a.place.x) <= deviation / 2;
  };
  if (halvings == 0 || (isNarrow(middle.place) && isNarrow(b.place)) ||
      cadcam::kr2dPolyLineUtils::DistanceToSegment(middle.place, a.place, b.place) <= deviation / 2) {
    places.push_back(b.place);
    return;
  }
  FollowOn(a, middle, toPlane, deviation, halvings - 1, places);
  FollowOn(middle, b, toPlane, deviation, halvings - 1, places);
}

// Whether another edge of the triangle has the same ends in the plane and bends less: where rings of a body
// of revolution are joined, each second edge crosses from one meridian to the next.
bool HidesBehind(const PlacedPoint& a, const PlacedPoint& b, const PlacedPoint& other) {
  const double length = (b.point - a.point).SquaredLength();
  return (other.place == a.place && (b.point - other.point).SquaredLength() < length) ||
         (other.place == b.place && (a.point - other.point).SquaredLength() < length);
}

Segments GetEdges(const Block& block, const ToPlane& toPlane, double deviation) {
  const std::vector<Point>& points = block.mesh->GetPoints();
  const auto& triangles = block.mesh->GetTriangles();
  Segments segments;
  segments.reserve(2 * (block.end - block.begin));
  Recent<uint64_t> recent;  // no edge joins point 0 with itself
  // The edges of turned surfaces come to lie on each other.
  Recent<std::pair<PlanePoint, PlanePoint>> recentPlaces;
  std::vector<PlanePoint> places;
  for (size_t i = block.begin; i < block.end; ++i) {
    PlacedPoint corners[3];
    const uint32_t(&vertices)[3] = triangles[i].vertices;
    for (int k = 0; k < 3; ++k) {
      cadcam::RequirePoint(vertices[k], points.size());
      const Point& point = points[vertices[k]];
      cadcam::RequireMeasurable(point);
      corners[k] = {point, toPlane(point)};
    }
    for (const auto& [a, b, c] : {std::array{0, 1, 2}, {0, 2, 1}, {1, 2, 0}}) {
      const auto& [first, last] = std::minmax(vertices[a], vertices[b]);
      if (first == last || HidesBehind(corners[a], corners[b], corners[c])) continue;
      const uint64_t edge = uint64_t{first} << 32 | last;
      if (!recent.Insert(edge, edge)) continue;
      FollowEdge(corners[a], corners[b], toPlane, deviation, places);
      for (size_t k = 1; k < places.size(); ++k) {
        const auto& [from, to] = std::minmax(places[k - 1], places[k]);
        const uint64_t hash = cadcam::GetBits(from.x) ^ Mix(cadcam::GetBits(to.x));
        if (recentPlaces.Insert(hash, {from, to})) AddSegment(segments, from, to);
      }
    }
  }
  return segments;
}

}  // namespace

void AddSegment(Segments& segments, const PlanePoint& a, const PlanePoint& b) {
  if (a.x == b.x) return;
  const auto& [from, to] = std::minmax(a, b);
  segments.push_back(
      {from.x, from.y, to.x, to.y, (to.y - from.y) / (to.x - from.x), krSegmentMap1d::kGapTag});
}

void FollowEdge(const PlacedPoint& a, const PlacedPoint& b, const ToPlane& toPlane, double deviation,
                std::vector<PlanePoint>& places) {
  constexpr int kMostHalvings = 10;  // each divides what is missing by four
  places.assign(1, a.place);
  FollowOn(a, b, toPlane, deviation, kMostHalvings, places);
}

krSegmentMap1d ComputeEdgeEnvelope(const std::vector<const krTMesh<double>*>& meshes, const ToPlane& toPlane,
                                   double deviation) {
  const std::vector<Block> blocks = SplitIntoBlocks(meshes);
  return krSegmentMap1d(static_cast<int32_t>(blocks.size()),
                        [&](int32_t i) { return GetEdges(blocks[i], toPlane, deviation); });
}

}  // namespace meshtools
