#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

// Within this part of the wheel's size.
constexpr double kSharpTurn = 8 * mathdef::kDegToRad, kReach = 0.01;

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

// The first one from here on: its end, and the last position before it.
struct Turn {
  size_t from, to;
};
std::optional<Turn> FindSharpTurn(double size, const Walk& walk, size_t start = 0) {
  const double reach = kReach * size;
  for (size_t from = start, to = start; from < walk.GetCount() && to < walk.GetEnd(); ++to) {
    const auto getWay = [&] { return walk.GetHeight(to) - walk.GetHeight(from); };
    while (getWay() > reach && from + 1 < to) ++from;
    // Over longer ways between two positions tools may turn further.
    const double angle = kSharpTurn * std::max(1.0, getWay() / reach);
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
  const double step = 3 * kReach * size / kSteps, length = cut.GetLength();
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

std::optional<krTurn> FindSharpTurn(double size, krCut& cut, double lastEnd) {
  const Walk walk(cut, false);
  size_t from = 0;
  while (from + 1 < walk.GetCount() && walk.GetHeight(from + 1) <= lastEnd) ++from;
  const auto turn = FindSharpTurn(size, walk, from);
  if (!turn) return {};
  return krTurn{walk.GetHeight(turn->from), walk.GetHeight(turn->to)};
}

bool HasSharpTurn(double size, krCut& cut) {
  cut.SetHeights();
  return FindSharpTurn(size, Walk(cut, cut.EndsAtStart())).has_value();
}

bool LoosenSharpTurns(double size, krCut& cut, krPositionTiltInfos& infos, bool isClosed) {
  const Walk walk(cut, isClosed);
  const size_t count = walk.GetCount();
  constexpr double kFarAway = 2;
  bool isLoosened = false;
  // Twice as many each time, but none far away. Goes back with a step of count - 1.
  const auto loosen = [&](size_t at, size_t step) {
    const size_t end = isClosed ? at : step == 1 ? 0 : count - 1;
    double way = 0;
    int more = 1;
    do {
      krPositionTiltInfo& info = infos[walk[at]];
      if (info.keepDirection) return;
      if (info.hasMap) {
        more += info.takesAllFree ? 1 : -1;
        isLoosened |= !info.takesAllFree;
        info.takesAllFree = true;
      }
      const krToolPosition& last = *walk[at];
      at = (at + step) % count;
      way += cadcam::Distance(last.GetSphereCenter(), walk[at]->GetSphereCenter());
    } while (more > 0 && at != end && way < kFarAway * size);
  };
  for (auto turn = FindSharpTurn(size, walk); turn; turn = FindSharpTurn(size, walk, turn->to)) {
    loosen(turn->from % count, count - 1);
    loosen(turn->to % count, 1);
  }
  if (isClosed) infos[cut.back()].takesAllFree = infos[cut.front()].takesAllFree;
  return isLoosened;
}

void LevelSharpTurns(double size, krCut& cut) {
  constexpr int kMostRounds = 5;
  for (int round = 0; round < kMostRounds && HasSharpTurn(size, cut); ++round) LevelTurns(size, cut);
}

}  // namespace RotConfSpace
