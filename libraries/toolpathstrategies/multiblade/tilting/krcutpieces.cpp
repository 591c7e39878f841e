/*
 * Splits a cut where the tool finds no free direction or where a caller parts it, and hands the
 * pieces back to the slice. Marks in the position records drive this: a position without free
 * direction is taken out, and a split mark parts the cut without losing one. Each removal looks
 * ahead to its neighbour, which may mark more positions, so a gap grows until something usable
 * follows. A record goes before its position does. Once splitting is done, the pieces take the
 * place of the cut.
 */
#include "toolpathstrategies/multiblade/tilting/krcutpieces.h"

#include <iterator>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

void OpenLoop(krCut& piece, krCut::iterator first, krCut::iterator last) {
  if (first != last) {
    piece.RemoveRange(first, last, true);
    return;
  }
  // Nothing is taken out but the second copy of the first position.
  piece.RotateTo(first);
  piece.pop_back();
  piece.SetClosed(false);
  piece.isStartComplete = piece.isEndComplete = false;
}

}  // namespace

// The start must not lie before the end along the cut. With equal heights both calls give the same
// place, and each piece then needs its own record there.
void krCutPieces::Part(iterator at, double end, double start) {
  krCut& piece = **at;
  piece.SetClosed(false);  // loops were turned as open cuts if they get here
  const auto addPlace = [&](double height) {
    const size_t count = piece.size();
    const auto place = piece.AddInterpolatedPointByHeight(height);
    // Only a place that was really inserted lacks a record; one that was there already keeps its
    // own.
    if (piece.size() > count) infos_.Add(*place, *std::prev(place), *std::next(place));
    return place;
  };
  const auto last = addPlace(end), first = addPlace(start);
  const bool isShared = first == last;
  const std::shared_ptr<krCut> rest = piece.RemoveRange(isShared ? first : std::next(last), first, !isShared);
  if (isShared) infos_[piece.back()] = infos_[rest->front()];
  piece.isEndComplete = rest->isStartComplete = false;
  insert(std::next(at), rest);
  slice_.SetIncomplete(true);
}

void krCutPieces::SplitAtUnusablePositions(iterator at) {
  TrimEnds(**at);
  krCut* piece = at->get();
  if (piece->empty()) return;
  // Nothing lies before the first position, so a split there would have no meaning.
  infos_[piece->front()].splitBefore = false;
  for (auto position = piece->begin(); position != piece->end();) {
    const krPositionTiltInfo& info = infos_[*position];
    if (!info.noFreeDirection && !info.splitBefore) {
      ++position;
      continue;
    }
    slice_.SetIncomplete(true);
    auto next = position;
    // With only a split mark the range stays empty: the cut is parted, but no position is lost.
    while (next != piece->end() && infos_[*next].noFreeDirection) {
      infos_.Remove(*next);
      LookAhead(++next, piece->end());
    }
    // The next piece begins here. With the mark still set, the walk would split at the same place
    // again.
    if (next != piece->end()) infos_[*next].splitBefore = false;
    if (piece->IsClosed()) {
      OpenLoop(*piece, position, next);
      position = piece->begin();
      continue;
    }
    const std::shared_ptr<krCut> rest = piece->RemoveRange(position, next, true);
    if (!rest) return;
    at = insert(std::next(at), rest);
    piece = rest.get();
    // The first position of the rest was just found usable and has lost its split mark, so the
    // walk goes on with the second.
    position = std::next(piece->begin());
  }
}

void krCutPieces::TrimEnds(krCut& piece) {
  const auto isUnusable = [&](const std::shared_ptr<krToolPosition>& position) {
    if (!infos_[position].noFreeDirection) return false;
    infos_.Remove(position);
    slice_.SetIncomplete(true);
    piece.SetClosed(false);
    return true;
  };
  while (!piece.empty() && isUnusable(piece.front())) {
    piece.isStartComplete = false;
    piece.pop_front();
    // The new front may get marked here, and the loop then takes it out too.
    LookAhead(piece.begin(), piece.end());
  }
  while (!piece.empty() && isUnusable(piece.back())) {
    piece.isEndComplete = false;
    piece.pop_back();
    LookAhead(piece.rbegin(), piece.rend());
  }
}

// The farthest unknown position within reach is tried first. If five unknown ones lie close
// together and the fifth has nothing free, the four before it are marked without a map of their
// own. If the fifth is free, only the first is examined.
template <class Iterator>
void krCutPieces::LookAhead(Iterator first, Iterator end) {
  if (first == end) return;
  const auto isNear = [&](Iterator other) {
    return Distance((*first)->GetSphereCenter(), (*other)->GetSphereCenter()) <
           kShredWays * maps_.GetTilter().GetShortWayOfTip();
  };
  const auto isUnknown = [&](Iterator other) {
    const krPositionTiltInfo& info = infos_[*other];
    return !info.mapComputed && !info.noFreeDirection && !info.keepDirection;
  };
  Iterator last = first;
  while (isUnknown(last) && std::next(last) != end && isNear(std::next(last))) ++last;
  if (last != first && isUnknown(last)) LookForFreeDirection(*last);
  if (!infos_[*last].noFreeDirection) return LookForFreeDirection(*first);
  for (; first != last; ++first) infos_[*first].noFreeDirection = true;
}

void krCutPieces::LookForFreeDirection(const std::shared_ptr<krToolPosition>& position) {
  krPositionTiltInfo& info = infos_[position];
  if (info.noFreeDirection || info.keepDirection) return;
  // A tip inside the part rules out all directions, which spares the map.
  if (checker_.IsTipInPart(*position)) {
    info.noFreeDirection = true;
    return;
  }
  maps_.MakeMapBesideGap(*position, info);
  const krAnglePair angles = AnglesFromDirection(maps_.GetTilter().GetFrame(), position->GetToolDir());
  // An empty map gets another try as long as leaving the limits of the lead adds something to it.
  do {
    checker_.FindFreeDirection(*position, angles, info);
  } while (info.rawMap.IsEmpty() && maps_.LeaveLeadLimits(*position, info));
  info.noFreeDirection = info.rawMap.IsEmpty();
}

void krCutPieces::ReplaceCut(krSlice::iterator& cursor) {
  // A single position makes no move.
  std::erase_if(*this, [](const std::shared_ptr<krCut>& piece) { return piece->size() < 2; });
  if (empty()) {
    (*cursor)->clear();
    return;
  }
  // Of three pieces, two go in before the cursor and the third replaces the cut that it points to.
  slice_.insert(cursor, begin(), std::prev(end()));
  *cursor = back();
}

}  // namespace RotConfSpace
