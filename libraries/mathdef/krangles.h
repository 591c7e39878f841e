// Trigonometry without the math library, inverse functions that clamp, and angles.
//
// Angles are radians unless a name says Deg or 360.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>

#include "mathdef/krtpoint.h"

namespace mathdef {

inline constexpr double kPi = std::numbers::pi;
inline constexpr double kDegToRad = 0.017453292519943295;
inline constexpr double kRadToDeg = 57.29577951308232;

// Plain multiplications and additions: the same bits on every machine.
KR_EXPORT double FastSin(double x);
KR_EXPORT double FastCos(double x);
KR_EXPORT double FastTan(double x);
inline void FastSinCos(double x, double& sine, double& cosine) {
  sine = FastSin(x);
  cosine = FastCos(x);
}

// Single precision, as the float tool meshes are made with. The Packed forms treat four angles at once.
KR_EXPORT void SinCosPacked(float x, float& sine, float& cosine);
KR_EXPORT std::array<float, 4> SinPacked(const std::array<float, 4>& x);
KR_EXPORT std::array<float, 4> CosPacked(const std::array<float, 4>& x);
KR_EXPORT float FastSin(float x);
KR_EXPORT float FastCos(float x);
KR_EXPORT float FastTan(float x);

// Exactly 0 where the sine or cosine of an axis angle within one turn is 0.
template <class T>
T SinDeg(T degrees) {
  if (degrees == -180 || degrees == 180 || degrees == -360 || degrees == 360) return 0;
  return static_cast<T>(FastSin(static_cast<double>(degrees) * kDegToRad));
}
template <class T>
T CosDeg(T degrees) {
  if (degrees == -90 || degrees == 90 || degrees == -270 || degrees == 270) return 0;
  return static_cast<T>(FastCos(static_cast<double>(degrees) * kDegToRad));
}

// Values beyond the range, less the tolerance, count as its ends.
inline double SafeAcos(double x, double tolerance = 0) {
  return x > 1 - tolerance ? 0 : x < tolerance - 1 ? kPi : std::acos(x);
}
inline double SafeAsin(double x, double tolerance = 0) {
  return x > 1 - tolerance ? kPi / 2 : x < tolerance - 1 ? -kPi / 2 : std::asin(x);
}
KR_EXPORT double SafeAtan2(double y, double x);

// Brings an angle into [0, 2 pi]; exactly 2 pi stays, and so do values that are not finite.
KR_EXPORT void NormalizeAngle2Pi(double& angle);
// Brings an angle into [0, 360).
template <class T>
void NormalizeAngle360(T& degrees) {
  T rest = degrees - std::floor(degrees / 360) * 360;
  if (rest >= 360) rest = 0;
  if (rest < 0) {
    rest += 360;
    if (rest == 360) rest = 0;
  }
  degrees = rest;
}

// Periodic values, brought into an interval that is closed below and open above where nothing else is said.
// Periods must be positive.

// The copy of the value in [reference - period / 2, reference + period / 2).
KR_EXPORT double WrapToNearest(double reference, double value, double period);
// The copy of the value in [0, period).
KR_EXPORT double PositiveModulo(double value, double period);
// The same angle in (-pi, pi].
KR_EXPORT double NormalizeAngleSigned(double angle);
// The same angle as b in [a, a + 2 pi).
KR_EXPORT double WrapAngleFrom(double a, double b);
// The counter-clockwise turn from a to b in [0, 2 pi), or 2 pi where b lies a rounding error below a.
KR_EXPORT double AngleDifferenceCCW(double a, double b);
// The smaller of the two turns between a and b, in [0, pi].
KR_EXPORT double AngleDistance(double a, double b);
// Whether the angle lies on the counter-clockwise range from start to end; the end reaches out by 1e-12. A
// range of a whole turn holds nothing but its start.
KR_EXPORT bool IsAngleInRange(double angle, double start, double end);

inline bool IsSignBitSet(const double& x) {
  return std::signbit(x);
}
inline bool IsNaN(double x) {
  return std::isnan(x);
}

// Signed angle from a to b in [-pi, pi].
KR_EXPORT double GetSignedAngle2d(const cadcam::krTPoint2d<double>& a, const cadcam::krTPoint2d<double>& b);
// Angle between a and b in [0, pi].
KR_EXPORT double GetAngle3d(const cadcam::krTPoint3d<double>& a, const cadcam::krTPoint3d<double>& b);
// The unit vector a turned towards the unit vector b by this part of the angle between them, the shortest
// way. Where they are opposite, all ways are as short, and one of them is taken.
KR_EXPORT cadcam::krTPoint3d<double> TurnTowards(const cadcam::krTPoint3d<double>& a,
                                                 const cadcam::krTPoint3d<double>& b, double fraction);
// Clockwise angle from a to b in [0, 360).
KR_EXPORT double GetClockwiseAngleDeg(const cadcam::krTPoint2d<double>& a,
                                      const cadcam::krTPoint2d<double>& b);
// Direction of p in [0, 360).
KR_EXPORT double GetPolarAngleDeg(const cadcam::krTPoint2d<double>& p);

// Rounds to the nearest multiple of the step, halves away from zero.
KR_EXPORT double RoundToNearestMultiple(double x, double step);

// How far rounding may move a value that was computed from numbers up to the scale; 0 for a scale of 0.
KR_EXPORT double RoundOffTolerance(double scale, double value);

// Whether x lies between low and high. An included end reaches out by the slack, an excluded one shrinks by
// it.
inline bool is_within(double x, double low, double high, bool includeLow = true, bool includeHigh = true,
                      double slack = 1e-12) {
  return (includeLow ? x + slack >= low : x - slack > low) &&
         (includeHigh ? high + slack >= x : high - slack > x);
}

// Map order of values that differ by more than a tolerance.
template <class T>
struct krLess {
  T tolerance = T(1e-12);
  bool operator()(const T& a, const T& b) const { return a < b - tolerance; }
};

}  // namespace mathdef

// Signed angle from a to b about the normal n, in radians. Zero vectors and a normal parallel to a or b
// raise.
KR_EXPORT double GetAngInRad(const cadcam::krTPoint3d<double>& a, const cadcam::krTPoint3d<double>& b,
                             const cadcam::krTPoint3d<double>& n);
