// The planar graph of the curves that are to be offset.
//
// Curves meet only in vertices. A curve has two sides; each is known by the half-edge that runs along the
// curve with that side on its left. The half-edges around a region form loops, which keep the region on their
// left.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "cadcam/intersect/krmonotonecurve.h"
#include "cadcam/intersect/krpointlocation.h"
#include "cadcam/planar/krsplitgeometries.h"

namespace cadcam {

class kr2dContourOffsetGraph {
 public:
  using Point = krTPoint2d<double>;
  using HalfEdge = uint32_t;  // 2 k runs with curve k, 2 k + 1 against it

  // Pieces that lie within the tolerance of each other all along count as one curve.
  kr2dContourOffsetGraph(const krSplitGeometries::krSplitResult& split, double tolerance);

  static HalfEdge GetOpposite(HalfEdge edge) { return edge ^ 1; }
  const std::vector<Point>& GetPoints() const { return points_; }
  const std::vector<krMonotoneCurve>& GetCurves() const { return curves_; }
  HalfEdge GetHalfEdgeCount() const { return static_cast<HalfEdge>(2 * curves_.size()); }

  krMonotoneCurve GetCurve(HalfEdge edge) const {
    return edge % 2 == 0 ? curves_[edge / 2] : curves_[edge / 2].GetReversed();
  }
  uint32_t GetStart(HalfEdge edge) const { return starts_[edge]; }
  uint32_t GetEnd(HalfEdge edge) const { return starts_[GetOpposite(edge)]; }
  // The half-edge that follows around the same region. Where no other curve goes on it is the opposite one.
  HalfEdge GetNext(HalfEdge edge) const { return next_[edge]; }
  // Whether the path turns to the right at the end of the half-edge, so that the region reaches around the
  // vertex by more than a half turn. The left normals are those of its end and of the start of the next one.
  bool TurnsRightAtEnd(HalfEdge edge, const Point& endNormal, const Point& nextNormal) const;

  // Whether a piece of the input runs this way.
  bool IsInInput(HalfEdge edge) const { return (directions_[edge / 2] >> (edge % 2) & 1) != 0; }
  // Whether the curve stands for an odd number of pieces, so that one of its sides lies inside the input.
  bool IsBoundary(HalfEdge edge) const { return counts_[edge / 2] % 2 == 1; }
  // Vertices without curves, where the input has a point.
  const std::vector<uint32_t>& GetIsolatedVertices() const { return isolatedVertices_; }

  // For each half-edge, whether its region lies inside the input: an odd number of pieces away from the
  // outside. Pieces that don't close raise.
  std::vector<bool> FindInnerSides() const;
  // Tells the same of points.
  krPointLocator CreateLocator() const;

 private:
  void AddCurves(const std::vector<kr2dGeometryWithIndex>& pieces);
  void ConnectHalfEdges();
  // Counter-clockwise; all leave the same vertex.
  void SortAroundStart(std::span<HalfEdge> edges) const;
  void ValidateVerticesDegrees() const;
  // What FindInnerSides tells, by a ray from each curve: slower, but the order around vertices doesn't count.
  std::vector<bool> FindInnerSidesByRays() const;

  const std::vector<Point> points_;
  const std::vector<uint32_t> isolatedVertices_;
  const double tolerance_;
  std::vector<krMonotoneCurve> curves_;
  std::vector<uint32_t> counts_;     // how many pieces a curve stands for
  std::vector<uint8_t> directions_;  // bit 0: one of them runs with the curve, bit 1: one against it
  std::vector<uint32_t> starts_;     // the vertex where a half-edge starts
  std::vector<HalfEdge> next_;
};

}  // namespace cadcam
