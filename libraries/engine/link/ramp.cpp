/*
 * Gathers the first stretch of a cut and lays a falling way to and fro over it. GetRampStretch
 * converts the cut step by step until the length is reached. BuildRamp spreads the height evenly
 * over a whole number of turns, there and back, on that stretch.
 */
#include "engine/link/ramp.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "params/krtpengineex.h"

using Point = CIntersectionPoint::Point;

std::vector<CIntersectionPoint> GetRampStretch(
    const CContour& cut, double length,
    const std::function<misc::krAutoPointer<CContour>(const CContour&)>& convertToJob) {
  std::vector<CIntersectionPoint> stretch;
  double rest = length;
  const auto add = [&](const CIntersectionPoint& b) {
    // The first point only seeds the stretch: it has no distance from itself and returns below.
    // Repeated points drop out the same way, as where one step begins at the end of the last.
    if (stretch.empty()) stretch.push_back(b);
    const CIntersectionPoint& a = stretch.back();
    const double way = Distance(a.position, b.position);
    if (way == 0 || rest <= 0) return;
    const double share = std::min(1.0, rest / way);
    CIntersectionPoint end = b;
    end.position = a.position + (b.position - a.position) * share;
    end.toolAxis = (a.toolAxis * (1 - share) + b.toolAxis * share).Normalized();
    rest -= way * share;
    stretch.push_back(end);
  };
  for (size_t i = 1; i < cut.points.size() && rest > 0; ++i) {
    CContour step;
    step.points = {cut.points[i - 1], cut.points[i]};
    const auto converted = convertToJob(step);
    for (const CIntersectionPoint& point : converted->points) add(point);
  }
  // To and fro on less the tool would go straight down all the same, in countless moves.
  constexpr double kShortest = 0.05;
  if (length - rest < kShortest * length) stretch.clear();
  return stretch;
}

CContour BuildRamp(const std::vector<CIntersectionPoint>& stretch, double angle, double height) {
  std::vector<double> lengths{0};  // from the start
  for (size_t i = 1; i < stretch.size(); ++i)
    lengths.push_back(lengths.back() + Distance(stretch[i - 1].position, stretch[i].position));
  CContour ramp;
  ramp.isConverted = true;
  const auto add = [&](size_t i, double above) {
    CIntersectionPoint point = stretch[i];
    point.position += Point(point.toolAxis * above);
    ramp.AddTail(point);
  };
  const double length = lengths.back();
  // Rounded up, so that the fall stays within the angle. Over a length of 10 at 3 degrees one turn
  // may fall by 1.05; a height of 5 needs 4.77 of them, so it gets 5 that fall by 1 each.
  const double turns = std::ceil(height / (2 * length * std::tan(angle * mathdef::kDegToRad)));
  // Negated to catch NaN as well. An angle of 0 or an empty stretch makes the turns infinite and
  // ends here.
  if (!(turns <= 10000)) throw krTpengineEx(0, L"A ramp this flat has no end: choose a larger ramp angle");
  const double total = 2 * length * turns;
  add(0, height);
  for (int turn = 0; turn < turns; ++turn) {
    const double done = 2 * length * turn;
    for (size_t i = 1; i < stretch.size(); ++i) add(i, height * (1 - (done + lengths[i]) / total));
    for (size_t i = stretch.size() - 1; i-- > 0;)
      add(i, height * (1 - (done + 2 * length - lengths[i]) / total));
  }
  return ramp;
}
