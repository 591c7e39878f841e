#include "cadcam/planar/krsplitgeometries.h"

#include <algorithm>
#include <limits>

#include "cadcam/contours/krgeometryevaluator.h"
#include "cadcam/contours/krintersection.h"
#include "cadcam/contours/krminsquareddistance.h"
#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/planar/krplanarmeasures.h"
#include "cadcam/planar/kruniquepointsset.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "mathdef/krangles.h"
#include "misc/krparallelfor.h"

namespace cadcam::krSplitGeometries {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Pieces = std::vector<kr2dGeometryWithIndex>;

constexpr double kEpsilon = std::numeric_limits<double>::epsilon();
// Merging moves a point by up to the tolerance along both axes.
constexpr double kDiagonal = 1.4142135623730951;
constexpr double kZeroLength = 1e-12;

Box GetEndsBox(const Point& a, const Point& b) {
  Box box;
  box.SetFromCorners(a, b);
  return box;
}

double GetScale(const krLineOrArc& curve) {
  return krScaleCalculator<double>::GetScale(AsGeometry(curve));
}

// The search for the points where curves must be cut.
class SplitPointFinder {
 public:
  SplitPointFinder(const std::vector<krLineOrArc>& curves, double tolerance)
      : curves_(curves), tolerance_(tolerance), tree_(MeasureCurves()) {}

  krUniquePointsSet FindSplitPoints() const {
    krUniquePointsSet points(tolerance_);
    for (size_t i = 0; i < curves_.size(); ++i) InsertExtremumPoints(i, points);
    const auto count = static_cast<int32_t>(curves_.size());
    std::vector<std::vector<Cut>> found(curves_.size());
    misc::krParallelFor({}, 0, count, [&](int32_t i) {
      const auto own = static_cast<size_t>(i);
      if (data_[own].length > kZeroLength) found[own] = MeetLaterCurves(own);
    });
    for (const std::vector<Cut>& cuts : found) {
      for (const Cut& cut : cuts) points.Insert(cut.point, cut.curve);
    }
    points.Finalize();
    return points;
  }

 private:
  struct CurveData {
    Box box;
    double length;
    Point start, end;
    bool isMonotone;  // in x and in y
  };
  struct Cut {
    size_t curve;
    Point point;
  };

  krBoundingBoxesTree MeasureCurves() {
    std::vector<Box> boxes;
    for (const krLineOrArc& curve : curves_) {
      const kr2dGeometry<double>& geometry = AsGeometry(curve);
      const Point start = geometry.GetStartPoint(), end = geometry.GetEndPoint();
      boxes.push_back(geometry.GetBoundingBox());
      data_.push_back(
          {boxes.back(), geometry.GetLength(), start, end, boxes.back() == GetEndsBox(start, end)});
      scale_ = std::max(scale_, GetScale(curve));
    }
    return krBoundingBoxesTree(boxes);
  }

  void InsertExtremumPoints(size_t i, krUniquePointsSet& points) const {
    points.Insert(data_[i].start, i);
    points.Insert(data_[i].end, i);
    if (data_[i].isMonotone) return;
    const Arc& arc = std::get<Arc>(curves_[i]);
    const double from = arc.GetStartAngle(), to = from + arc.GetSweepAngle();
    for (double angle = -720; angle <= 720; angle += 90) {
      if (std::min(from, to) <= angle && angle <= std::max(from, to)) {
        points.Insert(arc.GetPointAtAngle(angle), i);
      }
    }
  }

  // How near an end of one curve must come to another curve to cut it.
  double GetReach(double scale) const {
    return std::max(100 * kZeroLength * scale, scale * kEpsilon + kDiagonal * tolerance_);
  }

  // Spares most neighbours in a contour the intersection.
  bool MeetOnlyInCommonEnd(size_t i, size_t j) const {
    const CurveData &a = data_[i], &b = data_[j];
    if (!a.isMonotone || !b.isMonotone) return false;
    const bool isAtStart = a.start == b.start || a.start == b.end;
    const Point joint = isAtStart ? a.start : a.end;
    if (joint != b.start && joint != b.end) return false;
    const Point u = (isAtStart ? a.end : a.start) - joint, v = (joint == b.start ? b.end : b.start) - joint;
    const double reach = GetReach(scale_);
    const auto areOpposite = [&](double s, double t) {
      return s * t < 0 && std::abs(s) > reach && std::abs(t) > reach;
    };
    if (areOpposite(u.x, v.x) || areOpposite(u.y, v.y)) return true;
    if (!std::holds_alternative<Line>(curves_[i]) || !std::holds_alternative<Line>(curves_[j])) return false;
    return std::abs(u.Cross(v)) > reach * std::max(a.length, b.length);
  }

  // The cuts that a curve makes in those behind it and receives from them.
  std::vector<Cut> MeetLaterCurves(size_t own) const {
    std::vector<Cut> cuts;
    std::vector<Point> crossings;
    tree_.Traverse(Box(data_[own].box).Inflate(2 * tolerance_), [&](size_t other) {
      if (other <= own || data_[other].length <= kZeroLength || MeetOnlyInCommonEnd(own, other)) return;
      FindTouches(own, other, cuts);
      FindTouches(other, own, cuts);
      FindCrossings(own, other, cuts, crossings);
    });
    for (const Point& crossing : crossings) CutNear(crossing, cuts);
    return cuts;
  }

  // Where an end of the first curve lies inside the second one, both are cut.
  void FindTouches(size_t first, size_t second, std::vector<Cut>& cuts) const {
    for (const Point& end : {data_[first].start, data_[first].end}) {
      double t;
      Point nearest;
      const double distance =
          krMinSquaredDistance::CalculateToGeometry(end, AsGeometry(curves_[second]), t, nearest);
      if (!(0 < t && t < 1)) continue;
      const double reach = GetReach(std::max(GetLargestCoordinate(end), GetScale(curves_[second])));
      if (std::sqrt(std::max(0.0, distance)) > reach) continue;
      cuts.push_back({first, end});
      cuts.push_back({second, end});
    }
  }

  void FindCrossings(size_t own, size_t other, std::vector<Cut>& cuts, std::vector<Point>& crossings) const {
    const auto isInside = [](double t) { return t != 0 && t != 1; };
    for (const krIntersection::IntersectionRecord& record :
         krIntersection::Intersect(AsGeometry(curves_[own]), AsGeometry(curves_[other]))) {
      if (!isInside(record.first)) continue;
      cuts.push_back({own, record.point});
      if (isInside(record.second)) cuts.push_back({other, record.point});
      crossings.push_back(record.point);
    }
  }

  // Curves that pass a crossing are cut there too.
  void CutNear(const Point& crossing, std::vector<Cut>& cuts) const {
    const double reach = kDiagonal * tolerance_;
    tree_.Traverse(Box(crossing, crossing).Inflate(2 * tolerance_), [&](size_t i) {
      double t;
      Point nearest;
      const double distance =
          krMinSquaredDistance::CalculateToGeometry(crossing, AsGeometry(curves_[i]), t, nearest);
      if (distance < reach * reach) cuts.push_back({i, nearest});
    });
  }

  const std::vector<krLineOrArc>& curves_;
  const double tolerance_;
  std::vector<CurveData> data_;
  double scale_ = 0;
  const krBoundingBoxesTree tree_;
};

// Moves the center of an arc that bulges slightly beyond the box of its ends until it no longer does.
krLineOrArc FitArcInBoundingBoxOfEndpoints(const Arc& arc) {
  const Point start = arc.GetStartPoint(), end = arc.GetEndPoint();
  const Point toStart = arc.GetCenter() - start, toEnd = arc.GetCenter() - end;
  const auto getNearer = [](double a, double b) { return std::abs(a) < std::abs(b) ? a : b; };
  Point center = arc.GetCenter();
  // The new center lies above an end, and as far from both.
  if (toEnd.x * toStart.x < 0) {
    if (end.y == start.y) return Line(start, end);
    center.x -= getNearer(toStart.x, toEnd.x);
    center.y =
        ((2 * center.x - end.x - start.x) * (start.x - end.x) / (end.y - start.y) + end.y + start.y) * 0.5;
  }
  if (toEnd.y * toStart.y < 0) {
    if (end.x == start.x) return Line(start, end);
    center.y -= getNearer(toStart.y, toEnd.y);
    center.x =
        ((2 * center.y - end.y - start.y) * (start.y - end.y) / (end.x - start.x) + end.x + start.x) * 0.5;
  }
  const Arc fitted(center, start, end, arc.IsClockwise());
  const Box box = fitted.GetBoundingBox(), ends = GetEndsBox(start, end);
  const Point low = box.min - ends.min, high = box.max - ends.max;
  if (std::max(GetLargestCoordinate(low), GetLargestCoordinate(high)) > 1e-12) {
    throw misc::krException(0,
                            L"cadcam::krSplitGeometries::FitArcInBoundingBoxOfEndpoints: "
                            L"FitArcInBoundingBoxOfEndpoints failed.");
  }
  return fitted;
}

// The piece of a curve between two points that lie near it, by way of its point in the middle.
krLineOrArc CreatePiece(const krLineOrArc& curve, const Point& start, const Point& middle, const Point& end,
                        double reach, double tolerance) {
  const Arc* whole = std::get_if<Arc>(&curve);
  Point center;
  double radius;
  if (!whole || !GetCircleThroughPoints(start, middle, end, center, radius)) return Line(start, end);
  const Arc arc(center, start, end, whole->IsClockwise());
  // Points within the tolerance of each other say nothing about the circle.
  if (std::abs(arc.GetSweepAngle()) > 180) return Line(start, end);
  krLineOrArc piece = arc;
  if (arc.GetBoundingBox() != GetEndsBox(start, end)) {
    if (radius <= reach) return Line(start, end);
    piece = FitArcInBoundingBoxOfEndpoints(arc);
  }
  const Arc* fitted = std::get_if<Arc>(&piece);
  return fitted && IsArcFlat(*fitted, tolerance) ? Line(start, end) : piece;
}

class GeometrySplitter {
 public:
  GeometrySplitter(const std::vector<krLineOrArc>& curves, const krUniquePointsSet& points, double tolerance)
      : curves_(curves), points_(points), tolerance_(tolerance) {}

  krSplitResult SplitAll() const {
    Pieces pieces;
    pieces.reserve(curves_.size());
    std::vector<uint32_t> lonePoints;
    for (size_t i = 0; i < curves_.size(); ++i) {
      const Point start = AsGeometry(curves_[i]).GetStartPoint(), end = AsGeometry(curves_[i]).GetEndPoint();
      if (AddWhole(i, start, end, pieces)) continue;
      const bool isPoint = start == end && AsGeometry(curves_[i]).GetLength() <= tolerance_;
      const Pieces own = isPoint ? Pieces() : SplitOne(i, end < start);
      if (own.empty()) lonePoints.push_back(static_cast<uint32_t>(points_.Find(start)));
      pieces.insert(pieces.end(), own.begin(), own.end());
    }
    RemoveEnds(pieces, lonePoints);
    return {points_.GetUniquePoints(), std::move(lonePoints), std::move(pieces)};
  }

 private:
  struct Cut {
    double t;
    uint32_t point;
    friend auto operator<=>(const Cut&, const Cut&) = default;
  };

  const Point& GetPoint(uint32_t i) const { return points_.GetUniquePoints()[i]; }

  void RemoveEnds(const Pieces& pieces, std::vector<uint32_t>& points) const {
    if (points.empty()) return;
    std::vector<bool> isEnd(points_.GetUniquePoints().size());
    for (const kr2dGeometryWithIndex& piece : pieces) isEnd[piece.start] = isEnd[piece.end] = true;
    std::sort(points.begin(), points.end());
    points.erase(std::unique(points.begin(), points.end()), points.end());
    std::erase_if(points, [&](uint32_t point) { return isEnd[point]; });
  }

  // A curve that has no cuts and whose ends were not moved stays as it is.
  bool AddWhole(size_t i, const Point& start, const Point& end, Pieces& result) const {
    const std::span<const uint32_t> own = points_.GetPoints(i);
    if (own.size() != 2) return false;
    const bool isForward = GetPoint(own[0]) == start && GetPoint(own[1]) == end;
    if (!isForward && !(GetPoint(own[0]) == end && GetPoint(own[1]) == start)) return false;
    const Arc* arc = std::get_if<Arc>(&curves_[i]);
    if (arc && (arc->GetBoundingBox() != GetEndsBox(start, end) || IsArcFlat(*arc, tolerance_))) return false;
    result.push_back({curves_[i], i, own[isForward ? 0 : 1], own[isForward ? 1 : 0]});
    return true;
  }

  // Cutting from the lower end makes no difference between a curve and its reverse.
  Pieces SplitOne(size_t i, bool isReversed) const {
    if (!isReversed) return SplitGeometryWithPoints(curves_[i], i);
    krLineOrArc curve = curves_[i];
    AsGeometry(curve).Reverse();
    Pieces pieces = SplitGeometryWithPoints(curve, i);
    std::reverse(pieces.begin(), pieces.end());
    for (kr2dGeometryWithIndex& piece : pieces) {
      AsGeometry(piece.geometry).Reverse();
      std::swap(piece.start, piece.end);
    }
    return pieces;
  }

  Pieces SplitGeometryWithPoints(const krLineOrArc& curve, size_t i) const {
    const double reach = GetScale(curve) * kEpsilon + kDiagonal * tolerance_;
    const std::vector<Cut> cuts = FindCuts(curve, i, reach);
    // Out to a single point and back again encloses nothing.
    if (cuts.size() <= 3 && cuts.front().point == cuts.back().point) return {};
    Pieces pieces;
    for (size_t k = 1; k < cuts.size(); ++k) {
      const uint32_t start = cuts[k - 1].point, end = cuts[k].point;
      const Point middle =
          krGeometryEvaluator::GetPointFromParameter(AsGeometry(curve), (cuts[k - 1].t + cuts[k].t) * 0.5);
      pieces.push_back(
          {CreatePiece(curve, GetPoint(start), middle, GetPoint(end), reach, tolerance_), i, start, end});
    }
    return pieces;
  }

  // The points of a curve in its direction. Its own ends are the first and the last, also where others lie as
  // near: chains stay connected.
  std::vector<Cut> FindCuts(const krLineOrArc& curve, size_t i, double reach) const {
    const auto start = static_cast<uint32_t>(points_.Find(AsGeometry(curve).GetStartPoint()));
    const auto end = static_cast<uint32_t>(points_.Find(AsGeometry(curve).GetEndPoint()));
    std::vector<Cut> cuts{{0, start}};
    for (const uint32_t point : points_.GetPoints(i)) {
      if (point == start || point == end) continue;
      double t;
      Point nearest;
      const double distance =
          krMinSquaredDistance::CalculateToGeometry(GetPoint(point), AsGeometry(curve), t, nearest);
      if (distance <= reach * reach) cuts.push_back({t, point});
    }
    std::sort(cuts.begin() + 1, cuts.end());
    cuts.push_back({1, end});
    return cuts;
  }

  const std::vector<krLineOrArc>& curves_;
  const krUniquePointsSet& points_;
  const double tolerance_;
};

}  // namespace

bool IsArcFlat(const Arc& arc, double tolerance) {
  const double chord = Distance(arc.GetStartPoint(), arc.GetEndPoint()), length = arc.GetLength();
  if (chord == 0) return length == 0;
  double limit = 1e-8f;
  if (tolerance + 1e-12 < arc.GetRadius()) {
    limit = std::min(limit, tolerance * 200 / (arc.GetRadius() - tolerance));
  }
  // The sweep of a nearly straight arc has too few digits; the next term of the series is of no account.
  const double sine = chord / (2 * arc.GetRadius());
  const double excess = std::abs(arc.GetSweepAngle()) < 1 ? sine * sine / 6 : length / chord - 1;
  return std::abs(excess) <= limit;
}

krSplitResult SplitGeometries(const std::vector<krLineOrArc>& curves, double tolerance) {
  const krUniquePointsSet points = SplitPointFinder(curves, tolerance).FindSplitPoints();
  return GeometrySplitter(curves, points, tolerance).SplitAll();
}

}  // namespace cadcam::krSplitGeometries
