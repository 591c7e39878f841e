#include "cadcam/contours/removepoints.h"

#include <limits>

#include "cadcam/contours/krminsquareddistance.h"

namespace cadcam::kr2dPolyLineUtils {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Handler = misc::krAutoPointer<interact::krUpdateHandlerBase>;

bool IsSamePoint(const Point& a, const Point& b) {
  return SquaredDistance(a, b) <= 1e-24;
}

// The distance from a segment, squared.
double GetSquaredMiss(const Point& p, const Point& start, const Point& end) {
  double t;
  Point nearest;
  return krMinSquaredDistance::PointToSegment2d(p, start, end, t, nearest);
}

// The directions from an anchor in which a ray surely passes within the tolerance of all points added. They
// are kept as slopes against the direction of the first point that lies farther away.
class Sector {
 public:
  Sector(const Point& anchor, double tolerance) : anchor_(anchor), tolerance_(tolerance * (1 - 1e-9)) {}

  // Whether the point is far enough from the anchor to be missed at all.
  bool Add(const Point& p) {
    const Point d = p - anchor_;
    const double distance = d.Length(), reach = GetReach(distance);
    if (distance <= reach) return false;
    if (axis_ == Point()) axis_ = d / distance;
    // The two rays that pass the point at the tolerance.
    const double along = std::sqrt((distance - reach) * (distance + reach));
    const Point own(axis_.Dot(d), axis_.Cross(d));
    const Point left(own.x * along - own.y * reach, own.y * along + own.x * reach);
    const Point right(own.x * along + own.y * reach, own.y * along - own.x * reach);
    if (left.x > 0) highest_ = std::min(highest_, left.y / left.x);
    if (right.x > 0) lowest_ = std::max(lowest_, right.y / right.x);
    return true;
  }

  bool Contains(const Point& p) const {
    if (axis_ == Point()) return true;
    const Point d = p - anchor_;
    const double x = axis_.Dot(d), y = axis_.Cross(d);
    return x > 0 && lowest_ * x <= y && y <= highest_ * x;
  }

 private:
  // Less than the tolerance by what rounding may add to a distance.
  double GetReach(double distance) const { return std::max(0.0, tolerance_ - 1e-14 * distance); }

  Point anchor_, axis_;
  double tolerance_;
  double lowest_ = -std::numeric_limits<double>::infinity();
  double highest_ = std::numeric_limits<double>::infinity();
};

// Finds the points that stay.
class Reducer {
 public:
  Reducer(std::span<const Point> points, double tolerance)
      : points_(points), tolerance_(std::abs(tolerance)) {}

  // The last point before the first one whose segment from the anchor misses a point between.
  size_t FindNext(size_t anchor) {
    const Point& start = points_[anchor];
    Sector sector(start, tolerance_);
    farthest_.assign(1, 0);
    for (size_t k = anchor + 1; k < points_.size(); ++k) {
      const double distance = Distance(start, points_[k]);
      if (k > anchor + 1 && !Reaches(anchor, k, sector.Contains(points_[k]), distance)) return k - 1;
      const bool canBeMissed = sector.Add(points_[k]);
      farthest_.push_back(canBeMissed ? std::max(farthest_.back(), distance) : farthest_.back());
    }
    return points_.size() - 1;
  }

 private:
  // In the sector only points that lie farther from the anchor than the segment's end can be missed.
  bool Reaches(size_t anchor, size_t end, bool isInSector, double distance) const {
    for (size_t j = end - 1; j > anchor; --j) {
      if (isInSector && farthest_[j - anchor] <= distance) return true;
      if (GetSquaredMiss(points_[j], points_[anchor], points_[end]) > tolerance_ * tolerance_) return false;
    }
    return true;
  }

  std::span<const Point> points_;
  double tolerance_;
  // For each point from the anchor on: how far from it the points up to there lie, of those that can be
  // missed.
  std::vector<double> farthest_;
};

// Leaves out the start of a closed polyline that lies on the way from its last to its second point.
void RemoveSeam(PolyLine& polyline, double tolerance) {
  std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 4 || !polyline.IsClosed()) return;
  const Point &second = points[1], &last = points[points.size() - 2];
  if (GetSquaredMiss(points[0], second, last) > tolerance * tolerance) return;
  if (std::all_of(points.begin() + 2, points.end() - 1,
                  [&](const Point& p) { return IsSamePoint(p, second); })) {
    return;
  }
  points.pop_back();
  points.erase(points.begin());
  polyline.Close();
}

PolyLine Reduce(const PolyLine& polyline, double tolerance, bool keepSeam, const Handler& handler,
                double from, double to) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 3) return polyline;
  PolyLine result{points.front()};
  Reducer reducer(points, tolerance);
  for (size_t anchor = 0; anchor + 1 < points.size();) {
    anchor = reducer.FindNext(anchor);
    result.AddPoint(points[anchor]);
    if (handler) {
      handler->SetProgress(from +
                           (to - from) * static_cast<double>(anchor) / static_cast<double>(points.size()));
    }
  }
  if (!keepSeam) RemoveSeam(result, tolerance);
  // All points lie at the start.
  if (result.GetPoints().size() == 1 && polyline.IsClosed()) return polyline;
  return result;
}

}  // namespace

std::vector<size_t> FindKeptPoints(std::span<const Point> run, double tolerance) {
  std::vector<size_t> kept{0};
  Reducer reducer(run, tolerance);
  while (kept.back() + 1 < run.size()) kept.push_back(reducer.FindNext(kept.back()));
  return kept;
}

PolyLine CreateReduced(const PolyLine& polyline, double tolerance, bool keepSeam) {
  return Reduce(polyline, tolerance, keepSeam, {}, 0, 1);
}

void RemovePoints(PolyLine& polyline, double tolerance, bool keepSeam, Handler handler) {
  polyline.GetPoints() = std::move(Reduce(polyline, tolerance, keepSeam, handler, 0, 1).GetPoints());
}

void RemovePoints(std::vector<PolyLine>& polylines, double tolerance, bool keepSeam, Handler handler) {
  const double step = 1 / static_cast<double>(polylines.size());
  for (size_t i = 0; i < polylines.size(); ++i) {
    const double from = static_cast<double>(i) * step;
    polylines[i].GetPoints() =
        std::move(Reduce(polylines[i], tolerance, keepSeam, handler, from, from + step).GetPoints());
  }
}

}  // namespace cadcam::kr2dPolyLineUtils
