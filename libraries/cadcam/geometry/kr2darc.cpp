#include "cadcam/geometry/kr2darc.h"

#include "mathdef/krangles.h"
#include "misc/krrangeexception.h"

namespace cadcam {
namespace {

template <class T>
void RequireRange(T minimum, T maximum, T value) {
  if (!(minimum <= value && value <= maximum)) throw misc::krRangeException<T>(minimum, maximum, value);
}

// How far given end points may lie from the arc.
template <class T>
T GetEndTolerance(const kr2dArc<T>& arc, const krTPoint2d<T>& start, const krTPoint2d<T>& end) {
  return (arc.GetCenter().Length() + start.Length() + end.Length() + 2 * arc.GetRadius() + 1) *
         (std::is_same_v<T, float> ? T(1e-6) : T(1e-12));
}

template <class T>
T GetPolarAngle(const krTPoint2d<T>& direction) {
  return static_cast<T>(mathdef::GetPolarAngleDeg(krTPoint2d<double>(direction.x, direction.y)));
}

template <class T>
T GetSweep(T from, T to, bool clockwise) {
  const T sweep = to - from;
  if (clockwise == (sweep < 0)) return sweep;
  return sweep < 0 ? sweep + 360 : sweep - 360;
}

}  // namespace

template <class T>
kr2dArc<T>::kr2dArc(const Point& center, T radius, T startAngle, T sweepAngle) {
  Set(center, radius, startAngle, sweepAngle);
}

template <class T>
kr2dArc<T>::kr2dArc(const Point& center, const Point& start, const Point& end, bool clockwise) {
  const T toStart = Distance(center, start), toEnd = Distance(center, end);
  const T startAngle = GetPolarAngle(start - center);
  SetCircle(center, (toStart + toEnd) / 2, startAngle,
            GetSweep(startAngle, GetPolarAngle(end - center), clockwise));
  const T tolerance = GetEndTolerance(*this, start, end);
  if (!(std::abs(toStart - radius_) <= tolerance && std::abs(toEnd - radius_) <= tolerance)) {
    throw misc::krException(
        0, L"Provided start/end points to Arc constructor are in different distance from center.");
  }
  start_ = start;
  end_ = end;
}

template <class T>
kr2dArc<T>::kr2dArc(const Point& center, T radius, T startAngle, T sweepAngle, const Point& start,
                    const Point& end, T slack) {
  Set(center, radius, startAngle, sweepAngle);
  const T tolerance = slack * GetEndTolerance(*this, start, end);
  if (!(Distance(start_, start) <= tolerance && Distance(end_, end) <= tolerance)) {
    const misc::krstring type = std::is_same_v<T, float> ? L"<float>" : L"<double>";
    throw misc::krException(
        0, L"cadcam::kr2dArc" + type + L"::kr2dArc: Arc end points are in conflict with other data.");
  }
  start_ = start;
  end_ = end;
}

template <class T>
void kr2dArc<T>::SetCircle(const Point& center, T radius, T startAngle, T sweepAngle) {
  RequireRange<T>(0, kEmptyBoxLimit<T>, radius);
  RequireRange<T>(0, 360, startAngle);
  RequireRange<T>(-360, 360, sweepAngle);
  center_ = center;
  radius_ = radius;
  startAngle_ = startAngle;
  sweep_ = sweepAngle;
  isReversed_ = false;
}

template <class T>
void kr2dArc<T>::Set(const Point& center, T radius, T startAngle, T sweepAngle) {
  SetCircle(center, radius, startAngle, sweepAngle);
  start_ = GetPointAtAngle(startAngle);
  end_ = std::abs(sweepAngle) == 360 ? start_ : GetPointAtAngle(startAngle + sweepAngle);
}

template <class T>
void kr2dArc<T>::SetSweepAngle(T sweepAngle) {
  Set(center_, radius_, GetStartAngle(), sweepAngle);
}

template <class T>
T kr2dArc<T>::GetStartAngle() const {
  if (!isReversed_) return startAngle_;
  T angle = startAngle_ + sweep_;
  mathdef::NormalizeAngle360(angle);
  return angle;
}

template <class T>
auto kr2dArc<T>::GetPointAtAngle(T degrees) const -> Point {
  return center_ + Point(mathdef::CosDeg(degrees), mathdef::SinDeg(degrees)) * radius_;
}

template <class T>
auto kr2dArc<T>::GetBoundingBox() const -> Box {
  Box box;
  box.SetFromCorners(start_, end_);
  const T low = std::min(startAngle_, startAngle_ + sweep_),
          high = std::max(startAngle_, startAngle_ + sweep_);
  for (T angle = -360; angle <= 720; angle += 90) {
    if (low < angle && angle < high) box.Extend(GetPointAtAngle(angle));
  }
  return box;
}

template <class T>
T kr2dArc<T>::GetLength() const {
  return std::abs(sweep_) * radius_ * T(mathdef::kDegToRad);
}

template <class T>
void kr2dArc<T>::Reverse() {
  isReversed_ = !isReversed_;
  std::swap(start_, end_);
}

template class kr2dArc<double>;
template class kr2dArc<float>;

}  // namespace cadcam
