#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "mathdef/krlinearspline.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

// The positions of a cut. Those of a closed one come again behind its end, which is its start.
class Walk {
 public:
  Walk(krCut& cut, bool isClosed) : positions_(cut.begin(), cut.end()), isClosed_(isClosed) {
    if (!isClosed) return;
    length_ = cut.GetLength();
    positions_.pop_back();
  }
  size_t GetCount() const { return positions_.size(); }
  size_t GetEnd() const { return isClosed_ ? 2 * GetCount() : GetCount(); }
  const std::shared_ptr<krToolPosition>& operator[](size_t i) const { return positions_[i % GetCount()]; }
  double GetHeight(size_t i) const { return (*this)[i]->GetHeight() + (i < GetCount() ? 0 : length_); }

 private:
  std::vector<std::shared_ptr<krToolPosition>> positions_;
  bool isClosed_;
  double length_ = 0;
};

// Calls visit(from, to, turn) for each short way that begins or ends at a position, until it returns true.
// The positions are those next to its ends. Between positions tools turn evenly.
template <class Visit>
void VisitTurns(double shortWay, const Walk& walk, size_t start, const Visit& visit) {
  const auto getDirection = [&](size_t before, double height) {
    const double from = walk.GetHeight(before), way = walk.GetHeight(before + 1) - from;
    const double share = way > 0 ? (height - from) / way : 1;
    return mathdef::TurnTowards(walk[before]->GetToolDir(), walk[before + 1]->GetToolDir(), share);
  };
  const auto getTurn = [](const krToolPosition::Point& a, const krToolPosition::Point& b) {
    return mathdef::SafeAcos(a.Dot(b), 1e-9);
  };
  for (size_t from = start, to = start; from < walk.GetCount() && to < walk.GetEnd(); ++to) {
    for (; walk.GetHeight(to) - walk.GetHeight(from) > shortWay; ++from) {
      const auto end = getDirection(to - 1, walk.GetHeight(from) + shortWay);
      if (visit(from, to, getTurn(walk[from]->GetToolDir(), end))) return;
    }
    const size_t before = from > start ? from - 1 : from;
    const auto first =
        from > start ? getDirection(before, walk.GetHeight(to) - shortWay) : walk[from]->GetToolDir();
    if (visit(before, to, getTurn(first, walk[to]->GetToolDir()))) return;
  }
}

// Turns each direction towards the mean of those near it.
void LevelTurns(double shortWay, krCut& cut) {
  mathdef::krLinearSpline<double, krToolPosition::Point> directions;
  for (const auto& position : cut) directions.Insert(position->GetHeight(), position->GetToolDir());
  constexpr int kSteps = 4;  // to both sides, over three short ways
  const double step = 3 * shortWay / kSteps, length = cut.GetLength();
  const bool isClosed = cut.EndsAtStart();
  const auto getInside = [&](double height) {
    return isClosed ? mathdef::PositiveModulo(height, length) : std::clamp(height, 0.0, length);
  };
  for (const auto& position : cut) {
    krToolPosition::Point sum;
    for (int i = -kSteps; i <= kSteps; ++i)
      sum += directions.Evaluate(getInside(position->GetHeight() + i * step));
    position->SetToolDir(sum.Normalized());
    krToolPositionCreator::UpdateToolDirReverse(*position);
  }
}

}  // namespace

std::optional<krTurn> FindSharpTurn(double shortWay, krCut& cut, double lastEnd, double limit) {
  const Walk walk(cut, false);
  size_t from = 0;
  while (from + 1 < walk.GetCount() && walk.GetHeight(from + 1) <= lastEnd) ++from;
  std::optional<krTurn> found;
  VisitTurns(shortWay, walk, from, [&](size_t first, size_t last, double turn) {
    if (turn > limit) found = {walk.GetHeight(first), walk.GetHeight(last)};
    return found.has_value();
  });
  return found;
}

double GetSharpestTurn(double shortWay, krCut& cut, bool isClosed) {
  cut.SetHeights();
  double sharpest = 0;
  VisitTurns(shortWay, Walk(cut, isClosed), 0, [&](size_t, size_t, double turn) {
    sharpest = std::max(sharpest, turn);
    return false;
  });
  return sharpest;
}

std::shared_ptr<krToolPosition> FindMiddleOfSharpestTurn(double shortWay, krCut& cut, bool isClosed,
                                                         double limit) {
  cut.SetHeights();
  const Walk walk(cut, isClosed);
  size_t from = 0, to = 0;
  VisitTurns(shortWay, walk, 0, [&](size_t first, size_t last, double turn) {
    if (turn > limit) {
      from = first;
      to = last;
      limit = turn;
    }
    return false;
  });
  if (from == to) return {};
  const krToolPosition::Point &start = walk[from]->GetToolDir(), &end = walk[to]->GetToolDir();
  size_t middle = from + 1;
  while (middle < to && walk[middle]->GetToolDir().Dot(start) > walk[middle]->GetToolDir().Dot(end)) ++middle;
  return walk[middle % walk.GetCount() == 0 ? middle + 1 : middle];
}

void LevelSharpTurns(double shortWay, krCut& cut) {
  constexpr int kMostRounds = 5;
  for (int round = 0; round < kMostRounds && HasSharpTurn(shortWay, cut); ++round) LevelTurns(shortWay, cut);
}

}  // namespace RotConfSpace
