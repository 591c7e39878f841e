#include "cadcam/contours/splitbyline.h"

#include <algorithm>

#include "cadcam/geometry/krlineintersectors.h"
#include "cadcam/intersect/intersectarcandsegment.h"
#include "cadcam/spatial/sideofline.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

bool IsRightOfLine(const Line& line, const Point& p) {
  return GetSideOfLine(line.GetStartPoint(), line.GetEndPoint(), p) < 0;
}

Point GetMiddle(const Line& line) {
  return (line.GetStartPoint() + line.GetEndPoint()) * 0.5;
}
// Halfway to its chord: where the line touches the arc, the arc's own middle may lie on it.
Point GetMiddle(const Arc& arc) {
  const Point top = arc.GetPointAtAngle(arc.GetStartAngle() + arc.GetSweepAngle() * 0.5);
  return (top + GetMiddle(Line(arc.GetStartPoint(), arc.GetEndPoint()))) * 0.5;
}

// Appends a copy of the element to the list of the side where its middle lies.
template <class Element>
void AddBySide(const Element& element, const Line& cut, kr2dPieces& left, kr2dPieces& right) {
  (IsRightOfLine(cut, GetMiddle(element)) ? right : left).push_back(misc::MakeAutoPointer<Element>(element));
}

template <class Element>
bool IsNearEnd(const Element& element, const Point& p) {
  constexpr double kEndTolerance = 1e-6;
  return Distance(p, element.GetStartPoint()) <= kEndTolerance ||
         Distance(p, element.GetEndPoint()) <= kEndTolerance;
}

// The direction of p from the center, in [0, 360).
double GetAngle(const Arc& arc, const Point& p) {
  const Point direction = (p - arc.GetCenter()).Normalized();
  return Distance(direction, Point(1, 0)) <= 1e-12 ? 0 : mathdef::GetPolarAngleDeg(direction);
}

// How far the arc turns from its start to the angle, in degrees without sign. An angle beyond the arc counts
// as the nearer end: rounding leads there.
double GetTurn(const Arc& arc, double angle) {
  double turn = arc.IsClockwise() ? arc.GetStartAngle() - angle : angle - arc.GetStartAngle();
  mathdef::NormalizeAngle360(turn);
  const double whole = std::abs(arc.GetSweepAngle());
  if (turn <= whole) return turn;
  return turn - whole < 360 - turn ? whole : 0;
}

// The arc cut at inner points, in the order of travel.
std::vector<misc::krAutoPointer<Arc>> Cut(const Arc& arc, std::vector<Point> points) {
  std::sort(points.begin(), points.end(), [&](const Point& p, const Point& q) {
    return GetTurn(arc, GetAngle(arc, p)) < GetTurn(arc, GetAngle(arc, q));
  });
  std::vector<misc::krAutoPointer<Arc>> pieces = {misc::MakeAutoPointer<Arc>(arc)};
  for (const Point& p : points) {
    if (IsNearEnd(*pieces.back(), p)) continue;
    misc::krAutoPointer<Arc> first, second;
    SplitArcAtPoint(*pieces.back(), p, first, second);
    pieces.back() = first;
    pieces.push_back(second);
  }
  return pieces;
}

}  // namespace

void SplitArcAtPoint(const Arc& arc, const Point& p, misc::krAutoPointer<Arc>& first,
                     misc::krAutoPointer<Arc>& second) {
  if (Distance(p, arc.GetStartPoint()) <= 1e-12 || Distance(p, arc.GetEndPoint()) <= 1e-12) {
    throw misc::krException(0, L"Inner point is equal with start point or end point.");
  }
  const double angle = GetAngle(arc, p), sweep = arc.GetSweepAngle();
  const double firstSweep = std::copysign(GetTurn(arc, angle), sweep);
  const Point joint = arc.GetPointAtAngle(angle);
  const auto make = [&](double startAngle, double pieceSweep, const Point& start, const Point& end) {
    return misc::MakeAutoPointer<Arc>(arc.GetCenter(), arc.GetRadius(), startAngle, pieceSweep, start, end,
                                      Arc::kPartSlack);
  };
  const auto before = make(arc.GetStartAngle(), firstSweep, arc.GetStartPoint(), joint);
  second = make(angle, sweep - firstSweep, joint, arc.GetEndPoint());
  first = before;
}

bool SplitLineByLine(const Line& line, const Line& cut, kr2dPieces& left, kr2dPieces& right) {
  std::vector<Point> points;
  if (!IntersectLines2d(line, cut, points)) {
    if (points.size() == 2) return false;
    AddBySide(line, cut, left, right);
    return true;
  }
  if (IsNearEnd(line, points[0])) {
    AddBySide(line, cut, left, right);
    return true;
  }
  const bool startsRight = IsRightOfLine(cut, line.GetStartPoint());
  (startsRight ? right : left).push_back(misc::MakeAutoPointer<Line>(line.GetStartPoint(), points[0]));
  (startsRight ? left : right).push_back(misc::MakeAutoPointer<Line>(points[0], line.GetEndPoint()));
  return true;
}

void SplitArcByLine(const Arc& arc, const Line& cut, kr2dPieces& left, kr2dPieces& right) {
  std::vector<Point> crossings = IntersectArcAndSegment(arc, cut);
  std::erase_if(crossings, [&](const Point& p) { return IsNearEnd(arc, p); });
  std::vector<misc::krAutoPointer<Arc>> pieces = Cut(arc, crossings);
  if (pieces.size() == 3 && std::abs(arc.GetSweepAngle()) == 360) {
    // The circle's start is no place to cut: its last piece goes on with the first.
    pieces[0] = misc::MakeAutoPointer<Arc>(arc.GetCenter(), pieces[2]->GetStartPoint(),
                                           pieces[0]->GetEndPoint(), arc.IsClockwise());
    pieces.pop_back();
  }
  const auto isRight = [&](const auto& piece) { return IsRightOfLine(cut, GetMiddle(*piece)); };
  if (std::all_of(pieces.begin(), pieces.end(),
                  [&](const auto& p) { return isRight(p) == isRight(pieces[0]); })) {
    (isRight(pieces[0]) ? right : left).push_back(misc::MakeAutoPointer<Arc>(arc));
    return;
  }
  for (const auto& piece : pieces) (isRight(piece) ? right : left).push_back(piece);
}

}  // namespace cadcam
