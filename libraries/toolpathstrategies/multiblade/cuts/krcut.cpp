/*
 * Edits and measures the list of tool positions that makes up one cut. Positions are looked up by
 * the height stored in each of them, so SetHeights has to run first, and again after a change that
 * moves, drops or reorders positions. Positions thinned out of the list live on in the reservoir
 * of the position before them, in travel order; every edit has to keep that ownership right, and
 * the last position's reservoir is emptied where a cut gets a new end. Functions that step through
 * a closed cut go from its last position to the second, because first and last are the same place.
 */
#include "toolpathstrategies/multiblade/cuts/krcut.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "cadcam/spatial/distancetosegment.h"
#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

namespace {

using Point = krCut::Point;
// Heights closer than this count as equal, so that no second position is inserted practically on
// top of an existing one.
constexpr double kSameHeight = 1e-12;

// The tool stays where it is; what was ahead of it is now behind.
void TurnRound(krToolPosition& position) {
  position.SetCutDir(-position.GetCutDir());
  position.SetTiltAround(-position.GetTiltAround());
  position.SetTiltLeft(!position.IsTiltLeft());
  position.SetLeadTilt(-position.GetLeadTilt());
}

std::list<std::shared_ptr<krToolPosition>>& GetReservoirOf(krToolPosition& position) {
  if (!position.GetReservoir()) position.SetReservoir(std::make_shared<krToolPosition::Reservoir>());
  return *position.GetReservoir();
}

}  // namespace

std::shared_ptr<krCut> krCut::Clone() const {
  auto copy = std::make_shared<krCut>(*this);
  for (auto& position : *copy) position = position->Clone();
  return copy;
}

std::shared_ptr<krCut> krCut::Reverse() const {
  auto reversed = Clone();
  reversed->TurnRound();
  return reversed;
}

// The length is read before the list is reversed, since it is the height of the last position.
// Heights 0, 3, 10 become 10, 3, 0 in the reversed list and then 0, 7, 10.
void krCut::TurnRound() {
  const double length = GetLength();
  reverse();
  std::swap(isStartComplete, isEndComplete);
  for (auto position = begin(); position != end(); ++position) {
    RotConfSpace::TurnRound(**position);
    (*position)->SetHeight(length - (*position)->GetHeight());
    // What lies between two positions belongs to the first one.
    const auto next = std::next(position);
    // In the new order the stretch after this position is the one that its successor used to own.
    // Going from front to back reads each successor's reservoir before it is overwritten.
    const auto between = next == end() ? nullptr : (*next)->GetReservoir();
    (*position)->SetReservoir(between && !between->empty() ? between : nullptr);
    if (!between) continue;
    between->reverse();
    for (const auto& taken : *between) RotConfSpace::TurnRound(*taken);
  }
}

// Only positions still in the list count, joined by straight lines. Centres 3 and then 4 apart get
// the heights 0, 3 and 7.
void krCut::SetHeights() {
  double height = 0;
  const Point* previous = nullptr;
  for (const auto& position : *this) {
    const Point& center = position->GetSphereCenter();
    if (previous) height += cadcam::Distance(*previous, center);
    position->SetHeight(height);
    previous = &center;
  }
}

double krCut::GetLength() const {
  return empty() ? 0 : back()->GetHeight();
}

bool krCut::GetExtremeTs(double& lowest, double& highest) const {
  if (empty()) return false;
  lowest = highest = front()->GetT();
  for (const auto& position : *this) {
    lowest = std::min(lowest, position->GetT());
    highest = std::max(highest, position->GetT());
  }
  return true;
}

// Both comparisons are strict, so a cut that merely touches t with its extreme position doesn't
// cross it.
bool krCut::CrossesT(double t) const {
  double lowest, highest;
  return GetExtremeTs(lowest, highest) && lowest < t && t < highest;
}

// Adds up the angles without jumps by taking each one as the equivalent nearest to the one before:
// 350 degrees followed by 10 counts on to 370. Neighbouring positions must therefore lie less than
// half a turn apart.
bool krCut::RunsRoundPart() const {
  if (empty()) return false;
  constexpr double kTurn = 2 * mathdef::kPi;
  const double start = front()->GetAngleAroundPart();
  double angle = start;
  for (const auto& position : *this)
    angle = mathdef::WrapToNearest(angle, position->GetAngleAroundPart(), kTurn);
  return std::abs(std::abs(angle - start) - kTurn) < 1e-6;
}

double krCut::GetT(double height) const {
  const auto position = GetPointByHeight(height);
  return position ? position->GetT() : 0;
}

// Callers that ask for rising heights can keep passing the result back in and so walk the cut only
// once.
krCut::iterator krCut::AdvanceToHeight(iterator cursor, double height) {
  if (cursor == end()) return cursor;
  for (auto next = std::next(cursor); next != end() && (*next)->GetHeight() <= height; ++next) cursor = next;
  return cursor;
}

std::shared_ptr<krToolPosition> krCut::GetPointByHeight(double height) const {
  if (empty()) return {};
  auto after = std::find_if(begin(), end(), [height](const auto& p) { return p->GetHeight() >= height; });
  if (after == end()) --after;
  std::shared_ptr<krToolPosition> found;
  if (after == begin() || (*after)->GetHeight() <= height) {
    found = (*after)->Clone();
  } else {
    // What was taken out between the two is shared out to the new position, but stays in the cut.
    const auto before = (*std::prev(after))->Clone();
    found = krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(
        *before, **after, height);
  }
  // The result stands outside the cut, so it owns no stretch to a next position.
  found->SetReservoir({});
  return found;
}

krCut::iterator krCut::AddInterpolatedPointByHeight(double height, bool isTemporary) {
  auto after = std::find_if(begin(), end(),
                            [height](const auto& p) { return p->GetHeight() >= height - kSameHeight; });
  if (empty()) return end();
  if (after == end()) return std::prev(end());
  if (after == begin() || (*after)->GetHeight() <= height + kSameHeight) return after;
  // Unlike in GetPointByHeight, the position before is passed itself and not as a clone, because
  // the new position becomes part of the cut and takes its share of the reservoir.
  const auto added = krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(
      **std::prev(after), **after, height);
  added->isTemporary = isTemporary;
  return insert(after, added);
}

krCut::iterator krCut::AddInterpolatedPointByT(double t) {
  for (auto after = begin(); after != end(); ++after) {
    if (std::abs((*after)->GetT() - t) <= 1e-12) return after;
    if (after == begin()) continue;
    krToolPosition& before = **std::prev(after);
    // Both on the same side of t means no crossing here. For t = 5 and positions at 3, 4, 7 the
    // new one goes between 4 and 7.
    if ((before.GetT() < t) == ((*after)->GetT() < t)) continue;
    return insert(after, krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByTUsingReservoir(
                             before, **after, t));
  }
  return end();
}

krCut::iterator krCut::FindClosestSphereCenter(iterator first, iterator last, const Point& point) {
  return std::min_element(first, last, [&point](const auto& a, const auto& b) {
    return cadcam::SquaredDistance(a->GetSphereCenter(), point) <
           cadcam::SquaredDistance(b->GetSphereCenter(), point);
  });
}

// Compares the places ahead and behind, interpolated linearly between positions. The turn times
// the mean radius gives the way around the part: a turn of 0.1 at radius 50 is 5, and with t
// rising by 5 the result is pi / 4.
double krCut::GetMoveDirAngle(iterator& cursor, double height, double lookAhead) {
  struct Place {
    double t, angle, r;
  };
  const double length = GetLength();
  const auto placeAt = [&](double h) {
    // On a closed cut of length 100, looking 5 to both sides of height 98 gives the places at 3
    // and 93. On an open cut the clamped fraction below holds the place at the end instead.
    if (isClosed_ && length > 0) h = mathdef::PositiveModulo(h, length);
    while (cursor != begin() && (*cursor)->GetHeight() > h) --cursor;
    cursor = AdvanceToHeight(cursor, h);
    const krToolPosition& before = **cursor;
    const krToolPosition& after = std::next(cursor) == end() ? before : **std::next(cursor);
    const double rise = after.GetHeight() - before.GetHeight();
    // Positions at equal height would otherwise lead to a division by zero.
    const double f = rise > 0 ? std::clamp((h - before.GetHeight()) / rise, 0.0, 1.0) : 0;
    const double turn =
        mathdef::WrapToNearest(0, after.GetAngleAroundPart() - before.GetAngleAroundPart(), 2 * mathdef::kPi);
    return Place{before.GetT() + (after.GetT() - before.GetT()) * f, before.GetAngleAroundPart() + turn * f,
                 before.GetR() + (after.GetR() - before.GetR()) * f};
  };
  if (cursor == end()) return 0;
  const Place ahead = placeAt(height + lookAhead), behind = placeAt(height - lookAhead);
  const double turn = mathdef::WrapToNearest(0, ahead.angle - behind.angle, 2 * mathdef::kPi);
  return std::atan2(turn * (ahead.r + behind.r) / 2, ahead.t - behind.t);
}

std::optional<bool> krCut::IsCurDirLeadToTrail(iterator position, double step) {
  if (position == end()) return {};
  const double t = (*position)->GetT();
  for (size_t i = 0; i < size(); ++i) {
    if (++position == end()) {
      if (!isClosed_) break;
      position = std::next(begin());  // the first position stood at the end already
      if (position == end()) break;
    }
    // Measured against the starting position and not from one to the next, so small wavering of t
    // decides nothing.
    if (std::abs((*position)->GetT() - t) >= step) return (*position)->GetT() < t;
  }
  return {};
}

// Follows t to its extreme and accepts that as the turn once t has come back by the step. Looking
// for leading to trailing with step 2, the values 5, 8, 7, 9, 6 give the position at 9, as the dip
// to 7 is too small. The start also comes back when the cut runs the wanted way from there
// already.
krCut::iterator krCut::FindNextWithDir(bool leadToTrail, iterator start, double step) {
  if (start == end()) return start;
  const double sign = leadToTrail ? 1 : -1;  // until the turn, t goes this way
  iterator turn = start, position = start;
  // Up to two rounds, because the extreme may be reached late in the first one and the way back
  // from it then lies in the second.
  for (size_t i = 0; i < 2 * size(); ++i) {
    if (++position == end()) {
      if (!isClosed_) break;
      position = std::next(begin());
      if (position == end()) break;
    }
    const double rise = ((*position)->GetT() - (*turn)->GetT()) * sign;
    if (rise > 0) turn = position;
    if (rise <= -step) return turn;
  }
  return start;
}

// The closing copy is removed, the part before the start moves to the back, and a new copy closes
// the cut: A B C A rotated to B becomes B C A B. Heights move along unchanged, so they no longer
// rise from the front until SetHeights runs again.
void krCut::RotateTo(iterator start) {
  if (empty()) return;
  if (isClosed_ && size() > 1) {
    // The last position is about to be deleted, so its twin at the front takes over.
    if (start == std::prev(end())) start = begin();
    pop_back();
  }
  splice(end(), *this, begin(), start);
  if (isClosed_) {
    push_back(front()->Clone());
    back()->SetReservoir({});
  }
}

void krCut::OpenAt(iterator first, iterator last, bool dropsRange) {
  if (!dropsRange) {
    RotateTo(last == end() ? begin() : last);
  } else if (first != last) {
    // The last position stands for the first one.
    const iterator seam = std::prev(end());
    if (last == end() || last == seam) last = first == begin() ? end() : begin();
    if (first == seam) first = begin();
    pop_back();
    // Brings what follows the gap to the front, so that the gap ends up at the back. Taking B and
    // C out of A B C D A gives D A B C here, and D A after the erase.
    if (last != end()) splice(end(), *this, begin(), last);
    erase(first, end());
    if (!empty()) back()->SetReservoir({});
    isStartComplete = isEndComplete = false;
  }
  isClosed_ = false;
}

std::shared_ptr<krCut> krCut::RemoveRange(iterator first, iterator last, bool dropsRange) {
  if (isClosed_ && size() > 1) {
    OpenAt(first, last, dropsRange);
    return {};
  }
  // A split at either end would leave one part without any stretch to travel.
  if (!dropsRange && (last == begin() || last == end() || last == std::prev(end()))) return {};
  std::shared_ptr<krCut> rest;
  if (last != end()) {
    rest = std::make_shared<krCut>(!dropsRange, isEndComplete);
    rest->splice(rest->end(), *this, last, end());
    isEndComplete = !dropsRange;
    // The splice has moved this position into the other list, where it can't serve as the start of
    // an erase in this one.
    if (first == last) first = end();
  }
  erase(first, end());
  // A copy, because both parts set heights on their own positions, and a shared one would hold
  // only the value written last.
  if (!dropsRange) push_back(rest->front()->Clone());
  if (!empty()) back()->SetReservoir({});
  return rest;
}

void krCut::MovePositionToReservoir(iterator position) {
  if (position == begin() || position == end() || std::next(position) == end()) return;
  auto& reservoir = GetReservoirOf(**std::prev(position));
  reservoir.push_back(*position);
  // What was behind the position comes after it, which keeps the order of travel: a reservoir with
  // a, followed by Q with b and c, becomes a, Q, b, c.
  if (const auto behind = (*position)->GetReservoir()) {
    reservoir.splice(reservoir.end(), *behind);
    (*position)->SetReservoir({});
  }
  erase(position);
}

void krCut::MovePositionsToReservoir(iterator first, iterator last) {
  if (first == last) return;
  // The iterator steps on before its position is erased. Since each one's predecessor is then
  // `first`, they all gather in that reservoir.
  for (auto position = std::next(first); position != last;) MovePositionToReservoir(position++);
}

// Includes the reservoirs so that thinning a cut repeatedly can't add up small deviations beyond
// the tolerance. The reservoir of `last` lies past the chord and isn't looked at; `last` itself
// must be a position, not the end.
bool krCut::SphereCenterInTol(const_iterator first, const_iterator last, double tolerance) {
  const Point &a = (*first)->GetSphereCenter(), &b = (*last)->GetSphereCenter();
  const auto isClose = [&](const std::shared_ptr<krToolPosition>& position) {
    return GetDistanceToSegment(position->GetSphereCenter(), a, b) <= tolerance;
  };
  for (auto position = first; position != last; ++position) {
    if (!isClose(*position)) return false;
    const auto& reservoir = (*position)->GetReservoir();
    if (reservoir && !std::all_of(reservoir->begin(), reservoir->end(), isClose)) return false;
  }
  return true;
}

// The heights are collected before any flag is set, otherwise newly flagged positions would pass
// the flag on along the cut. The binary search relies on heights that rise along the list.
void krCut::SwellFlagByHeight(bool krToolPosition::* flag, double distance) {
  const double length = GetLength();
  std::vector<double> heights;  // of those that have it, in rising order
  for (const auto& position : *this) {
    if ((*position).*flag) heights.push_back(position->GetHeight());
  }
  if (heights.empty()) return;
  if (isClosed_) {
    // Adds the nearest flagged heights from beyond the seam. With length 100 and flags at 2 and 95
    // the list becomes -5, 2, 95, 102, so a position at 99 is 3 away from a flagged one.
    heights.insert(heights.begin(), heights.back() - length);
    heights.push_back(heights[1] + length);
  }
  for (const auto& position : *this) {
    const auto above = std::lower_bound(heights.begin(), heights.end(), position->GetHeight());
    const bool isClose = (above != heights.end() && *above - position->GetHeight() < distance) ||
                         (above != heights.begin() && position->GetHeight() - *std::prev(above) < distance);
    if (isClose) (*position).*flag = true;
  }
}

}  // namespace RotConfSpace
