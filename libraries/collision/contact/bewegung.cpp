#include "collision/contact/bewegung.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "collision/contact/solvers.h"

namespace prof {

namespace {

constexpr double kNever = std::numeric_limits<double>::infinity();

// How far a motion may go, at most over the range, before a push that grows from 0 can have reached the
// distance; infinity stands for all of the range. The bend limits how fast the push's speed falls: the push
// plus half the bend times the squared step is a convex function of the step, and below its chord.
template <class Push>
double findStep(const Push& pushAfter, double bend, double distance, double range) {
  double trial = bend > 0 ? std::min(range, std::sqrt(8 * distance / bend)) : range, safe = 0;
  for (int i = 0; i < 3; ++i) {
    const double slope = pushAfter(trial) / trial + bend * trial / 2;  // of the chord
    const double discriminant = slope * slope - 2 * bend * distance;
    const double step =
        slope > 0 && discriminant >= 0 ? 2 * distance / (slope + std::sqrt(discriminant)) : kNever;
    if (step >= trial) return trial < range ? std::max(safe, trial) : kNever;
    safe = std::max(safe, step);
    trial = 1.5 * safe;
  }
  return safe;
}

}  // namespace

Bewegung::Bewegung(const Vektor& start, const Vektor& startAxis, const Vektor& end, const Vektor& endAxis)
    : start_(start), way_(end - start), axis_(startAxis) {
  const Vektor cross = startAxis.Cross(endAxis);
  const double sine = cross.Length(), cosine = startAxis.Dot(endAxis);
  angle_ = std::atan2(sine, cosine);
  pivot_ = sine > 0 ? cross / sine : cadcam::GetPerpendicular(startAxis);
  turned_ = pivot_.Cross(axis_);
}

Vektor Bewegung::GetAxis(double t) const {
  return axis_ * std::cos(angle_ * t) + turned_ * std::sin(angle_ * t);
}

Tippunkt Bewegung::TippunktBei(double t) const {
  return {start_ + way_ * t, GetAxis(t)};
}

double Bewegung::GetReach(const Vektor& normal, double t, const Werkzeug& element) const {
  const Vektor axis = GetAxis(t);
  return element.Reichweite({normal.Dot(axis), normal.Cross(axis).Length()});
}

double Bewegung::GetNearest(const Vektor& normal, double t, double step, Ecken corners) const {
  const Vektor along = pivot_ * pivot_.Dot(normal);
  const double turn = step * angle_;
  const Vektor turned = along + (normal - along) * std::cos(turn) + pivot_.Cross(normal) * std::sin(turn);
  const Vektor origin = start_ + way_ * (t + step);
  double nearest = -HUGE_VAL;
  for (const Vektor& corner : corners) nearest = std::max(nearest, turned.Dot(origin - corner));
  return nearest;
}

// The push is the growth of the element's reach along the normal, and of the way. Seen from the element the
// normal turns, and what a point of it reaches changes as the normal's part across the pivot does: its second
// derivative is at most the squared angle times that part and the point's distance. The reach is the largest
// of these, and bends down no faster than they do.
double Bewegung::GetStepToStandingPlane(const Vektor& normal, double t, double range, const Werkzeug& element,
                                        double distance, double reach) const {
  const double sense = range < 0 ? -1 : 1, tilt = pivot_.Cross(normal).Length();
  const auto push = [&](double step) {
    return sense * step * normal.Dot(way_) + GetReach(normal, t + sense * step, element) - reach;
  };
  return findStep(push, angle_ * angle_ * element.GetHuellradius() * tilt, distance, std::abs(range));
}

// The push is how far the nearest corner comes towards the plane. The second derivative of a corner's height
// above it has two parts: the turn of the normal, times the corner's lever about the pivot, which grows with
// the way across it; and twice the normal's speed times that of the way across the pivot.
double Bewegung::GetStepToMovingPlane(const Vektor& normal, double t, double range, Ecken corners,
                                      double distance, double nearest) const {
  const double sense = range < 0 ? -1 : 1, tilt = pivot_.Cross(normal).Length();
  const double slip = way_.Cross(pivot_).Length();
  double lever = 0;
  for (const Vektor& corner : corners) {
    lever = std::max(lever, (corner - start_ - way_ * t).Cross(pivot_).Length());
  }
  lever += slip * std::abs(range);
  const auto push = [&](double step) { return GetNearest(normal, t, sense * step, corners) - nearest; };
  return findStep(push, angle_ * tilt * (angle_ * lever + 2 * slip), distance, std::abs(range));
}

// A plane with the contact's normal separates the element from the piece of the mesh. Either it stands still
// and the element has to push it over the distance, or it moves with the element and meets the piece's
// corners. The one serves for large pieces, the other for those under a face that only its far rim pushes
// away.
double Bewegung::GetSafeStep(const Kontakt& kontakt, double t, double range, const Werkzeug& element,
                             Ecken corners) const {
  const Vektor& normal = kontakt.normale;
  if (angle_ == 0) {
    const double speed = (range < 0 ? -1 : 1) * normal.Dot(way_);
    return speed > 0 ? kontakt.abstand / speed : kNever;
  }
  const double anyway = kontakt.abstand / (way_.Length() + angle_ * element.GetHuellradius());
  if (anyway > std::abs(range)) return kNever;
  const double reach = GetReach(normal, t, element), nearest = GetNearest(normal, t, 0, corners);
  // Of bodies that all but touch the normal may be rounding, and the plane leaves less room than there is.
  const double distance = -nearest - reach;
  if (distance < kontakt.abstand / 2) return anyway;
  const double standing = GetStepToStandingPlane(normal, t, range, element, distance, reach);
  if (standing == kNever) return standing;
  return std::max(standing, GetStepToMovingPlane(normal, t, range, corners, distance, nearest));
}

std::optional<Bewegung::Intervall> Bewegung::KollisionsIntervall(const Werkzeug& element, Simplex& simplex,
                                                                 double from, double to) const {
  struct Moment {
    double t;
    Kontakt kontakt;
    bool IsFree(double touch = kTouch) const { return kontakt.abstand > touch; }
  };
  const auto at = [&](double t) { return Moment{t, simplex.AbstandWerkzeug(TippunktBei(t), element)}; };
  // Steps towards a contact never pass it, so that it is met from outside. Beside a face that is hardly
  // farther away than it is known they are so short that a long way would never end: what stays that near
  // touches.
  const auto approach = [&](Moment moment, double end, double sense) -> std::optional<double> {
    constexpr int kManySteps = 100;
    for (int steps = 0; moment.IsFree(kTouch * std::max(1, steps - kManySteps)); ++steps) {
      const double next = moment.t + sense * GetSafeStep(moment.kontakt, moment.t, end - moment.t, element,
                                                         simplex.GetEcken());
      if (next == moment.t) break;  // on a way so long that its digits end before the touch
      if (!((end - next) * sense >= 0)) return std::nullopt;
      moment = at(next);
    }
    return moment.t;
  };

  const Moment last = at(to);
  double end = to;
  if (last.IsFree()) {
    end -= GetSafeStep(last.kontakt, to, from - to, element, simplex.GetEcken());
    if (!(end >= from)) return std::nullopt;
  }
  const std::optional<double> first = approach(at(from), end, 1);
  if (!last.IsFree()) return Intervall(first.value_or(to), to);
  if (!first) return std::nullopt;
  return Intervall(*first, approach(at(end), *first, -1).value_or(*first));
}

// What lies along the pivot takes no part in the turn.
double Bewegung::GetLargestBend(const Vektor& point, double from, double to) const {
  const auto leverAt = [&](double t) { return (point - start_ - way_ * t).Cross(pivot_).Length(); };
  return angle_ * (angle_ * std::max(leverAt(from), leverAt(to)) + 2 * way_.Cross(pivot_).Length());
}

double Bewegung::GetBiegung(const Vektor& point, double from, double to) const {
  return GetLargestBend(point, from, to) * (to - from) * (to - from) / 8;
}

std::vector<double> Bewegung::HoehenDurchgaenge(const Vektor& point, double height, double from,
                                                double to) const {
  const auto heightAt = [&](double t) { return GetAxis(t).Dot(point - start_ - way_ * t) - height; };
  const auto slopeAt = [&](double t) {
    const Vektor axis = GetAxis(t);
    return angle_ * pivot_.Cross(axis).Dot(point - start_ - way_ * t) - axis.Dot(way_);
  };
  const double bend = GetLargestBend(point, from, to);

  std::vector<double> crossings;
  const auto search = [&](const auto& self, double low, double atLow, double high, double atHigh) -> void {
    const double half = (high - low) / 2, middle = low + half;
    const double slope = std::abs(slopeAt(middle));
    if (slope > bend * half) {
      if ((atLow < 0) != (atHigh < 0)) {
        crossings.push_back(pegasus(heightAt, low, atLow, high, atHigh, 1e-12, 1e-12));
      }
      return;
    }
    const double atMiddle = heightAt(middle), change = (slope + bend * half / 2) * half;
    if (std::abs(atMiddle) > change || std::abs(atMiddle) + change < kLaenge) return;
    self(self, low, atLow, middle, atMiddle);
    self(self, middle, atMiddle, high, atHigh);
  };
  search(search, from, heightAt(from), to, heightAt(to));
  return crossings;
}

}  // namespace prof
