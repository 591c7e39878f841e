#include "cadcam/measure/krarcchords.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

// The arc cosine loses all digits where its argument comes close to 1; the arc sine of the half angle
// doesn't.
double GetChordAngle(double ratio) {
  const double height = std::clamp(ratio, 0.0, 1.0);
  if (height < 1e-10) return 4 * std::asin(std::sqrt(height / 2));
  return 2 * mathdef::SafeAcos(1 - height, 1e-10);
}

}  // namespace

double GetArcChordAngle(double tolerance, double radius) {
  return std::max(1e-12, GetChordAngle(tolerance / radius));
}

float GetArcChordAngle(float tolerance, float radius) {
  return std::max(1e-6f, static_cast<float>(GetChordAngle(tolerance / radius)));
}

uint64_t GetArcChordCount(double tolerance, double maxChordDegrees, double radius, double sweepDegrees) {
  const double step = std::min(maxChordDegrees * mathdef::kDegToRad, GetArcChordAngle(tolerance, radius));
  return std::max<uint64_t>(
      1, static_cast<uint64_t>(std::ceil(std::abs(sweepDegrees) * mathdef::kDegToRad / step)));
}

}  // namespace cadcam
