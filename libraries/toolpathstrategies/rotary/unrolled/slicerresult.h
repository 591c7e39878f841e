// What slicing a part or its stock at one radius gives.
#pragma once

#include <memory>
#include <optional>

#include "toolpathstrategies/rotary/unrolled/segmenttree.h"

namespace kr::Rotary {

// Turns loops within one period into closed loops over several: copies of them stand side by side, from the
// first to the last copy, and material that goes all the way round is closed at both outer ends. Material
// that enters the period without leaving it raises.
Loops Unwrap2(const Loops& loops, double low, double high, int32_t firstCopy, int32_t lastCopy);

// Copies share their loops, which may be large: each pocket of a layer has the stock of all of it.
class KR_EXPORT SlicerResult {
 public:
  struct Band {
    double low, high;
  };

  // The loops are in angle space. A band adds a line around the part at each of its ends. Areas below the
  // square of the cut tolerance are left out of the unwrapped loops, but for those at the heights of grooves
  // that the mill just fits: it may do so at a single place. Loops of a single segment raise.
  SlicerResult(Loops loops, double radius, double cutTolerance, const std::optional<Band>& band = {},
               const std::vector<double>& grooveHeights = {});

  const Loops& GetLoops() const { return outlines_->loops; }
  // Closed, over one more turn to either side if any of them leaves the period.
  const Loops& GetUnwrappedLoops() const { return outlines_->unwrapped; }
  double GetRadius() const { return radius_; }
  const std::vector<double>& GetGrooveHeights() const { return grooveHeights_; }

  // Whether a point in length space lies inside the loops or on one of them; never without loops.
  bool IsInside(const Point& point) const;
  // The stretches between two angles on the line around the axis at a height that lie inside the loops, or
  // outside, farther from all loops and the seam than the margin. Rising.
  std::vector<std::pair<double, double>> FindStretches(double height, bool inside, double margin) const;

 private:
  struct Outlines {
    Loops loops, unwrapped;
    Geometry::Tree tree;
  };

  std::shared_ptr<const Outlines> outlines_;
  double radius_;
  std::vector<double> grooveHeights_;
};

}  // namespace kr::Rotary
