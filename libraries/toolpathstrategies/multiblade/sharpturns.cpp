/*
 * Finds where a cut's tool direction turns by more than 8 degrees within a hundredth of the
 * wheel's size, and eases it in one of two ways. Loosening only marks samples in the tilt infos,
 * for a new search of the path. Levelling changes the tool directions themselves.
 */
#include "toolpathstrategies/multiblade/sharpturns.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "mathdef/krlinearspline.h"
#include "platform/tpengine/impeller/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

// Within this part of the wheel's size.
constexpr double kSharpTurn = 8 * mathdef::kDegToRad, kReach = 0.01;

// The first one from here on: its end, and the last position before it. Without, both are the cut's end.
struct Turn {
  krCut::iterator from, to;
};
// Slides a window along the cut and compares the directions at its ends. Heights must be set and
// rise along the cut. For a size of 200 the window is at most 2 long.
Turn FindSharpTurn(double size, krCut& cut, krCut::iterator start) {
  for (auto from = start, to = start; to != cut.end(); ++to) {
    while ((*to)->GetHeight() - (*from)->GetHeight() > kReach * size) ++from;
    if ((*from)->GetToolDir().Dot((*to)->GetToolDir()) < std::cos(kSharpTurn)) return {from, to};
  }
  return {cut.end(), cut.end()};
}

}  // namespace

bool HasSharpTurn(double size, krCut& cut) {
  cut.SetHeights();
  return FindSharpTurn(size, cut, cut.begin()).to != cut.end();
}

bool LoosenSharpTurns(double size, krCut& cut, krPositionTiltInfos& infos) {
  bool isLoosened = false;
  // Twice as many each time.
  const auto loosen = [&](auto position, auto end) {
    // Samples that are free already raise the count, so repeated calls free 1, then 2, then 4 more
    // on each side, 7 in all. Those without a map don't count.
    for (int more = 1; more > 0 && position != end; ++position) {
      krPositionTiltInfo& info = infos[*position];
      if (info.keepDirection) return;
      if (!info.hasMap) continue;
      more += info.takesAllFree ? 1 : -1;
      isLoosened |= !info.takesAllFree;
      info.takesAllFree = true;
    }
  };
  for (Turn turn = FindSharpTurn(size, cut, cut.begin()); turn.to != cut.end();
       turn = FindSharpTurn(size, cut, turn.to)) {
    // The reverse iterator points at turn.from itself, so one walk goes back from there and the
    // other goes on from turn.to.
    loosen(std::make_reverse_iterator(std::next(turn.from)), cut.rend());
    loosen(turn.to, cut.end());
  }
  return isLoosened;
}

void LevelSharpTurns(double size, krCut& cut) {
  if (!HasSharpTurn(size, cut)) return;
  mathdef::krLinearSpline<double, krToolPosition::Point> directions;
  // Copied before the loop overwrites them, so that each average is taken from the old directions.
  for (const auto& position : cut) directions.Insert(position->GetHeight(), position->GetToolDir());
  constexpr int kSteps = 4;  // to both sides, over three times the reach
  // For a size of 200 the step is 1.5, and nine samples span 6 to each side. At the ends clamping
  // repeats the outermost direction.
  const double step = 3 * kReach * size / kSteps, length = cut.GetLength();
  for (const auto& position : cut) {
    krToolPosition::Point sum;
    for (int i = -kSteps; i <= kSteps; ++i)
      sum += directions.Evaluate(std::clamp(position->GetHeight() + i * step, 0.0, length));
    position->SetToolDir(sum.Normalized());
    krToolPositionCreator::UpdateToolDirReverse(*position);
  }
}

}  // namespace RotConfSpace
