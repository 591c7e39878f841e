// Lines and arcs that lie in the box that their ends span, in the form that offsetting works on.
//
// Everything is answered without an angle. A place on the curve is a chord position: how far along the chord
// it lies, from 0 at the start to 1 at the end.
#pragma once

#include <vector>

#include "cadcam/geometry/krscalecalculator.h"
#include "cadcam/measure/krlineorarc.h"

namespace cadcam {

// Loops over fewer curves are done before other threads have woken up.
inline constexpr size_t kParallelCount = 20'000;

struct KR_EXPORT krMonotoneCurve {
  using Point = krTPoint2d<double>;
  enum class Turn : int8_t { Clockwise = -1, None = 0, CounterClockwise = 1 };

  Point start, end;
  Point center;  // of an arc, and so are the others
  double radius = 0;
  Turn turn = Turn::None;

  krMonotoneCurve() = default;
  krMonotoneCurve(const Point& from, const Point& to) : start(from), end(to) {}
  krMonotoneCurve(const Point& from, const Point& to, const Point& arcCenter, double arcRadius, Turn arcTurn)
      : start(from), end(to), center(arcCenter), radius(arcRadius), turn(arcTurn) {}
  explicit krMonotoneCurve(const kr2dArc<double>& arc)
      : krMonotoneCurve(arc.GetStartPoint(), arc.GetEndPoint(), arc.GetCenter(), arc.GetRadius(),
                        arc.IsClockwise() ? Turn::Clockwise : Turn::CounterClockwise) {}
  explicit krMonotoneCurve(const krLineOrArc& curve);

  krLineOrArc ToLineOrArc() const;

  bool IsLine() const { return turn == Turn::None; }
  double GetSign() const { return static_cast<double>(turn); }
  krMonotoneCurve GetReversed() const {
    return {end, start, center, radius, static_cast<Turn>(-static_cast<int8_t>(turn))};
  }
  kr2dBoundingBox<double> GetBoundingBox() const;
  double GetChordLength() const { return Distance(start, end); }
  Point GetPoint(double position) const;
  krMonotoneCurve GetPart(double from, double to) const;
  // Where the curve reaches a height between those of its ends, which differ.
  double GetX(double y) const;

  // Of length 1, to the left of the direction of travel. A line has a length.
  Point GetLeftNormalAtStart() const { return GetLeftNormal(start); }
  Point GetLeftNormalAtEnd() const { return GetLeftNormal(end); }

  double GetSquaredDistance(const Point& p) const;
  // Whether the whole other curve keeps the distance from the line or circle on which this one lies.
  bool IsCarrierAwayFrom(const krMonotoneCurve& other, double distance) const;
  // The largest coordinate, for an arc that of the whole circle.
  double GetScale() const {
    return IsLine() ? std::max(GetLargestCoordinate(start), GetLargestCoordinate(end))
                    : GetLargestCoordinate(center) + radius;
  }

 private:
  // Whether an arc passes the point of its circle in that direction.
  bool PassesDirection(const Point& direction) const {
    return (start - center).Cross(direction) * GetSign() >= 0 &&
           direction.Cross(end - center) * GetSign() >= 0;
  }
  Point GetChordNormal() const {
    const Point chord = end - start;
    return Point(-chord.y, chord.x) / chord.Length();
  }
  Point GetLeftNormal(const Point& p) const {
    if (IsLine()) return GetChordNormal();
    const Point normal = (center - p) * GetSign();
    return normal / normal.Length();
  }
};

// Takes the stretches of the curve that come closer than the distance to the other one out of a set of
// intervals (krparameterintervals.h) of its chord positions.
KR_EXPORT void SubtractStretchesNear(const krMonotoneCurve& curve, const krMonotoneCurve& other,
                                     double distance, std::vector<double>& positions);

}  // namespace cadcam
