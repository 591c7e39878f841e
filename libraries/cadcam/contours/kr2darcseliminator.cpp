/*
 * Builds a new contour in which lines along the tangents stand in for arcs. An Eliminator made for
 * each call gathers the output: Add redraws lines and sends arcs to AddArc, which raises, keeps
 * the arc, splits it or has AddCorner draw the tangents. The parts of a split arc go through Add
 * again, so the limit is applied to each of them.
 */
#include "cadcam/contours/kr2darcseliminator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/geometry/krvisitwith.h"
#include "cadcam/measure/getsubgeometry.h"
#include "mathdef/krangles.h"
#include "misc/krcadcamexception.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;

// The tangents of an arc that turns by 180 degrees, give or take this much, count as parallel.
constexpr double kParallelAngle = 1e-9;

// How long the tangents are from the ends of the arc to their meeting point.
double GetTangentLength(const Arc& arc) {
  const double sweep = std::abs(arc.GetSweepAngle());
  if (std::abs(sweep - 180) <= kParallelAngle) return std::numeric_limits<double>::infinity();
  // Half the chord is r * sin(sweep / 2) and the tangent r * tan(sweep / 2), hence the division: a
  // quarter circle of radius 1 gives 0.7071 / 0.7071 = 1.
  return std::abs(Distance(arc.GetStartPoint(), arc.GetEndPoint()) * 0.5 / mathdef::CosDeg(sweep * 0.5));
}

class Eliminator {
 public:
  Eliminator(double limit, bool keepArcs) : limit_(limit), keepsArcs_(keepArcs) {}

  void Add(const kr2dContour<double>::Element& element) {
    VisitWith(*element,
              krOverloaded{[&](const Line& line) { AddLine(line.GetStartPoint(), line.GetEndPoint()); },
                           [&](const Arc& arc) { AddArc(arc, element); }, [](const auto&) {}});
  }
  kr2dContour<double> result;

 private:
  void AddLine(const Point& start, const Point& end) {
    result.AddGeometry(misc::MakeAutoPointer<Line>(start, end));
  }
  void AddArc(const Arc& arc, const kr2dContour<double>::Element& element);
  void AddCorner(const Arc& arc);

  const double limit_;
  const bool keepsArcs_;
};

void Eliminator::AddArc(const Arc& arc, const kr2dContour<double>::Element& element) {
  const bool needsRounding = GetTangentLength(arc) > limit_;
  if (needsRounding && limit_ == kr2dArcsEliminator::kNoLimit) {
    throw misc::krException(0, L"Parallel lines with no extension limit found");
  }
  const double sweep = std::abs(arc.GetSweepAngle());
  if (needsRounding && keepsArcs_) {
    result.AddGeometry(element);
  } else if (sweep > 180 + kParallelAngle) {
    // The tangents would meet behind the arc.
    const int count = static_cast<int>(std::ceil(sweep / 90));
    // Parts turn by 90 degrees at most, so they are not split again: 200 degrees become three
    // parts of about 66.7.
    for (int i = 0; i < count; ++i) {
      Add(intersect::GetSubGeometry(arc, static_cast<double>(i) / count, static_cast<double>(i + 1) / count));
    }
  } else {
    AddCorner(arc);
  }
}

void Eliminator::AddCorner(const Arc& arc) {
  const Point start = arc.GetStartPoint(), end = arc.GetEndPoint(), center = arc.GetCenter();
  const double side = arc.IsClockwise() ? -1 : 1;
  const Point toStart = (start - center).Normalized(), toEnd = (end - center).Normalized();
  const Point leaving = Point(-toStart.y, toStart.x) * side, arriving = Point(-toEnd.y, toEnd.x) * side;
  const double full = GetTangentLength(arc), length = std::min(full, limit_);
  // For a counterclockwise arc around the origin from (1, 0) to (0, 1) the full length is 1 and
  // both points are the corner (1, 1). A limit of 0.5 gives (1, 0.5) and (0.5, 1), joined by an
  // arc of radius 0.5 around (0.5, 0.5).
  const Point first = start + leaving * length, second = end - arriving * length;
  AddLine(start, first);
  if (full > limit_) {
    // It turns as the replaced arc does, so its radii are parallel to that one's.
    const double radius =
        Distance(first, second) * 0.5 / mathdef::SinDeg(std::abs(arc.GetSweepAngle()) * 0.5);
    result.AddGeometry(misc::MakeAutoPointer<Arc>(first - toStart * radius, radius, arc.GetStartAngle(),
                                                  arc.GetSweepAngle(), first, second));
  }
  // Points that differ just by rounding count as one corner, and going on from the first leaves no
  // gap.
  AddLine(Distance(first, second) <= 1e-12 ? first : second, end);
}

}  // namespace

kr2dContour<double> kr2dArcsEliminator::EliminateArcs(const kr2dContour<double>& contour,
                                                      bool keepArcsNeedingRounding) const {
  Eliminator eliminator(limit_, keepArcsNeedingRounding);
  for (const auto& element : contour.GetElements()) eliminator.Add(element);
  // A plain return would copy the contour, since a member is not moved implicitly.
  return std::move(eliminator.result);
}

}  // namespace cadcam
