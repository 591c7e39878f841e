/*
 * Moves an outline sideways by distances that change linearly with y. The outline is brought to
 * one direction and thinned out, so that the later steps deal with a single side and with edges of
 * some length. Points and distances then share their indexes, and from both come the raw contour
 * and the cutters that clear its surroundings. The raw contour is split before it is trimmed, and
 * for the left side it is turned back at the end.
 */
#include "cadcam/offset/kr2dvariableoffsetter.h"

#include <cmath>

#include "cadcam/contours/removepoints.h"
#include "cadcam/intersect/krsplitcontour.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/planar/kr2dcutter.h"
#include "mathdef/krangles.h"

namespace intersect {
namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Cutters = std::vector<misc::krAutoPointer<kr2dCutter>>;

kr2dPolyLine<double> RemoveNeedlessPoints(const kr2dPolyLine<double>& polyline) {
  const double size = polyline.GetBoundingBox().GetDiagonalLength();
  // Where points were rounded, shorter ones may run back: the offset would have a gap there.
  constexpr double kShortest = 1e-6;
  // Both limits grow with the outline: a diagonal of 100 gives 1e-4 for short segments and 1e-6
  // for the reduction.
  return kr2dPolyLineUtils::CreateReduced(kr2dPolyLineUtils::RemoveShortSegments(polyline, kShortest * size),
                                          1e-8 * size, false);
}

std::vector<double> GetPointOffsets(const kr2dPolyLine<double>& polyline, double lo, double hi,
                                    bool keepNonNegative) {
  const auto box = polyline.GetBoundingBox();
  const double height = box.GetSizeY();
  std::vector<double> offsets;
  for (const Point& p : polyline.GetPoints()) {
    // With lo 1, hi 3 and a height of 10, a point at y 5 gets 2. A flat outline has no height to
    // divide by and takes lo throughout.
    const double offset = height > 0 ? lo + (hi - lo) * p.y / height : lo;
    // With lo -1 and hi 3 the point at y 0 gets 0 when non-negative distances are kept, otherwise
    // 1.
    offsets.push_back(keepNonNegative == (offset >= 0) ? std::abs(offset) : 0);
  }
  return offsets;
}

// The arc about the corner from the arriving edge, against its direction, to the leaving one.
kr2dArc<double> JoinEdges(const Point& before, const Point& corner, const Point& after, double radius) {
  const double start = GetLineAngle({corner, before});
  // An edge arriving eastwards gives start 180. If the next one leaves to the north (90), the
  // sweep is 270; to the south (270), it is 450 and becomes 90.
  const double sweep = 360 - start + GetLineAngle({corner, after});
  return kr2dArc<double>(corner, radius, start, sweep > 360 ? sweep - 360 : sweep);
}

}  // namespace

double GetLineAngle(const kr2dLine<double>& line) {
  const Point direction = (line.GetEndPoint() - line.GetStartPoint()).Normalized();
  return mathdef::GetPolarAngleDeg(direction);
}

kr2dContour<double> kr2dVariableOffsetter::Offset(const kr2dPolyLine<double>& polyline, double lo, double hi,
                                                  bool keepNonNegative) const {
  if (polyline.GetPoints().empty()) return {};
  if (polyline.GetPoints().size() == 1) {
    throw misc::krException(0, L"Offset undefined when input is single-point polygon");
  }
  kr2dPolyLine<double> outline = polyline;
  // Only one side is computed; the left one is the same task on the reversed outline.
  if (side_ == Side::Left) outline.Reverse();
  outline = RemoveNeedlessPoints(outline);
  const std::vector<Point>& points = outline.GetPoints();
  const std::vector<double> offsets = GetPointOffsets(outline, lo, hi, keepNonNegative);

  // The moved edges and wide arcs between them; whatever comes too close to the outline is then cut away.
  kr2dContour<double> raw;
  Cutters bands, discs;
  // A closed outline repeats its first point at the end, so its last edge is followed by edge 0,
  // without an extra closing edge.
  const size_t edges = points.size() - 1;
  for (size_t i = 0; i < edges; ++i) {
    const auto moved = OffsetLine(points[i], points[i + 1], -offsets[i], -offsets[i + 1]);
    raw.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(moved));
    bands.push_back(
        misc::MakeAutoPointer<kr2dTrapezeCutter>(points[i], points[i + 1], offsets[i], offsets[i + 1]));
    const bool isLast = i + 1 == edges;
    if (isLast && !outline.IsClosed()) break;
    const size_t next = isLast ? 0 : i + 1;
    const auto following = OffsetLine(points[next], points[next + 1], -offsets[next], -offsets[next + 1]);
    // Where the moved edges already meet, as at a vertex moved by 0, an arc would have nothing to
    // join.
    if (Distance(moved.GetEndPoint(), following.GetStartPoint()) <= 1e-12) continue;
    const double radius = offsets[next];
    raw.AddGeometry(
        misc::MakeAutoPointer<kr2dArc<double>>(JoinEdges(points[i], points[next], points[next + 1], radius)));
    discs.push_back(misc::MakeAutoPointer<kr2dCircleCutter>(points[next], radius));
  }
  bands.insert(bands.end(), discs.begin(), discs.end());
  kr2dContour<double> result = SplitContour(raw);
  TrimContour(result, bands);
  if (side_ == Side::Left && !result.GetElements().empty()) result.Reverse();
  return result;
}

}  // namespace intersect
