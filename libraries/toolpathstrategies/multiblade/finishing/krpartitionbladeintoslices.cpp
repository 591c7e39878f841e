/*
 * Three passes over a blade's slices, each of which splits cuts in place with RemoveRange and puts
 * the rest into a slice directly behind, where the same loop comes to it next. They differ in what
 * counts as a turn: t running back by a step, the travel crossing the channels' way at right
 * angles, or the first reversal of t. Slice iterators are used again after an insertion, so the
 * blade must be a container that keeps them valid. From the leading to the trailing edge t falls.
 */
#include "toolpathstrategies/multiblade/finishing/krpartitionbladeintoslices.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace RotConfSpace {
namespace {

// Behind the slice that the cut was split from.
krSlice& InsertSlice(krBlade& blade, krBlade::iterator slice, const std::shared_ptr<krCut>& cut) {
  const auto added = std::make_shared<krSlice>();
  added->SetType((*slice)->GetType());
  added->push_back(cut);
  return **blade.insert(std::next(slice), added);
}

void SetDirection(krSlice& slice, bool isLeadingToTrailing) {
  isLeadingToTrailing ? slice.SetLeadingToTrailing() : slice.SetTrailingToLeading();
}

// The part up to the next open edge stays in the slice.
void Partition(krBlade& blade, krBlade::iterator slice, krPartitionBladeIntoSlices::OpenEdges edges,
               double step) {
  krCut& cut = *(*slice)->front();
  while (auto isLeadingToTrailing = cut.IsCurDirLeadToTrail(cut.begin(), step)) {
    auto turn = cut.begin();
    while (true) {
      const auto next = cut.FindNextWithDir(!*isLeadingToTrailing, turn, step);
      if (next == turn && !cut.IsClosed()) return;
      turn = next;
      // Travel from the leading edge turns at the trailing one, and the other way round. A turn at
      // an edge that isn't open is passed, and the search goes on with the opposite direction.
      if (*isLeadingToTrailing ? edges.trailing : edges.leading) break;
      isLeadingToTrailing = !*isLeadingToTrailing;
    }
    const bool wasClosed = cut.IsClosed();
    if (const auto rest = cut.RemoveRange(turn, turn, false)) {
      krSlice& added = InsertSlice(blade, slice, rest);
      // With both edges open each part runs from edge to edge. Otherwise a part may go round the
      // other edge, and has no single direction to tell.
      if (edges.leading && edges.trailing) {
        SetDirection(**slice, *isLeadingToTrailing);
        SetDirection(added, !*isLeadingToTrailing);
      }
    }
    // Of an open cut the rest lies in the next slice, which the caller visits. A closed one is
    // searched once more, as a single split needn't have parted it.
    if (!wasClosed) return;
  }
}

// Where a closed cut runs across the channels' way at both edges.
struct EdgeTurns {
  krCut::iterator leading, trailing;  // the end when there is none
};

EdgeTurns FindEdgeTurns(krCut& cut, bool isClockwise, const std::function<double(double)>& twistAngle,
                        double toolRadius) {
  constexpr double kTurn = 2 * mathdef::kPi;
  EdgeTurns turns{cut.end(), cut.end()};
  auto cursor = cut.begin();
  double previous = 0;
  for (auto position = cut.begin(); position != cut.end(); ++position) {
    const double t = (*position)->GetT();
    const double angle = mathdef::WrapToNearest(
        0,
        cut.GetMoveDirAngle(cursor, (*position)->GetHeight(), toolRadius) - (twistAngle ? twistAngle(t) : 0),
        kTurn);
    const double before = mathdef::WrapToNearest(angle, previous, kTurn);
    previous = angle;
    if (position == cut.begin()) continue;
    // From 80 to 100 degrees the product is 10 * -10, so 90 is passed. From 170 to -170 the
    // earlier angle becomes -190, and neither side is passed.
    const auto passes = [&](double across) { return (angle - across) * (before - across) <= 0; };
    const bool turnsUp = passes(mathdef::kPi / 2);
    if (!turnsUp && !passes(-mathdef::kPi / 2)) continue;
    // Of several turns the outermost counts: the highest t at the leading edge, the lowest at the
    // trailing one.
    if (turnsUp == isClockwise) {
      if (turns.leading == cut.end() || t >= (*turns.leading)->GetT()) turns.leading = position;
    } else {
      if (turns.trailing == cut.end() || t <= (*turns.trailing)->GetT()) turns.trailing = position;
    }
  }
  // The last position stands for the first one.
  for (auto* turn : {&turns.leading, &turns.trailing}) {
    if (*turn == std::prev(cut.end())) *turn = cut.begin();
  }
  return turns;
}

// The first position behind the start where t turns back; the end if it never does.
krCut::iterator FindTurn(krCut& cut) {
  // Positions level with the start are skipped, but a level step after that is a turn: 5, 5, 7, 9,
  // 8 gives the 9, and 5, 7, 7, 9 the first 7.
  if (cut.empty()) return cut.end();
  const double start = cut.front()->GetT();
  for (auto turn = cut.begin(); std::next(turn) != cut.end(); ++turn) {
    const double t = (*turn)->GetT(), next = (*std::next(turn))->GetT();
    if ((t > start && t >= next) || (t < start && t <= next)) return turn;
  }
  return cut.end();
}

}  // namespace

void krPartitionBladeIntoSlices::PartitionBladeIntoSlices(krBlade& blade, OpenEdges edges, double step) {
  if (!edges.leading && !edges.trailing) return;
  for (auto slice = blade.begin(); slice != blade.end(); ++slice) {
    if ((*slice)->size() != 1) continue;
    double lowest, highest;
    if (!(*slice)->front()->GetExtremeTs(lowest, highest)) {
      throw misc::krException(0,
                              L"RotConfSpace::krPartitionBladeIntoSlices::PartitionBladeIntoSlices: "
                              L"GetExtremeTs failed");
    }
    // A step longer than the cut's range in t would find no turn: with t from 2 to 3 and a step of
    // 5, 0.99 is used.
    if (lowest < highest) Partition(blade, slice, edges, std::min(step, 0.99 * (highest - lowest)));
  }
}

void krPartitionBladeIntoSlices::PartitionClosedCuts(krBlade& blade, OpenEdges edges,
                                                     const std::function<double(double)>& twistAngle,
                                                     double toolRadius) {
  if (!edges.leading && !edges.trailing) return;
  for (auto slice = blade.begin(); slice != blade.end(); ++slice) {
    if ((*slice)->size() != 1 || !(*slice)->front()->IsClosed()) continue;
    krCut& cut = *(*slice)->front();
    // FindEdgeTurns looks up directions by height.
    cut.SetHeights();
    const EdgeTurns turns = FindEdgeTurns(cut, (*slice)->IsClockwise(), twistAngle, toolRadius);
    if (turns.leading == cut.end() || turns.trailing == cut.end()) continue;
    // Opened here first, so that the split at the trailing edge leaves the way there in this slice
    // and the way back in the next.
    if (edges.leading) cut.RemoveRange(turns.leading, turns.leading, false);
    if (!edges.trailing) continue;
    if (const auto rest = cut.RemoveRange(turns.trailing, turns.trailing, false)) {
      SetDirection(InsertSlice(blade, slice, rest), false);
      SetDirection(**slice, true);
    }
  }
}

void krPartitionBladeIntoSlices::SplitSlicesByTDirection(krBlade& blade) {
  for (auto slice = blade.begin(); slice != blade.end(); ++slice) {
    krSlice& first = **slice;
    if (first.size() == 1 && first.front()->IsClosed()) {
      krCut& cut = *first.front();
      const auto turn = FindTurn(cut);
      // Begins the cut at an extreme of t. With 5, 7, 9, 6, 3, 4 that is the 9, and two parts
      // result; begun at 5 it would make three.
      if (turn != cut.end()) cut.RotateTo(turn);
      cut.SetClosed(false);
    }
    // The other cuts, and what follows the first turn, are visited next.
    while (first.size() > 1) {
      // From the back, since each goes directly behind the first: of A, B, C first C and then B is
      // inserted, which keeps their order.
      InsertSlice(blade, slice, first.back());
      first.pop_back();
    }
    if (first.empty() || first.front()->empty()) continue;
    krCut& cut = *first.front();
    const auto turn = FindTurn(cut);
    if (turn != cut.end()) {
      if (const auto rest = cut.RemoveRange(turn, turn, false)) InsertSlice(blade, slice, rest);
    }
    SetDirection(first, !(cut.back()->GetT() > cut.front()->GetT()));
    while (cut.size() > 1 && (*std::next(cut.begin()))->GetT() == cut.front()->GetT()) cut.pop_front();
  }
}

}  // namespace RotConfSpace
