#include "nurbs/kit/kitremoveknots.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

using cadcam::krControlPoint;

krControlPoint Mix(const krControlPoint& a, double shareA, const krControlPoint& b, double shareB) {
  return {shareA * a.x + shareB * b.x, shareA * a.y + shareB * b.y, shareA * a.z + shareB * b.z,
          shareA * a.weight + shareB * b.weight};
}

double GetDistance(const krControlPoint& a, const krControlPoint& b) {
  return std::hypot(std::hypot(a.x - b.x, a.y - b.y), std::hypot(a.z - b.z, a.weight - b.weight));
}

class KnotRemover {
 public:
  explicit KnotRemover(const Curve& curve) : curve_(curve), moved_(curve.knots.size(), 0) {}

  // Tries to remove the last one of equal knots.
  bool Remove(size_t knot, size_t multiplicity, double tolerance) {
    const size_t degree = static_cast<size_t>(curve_.degree);
    if (multiplicity > degree) return false;  // the curve may jump there
    const size_t first = knot - degree, last = knot - multiplicity;
    // The control points without the knot, from both sides towards the middle: between them they are one too
    // many, and the knot is superfluous when they agree.
    std::vector<krControlPoint>& points = curve_.points;
    std::vector<krControlPoint> left{points[first - 1]}, right{points[last + 1]};
    size_t i = first, j = last;
    for (; i < j; ++i, --j) {
      const double a = GetShare(knot, i), b = GetShare(knot, j);
      left.push_back(Mix(points[i], 1 / a, left.back(), (a - 1) / a));
      right.push_back(Mix(points[j], 1 / (1 - b), right.back(), -b / (1 - b)));
    }
    const double share = GetShare(knot, i);
    const double error = i == j ? GetDistance(points[i], Mix(right.back(), share, left.back(), 1 - share))
                                : GetDistance(left.back(), right.back());
    const auto begin = moved_.begin() + static_cast<ptrdiff_t>(first),
               end = moved_.begin() + static_cast<ptrdiff_t>(std::min(knot + degree + 1, moved_.size()));
    if (!(*std::max_element(begin, end) + error <= tolerance)) return false;
    std::for_each(begin, end, [&](double& moved) { moved += error; });

    if (i > j) left.pop_back();  // of the two in the middle one stays
    left.erase(left.begin());
    left.insert(left.end(), right.rbegin(), right.rend() - 1);
    const auto target = points.begin() + static_cast<ptrdiff_t>(first);
    points.erase(std::copy(left.begin(), left.end(), target));
    curve_.knots.erase(curve_.knots.begin() + static_cast<ptrdiff_t>(knot));
    moved_[knot - 1] = std::max(moved_[knot - 1], moved_[knot]);
    moved_.erase(moved_.begin() + static_cast<ptrdiff_t>(knot));
    return true;
  }

  const Curve& GetCurve() const { return curve_; }

 private:
  double GetShare(size_t knot, size_t point) const {
    const std::vector<double>& knots = curve_.knots;
    const double low = knots[point], high = knots[point + static_cast<size_t>(curve_.degree) + 1];
    return (knots[knot] - low) / (high - low);
  }

  Curve curve_;
  std::vector<double> moved_;  // behind each knot, at most
};

// Between points with their weights: none of the curve then moves farther than the tolerance.
double GetWeighedTolerance(const Curve& curve, double tolerance) {
  if (!IsRational(curve)) return tolerance * curve.points[0].weight;
  double smallest = INFINITY, size = 0;
  for (const krControlPoint& p : curve.points) {
    smallest = std::min(smallest, p.weight);
    size = std::max(size, ToPoint(p).Length());
  }
  return tolerance * smallest / (1 + size);
}

}  // namespace

Curve RemoveKnots(const Curve& curve, double tolerance, size_t limit) {
  KnotRemover remover(CutPiece(curve, curve.GetDomain()));
  tolerance = GetWeighedTolerance(curve, tolerance);
  const size_t ends = static_cast<size_t>(curve.degree) + 1;
  size_t removed = 0, before;
  do {
    before = removed;
    for (size_t knot = ends; removed < limit && knot + ends < remover.GetCurve().knots.size();) {
      const std::vector<double>& knots = remover.GetCurve().knots;
      const auto getNext = [&](size_t from) {
        return static_cast<size_t>(
            std::upper_bound(knots.begin() + static_cast<ptrdiff_t>(from), knots.end(), knots[from]) -
            knots.begin());
      };
      const size_t next = getNext(knot);
      if (remover.Remove(next - 1, next - knot, tolerance)) {
        ++removed;
        knot = getNext(next - 1);  // leaves out a neighbour, so that the knots thin out evenly
      } else {
        knot = next;
      }
    }
  } while (removed > before && removed < limit);
  return removed > 0 ? remover.GetCurve() : curve;
}

}  // namespace kit
