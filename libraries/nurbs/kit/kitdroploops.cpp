#include "nurbs/kit/kitdroploops.h"

#include <algorithm>
#include <cmath>

#include "nurbs/kit/kitcurvesearch.h"

namespace kit {
namespace {

using Box = cadcam::kr2dBoundingBox<double>;

// An example: the side of a cylinder, with u round it from 0 to 1, and two borders, its upper and its lower
// circle. Dropped into the parameter plane, each starts at some u and ends a period further, at u + 1 or u -
// 1: that difference is its turn. It isn't closed there, so it is a rim. Both rims are moved by whole periods
// and begun anew at the place where the cylinder is cut open, and two straight pieces along that cut join
// them to one closed loop. A hole in the side comes back to where it started: its turn is 0, and it is a loop
// already.

// A border that runs once round the surface, along the parameter k.
struct Rim {
  Curve curve;
  int k = 0;
  bool isForward = false;
};

Box GetBox(const Curve& curve) {
  Box box;
  for (const cadcam::krControlPoint& p : curve.points) box.Extend({p.x / p.weight, p.y / p.weight});
  return box;
}
Interval GetRange(const Curve& curve, int k) {
  const Box box = GetBox(curve);
  return k == 0 ? Interval{box.min.x, box.max.x} : Interval{box.min.y, box.max.y};
}

Point MakePlace(int k, double alongK, double other) {
  return k == 0 ? Point(alongK, other, 0) : Point(other, alongK, 0);
}

Curve MakePath(const std::vector<Point>& points) {
  std::vector<Curve> lines;
  for (size_t i = 1; i < points.size(); ++i) {
    if (points[i] != points[i - 1]) lines.push_back(MakeLine(points[i - 1], points[i]));
  }
  return Join(lines).value;
}

// The last point becomes the first one, where need be through a straight piece.
Curve Close(Curve curve) {
  const Point start = GetStart(curve), end = GetEnd(curve);
  if ((start - end).Length() > 1e-6 * GetBox(curve).GetDiagonalLength()) {
    const Curve parts[] = {curve, MakeLine(end, start)};
    return Join(parts).value;
  }
  curve.points.back() = ToControlPoint(start, curve.points.back().weight);
  return curve;
}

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
      closed_.push_back(Close(std::move(joined)));
    }
    return true;
  }

  bool Finish(DroppedLoops& result) {
    result.distances = distances_;
    result.hasOutline &= !HasOnlyHoles();
    Point origin;
    for (int k = 0; k < 2; ++k) {
      origin[k] = FindFreePlace(k);
      for (Curve& loop : closed_) MoveBehind(loop, k, origin[k]);
    }
    const bool isMoved = origin != Point(domains_[0].low, domains_[1].low, 0);
    if (!JoinRims(origin, result.hasOutline)) return false;
    if (!result.hasOutline && isMoved) {
      const double u = origin.x, v = origin.y, lengthU = domains_[0].GetLength(),
                   lengthV = domains_[1].GetLength();
      closed_.push_back(MakePath(
          {{u, v, 0}, {u + lengthU, v, 0}, {u + lengthU, v + lengthV, 0}, {u, v + lengthV, 0}, {u, v, 0}}));
      result.hasOutline = true;
    }
    if (closed_.empty()) return false;
    PutOutlineFirst(closed_);
    for (const Curve& loop : closed_) {
      for (int k = 0; k < 2; ++k) {
        const Interval range = GetRange(loop, k);
        const double margin = 1e-9 * domains_[k].GetLength();
        result.leavesDomain |= surface_.GetPeriod(k) > 0 && (range.low < domains_[k].low - margin ||
                                                             range.high > domains_[k].high + margin);
      }
    }
    result.loops = std::move(closed_);
    return true;
  }

 private:
  // A ball or a ring has no border of its own: there a loop that runs clockwise is a hole, also when it is
  // the only one.
  bool HasOnlyHoles() const {
    return surface_.IsBoundless() && rims_.empty() && !closed_.empty() &&
           std::all_of(closed_.begin(), closed_.end(),
                       [](const Curve& loop) { return GetLoopArea(loop) < 0; });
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

  // Where the surface can be cut open without cutting a loop: at its seam, or else in the widest gap.
  double FindFreePlace(int k) const {
    const Interval domain = domains_[k];
    const double period = surface_.GetPeriod(k), margin = 1e-9 * period;
    if (period == 0) return domain.low;
    std::vector<Interval> ranges;
    bool isSeamFree = true;
    for (const Curve& loop : closed_) {
      Interval range = GetRange(loop, k);
      const double move = -period * std::floor((range.low + margin - domain.low) / period);
      range = {range.low + move, range.high + move};
      isSeamFree &= range.high <= domain.high + margin;
      ranges.push_back(range);
    }
    if (isSeamFree) return domain.low;
    std::sort(ranges.begin(), ranges.end(),
              [](const Interval& a, const Interval& b) { return a.low < b.low; });
    ranges.push_back({ranges[0].low + period, 0});
    double place = domain.low, widest = 0, end = ranges[0].high;
    for (const Interval& range : ranges) end = std::max(end, range.high - period);
    for (const Interval& range : ranges) {
      if (range.low - end > widest) {
        widest = range.low - end;
        place = 0.5 * (range.low + end);
      }
      end = std::max(end, range.high);
    }
    return place < domain.high ? place : place - period;
  }

  void MoveBehind(Curve& curve, int k, double origin) const {
    const double period = surface_.GetPeriod(k);
    if (period == 0) return;
    Point move;
    move[k] = -period * std::floor((GetRange(curve, k).low + 1e-9 * period - origin) / period);
    MoveCurve(curve, move);
  }

  // Lets a rim start at one end of the cut open surface and end at the other.
  void Turn(Rim& rim, double origin) const {
    const double period = surface_.GetPeriod(rim.k);
    const Interval domain = rim.curve.GetDomain();
    const double start = GetStart(rim.curve)[rim.k], end = GetEnd(rim.curve)[rim.k];
    Point place, normal, move;
    place[rim.k] = origin + period * std::ceil((std::min(start, end) - origin) / period - 1e-9);
    normal[rim.k] = 1;
    for (const double t : FindPlaneCrossings(rim.curve, place, normal)) {
      if (t <= domain.low + 1e-9 * domain.GetLength() || t >= domain.high - 1e-9 * domain.GetLength())
        continue;
      move[rim.k] = end - start;
      Curve parts[] = {CutPiece(rim.curve, {t, domain.high}), CutPiece(rim.curve, {domain.low, t})};
      MoveCurve(parts[1], move);
      rim.curve = Join(parts).value;
      break;
    }
    move = {};
    const double first = GetStart(rim.curve)[rim.k];
    move[rim.k] = (rim.isForward ? origin : origin + period) - first;
    move[rim.k] = period * std::round(move[rim.k] / period);
    MoveCurve(rim.curve, move);
  }

  bool JoinRims(const Point& origin, bool hasOutline) {
    if (rims_.empty()) return true;
    const int k = rims_[0].k, other = 1 - k;
    if (std::any_of(rims_.begin(), rims_.end(), [&](const Rim& rim) { return rim.k != k; })) return false;
    for (Rim& rim : rims_) {
      Turn(rim, origin[k]);
      MoveBehind(rim.curve, other, origin[other]);
    }
    if (hasOutline && rims_.size() == 2) {
      closed_.push_back(JoinTwo(rims_[0], rims_[1]));
      return true;
    }
    if ((hasOutline && rims_.size() > 2) || surface_.GetPeriod(other) > 0) return false;
    for (const Rim& rim : rims_) closed_.push_back(CloseAtBorder(rim, hasOutline));
    return true;
  }

  // Whether the surface on the left of a rim has higher values of the other parameter.
  static bool IsLeftHigh(const Rim& rim) { return rim.isForward == (rim.k == 0); }

  Curve JoinTwo(Rim a, Rim b) const {
    const int other = 1 - a.k;
    if (GetStart(a.curve)[other] > GetStart(b.curve)[other]) std::swap(a, b);
    const double period = surface_.GetPeriod(other);
    if (period > 0 && !IsLeftHigh(a) && IsLeftHigh(b)) {
      // The other half of a ring.
      Point move;
      move[other] = period;
      MoveCurve(a.curve, move);
      std::swap(a, b);
    }
    if (!IsLeftHigh(a)) a.curve = Reverse(a.curve);
    if (IsLeftHigh(b)) b.curve = Reverse(b.curve);
    const Curve parts[] = {a.curve, MakeLine(GetEnd(a.curve), GetStart(b.curve)), b.curve,
                           MakeLine(GetEnd(b.curve), GetStart(a.curve))};
    return Close(Join(parts).value);
  }

  Curve CloseAtBorder(const Rim& rim, bool isOutline) const {
    const Interval domain = domains_[1 - rim.k];
    const Point start = GetStart(rim.curve), end = GetEnd(rim.curve);
    const auto isThere = [&](double border) {
      return std::abs(start[1 - rim.k] - border) <= 1e-9 * domain.GetLength();
    };
    double border = IsLeftHigh(rim) == isOutline ? domain.high : domain.low;
    if (isThere(border)) border = border == domain.low ? domain.high : domain.low;
    const Curve parts[] = {rim.curve, MakePath({end, MakePlace(rim.k, end[rim.k], border),
                                                MakePlace(rim.k, start[rim.k], border), start})};
    return Close(Join(parts).value);
  }

  const CurveDropper dropper_;
  const UnrolledSurface& surface_;
  const Interval domains_[2];
  const double tolerance_;
  std::vector<Curve> closed_;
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
