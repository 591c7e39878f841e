// The cheapest way from direction to direction, past places that allow some directions each.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// Of a direction in the rotator's frame.
krAnglePair ToAngles(const krToolPosition::Point& direction);

// Directions spread evenly over the sphere: a spiral from pole to pole that goes on by the golden angle.
class krDirectionLattice {
 public:
  using Point = krToolPosition::Point;

  // The spacing is about that between neighbours. No way turns farther from one place to the next than the
  // largest turn, which may be a few of them.
  krDirectionLattice(int count, double spacing, double largestTurn);

  size_t GetCount() const { return directions_.size(); }
  double GetSpacing() const { return spacing_; }
  const Point& GetDirection(size_t cell) const { return directions_[cell]; }
  const krAnglePair& GetAngles(size_t cell) const { return angles_[cell]; }

  // In arrays of their own: that's what makes loops over them fast. The nearest first, which is the cell.
  struct Neighbours {
    std::vector<uint16_t> cells;
    std::vector<float> squaredTurns;
  };
  const Neighbours& GetNeighbours(size_t cell) const { return neighbours_[cell]; }

  // Calls visit(cell, cosine of the angle between) in ascending order.
  template <class Visit>
  void VisitNear(const Point& direction, double angle, const Visit& visit) const {
    const double nearest = std::cos(angle), reach = 2 * std::sin(angle / 2);
    const auto getCell = [&](double z) {
      return std::clamp((1 - z) / 2 * static_cast<double>(GetCount()), 0.0, static_cast<double>(GetCount()));
    };
    const auto end = static_cast<size_t>(std::ceil(getCell(direction.z - reach)));
    for (auto cell = static_cast<size_t>(getCell(direction.z + reach)); cell < end; ++cell) {
      const double cosine = direction.Dot(directions_[cell]);
      if (cosine >= nearest) visit(static_cast<uint16_t>(cell), cosine);
    }
  }

 private:
  double spacing_;
  std::vector<Point> directions_;
  std::vector<krAnglePair> angles_;
  std::vector<Neighbours> neighbours_;
};

// A direction that the tool may have at a place, and what that costs.
struct krDirectionChoice {
  uint16_t cell;
  float cost;
};
using krDirectionChoices = std::vector<std::vector<krDirectionChoice>>;  // by place

struct krTurnCosts {
  float weight = 1;  // of the squared turns from place to place
  // A squared turn: what goes beyond it costs a hundred times as much, and the more the farther it goes. So
  // turns that have to be sharp are shared out among several places.
  float sharp = 0;
};

// Whether the tool can turn from a cell at a place to one at the next place.
using krCanTurn = std::function<bool(size_t place, uint16_t from, uint16_t to)>;

// A cell for each place; none where there is no way. The last place of a closed way is the first one again.
std::vector<uint16_t> FindCheapestWay(const krDirectionLattice& lattice, const krDirectionChoices& choices,
                                      const krTurnCosts& costs, bool isClosed, const krCanTurn& canTurn = {});

}  // namespace RotConfSpace
