// How wide a tool is with its arbor and holder, from the tip up.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dpoint.h"
#include "engine/job/c5axistool.h"

class krToolOutline {
 public:
  krToolOutline() = default;
  // Tools that are no bodies of revolution raise.
  explicit krToolOutline(const C5AxisTool& tool);

  double GetToolRadius() const { return toolRadius_; }  // which tapered mills have at their tip
  double GetCornerRadius() const { return cornerRadius_; }
  double GetLength() const { return points_.empty() ? 0 : points_.back().y; }
  double GetFluteLength() const { return fluteLength_; }  // what is above that doesn't cut
  // At a height above the tip, and that of the upper part where two meet; negative where there is no tool.
  double GetRadius(double height) const;
  // Of the tool's lower end, up to this length.
  double GetWidestRadius(double length) const;

 private:
  double toolRadius_ = 0, cornerRadius_ = 0, fluteLength_ = 0;
  std::vector<cadcam::krTPoint2d<double>> points_;  // radius and height, which never falls
};
