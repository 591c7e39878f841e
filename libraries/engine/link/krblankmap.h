// Distances to a blank, from a table: to look at its outline takes long.
#pragma once

#include <vector>

#include "engine/link/krstandingstock.h"

class krBlankMap {
 public:
  explicit krBlankMap(krTurnedBlank blank);

  bool IsEmpty() const { return distances_.empty(); }
  bool IsInside(const CIntersectionPoint::Point& p) const { return blank_.IsInside(p); }
  // At least.
  double GetDistance(const CIntersectionPoint::Point& p) const;

 private:
  krTurnedBlank blank_;
  cadcam::kr2dBoundingBox<double> box_;  // of its outline
  double cell_ = 0;
  std::vector<double> distances_;
};
