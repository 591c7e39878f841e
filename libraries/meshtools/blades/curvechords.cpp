/*
 * Tells how long a straight step along a curve may be before it strays from the curve by more than
 * the tolerance. The bend is taken from three neighbouring points.
 */
#include "meshtools/blades/curvechords.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr double kInfinite = std::numeric_limits<double>::infinity();

double GetChord(double radius, double tolerance) {
  // Half the chord squared is t * (2r - t): radius 10 and tolerance 0.1 give about 2.82. Radii
  // below the tolerance count as equal to it.
  return 2 * std::sqrt(tolerance * (2 * std::max(radius, tolerance) - tolerance));
}

}  // namespace

double GetCircleRadius(const Point& a, const Point& b) {
  const double area = a.Cross(b).Length();
  // The area is twice the triangle's, hence 2 and not 4 below the product of the sides. Points in
  // line give no circle.
  return area == 0 ? kInfinite : a.Length() * b.Length() * Distance(a, b) / (2 * area);
}

double GetLongestChord(const Point& previous, const Point& point, const Point& next, double tolerance) {
  return GetChord(GetCircleRadius(previous - point, next - point), tolerance);
}

double EstimateLongestChord(const Point& previous, const Point& point, const Point& next, double tolerance) {
  if (previous == point || next == point) return kInfinite;
  const double cosine = (previous - point).Normalized().Dot((next - point).Normalized());
  const double sine = std::sqrt(std::clamp((1 - cosine) / 2, 0.0, 1.0));
  // The radius at which chords meeting at this angle stray by just the tolerance: 3.41 tolerances
  // for a right angle.
  return GetChord(tolerance / (1 - sine), tolerance);
}

}  // namespace meshtools
