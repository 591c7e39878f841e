/*
 * Reduces meshes or a polyline to one profile of radius over the position along an axis, and can
 * revolve that profile to a mesh. Points are mapped to pairs of axial position and radius, edges
 * become segments between them, and a segment map turns these into polylines that are joined and
 * cleaned. Meshes are cut into blocks, whose edges are gathered independently of each other. The
 * mesh, mesh list and polyline variants share the last step, so their results have the same form.
 */
#include "meshtools/computeradialenvelope.h"

#include <algorithm>
#include <array>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "mathdef/krsegmentmap1d.h"
#include "meshtools/krrevolvedprofilemeshcreator.h"

namespace meshtools {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Profiles = std::vector<cadcam::kr2dPolyLine<double>>;
using MeshPointer = misc::krAutoPointer<krTMesh<double>>;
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
    // 10000 triangles give the blocks 0 to 4096, 4096 to 8192 and 8192 to 10000; an empty mesh
    // gives none.
    for (size_t begin = 0; begin < count; begin += kSize) {
      blocks.push_back({mesh, begin, std::min(begin + kSize, count)});
    }
  }
  return blocks;
}

// Recognises most edges that were seen not long ago: the triangles at an edge mostly stand near each other.
class RecentEdges {
 public:
  // Returns whether the edge is new, as far as the table remembers. The smaller number goes into
  // the upper half, so 3-7 and 7-3 are the same edge. An edge that falls on the same place pushes
  // the older one out, which may then be reported as new again; that costs a repeated segment, but
  // doesn't change the envelope.
  bool Insert(uint32_t a, uint32_t b) {
    const uint64_t edge = uint64_t(std::min(a, b)) << 32 | std::max(a, b);
    // The top 12 bits of the product choose one of the 4096 places.
    uint64_t& place = edges_[edge * 0x9E3779B97F4A7C15 >> (64 - kBits)];
    return std::exchange(place, edge) != edge;
  }

 private:
  static constexpr int kBits = 12;
  std::array<uint64_t, 1 << kBits> edges_{};  // no edge joins point 0 with itself
};

// Lines across the axis have no length here.
void AddSegment(Segments& segments, const PlanePoint& a, const PlanePoint& b) {
  // Also keeps the slope below from dividing by zero. The ends aren't lost as long as another edge
  // of the triangle that runs along the axis reaches them.
  if (a.x == b.x) return;
  const auto& [from, to] = std::minmax(a, b);
  // The fifth value is the slope: from (0, 2) to (4, 10) it is 2.
  segments.push_back(
      {from.x, from.y, to.x, to.y, (to.y - from.y) / (to.x - from.x), krSegmentMap1d::kGapTag});
}

Segments GetEdges(const Block& block, const Point& direction, const Point& axisPoint) {
  const std::vector<Point>& points = block.mesh->GetPoints();
  const auto& triangles = block.mesh->GetTriangles();
  Segments segments;
  segments.reserve(2 * (block.end - block.begin));
  // Belongs to this block alone, so that threads share nothing that changes. Edges between two
  // blocks are therefore entered by both.
  RecentEdges recent;
  for (size_t i = block.begin; i < block.end; ++i) {
    PlanePoint corners[3];
    const uint32_t(&vertices)[3] = triangles[i].vertices;
    for (int k = 0; k < 3; ++k) {
      if (vertices[k] >= points.size())
        throw misc::krIdxRangeException<size_t>(points.size() - 1, vertices[k]);
      corners[k] = ToAxialRadial(direction, axisPoint, points[vertices[k]]);
    }
    // The edges are enough: at each position along the axis, the farthest point of a triangle lies
    // on one of them. The straight segment doesn't fall below the real radius either, which can
    // only dip between two corners.
    for (const auto& [a, b] : {std::pair(0, 1), {0, 2}, {1, 2}}) {
      // The test for different corners has to come first, as an edge from point 0 to itself would
      // equal an empty place in the table.
      if (vertices[a] != vertices[b] && recent.Insert(vertices[a], vertices[b])) {
        AddSegment(segments, corners[a], corners[b]);
      }
    }
  }
  return segments;
}

Profiles GetProfile(const krSegmentMap1d& map, double tolerance) {
  // There is exactly one profile, even if it has no points, so callers may use the first one
  // without asking.
  Profiles profiles(1);
  for (const auto& list : SegmentMapToPolylines(map)) {
    for (const PlanePoint& p : list) profiles[0].AddPoint(p);
  }
  if (!profiles[0].GetPoints().empty()) cadcam::kr2dPolyLineCleaner::Clean(profiles[0], tolerance / 2);
  return profiles;
}

Profiles ComputeEnvelope(const std::vector<const krTMesh<double>*>& meshes, const Point& axisDirection,
                         const Point& axisPoint, double tolerance) {
  // Makes positions along the axis true lengths, whatever length the caller's direction has.
  const Point direction = axisDirection.Normalized();
  const std::vector<Block> blocks = SplitIntoBlocks(meshes);
  // The function is called with block numbers and only reads the meshes, which must live until the
  // map is built.
  const krSegmentMap1d map(static_cast<int32_t>(blocks.size()),
                           [&](int32_t i) { return GetEdges(blocks[i], direction, axisPoint); });
  return GetProfile(map, tolerance);
}

}  // namespace

Profiles ComputeRadialEnvelope(const cadcam::kr3dPolyLine<double>& polyline, const Point& axisDirection,
                               const Point& axisPoint, double tolerance) {
  const Point direction = axisDirection.Normalized();
  Segments segments;
  const std::vector<Point>& points = polyline.GetPoints();
  // A polyline with fewer than two points adds no segments.
  for (size_t i = 1; i < points.size(); ++i) {
    AddSegment(segments, ToAxialRadial(direction, axisPoint, points[i - 1]),
               ToAxialRadial(direction, axisPoint, points[i]));
  }
  return GetProfile(krSegmentMap1d(1, [&](int32_t) { return segments; }), tolerance);
}

Profiles ComputeRadialEnvelope(const krTMesh<double>& mesh, const Point& axisDirection,
                               const Point& axisPoint, double tolerance) {
  return ComputeEnvelope({&mesh}, axisDirection, axisPoint, tolerance);
}

Profiles ComputeRadialEnvelope(const std::vector<MeshPointer>& meshes, const Point& axisDirection,
                               const Point& axisPoint, double tolerance) {
  std::vector<const krTMesh<double>*> pointers;
  for (const MeshPointer& mesh : meshes) pointers.push_back(&*mesh);
  return ComputeEnvelope(pointers, axisDirection, axisPoint, tolerance);
}

MeshPointer RevolvePolylineEnvelope(const cadcam::kr3dPolyLine<double>& polyline, const Point& axisDirection,
                                    const Point& axisPoint, double tolerance,
                                    measures::krUnitsFactory::Units units) {
  const Profiles profiles = ComputeRadialEnvelope(polyline, axisDirection, axisPoint, tolerance);
  return RevolveProfileAroundAxis(profiles[0], axisDirection, axisPoint, tolerance, units);
}

MeshPointer RevolveMeshHull(const std::vector<MeshPointer>& meshes, const Point& axisDirection,
                            const Point& axisPoint, double tolerance) {
  // Written so that a length that is not a number is refused as well.
  if (!(axisDirection.Length() > 1e-12)) {
    throw misc::krException(
        0, L"`anonymous-namespace'::RevolveMeshHullInternal: Rotation Axis must not be zero!");
  }
  // The first mesh sets the units for the result; without meshes they are metric.
  const auto units = meshes.empty() ? measures::krUnitsFactory::Metric : meshes[0]->GetUnits();
  const Profiles profiles = ComputeRadialEnvelope(meshes, axisDirection, axisPoint, tolerance);
  return RevolveProfileAroundAxis(profiles[0], axisDirection, axisPoint, tolerance, units);
}

}  // namespace meshtools
