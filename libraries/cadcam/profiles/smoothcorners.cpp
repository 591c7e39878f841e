/*
 * Replaces corners of a closed polygon by tangent arcs. SmoothCorners first works out the arcs for
 * all chosen corners with RoundCorner, then walks round the polygon once more and links arcs and
 * sharp corners with lines. Input it can't handle raises through Fail.
 */
#include "cadcam/profiles/smoothcorners.h"

#include <algorithm>
#include <optional>

#include "cadcam/geometry/kr2darc.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;

[[noreturn]] void Fail(const wchar_t* text) {
  throw misc::krException(0, text);
}

// The arc between the edges at a corner, from the one before to the one behind it; none for parallel edges.
std::optional<Arc> RoundCorner(const Point& before, const Point& corner, const Point& after, double radius) {
  const Point u = (before - corner).Normalized(), v = (after - corner).Normalized();
  if (std::abs(u.Cross(v)) <= 1e-12) return std::nullopt;
  const Point bisector = (u + v).Normalized();
  // Sine and cosine of half the corner angle. The sine is positive at a left turn, which makes the
  // arc counter-clockwise.
  const double sine = u.y * bisector.x - u.x * bisector.y, cosine = u.Dot(bisector);
  // Distance from the corner to the centre. For a right angle and radius 1 it is 1.414, and the
  // arc touches both edges at 1.414 * 0.707 = 1 from the corner.
  const double scale = radius / std::abs(sine);
  return Arc(corner + scale * bisector, corner + scale * cosine * u, corner + scale * cosine * v, sine < 0);
}

}  // namespace

kr2dContour<double> SmoothCorners(const kr2dPolyLine<double>& polygon, double radius,
                                  const std::vector<size_t>& corners) {
  // Comes before the checks, so with radius 0 even an open polyline is converted without raising.
  if (std::abs(radius) <= 1e-12) return kr2dContour<double>(polygon);
  const std::vector<Point>& points = polygon.GetPoints();
  if (points.empty()) return {};
  if (points.size() < 3)
    Fail(L"Polyline2dCornerSmoother::CreateArcs: Unexpected input polyline's points count.");
  if (!polygon.IsClosed()) Fail(L"Polyline2dCornerSmoother::CreateArcs: Input polyline is not closed.");

  // The last point repeats the first, so a square has five points but four corners, and points[i +
  // 1] stays in range.
  const size_t count = points.size() - 1;
  const auto isChosen = [&](size_t i) {
    // Indices wrap round: 4 names corner 0 of a square again. Naming a corner twice changes
    // nothing.
    return corners.empty() ||
           std::any_of(corners.begin(), corners.end(), [&](size_t c) { return c % count == i; });
  };
  std::vector<std::optional<Arc>> arcs(count);
  for (size_t i = 0; i < count; ++i) {
    if (!isChosen(i)) continue;
    arcs[i] = RoundCorner(points[(i + count - 1) % count], points[i], points[i + 1], radius);
    if (!arcs[i]) Fail(L"Polyline2dCornerSmoother::Build: Unexpected arc found.");
  }

  kr2dContour<double> result;
  for (size_t i = 0; i < count; ++i) {
    // A line ends where the next arc starts, so all arcs must be known before the first line is
    // made.
    const auto &arc = arcs[i], &next = arcs[(i + 1) % count];
    if (arc) result.AddGeometry(misc::MakeAutoPointer<Arc>(*arc));
    const Point from = arc ? arc->GetEndPoint() : points[i],
                to = next ? next->GetStartPoint() : points[i + 1];
    // Where two arcs meet, as with radius 1 on a side of length 2, no line is left between them.
    if (Distance(from, to) > 1e-12) result.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(from, to));
  }
  return result;
}

}  // namespace cadcam
