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

  krBlankMap() = default;  // there is nothing
  explicit krBlankMap(krTurnedBlank blank, WasCutBefore wasCutBefore = {});

  bool IsEmpty() const { return distances_.empty(); }
  bool IsInside(const Point& p) const { return blank_.IsInside(p) && !(wasCutBefore_ && wasCutBefore_(p)); }
  // To the whole blank, at least.
  double GetDistance(const Point& p) const;

 private:
  krTurnedBlank blank_;
  WasCutBefore wasCutBefore_;
  cadcam::kr2dBoundingBox<double> box_;  // of its outline
  double cell_ = 0;
  std::vector<double> distances_;
};
