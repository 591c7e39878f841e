#include "cadcam/planar/kr2dcontourgapcloser.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "platform/os/debugoutput.h"

namespace cadcam::kr2dContourGapCloser {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using misc::MakeAutoPointer;

void RemoveEmptyElements(Contour& contour) {
  std::erase_if(contour.GetElements(), [](const Contour::Element& element) {
    if (const auto nested = element.DynamicCast<Contour>()) {
      RemoveEmptyElements(*nested);
      return nested->GetElements().empty();
    }
    const auto polyline = element.DynamicCast<PolyLine>();
    return polyline && polyline->GetPoints().empty();
  });
}

// Moves the end of an arc, which keeps its start, its direction and its sweep. False when the arc would
// change its size by half or more, as one would that returns to its start.
bool MoveEnd(Arc& arc, const Point& end) {
  const Point start = arc.GetStartPoint();
  if (arc.GetEndPoint() == end) return true;
  const double chord = Distance(start, end), oldChord = Distance(start, arc.GetEndPoint());
  if (oldChord <= 2 * Distance(arc.GetEndPoint(), end)) return false;
  const double radius = arc.GetRadius() * chord / oldChord;
  const double height = std::sqrt(std::max(0.0, radius * radius - chord * chord / 4));
  const Point middle = (start + end) / 2, direction = (end - start) / chord;
  const Point offset = Point(-direction.y, direction.x) * height;
  const bool isLeft =
      SquaredDistance(middle + offset, arc.GetCenter()) <= SquaredDistance(middle - offset, arc.GetCenter());
  arc = Arc(isLeft ? middle + offset : middle - offset, start, end, arc.IsClockwise());
  return true;
}

bool MoveStart(Arc& arc, const Point& start) {
  arc.Reverse();
  const bool isMoved = MoveEnd(arc, start);
  arc.Reverse();
  return isMoved;
}

// Builds the joined contour element by element. The last piece is held back, because its end may still move.
class Joiner final : public kr2dGeometryConstVisitor<double> {
 public:
  Joiner(double tolerance, bool adjustArcs) : tolerance_(tolerance), adjustArcs_(adjustArcs) {}

  // Within a chain, the contour starts where the chain ends and ends where the chain must, if these are near.
  Contour Join(const Contour& contour, std::optional<Point> chainEnd, std::optional<Point> target) {
    const Point start = contour.GetStartPoint(), end = contour.GetEndPoint();
    const bool isClosed = IsNear(start, end);
    start_ = end_ = chainEnd && IsNear(*chainEnd, start) ? *chainEnd : start;
    target_ = isClosed ? end_ : target && IsNear(*target, end) ? *target : end;
    for (const auto& element : contour.GetElements()) std::as_const(*element).AcceptVisitor(*this);
    ConnectTo(target_, isClosed);
    return std::move(output_);
  }

  void Visit(const kr2dPoint<double>& point) override {
    ConnectTo(point, false);
    arc_.reset();
  }
  void Visit(const Line& line) override { AddLine(line.GetStartPoint(), line.GetEndPoint()); }
  void Visit(const Arc& visited) override {
    // The sweep in degrees is measured with the same number as the lengths.
    if (tolerance_ >=
        std::min({std::abs(visited.GetSweepAngle()), visited.GetRadius(), visited.GetLength()})) {
      return AddLine(visited.GetStartPoint(), visited.GetEndPoint());
    }
    Arc arc = visited;
    if (!ConnectTo(arc.GetStartPoint(), !adjustArcs_) && !MoveStart(arc, end_)) {
      end_ = arc.GetStartPoint();
      Flush();
    }
    end_ = arc.GetEndPoint();
    arc_ = arc;
  }
  void Visit(const PolyLine& polyline) override {
    const std::vector<Point>& points = polyline.GetPoints();
    ConnectTo(points.front(), false);
    PolyLine joined{end_};
    const auto add = [&](const Point& p) {
      if (!IsNear(joined.GetEndPoint(), p)) joined.AddPoint(p);
    };
    for (size_t i = 1; i + 1 < points.size(); ++i) add(points[i]);
    add(IsNear(target_, points.back()) ? target_ : points.back());
    Append(MakeAutoPointer<PolyLine>(joined));
  }
  void Visit(const Contour& nested) override {
    Contour joined = Joiner(tolerance_, false).Join(nested, end_, target_);
    if (joined.GetElements().empty()) return;
    ConnectTo(joined.GetStartPoint(), true);
    Append(MakeAutoPointer<Contour>(std::move(joined)));
  }

 private:
  bool IsNear(const Point& a, const Point& b) const {
    return SquaredDistance(a, b) <= tolerance_ * tolerance_;
  }

  void Append(const Contour::Element& element) {
    output_.AddGeometry(element);
    start_ = end_ = element->GetEndPoint();
    arc_.reset();
  }

  // Short ones are left out as long as they lead nowhere: many of them may make up a curve.
  void AddLine(const Point& start, const Point& end) {
    if (IsNear(start, end) && IsNear(end_, end)) return;
    ConnectTo(start, false);
    end_ = end;
    arc_.reset();
  }

  // Appends the piece that was held back.
  void Flush() {
    if (arc_) {
      if (arc_->GetLength() != 0) output_.AddGeometry(MakeAutoPointer<Arc>(*arc_));
    } else if (start_ != end_) {
      output_.AddGeometry(MakeAutoPointer<Line>(start_, end_));
    }
    start_ = end_;
    arc_.reset();
  }
  void FlushAndDrawLineTo(const Point& p) {
    Flush();
    end_ = p;
    Flush();
  }

  // Makes the chain end at p. False when it ends elsewhere within the tolerance, and p has to move.
  bool ConnectTo(const Point& p, bool mayAddShortLine) {
    if (p == end_) {
      Flush();
    } else if (!IsNear(end_, p)) {
      FlushAndDrawLineTo(p);
    } else if (arc_) {
      if (!adjustArcs_ && !mayAddShortLine) return Flush(), false;
      if (adjustArcs_ && MoveEnd(*arc_, p)) end_ = p;
      FlushAndDrawLineTo(p);
    } else {
      if (start_ == end_ && !mayAddShortLine) return false;
      end_ = p;
      Flush();
    }
    return true;
  }

  const double tolerance_;
  const bool adjustArcs_;
  Contour output_;
  Point target_;            // where the contour must end
  Point start_, end_;       // of the piece that is held back; equal when there is none
  std::optional<Arc> arc_;  // that piece, unless it is a line
};

}  // namespace

Contour CloseGaps(const Contour& contour, double tolerance, bool adjustArcs) {
  Contour cleaned = contour;
  RemoveEmptyElements(cleaned);
  if (cleaned.GetElements().empty()) return cleaned;
  Contour joined = Joiner(tolerance, adjustArcs).Join(cleaned, {}, {});
  if (joined.GetElements().empty()) {
    os::WriteDebugOutput(
        L"cadcam::kr2dContourGapCloser::CloseGaps:\tWarning: contour degenerated to zero: all segments were "
        L"smaller than specified tolerance, returning empty contour !!\n");
  } else if (!joined.IsValid(0)) {
    throw misc::krException(0, L"Contounr gap closing failed!");
  }
  return joined;
}

}  // namespace cadcam::kr2dContourGapCloser
