#include "nurbs/kit/kitcutopen.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/intersect/krpointlocation.h"
#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitpolyline.h"

namespace kit {
namespace {

using Box = cadcam::kr2dBoundingBox<double>;

Box GetBox(const Curve& curve) {
  Box box;
  for (const cadcam::krControlPoint& p : curve.points) box.Extend({p.x / p.weight, p.y / p.weight});
  return box;
}
Interval GetRange(const Curve& curve, int k) {
  const Box box = GetBox(curve);
  return k == 0 ? Interval{box.min.x, box.max.x} : Interval{box.min.y, box.max.y};
}

// Lets it end there, where need be through a straight piece.
Curve LeadTo(const Point& place, Curve curve) {
  const Point end = GetEnd(curve);
  if ((place - end).Length() > 1e-6 * GetBox(curve).GetDiagonalLength()) {
    const Curve parts[] = {curve, MakeLine(end, place)};
    return Join(parts).value;
  }
  curve.points.back() = ToControlPoint(place, curve.points.back().weight);
  return curve;
}
Curve Close(Curve curve) {
  const Point start = GetStart(curve);
  return LeadTo(start, std::move(curve));
}

Point MakePlace(int k, double alongK, double other) {
  return k == 0 ? Point(alongK, other, 0) : Point(other, alongK, 0);
}

// Whether the surface on the left of a rim has higher values of the other parameter.
bool IsLeftHigh(const Rim& rim) {
  return rim.isForward == (rim.k == 0);
}
void TurnLeftTo(bool high, Rim& rim) {
  if (IsLeftHigh(rim) != high) rim = {Reverse(rim.curve), rim.k, !rim.isForward};
}

// Adds the ranges where a rim doesn't go on round the surface, as in a notch that is wider inside.
void AddTurnsBack(const Rim& rim, double period, std::vector<Interval>& ranges) {
  const double sign = rim.isForward ? 1 : -1, margin = 1e-6 * period;
  double reached = -INFINITY;
  for (const double round : {0.0, period}) {
    for (const Interval& span : GetSpans(rim.curve)) {
      constexpr int kSteps = 8;
      for (int i = 0; i < kSteps; ++i) {
        const Point point = Evaluate(rim.curve, span.low + span.GetLength() * i / kSteps);
        const double place = round + sign * point[rim.k];
        if (place <= reached + 1e-9 * period) {
          const Interval back{std::min(place, reached) - margin, reached + margin};
          ranges.push_back(sign > 0 ? back : Interval{-back.high, -back.low});
        }
        reached = std::max(reached, place);
      }
    }
  }
}

// Along a border that closes, perhaps only after a round; all the way when both are equal.
Curve CutRound(const Curve& border, double from, double to) {
  const Interval domain = border.GetDomain();
  if (from < to) return CutPiece(border, {from, to});
  if (from == domain.low) return border;
  std::vector<Curve> parts{CutPiece(border, {from, domain.high})};
  if (to > domain.low) {
    parts.push_back(CutPiece(border, {domain.low, to}));
    MoveCurve(parts[1], GetEnd(border) - GetStart(border));
  }
  return Join(parts).value;
}

class Opener {
 public:
  Opener(const UnrolledSurface& surface, std::vector<Rim>& rims, std::vector<Curve>& loops)
      : surface_(surface), domains_{surface.GetDomain(0), surface.GetDomain(1)}, rims_(rims), loops_(loops) {
    for (Curve& loop : loops_) loop = Close(std::move(loop));
    for (Rim& rim : rims_) {
      Point end = GetStart(rim.curve);
      end[rim.k] += rim.isForward ? surface_.GetPeriod(rim.k) : -surface_.GetPeriod(rim.k);
      rim.curve = LeadTo(end, std::move(rim.curve));
    }
  }

  // Holes across a seam need an outline that is cut elsewhere. False when there is no place for it.
  bool AddRimsAtSeams() {
    const std::optional<double> places[] = {FindFreePlace(0), FindFreePlace(1)};
    if (places[0] == domains_[0].low && places[1] == domains_[1].low) return true;
    for (int k = 0; k < 2; ++k) {
      const std::optional<double> border = places[1 - k];
      if (surface_.GetPeriod(k) == 0 || !border) continue;
      rims_ = {MakeRim(k, *border, true), MakeRim(k, *border + domains_[1 - k].GetLength(), false)};
      return true;
    }
    return surface_.GetPeriod(0) > 0 && surface_.GetPeriod(1) > 0 && AddRimsRoundHoles();
  }

  // The outline becomes the last loop.
  bool JoinRims() {
    const int k = rims_[0].k, other = 1 - k;
    const double period = surface_.GetPeriod(other);
    if (rims_.size() == 1) {
      if (period > 0) return false;
      const Interval domain = domains_[other];
      bool isHigh = IsLeftHigh(rims_[0]);
      const double border = isHigh ? domain.high : domain.low;
      if (std::abs(GetStart(rims_[0].curve)[other] - border) <= 1e-9 * domain.GetLength()) isHigh = !isHigh;
      rims_.push_back(MakeRim(k, isHigh ? domain.high : domain.low, !isHigh));
    }
    if (rims_.size() != 2 || rims_[1].k != k) return false;
    // A line through holes is best where borders rarely have their corners.
    const double place = FindFreePlace(k).value_or(domains_[k].low + 0.3819 * domains_[k].GetLength());
    const auto getTop = [&](const Rim& rim) { return FindCrossings(rim.curve, k, place).back().height; };
    Rim &low = rims_[0], &high = rims_[1];
    if (period > 0 ? IsLeftHigh(high) && !IsLeftHigh(low) : getTop(high) < getTop(low)) std::swap(low, high);
    TurnLeftTo(true, low);
    TurnLeftTo(false, high);
    MoveBehind(low.curve, other);
    if (period > 0) {
      // The surface may lie across the seam.
      Point move;
      move[other] = period * (std::floor((getTop(low) - getTop(high)) / period + 1e-9) + 1);
      MoveCurve(high.curve, move);
    }
    // From the last crossing with one rim to the next one with the other, the line meets nothing but holes.
    const Crossing start = FindCrossings(low.curve, k, place).back();
    std::vector<Crossing> ends = FindCrossings(high.curve, k, place);
    const auto end = std::find_if(ends.begin(), ends.end() - 1,
                                  [&](const Crossing& crossing) { return crossing.height > start.height; });
    AddOutline(place, low, start, high, *end);
    return true;
  }

  // To the start of the domain.
  void MoveBehind(Curve& curve, int k) const {
    const double period = surface_.GetPeriod(k);
    if (period == 0) return;
    Point move;
    move[k] = -period * std::floor((GetRange(curve, k).low - domains_[k].low) / period + 1e-9);
    MoveCurve(curve, move);
  }

  void MoveInside(const Curve& outline, Curve& hole) const {
    std::vector<Point> moves{{}};
    for (int k = 0; k < 2; ++k) {
      const double period = surface_.GetPeriod(k);
      if (period == 0) continue;
      const Interval range = GetRange(hole, k), whole = GetRange(outline, k);
      std::vector<Point> both;
      for (Point move : moves) {
        const double last = (whole.high - range.low) / period - 1e-9;
        for (double i = std::ceil((whole.low - range.high) / period + 1e-9); i <= last; ++i) {
          move[k] = i * period;
          both.push_back(move);
        }
      }
      moves = std::move(both);
    }
    if (moves.size() > 1) {
      const double fineness = 1e-3 * std::min(domains_[0].GetLength(), domains_[1].GetLength());
      const cadcam::krPointLocator locator(MakePolygon(outline, fineness));
      const auto isInside = [&](const Point& move) {
        const Point place = GetStart(hole) + move;
        return locator.GetPointLocation({place.x, place.y}, 0) == cadcam::PointLocation::Inside;
      };
      std::stable_partition(moves.begin(), moves.end(), isInside);
    }
    if (!moves.empty()) MoveCurve(hole, moves[0]);
  }

 private:
  // A border meets the line along which the surface is cut open.
  struct Crossing {
    double height = 0, t = 0;  // along the line, and the border's parameter
  };
  // A hole on the line: the outline has one side of it on the way up, and the other on the way down.
  struct Passage {
    size_t loop = 0;
    Crossing low, high;
  };

  Rim MakeRim(int k, double height, bool isLeftHigh) const {
    const Interval domain = domains_[k];
    Rim rim{MakeLine(MakePlace(k, domain.low, height), MakePlace(k, domain.high, height)), k, true};
    TurnLeftTo(isLeftHigh, rim);
    return rim;
  }

  // Where a line crosses no hole, and each rim only once: at the seam, or else in the middle of the widest
  // gap.
  std::optional<double> FindFreePlace(int k) const {
    const double period = surface_.GetPeriod(k);
    if (period == 0) return domains_[k].low;
    std::vector<Interval> ranges;
    for (const Curve& loop : loops_) ranges.push_back(GetRange(loop, k));
    for (const Rim& rim : rims_) AddTurnsBack(rim, period, ranges);
    return FindGap(k, std::move(ranges));
  }
  // The same beside these ranges.
  std::optional<double> FindGap(int k, std::vector<Interval> ranges) const {
    const Interval domain = domains_[k];
    const double period = surface_.GetPeriod(k), margin = 1e-9 * period;
    bool isSeamFree = true;
    for (Interval& range : ranges) {
      const double move = -period * std::floor((range.low + margin - domain.low) / period);
      range = {range.low + move, range.high + move};
      isSeamFree &= range.high <= domain.high + margin;
    }
    if (isSeamFree) return domain.low;
    std::sort(ranges.begin(), ranges.end(),
              [](const Interval& a, const Interval& b) { return a.low < b.low; });
    ranges.push_back({ranges[0].low + period, 0});
    double place = domain.low, widest = margin, end = ranges[0].high;
    for (const Interval& range : ranges) end = std::max(end, range.high - period);
    for (const Interval& range : ranges) {
      if (range.low - end > widest) {
        widest = range.low - end;
        place = 0.5 * (range.low + end);
      }
      end = std::max(end, range.high);
    }
    if (widest == margin) return {};
    return place < domain.high ? place : place - period;
  }

  // The lowest first; not empty for a rim. After each period the line comes again.
  std::vector<Crossing> FindCrossings(const Curve& border, int k, double place) const {
    const double period = surface_.GetPeriod(k);
    const Interval domain = border.GetDomain(), range = GetRange(border, k);
    std::vector<double> parameters;
    // A rim that starts there may miss it by rounding errors.
    if (std::abs(std::remainder(GetStart(border)[k] - place, period)) <= 1e-9 * period)
      parameters.push_back(domain.low);
    for (double line = place + period * std::ceil((range.low - place) / period); line <= range.high;
         line += period) {
      for (const double t : FindPlaneCrossings(border, MakePlace(k, line, 0), MakePlace(k, 1, 0)))
        parameters.push_back(t);
    }
    std::vector<Crossing> crossings;
    const double margin = 1e-9 * domain.GetLength();
    for (double t : parameters) {
      if (t < domain.low + margin || t > domain.high - margin) t = domain.low;
      crossings.push_back({Evaluate(border, t)[1 - k], t});
    }
    std::sort(crossings.begin(), crossings.end(),
              [](const Crossing& a, const Crossing& b) { return a.height < b.height; });
    return crossings;
  }

  // From below to above. Holes that lie behind others, or only touch the line, are none.
  std::vector<Passage> FindPassages(int k, double place, const Interval& heights) {
    const double period = surface_.GetPeriod(1 - k);
    std::vector<Passage> crossings, passages;
    for (size_t i = 0; i < loops_.size(); ++i) {
      if (GetLoopArea(loops_[i]) > 0) loops_[i] = Reverse(loops_[i]);
      for (Crossing crossing : FindCrossings(loops_[i], k, place)) {
        if (period > 0) crossing.height += period * std::ceil((heights.low - crossing.height) / period);
        if (crossing.height > heights.low && crossing.height < heights.high)
          crossings.push_back({i, crossing, crossing});
      }
    }
    std::sort(crossings.begin(), crossings.end(),
              [](const Passage& a, const Passage& b) { return a.low.height < b.low.height; });
    for (size_t i = 0; i < crossings.size(); ++i) {
      Passage hole = crossings[i];
      for (size_t next = i + 1; next < crossings.size(); ++next) {
        if (crossings[next].loop != hole.loop) continue;
        hole.high = crossings[next].low;
        i = next;
      }
      if (hole.high.height - hole.low.height > 1e-9 * domains_[1 - k].GetLength()) passages.push_back(hole);
    }
    return passages;
  }

  // On a ring no circle of which is free of holes. Both rims follow the same one, and each takes another side
  // of the holes in its way.
  bool AddRimsRoundHoles() {
    const double period = surface_.GetPeriod(0),
                 height = std::lerp(domains_[1].low, domains_[1].high, 0.3819);
    std::vector<Interval> ranges;
    for (const Curve& loop : loops_) {
      for (int k = 0; k < 2; ++k)
        if (GetRange(loop, k).GetLength() >= surface_.GetPeriod(k)) return false;  // it winds round the ring
      const std::vector<Crossing> crossings = FindCrossings(loop, 1, height);
      if (!crossings.empty()) ranges.push_back({crossings.front().height, crossings.back().height});
    }
    const std::optional<double> place = FindGap(0, ranges);
    if (!place) return false;
    const Point start(*place, height, 0), end(*place + period, height, 0);
    std::vector<Passage> passages = FindPassages(1, height, {start.x, end.x});
    const auto makeRim = [&](bool isForward) {
      std::vector<Curve> parts;
      Point last = isForward ? start : end;
      for (const Passage& hole : passages) {
        const Crossing &from = isForward ? hole.low : hole.high, &to = isForward ? hole.high : hole.low;
        Curve side = CutRound(loops_[hole.loop], from.t, to.t);
        MoveCurve(side, surface_.GetMove({from.height, height, 0}, GetStart(side)));
        parts.push_back(MakeLine(last, GetStart(side)));
        last = GetEnd(side);
        parts.push_back(std::move(side));
      }
      parts.push_back(MakeLine(last, isForward ? end : start));
      return Rim{Join(parts).value, 0, isForward};
    };
    rims_ = {makeRim(true)};
    std::reverse(passages.begin(), passages.end());
    rims_.push_back(makeRim(false));
    for (const Passage& hole : passages) loops_[hole.loop] = {};
    std::erase(loops_, Curve());
    return true;
  }

  // Once round each rim, and up and down the line between the crossings.
  void AddOutline(double place, const Rim& low, const Crossing& start, const Rim& high, const Crossing& end) {
    const int k = low.k;
    const std::vector<Passage> passages = FindPassages(k, place, {start.height, end.height});
    std::vector<Curve> parts;
    // Leads along the line to this height, and on along a border.
    const auto append = [&](Curve border, double height) {
      Point next = parts.empty() ? MakePlace(k, low.isForward ? place : place + surface_.GetPeriod(k), 0)
                                 : GetEnd(parts.back());
      next[1 - k] = height;
      MoveCurve(border, surface_.GetMove(next, GetStart(border)));
      if (!parts.empty()) parts.push_back(MakeLine(GetEnd(parts.back()), GetStart(border)));
      parts.push_back(std::move(border));
    };
    append(CutRound(low.curve, start.t, start.t), start.height);
    for (const Passage& hole : passages)
      append(CutRound(loops_[hole.loop], hole.low.t, hole.high.t), hole.low.height);
    append(CutRound(high.curve, end.t, end.t), end.height);
    for (auto hole = passages.rbegin(); hole != passages.rend(); ++hole)
      append(CutRound(loops_[hole->loop], hole->high.t, hole->low.t), hole->high.height);
    parts.push_back(MakeLine(GetEnd(parts.back()), GetStart(parts.front())));

    for (const Passage& hole : passages) loops_[hole.loop] = {};
    std::erase(loops_, Curve());
    loops_.push_back(Close(Join(parts).value));
  }

  const UnrolledSurface& surface_;
  const Interval domains_[2];
  std::vector<Rim>& rims_;
  std::vector<Curve>& loops_;
};

}  // namespace

bool CutOpen(const UnrolledSurface& surface, std::vector<Rim> rims, DroppedLoops& result) {
  std::vector<Curve>& loops = result.loops;
  Opener opener(surface, rims, loops);
  if (!result.hasOutline && rims.empty() && !opener.AddRimsAtSeams()) return false;
  const bool isCutOpen = !rims.empty();
  if (isCutOpen && !opener.JoinRims()) return false;
  if (loops.empty()) return false;
  result.hasOutline |= isCutOpen;
  PutOutlineFirst(loops);
  for (Curve& loop : loops) {
    const bool isFirst = &loop == &loops[0];
    if (!isFirst && result.hasOutline) {
      opener.MoveInside(loops[0], loop);
    } else if (!isCutOpen) {
      opener.MoveBehind(loop, 0);
      opener.MoveBehind(loop, 1);
    }
    for (int k = 0; k < 2; ++k) {
      const Interval domain = surface.GetDomain(k), range = GetRange(loop, k);
      const double margin = 1e-9 * domain.GetLength();
      result.leavesDomain |=
          surface.GetPeriod(k) > 0 && (range.low < domain.low - margin || range.high > domain.high + margin);
    }
  }
  return true;
}

}  // namespace kit
