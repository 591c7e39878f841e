// How high material stands along the rotation axis while the stock is cut away.
#pragma once

#include <algorithm>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"

using TurnMillPolylines = std::vector<cadcam::kr2dPolyLine<double>>;  // x is U, y is V

// The largest radius over any range of U, in a tree of ranges. A cut lowers a whole range at once.
class TurnMillRadiusTree {
 public:
  // Cuts must begin and end at the given places.
  TurnMillRadiusTree(const TurnMillPolylines& polylines, const std::vector<double>& places);

  // Nothing beyond the polylines counts as 0.
  double GetMaximum(double from, double to) const;
  void Lower(double from, double to, double radius);

 private:
  struct Piece {
    double start = 0, end = 0;  // radius, with a straight line between
  };
  struct Node {
    double maximum = 0;
    double limit = 1e308;  // of everything below
  };

  double Build(size_t node, size_t first, size_t last);
  double GetMaximum(size_t node, size_t first, size_t last, double from, double to) const;
  void Lower(size_t node, size_t first, size_t last, double from, double to, double radius);

  std::vector<double> places_;
  std::vector<Piece> pieces_;  // between the places
  std::vector<Node> nodes_;
};

class TurnMillTopProfile {
 public:
  TurnMillTopProfile(const TurnMillPolylines& part, const TurnMillPolylines& stock,
                     const std::vector<double>& cutEnds, double clearance)
      : part_(part, {}), stock_(stock, cutEnds), clearance_(clearance) {}

  // Above this radius the tool is free everywhere in the range. Upright walls that begin or end it may lean
  // by what their places were rounded: such slivers don't count.
  double GetTopRadius(double from, double to) const {
    constexpr double kWidestSliver = 1e-9;
    const double sliver = std::clamp((to - from) / 4, -kWidestSliver, kWidestSliver);
    from += sliver;
    to -= sliver;
    return std::max(part_.GetMaximum(from, to), stock_.GetMaximum(from, to)) + clearance_;
  }
  // The stock after a cut at the radius.
  void Cut(double from, double to, double radius) { stock_.Lower(from, to, radius); }

 private:
  const TurnMillRadiusTree part_;
  TurnMillRadiusTree stock_;
  const double clearance_;
};
