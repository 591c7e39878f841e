#include "engine/link/gapbetweencuts.h"

#include <algorithm>

#include "cadcam/measure/krdistcalcpolyline.h"

namespace {

using PolyLine = cadcam::kr3dPolyLine<double>;
using Point = PolyLine::Point;

// Of the straight way from end to end. Where a cut has steps above it, it comes there several times, and on
// its own way last.
Point GetPointAtShare(const PolyLine& cut, double share) {
  const auto& points = cut.GetPoints();
  const Point way = cut.GetEndPoint() - cut.GetStartPoint();
  const auto getShare = [&](size_t i) { return (points[i] - points[0]).Dot(way) / way.SquaredLength(); };
  size_t i = points.size() - 2;
  while (i > 0 && getShare(i) > share) --i;
  const double before = getShare(i), behind = getShare(i + 1);
  return points[i] + (points[i + 1] - points[i]) * ((share - before) / (behind - before));
}

}  // namespace

double GetGapBetweenCuts(const PolyLine& from, const PolyLine& to) {
  // Behind the places where cuts fan out, but before their middle: one that ends there is no neighbour.
  constexpr double kInside = 1.0 / 3;
  const double gap = Distance(from.GetEndPoint(), to.GetStartPoint());
  const Point way = from.GetEndPoint() - from.GetStartPoint();
  if (way.Dot(to.GetEndPoint() - to.GetStartPoint()) >= 0) return gap;
  const auto getDistance = [](const PolyLine& cut, const PolyLine& other, double share) {
    return cadcam::kr3dDistCalcPolyLine(other).GetPointDistance(GetPointAtShare(cut, share));
  };
  return std::min(gap, std::max(getDistance(from, to, 1 - kInside), getDistance(to, from, kInside)));
}
