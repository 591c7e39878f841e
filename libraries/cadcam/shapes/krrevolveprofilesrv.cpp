/*
 * Copies a profile around a coordinate axis at equal angles. The largest distance of a point from
 * the axis and the tolerance fix the number of steps, and each step rotates the points by its own
 * angle into a new polyline. The angle comes from the index of the step and is not summed up, so
 * rounding errors don't grow around the ring.
 */
#include "cadcam/shapes/krrevolveprofilesrv.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

template <class T>
struct Limits {
  static constexpr T radius = std::is_same_v<T, float> ? T(1e-6) : T(1e-12);  // also the smallest angle
  static constexpr T tolerance = radius * radius;
};

// Points on the axis stay there exactly.
template <class T>
krTPoint3d<T> Rotate(const krTPoint3d<T>& p, T sine, T cosine, krRevolutionAxis axis, bool heightIsZ) {
  switch (axis) {
    case krRevolutionAxis::X:
      return p.y == 0 ? krTPoint3d<T>(p.x, 0, 0) : krTPoint3d<T>(p.x, p.y * cosine, p.y * sine);
    case krRevolutionAxis::Y:
      // At angle 0 the radius points along z, so (5, 2, 0) starts at (0, 2, 5) and the first copy
      // is not the profile itself.
      return p.x == 0 ? krTPoint3d<T>(0, p.y, 0) : krTPoint3d<T>(p.x * sine, p.y, p.x * cosine);
    default:
      const T height = heightIsZ ? p.z : p.y;
      return p.x == 0 ? krTPoint3d<T>(0, 0, height) : krTPoint3d<T>(p.x * cosine, p.x * sine, height);
  }
}

}  // namespace

template <class T>
int krRevolveProfileSrv<T>::GetNumberOfSteps(const Profile& profile, krRevolutionAxis axis) const {
  T radius = 0;
  for (const krTPoint3d<T>& p : profile.GetPoints()) {
    radius = std::max(radius, std::abs(axis == krRevolutionAxis::X ? p.y : p.x));
  }
  if (radius <= Limits<T>::radius) {
    throw misc::krException(0, L"Profile could not be revolved. ( maxRadius = 0)");
  }
  if (tolerance_ <= Limits<T>::tolerance) {
    throw misc::krException(0, L"Profile could not be revolved.(tolerance = 0)");
  }
  constexpr double kTurn = 2 * mathdef::kPi;
  // A tolerance of NaN ends here too, as the comparison is then false.
  if (!(radius > tolerance_)) return 10;
  // A chord over the angle s lies r * (1 - cos(s / 2)) inside the circle, solved here for s.
  // Radius 10 and tolerance 0.01 give s = 0.0894, so 70 whole steps fit a turn and five times that
  // makes 350. The lower limit keeps s from being 0 in the division below.
  const T step =
      std::max(static_cast<T>(2 * mathdef::SafeAcos(1 - tolerance_ / radius, 1e-10)), Limits<T>::radius);
  double steps = 5 * std::floor(kTurn / step);
  // Chords need not be shorter than the tolerance.
  const double most = std::floor(radius * kTurn / tolerance_);
  if (most >= 1) steps = std::min(steps, most);
  // The lower bound wins over the chord limit: radius 10 and tolerance 9 give 10 steps, cut to 6
  // and raised to 10 again.
  return static_cast<int>(std::clamp(steps, 10.0, 360.0));
}

template <class T>
void krRevolveProfileSrv<T>::RevolveProfile(const Profile& profile, std::vector<Profile>& result,
                                            bool sameSize, krRevolutionAxis axis, bool heightIsZ) const {
  const int steps = GetNumberOfSteps(profile, axis);
  for (int i = 0; i < steps; ++i) {
    double sine, cosine;
    mathdef::FastSinCos(i * (2 * mathdef::kPi / steps), sine, cosine);
    Profile copy;
    for (const krTPoint3d<T>& p : profile.GetPoints()) {
      copy.AddPoint(Rotate(p, static_cast<T>(sine), static_cast<T>(cosine), axis, heightIsZ));
    }
    // AddPoint can drop a point that falls on the one before, which leaves the copy shorter than
    // the profile.
    if (sameSize && copy.GetPoints().size() != profile.GetPoints().size()) continue;
    result.push_back(std::move(copy));
  }
}

// The member templates are defined in this source file, so other files can link just the types
// instantiated here.
template class krRevolveProfileSrv<double>;
template class krRevolveProfileSrv<float>;

kr3dPolyLine<double> To3dPolyLine(const kr2dPolyLine<double>& polyline) {
  kr3dPolyLine<double> result;
  for (const krTPoint2d<double>& p : polyline.GetPoints()) result.AddPoint({p.x, p.y, 0});
  return result;
}

}  // namespace cadcam
