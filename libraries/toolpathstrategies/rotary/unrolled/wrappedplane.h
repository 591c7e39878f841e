// The unrolled plane of rotary machining: lines around and along a part that turns.
//
// In angle space x is the angle about the rotation axis in radians, which repeats after a turn, and y the
// position along it. In length space x is multiplied by the radius: there lengths are true. The seam is the
// line x = 0.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "mathdef/krangles.h"
#include "mathdef/krboundingbox.h"

namespace kr::Rotary {

using Point = cadcam::krTPoint2d<double>;
using Box = cadcam::kr2dBoundingBox<double>;

inline constexpr double kTurn = 2 * mathdef::kPi;

struct Segment {
  Point start, end;

  // Where two segments come nearest to each other: a parameter along each, 0 at its start and 1 at its end.
  struct Approach {
    double s1, s2;
    bool isParallel;
  };
  // Two segments without a length, and coordinates that aren't finite, raise.
  Approach Closest(const Segment& other) const;

  Point GetPoint(double parameter) const { return start + (end - start) * parameter; }
  Box GetBox() const {
    Box box;
    box.SetFromCorners(start, end);
    return box;
  }
  friend bool operator==(const Segment&, const Segment&) = default;
};

// A chain: each segment starts where the one before it ends, but for whole turns. A loop also ends where it
// starts.
using SegmentVec = std::vector<Segment>;
using Loops = std::vector<SegmentVec>;
// The loops of each offset step.
using Offsets = std::vector<Loops>;

// What every stage of the offsets must hand on: no empty offsets and loops, no segment without a length, no
// gaps, and no loop that closes only nearly. Anything else raises.
void ValidateToolpath(const Offsets& offsets, double radius, double tolerance);

namespace Geometry {

// Distances of points no farther apart than this, squared, are none.
inline constexpr double kSamePlace = 1e-12;

// The shorter way between two points where x repeats after the width from low to high.
double WrappedDistanceSquared(const Point& p, const Point& q, double low, double high);
double WrappedDistance(const Point& p, const Point& q, double low, double high);
// How many whole turns lie between two angles.
inline double CountTurns(double from, double to, double period = kTurn) {
  return std::round((to - from) / period);
}

inline double SegmentLength(const Segment& segment) {
  return (segment.end - segment.start).Length();
}
double GetLength(const SegmentVec& loop, double xScale = 1);
struct ParameterAndDistance {
  double parameter, squaredDistance;
};
// The nearest point of the segment; parameters within 1e-12 of an end are that end.
ParameterAndDistance ClosestPointParameter(const Segment& segment, const Point& point);
// Touching counts, within 1e-12 of either length.
bool SegmentsIntersect(const Segment& a, const Segment& b);

// Multiplies x: by the radius to go to length space, by its inverse to come back.
SegmentVec ScaleX(const SegmentVec& segments, double factor);
Loops ScaleX(const Loops& loops, double factor);
void ScaleX(Offsets& offsets, double factor);

void ReverseLoop(SegmentVec& loop);
void ReverseLoops(Offsets& offsets);

// From the first corner along y first.
SegmentVec CreateRectangleLoop(const Point& p1, const Point& p2);
// Once around in angle space, in three segments: one over a whole turn would count as a seam.
SegmentVec CreateFullPeriodLine(double y, bool reversed);
SegmentVec PolylineToSegments(const std::vector<Point>& points);
// The points without jumps at the seam. Segments without a length are left out.
std::vector<Point> UnwrapLoopToPolyline(const SegmentVec& loop, double period);
// The first and the last turn that the unwrapped loop enters; 0 for an empty loop.
std::pair<int32_t, int32_t> GetPeriodRange(const SegmentVec& loop, double period);
std::pair<int32_t, int32_t> GetPeriodRange(const Loops& loops, double period);

// The same closed line, begun on another of its edges: at its start for factor 0, at its end for factor 1.
// The last point lies as many turns from the first one as before. The edge number counts on around the line;
// other factors, and lines without an edge, raise.
std::vector<Point> RotateAndSplitClosedLoopOnWrappedXSpace(const std::vector<Point>& polyline, uint64_t edge,
                                                           double factor);

}  // namespace Geometry
}  // namespace kr::Rotary
