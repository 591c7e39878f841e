// Where a mesh edge goes through a surface of revolution.
//
// Profiles are given as (radius, height). Points in space stand in the frame of the rotary axis: x and y
// across the axis, z along it.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

namespace meshtools {

// A stretch of a profile whose heights never turn back. Level segments belong to those that rise.
struct krMonotonicPiece {
  std::vector<cadcam::krTPoint2d<double>> points;
  bool isDescending = false;
};

struct KR_EXPORT krMonotonic2dPolylineSplitter {
  // In the order of the profile; a piece begins with the last point of the one before. Fewer than two points
  // raise, and so do heights that are no numbers.
  static std::vector<krMonotonicPiece> Split(const cadcam::kr2dPolyLine<double>& profile);
};

// Answers for the surface that one piece sweeps about the axis. Its first and last segment count as going on
// beyond its ends where sides are told apart.
class KR_EXPORT krContourPrimitiveIndicesFinder {
 public:
  using Point = cadcam::krTPoint3d<double>;

  struct VertexInfo {
    uint32_t segment = 0;  // at the height of the point, or the nearest one
    bool isOnAxisSide = false;
  };
  struct CutPointResult {
    double part;  // of the way from the start of the edge to its end
    uint32_t segment;
  };

  // The piece must outlive the finder.
  explicit krContourPrimitiveIndicesFinder(const krMonotonicPiece& piece) : piece_(piece) {}

  // Points on the surface count as on the axis side.
  VertexInfo ClassifyPoint(const Point& point) const;
  // None where the piece ends before the edge gets through. The ends lie on different sides.
  std::optional<CutPointResult> FindCutPoint(const Point& start, const VertexInfo& startInfo,
                                             const Point& end, const VertexInfo& endInfo) const;

  // As if the segment went on beyond its ends.
  bool IsOnAxisSide(uint32_t segment, double radius, double height) const;
  // Where an edge goes through a segment between two parts of it, of which only one lies on the axis side.
  double FindCutPart(uint32_t segment, const Point& start, const Point& end,
                     const std::pair<double, double>& range, bool entersAxisSide) const;

 private:
  double CutSurface(uint32_t segment, const Point& start, const Point& end, bool entersAxisSide) const;
  std::optional<double> CutSegment(uint32_t segment, const Point& start, const Point& end,
                                   bool entersAxisSide, double slack) const;

  const krMonotonicPiece& piece_;
};

}  // namespace meshtools
