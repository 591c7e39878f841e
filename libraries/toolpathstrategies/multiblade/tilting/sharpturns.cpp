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

// Calls visit(from, to, turn) for each position from here on, and the last one before it that isn't nearer
// than the short way, until it returns true.
template <class Visit>
void VisitTurns(double shortWay, const Walk& walk, size_t start, const Visit& visit) {
  for (size_t from = start, to = start; from < walk.GetCount() && to < walk.GetEnd(); ++to) {
    const auto getWay = [&] { return walk.GetHeight(to) - walk.GetHeight(from); };
    while (getWay() > shortWay && from + 1 < to) ++from;
    // Over longer ways between two positions tools may turn further.
    const double turn = mathdef::SafeAcos(walk[from]->GetToolDir().Dot(walk[to]->GetToolDir()), 1e-9);
    if (visit(from, to, turn / std::max(1.0, getWay() / shortWay))) return;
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

void LevelSharpTurns(double shortWay, krCut& cut) {
  constexpr int kMostRounds = 5;
  for (int round = 0; round < kMostRounds && HasSharpTurn(shortWay, cut); ++round) LevelTurns(shortWay, cut);
}

}  // namespace RotConfSpace
