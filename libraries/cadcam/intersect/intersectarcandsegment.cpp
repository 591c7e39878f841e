#include "cadcam/intersect/intersectarcandsegment.h"

#include "mathdef/krangles.h"
#include "mathdef/krquadraticequation.h"

namespace cadcam {
namespace {

constexpr double kArcTolerance = 1e-12;

// Whether a point of the circle lies between the ends of the arc.
bool IsWithinArc(const kr2dArc<double>& arc, const krTPoint2d<double>& p) {
  const double sweep = arc.GetSweepAngle(), start = arc.GetStartAngle();
  const double low = sweep > 0 ? start : std::fmod(sweep + start + 360, 360), high = low + std::abs(sweep);
  const krTPoint2d<double> d = p - arc.GetCenter();
  double angle = std::fmod(std::atan2(d.y, d.x) * mathdef::kRadToDeg + 360, 360);
  if (high > 360 && angle < low) angle += 360;
  return low <= angle && angle <= high;
}

// a t^2 + b t + c, along the segment the squared distance from the circle's center less the squared radius.
struct Parabola {
  double a, b, c;
  double operator()(double t) const { return (a * t + b) * t + c; }

  // Newton's method, as long as it gets closer.
  double Polish(double t) const {
    for (int step = 0; step < 10; ++step) {
      const double value = (*this)(t), slope = 2 * a * t + b;
      if (std::abs(value) < 1e-24 || slope == 0) break;
      const double next = t - value / slope;
      if (!(std::abs((*this)(next)) < std::abs(value))) break;
      t = next;
    }
    return t;
  }
  // The root that belongs to the other one by their product, where it is the better one.
  double ImproveByOther(double t, double other) const {
    if (std::abs(a) <= 1e-6 || std::abs(c) <= 1e-6 || std::abs(other) <= 1e-6) return t;
    const double alternative = c / a / other;
    return std::abs((*this)(alternative)) < std::abs((*this)(t)) ? alternative : t;
  }
};

// Where the line through the segment meets the circle; a touching line gives the same parameter twice.
std::vector<double> FindRoots(const Parabola& f) {
  // Coefficients of 1e-12 more or less decide whether the line touches.
  mathdef::krQuadraticEquation equation{f.a, f.b, f.c, -1, kArcTolerance, 0};
  double t1 = 0, t2 = 0;
  switch (mathdef::krSolveQuadraticEquation(equation, t1, t2)) {
    case mathdef::krQuadraticSolution::OneRoot:
      return {t1};
    case mathdef::krQuadraticSolution::TwoRoots:
      break;
    default:
      return {};
  }
  t1 = f.Polish(t1);
  t2 = f.Polish(t2);
  return {f.ImproveByOther(t1, t2), f.ImproveByOther(t2, t1)};
}

}  // namespace

std::vector<krTPoint2d<double>> IntersectArcAndSegment(const kr2dArc<double>& arc,
                                                       const kr2dLine<double>& line) {
  const krTPoint2d<double> start = line.GetStartPoint(), direction = line.GetEndPoint() - start;
  const krTPoint2d<double> fromCenter = start - arc.GetCenter();
  const double radius = arc.GetRadius();
  const Parabola f{direction.SquaredLength(), 2 * fromCenter.Dot(direction),
                   fromCenter.SquaredLength() - radius * radius};
  if (f.a <= kArcTolerance) {
    const bool isOnCircle = std::abs(fromCenter.Length() - radius) <= kArcTolerance;
    return isOnCircle && IsWithinArc(arc, start) ? std::vector{start} : std::vector<krTPoint2d<double>>();
  }
  const krTPoint2d<double> closest = fromCenter + f.b / f.a * -0.5 * direction;
  if (radius * radius + kArcTolerance < closest.SquaredLength()) return {};

  std::vector<krTPoint2d<double>> points;
  const std::vector<double> roots = FindRoots(f);
  for (size_t i = 0; i < roots.size(); ++i) {
    if (i == 1 && std::abs(roots[1] - roots[0]) <= kArcTolerance) break;
    if (roots[i] < -kArcTolerance || roots[i] > 1 + kArcTolerance) continue;
    const krTPoint2d<double> p = start + roots[i] * direction;
    if (IsWithinArc(arc, p)) points.push_back(p);
  }
  return points;
}

}  // namespace cadcam
