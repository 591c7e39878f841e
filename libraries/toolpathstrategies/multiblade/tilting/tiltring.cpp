// Cuts beside narrow channels run round all blades of a wheel, and repeat themselves from blade to blade.
#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

// The stretch between two heights, with a position at both ends.
std::shared_ptr<krSlice> CopyStretch(const krSlice& slice, double from, double to) {
  const auto copy = slice.Clone();
  krCut& cut = *copy->front();
  const auto first = cut.AddInterpolatedPointByHeight(from), last = cut.AddInterpolatedPointByHeight(to);
  cut.SetClosed(false);
  cut.erase(std::next(last), cut.end());
  cut.erase(cut.begin(), first);
  cut.back()->SetReservoir({});
  return copy;
}

// The height near another one where the cut comes closest to a point. Lengths depend on which positions a cut
// has kept, so that equal sectors differ a little.
double FindHeight(const krCut& cut, const krToolPosition::Point& point, double height, double step) {
  constexpr int kSteps = 5;
  for (int i = 0; i < kSteps && 0 < height && height < cut.GetLength(); ++i) {
    const auto center = cut.GetPointByHeight(height)->GetSphereCenter();
    const auto ahead = cut.GetPointByHeight(height + step)->GetSphereCenter() - center;
    height += (point - center).Dot(ahead) / std::max(ahead.Length(), 1e-300);
  }
  return height;
}

}  // namespace

bool krNewTilterInterface::TiltRing(krSlice& slice) const {
  const int sectorCount = GetTilter().GetParams().sectors.equal;
  if (sectorCount < 4 || slice.size() != 1) return false;  // as much as three sectors are tilted
  // What stands beside one sector must not turn the tool in all of them.
  const auto& obstacles = GetTilter().GetParams().obstacles;
  if (obstacles && !obstacles->empty()) return false;
  krCut& ring = *slice.front();
  if (!ring.EndsAtStart() || !ring.RunsRoundPart()) return false;
  ring.SetHeights();
  const double tolerance = kSameWay * GetTilter().GetParams().calcTolerance;

  const krToolPosition& start = *ring.front();
  constexpr double kSameLength = 0.1;  // equal sectors differ by less
  const double length = ring.GetLength() / sectorCount;
  double turn = 0, sector = 0;
  for (const double sign : {1, -1}) {
    const auto next = start.Clone();
    creator_->TurnAboutPart(*next, sign * 2 * mathdef::kPi / sectorCount);
    const krToolPosition::Point& center = next->GetSphereCenter();
    const double height = FindHeight(ring, center, length, tolerance);
    if (std::abs(height - length) > kSameLength * length) continue;
    if (cadcam::Distance(ring.GetPointByHeight(height)->GetSphereCenter(), center) > tolerance) continue;
    turn = sign * 2 * mathdef::kPi / sectorCount;
    sector = height;
  }
  if (turn == 0) return false;
  const auto one = CopyStretch(slice, 0, sector);
  krCut& piece = *one->front();
  // All sectors from the first to before the last one, in place of the ring.
  const auto repeat = [&](int first, int last) {
    const auto repeated = slice.Clone();
    krCut& cut = *repeated->front();
    cut.clear();
    for (int i = first; i < last; ++i) {
      if (!cut.empty()) cut.pop_back();
      const auto next = one->front()->Clone();
      for (const auto& position : *next) creator_->TurnAboutPart(*position, i * turn);
      cut.splice(cut.end(), *next);
    }
    cut.SetHeights();
    return repeated;
  };
  const auto untilted = repeat(0, sectorCount);
  // Sectors keep other positions of the same way, and their chords differ.
  const double beside = GetTilter().GetParams().calcTolerance;
  if (!LiesOn(*untilted->front(), ring, beside) || !LiesOn(ring, *untilted->front(), beside)) return false;

  // The tool comes out of a sector as it came into it. How it leans there, two sectors tell that meet there;
  // and on the way it goes over from the second one's directions to the first one's.
  const auto two = repeat(-1, 1);
  two->front()->SetClosed(false);
  (*this)(*two);
  if (two->IsIncomplete() || two->size() != 1) return false;
  krCut& around = *two->front();
  around.SetHeights();
  piece.SetHeights();
  const auto middle = around.FindClosestSphereCenter(around.begin(), around.end(), start.GetSphereCenter());
  const double first = (*middle)->GetHeight();
  for (const auto& position : piece) {
    const double height = position->GetHeight();
    const auto before = around.GetPointByHeight(height), behind = around.GetPointByHeight(first + height);
    creator_->TurnAboutPart(*before, turn);
    position->SetToolDir(
        mathdef::TurnTowards(behind->GetToolDir(), before->GetToolDir(), height / piece.GetLength()));
    krToolPositionCreator::UpdateToolDirReverse(*position);
  }
  piece.back() = piece.front()->Clone();
  piece.back()->SetReservoir({});
  creator_->TurnAboutPart(*piece.back(), turn);
  krNewTilterParams params = GetTilter().GetParams();
  params.keepCutEnds = true;
  const krNewTilterInterface tilter(params, creator_, GetCache());
  const auto anew = one->Clone();
  tilter.TestSlice(*one);
  const auto isEven = [&](const krSlice& tilted) {
    return !tilted.IsIncomplete() && tilted.size() == 1 &&
           GetSharpestTurn(GetShortWay(), *tilted.front()) <= kTurnOnTheSpot;
  };
  if (!isEven(*one)) {
    tilter(*anew);
    if (isEven(*anew)) *one = *anew;
  }
  if (one->IsIncomplete() || one->size() != 1 || !GetSectorCheck().AreFree({one})) return false;

  const auto tilted = repeat(0, sectorCount);
  krCut& cut = *tilted->front();
  cut.back()->SetSphereCenter(cut.front()->GetSphereCenter());
  cut.back()->SetToolDir(cut.front()->GetToolDir());
  if (!GetSectorCheck().AreFree({tilted}, turn)) return false;
  slice = *tilted;
  return true;
}

}  // namespace RotConfSpace
