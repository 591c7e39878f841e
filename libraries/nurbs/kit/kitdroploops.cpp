#include "nurbs/kit/kitdroploops.h"

#include <algorithm>
#include <cmath>

#include "nurbs/kit/kitcutopen.h"

namespace kit {
namespace {

// An example: the side of a cylinder, with u round it from 0 to 1, and two borders, its upper and its lower
// circle. Dropped into the parameter plane, each starts at some u and ends a period further, at u + 1 or u -
// 1: that difference is its turn. It isn't closed there, so it is a rim. A hole in the side comes back to
// where it started: its turn is 0, and it is a loop already. Where rims or holes go round or across the seam,
// the cylinder is cut open along a line from one rim to the other. Each rim begins anew there, and the line,
// up and down, joins them to one closed loop. The holes are moved by whole periods into it.

// Control points may lie far outside of the loop.
double GetSize(const std::vector<Curve>& loop) {
  cadcam::kr3dBoundingBox<double> box;
  for (const Curve& curve : loop) {
    for (const Interval& span : GetSpans(curve)) {
      for (const double share : {0.0, 0.25, 0.5, 0.75, 1.0})
        box.Extend(Evaluate(curve, std::lerp(span.low, span.high, share)));
    }
  }
  return loop.empty() ? 0 : box.GetDiagonalLength();
}

class LoopDropper {
 public:
  LoopDropper(const Surface& surface, double tolerance)
      : dropper_(surface),
        surface_(dropper_.GetSurface()),
        domains_{surface.GetDomainU(), surface.GetDomainV()},
        tolerance_(tolerance) {}

  // False when the loop can't be dropped.
  bool Add(const std::vector<Curve>& loop) {
    std::vector<Curve> pieces;
    for (const Curve& curve : loop) {
      if (GetLength(curve) <= kModelTolerance) continue;  // an edge that is a pole
      Result<DroppedCurve> dropped = dropper_.Drop(curve, tolerance_);
      if (dropped.status != Status::Success) return false;
      distances_ = {std::max(distances_.largest, dropped.value.distances.largest),
                    std::max(distances_.mean, dropped.value.distances.mean)};
      Point move;
      if (!pieces.empty())
        move = surface_.GetMove(GetEnd(pieces.back()), GetStart(dropped.value.pieces.front()));
      for (Curve& piece : dropped.value.pieces) {
        MoveCurve(piece, move);
        if (!pieces.empty()) BridgeGap(pieces, GetStart(piece));
        pieces.push_back(std::move(piece));
      }
    }
    if (pieces.empty()) return false;
    CloseRound(pieces);
    Curve joined = Join(pieces).value;
    const Point turn = GetTurn(joined);
    const bool runsRound[] = {turn.x != 0, turn.y != 0};
    if (runsRound[0] && runsRound[1]) return false;
    if (runsRound[0] || runsRound[1]) {
      const int k = runsRound[0] ? 0 : 1;
      rims_.push_back({std::move(joined), k, turn[k] > 0});
    } else {
      loops_.push_back(std::move(joined));
    }
    return true;
  }

  bool Finish(DroppedLoops& result) {
    result.distances = distances_;
    result.hasOutline &= !HasOnlyHoles();
    result.loops = std::move(loops_);
    return CutOpen(surface_, std::move(rims_), result);
  }

 private:
  // Where edges end beside each other. Otherwise a long curve would be bent all along to reach the next one.
  void BridgeGap(std::vector<Curve>& pieces, const Point& next) const {
    const Point end = GetEnd(pieces.back());
    if ((surface_.GetPoint(next) - surface_.GetPoint(end)).Length() > tolerance_)
      pieces.push_back(MakeLine(end, next));
  }

  // A ball or a ring has no border of its own: there a loop that runs clockwise is a hole, also when it is
  // the only one.
  bool HasOnlyHoles() const {
    return surface_.IsBoundless() && rims_.empty() && !loops_.empty() &&
           std::all_of(loops_.begin(), loops_.end(), [](const Curve& loop) { return GetLoopArea(loop) < 0; });
  }

  // How far the end is from the start, in whole periods.
  Point GetTurn(const Curve& curve) const {
    const Point start = GetStart(curve), end = GetEnd(curve);
    Point turn = surface_.GetMove(end, start);
    // Along a pole any way leads back.
    if (surface_.IsAtPole(start) && surface_.IsAtPole(end)) turn = {};
    return turn;
  }

  // A loop that passes a pole may go on after any number of rounds there: as many as bring it back to its
  // start, and one round the surface if it would otherwise have nothing on its left.
  void CloseRound(std::vector<Curve>& pieces) const {
    size_t next = 1;
    while (next < pieces.size() && !surface_.IsAtPole(GetStart(pieces[next]))) ++next;
    if (next >= pieces.size()) return;
    const Curve joined = Join(pieces).value;
    Point turn = -GetTurn(joined);
    const bool comesBack = turn == Point();
    if (comesBack && GetLoopArea(joined) < 1e-9 * domains_[0].GetLength() * domains_[1].GetLength()) {
      const Point pole = GetStart(pieces[next]), periods(surface_.GetPeriod(0), surface_.GetPeriod(1), 0);
      const bool isHigh = 2 * pole.y > domains_[1].low + domains_[1].high;
      turn = {isHigh ? -periods.x : periods.x, 0, 0};
      if (periods.x == 0)
        turn = {0, 2 * pole.x > domains_[0].low + domains_[0].high ? periods.y : -periods.y, 0};
    }
    bool isMoved = false;
    for (; next < pieces.size(); ++next) {
      // The other pole leads back.
      if (surface_.IsAtPole(GetStart(pieces[next]))) isMoved = !(comesBack && isMoved);
      if (isMoved) MoveCurve(pieces[next], turn);
    }
  }

  const CurveDropper dropper_;
  const UnrolledSurface& surface_;
  const Interval domains_[2];
  const double tolerance_;
  std::vector<Curve> loops_;
  std::vector<Rim> rims_;
  DropDistances distances_;
};

}  // namespace

// Boxes wouldn't tell: control points of a hole may lie far outside of it.
void PutOutlineFirst(std::vector<Curve>& loops) {
  const auto outline = std::max_element(loops.begin(), loops.end(), [](const Curve& a, const Curve& b) {
    return std::abs(GetLoopArea(a)) < std::abs(GetLoopArea(b));
  });
  if (outline != loops.end()) std::iter_swap(loops.begin(), outline);
}

Result<DroppedLoops> DropLoops(const Surface& surface, std::span<const std::vector<Curve>> loops,
                               bool hasOutline, double tolerance) {
  LoopDropper dropper(surface, tolerance);
  double largest = 0, largestDropped = 0;
  for (const std::vector<Curve>& loop : loops) {
    const double size = GetSize(loop);
    largest = std::max(largest, size);
    if (dropper.Add(loop)) largestDropped = std::max(largestDropped, size);
  }
  DroppedLoops result;
  result.hasOutline = hasOutline;
  if ((hasOutline && largestDropped < largest) || !dropper.Finish(result))
    return {{}, Status::NotWithinTolerance};
  return {std::move(result)};
}

}  // namespace kit
