#include "engine/link/searchwayout.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <random>

#include "engine/link/turninsteps.h"
#include "mathdef/krangles.h"

namespace {

using Point = CIntersectionPoint::Point;
using Places = std::vector<CIntersectionPoint>;

constexpr size_t kMostTries = 60000;  // a second or two; a holder between blades and a clamp took 14,000
constexpr size_t kTriesOfCell = 300;  // small rooms are known sooner
constexpr double kLargestTurn = 5 * mathdef::kDegToRad;  // on one move
// From the start. Machines may not follow farther, and their tables are no part of the job.
constexpr double kFarthestTurn = 60 * mathdef::kDegToRad;

// A tree of free moves grows from the start by chance, mostly where little was tried.
class Search {
 public:
  Search(const CIntersectionPoint& start, double toolDiameter, double largestTurn,
         const krWayOutQuestions& questions)
      : diameter_(toolDiameter), largestTurn_(largestTurn), questions_(questions) {
    Add(start, 0);
  }

  Places Run() {
    for (size_t i = 0; i < kMostTries && i < kTriesOfCell * cells_.size(); ++i) {
      const size_t from = ChooseNode();
      const CIntersectionPoint to = MoveByChance(nodes_[from].place);
      if (to.toolAxis.Dot(nodes_.front().place.toolAxis) < std::cos(kFarthestTurn) || !IsFree(from, to))
        continue;
      Add(to, from);
      if (questions_.isOut(to)) return GetWayToLast();
    }
    return {};
  }

 private:
  struct Node {
    CIntersectionPoint place;
    size_t before;
  };
  // Places that are near to each other.
  struct Cell {
    std::vector<size_t> nodes;
    int tries = 0;
  };

  // From 0 to 1. The distributions of the standard library differ from one to the other.
  double Roll() { return static_cast<double>(dice_()) * 0x1p-32; }
  Point RollSide(const Point& axis) {
    const Point side = cadcam::GetPerpendicular(axis);
    const double angle = 2 * mathdef::kPi * Roll();
    return side * std::cos(angle) + axis.Cross(side) * std::sin(angle);
  }

  void Add(const CIntersectionPoint& place, size_t before) {
    const Point tip = place.position / diameter_, top = tip + Point(place.toolAxis) * kLength;
    std::array key{tip.x, tip.y, tip.z, top.x, top.y, top.z};
    for (double& coordinate : key) coordinate = std::floor(coordinate);
    const auto [known, isNew] = numbers_.try_emplace(key, cells_.size());
    if (isNew) cells_.emplace_back();
    cells_[known->second].nodes.push_back(nodes_.size());
    nodes_.push_back({place, before});
  }

  size_t ChooseNode() {
    constexpr int kCandidates = 16;
    const auto roll = [&] { return &cells_[dice_() % cells_.size()]; };
    Cell* best = roll();
    for (int i = 1; i < kCandidates; ++i) {
      if (Cell* other = roll(); other->tries < best->tries) best = other;
    }
    ++best->tries;
    return best->nodes[dice_() % best->nodes.size()];
  }

  // Long moves for open spaces and short ones for narrow ones: along the axis, aside, and about the tip or a
  // place of the shank.
  CIntersectionPoint MoveByChance(CIntersectionPoint place) {
    const double length = diameter_ * std::exp2(5 * Roll() - 2);
    const auto rollPart = [&] { return std::pow(Roll(), 3); };
    const Point axis(place.toolAxis), side = RollSide(axis);
    const Point turned = (axis + side * (rollPart() * length / (kLength * diameter_))).Normalized();
    const double pivot = rollPart() * kLength * diameter_;
    place.position += (axis - turned) * pivot;
    place.position += axis * (rollPart() * length);
    const Point drift = RollSide(axis);
    place.position += drift * (rollPart() * length / 4);
    place.toolAxis = place.normal = CIntersectionPoint::Vector(turned);
    return place;
  }

  bool IsFree(size_t from, const CIntersectionPoint& to) const {
    return questions_.isFree(TurnInSteps(nodes_[from].place, to, largestTurn_), from == 0);
  }

  // Without the detours that can be left out.
  Places GetWayToLast() const {
    std::vector<size_t> branch{nodes_.size() - 1};
    while (branch.back() != 0) branch.push_back(nodes_[branch.back()].before);
    Places way{nodes_.front().place};
    for (size_t at = branch.size() - 1; at > 0;) {
      size_t next = 0;
      while (next + 1 < at && !IsFree(branch[at], nodes_[branch[next]].place)) ++next;
      const Places part = TurnInSteps(way.back(), nodes_[branch[next]].place, largestTurn_);
      way.insert(way.end(), part.begin() + 1, part.end());
      at = next;
    }
    return way;
  }

  static constexpr double kLength = 10;  // of a tool, about, in diameters
  const double diameter_, largestTurn_;
  const krWayOutQuestions& questions_;
  std::vector<Node> nodes_;
  std::vector<Cell> cells_;
  std::map<std::array<double, 6>, size_t> numbers_;  // of the cells, by where tip and top are
  std::mt19937 dice_;
};

}  // namespace

Places SearchWayOut(const CIntersectionPoint& start, double toolDiameter, double largestTurn,
                    const krWayOutQuestions& questions) {
  const double turn = largestTurn > 0 ? std::min(largestTurn, kLargestTurn) : kLargestTurn;
  return Search(start, toolDiameter, turn, questions).Run();
}
