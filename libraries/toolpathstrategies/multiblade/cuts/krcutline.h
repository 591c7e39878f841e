// The way of the balls' centres along a cut, for many questions.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// Keeps the shape that positions taken out of the cut gave it. The cut has its heights and some length.
class krCutLine {
 public:
  using Point = krToolPosition::Point;

  explicit krCutLine(const krCut& cut);

  // Heights beyond the ends give the ends.
  Point GetPoint(double height) const;

 private:
  struct Place {
    double height;
    Point point;
  };
  void SetHeightsBehind(size_t first);

  std::vector<Place> places_;
};

}  // namespace RotConfSpace
