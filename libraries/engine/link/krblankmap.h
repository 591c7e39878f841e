// What a job finds of its blank. Distances come from a table: to look at the outline takes long.
#pragma once

#include <functional>
#include <vector>

#include "engine/link/krturnedblank.h"

class krBlankMap {
 public:
  using Point = CIntersectionPoint::Point;
  // Of points in the blank. Asked from several threads.
  using WasCutBefore = std::function<bool(const Point&)>;
  // How far a place, in radius and height, lies above all that was left before. Where it leaps, it may do so
  // by any amount; elsewhere it grows by no more than twice the way.
  using GetHeightAboveRest = std::function<double(const cadcam::krTPoint2d<double>& place)>;

  krBlankMap() = default;  // there is nothing
  // Without heights, distances are those to the whole blank.
  explicit krBlankMap(krTurnedBlank blank, WasCutBefore wasCutBefore = {},
                      const GetHeightAboveRest& getHeight = {});

  bool IsEmpty() const { return distances_.empty(); }
  bool IsInside(const Point& p) const { return blank_.IsInside(p) && !(wasCutBefore_ && wasCutBefore_(p)); }
  // What it was made of.
  const krTurnedBlank& GetBlank() const { return blank_; }
  const cadcam::kr2dBoundingBox<double>& GetBox() const { return box_; }  // of its outline
  // Distances no longer count places, in radius and height, round which all is gone so far in both
  // directions.
  void LeaveOut(const std::function<bool(const cadcam::krTPoint2d<double>& place, double reach)>& isGone);
  // At least so far from the point nothing is inside; 0 or less where something may be.
  double GetDistance(const Point& p) const;

 private:
  krTurnedBlank blank_;
  WasCutBefore wasCutBefore_;
  cadcam::kr2dBoundingBox<double> box_;  // of its outline
  double cell_ = 0;
  std::vector<char> holds_;  // cells in which something may be
  std::vector<double> distances_;

  void UpdateDistances();
  cadcam::krTPoint2d<double> GetMiddle(size_t cell) const;
};
