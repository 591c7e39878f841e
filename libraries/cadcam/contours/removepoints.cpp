#include "cadcam/contours/removepoints.h"

#include <limits>

#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam::kr2dPolyLineUtils {
namespace {

using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using krMinSquaredDistance::PointToSegment2d;
using Handler = misc::krAutoPointer<interact::krUpdateHandlerBase>;

bool IsSamePoint(const Point& a, const Point& b) {
  return SquaredDistance(a, b) <= 1e-24;
}

// The directions from an anchor in which a ray surely passes within the tolerance of all points added. They
// lie between two rays less than a half turn apart.
class Sector {
 public:
  Sector(const Point& anchor, double tolerance) : anchor_(anchor), tolerance_(tolerance * (1 - 1e-9)) {}

  // Whether the point is far enough from the anchor to be missed at all.
  bool Add(const Point& p) {
    const Point d = p - anchor_;
    // The reach is less than the tolerance by what rounding may add to a distance.
    const double distance = d.Length(), reach = std::max(0.0, tolerance_ - 1e-14 * distance);
    if (distance <= reach) return false;
    // The two rays that pass the point at the reach.
    const Point axis = d / distance;
    const double sine = reach / distance;
    const double cosine = std::sqrt((distance - reach) * (distance + reach)) / distance;
    const Point right(axis.x * cosine + axis.y * sine, axis.y * cosine - axis.x * sine);
    const Point left(axis.x * cosine - axis.y * sine, axis.y * cosine + axis.x * sine);
    if (state_ == State::Full) {
      right_ = right;
      left_ = left;
      state_ = State::Bounded;
    } else if (state_ == State::Bounded) {
      const bool keepsRight = IsBetween(right_, right, left), keepsLeft = IsBetween(left_, right, left);
      if (!keepsRight && !IsBetween(right, right_, left_)) state_ = State::Empty;
      if (!keepsLeft && !IsBetween(left, right_, left_)) state_ = State::Empty;
      if (!keepsRight) right_ = right;
      if (!keepsLeft) left_ = left;
    }
    return true;
  }

  bool Contains(const Point& p) const {
    return state_ == State::Full || (state_ == State::Bounded && IsBetween(p - anchor_, right_, left_));
  }

 private:
  enum class State { Full, Bounded, Empty };

  static bool IsBetween(const Point& d, const Point& right, const Point& left) {
    return right.Cross(d) >= 0 && d.Cross(left) >= 0 && (right.Dot(d) > 0 || left.Dot(d) > 0);
  }

  Point anchor_, right_, left_;
  double tolerance_;
  State state_ = State::Full;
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
      if (PointToSegment2d(points_[j], points_[anchor], points_[end]) > tolerance_ * tolerance_) return false;
    }
    return true;
  }

  std::span<const Point> points_;
  double tolerance_;
  // For each point from the anchor on: how far from it the points up to there lie, of those that can be
  // missed.
  std::vector<double> farthest_;
};

// Leaves out the start of a closed polyline where the way from the last to the second point that stays misses
// nothing between.
void RemoveSeam(PolyLine& result, const std::vector<Point>& points, size_t second, size_t last,
                double tolerance) {
  std::vector<Point>& kept = result.GetPoints();
  if (kept.size() < 4 || !result.IsClosed()) return;
  const Point &from = points[last], &to = points[second];
  const auto isNear = [&](const Point& p) { return PointToSegment2d(p, from, to) <= tolerance * tolerance; };
  if (!std::all_of(points.begin(), points.begin() + second, isNear) ||
      !std::all_of(points.begin() + last, points.end(), isNear) ||
      std::all_of(kept.begin() + 2, kept.end() - 1, [&](const Point& p) { return IsSamePoint(p, to); })) {
    return;
  }
  kept.pop_back();
  kept.erase(kept.begin());
  result.Close();
}

PolyLine Reduce(const PolyLine& polyline, double tolerance, bool keepSeam, const Handler& handler,
                double from, double to) {
  const std::vector<Point>& points = polyline.GetPoints();
  if (points.size() < 3) return polyline;
  std::vector<size_t> kept{0};
  Reducer reducer(points, tolerance);
  for (size_t anchor = 0; anchor + 1 < points.size();) {
    anchor = reducer.FindNext(anchor);
    if (!IsSamePoint(points[anchor], points[kept.back()])) {
      kept.push_back(anchor);
    } else if (kept.size() > 1) {
      kept.back() = anchor;  // a closed polyline ends exactly at its start
    }
    if (handler) {
      handler->SetProgress(from +
                           (to - from) * static_cast<double>(anchor) / static_cast<double>(points.size()));
    }
  }
  // All points lie at the start.
  if (kept.size() == 1 && polyline.IsClosed()) return polyline;
  PolyLine result;
  for (const size_t i : kept) result.AddPoint(points[i]);
  if (!keepSeam && kept.size() > 2) RemoveSeam(result, points, kept[1], kept[kept.size() - 2], tolerance);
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
  const auto count = static_cast<double>(polylines.size());
  for (size_t i = 0; i < polylines.size(); ++i) {
    const double from = static_cast<double>(i) / count, to = static_cast<double>(i + 1) / count;
    polylines[i].GetPoints() =
        std::move(Reduce(polylines[i], tolerance, keepSeam, handler, from, to).GetPoints());
  }
}

}  // namespace cadcam::kr2dPolyLineUtils
