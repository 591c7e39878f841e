/*
 * Measures and cuts lines and arcs that do not turn back in x or y, and removes from one curve the
 * stretches too close to another. Places on a curve are positions from 0 to 1 along its chord, not
 * along its length; Chord turns them into points. SubtractStretchesNear first tries two cheap
 * tests on the ends. Failing these, MeetOutline collects where the curve crosses the border of the
 * zone around the other, and the middle of each stretch between decides whether it goes.
 */
#include "cadcam/intersect/krmonotonecurve.h"

#include <algorithm>

#include "cadcam/intersect/krparameterintervals.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Turn = krMonotoneCurve::Turn;

// A curve seen from its chord.
struct Chord {
  explicit Chord(const krMonotoneCurve& own)
      : curve(own), way(own.end - own.start), squaredLength(way.SquaredLength()) {
    if (own.IsLine()) return;
    length = std::sqrt(squaredLength);
    toCenter = std::sqrt(std::max(0.0, own.radius * own.radius - squaredLength / 4));
  }

  Point GetPoint(double position) const {
    // Measured from the nearer end, so that 0 and 1 give exactly the end points.
    if (curve.IsLine())
      return position < 0.5 ? curve.start + way * position : curve.end - way * (1 - position);
    // The height of the arc above its chord: a difference that keeps its digits for flat arcs too.
    const double along = position - 0.5;
    const double here = std::sqrt(std::max(0.0, curve.radius * curve.radius - along * along * squaredLength));
    // Equals (here - toCenter) divided by the squared chord length, which the return statement
    // multiplies in again. For radius 5, chord 6 and position 0.5: 0.25 / (5 + 4) * 36 = 1, the
    // same as 5 - 4.
    const double height = position * (1 - position) / std::max(here + toCenter, 1e-300);
    return curve.start + way * position + Point(way.y, -way.x) * (curve.GetSign() * height * length);
  }

  const krMonotoneCurve& curve;
  const Point way;
  const double squaredLength;
  double length = 0, toCenter = 0;  // of an arc's chord, and from there
};

// The chord positions where a curve meets others; positions off the curve may be among them.
class Meetings {
 public:
  explicit Meetings(const Chord& chord) : chord_(chord), curve_(chord.curve) {}

  void MeetCircle(const Point& center, double radius) {
    if (!curve_.IsLine()) return MeetCircleWithArc(center, radius);
    const Point toCenter = center - curve_.start;
    // Both values carry the length of the chord as a factor, which saves a root. For way (10, 0),
    // a center at (5, 3) from the start and radius 5: reach 50, away 30, width 40, middle 50, so
    // the positions are 0.1 and 0.9.
    const double reach = radius * std::sqrt(chord_.squaredLength), away = chord_.way.Cross(toCenter);
    const double square = (reach - away) * (reach + away);
    if (square < 0) return;
    const double middle = chord_.way.Dot(toCenter), width = std::sqrt(square);
    positions_[count_++] = (middle - width) / chord_.squaredLength;
    positions_[count_++] = (middle + width) / chord_.squaredLength;
  }

  // The infinite line through a point.
  void MeetLine(const Point& p, const Point& unitDirection) {
    if (curve_.IsLine()) {
      const double slope = unitDirection.Cross(chord_.way);
      if (slope != 0) positions_[count_++] = unitDirection.Cross(p - curve_.start) / slope;
      return;
    }
    const Point toCenter = curve_.center - p;
    const double away = unitDirection.Cross(toCenter), square = curve_.radius * curve_.radius - away * away;
    if (square < 0) return;
    const Point foot = p + unitDirection * unitDirection.Dot(toCenter);
    AddPoint(foot + unitDirection * std::sqrt(square));
    AddPoint(foot - unitDirection * std::sqrt(square));
  }

  // Calls visit(from, to) for the stretches between the meetings, in order.
  template <class Visit>
  void ForEachStretch(const Visit& visit) {
    std::sort(positions_, positions_ + count_);
    double from = 0;
    for (int i = 0; i < count_; ++i) {
      // Drops positions outside the curve and repeated ones, and also NaN, which a chord without
      // length gives as 0 / 0. From -0.2, 0.3, 0.3 and 1.4 come the stretches 0 to 0.3 and 0.3 to
      // 1.
      if (!(positions_[i] > from) || positions_[i] >= 1) continue;
      visit(from, positions_[i]);
      from = positions_[i];
    }
    visit(from, 1.0);
  }

 private:
  // The factors keep their digits where both circles are much larger than the distance of their centers.
  void MeetCircleWithArc(const Point& center, double radius) {
    const Point between = center - curve_.center;
    const double r = curve_.radius, square = between.SquaredLength(), distance = std::sqrt(square);
    // Sixteen times the squared area of the triangle with both radii and the distance as sides;
    // negative if the circles do not meet. Radii 4 and 3 at distance 5 give 576, so the crossings
    // lie 24 / 10 = 2.4 beside the line of centers.
    const double product =
        (r - radius + distance) * (r + radius + distance) * (radius - r + distance) * (radius + r - distance);
    if (square == 0 || product < 0) return;
    const Point foot = curve_.center + between * (0.5 + (r - radius) * (r + radius) / (2 * square));
    const Point side = Point(-between.y, between.x) * (std::sqrt(product) / (2 * square));
    AddPoint(foot + side);
    AddPoint(foot - side);
  }

  void AddPoint(const Point& p) {
    // A point on the far side of the arc's circle may land between 0 and 1 as well. That merely
    // splits a stretch in two, and each part is judged by its own middle.
    positions_[count_++] = (p - curve_.start).Dot(chord_.way) / chord_.squaredLength;
  }

  const Chord& chord_;
  const krMonotoneCurve& curve_;
  // Four circles or lines with at most two positions each fill the array, so one object serves a
  // single call of MeetOutline.
  double positions_[8];  // of two circles and two sides
  int count_ = 0;
};

// The places at the distance from a curve lie on circles about its ends and along its sides.
void MeetOutline(const krMonotoneCurve& curve, double distance, Meetings& meetings) {
  meetings.MeetCircle(curve.start, distance);
  // A curve without length has no sides, and its circle is the whole outline.
  if (curve.start == curve.end) return;
  meetings.MeetCircle(curve.end, distance);
  if (!curve.IsLine()) {
    meetings.MeetCircle(curve.center, curve.radius + distance);
    if (curve.radius > distance) meetings.MeetCircle(curve.center, curve.radius - distance);
    return;
  }
  const Point normal = curve.GetLeftNormalAtStart(), direction(normal.y, -normal.x);
  meetings.MeetLine(curve.start + normal * distance, direction);
  meetings.MeetLine(curve.start - normal * distance, direction);
}

}  // namespace

krMonotoneCurve::krMonotoneCurve(const krLineOrArc& curve) {
  if (const auto* arc = std::get_if<kr2dArc<double>>(&curve)) {
    *this = krMonotoneCurve(*arc);
  } else {
    start = AsGeometry(curve).GetStartPoint();
    end = AsGeometry(curve).GetEndPoint();
  }
}

krLineOrArc krMonotoneCurve::ToLineOrArc() const {
  if (IsLine()) return kr2dLine<double>(start, end);
  return kr2dArc<double>(center, start, end, turn == Turn::Clockwise);
}

// The ends are opposite corners only because the curve runs one way in x and in y.
kr2dBoundingBox<double> krMonotoneCurve::GetBoundingBox() const {
  kr2dBoundingBox<double> box;
  box.SetFromCorners(start, end);
  return box;
}

Point krMonotoneCurve::GetPoint(double position) const {
  return Chord(*this).GetPoint(position);
}

// Ends that are not cut are kept bit for bit rather than computed. Positions on the part count
// along its own, shorter chord.
krMonotoneCurve krMonotoneCurve::GetPart(double from, double to) const {
  krMonotoneCurve part = *this;
  if (from > 0) part.start = GetPoint(from);
  if (to < 1) part.end = GetPoint(to);
  return part;
}

double krMonotoneCurve::GetX(double y) const {
  if (y == start.y) return start.x;
  if (y == end.y) return end.x;
  if (IsLine()) return (y - start.y) * (end.x - start.x) / (end.y - start.y) + start.x;
  const double width = std::sqrt(std::max(0.0, radius * radius - (y - center.y) * (y - center.y)));
  // The arc stays on one side of its center in x, and the mean of its ends tells which.
  return start.x + end.x > 2 * center.x ? center.x + width : center.x - width;
}

double krMonotoneCurve::GetSquaredDistance(const Point& p) const {
  if (IsLine()) {
    const Point direction = end - start, toPoint = p - start;
    const double along = direction.Dot(toPoint), whole = direction.SquaredLength();
    // Comes before the division because it also catches a line without length, where along and
    // whole are both 0.
    if (along <= 0) return toPoint.SquaredLength();
    if (along >= whole) return SquaredDistance(p, end);
    const double cross = direction.Cross(toPoint);
    return cross * cross / whole;
  }
  const Point fromCenter = p - center;
  if (!PassesDirection(fromCenter)) return std::min(SquaredDistance(p, start), SquaredDistance(p, end));
  const double gap = fromCenter.Length() - radius;
  return gap * gap;
}

// Tells whether the whole other curve keeps the distance from the full line or circle that this
// one is part of. For a line, the extremes along the normal lie at the ends of the other curve, or
// on an arc where it passes that direction: a center 10 above the line, radius 3 and an arc
// passing downwards give low = 7.
bool krMonotoneCurve::IsCarrierAwayFrom(const krMonotoneCurve& other, double distance) const {
  if (IsLine()) {
    const Point normal = GetChordNormal();
    const double atStart = normal.Dot(other.start - start), atEnd = normal.Dot(other.end - start);
    double low = std::min(atStart, atEnd), high = std::max(atStart, atEnd);
    if (!other.IsLine()) {
      const double atCenter = normal.Dot(other.center - start);
      if (other.PassesDirection(normal)) high = atCenter + other.radius;
      if (other.PassesDirection(-normal)) low = atCenter - other.radius;
    }
    return low >= distance || high <= -distance;
  }
  if (std::sqrt(other.GetSquaredDistance(center)) >= radius + distance) return true;
  double farthest =
      std::sqrt(std::max(SquaredDistance(center, other.start), SquaredDistance(center, other.end)));
  const Point between = other.center - center;
  // Seen from this center, the farthest point of the other circle lies beyond its own center; if
  // the arc does not pass there, an end is farthest.
  if (!other.IsLine() && other.PassesDirection(between)) farthest = between.Length() + other.radius;
  return farthest <= radius - distance;
}

void SubtractStretchesNear(const krMonotoneCurve& curve, const krMonotoneCurve& other, double distance,
                           std::vector<double>& positions) {
  const Chord chord(curve);
  // Mostly the distances at the ends decide. Along a line the square of a distance never falls below those at
  // the ends by more than a quarter of the squared length, and an arc leaves its chord by its height.
  const double atStart = other.GetSquaredDistance(curve.start), atEnd = other.GetSquaredDistance(curve.end);
  const double clear = distance + (curve.IsLine() ? 0 : curve.radius - chord.toCenter);
  if (std::min(atStart, atEnd) - chord.squaredLength / 4 >= clear * clear) return;
  constexpr double kLongestArc = 1.1108;  // in proportion to its chord
  // A point of the curve is no farther from the other than the distance at either end plus the way
  // from that end, so at most half of this sum. With 1 at both ends and a chord of 2 it is about
  // 4.22, and a distance of 3 removes the whole curve.
  if (std::sqrt(atStart) + std::sqrt(atEnd) + kLongestArc * std::sqrt(chord.squaredLength) < 2 * distance) {
    return positions.clear();
  }
  Meetings meetings(chord);
  MeetOutline(other, distance, meetings);
  meetings.ForEachStretch([&](double from, double to) {
    // Between two meetings the curve does not cross the outline, so one point speaks for the
    // stretch. One at exactly the distance stays.
    if (other.GetSquaredDistance(chord.GetPoint(0.5 * (from + to))) < distance * distance) {
      krContourArcFitterInternal::SubtractInterval(positions, from, to);
    }
  });
}

}  // namespace cadcam
