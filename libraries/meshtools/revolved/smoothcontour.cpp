/*
 * Turns profile contours into smoother ones with well-spread points, finds the stretch of a
 * contour that lies in a box, and sweeps such a stretch into a mesh. Resampling fits a spline to
 * the contour, steps along it by its curvature and puts back corners that the steps would cut off.
 * Places on a contour are given as lengths along it, and a range may reach beyond its ends,
 * because FindT goes on straight there. A range found in the box can be handed on to the sweep,
 * which joins one ring of points to the next.
 */
#include "meshtools/revolved/smoothcontour.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/spatial/requiremeasurable.h"
#include "mathdef/krangles.h"
#include "mathdef/krexactspline.h"
#include "mathdef/krpointdistributor.h"
#include "meshtools/revolved/krsequence.h"

namespace RotConfSpace {
namespace {

using PlanePoint = cadcam::krTPoint2d<double>;
using Point = cadcam::krTPoint3d<double>;
using Spline = mathdef::krExactSpline<double, PlanePoint>;
using cadcam::krPointDistributor;

// Dense enough that the spline can't leave the contour between two samples.
Spline FitSpline(const krContour& contour, double tolerance) {
  std::vector<double> places;
  // Each element keeps its own place among the samples, and gaps wider than the tolerance are
  // divided evenly. A gap of 1 with a tolerance of 0.3 gives a count of 4, so three places come
  // between. The first element has no gap, hence a count of 0 and just itself.
  for (const krContourElement& element : contour.GetElements()) {
    const double previous = places.empty() ? element.t : places.back();
    const double count = std::ceil((element.t - previous) / tolerance);
    for (double k = 1; k < count; ++k) places.push_back(previous + (element.t - previous) * k / count);
    places.push_back(element.t);
  }
  std::vector<PlanePoint> points;
  for (const double t : places) points.push_back(contour.FindT(t).GetPoint());
  Spline spline;
  spline.Build(places, points, tolerance, mathdef::kBuildFromFirst | mathdef::kBuildFromLast);
  return spline;
}

// Steps whose chords stay within a quarter of the tolerance.
std::vector<krPointDistributor::Spacing> GetSpacing(const Spline& spline, double length, double tolerance,
                                                    double largestStep) {
  std::vector<krPointDistributor::Spacing> spacing;
  for (int k = 0; k < 100; ++k) {
    // Both ends of the contour are among the 100 places.
    const double t = k * length / 99;
    const double curvature = spline.EvalWithDerivatives(t).second.Length();
    // A chord of length s on a curve of curvature c strays from it by about s * s * c / 8, which
    // this step makes a quarter of the tolerance. For a tolerance of 0.01 and a radius of 50 the
    // step is 1 and the chord strays by 0.0025. Straight places would divide by zero and take the
    // largest step.
    const double step = curvature > 0 ? std::sqrt(2 * tolerance / curvature) : largestStep;
    spacing.push_back({t, std::min(step, largestStep)});
  }
  return spacing;
}

// Steps know the curve in few places, and may pass by a corner. Adds those between two places of the contour
// that the chord from the last point to the next one would cut off.
void AddCorners(const krContour& contour, double tolerance, double from, double to, const PlanePoint& next,
                std::vector<PlanePoint>& points) {
  // This has to be a copy, since the calls below append to the vector and may move its contents.
  const PlanePoint first = points.back();
  const krContourElement* farthest = nullptr;
  // Distances are compared squared, so the tolerance is squared too.
  double most = tolerance * tolerance;
  for (auto corner = contour.FindSegmentIndex(from); corner != contour.GetElements().end() && corner->t < to;
       ++corner) {
    const double distance = cadcam::krMinSquaredDistance::PointToSegment2d(corner->GetPoint(), first, next);
    // The search may begin with an element at or before the start. Leaving out both ends makes the
    // stretch shorter with each call, so the recursion comes to an end.
    if (corner->t <= from || distance <= most) continue;
    farthest = &*corner;
    most = distance;
  }
  if (!farthest) return;
  // The order matters: each call takes the last point as the start of its chord, so the near part
  // must be complete before the farthest corner is added, and the far part comes after it.
  AddCorners(contour, tolerance, from, farthest->t, farthest->GetPoint(), points);
  points.push_back(farthest->GetPoint());
  AddCorners(contour, tolerance, farthest->t, to, next, points);
}

// The end of the stretch between a place inside and one outside.
double FindEnd(double inside, double outside, double tolerance, const auto& isOutside) {
  // Halves the stretch until it's short enough. The outside place may be the smaller one, as it is
  // when the start of a range is sought, hence the absolute value.
  while (std::abs(outside - inside) > tolerance) {
    const double middle = (inside + outside) / 2;
    // With a tolerance finer than the spacing of doubles, the middle falls on one of the ends and
    // the loop would go on for ever.
    if (middle == inside || middle == outside) break;
    (isOutside(middle) ? outside : inside) = middle;
  }
  // The result lies within half the tolerance of a crossing, and may be on either side of it.
  return (inside + outside) / 2;
}

std::vector<Point> MakeRing(const cadcam::krTCylCoordSpace<double>& space, const PlanePoint& p,
                            double tolerance) {
  // A chord over twice this angle strays from the circle by the tolerance. With a radius of 100
  // and a tolerance of 0.1 the angle is about 0.0447, which gives 71 points.
  const double turn = mathdef::SafeAcos(1 - tolerance / std::abs(p.x), 1e-10);
  // An angle that is zero or not finite leaves a single point instead of an endless ring.
  const double count = turn > 0 && std::isfinite(turn) ? std::max(1.0, std::ceil(mathdef::kPi / turn)) : 1;
  std::vector<Point> ring;
  for (double k = 0; k < count; ++k) {
    ring.push_back(space.ToCartesian({p.x, p.y, 2 * mathdef::kPi * k / count}));
  }
  // The first point is repeated at the end, so that Stitch can reach for the next point without
  // wrapping round.
  ring.push_back(Point(ring.front()));
  return ring;
}

// Fills the band between two rings, whose points are spread evenly.
void Stitch(const std::vector<Point>& a, const std::vector<Point>& b,
            cadcam::krTriangleCollector<double>& triangles) {
  const size_t countA = a.size() - 1, countB = b.size() - 1;
  for (size_t i = 0, j = 0; i < countA || j < countB;) {
    // Steps on along the ring whose next point comes first on the way round. The fractions (i + 1)
    // / countA and (j + 1) / countB are compared crosswise in whole numbers, so nothing is
    // rounded. With 2 and 4 points the steps go b, b, a, b, b, a. Once one ring is used up, only
    // the other moves on.
    if (j == countB || (i < countA && (i + 1) * countB < (j + 1) * countA)) {
      triangles.AddTriangle(a[i], a[i + 1], b[j]);
      ++i;
    } else {
      triangles.AddTriangle(a[i], b[j + 1], b[j]);
      ++j;
    }
  }
}

}  // namespace

misc::krAutoPointer<krContour> CreateSmoothContour(const krVirtualContour& contour, double tolerance) {
  const double half = tolerance / 2;
  // Offsets made from offsets add up their errors, so each level gets its share: a tolerance of
  // 0.02 and a depth of 2 leave 0.005 for each. Without offsets the depth is 0, and the maximum
  // prevents a division by zero.
  const misc::krAutoPointer<krContour> source =
      contour.GetContour(half / std::max(1, contour.GetOffsetDepth()));
  return ResampleContour(*source, half, 0.05 * source->GetLength());
}

misc::krAutoPointer<krContour> ResampleContour(const krContour& contour, double tolerance,
                                               double largestStep) {
  // Written as a negation, the condition refuses a tolerance that is not a number as well.
  if (contour.GetElements().empty() || !(tolerance > 0)) {
    throw misc::krException(0, L"RotConfSpace::ResampleContour: Needs a contour and a tolerance");
  }
  const double length = contour.GetLength();
  cadcam::RequireMeasurable(length);
  // There is no way along which points could be spread, so the contour is handed back as a copy.
  if (length == 0) return misc::MakeAutoPointer<krContour>(contour);
  if (largestStep <= 1e-12) largestStep = length;
  // Three quarters go to the spline, and the steps from GetSpacing use up the last quarter.
  const Spline spline = FitSpline(contour, 0.75 * tolerance);
  std::vector<PlanePoint> points;
  double last = 0;
  for (const double t : krPointDistributor::DistributePointsScaled(
           0, length, GetSpacing(spline, length, tolerance, largestStep))) {
    const PlanePoint p = spline.Eval(t);
    // Corners have to go in before the new point, while the last point is still the one at the
    // place where this step began.
    if (!points.empty()) AddCorners(contour, tolerance, last, t, p, points);
    points.push_back(p);
    last = t;
  }
  const misc::krAutoPointer<krContour> result = krContour::FromPoints(points);
  if (contour.HasBoundaryPoints()) {
    // Places along the old contour don't hold for the new one, whose length differs. Each boundary
    // point is therefore put on the old contour first and then looked up on the new one.
    const auto carryOver = [&](const PlanePoint& p) {
      const PlanePoint foot = contour.FindT(contour.GetTAtPoint(p.x, p.y)).GetPoint();
      return result->GetTAtPoint(foot.x, foot.y);
    };
    result->SetBoundaryPoints(carryOver(contour.GetFirstBoundaryPoint()),
                              carryOver(contour.GetSecondBoundaryPoint()));
  }
  return result;
}

std::optional<krContourRange> FindParameterRangeInBox(const krContour& contour, double maxRadius,
                                                      double minHeight, double maxHeight, double tolerance) {
  // The border of the box isn't outside here, nor is it inside for the search below, so the search
  // starts from a place that is truly within.
  const auto isOutside = [&](double t) {
    const PlanePoint p = contour.FindT(t).GetPoint();
    return p.x < 0 || p.x > maxRadius || p.y < minHeight || p.y > maxHeight;
  };
  const double length = contour.GetLength();
  cadcam::RequireMeasurable(length);
  const krSequenceCoarseToFineMiddleToBorders places(0, length, length / 10000);
  std::optional<double> inside;
  for (uint32_t i = 0; i < places.GetCount() && !inside; ++i) {
    const PlanePoint p = contour.FindT(places.GetValue(i)).GetPoint();
    const bool isInside = p.x > 0 && p.x < maxRadius && p.y > minHeight && p.y < maxHeight;
    if (isInside) inside = places.GetValue(i);
  }
  // Without a length, the steps outwards below would all stay at the same place.
  if (!inside || length == 0) return std::nullopt;
  // Where the contour itself doesn't leave the box, its straight extension does.
  const auto findOutside = [&](double first, double step) -> std::optional<double> {
    // A contour of length 10 is tried from -10 down to -150 and from 20 up to 160.
    for (int k = 0; k < 15; ++k) {
      if (isOutside(first + k * step)) return first + k * step;
    }
    return std::nullopt;
  };
  const std::optional<double> before = findOutside(-length, -length),
                              behind = findOutside(2 * length, length);
  if (!before || !behind) return std::nullopt;
  // Either end may lie beyond the contour itself, so from can be negative and to can exceed the
  // length.
  return krContourRange{FindEnd(*inside, *before, tolerance, isOutside),
                        FindEnd(*inside, *behind, tolerance, isOutside)};
}

cadcam::krTMesh<double> CreateRevolvedMesh(const cadcam::krTCylCoordSpace<double>& space,
                                           const krContour& contour, const krContourRange& range,
                                           double tolerance, measures::krUnitsFactory::Units units) {
  // The ends of the range rarely fall on elements, so they get points of their own. The elements
  // between are taken strictly inside the range.
  std::vector<PlanePoint> profile = {contour.FindT(range.from).GetPoint()};
  const auto add = [&](const PlanePoint& p) {
    // The comparison is with the last point kept, so many short steps can't add up to a gap
    // unnoticed.
    if ((p - profile.back()).Length() > tolerance) profile.push_back(p);
  };
  for (const krContourElement& element : contour.GetElements()) {
    if (element.t > range.from && element.t < range.to) add(element.GetPoint());
  }
  add(contour.FindT(range.to).GetPoint());

  cadcam::krTriangleCollector<double> triangles(1e-12);
  std::vector<Point> previous = MakeRing(space, profile.front(), tolerance);
  // Neighbouring bands use the very same ring, so they meet without gaps. A profile of one point
  // has no band and gives an empty mesh.
  for (size_t i = 1; i < profile.size(); ++i) {
    std::vector<Point> ring = MakeRing(space, profile[i], tolerance);
    Stitch(previous, ring, triangles);
    previous = std::move(ring);
  }
  cadcam::krTMesh<double> mesh(units);
  mesh.Assign(triangles);
  return mesh;
}

}  // namespace RotConfSpace
