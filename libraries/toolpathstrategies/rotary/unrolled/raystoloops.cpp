#include "toolpathstrategies/rotary/unrolled/raystoloops.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_map>

#include "engine/slicer/raystopolylines.h"
#include "toolpathstrategies/rotary/unrolled/clipsegments.h"

namespace kr::Rotary {
namespace {

using RotConfSpace::krPosition;
using RotConfSpace::krRay;

bool CollidesAllAlong(const krRay& ray) {
  return !ray.IsCompleteRay() && ray.GetPositions().empty();
}

// Where the tool is free on a single ray, outlines run on both sides of it: on the ray itself they would lie
// on each other, and nobody could tell which of them lies inside the other. Gives a height beside a ray's,
// towards another one.
double GetHeightBeside(double v, double towards) {
  constexpr double kBeside = 1e-5;
  return v + std::clamp((towards - v) / 4, -kBeside, kBeside);
}

// The ends of areas all round, each beside the free ray next to it.
Loops GetEndsOfRings(const std::list<krRay>& rays) {
  Loops lines;
  for (auto ray = rays.begin(); ray != rays.end(); ++ray) {
    if (!ray->IsCompleteRay()) continue;
    const auto addEnd = [&](const krRay& beside, bool isAbove) {
      if (!CollidesAllAlong(beside)) return;
      lines.push_back(Geometry::CreateFullPeriodLine(GetHeightBeside(ray->GetV(), beside.GetV()), isAbove));
    };
    if (ray != rays.begin()) addEnd(*std::prev(ray), false);
    if (std::next(ray) != rays.end()) addEnd(*std::next(ray), true);
  }
  return lines;
}

// Where an outline turns back round the end of an area, that end lies between two rays. Loops run outside of
// it: they go on as they came, nearly up to the free ray.
class OutlineWriter {
 public:
  explicit OutlineWriter(const std::list<krRay>& rays) {
    for (auto ray = rays.begin(); ray != rays.end(); ++ray) {
      const bool isFirst = ray == rays.begin(), isLast = std::next(ray) == rays.end();
      neighbours_[&*ray] = {isFirst ? ray->GetV() : std::prev(ray)->GetV(),
                            isLast ? ray->GetV() : std::next(ray)->GetV()};
    }
  }

  std::vector<Point> GetPoints(const std::vector<const krPosition*>& outline) const {
    std::vector<Point> points;
    for (const krPosition* position : outline) AppendWay(*position, points);
    points.push_back(points.front());
    const auto repeated = std::ranges::unique(points);
    points.erase(repeated.begin(), repeated.end());
    return points;
  }

 private:
  static bool TurnsRoundEnd(const krPosition& from, const krPosition& to) {
    return from.ray == to.ray && !(from.opens ? from.turnsAcrossGapAbove : from.turnsAcrossGapBelow);
  }
  // Along the ray, since the tool collides all along the next one there.
  static bool CrossesGap(const krPosition& from) {
    return from.ray == from.GetNext().ray && !TurnsRoundEnd(from, from.GetNext());
  }

  static void AppendPoint(double u, double v, std::vector<Point>& points) {
    points.emplace_back(mathdef::PositiveModulo(u, kTurn), v);
  }

  void AppendWay(const krPosition& from, std::vector<Point>& points) const {
    const krPosition& to = from.GetNext();
    const double way = RotConfSpace::GetWayToNext(from, kTurn);
    if (TurnsRoundEnd(from, to)) {
      AppendEnd(from, to, way, points);
    } else if (BeginsNotch(from)) {
      AppendLongWay(from.u, way, GetHeightBeyond(from.GetPrevious()), points);
    } else if (CrossesGap(from)) {
      const double v = GetHeightBeside(from.GetV(), GetNextHeight(from));
      points.emplace_back(from.u, v);
      AppendLongWay(from.u, way, v, points);
      points.emplace_back(to.u, v);
    } else {
      AppendLongWay(from.u, way, GetHeightBeside(to.GetV(), from.GetV()), points);
    }
    if (!CrossesGap(from) && !CrossesGap(to)) points.emplace_back(to.u, to.GetV());
  }

  // Between two ends of areas that a loop passes on the same ray it stays there: what lies between them is
  // free up to the next ray at most.
  static bool BeginsNotch(const krPosition& position) {
    const krPosition& end = position.GetNext();
    return CrossesGap(position) && TurnsRoundEnd(position.GetPrevious(), position) &&
           TurnsRoundEnd(end, end.GetNext());
  }

  // The outline may go a long way round to its next position: no segment spans more than a third of a turn
  // then.
  static void AppendLongWay(double u, double way, double v, std::vector<Point>& points) {
    if (std::abs(way) <= mathdef::kPi / 2) return;
    for (int k = 1; k < 3; ++k) AppendPoint(u + way * k / 3, v, points);
  }

  // How far an outline gets along the rays, as a share of the way, while it goes on by the height. One that
  // comes in nearly flat ends after a quarter of a turn: segments of more than half a turn cross the seam.
  static double GetShare(const krPosition& start, double height, double way) {
    const double rise = std::abs(start.GetNext().GetV() - start.GetV());
    const double most = std::min(1.0, mathdef::kPi / 2 / std::abs(way));
    return rise > 0 ? std::clamp(RotConfSpace::GetWayToNext(start, kTurn) * height / rise / way, 0.0, most)
                    : 0;
  }

  // Of the next ray on the way of an outline.
  double GetNextHeight(const krPosition& from) const {
    const auto& [below, above] = neighbours_.at(from.ray);
    return from.opens ? above : below;
  }
  // Beside the free ray beyond an end.
  double GetHeightBeyond(const krPosition& from) const {
    return GetHeightBeside(GetNextHeight(from), from.GetV());
  }

  void AppendEnd(const krPosition& from, const krPosition& to, double way, std::vector<Point>& points) const {
    const double height = GetHeightBeyond(from) - from.GetV();
    const double first = GetShare(from.GetPrevious(), std::abs(height), way),
                 last = GetShare(to, std::abs(height), way);
    if (first + last >= 1) {
      const double part = 1 / (first + last);
      return AppendPoint(from.u + way * first * part, from.GetV() + height * part, points);
    }
    const double v = from.GetV() + height, start = from.u + way * first, left = way * (1 - first - last);
    AppendPoint(start, v, points);
    AppendLongWay(start, left, v, points);
    AppendPoint(start + left, v, points);
  }

  std::unordered_map<const krRay*, std::pair<double, double>> neighbours_;  // the heights of those beside it
};

// Cuts segments at the seam, which they cross where they span more than half a turn.
SegmentVec SplitAtSeam(const SegmentVec& segments) {
  SegmentVec result;
  for (const auto& [start, end] : segments) {
    const double way = end.x - start.x;
    if (std::abs(way) <= mathdef::kPi) {
      result.push_back({start, end});
      continue;
    }
    const double leave = way > 0 ? 0 : kTurn, enter = kTurn - leave;
    const double t = (leave - start.x) / (end.x - enter + leave - start.x);
    const double y = start.y + (end.y - start.y) * t;
    for (const Segment& part : {Segment{start, {leave, y}}, Segment{{enter, y}, end}}) {
      if (part.start != part.end) result.push_back(part);
    }
  }
  return result;
}

}  // namespace

Loops RaysToLoops(const std::list<krRay>& rays, double radius, double tolerance) {
  Loops loops = GetEndsOfRings(rays);
  const OutlineWriter writer(rays);
  for (const auto& outline : RotConfSpace::TraceOutlines(rays)) {
    const SegmentVec segments = Geometry::PolylineToSegments(writer.GetPoints(outline));
    for (SegmentVec& chain : Geometry::SplitIntoChains(SplitAtSeam(segments), kTurn)) {
      loops.push_back(std::move(chain));
    }
  }
  std::erase_if(loops, [&](const SegmentVec& loop) {
    return loop.size() < 2 || Geometry::GetLength(loop, radius) < tolerance;
  });
  return loops;
}

}  // namespace kr::Rotary
