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

std::vector<Circle> FindCircles(std::span<const Contours* const> lists) {
  // Circles that are equal but for rounding nearly always have the same numbers. The others keep their
  // chords.
  struct Entry {
    double x, y, radius;
    const Arc* arc;
    auto GetCircle() const { return std::tie(x, y, radius); }
  };
  const auto round = [](double length) { return std::floor(length * 1e9 + 0.5); };
  std::vector<Entry> entries;
  for (const Contours* contours : lists) {
    for (const auto& contour : *contours) {
      for (const auto& element : contour.GetElements()) {
        // Most are lines, which a cast takes much longer to tell.
        const auto* geometry = element.GetChecked();
        if (typeid(*geometry) != typeid(Arc)) continue;
        const auto* arc = static_cast<const Arc*>(geometry);
        const Point& centre = arc->GetCenter();
        if (!std::isfinite(centre.x + centre.y)) continue;
        entries.push_back({round(centre.x), round(centre.y), round(arc->GetRadius()), arc});
      }
    }
  }
  std::stable_sort(entries.begin(), entries.end(),
                   [](const Entry& a, const Entry& b) { return a.GetCircle() < b.GetCircle(); });
  std::vector<Circle> circles;
  for (size_t i = 0; i < entries.size(); ++i) {
    if (i == 0 || entries[i].GetCircle() != entries[i - 1].GetCircle()) circles.emplace_back();
    circles.back().emplace_back(*entries[i].arc);
  }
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
  CircleCutter(const Circle& circle, double tolerance) : first_(*circle[0].arc) {
    count_ = GetArcChordCount(tolerance, 360, first_.GetRadius(), 360);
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
    std::vector<Point> points;
    const bool isClockwise = stretch.arc->IsClockwise();
    const Point start = stretch.arc->GetStartPoint(), end = stretch.arc->GetEndPoint();
    const Point &low = isClockwise ? end : start, &high = isClockwise ? start : end;
    points.push_back(low);
    const auto add = [&](const Point& p) {
      if (IsApart(p, points.back()) && IsApart(p, high)) points.push_back(p);
    };
    const double step = 360 / static_cast<double>(count_);
    auto next = std::upper_bound(ends_.begin(), ends_.end(), stretch.from,
                                 [](double angle, const End& other) { return angle < other.angle; });
    for (auto k = static_cast<uint64_t>(stretch.from / step) + 1;; ++k) {
      const double angle = static_cast<double>(k) * step;
      for (; next != ends_.end() && next->angle < std::min(angle + kSlack, stretch.to); ++next)
        add(next->point);
      if (angle >= stretch.to) break;
      add(first_.GetPointAtAngle(static_cast<double>(k % count_) * step));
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

  // Ends come before other directions that are equal but for the slack.
  bool IsApart(const Point& a, const Point& b) const {
    return Distance(a, b) > 2 * kSlack * mathdef::kDegToRad * first_.GetRadius();
  }

  const Arc& first_;
  uint64_t count_;         // of chords all round
  std::vector<End> ends_;  // twice round
};

}  // namespace

std::vector<std::vector<PolyLine>> PolygonizeTogether(std::span<const Contours* const> lists,
                                                      double tolerance) {
  std::unordered_map<const void*, misc::krAutoPointer<PolyLine>> polylines;
  for (Circle& circle : FindCircles(lists)) {
    KeepOverlapping(circle);
    if (circle.empty()) continue;
    const CircleCutter cutter(circle, tolerance);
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
