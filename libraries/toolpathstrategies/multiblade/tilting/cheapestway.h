// The cheapest way from direction to direction, past places that allow some directions each.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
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

  // Cells that follow each other lie far apart, but their neighbours follow each other, too. So a run of
  // cells is served at once.
  static constexpr size_t kRun = 8;
  struct NeighbourRun {
    int first;                             // may lie beyond the lattice, by less than a run
    std::array<float, kRun> squaredTurns;  // infinite for those that are no neighbours
  };
  // Of the cells from run * kRun on.
  const std::vector<NeighbourRun>& GetNeighbourRuns(size_t run) const { return neighbourRuns_[run]; }

  // Calls visit(cell, cosine of the angle between) in ascending order.
  template <class Visit>
  void VisitNear(const Point& direction, double angle, const Visit& visit) const {
    const double nearest = std::cos(angle), reach = 2 * std::sin(angle / 2);
    const auto getCell = [&](double z) {
      return std::clamp((1 - z) / 2 * static_cast<double>(GetCount()), 0.0, static_cast<double>(GetCount()));
    };
    const auto end = static_cast<size_t>(std::ceil(getCell(direction.z - reach)));
    // Which ones are near can't be foreseen: they are picked without branches first.
    std::array<uint16_t, 256> near;
    for (auto cell = static_cast<size_t>(getCell(direction.z + reach)); cell < end;) {
      size_t count = 0;
      for (const size_t last = std::min(end, cell + near.size()); cell < last; ++cell) {
        near[count] = static_cast<uint16_t>(cell);
        count += direction.Dot(directions_[cell]) >= nearest;
      }
      for (size_t i = 0; i < count; ++i) visit(near[i], direction.Dot(directions_[near[i]]));
    }
  }

 private:
  void FindNeighbourRuns();

  double spacing_;
  std::vector<Point> directions_;
  std::vector<krAnglePair> angles_;
  std::vector<Neighbours> neighbours_;
  std::vector<std::vector<NeighbourRun>> neighbourRuns_;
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
  // Of leaving the way at a place, and going on in any direction from the next one. So many places have to
  // come before that, and behind.
  float parting = std::numeric_limits<float>::infinity();
  size_t shortestPart = 1;
};

// Whether the tool can turn from a cell at a place to one at the next place. By place; where there is none,
// it can.
using krCanTurn = std::function<bool(uint16_t from, uint16_t to)>;
using krTurnChecks = std::vector<krCanTurn>;

struct krDirectionWay {
  std::vector<uint16_t> cells;   // one for each place; none where there is no way
  std::vector<size_t> partings;  // the places behind which it is left, the last one first
};

// The last place of a closed way is the first one again. Only open ways are left.
krDirectionWay FindCheapestWay(const krDirectionLattice& lattice, const krDirectionChoices& choices,
                               const krTurnCosts& costs, bool isClosed, const krTurnChecks& checks = {});

}  // namespace RotConfSpace
