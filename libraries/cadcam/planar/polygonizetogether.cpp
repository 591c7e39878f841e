#include "cadcam/planar/polygonizetogether.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <tuple>
#include <typeinfo>
#include <unordered_map>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krarcchords.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Contours = std::vector<kr2dContour<double>>;
using PolyLine = kr2dPolyLine<double>;

// An arc with its way in degrees, counter-clockwise; it starts at 0 to 360.
struct Stretch {
  explicit Stretch(const Arc& ownArc) : arc(&ownArc) {
    from = arc->GetStartAngle() + std::min(0.0, arc->GetSweepAngle());
    if (from < 0) from += 360;
    to = from + std::abs(arc->GetSweepAngle());
  }
  const Arc* arc;
  double from, to;
};
using Circle = std::vector<Stretch>;  // arcs with the same centre and radius

// Cuts a range where a value is farther than the slack from the first one of its part, in ascending order.
template <class Iterator, class GetValue, class Visit>
void SplitByValue(Iterator first, Iterator last, double slack, const GetValue& getValue, const Visit& visit) {
  std::stable_sort(first, last, [&](const Arc* a, const Arc* b) { return getValue(*a) < getValue(*b); });
  while (first != last) {
    const double most = getValue(**first) + slack;
    const auto end = std::find_if(first, last, [&](const Arc* arc) { return getValue(*arc) > most; });
    visit(first, end);
    first = end;
  }
}

// Circles that are nearer to each other than the slack count as one.
std::vector<Circle> FindCircles(std::span<const Contours* const> lists, double slack) {
  std::vector<const Arc*> arcs;
  for (const Contours* contours : lists) {
    for (const auto& contour : *contours) {
      for (const auto& element : contour.GetElements()) {
        // Most are lines, which a cast takes much longer to tell.
        const auto* geometry = element.GetChecked();
        if (typeid(*geometry) != typeid(Arc)) continue;
        const auto* arc = static_cast<const Arc*>(geometry);
        if (std::isfinite(arc->GetCenter().x + arc->GetCenter().y)) arcs.push_back(arc);
      }
    }
  }
  std::vector<Circle> circles;
  const auto getX = [](const Arc& arc) { return arc.GetCenter().x; };
  const auto getY = [](const Arc& arc) { return arc.GetCenter().y; };
  const auto getRadius = [](const Arc& arc) { return arc.GetRadius(); };
  SplitByValue(arcs.begin(), arcs.end(), slack, getX, [&](auto column, auto columnEnd) {
    SplitByValue(column, columnEnd, slack, getY, [&](auto centre, auto centreEnd) {
      SplitByValue(centre, centreEnd, slack, getRadius, [&](auto first, auto last) {
        circles.emplace_back();
        for (; first != last; ++first) circles.back().emplace_back(**first);
      });
    });
  });
  return circles;
}

// Leaves the arcs that have more than a point in common with others.
void KeepOverlapping(Circle& circle) {
  if (circle.size() == 1) return circle.clear();
  constexpr double kSlack = 1e-9;
  std::sort(circle.begin(), circle.end(), [](const Stretch& a, const Stretch& b) { return a.from < b.from; });
  std::vector<bool> isOverlapping(circle.size());
  size_t farthest = 0;
  // Twice round, as the last ones may reach over the first.
  for (size_t i = 1; i < 2 * circle.size(); ++i) {
    const size_t own = i % circle.size();
    const double turn = i < circle.size() ? 0 : 360;
    const double reach = circle[farthest % circle.size()].to + (farthest < circle.size() ? 0 : 360);
    if (own != farthest % circle.size() && circle[own].from + turn < reach - kSlack) {
      isOverlapping[own] = isOverlapping[farthest % circle.size()] = true;
    }
    if (circle[own].to + turn > reach) farthest = i;
  }
  size_t kept = 0;
  for (size_t i = 0; i < circle.size(); ++i) {
    if (isOverlapping[i]) circle[kept++] = circle[i];
  }
  circle.erase(circle.begin() + static_cast<ptrdiff_t>(kept), circle.end());
}

// Cuts the arcs of a circle in the same directions: those of their ends, and others between.
class CircleCutter {
 public:
  CircleCutter(const Circle& circle, double tolerance, double slack) {
    const double radius = circle[0].arc->GetRadius();
    count_ = GetArcChordCount(tolerance, 360, radius, 360);
    gap_ = 2 * std::max(slack, kSlack * mathdef::kDegToRad * radius);
    for (const Stretch& stretch : circle) {
      const bool isClockwise = stretch.arc->IsClockwise();
      const Point ends[] = {stretch.arc->GetStartPoint(), stretch.arc->GetEndPoint()};
      for (const double turn : {0, 360}) {
        ends_.push_back({std::fmod(stretch.from, 360) + turn, ends[isClockwise ? 1 : 0]});
        ends_.push_back({std::fmod(stretch.to, 360) + turn, ends[isClockwise ? 0 : 1]});
      }
    }
    std::sort(ends_.begin(), ends_.end(), [](const End& a, const End& b) { return a.angle < b.angle; });
  }

  PolyLine Cut(const Stretch& stretch) const {
    const Arc& arc = *stretch.arc;
    std::vector<Point> points;
    const bool isClockwise = arc.IsClockwise();
    const Point start = arc.GetStartPoint(), end = arc.GetEndPoint();
    const Point &low = isClockwise ? end : start, &high = isClockwise ? start : end;
    points.push_back(low);
    const auto add = [&](const Point& p) {
      if (Distance(p, points.back()) > gap_ && Distance(p, high) > gap_) points.push_back(p);
    };
    const double step = 360 / static_cast<double>(count_);
    auto next = std::upper_bound(ends_.begin(), ends_.end(), stretch.from,
                                 [](double angle, const End& other) { return angle < other.angle; });
    for (auto k = static_cast<uint64_t>(stretch.from / step) + 1;; ++k) {
      const double angle = static_cast<double>(k) * step;
      // Ends come before other directions that are equal but for the slack.
      for (; next != ends_.end() && next->angle < std::min(angle + kSlack, stretch.to); ++next) {
        const bool isOnArc = krMinSquaredDistance::IsPointOnGeometry(arc, next->point, 0);
        add(isOnArc ? next->point : arc.GetPointAtAngle(std::fmod(next->angle, 360)));
      }
      if (angle >= stretch.to) break;
      add(arc.GetPointAtAngle(static_cast<double>(k % count_) * step));
    }
    points.push_back(high);
    if (isClockwise) std::reverse(points.begin(), points.end());
    return PolyLine(std::move(points));
  }

 private:
  struct End {
    double angle;
    Point point;
  };
  static constexpr double kSlack = 1e-7;  // in degrees

  uint64_t count_;         // of chords all round
  double gap_;             // between points, at least
  std::vector<End> ends_;  // twice round
};

}  // namespace

std::vector<std::vector<PolyLine>> PolygonizeTogether(std::span<const Contours* const> lists,
                                                      double tolerance) {
  std::unordered_map<const void*, misc::krAutoPointer<PolyLine>> polylines;
  // An offset there and back moves centres by some 1e-8.
  const double slack = std::max(1e-9, tolerance / 1000);
  for (Circle& circle : FindCircles(lists, slack)) {
    KeepOverlapping(circle);
    // Of too many chords the polygonizer raises.
    const bool isTooFine = std::ranges::any_of(circle, [&](const Stretch& stretch) {
      return GetArcChordCount(tolerance, 360, stretch.arc->GetRadius(), stretch.to - stretch.from) >
             kMostArcChords;
    });
    if (circle.empty() || isTooFine) continue;
    const CircleCutter cutter(circle, tolerance, slack);
    for (const Stretch& stretch : circle) {
      polylines[stretch.arc] = misc::MakeAutoPointer<PolyLine>(cutter.Cut(stretch));
    }
  }
  std::vector<std::vector<PolyLine>> result;
  for (const Contours* contours : lists) {
    if (polylines.empty()) {
      result.push_back(kr2dGeometryPolygonizer<double>::PolygonizeContours(*contours, tolerance));
      continue;
    }
    Contours cut(contours->size());
    for (size_t i = 0; i < cut.size(); ++i) {
      for (const auto& element : (*contours)[i].GetElements()) {
        const auto found = polylines.find(dynamic_cast<const Arc*>(element.GetChecked()));
        if (found == polylines.end()) {
          cut[i].AddGeometry(element);
        } else {
          cut[i].AddGeometry(found->second);
        }
      }
    }
    result.push_back(kr2dGeometryPolygonizer<double>::PolygonizeContours(cut, tolerance));
  }
  return result;
}

}  // namespace cadcam
