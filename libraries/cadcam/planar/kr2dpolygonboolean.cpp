/*
 * Combines two sets of closed polygons, or of contours with arcs, by a boolean operation. Both
 * entry points turn their operands into two lists of closed paths for Combine, which divides them
 * into clusters that can't touch, outlines each one on its own, on several threads if that pays,
 * and collects the regions in the order of the clusters. IsFilled decides from the parity of the
 * winding numbers what belongs to the result. Run works on chords in place of arcs and restores
 * the arcs at the end.
 */
#include "cadcam/planar/kr2dpolygonboolean.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/restorearcs.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/planar/outlineregion.h"
#include "cadcam/planar/polygonizetogether.h"
#include "cadcam/spatial/findclusters.h"
#include "misc/threads/krparallelfor.h"

namespace cadcam::kr2dPolygonBoolean {
namespace {

using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Paths = std::vector<krClosedPath>;

// One cluster: its paths, still divided by operand, and the box around them all. One of the lists
// may be empty, and the operation then runs against nothing.
struct Operands {
  Paths a, b;
  Box box;
};

void AddPaths(const std::vector<PolyLine>& polylines, Paths& paths) {
  for (const PolyLine& polyline : polylines) {
    if (!polyline.IsClosed()) throw misc::krException(0, L"Can't orient open contour.");
    paths.emplace_back(polyline.GetPoints());
  }
}

Box GetBox(const krClosedPath& path) {
  Box box;
  double sum = 0;
  for (const Point& p : path) {
    box.Extend(p);
    // Carries any NaN or infinity to the test below. The box can't be relied on for that, since
    // comparisons with NaN are false and may pass over the point.
    sum += p.x + p.y;
  }
  if (!std::isfinite(sum)) throw misc::krException(0, L"A polygon has a point that is not finite.");
  // What is as small as a workpiece would be rounded away beside such a point.
  constexpr double kTooFar = 1e9;
  // The greatest of these four is the largest coordinate in magnitude, whatever its sign.
  if (std::max({-box.min.x, -box.min.y, box.max.x, box.max.y}) >= kTooFar)
    throw misc::krException(0, L"A polygon has a point that is too far away: 1e9 or more.");
  return box;
}

// As near to each other outlines touch: what coordinates of 7 digits round away, and at least what is lost
// where they are turned and moved.
double GetTouchWidth(const Box& box) {
  // Half the longer side: a box of 200 by 100 gives 100, and so a width of about 1.2e-5. The
  // second term wins only where the largest coordinate is more than 2^25 times this size.
  const double size = std::max(box.max.x - box.min.x, box.max.y - box.min.y) / 2;
  const double largest = std::max({-box.min.x, -box.min.y, box.max.x, box.max.y});
  return std::max(std::ldexp(size, -23), std::ldexp(largest, -48));
}

// Outlines that can't meet or lie in each other are kept apart, to be combined side by side.
std::vector<Operands> SeparateByBoxes(const Paths& a, const Paths& b) {
  std::vector<Box> boxes;
  Box all;
  for (const Paths* paths : {&a, &b}) {
    for (const krClosedPath& path : *paths) {
      boxes.push_back(GetBox(path));
      all.Extend(boxes.back());
    }
  }
  if (boxes.empty()) return {};
  // The width for the box around everything is never less than that for a single cluster, which
  // Combine uses later. So paths that are parted here are also too far apart to touch by the
  // smaller width.
  const std::vector<size_t> clusters = FindClusters(boxes, GetTouchWidth(all));
  // There can't be more clusters than boxes. Slots that no box is assigned to stay empty and are
  // erased below.
  std::vector<Operands> result(boxes.size());
  for (size_t i = 0; i < boxes.size(); ++i) {
    Operands& operands = result[clusters[i]];
    operands.box.Extend(boxes[i]);
    // The boxes of a were added first, then those of b: with two paths in a, box 3 belongs to
    // b[1].
    if (i < a.size()) {
      operands.a.push_back(a[i]);
    } else {
      operands.b.push_back(b[i - a.size()]);
    }
  }
  std::erase_if(result, [](const Operands& operands) { return operands.a.empty() && operands.b.empty(); });
  return result;
}

size_t CountPoints(const Paths& paths) {
  size_t count = 0;
  for (const krClosedPath& path : paths) count += path.size();
  return count;
}

bool IsFilled(Operation operation, bool isInA, bool isInB) {
  switch (operation) {
    case Operation::Intersection:
      return isInA && isInB;
    case Operation::Difference:
      return isInA && !isInB;
    case Operation::SymmetricDifference:
      return isInA != isInB;
    case Operation::Union:
      return isInA || isInB;
  }
  throw misc::krException(0, L"Operation is not defined.");
}

// Empty when fewer than three different points are left.
PolyLine ToPolyLine(krOutlinedRegion::Loop loop) {
  const auto coincide = [](const Point& a, const Point& b) { return SquaredDistance(a, b) <= 1e-24; };
  PolyLine polyline;
  std::vector<Point>& points = polyline.GetPoints();
  points = std::move(loop);
  // Compares neighbours, with 1e-24 as the square of a distance of 1e-12.
  points.erase(std::unique(points.begin(), points.end(), coincide), points.end());
  if (points.size() > 2) polyline.Close();
  // A triangle has four points once it is closed, so more than three are asked for. A loop that
  // shrank to two points isn't closed and comes back empty.
  return points.size() > 3 ? std::move(polyline) : PolyLine();
}

void Append(std::vector<krOutlinedRegion> regions, Sets& result) {
  for (krOutlinedRegion& region : regions) {
    std::vector<PolyLine> contours;
    contours.push_back(ToPolyLine(std::move(region.outline)));
    // Without its outline a region is dropped together with its holes.
    if (contours[0].GetPoints().empty()) continue;
    for (auto& hole : region.holes) {
      contours.push_back(ToPolyLine(std::move(hole)));
      if (contours.back().GetPoints().empty()) contours.pop_back();
    }
    // The outline comes first with 0 and each hole gets 1, so a region with two holes has {0, 1,
    // 1}.
    std::vector<size_t> inclusionNumbers(contours.size(), 1);
    inclusionNumbers[0] = 0;
    result.emplace_back(std::move(contours), std::move(inclusionNumbers));
  }
}

Sets Combine(const Paths& a, const Paths& b, Operation operation, double thinnest) {
  // Done up front, because with empty operands the predicate would never run and the error would
  // go unnoticed.
  IsFilled(operation, false, false);  // raises for an unknown one
  const auto isFilled = [operation](const krWindingNumbers& numbers) {
    // A place that is wound around twice is outside, so a hole works in either direction.
    // Comparing with 0 rather than 1 matters for negative numbers, as -1 % 2 is -1.
    return IsFilled(operation, numbers.first % 2 != 0, numbers.second % 2 != 0);
  };
  const std::vector<Operands> clusters = SeparateByBoxes(a, b);
  // Each cluster writes to a slot of its own, so the threads need no lock and the order of the
  // result doesn't depend on them.
  std::vector<std::vector<krOutlinedRegion>> regions(clusters.size());
  // To wake other threads takes longer than to combine a few outlines.
  const bool areMany = clusters.size() > 1 && CountPoints(a) + CountPoints(b) > 1000;
  misc::krParallelForEach({.chunkSize = 1, .enabled = areMany, .sharesInnerLoops = true}, clusters,
                          [&](const Operands& own, size_t i) {
                            // The width comes from the cluster's own box, so that small outlines
                            // aren't treated more coarsely because others lie far away.
                            regions[i] =
                                OutlineRegion(own.a, own.b, isFilled, GetTouchWidth(own.box), thinnest);
                          });
  Sets result;
  for (auto& own : regions) Append(std::move(own), result);
  return result;
}

}  // namespace

Sets RunOnPolyLineSets(const Sets& a, const Sets& b, Operation operation) {
  Paths paths[2];
  for (const auto& set : a) AddPaths(set.GetContours(), paths[0]);
  for (const auto& set : b) AddPaths(set.GetContours(), paths[1]);
  // The input has no arcs, so there are no slivers between chords to drop, and the least thickness
  // is 0.
  return Combine(paths[0], paths[1], operation, 0);
}

std::vector<Contour> Run(const std::vector<Contour>& a, const std::vector<Contour>& b, Operation operation,
                         double tolerance) {
  // The original arcs of both operands, kept as the pattern for RestoreArcs, since the combined
  // outlines consist of chords only.
  Contour arcs;
  for (const auto* contours : {&b, &a}) {
    for (const Contour& contour : *contours) {
      for (const auto& element : contour.GetElements()) {
        if (dynamic_cast<const kr2dArc<double>*>(element.GetChecked())) arcs.AddGeometry(element);
      }
    }
  }
  const auto polylines = PolygonizeTogether(std::array{&a, &b}, tolerance);
  Paths paths[2];
  // Keeps the order of the array above, a before b, on which Difference depends.
  for (const int i : {0, 1}) AddPaths(polylines[i], paths[i]);
  // Between the chords of arcs there are slivers that aren't between the arcs.
  const double thinnest = arcs.GetElements().empty() ? 0 : tolerance / 10;
  // With a tolerance of 0.01 and at least one arc, thinnest is 0.001.
  const Sets result = Combine(paths[0], paths[1], operation, thinnest);
  return kr2dContourUtils::RestoreArcs(
      kr2dContourUtils::ToContours(kr2dMultipleClosedPolyLineUtils::CollectContours(result)), {arcs},
      tolerance);
}

}  // namespace cadcam::kr2dPolygonBoolean
