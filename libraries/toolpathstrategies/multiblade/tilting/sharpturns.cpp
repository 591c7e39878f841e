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

// The first one above the angle from here on: its end, and the last position before it.
struct Turn {
  size_t from, to;
};
std::optional<Turn> FindTurn(double size, const Walk& walk, double limit, size_t start = 0) {
  const double reach = kShortWay * size;
  for (size_t from = start, to = start; from < walk.GetCount() && to < walk.GetEnd(); ++to) {
    const auto getWay = [&] { return walk.GetHeight(to) - walk.GetHeight(from); };
    while (getWay() > reach && from + 1 < to) ++from;
    // Over longer ways between two positions tools may turn further.
    const double angle = limit * std::max(1.0, getWay() / reach);
    if (walk[from]->GetToolDir().Dot(walk[to]->GetToolDir()) < std::cos(std::min(angle, mathdef::kPi)))
      return Turn{from, to};
  }
  return {};
}

// Turns each direction towards the mean of those near it.
void LevelTurns(double size, krCut& cut) {
  mathdef::krLinearSpline<double, krToolPosition::Point> directions;
  for (const auto& position : cut) directions.Insert(position->GetHeight(), position->GetToolDir());
  constexpr int kSteps = 4;  // to both sides, over three times the reach
  const double step = 3 * kShortWay * size / kSteps, length = cut.GetLength();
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

std::optional<krTurn> FindSharpTurn(double size, krCut& cut, double lastEnd, double limit) {
  const Walk walk(cut, false);
  size_t from = 0;
  while (from + 1 < walk.GetCount() && walk.GetHeight(from + 1) <= lastEnd) ++from;
  const auto turn = FindTurn(size, walk, limit, from);
  if (!turn) return {};
  return krTurn{walk.GetHeight(turn->from), walk.GetHeight(turn->to)};
}

bool HasSharpTurn(double size, krCut& cut, bool isClosed) {
  cut.SetHeights();
  return FindTurn(size, Walk(cut, isClosed), kSharpTurn).has_value();
}

double GetSharpestTurn(double size, krCut& cut) {
  cut.SetHeights();
  const Walk walk(cut, false);
  double low = 0, high = mathdef::kPi;
  while (high - low > 0.1 * mathdef::kDegToRad) {
    const double middle = (low + high) / 2;
    (FindTurn(size, walk, middle) ? low : high) = middle;
  }
  return high;
}

void LevelSharpTurns(double size, krCut& cut) {
  constexpr int kMostRounds = 5;
  for (int round = 0; round < kMostRounds && HasSharpTurn(size, cut); ++round) LevelTurns(size, cut);
}

}  // namespace RotConfSpace
