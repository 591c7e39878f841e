/*
 * Answers which segment lies nearest to a point, with a tree of boxes that spares most of the
 * measuring. Segments are collected and numbered first, then Init moves them into the tree, and
 * only then are queries allowed. A query narrows its bound with each better segment found. The
 * functions at the end build smallest and largest distances from such queries.
 */
#include "cadcam/measure/kr3ddistcalcpolylineopt.h"

#include <limits>

namespace cadcam {

namespace {

// Whether all segments with these numbers are left out.
bool AreExcluded(const std::vector<size_t>& ranges, size_t first, size_t last) {
  // Counts the bounds up to the first number; an odd count means that it lies in a left-out range,
  // which must also reach past the last. With bounds 2 and 5, segments 3 to 4 are left out as a
  // whole, but 3 to 5 are not.
  const auto next = std::upper_bound(ranges.begin(), ranges.end(), first);
  return (next - ranges.begin()) % 2 == 1 && (next == ranges.end() || last < *next);
}

}  // namespace

kr3dDistCalcPolyLineOpt::kr3dDistCalcPolyLineOpt(const kr3dPolyLine<double>& polyLine) {
  AddPolyLine(polyLine);
  Init();
}

void kr3dDistCalcPolyLineOpt::Add(const Point& start, const Point& end) {
  added_.push_back({start, end, numberOfSegments_++});
}

void kr3dDistCalcPolyLineOpt::AddPolyLine(const kr3dPolyLine<double>& polyLine) {
  if (isReady_) misc::ThrowAssertion("libraries/cadcam/include/kr3ddistcalcpolylineopt", 80, "!m_initDone");
  const std::vector<Point>& points = polyLine.GetPoints();
  // Fewer than two points add nothing, and separate polylines are not joined.
  for (size_t i = 1; i < points.size(); ++i) Add(points[i - 1], points[i]);
}

void kr3dDistCalcPolyLineOpt::AddLine(const kr3dLine<double>& line) {
  if (isReady_) misc::ThrowAssertion("libraries/cadcam/include/kr3ddistcalcpolylineopt", 88, "!m_initDone");
  Add(line.GetStartPoint(), line.GetEndPoint());
}

void kr3dDistCalcPolyLineOpt::Init() {
  if (isReady_) return;
  tree_ = {std::move(added_), [](const Segment& segment) { return Box(segment); }, {.maxLeafSize = 4}};
  isReady_ = true;
}

auto kr3dDistCalcPolyLineOpt::Calculate(const Point& p, const krSegmentSearch& search) const -> Result {
  if (!isReady_) misc::ThrowAssertion("libraries/cadcam/src/kr3ddistcalcpolylineopt", 193, "m_initDone");
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  Result best{search.maxDistance, p, 0, kNoSegment};
  // The default of 1e308 would overflow when squared. The bound stays finite, so the infinity
  // given for left-out boxes lies beyond it.
  double squared = search.maxDistance < 1e154 ? search.maxDistance * search.maxDistance
                                              : std::numeric_limits<double>::max();
  const auto measure = [&](const Segment& segment) {
    double t;
    Point closest;
    const double found = krMinSquaredDistance::PointToSegment3d(p, segment.start, segment.end, t, closest);
    // On a tie the lower number wins, whatever order the tree visits them in. While nothing is
    // found yet, a tie with the bound doesn't count, so a segment exactly at the largest distance
    // is not found.
    const bool isBetter =
        found < squared || (found == squared && best.segment != kNoSegment && segment.number < best.segment);
    if (!isBetter || search.excluded.contains(segment.number) ||
        AreExcluded(search.excludedRanges, segment.number, segment.number)) {
      return;
    }
    squared = found;
    best = {std::sqrt(found), closest, t, segment.number};
  };
  tree_.VisitNearest(
      [&](const Box& box) {
        // Only ranges can rule out a whole box; singly excluded segments are passed over when
        // their turn comes.
        return AreExcluded(search.excludedRanges, box.first, box.last) ? kInfinity
                                                                       : box.GetSquaredDistance(p);
      },
      [&] { return squared; }, measure);
  return best;
}

void kr3dDistCalcPolyLineOpt::UpdateMinDistance(const Point& p, double& distance) const {
  // If nothing nearer is found, the search returns its own limit, so the distance stays as it was.
  distance = Calculate(p, {.maxDistance = distance, .excluded = {}, .excludedRanges = {}}).distance;
}

void UpdateMaxDistance(const kr3dDistCalcPolyLineOpt& calculator, const krTPoint3d<double>& p,
                       double& distance) {
  distance = std::max(distance, calculator.Calculate(p).distance);
}

double GetMaxDistanceToPolyLine(const kr3dDistCalcPolyLineOpt& calculator,
                                const kr3dPolyLine<double>& polyLine) {
  double distance = 0;
  // Only the points are measured, so the middle of a long segment may lie farther away than the
  // result. With no segments in the calculator, any point gives 1e308.
  for (const krTPoint3d<double>& p : polyLine.GetPoints()) UpdateMaxDistance(calculator, p, distance);
  return distance;
}

}  // namespace cadcam
