// Straight lines beside a blade, from its foot to its top, that a tool is parallel to when it lies along the
// blade.
#pragma once

#include <utility>
#include <vector>

#include "mathdef/krtpoint.h"

namespace RotConfSpace {

class krBladeRulings {
 public:
  using Point = cadcam::krTPoint3d<double>;
  struct Line {
    Point foot, up;  // to the blade's top
  };

  // In their order round the blade. A direction is the mean of the lines that lie up to the reach farther off
  // than the nearest one, which counts most. Else tools turn back and forth where lines lie unevenly, and
  // where both flanks of a thin blade are equally near above its top.
  explicit krBladeRulings(std::vector<Line> lines, double reach = 0)
      : lines_(std::move(lines)), reach_(reach) {}

  const std::vector<Line>& GetLines() const { return lines_; }

  struct Nearest {
    double distance = 1e308;
    Point direction;  // of unit length, or zero without lines
  };
  // Of the surface between the lines. Beyond their ends they would cross each other, and other blades.
  Nearest FindNearest(const Point& point) const;

 private:
  std::vector<Line> lines_;
  double reach_;
};

}  // namespace RotConfSpace
