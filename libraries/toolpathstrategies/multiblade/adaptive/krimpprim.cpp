/*
 * Curves over a profile, given by a place a along it and an angle b around the axis, and evaluated
 * by length together with their derivatives. Arcs, lines and straight ways on a cone are the
 * single pieces; a sequence strings them together and passes each length on to the piece it falls
 * in. Trimming and reversing return new curves and leave the old ones alone, so curves can be
 * shared between paths.
 */
#include "toolpathstrategies/multiblade/adaptive/krimpprim.h"

#include <algorithm>
#include <cmath>

namespace RotConfSpace {
namespace {

// A shorter copy. Where there is nothing to cut off, the original would do as well, but nobody asks for that.
template <class Curve, class Data>
krImpPrimPtr MakeTrimmed(Data data, double length) {
  // A curve that loses its end is no longer terminal; kinds of data without that flag are left as
  // they are.
  if (length < data.length) {
    data.length = length;
    if constexpr (requires { data.isTerminal; }) data.isTerminal = false;
  }
  return std::make_shared<Curve>(data);
}

}  // namespace

krImpPrim::Place krImpPrimArc::Evaluate(double length) const {
  // A circle in a and in the length around the part, which the profile's radius r turns into an
  // angle. As r changes with a, the derivative of b has a second term with the profile's tangent;
  // on a cylinder just -sign * s / r remains.
  const double sign = data_.isPositive ? 1 : -1, radius = data_.radius;
  const double angle = data_.startAngle + sign * length / radius;
  const double s = std::sin(angle), c = std::cos(angle);
  const krContourElement profile = data_.profile->FindT(data_.a + radius * s);
  const double r = profile.x;
  return {data_.a + radius * s, data_.b + radius * c / r, sign * c,
          -sign * (profile.tangentX * radius * c * c + r * s) / (r * r)};
}

krImpPrimPtr krImpPrimArc::Trim(double length) const {
  return MakeTrimmed<krImpPrimArc>(data_, length);
}

krImpPrimPtr krImpPrimArc::Reverse() const {
  Data data = data_;
  // The start moves to the old end while the old sense is still known: a quarter from 0 up to pi /
  // 2 then begins at pi / 2 and runs down.
  data.startAngle += (data.isPositive ? 1 : -1) * data.length / data.radius;
  data.isPositive = !data.isPositive;
  return std::make_shared<krImpPrimArc>(data);
}

krImpPrimPtr krImpPrimLine::Create(const krCachedContour& profile, double aStart, double bStart, double aEnd,
                                   double bEnd) {
  const double da = aEnd - aStart, db = bEnd - bStart;
  // The angle counts with the radius halfway: 3 in a and 0.08 in b at radius 50 give a length of
  // 5. Lines without length return null, as their direction can't be worked out.
  const double length = std::hypot(da, db * profile.FindT((aStart + aEnd) / 2).x);
  if (!(length > 1e-12)) return {};
  return std::make_shared<krImpPrimLine>(Place{aStart, bStart, da / length, db / length}, length);
}

krImpPrim::Place krImpPrimLine::Evaluate(double length) const {
  return {start_.a + start_.da * length, start_.b + start_.db * length, start_.da, start_.db};
}

krImpPrimPtr krImpPrimLine::Trim(double length) const {
  return std::make_shared<krImpPrimLine>(start_, std::min(length, length_), isTerminal_ && length >= length_);
}

krImpPrimPtr krImpPrimLine::Reverse() const {
  const Place end = GetEnd();
  return std::make_shared<krImpPrimLine>(Place{end.a, end.b, -end.da, -end.db}, length_);
}

krImpPrim::Place krImpPrimConeGeodesic::Evaluate(double length) const {
  // The cone is unrolled into a plane with its apex at the origin, where the way is straight. The
  // distance from the apex gives a, the direction gives b: x = 30 and y = 40 are 50 from the apex.
  // The line must not pass through the origin, where the derivatives divide by zero.
  const double x = data_.x + data_.dx * length, y = data_.y + data_.dy * length, square = x * x + y * y;
  const double distance = std::sqrt(square);
  return {data_.aApex + data_.aScale * distance, data_.bStart + data_.bScale * std::atan2(y, x),
          data_.aScale * (x * data_.dx + y * data_.dy) / distance,
          data_.bScale * (x * data_.dy - y * data_.dx) / square};
}

krImpPrimPtr krImpPrimConeGeodesic::Trim(double length) const {
  return MakeTrimmed<krImpPrimConeGeodesic>(data_, length);
}

krImpPrimPtr krImpPrimConeGeodesic::Reverse() const {
  Data data = data_;
  data.x += data.dx * data.length;
  data.y += data.dy * data.length;
  data.dx = -data.dx;
  data.dy = -data.dy;
  data.isTerminal = false;
  return std::make_shared<krImpPrimConeGeodesic>(data);
}

// Sequences are taken apart into their pieces, so elements are single curves. Each stores the
// length up to its end: pieces of 2 and 3 get 2 and 5.
void krImpPrimSequence::Append(const krImpPrimPtr& curve) {
  if (!curve) return;
  if (const auto* sequence = dynamic_cast<const krImpPrimSequence*>(curve.get())) {
    for (const Element& element : sequence->elements_) Append(element.curve);
  } else {
    elements_.push_back({curve, (elements_.empty() ? 0 : elements_.back().end) + curve->GetLength()});
  }
}

krImpPrimPtr krImpPrimSequence::Create(const std::vector<krImpPrimPtr>& curves) {
  const auto sequence = std::make_shared<krImpPrimSequence>();
  for (const krImpPrimPtr& curve : curves) sequence->Append(curve);
  // Callers get null rather than an empty sequence, which couldn't be evaluated.
  return sequence->elements_.empty() ? nullptr : sequence;
}

std::vector<double> krImpPrimSequence::GetJoints() const {
  std::vector<double> joints;
  for (const Element& element : elements_) joints.push_back(element.end);
  // The last end is the end of the whole and no joint: ends at 2, 5 and 9 give 2 and 5.
  joints.pop_back();
  return joints;
}

krImpPrim::Place krImpPrimSequence::Evaluate(double length) const {
  // At a joint the earlier curve answers. Lengths beyond the end go to the last curve, which the
  // search leaves out for that reason. With ends at 2 and 5, a length of 4 is 2 into the second
  // curve.
  auto element = std::lower_bound(elements_.begin(), elements_.end() - 1, length,
                                  [](const Element& e, double value) { return e.end < value; });
  return element->curve->Evaluate(element == elements_.begin() ? length : length - std::prev(element)->end);
}

krImpPrimPtr krImpPrimSequence::Trim(double length) const {
  const auto sequence = std::make_shared<krImpPrimSequence>();
  double start = 0;
  for (const Element& element : elements_) {
    // The curve that reaches the length is shortened by what lies before it, and the rest is
    // dropped. A length beyond the end keeps all curves.
    if (element.end >= length) {
      sequence->Append(element.curve->Trim(length - start));
      break;
    }
    sequence->Append(element.curve);
    start = element.end;
  }
  return sequence;
}

krImpPrimPtr krImpPrimSequence::Reverse() const {
  const auto sequence = std::make_shared<krImpPrimSequence>();
  for (auto element = elements_.rbegin(); element != elements_.rend(); ++element)
    sequence->Append(element->curve->Reverse());
  return sequence;
}

}  // namespace RotConfSpace
