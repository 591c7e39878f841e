#include "cadcam/offset/kr2dcontouroffsetter.h"

#include <algorithm>
#include <limits>

#include "cadcam/contours/contourconversion.h"
#include "cadcam/contours/removepoints.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/intersect/krsplitcontour.h"
#include "cadcam/measure/lengthtests.h"
#include "cadcam/offset/kroffsetcontours.h"
#include "cadcam/planar/krpolygonizer.h"
#include "mathdef/krangles.h"
#include "platform/os/largepages.h"

namespace cadcam::kr2dContourOffsetter {
namespace {

using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using Contours = std::vector<Contour>;
using PolyLine = kr2dPolyLine<double>;
using PolyLines = std::vector<PolyLine>;

constexpr double kZeroDistance = 1e-12;

[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(0, misc::krstring(L"cadcam::kr2dContourOffsetterImpl::") + function + L": " + text);
}

// Along curves that touch, rounding moves a crossing by about the square root of the rounding itself.
double GetNumericTolerance(double distance, double scale) {
  const double size = std::abs(distance), rounding = (scale + size) * std::numeric_limits<double>::epsilon();
  return 4 * std::sqrt(rounding * (size + rounding));
}

std::vector<krLineOrArc> GetCurves(const Contours& contours, double distance, double leeway) {
  size_t count = 0;
  double size = 0, sum = distance;
  for (const Contour& contour : contours) {
    count += contour.GetElements().size();
    for (const Contour::Element& element : contour.GetElements()) {
      const Point start = element->GetStartPoint();
      size = std::max(size, GetLargestCoordinate(start));
      sum += start.x + start.y;
    }
  }
  if (!std::isfinite(sum)) Throw(L"ValidateInput", L"A contour or the distance is not finite.");
  const double tolerance = leeway * GetNumericTolerance(distance, size);
  std::vector<krLineOrArc> curves;
  os::ReserveLarge(curves, count);
  for (const Contour& contour : contours) {
    for (const Contour::Element& element : contour.GetElements()) {
      krLineOrArc curve = ToLineOrArc(*element);
      const auto* arc = std::get_if<kr2dArc<double>>(&curve);
      if (!arc) {
        curves.push_back(std::move(curve));
      } else if (krSplitGeometries::IsArcFlat(*arc, tolerance)) {
        // The circle of a nearly straight arc may be so large that its rounding would spoil all others.
        curves.emplace_back(kr2dLine<double>(arc->GetStartPoint(), arc->GetEndPoint()));
      } else {
        // The boxes of whole circles say little about where they meet.
        for (const kr2dArc<double>& piece : SplitArc(*arc, tolerance)) curves.emplace_back(piece);
      }
    }
  }
  return curves;
}

double GetCurvesScale(const std::vector<krLineOrArc>& curves) {
  double scale = 0;
  for (const krLineOrArc& curve : curves) {
    scale = std::max(scale, krScaleCalculator<double>::GetScale(AsGeometry(curve)));
  }
  return scale;
}

struct Result {
  Contours contours;
  bool areClosed;
};

// What both ways of offsetting have in common.
class Offsetter {
 public:
  // The distance is positive to the right of the curves. A leeway above 1 makes it a little longer, and the
  // tolerance that many times as large.
  Offsetter(const Contours& contours, double distance, double leeway = 1)
      : Offsetter(GetCurves(contours, distance, leeway), distance, leeway) {}
  const kr2dContourOffsetGraph& GetGraph() const { return graph_; }

  // The offsets to the left of the half-edges. Reach is how far ends may be apart, in tolerances.
  std::vector<krOffsetChain> Offset(const std::vector<bool>& halfEdges, double reach) const {
    const double size = std::abs(distance_);
    std::vector<krOffsetPath> paths = GetOffsetPaths(graph_, halfEdges, size, tolerance_);
    // A loop that encloses nothing is as good as a point.
    KeepOnOffsetSide(paths, [](const krOffsetPath& path) { return path.flatLoopVertex; });
    std::vector<uint32_t> loneVertices = graph_.GetIsolatedVertices();
    KeepOnOffsetSide(loneVertices, [](uint32_t vertex) { return vertex; });
    for (const uint32_t vertex : loneVertices) paths.push_back(MakePointCircle(graph_, vertex, size));
    const auto clearPositions =
        FindClearPositions(graph_, loneVertices, paths, size, std::max(1.0, scale_) + size);
    // As much of a path lies in a circle around another curve that it enters by the tolerance.
    const double gap = std::sqrt(8 * size * tolerance_);
    return ConnectClearParts(paths, clearPositions, {size, tolerance_, reach * tolerance_, gap});
  }

  // The paths keep the region that they lie in on their left; the contours keep the material there.
  Result CreateResult(std::vector<krOffsetChain> chains) const {
    Result result{{}, true};
    for (krOffsetChain& chain : chains) {
      if (distance_ > 0) Reverse(chain);
      result.contours.push_back(CreateContour(chain));
      result.areClosed = result.areClosed && chain.isClosed;
    }
    return result;
  }

 private:
  Offsetter(const std::vector<krLineOrArc>& curves, double distance, double leeway)
      : scale_(GetCurvesScale(curves)),
        tolerance_(leeway * GetNumericTolerance(distance, scale_)),
        distance_(distance + std::copysign((tolerance_ - tolerance_ / leeway) / 2, distance)),
        graph_(krSplitGeometries::SplitGeometries(curves, tolerance_), tolerance_) {}

  // Takes away what lies on the side that the offset comes from.
  template <class Item, class GetVertex>
  void KeepOnOffsetSide(std::vector<Item>& items, const GetVertex& getVertex) const {
    const auto needsTest = [&](const Item& item) { return getVertex(item) != kNoVertex; };
    if (std::none_of(items.begin(), items.end(), needsTest)) return;
    const krPointLocator locator = graph_.CreateLocator();
    const PointLocation wanted = distance_ > 0 ? PointLocation::Outside : PointLocation::Inside;
    std::erase_if(items, [&](const Item& item) {
      return needsTest(item) &&
             locator.GetPointLocation(graph_.GetPoints()[getVertex(item)], tolerance_) != wanted;
    });
  }

  static void Reverse(krOffsetChain& chain) {
    std::reverse(chain.curves.begin(), chain.curves.end());
    for (krMonotoneCurve& curve : chain.curves) curve = curve.GetReversed();
  }

  const double scale_, tolerance_, distance_;
  const kr2dContourOffsetGraph graph_;
};

bool AreClosed(const Contours& contours) {
  return std::all_of(contours.begin(), contours.end(), [](const Contour& contour) {
    return kr2dGeometryUtils::IsLengthWithin(contour, 0) || contour.IsClosed();
  });
}

Result OffsetRegions(const Contours& contours, double distance, double leeway) {
  const Offsetter offsetter(contours, distance, leeway);
  // Into the material: the inner sides of the curves. Away from it: the outer ones.
  std::vector<bool> halfEdges = offsetter.GetGraph().FindInnerSides();
  if (distance > 0) halfEdges.flip();
  std::vector<krOffsetChain> chains = offsetter.Offset(halfEdges, 15);
  for (krOffsetChain& chain : chains) RepairJunctions(chain);
  return offsetter.CreateResult(std::move(chains));
}

Result OffsetToTheLeft(const Contours& contours, double distance, double leeway) {
  const Offsetter offsetter(contours, -distance, leeway);
  const kr2dContourOffsetGraph& graph = offsetter.GetGraph();
  std::vector<bool> halfEdges(graph.GetHalfEdgeCount());
  for (kr2dContourOffsetGraph::HalfEdge edge = 0; edge < halfEdges.size(); ++edge) {
    halfEdges[edge] = graph.IsInInput(distance > 0 ? edge : graph.GetOpposite(edge));
  }
  return offsetter.CreateResult(offsetter.Offset(halfEdges, 11));
}

// Where offsets run on top of each other but for rounding, one may end where the other doesn't start. At a
// slightly longer distance they clearly overlap.
Result OffsetClosed(const Contours& contours, double distance, decltype(OffsetRegions)& offset) {
  for (const double leeway : {4, 16, 64}) {
    Result result = offset(contours, distance, leeway);
    if (result.areClosed) return result;
  }
  return {{}, false};
}

Contours OffsetAtOnce(const Contours& contours, double distance) {
  Result result = OffsetRegions(contours, distance, 1);
  if (!result.areClosed) result = OffsetClosed(contours, distance, OffsetRegions);
  if (!result.areClosed) Throw(L"ValidateOutput", L"Produces open contour by unknown mistake.");
  return std::move(result.contours);
}

size_t CountElements(const Contours& contours) {
  size_t count = 0;
  for (const Contour& contour : contours) count += contour.GetElements().size();
  return count;
}

struct Outline {
  double size;   // half the way round the box
  double turns;  // radians that are turned to and fro, without what leads once round
};

Outline Measure(const Contours& contours) {
  kr2dBoundingBox<double> box;
  double turns[2] = {0, 0};
  for (const Contour& contour : contours) {
    box.Extend(contour.GetBoundingBox());
    const auto& elements = contour.GetElements();
    for (size_t i = 0; i < elements.size(); ++i) {
      const krLineOrArc curve = ToLineOrArc(*elements[i]);
      const krMonotoneCurve before(curve);
      const krMonotoneCurve after(ToLineOrArc(*elements[(i + 1) % elements.size()]));
      const Point from = before.GetLeftNormalAtEnd(), to = after.GetLeftNormalAtStart();
      const auto* arc = std::get_if<kr2dArc<double>>(&curve);
      const double sweep = arc ? arc->GetSweepAngle() * mathdef::kDegToRad : 0;
      for (const double turn : {std::atan2(from.Cross(to), from.Dot(to)), sweep}) {
        if (std::isfinite(turn)) turns[turn < 0] += std::abs(turn);
      }
    }
  }
  return {box.GetSizeX() + box.GetSizeY(), std::min(turns[0], turns[1])};
}

// At a large distance the joins round the tips of teeth are long, and each meets thousands of others. A short
// way off hardly anything is left of the teeth, so that the first steps are short.
Contours OffsetInSteps(const Contours& contours, double distance) {
  constexpr size_t kManyElements = 1000;
  constexpr double kManyTurns = 10;  // joins as long, together, as that many outlines
  Contours passed;
  const Contours* from = &contours;
  double step = 0;
  while (CountElements(*from) >= kManyElements) {
    const Outline outline = Measure(*from);
    if (outline.turns * std::abs(distance) < kManyTurns * outline.size) break;
    step = std::max(4 * step, 8 * outline.size / static_cast<double>(CountElements(*from)));
    if (2 * step > std::abs(distance)) break;
    passed = OffsetAtOnce(*from, std::copysign(step, distance));
    if (passed.empty()) return passed;
    from = &passed;
    distance -= std::copysign(step, distance);
  }
  return OffsetAtOnce(*from, distance);
}

// Thins closed polylines as far as the tolerance of offsetting allows. Tiny ones become points.
Contours PreparePolylines(PolyLines polylines, double distance) {
  double scale = 0;
  for (const PolyLine& polyline : polylines)
    scale = std::max(scale, krScaleCalculator<double>::GetScale(polyline));
  const double tolerance = 2 * GetNumericTolerance(distance, scale);
  std::erase_if(polylines, [](const PolyLine& polyline) { return polyline.GetPoints().empty(); });
  kr2dPolyLineUtils::RemovePoints(polylines, tolerance, false);
  for (PolyLine& polyline : polylines) {
    const kr2dBoundingBox<double> box = polyline.GetBoundingBox();
    if (box.GetDiagonalLength() <= tolerance + 1e-12) polyline.GetPoints() = {box.GetCenter()};
  }
  return kr2dContourUtils::ToContours(polylines);
}

// The next offset gives each corner an arc. If its chords all stayed, each would come back as two.
PolyLines Thin(PolyLines polylines, double tolerance) {
  for (const double share : {1.0, 0.25}) {
    PolyLines thinned = polylines;
    kr2dPolyLineUtils::RemovePoints(thinned, share * tolerance, false);
    for (size_t i = 0; i < thinned.size(); ++i) {
      if (thinned[i].GetPoints().size() < 4) thinned[i] = polylines[i];
    }
    if (!kr2dSelfIntersectionChecker::HasSelfIntersectionsOrFoldBacks(thinned)) return thinned;
  }
  return polylines;
}

bool HasNothingToDo(const PolyLines& polylines, double distance) {
  return polylines.empty() || std::abs(distance) <= kZeroDistance;
}

}  // namespace

Contours Offset(const Contours& contours, double distance) {
  if (contours.empty() || std::abs(distance) <= kZeroDistance) return contours;
  if (!AreClosed(contours)) Throw(L"ValidateInput", L"Doesn't support open contours.");
  return OffsetInSteps(contours, distance);
}

Contours OffsetVariant(const Contours& contours, double distance) {
  if (contours.empty() || std::abs(distance) <= kZeroDistance) return contours;
  Result result = OffsetToTheLeft(contours, distance, 1);
  if (!result.areClosed && AreClosed(contours)) {
    Result closed = OffsetClosed(contours, distance, OffsetToTheLeft);
    if (closed.areClosed) return std::move(closed.contours);
  }
  return std::move(result.contours);
}

Contours OffsetPolylines(const PolyLines& polylines, double distance) {
  if (HasNothingToDo(polylines, distance)) return kr2dContourUtils::ToContours(polylines);
  return Offset(PreparePolylines(polylines, distance), distance);
}

Contours OffsetPolylinesVariant(const PolyLines& polylines, double distance) {
  if (HasNothingToDo(polylines, distance)) return kr2dContourUtils::ToContours(polylines);
  return OffsetVariant(PreparePolylines(polylines, distance), distance);
}

PolyLines OffsetPolylinesToPolylines(const PolyLines& polylines, double distance, double tolerance) {
  if (std::abs(distance) <= kZeroDistance) return polylines;
  const Contours contours = OffsetPolylinesVariant(polylines, distance);
  const auto polygonize = [&](double share) {
    return krPolygonizer::PolygonizeIntersectionFree(contours, share * tolerance, false, true);
  };
  return AreClosed(contours) ? Thin(polygonize(0.5), tolerance / 2) : polygonize(1);
}

}  // namespace cadcam::kr2dContourOffsetter
