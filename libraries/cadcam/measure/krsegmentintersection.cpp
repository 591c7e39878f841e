/*
 * Decides whether two segments meet and where on the first one. SegmentsIntersect sorts out
 * segments whose coordinate ranges are apart, then handles those short enough to be points, and
 * finally asks whether each segment reaches the line through the other. That last test and
 * GetSegmentParameter both rest on GetCrossingNumerators, so they treat common ends alike.
 * GetSegmentParameter does not check that the segments meet.
 */
#include "cadcam/measure/krsegmentintersection.h"

#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace cadcam::krIntersection {
namespace {

using Point = krTPoint2d<double>;

constexpr double kSquaredTolerance = 1e-24;

// The signed distances of p0 and p1 from the line through q, scaled by the length of q, and their difference.
struct Crossing {
  // But for rounding, atStart - atEnd equals difference, and p meets the line at atStart /
  // difference of its length. For p from (0,0) to (4,0) and q from (1,-1) to (1,1) they are -8, -2
  // and 6, which gives 0.25.
  double difference, atStart, atEnd;
};

// Each distance is measured from both ends of q. Common ends give exact zeros.
Crossing GetCrossingNumerators(const Point& p0, const Point& p1, const Point& q0, const Point& q1) {
  const Point d = q1 - q0;
  const double difference = d.Cross(p1 - p0);
  const Crossing endsOnLine{difference, difference, 0}, startsOnLine{difference, 0, -difference};
  if (p1 == q0 || p1 == q1) return endsOnLine;
  if (p0 == q0 || p0 == q1) return startsOnLine;
  const double start0 = (p0 - q0).Cross(d), start1 = (p0 - q1).Cross(d);
  const double end0 = (p1 - q0).Cross(d), end1 = (p1 - q1).Cross(d);
  const auto isClose = [](double a, double b) { return std::abs(a - b) <= 1e-12; };
  // Where both measurements put one end exactly on the line, the other end is set to match
  // difference exactly instead of keeping its rounding error.
  if (start0 == 0 && start1 == 0 && (isClose(end0, -difference) || isClose(end1, -difference))) {
    return startsOnLine;
  }
  if (end0 == 0 && end1 == 0 && (isClose(start0, difference) || isClose(start1, difference))) {
    return endsOnLine;
  }
  return {difference, (start0 + start1) / 2, (end0 + end1) / 2};
}

// Whether the segment q reaches the line through p.
bool CrossesLine(const Point& p0, const Point& p1, const Point& q0, const Point& q1) {
  const auto [difference, atStart, atEnd] = GetCrossingNumerators(q0, q1, p0, p1);
  const double low = std::min(difference, 0.0), high = std::max(difference, 0.0);
  // The ends of q must lie on different sides of the line or on it. For parallel segments
  // difference is 0, so only those in line pass.
  return low <= atStart && atStart <= high && low <= -atEnd && -atEnd <= high;
}

bool IsPointOnSegment(const Point& p, const Point& a, const Point& b) {
  const double along = krGeometryEvaluator::GetProjectionParameter(a, b, p);
  return krMinSquaredDistance::PointToSegment2d(p, a, b) < kSquaredTolerance && 0 <= along && along <= 1;
}

bool DegenerateSegmentsTouch(const Point& p0, const Point& p1, const Point& q0, const Point& q1) {
  const bool pIsPoint = SquaredDistance(p0, p1) <= kSquaredTolerance;
  const bool qIsPoint = SquaredDistance(q0, q1) <= kSquaredTolerance;
  if (pIsPoint && qIsPoint) return SquaredDistance(p0, q0) <= kSquaredTolerance;
  // At most one of the two is a point here. Two longer segments give false and are left to the
  // crossing test.
  return (pIsPoint && IsPointOnSegment(p0, q0, q1)) || (qIsPoint && IsPointOnSegment(q0, p0, p1));
}

bool RangesMeet(double a0, double a1, double b0, double b1) {
  return std::min(a0, a1) <= std::max(b0, b1) && std::min(b0, b1) <= std::max(a0, a1);
}

}  // namespace

bool SegmentsIntersect(const Point& p0, const Point& p1, const Point& q0, const Point& q1) {
  // Needed for the result, not just for speed: (0,0)-(1,0) and (2,0)-(3,0) lie in line and would
  // pass both line tests, though they are apart.
  if (!RangesMeet(p0.x, p1.x, q0.x, q1.x) || !RangesMeet(p0.y, p1.y, q0.y, q1.y)) return false;
  return DegenerateSegmentsTouch(p0, p1, q0, q1) ||
         (CrossesLine(p0, p1, q0, q1) && CrossesLine(q0, q1, p0, p1));
}

double GetSegmentParameter(const Point& p0, const Point& p1, const Point& q0, const Point& q1) {
  const double at0 = krGeometryEvaluator::GetProjectionParameter(p0, p1, q0);
  const double at1 = krGeometryEvaluator::GetProjectionParameter(p0, p1, q1);
  // The stretch of p that q covers. For p from (0,0) to (4,0) and q from (1,0) to (6,0) it runs
  // from 0.25 to 1, with the middle at 0.625.
  const double low = std::max(0.0, std::min(at0, at1)), high = std::min(1.0, std::max(at0, at1));
  const auto [difference, atStart, atEnd] = GetCrossingNumerators(p0, p1, q0, q1);
  if (difference == 0) return (low + high) / 2;
  // The mean of the estimates from both ends.
  const double t = (atStart + difference + atEnd) / (2 * difference);
  // Nearly parallel segments divide by a tiny difference; the stretch bounds the error.
  return low > t ? low : high < t ? high : t;
}

}  // namespace cadcam::krIntersection
