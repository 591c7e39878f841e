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

// The ends of areas all round, each on the free ray beside it.
Loops GetEndsOfRings(const std::list<krRay>& rays) {
  Loops lines;
  for (auto ray = rays.begin(); ray != rays.end(); ++ray) {
    if (!ray->IsCompleteRay()) continue;
    if (ray != rays.begin() && CollidesAllAlong(*std::prev(ray))) {
      lines.push_back(Geometry::CreateFullPeriodLine(ray->GetV(), false));
    }
    if (std::next(ray) != rays.end() && CollidesAllAlong(*std::next(ray))) {
      lines.push_back(Geometry::CreateFullPeriodLine(ray->GetV(), true));
    }
  }
  return lines;
}

// Where an outline turns back round the end of an area, that end lies between two rays. Loops run on the free
// one of them.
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
    std::vector<Point> points{{outline.front()->u, outline.front()->GetV()}};
    for (size_t i = 0; i < outline.size(); ++i)
      AppendWay(*outline[i], *outline[(i + 1) % outline.size()], points);
    const auto repeated = std::ranges::unique(points);
    points.erase(repeated.begin(), repeated.end());
    return points;
  }

 private:
  static bool TurnsRoundEnd(const krPosition& from, const krPosition& to) {
    return from.ray == to.ray && !(from.opens ? from.turnsAcrossGapAbove : from.turnsAcrossGapBelow);
  }

  // The outline may go a long way round to its next position: no segment spans more than a third of a turn
  // then.
  void AppendWay(const krPosition& from, const krPosition& to, std::vector<Point>& points) const {
    double v = to.GetV();
    if (TurnsRoundEnd(from, to)) {
      const auto& [below, above] = neighbours_.at(from.ray);
      v = from.opens ? above : below;
      points.emplace_back(from.u, v);
    }
    const double way = RotConfSpace::GetWayToNext(from, kTurn);
    if (std::abs(way) > mathdef::kPi / 2) {
      for (int k = 1; k < 3; ++k)
        points.emplace_back(mathdef::PositiveModulo(from.u + way * k / 3, kTurn), v);
    }
    points.emplace_back(to.u, v);
    points.emplace_back(to.u, to.GetV());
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
