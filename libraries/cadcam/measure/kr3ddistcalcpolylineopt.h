// The nearest of many segments in space, for many query points.
#pragma once

#include <set>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "cadcam/spatial/krbinaryspatialtree.h"

namespace cadcam {

// What a query looks for. A segment is known by its number, in the order in which they were added.
struct krSegmentSearch {
  double maxDistance = 1e308;  // segments as far as this or farther are not found
  std::set<size_t> excluded;
  // Ascending numbers b0, b1, b2, b3, ...: the segments from b0 to before b1, from b2 to before b3 and so on
  // are left out too. An odd last number leaves out all segments from there on.
  std::vector<size_t> excludedRanges;
};

// Filled once, then asked from any number of threads at the same time.
class KR_EXPORT kr3dDistCalcPolyLineOpt {
 public:
  using Point = krTPoint3d<double>;
  using Result = kr3dDistCalcPolyLine::Result;
  static constexpr size_t kNoSegment = ~size_t(0);

  kr3dDistCalcPolyLineOpt() = default;
  // Ready for queries.
  explicit kr3dDistCalcPolyLineOpt(const kr3dPolyLine<double>& polyLine);

  // Segments can be added until Init, and asked for after it; the other way round raises.
  void AddPolyLine(const kr3dPolyLine<double>& polyLine);
  void AddLine(const kr3dLine<double>& line);
  void Init();
  size_t GetNumberOfSegments() const { return numberOfSegments_; }

  // Of equally near segments the first. Where none is found, the answer is the point itself at the search's
  // largest distance, with the segment kNoSegment.
  Result Calculate(const Point& p, const krSegmentSearch& search = {}) const;
  // Lowers the distance to that of the nearest segment, unless it is smaller already.
  void UpdateMinDistance(const Point& p, double& distance) const;

 private:
  struct Segment {
    Point start, end;
    size_t number;
  };
  // Also knows the numbers of the segments in it, lest a search walks through those that it leaves out.
  struct Box : kr3dBoundingBox<double> {
    size_t first = kNoSegment, last = 0;

    Box() = default;
    Box(const Segment& segment) : first(segment.number), last(segment.number) {
      kr3dBoundingBox::Extend(segment.start);
      kr3dBoundingBox::Extend(segment.end);
    }
    void Extend(const Box& box) {
      kr3dBoundingBox::Extend(box);
      first = std::min(first, box.first);
      last = std::max(last, box.last);
    }
  };

  void Add(const Point& start, const Point& end);

  std::vector<Segment> added_;  // until Init
  krBinarySpatialTree<Segment, Box> tree_;
  size_t numberOfSegments_ = 0;
  bool isReady_ = false;
};

// Raises the distance to that of the point from the nearest segment, unless it is larger already.
KR_EXPORT void UpdateMaxDistance(const kr3dDistCalcPolyLineOpt& calculator, const krTPoint3d<double>& p,
                                 double& distance);
// The largest distance of a point of the polyline from its nearest segment; 0 for an empty polyline.
KR_EXPORT double GetMaxDistanceToPolyLine(const kr3dDistCalcPolyLineOpt& calculator,
                                          const kr3dPolyLine<double>& polyLine);

}  // namespace cadcam
