#include "cadcam/profiles/krprofilelines.h"

#include <algorithm>

#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/krgeometryutils.h"
#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/profiles/krrevolvedprofilevalidation.h"

namespace cadcam::krRevolvedProfileNormalization {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;
using Element = Contour::Element;
using misc::MakeAutoPointer;

bool IsNearSegment(const Point& p, const Point& a, const Point& b, double tolerance) {
  return krMinSquaredDistance::CalculateToLine(p, Line(a, b)) < tolerance * tolerance;
}

bool IsInRange(double x, double a, double b, double tolerance) {
  return x >= std::min(a, b) - tolerance && x <= std::max(a, b) + tolerance;
}
// Along one of the axes; for points on the line through a and b.
bool IsWithinRange(const Point& p, const Point& a, const Point& b, double tolerance) {
  return IsInRange(p.x, a.x, b.x, tolerance) || IsInRange(p.y, a.y, b.y, tolerance);
}

bool LinesOverlap(const Element& first, const Element& second, double tolerance) {
  if (!krGeometryUtils::IsLine(*first) || !krGeometryUtils::IsLine(*second)) return false;
  const Point a = first->GetStartPoint(), b = first->GetEndPoint();
  const Point c = second->GetStartPoint(), d = second->GetEndPoint();
  const bool areCollinear = (IsNearSegment(c, a, b, tolerance) && IsNearSegment(d, a, b, tolerance)) ||
                            (IsNearSegment(a, c, d, tolerance) && IsNearSegment(b, c, d, tolerance));
  return areCollinear && (IsWithinRange(c, a, b, tolerance) || IsWithinRange(d, a, b, tolerance));
}

// Walks along the items. Those passed are kept on a stack, each with the box of all up to it, so that the
// extent of what would be left is known at once.
class OverlapRemover {
 public:
  OverlapRemover(const std::vector<Element>& items, double tolerance, bool force)
      : items_(items), tolerance_(tolerance), force_(force), boxesFrom_(items.size() + 1) {
    for (size_t i = items.size(); i > 0; --i) {
      boxesFrom_[i - 1] = boxesFrom_[i];
      boxesFrom_[i - 1].Extend(items[i - 1]->GetBoundingBox());
    }
  }

  std::vector<Element> Run() {
    for (next_ = 0; next_ < items_.size(); ++next_) {
      if (passed_.empty() || !LinesOverlap(passed_.back(), items_[next_], tolerance_) || !TryToRemove()) {
        Pass(items_[next_]);
      }
    }
    return std::move(passed_);
  }

 private:
  void Pass(const Element& item) {
    Box box = boxes_.empty() ? Box() : boxes_.back();
    box.Extend(item->GetBoundingBox());
    passed_.push_back(item);
    boxes_.push_back(box);
  }

  // Whether the line is a step out to the right that no other item makes at its height.
  bool IsNeeded(const Line& line) const {
    const Point start = line.GetStartPoint(), end = line.GetEndPoint();
    if (std::abs(end.y - start.y) > tolerance_ || end.x <= start.x + tolerance_) return false;
    const auto reaches = [&](const Element& item) {
      const Box box = item->GetBoundingBox();
      return end.y + tolerance_ >= box.min.y && box.max.y + tolerance_ >= end.y &&
             box.max.x >= end.x - tolerance_;
    };
    return std::none_of(passed_.begin(), passed_.end() - 1, reaches) &&
           std::none_of(items_.begin() + static_cast<std::ptrdiff_t>(next_) + 1, items_.end(), reaches);
  }

  // Removes the last item passed together with the next one.
  bool TryToRemove() {
    const Point start = passed_.back()->GetStartPoint(), end = items_[next_]->GetEndPoint();
    const Element between = Distance(start, end) > tolerance_ ? MakeAutoPointer<Line>(start, end) : Element();
    if (!force_) {
      if (IsNeeded(dynamic_cast<const Line&>(*passed_.back()))) return false;
      Box box = boxesFrom_[next_ + 1];
      if (boxes_.size() > 1) box.Extend(boxes_.end()[-2]);
      if (between) box.Extend(between->GetBoundingBox());
      if (!box.IsInitialized() || box.GetDiagonalLength() < boxesFrom_[0].GetDiagonalLength() - 2e-5)
        return false;
    }
    passed_.pop_back();
    boxes_.pop_back();
    if (between) Pass(between);
    return true;
  }

  const std::vector<Element>& items_;
  const double tolerance_;
  const bool force_;
  std::vector<Box> boxesFrom_;  // of the items from each one to the last
  size_t next_ = 0;
  std::vector<Element> passed_;
  std::vector<Box> boxes_;
};

class LineMerger {
 public:
  explicit LineMerger(double tolerance) : tolerance_(tolerance) {}

  void Add(const kr2dPoint<double>& point) {
    if (hasRun_ || !merged_.GetElements().empty()) return AddLine(end_, point);
    start_ = end_ = point;
    hasRun_ = true;
  }
  void Add(const Line& line) { AddLine(line.GetStartPoint(), line.GetEndPoint()); }
  void Add(const Arc& arc) {
    if (krRevolvedProfileValidation::HasDegeneratedSegments(arc, tolerance_)) return;
    const Point start = arc.GetStartPoint();
    if (hasRun_ && (start_ == end_ || IsNear(end_, start))) end_ = start;
    Flush();
    // A short line here is for the gap closer.
    if (!merged_.GetElements().empty() && end_ != start && IsNear(end_, start)) AppendLine(end_, start);
    merged_.AddGeometry(MakeAutoPointer<Arc>(arc));
    start_ = end_ = arc.GetEndPoint();
  }

  Contour Finish(bool isClosed) {
    if (isClosed) {
      if (merged_.GetElements().empty()) return {};  // it is no wider than the tolerance
      end_ = merged_.GetStartPoint();
      hasRun_ = true;
    }
    Flush();
    return std::move(merged_);
  }

 private:
  bool IsNear(const Point& a, const Point& b) const { return Distance(a, b) <= tolerance_; }

  void AddLine(const Point& from, const Point& to) {
    if (hasRun_ && start_ == end_) end_ = from;
    if (IsNear(from, to)) {
      if (hasRun_) end_ = to;
      return;
    }
    const bool goesOn = hasRun_ && IsNear(from, end_) && IsNearSegment(end_, start_, to, tolerance_) &&
                        IsWithinRange(end_, start_, to, tolerance_) && PassesJoints(to);
    if (!goesOn) {
      const bool followsArc = !hasRun_ && !merged_.GetElements().empty() && IsNear(from, end_);
      Flush();
      if (!followsArc) start_ = from;
    }
    end_ = to;
    hasRun_ = true;
  }

  // Whether the line from the run's start passes all its joints within the tolerance. Fine steps along a
  // curve each go nearly straight on.
  bool PassesJoints(const Point& to) {
    const Point way = end_ - start_;
    const double length = Distance(start_, end_);
    if (length > tolerance_) {
      const Point side = Point(-way.y, way.x) * (tolerance_ / length);
      const Point right = way - side, left = way + side;
      if (!hasJoints_ || right_.Cross(right) > 0) right_ = right;
      if (!hasJoints_ || left_.Cross(left) < 0) left_ = left;
      hasJoints_ = true;
    }
    return !hasJoints_ || (right_.Cross(to - start_) >= 0 && left_.Cross(to - start_) <= 0);
  }

  void AppendLine(const Point& from, const Point& to) {
    merged_.AddGeometry(MakeAutoPointer<Line>(from, to));
  }
  void Flush() {
    if (hasRun_ && start_ != end_) AppendLine(start_, end_);
    hasRun_ = hasJoints_ = false;
  }

  const double tolerance_;
  Contour merged_;
  Point start_, end_;  // of the straight run that still may grow; without one, where the last arc ended
  bool hasRun_ = false;
  // Directions from the start that pass the run's joints lie between these.
  Point right_, left_;
  bool hasJoints_ = false;
};

}  // namespace

void RemoveOverlappingLines(Contour& profile, double tolerance, bool force) {
  profile.GetElements() = OverlapRemover(profile.GetElements(), tolerance, force).Run();
}

Contour MergeCollinearLines(const Contour& profile, double tolerance) {
  LineMerger merger(tolerance);
  for (const Element& element : profile.GetElements()) {
    VisitWith(*element, krOverloaded{
                            [&](const auto& own) { merger.Add(own); },
                            [](const Contour&) {},
                            [](const kr2dPolyLine<double>&) {},
                        });
  }
  return merger.Finish(krGeometryUtils::IsClosed(profile, tolerance));
}

}  // namespace cadcam::krRevolvedProfileNormalization
