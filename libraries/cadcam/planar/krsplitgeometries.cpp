#include "cadcam/planar/krsplitgeometries.h"

#include <algorithm>
#include <limits>

#include "cadcam/intersect/krintersection.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/planar/kruniquepointsset.h"
#include "cadcam/spatial/krboundingboxestree.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam::krSplitGeometries {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Arc = kr2dArc<double>;
using Pieces = std::vector<kr2dGeometryWithIndex>;

constexpr double kEpsilon = std::numeric_limits<double>::epsilon();
// Merging moves a point by up to the tolerance along both axes.
constexpr double kDiagonal = 1.4142135623730951;
constexpr double kZeroLength = 1e-12;

// A curve of the input with what every step needs of it.
struct Curve {
  explicit Curve(const krLineOrArc& curve)
      : own(&curve), geometry(AsGeometry(curve)), shape(curve), box(geometry.GetBoundingBox()) {
    isMonotone = box == shape.GetBoundingBox();
  }
  bool HasLength() const { return geometry.GetLength() > kZeroLength; }

  const krLineOrArc* own;
  const kr2dGeometry<double>& geometry;
  krMonotoneCurve shape;  // of an arc that turns back along an axis only the ends and the circle count
  Box box;
  bool isMonotone;
};

// The search for the points where curves must be cut.
class SplitPointFinder {
 public:
  SplitPointFinder(const std::vector<Curve>& curves, double tolerance)
      : curves_(curves), tolerance_(tolerance), tree_(GetBoxes(curves)) {
    for (const Curve& curve : curves) scale_ = std::max(scale_, curve.shape.GetScale());
  }

  krUniquePointsSet FindSplitPoints() const {
    krUniquePointsSet points(tolerance_);
    for (size_t i = 0; i < curves_.size(); ++i) InsertExtremumPoints(i, points);
    std::vector<std::vector<Cut>> found(curves_.size());
    misc::krParallelForEach({.enabled = curves_.size() >= kParallelCount}, found,
                            [&](auto& cuts, size_t i) { cuts = MeetOthers(i); });
    for (const std::vector<Cut>& cuts : found) {
      for (const Cut& cut : cuts) points.Insert(cut.point, cut.curve);
    }
    points.Finalize();
    return points;
  }

 private:
  struct Cut {
    size_t curve;
    Point point;
  };

  static std::vector<Box> GetBoxes(const std::vector<Curve>& curves) {
    std::vector<Box> boxes;
    os::ReserveLarge(boxes, curves.size());
    for (const Curve& curve : curves) boxes.push_back(curve.box);
    return boxes;
  }

  void InsertExtremumPoints(size_t i, krUniquePointsSet& points) const {
    points.Insert(curves_[i].shape.start, i);
    points.Insert(curves_[i].shape.end, i);
    if (curves_[i].isMonotone) return;
    const Arc* arc = std::get_if<Arc>(curves_[i].own);
    KR_ASSERT(arc);  // a line whose ends aren't finite
    const double from = arc->GetStartAngle(), to = from + arc->GetSweepAngle();
    for (double angle = -720; angle <= 720; angle += 90) {
      if (std::min(from, to) <= angle && angle <= std::max(from, to)) {
        points.Insert(arc->GetPointAtAngle(angle), i);
      }
    }
  }

  // How near an end of one curve must come to another curve to cut it.
  double GetReach(double scale) const {
    return std::max(100 * kZeroLength * scale, scale * kEpsilon + kDiagonal * tolerance_);
  }

  // Spares most pairs the intersection: neighbours in a contour that have but a common end, and curves that
  // pass each other.
  bool HaveNoCuts(const Curve& first, const Curve& second) const {
    if (!first.isMonotone || !second.isMonotone) return false;
    const krMonotoneCurve &a = first.shape, &b = second.shape;
    const double reach = GetReach(scale_);
    const bool isAtStart = a.start == b.start || a.start == b.end;
    const Point joint = isAtStart ? a.start : a.end;
    if (joint != b.start && joint != b.end) {
      return a.IsCarrierAwayFrom(b, 2 * reach) || b.IsCarrierAwayFrom(a, 2 * reach);
    }
    const Point u = (isAtStart ? a.end : a.start) - joint, v = (joint == b.start ? b.end : b.start) - joint;
    const auto areOpposite = [&](double s, double t) {
      return s * t < 0 && std::abs(s) > reach && std::abs(t) > reach;
    };
    if (areOpposite(u.x, v.x) || areOpposite(u.y, v.y)) return true;
    if (!a.IsLine() || !b.IsLine()) return false;
    return std::abs(u.Cross(v)) > reach * std::sqrt(std::max(u.SquaredLength(), v.SquaredLength()));
  }

  // The cuts of the pairs that the tree assigns to a curve.
  std::vector<Cut> MeetOthers(size_t own) const {
    std::vector<Cut> cuts;
    if (!curves_[own].HasLength()) return cuts;
    std::vector<Point> crossings;
    tree_.TraversePairs(own, 2 * tolerance_, [&](size_t other) {
      if (HaveNoCuts(curves_[own], curves_[other]) || !curves_[other].HasLength()) return;
      const auto [first, second] = std::minmax(own, other);
      FindTouches(first, second, cuts);
      FindTouches(second, first, cuts);
      FindCrossings(first, second, cuts, crossings);
    });
    for (const Point& crossing : crossings) CutNear(crossing, cuts);
    return cuts;
  }

  // Where an end of the first curve lies inside the second one, both are cut.
  void FindTouches(size_t first, size_t second, std::vector<Cut>& cuts) const {
    for (const Point& end : {curves_[first].shape.start, curves_[first].shape.end}) {
      double t;
      Point nearest;
      const double distance =
          krMinSquaredDistance::CalculateToGeometry(end, curves_[second].geometry, t, nearest);
      if (!(0 < t && t < 1)) continue;
      const double reach = GetReach(std::max(GetLargestCoordinate(end), curves_[second].shape.GetScale()));
      if (std::sqrt(std::max(0.0, distance)) > reach) continue;
      cuts.push_back({first, end});
      cuts.push_back({second, end});
    }
  }

  void FindCrossings(size_t own, size_t other, std::vector<Cut>& cuts, std::vector<Point>& crossings) const {
    const auto isInside = [](double t) { return t != 0 && t != 1; };
    for (const krIntersection::IntersectionRecord& record :
         krIntersection::Intersect(curves_[own].geometry, curves_[other].geometry)) {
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
          krMinSquaredDistance::CalculateToGeometry(crossing, curves_[i].geometry, t, nearest);
      if (distance < reach * reach) cuts.push_back({i, nearest});
    });
  }

  const std::vector<Curve>& curves_;
  const double tolerance_;
  double scale_ = 0;
  const krBoundingBoxesTree tree_;
};

// The same for an arc of less than a half turn.
bool IsShallow(double chord, double radius, double tolerance) {
  double limit = 1e-8f;
  if (tolerance + 1e-12 < radius) limit = std::min(limit, tolerance * 200 / (radius - tolerance));
  // How much longer the arc is than its chord, in proportion; the next term of the series is of no account.
  const double sine = chord / (2 * radius);
  return sine * sine / 6 <= limit;
}

// Moves the center of an arc that bulges slightly beyond the box of its ends until it no longer does.
void FitArcInBoundingBoxOfEndpoints(krMonotoneCurve& arc) {
  const Point start = arc.start, end = arc.end, toStart = arc.center - start, toEnd = arc.center - end;
  const auto getNearer = [](double a, double b) { return std::abs(a) < std::abs(b) ? a : b; };
  Point& center = arc.center;
  // The new center lies above an end, and as far from both.
  if (toEnd.x * toStart.x < 0) {
    if (end.y == start.y) {
      arc = {start, end};
      return;
    }
    center.x -= getNearer(toStart.x, toEnd.x);
    center.y =
        ((2 * center.x - end.x - start.x) * (start.x - end.x) / (end.y - start.y) + end.y + start.y) * 0.5;
  }
  if (toEnd.y * toStart.y < 0) {
    if (end.x == start.x) {
      arc = {start, end};
      return;
    }
    center.y -= getNearer(toStart.y, toEnd.y);
    center.x =
        ((2 * center.y - end.y - start.y) * (start.y - end.y) / (end.x - start.x) + end.x + start.x) * 0.5;
  }
  arc.radius = Distance(center, start);
}

// The piece of a curve between two points that lie near it, by way of its point in the middle.
krMonotoneCurve CreatePiece(const krMonotoneCurve& curve, const Point& start, const Point& middle,
                            const Point& end, double reach, double tolerance) {
  const krMonotoneCurve line(start, end);
  krMonotoneCurve piece(start, end, {}, 0, curve.turn);
  if (curve.IsLine() || !GetCircleThroughPoints(start, middle, end, piece.center, piece.radius)) return line;
  // Points that were merged say nothing about the circle when they are near each other.
  const bool isOnOwnSide = (end - start).Cross(middle - start) * curve.GetSign() < 0;
  if (!isOnOwnSide || piece.radius <= reach) return line;
  FitArcInBoundingBoxOfEndpoints(piece);
  return piece.IsLine() || IsShallow(piece.GetChordLength(), piece.radius, tolerance) ? line : piece;
}

class GeometrySplitter {
 public:
  GeometrySplitter(const std::vector<Curve>& curves, const krUniquePointsSet& points, double tolerance)
      : curves_(curves), points_(points), tolerance_(tolerance) {}

  krSplitResult SplitAll() const {
    Pieces pieces;
    os::ReserveLarge(pieces, curves_.size());
    std::vector<uint32_t> lonePoints;
    for (size_t i = 0; i < curves_.size(); ++i) {
      if (AddWhole(i, pieces)) continue;
      const krMonotoneCurve& shape = curves_[i].shape;
      const bool isPoint = shape.start == shape.end && curves_[i].geometry.GetLength() <= tolerance_;
      const Pieces own = isPoint ? Pieces() : SplitOne(i);
      if (own.empty()) lonePoints.push_back(static_cast<uint32_t>(points_.Find(shape.start)));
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

  // Most curves have no cuts, and ends that hardly moved.
  bool AddWhole(size_t i, Pieces& result) const {
    krMonotoneCurve shape = curves_[i].shape;
    const std::span<const uint32_t> own = points_.GetPoints(i);
    const double chord = shape.GetChordLength();
    if (own.size() != 2 || !curves_[i].isMonotone || chord <= 4 * tolerance_) return false;
    uint32_t start = own[0], end = own[1];
    if (SquaredDistance(shape.start, GetPoint(start)) > SquaredDistance(shape.start, GetPoint(end))) {
      std::swap(start, end);
    }
    if (!shape.IsLine()) {
      const double moved =
          std::max(Distance(shape.start, GetPoint(start)), Distance(shape.end, GetPoint(end)));
      if (moved > 1e-13 * shape.GetScale() || IsShallow(chord, shape.radius, tolerance_)) return false;
    }
    shape.start = GetPoint(start);
    shape.end = GetPoint(end);
    result.push_back({shape, i, start, end});
    return true;
  }

  // Cutting from the lower end makes no difference between a curve and its reverse.
  Pieces SplitOne(size_t i) const {
    if (curves_[i].shape.start < curves_[i].shape.end) return SplitGeometryWithPoints(curves_[i], i);
    krLineOrArc curve = *curves_[i].own;
    AsGeometry(curve).Reverse();
    Pieces pieces = SplitGeometryWithPoints(Curve(curve), i);
    std::reverse(pieces.begin(), pieces.end());
    for (kr2dGeometryWithIndex& piece : pieces) {
      piece.geometry = piece.geometry.GetReversed();
      std::swap(piece.start, piece.end);
    }
    return pieces;
  }

  Pieces SplitGeometryWithPoints(const Curve& curve, size_t i) const {
    const double reach = curve.shape.GetScale() * kEpsilon + kDiagonal * tolerance_;
    const std::vector<Cut> cuts = FindCuts(curve, i, reach);
    // Out to a single point and back again encloses nothing.
    if (cuts.size() <= 3 && cuts.front().point == cuts.back().point) return {};
    Pieces pieces;
    for (size_t k = 1; k < cuts.size(); ++k) {
      const uint32_t start = cuts[k - 1].point, end = cuts[k].point;
      const Point middle =
          krGeometryEvaluator::GetPointFromParameter(curve.geometry, (cuts[k - 1].t + cuts[k].t) * 0.5);
      pieces.push_back({CreatePiece(curve.shape, GetPoint(start), middle, GetPoint(end), reach, tolerance_),
                        i, start, end});
    }
    return pieces;
  }

  // The points of a curve in its direction. Its own ends are the first and the last, also where others lie as
  // near: chains stay connected.
  std::vector<Cut> FindCuts(const Curve& curve, size_t i, double reach) const {
    const auto start = static_cast<uint32_t>(points_.Find(curve.shape.start));
    const auto end = static_cast<uint32_t>(points_.Find(curve.shape.end));
    std::vector<Cut> cuts{{0, start}};
    for (const uint32_t point : points_.GetPoints(i)) {
      if (point == start || point == end) continue;
      double t;
      Point nearest;
      const double distance =
          krMinSquaredDistance::CalculateToGeometry(GetPoint(point), curve.geometry, t, nearest);
      if (distance <= reach * reach) cuts.push_back({t, point});
    }
    std::sort(cuts.begin() + 1, cuts.end());
    cuts.push_back({1, end});
    return cuts;
  }

  const std::vector<Curve>& curves_;
  const krUniquePointsSet& points_;
  const double tolerance_;
};

}  // namespace

bool IsArcFlat(const Arc& arc, double tolerance) {
  return std::abs(arc.GetSweepAngle()) < 180 &&
         IsShallow(Distance(arc.GetStartPoint(), arc.GetEndPoint()), arc.GetRadius(), tolerance);
}

krSplitResult SplitGeometries(const std::vector<krLineOrArc>& input, double tolerance) {
  const std::vector<Curve> curves(input.begin(), input.end());
  const krUniquePointsSet points = SplitPointFinder(curves, tolerance).FindSplitPoints();
  return GeometrySplitter(curves, points, tolerance).SplitAll();
}

}  // namespace cadcam::krSplitGeometries
