// Which directions of its axis a tool may take while it turns about its ball's centre.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "collision/checking/krcollopparams.h"
#include "collision/collmap/krdirectionmap.h"
#include "collision/collmap/krobstacles.h"
#include "collision/collmap/krtooldisttoanglemapper.h"
#include "collision/collmap/krvirtualrotator.h"

namespace collMap {

// Constant once its tools are added: threads share it. Maps are made in the rotator's frame, obstacle points
// come in it, and everything else comes in the frame of the part.
class KR_EXPORT krTiltRotaryMapCreator {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Tool = misc::krAutoPointer<cadcam::krTool>;

  krTiltRotaryMapCreator(const krVirtualRotator& rotator, uint32_t rowCount)
      : rotator_(rotator), table_(rowCount) {}
  // The same tools and obstacles, on another net of directions.
  krTiltRotaryMapCreator(const krTiltRotaryMapCreator& other, uint32_t rowCount)
      : krTiltRotaryMapCreator(other) {
    table_ = krSectorTable(rowCount);
  }

  struct krToolParams {
    double ballRadius = 0;
    double pivotHeight = 0;  // of the ball's centre above the tip
    cc::krCollOpPartsParams parts = {};
    cc::krCollOpToolParams offsets = {};
    double tolerance = 0;  // positive, and below the diameter of the grown ball
    // For callers that keep the axis out of a cone about a surface's normal; in radians.
    double minimumConeAngle = 0;
  };
  // The tool with the obstacles that it is kept clear of, sampled at most as far apart as the tolerance
  // allows.
  void AddTool(const krObstacles& obstacles, const Tool& tool, const krToolParams& params);
  size_t GetToolCount() const { return entries_.size(); }

  const krVirtualRotator& GetRotator() const { return rotator_; }
  const krSectorTable& GetSectorTable() const { return table_; }
  // By which the sides of the tools lean, in radians; -1e308 without tools.
  double GetLargestToolAngle() const { return largestToolAngle_; }
  double GetLargestMinimumConeAngle() const { return largestMinimumConeAngle_; }

  // Removes the directions in which a tool meets one of its obstacles, or comes within the angle of one.
  void AddPoints(krDirectionMap& map, const Point& pivot, double angle) const;
  // Removes those in which one tool meets this triangle. Near the ball the angle is removed even where the
  // tool doesn't reach: the caller knows that they touch. A triangle without an area blocks what its sides
  // do.
  void AddTriangle(krDirectionMap& map, const Point& pivot, size_t tool, const std::array<Point, 3>& corners,
                   double angle) const;

 private:
  struct krToolEntry {
    krObstacles obstacles;
    krToolDistToAngleMapper mapper;
    double density;     // samples per length
    double nearRadius;  // where triangles need more
  };

  krVirtualRotator rotator_;
  krSectorTable table_;
  std::vector<krToolEntry> entries_;
  double largestToolAngle_ = -1e308, largestMinimumConeAngle_ = 0;
};

}  // namespace collMap
