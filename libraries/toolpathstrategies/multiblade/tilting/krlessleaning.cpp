/*
 * Replaces the path of a finished piece by one that leans on less of its way, if there is one. A
 * torn piece is first tried with its leaning ends cut off, by a short length and then by a longer
 * one, and after that as a whole. Each try turns the piece anew through its maps and checks it for
 * collisions. A try that fails puts back the old directions, so that the next one starts from the
 * same piece.
 */
#include "toolpathstrategies/multiblade/tilting/krlessleaning.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/leaning.h"
#include "toolpathstrategies/multiblade/tilting/reducemaps.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnevenly.h"

namespace RotConfSpace {

void krLessLeaning::Improve(krCut& piece) {
  if (piece.size() < 2 || piece.EndsAtStart()) return;
  const krNewTilter& tilter = maps_.GetTilter();
  const double shortWay = tilter.GetShortWay(), much = kLongLeaning * tilter.GetParams().impellerSize;
  const double leaning = MeasureLeaning(piece, infos_);
  if (leaning < much) return;
  // The new way may turn as sharply as the old one did, even where that is beyond the usual bound.
  const double sharpest = std::max(kSharpTurn, GetSharpestTurn(shortWay, piece));
  for (const double ways : {1.0, kShredWays}) {
    // The more is cut off, the more leaning it has to save. If the tool leans on four times the
    // threshold, the first try has to get below three times.
    const double less = leaning - ways * much;
    if (less > 0 && EndBeforeLeaning(piece, ways * shortWay, less, sharpest)) return;
  }
  FindWay(piece, leaning, sharpest);
}

bool krLessLeaning::EndBeforeLeaning(krCut& piece, double length, double leaning, double sharpest) {
  const size_t atStart = piece.isStartComplete ? 0 : CountLeaningPlaces(piece.begin(), piece.end(), length);
  const size_t atEnd = piece.isEndComplete ? 0 : CountLeaningPlaces(piece.rbegin(), piece.rend(), length);
  // At least two positions have to stay between the ends.
  if (atStart + atEnd == 0 || atStart + atEnd + 2 > piece.size()) return false;
  krCut start, end;
  const auto first = std::next(piece.begin(), static_cast<std::ptrdiff_t>(atStart));
  const auto last = std::prev(piece.end(), static_cast<std::ptrdiff_t>(atEnd));
  start.splice(start.end(), piece, piece.begin(), first);
  end.splice(end.end(), piece, last, piece.end());
  piece.SetHeights();
  if (FindWay(piece, leaning, sharpest)) {
    piece.back()->SetReservoir({});
    slice_.SetIncomplete(true);
    return true;
  }
  // The way that failed has restored its positions, so both ends fit on again in their old order.
  piece.splice(piece.begin(), start);
  piece.splice(piece.end(), end);
  piece.SetHeights();
  return false;
}

template <class Iterator>
size_t krLessLeaning::CountLeaningPlaces(Iterator first, Iterator end, double length) {
  if (keepsEnds_ || HasRoomNearLead(*first)) return 0;
  size_t count = 0;
  Iterator place = first;
  // Backwards the heights descend, hence the absolute value. With heights 0, 1, 2, 3 and a length
  // of 2, three places count, provided that the one at 3 has room.
  for (; place != end && std::abs((*place)->GetHeight() - (*first)->GetHeight()) <= length; ++place) ++count;
  return place != end && HasRoomNearLead(*place) ? count : 0;
}

bool krLessLeaning::HasRoomNearLead(const std::shared_ptr<krToolPosition>& position) {
  const krPositionTiltInfo& info = infos_[position];
  if (info.keepDirection || !info.leadTiltGiven) return true;
  const krNewTilter& tilter = maps_.GetTilter();
  const krNewTilterParams& params = tilter.GetParams();
  const double lead = info.prescribedLead;
  // Moves the limits to equal distances from the lead; negative slack narrows them. For limits of
  // -10 and 30 degrees, a lead of 10 and a distance of 15, both slacks are -5, which leaves -5 to
  // 25.
  const krLeadSlack near{params.minLeadAngle - lead + kFarLeaning, lead + kFarLeaning - params.maxLeadAngle};
  return GetArea(tilter.ComputeRawMap(*position, maps_.GetClearance(), near)) > kSliver;
}

bool krLessLeaning::FindWay(krCut& piece, double leaning, double sharpest) {
  constexpr int kMostTries = 8;
  const krNewTilter& tilter = maps_.GetTilter();
  std::vector<std::pair<const krToolPosition*, krToolPosition::Point>> known;
  // Turning overwrites the directions, and checks may add positions. The pointers tell the old
  // ones from those.
  for (const auto& position : piece) known.emplace_back(position.get(), position->GetToolDir());
  for (int i = 0; i < kMostTries; ++i) {
    maps_.MakeMaps(piece);
    if (!maps_.MarkEmptyMaps(piece)) break;
    ReduceMaps(tilter, piece, infos_);
    krEvenTurns turns;
    if (!TurnEvenly(maps_, {}, piece, false, turns) || MeasureLeaning(piece, infos_) >= leaning ||
        GetSharpestTurn(tilter.GetShortWay(), piece) > sharpest)
      break;
    // The gaps are checked only once the neighbours are free. A collision leads to another round,
    // up to the limit of tries.
    const bool isFree =
        checker_.CheckNeighbours(piece, infos_, false) && checker_.CheckGapsBetweenSamples(piece, infos_);
    if (infos_.IsAnyMarked(piece, &krPositionTiltInfo::splitBefore)) break;  // moves there aren't checked
    if (isFree) return true;
  }
  auto position = piece.begin();
  for (const auto& [old, direction] : known) {
    while (position->get() != old) piece.MovePositionToReservoir(position++);  // it was put between them
    (*position)->SetToolDir(direction);
    krToolPositionCreator::UpdateToolDirReverse(**position++);
  }
  return false;
}

}  // namespace RotConfSpace
