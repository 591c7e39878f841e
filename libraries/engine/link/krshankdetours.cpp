/*
 * Leads the tool on detours where stock would hit its shank, lifted so that the flutes take that
 * stock first. Begin comes first, then Add for the hits, then End; hits whose stretches overlap
 * are gathered and share one detour. Each detour starts and ends at the same point of the contour,
 * which then goes on as before.
 */
#include "engine/link/krshankdetours.h"

#include <algorithm>
#include <cmath>

#include "engine/link/lifts.h"

void krShankDetours::Begin(CContour& contour) {
  // Only a pointer is kept, so the contour has to stay in place until End.
  points_ = &contour.points;
  cut_.emplace(contour.points, collisions_, stock_);
}

bool krShankDetours::Add(const krShankHit& hit) {
  Stretch next = FindStretch(*points_, hit);
  // The stretch lies beyond those gathered, so their detour is made now. It may have taken this
  // hit's stock too, and then there is nothing to add.
  if (!parts_.empty() && next.first > last_) {
    MakeDetour();
    krShrinkingStock::Taker nearby;
    if (!stock_.IsStanding(hit.stock, hit.time, nearby)) return false;
  }
  if (next.first < cut_->GetPassed()) next.first = cut_->GetPassed() - 1;  // it begins where the tool is
  last_ = parts_.empty() ? next.last : std::max(last_, next.last);
  parts_.push_back(next);
  return true;
}

void krShankDetours::End() {
  if (!parts_.empty()) MakeDetour();
  cut_->Finish();
}

void krShankDetours::MakeDetour() {
  const Points& points = *points_;
  // Hits may come with stretches that begin earlier than the last one's, but GoAndReturn relies on
  // their order.
  std::ranges::stable_sort(parts_, {}, &Stretch::first);
  const size_t first = parts_.front().first;
  CContour detour;
  AddPoint(points[first], 0, {}, detour);
  GoAndReturn(points, parts_, tool_.GetFluteLength(), detour);
  AddPoint(points[first], 0, {}, detour);
  parts_.clear();
  cut_->Add(first, detour);
}

krShankDetours::Stretch krShankDetours::FindStretch(const Points& points, const krShankHit& hit) const {
  const double radius = tool_.GetToolRadius();
  // Measured at the hit's height, as a leaning tool moves differently there than at its tip.
  const auto getWayTo = [&](size_t i) {
    const auto getPlace = [&](size_t k) { return Place{points[k].position, Point(points[k].toolAxis), k}; };
    return getPlace(i - 1).GetMoveTo(getPlace(i), hit.height).Length();
  };
  size_t first = hit.point - (hit.point > 0 && !points[hit.point].markFlag), last = hit.point;
  // Goes on until two radii are reached or a rapid move begins: with radius 5 and points 3 apart,
  // four steps.
  for (double way = 0; way < 2 * radius && first > 0 && !points[first].markFlag;) way += getWayTo(first--);
  for (double way = 0; way < 2 * radius && last + 1 < points.size() && !points[last + 1].markFlag;)
    way += getWayTo(++last);
  return {first, last, hit.height - options_.spacing, hit.height + radius, hit.side};
}

void krShankDetours::AddPoint(const CIntersectionPoint& point, double lift, const Point& side,
                              CContour& detour) const {
  // Only the part of the side across the axis counts, and it grows with the lift.
  const Point axis(point.toolAxis);
  detour.AddTail(LiftPoint(point, (axis + (side - axis * side.Dot(axis)) * options_.taper) * lift));
}

void krShankDetours::GoAndReturn(const Points& points, std::span<const Stretch> parts, double height,
                                 CContour& detour) const {
  const double flutes = tool_.GetFluteLength();
  const double step = std::max(flutes - tool_.GetCornerRadius(), flutes / 2);
  // With flutes of 20, a corner radius of 2 and a part from 22 to 30, the step is 18, the top 30
  // and the least lift 10.
  const double lowest = std::max(height, std::ranges::min(parts, {}, &Stretch::lowest).lowest);
  double top = std::min(lowest + step, std::ranges::max(parts, {}, &Stretch::highest).highest);
  const size_t first = parts.front().first, last = std::ranges::max(parts, {}, &Stretch::last).last;
  const auto findLifts = [&](double least) {
    return FindLifts({&points[first], &points[last] + 1}, least, tool_.GetToolRadius(), options_.fastestTurn);
  };
  std::vector<double> lifts = findLifts(top - flutes);
  // Where it goes up, the flutes still have to reach the lowest.
  const double room = step - std::min(std::ranges::max(lifts) - lifts.front(), 0.75 * step);
  // If lifts rise by 6 with that step, the layer is only 12 high. At least a quarter of the step
  // remains, so each call gets higher and the recursion ends.
  if (top > lowest + room) {
    top = lowest + room;
    lifts = findLifts(top - flutes);
  }
  Point side;
  for (const Stretch& part : parts) side += part.side / static_cast<double>(parts.size());
  std::vector<Stretch> higher;
  std::ranges::copy_if(parts, std::back_inserter(higher),
                       [&](const Stretch& part) { return part.highest > top; });
  auto next = higher.cbegin();
  for (size_t i = first; i <= last; ++i) {
    AddPoint(points[i], lifts[i - first], side, detour);
    if (next == higher.cend() || next->first > i) continue;
    const auto begin = next;
    for (size_t end = i; next != higher.cend() && next->first <= end; ++next) end = std::max(end, next->last);
    // What stands above the top would meet the shank further on, so it is cleared before this
    // layer continues. The call comes back to this point.
    GoAndReturn(points, {begin, next}, top, detour);
    AddPoint(points[i], lifts[i - first], side, detour);
  }
  // The last point was added on the way out, so the return starts one before it.
  for (size_t i = last; i-- > first;) AddPoint(points[i], lifts[i - first], side, detour);
}
