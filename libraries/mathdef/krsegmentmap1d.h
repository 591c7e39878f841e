// The upper envelope of linear segments over x: at every covered x the largest value of all segments inserted
// so far.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "mathdef/krtpoint.h"

namespace mathdef {

class KR_EXPORT krSegmentMap1d {
 public:
  static constexpr double kGapValue = -1e308;
  static constexpr uint64_t kGapTag = ~uint64_t(0);

  struct krPiece {
    double x0, y0, x1, y1, slope;
    uint64_t tag;  // the caller's name for the segment that the piece belongs to

    // Between two segments that don't touch there is a gap.
    bool IsGap() const { return y0 == kGapValue; }
    double GetValueAt(double x) const { return x == x0 ? y0 : x == x1 ? y1 : y0 + (x - x0) * slope; }
    friend bool operator==(const krPiece&, const krPiece&) = default;
  };
  using krPieces = std::map<double, krPiece>;
  using krSegments = std::vector<krPiece>;

  krSegmentMap1d() = default;
  // The envelope of many segments, which come in blocks of some thousands: what inserting them in their order
  // gives, but for rounding. The blocks are asked for in parallel.
  krSegmentMap1d(int32_t blocks, const std::function<krSegments(int32_t block)>& getSegments);

  // x0 lies below x1. Where the segment only equals the envelope, the older one stays. One stretch of one
  // segment stays one piece.
  void InsertSegment(const krPiece& segment);

  // In ascending order, without holes, by their end x.
  const krPieces& GetPieces() const { return pieces_; }
  // The covered range; empty maps have the lower end above the upper one.
  double GetMinX() const { return minX_; }
  double GetMaxX() const { return maxX_; }

 private:
  void InsertGap(double from, double to);
  bool UpdateOverlap(krPieces::iterator node, const krPiece& segment, bool continued);

  krPieces pieces_;
  double minX_ = 1e308, maxX_ = -1e308;
};

// The envelope's points from left to right. A gap or a jump by more than 1e-12 starts another list. Without
// segments and after a gap at the end, the last list is empty.
KR_EXPORT std::vector<std::vector<cadcam::krTPoint2d<double>>> SegmentMapToPolylines(
    const krSegmentMap1d& map);

}  // namespace mathdef
