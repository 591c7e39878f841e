#include "cadcam/offset/krcurvesweep.h"

#include <algorithm>
#include <numeric>
#include <set>

#include "cadcam/planar/krsplitgeometries.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Curves = std::vector<krMonotoneCurve>;

double GetLow(const krMonotoneCurve& curve) {
  return std::min(curve.start.y, curve.end.y);
}
double GetHigh(const krMonotoneCurve& curve) {
  return std::max(curve.start.y, curve.end.y);
}

// Orders curves that share heights from left to right, and finds the place of a point among them.
struct LeftToRight {
  using is_transparent = void;

  bool operator()(size_t a, size_t b) const {
    const krMonotoneCurve &first = curves[a], &second = curves[b];
    const double low = std::max(GetLow(first), GetLow(second)),
                 high = std::min(GetHigh(first), GetHigh(second));
    // They may start or end in the same point.
    for (const double y : {low, high, (low + high) / 2}) {
      const double x1 = first.GetX(y), x2 = second.GetX(y);
      if (x1 != x2) return x1 < x2;
    }
    return a < b;
  }
  bool operator()(size_t curve, const Point& p) const { return curves[curve].GetX(p.y) < p.x; }

  const Curves& curves;
};

template <class GetKey>
std::vector<size_t> GetSorted(size_t count, const GetKey& getKey) {
  std::vector<size_t> order(count);
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](size_t a, size_t b) { return getKey(a) < getKey(b); });
  return order;
}

}  // namespace

std::vector<size_t> FindCurvesOnLeft(const Curves& curves, const std::vector<Point>& points) {
  using Row = std::set<size_t, LeftToRight>;
  Row row(LeftToRight{curves});  // the curves that reach from below the present height to it
  std::vector<Row::iterator> places(curves.size(), row.end());
  const std::vector<size_t> byLow = GetSorted(curves.size(), [&](size_t i) { return GetLow(curves[i]); });
  const std::vector<size_t> byHigh = GetSorted(curves.size(), [&](size_t i) { return GetHigh(curves[i]); });
  auto next = byLow.begin(), done = byHigh.begin();
  std::vector<size_t> found(points.size(), kNoIndex);
  for (const size_t i : GetSorted(points.size(), [&](size_t k) { return points[k].y; })) {
    const double y = points[i].y;
    // In the order of heights, so that the row never holds curves without a common one.
    while (next != byLow.end() && GetLow(curves[*next]) < y) {
      for (; done != byHigh.end() && GetHigh(curves[*done]) <= GetLow(curves[*next]); ++done) {
        if (places[*done] != row.end()) row.erase(places[*done]);
      }
      if (GetLow(curves[*next]) < GetHigh(curves[*next])) places[*next] = row.insert(*next).first;
      ++next;
    }
    for (; done != byHigh.end() && GetHigh(curves[*done]) < y; ++done) {
      if (places[*done] != row.end()) row.erase(places[*done]);
    }
    const auto place = row.lower_bound(points[i]);
    if (place != row.begin()) found[i] = *std::prev(place);
  }
  return found;
}

}  // namespace cadcam
