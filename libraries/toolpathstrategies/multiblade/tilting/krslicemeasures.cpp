/*
 * Measures a slice by its gaps, pieces, length and sharpest turn, and compares two such measures
 * for each reason to tilt again. Most comparisons rest on IsMoreTorn or IsShorter, which forgive a
 * thousandth of the length.
 */
#include "toolpathstrategies/multiblade/tilting/krslicemeasures.h"

#include <algorithm>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace RotConfSpace {
namespace {

constexpr double kAsLong = 0.999;  // as another cut, but for places at its ends

double GetSharpestTurnOfAll(double shortWay, const krSlice& slice) {
  double sharpest = 0;
  for (const auto& cut : slice)
    sharpest = std::max(sharpest, GetSharpestTurn(shortWay, *cut, cut->EndsAtStart()));
  return sharpest;
}

}  // namespace

krSliceMeasures::krSliceMeasures(const krSlice& slice, double way)
    : isTorn(slice.IsIncomplete()),
      pieces(slice.size()),
      sharpestTurn(GetSharpestTurnOfAll(way, slice)),
      shortWay(way) {
  // Can't go into the list above: members are initialized in the order of declaration, and length
  // comes before sharpestTurn.
  length = slice.GetLength();  // the turns have set the heights
}

bool IsMoreTorn(const krSliceMeasures& then, const krSliceMeasures& now) {
  // If both are torn, the length decides.
  return then.isTorn && (!now.isTorn || then.length < kAsLong * now.length);
}

bool IsShorter(const krSliceMeasures& then, const krSliceMeasures& now) {
  // Subtracted as doubles, since unsigned numbers would wrap when there are fewer pieces than
  // before. With two pieces more, a short way of 2 and a length of 100 now, anything from 99.9 - 4
  // = 95.9 on isn't shorter.
  const double pieces = static_cast<double>(then.pieces) - static_cast<double>(now.pieces);
  return then.length < kAsLong * now.length - std::max(0.0, pieces) * now.shortWay;
}

bool IsBetterBetweenOthers(const krSliceMeasures& then, const krSliceMeasures& now) {
  return then.sharpestTurn < now.sharpestTurn && !IsMoreTorn(then, now);
}

bool IsBetterOnFinerMaps(const krSliceMeasures& then, const krSliceMeasures& now) {
  return then.sharpestTurn <= kTurnOnTheSpot && then.length >= now.length - kShredWays * now.shortWay;
}

bool IsAsWholeAlongTip(const krSliceMeasures& then, const krSliceMeasures& now) {
  return then.pieces == 1 && !IsMoreTorn(then, now);
}

bool IsAsGoodNearGiven(const krSliceMeasures& then, const krSliceMeasures& now, bool keepsEnds) {
  return then.sharpestTurn <= kTurnOnTheSpot && !(keepsEnds && IsMoreTorn(then, now)) &&
         !IsShorter(then, now);
}

bool IsBetterTurned(const krSliceMeasures& then, const krSliceMeasures& now) {
  const bool turnsLess = now.sharpestTurn > kTurnOnTheSpot && then.sharpestTurn < now.sharpestTurn;
  // A whole slice always beats a torn one; between two of a kind it must turn less.
  return now.isTorn && then.isTorn ? turnsLess && then.length > kAsLong * now.length
                                   : !then.isTorn && (now.isTorn || turnsLess);
}

}  // namespace RotConfSpace
