/*
 * Keeps samples ordered by x and evaluates the quadratic piece between two of them. Insert and
 * Evaluate share one binary search, so all changes have to keep that order. BuildRampMap fills
 * such a map from the lengths and the slope of a ramp, and the quadratic fit stands on its own.
 */
#include "mathdef/krpiecewisequadraticmap.h"

#include <algorithm>

namespace RotConfSpace {
namespace {

auto FindFrom(const std::vector<krPiecewiseQuadraticMap::krSample>& samples, double x) {
  return std::lower_bound(samples.begin(), samples.end(), x,
                          [](const auto& sample, double value) { return sample.x < value; });
}

}  // namespace

void krPiecewiseQuadraticMap::Insert(double x, double y, double curvature) {
  samples_.insert(FindFrom(samples_, x), {x, y, curvature});
}

double krPiecewiseQuadraticMap::Evaluate(double x) const {
  if (samples_.empty()) return 0;
  if (samples_.size() == 1) return samples_.front().y;
  // Keeps a sample on either side, so beyond the ends the outermost piece is used. This needs the
  // two samples ensured above.
  const auto next = std::clamp(FindFrom(samples_, x), samples_.begin() + 1, samples_.end() - 1);
  const krSample &from = *(next - 1), &to = *next;
  const double slope = to.x == from.x ? 0 : (to.y - from.y) / (to.x - from.x);
  // The curvature term is 0 at both samples. From (0, 0) with curvature 1 to (2, 4), x = 1 gives 1
  // * (2 - 1) = 1.
  return from.y + (x - from.x) * (slope + from.curvature * (x - to.x));
}

void krPiecewiseQuadraticMap::Scale(double xFactor, double yFactor) {
  for (krSample& sample : samples_) {
    sample.x *= xFactor;
    sample.y *= yFactor;
    // Curvature is y per x squared: factors 2 for x and 3 for y turn 4 into 3.
    sample.curvature *= yFactor / (xFactor * xFactor);
  }
}

krPiecewiseQuadraticMap BuildRampMap(const krRamp& ramp) {
  constexpr double kShortest = 1e-12;
  // A reversed ramp is the same one seen in a mirror, with its pieces in the other order.
  const double sign = ramp.isReversed ? -1 : 1;
  const double bend = ramp.bendLength, slope = sign * ramp.slope;
  const double bendX = ramp.x + sign * ramp.straightLength, levelX = bendX + sign * bend;
  const double bendY = ramp.y + ramp.straightLength * slope, levelY = bendY + 0.5 * bend * slope;
  const double endX = levelX + sign * ramp.levelLength;
  // Makes the bend leave with the ramp's slope and arrive level. Slope 2 over length 4 rises by 4,
  // a mean slope of 1, and curvature -0.25 adds 1 at the start and takes 1 off at the end.
  const double curvature = bend > kShortest ? -0.5 * sign * ramp.slope / bend : 0;

  krPiecewiseQuadraticMap map;
  const bool isStraight = ramp.straightLength > kShortest, isLevel = ramp.levelLength > kShortest;
  // Both branches insert from left to right, and the bend's curvature goes to its left sample.
  // Parts without length are left out, as they would put two samples at one x.
  if (ramp.isReversed) {
    if (isLevel) map.Insert(endX, levelY);
    if (bend > kShortest) map.Insert(levelX, levelY, curvature);
    if (isStraight) map.Insert(bendX, bendY);
    map.Insert(ramp.x, ramp.y);
  } else {
    if (isStraight) map.Insert(ramp.x, ramp.y);
    if (bend > kShortest) map.Insert(bendX, bendY, curvature);
    if (isLevel) map.Insert(levelX, levelY);
    map.Insert(endX, levelY);
  }
  return map;
}

krQuadraticFit krQuadraticFit::ThroughThreePoints(double x1, double y1, double x2, double y2, double x3,
                                                  double y3) {
  const double slope = (y2 - y1) / (x2 - x1);
  // The change between both slopes over the whole width: (0, 1), (1, 2), (2, 5) have slopes 1 and
  // 3, so a = 1, b = 0 and c = 1.
  const double a = ((y3 - y2) / (x3 - x2) - slope) / (x3 - x1);
  const double b = slope - a * (x1 + x2);
  return {a, b, y1 - (a * x1 + b) * x1};
}

}  // namespace RotConfSpace
