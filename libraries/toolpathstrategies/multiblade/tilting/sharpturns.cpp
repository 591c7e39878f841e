/*
 * Measures how far tool directions turn within a short stretch of a cut, and uses this to find
 * turns beyond a limit, take back torn ends or spread turns out. VisitTurns does the measuring for
 * the four searches, which differ in what their visitors keep. It needs ascending heights: three
 * of the searches set them first, while FindSharpTurn takes them as they are. Two searches go
 * through GetPlaces, so that a closed cut is measured across its seam as well.
 */
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "mathdef/krlinearspline.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {
namespace {

// A position with a height of its own, since a closed cut lists its first positions twice, the
// second time one length higher. Both entries share the position.
struct CutPlace {
  double height;
  std::shared_ptr<krToolPosition> position;
};
// These overloads let VisitTurns walk the positions of a cut and places alike.
double GetHeight(const CutPlace& place) {
  return place.height;
}
double GetHeight(const std::shared_ptr<krToolPosition>& position) {
  return position->GetHeight();
}
const krToolPosition::Point& GetDirection(const CutPlace& place) {
  return place.position->GetToolDir();
}
const krToolPosition::Point& GetDirection(const std::shared_ptr<krToolPosition>& position) {
  return position->GetToolDir();
}

// All of a closed cut, whose end is its start, and a short way more.
std::vector<CutPlace> GetPlaces(double shortWay, const krCut& cut, bool isClosed) {
  std::vector<CutPlace> places;
  for (const auto& position : cut) places.push_back({position->GetHeight(), position});
  if (!isClosed || places.empty()) return places;
  // The end repeats the start, which the loop adds again at the full length. Heights 0, 4, 8 and
  // 10 with a short way of 1 give places at 0, 4, 8, 10 and 14: the first one beyond the short way
  // is still added, so that ways across the seam are complete.
  places.pop_back();
  const double length = cut.GetLength();
  for (size_t i = 0, count = places.size(); i < count; ++i) {
    places.push_back({places[i].height + length, places[i].position});
    if (places[i].height > shortWay) break;
  }
  return places;
}

// Calls visit(from, to, turn) for each short way that begins or ends at a position, until it returns true.
// The positions are those next to its ends. Between positions tools turn evenly. Where they turn back, they
// have come farther on a part of the way than on all of it.
template <class Iterator, class Visit>
void VisitTurns(double shortWay, Iterator start, Iterator end, const Visit& visit) {
  const auto getDirection = [](Iterator before, double height) {
    const Iterator after = std::next(before);
    const double from = GetHeight(*before), way = GetHeight(*after) - from;
    // Of two positions at the same height the later direction counts; this also avoids dividing by
    // zero.
    const double share = way > 0 ? (height - from) / way : 1;
    return mathdef::TurnTowards(GetDirection(*before), GetDirection(*after), share);
  };
  const auto getTurn = [](const krToolPosition::Point& a, const krToolPosition::Point& b) {
    return mathdef::SafeAcos(a.Dot(b), 1e-9);
  };
  for (Iterator from = start, to = start; to != end; ++to) {
    // Ways that begin at a position. With heights 0, 0.4 and 1.2 and a short way of 1, the one
    // from 0 ends at 1, three quarters of the way from 0.4 to 1.2. The start is never farther than
    // that from itself, so there is a position before "to" whenever this loop runs.
    for (; GetHeight(*to) - GetHeight(*from) > shortWay; ++from) {
      const auto last = getDirection(std::prev(to), GetHeight(*from) + shortWay);
      if (visit(*from, *to, getTurn(GetDirection(*from), last))) return;
    }
    // The way that ends at a position; in the same example it begins at 0.2, halfway between 0 and
    // 0.4. Whatever was passed lies more than a short way back, so the beginning falls between
    // these two. At the start of the range there is nothing before, and the way is shorter.
    const Iterator before = from != start ? std::prev(from) : from;
    const auto first = from != start ? getDirection(before, GetHeight(*to) - shortWay) : GetDirection(*from);
    double nearness = first.Dot(GetDirection(*to));
    for (Iterator between = from; between != to; ++between)
      nearness = std::min(nearness, GetDirection(*between).Dot(GetDirection(*to)));
    if (visit(*before, *to, mathdef::SafeAcos(nearness, 1e-9))) return;
  }
}

// Turns each direction towards the mean of those near it.
void LevelTurns(double shortWay, krCut& cut) {
  mathdef::krLinearSpline<double, krToolPosition::Point> directions;
  for (const auto& position : cut) directions.Insert(position->GetHeight(), position->GetToolDir());
  constexpr int kSteps = 4;  // to both sides, over three short ways
  const double step = 3 * shortWay / kSteps, length = cut.GetLength();
  const bool isClosed = cut.EndsAtStart();
  // With a length of 10, a height of -1.5 means 8.5 on a closed cut, but 0 on an open one. There
  // the end's own direction counts several times, which holds the ends back.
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

// Heights must be up to date: they aren't set here, and the result is given in them.
std::optional<krTurn> FindSharpTurn(double shortWay, krCut& cut, krCut::iterator from, double limit) {
  std::optional<krTurn> found;
  VisitTurns(shortWay, from, cut.end(), [&](const auto& first, const auto& last, double turn) {
    if (turn > limit) found = {GetHeight(first), GetHeight(last)};
    return found.has_value();
  });
  return found;
}

std::vector<krTurn> FindTurnsOnTheSpot(double shortWay, krCut& cut) {
  cut.SetHeights();
  std::vector<krTurn> turns;
  VisitTurns(shortWay, cut.begin(), cut.end(), [&](const auto& first, const auto& last, double turn) {
    if (turn > kTurnOnTheSpot) turns.push_back({GetHeight(first), GetHeight(last)});
    return false;
  });
  return turns;
}

double GetSharpestTurn(double shortWay, krCut& cut, bool isClosed) {
  cut.SetHeights();
  double sharpest = 0;
  const std::vector<CutPlace> places = GetPlaces(shortWay, cut, isClosed);
  VisitTurns(shortWay, places.begin(), places.end(), [&](const CutPlace&, const CutPlace&, double turn) {
    sharpest = std::max(sharpest, turn);
    return false;
  });
  return sharpest;
}

std::shared_ptr<krToolPosition> FindMiddleOfSharpestTurn(double shortWay, krCut& cut, bool isClosed,
                                                         double limit) {
  cut.SetHeights();
  const std::vector<CutPlace> places = GetPlaces(shortWay, cut, isClosed);
  const CutPlace *from = nullptr, *to = nullptr;
  VisitTurns(shortWay, places.begin(), places.end(),
             [&](const CutPlace& first, const CutPlace& last, double turn) {
               // Raising the limit to each turn found leaves the sharpest one, and the earliest of
               // equal ones.
               if (turn > limit) {
                 from = &first;
                 to = &last;
                 limit = turn;
               }
               return false;
             });
  if (from == to) return {};
  const krToolPosition::Point &start = GetDirection(*from), &end = GetDirection(*to);
  // Goes on while directions are nearer to the start than to the end: of 0, 2, 9 and 10 degrees,
  // it stops at 9.
  const CutPlace* middle = from + 1;
  while (middle < to && GetDirection(*middle).Dot(start) > GetDirection(*middle).Dot(end)) ++middle;
  // Only a closed cut comes to its first position here, at the seam; the next one is taken
  // instead.
  return middle->position == cut.front() ? (middle + 1)->position : middle->position;
}

bool LeaveTurnsToGap(const std::vector<krTurn>& turns, bool isAtStart, double shred, krCut& cut) {
  if (isAtStart ? cut.isStartComplete : cut.isEndComplete) return false;
  const size_t count = cut.size();
  for (const krTurn& turn : turns) {
    // With positions at 0, 1, 2 and more, a turn from 1 to 2 and a shred up to 3, those at 0 and 1
    // go. Heights stay as they are until all turns are done, since the turns refer to them.
    if (isAtStart && turn.from < shred) {
      while (cut.size() > 2 && cut.front()->GetHeight() <= turn.from) cut.pop_front();
    } else if (!isAtStart && turn.to > shred) {
      while (cut.size() > 2 && cut.back()->GetHeight() >= turn.to) cut.pop_back();
    }
  }
  if (cut.size() == count) return false;
  cut.back()->SetReservoir({});
  cut.SetHeights();
  return true;
}

void LevelSharpTurns(double shortWay, krCut& cut) {
  constexpr int kMostRounds = 5;
  // The check also sets the heights that LevelTurns reads, so it has to come before each round.
  // After the last round a sharp turn may remain.
  for (int round = 0; round < kMostRounds && HasSharpTurn(shortWay, cut); ++round) LevelTurns(shortWay, cut);
}

}  // namespace RotConfSpace
