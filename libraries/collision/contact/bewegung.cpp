#include "collision/contact/bewegung.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "collision/contact/solvers.h"

namespace prof {

namespace {

constexpr double kTouch = 1e-8;  // mm; closer than this the normal may be rounding
constexpr double kNever = std::numeric_limits<double>::infinity();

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

// The element lies behind a plane with the contact's normal. Whatever it does, it can't touch before it has
// pushed this plane over the distance. How far it has pushed it after a step, its support point tells. In
// between, no point's speed along the normal falls faster than the bend allows: the push plus half the bend
// times the squared time is a convex function, and below its chord.
double Bewegung::GetSafeStep(const Kontakt& kontakt, double t, double range, const Werkzeug& element) const {
  const Vektor& normal = kontakt.normale;
  const double distance = kontakt.abstand, sense = range < 0 ? -1 : 1;
  if (angle_ == 0) {
    const double speed = sense * normal.Dot(way_);
    return speed > 0 ? distance / speed : kNever;
  }
  const auto reachAt = [&](double time) {
    const Vektor axis = GetAxis(time);
    return element.Reichweite({normal.Dot(axis), normal.Cross(axis).Length()});
  };
  const double reach = reachAt(t);
  const double bend = angle_ * angle_ * element.GetHuellradius() * normal.Cross(pivot_).Length();
  double trial = std::min(std::abs(range), std::sqrt(8 * distance / bend)), safe = 0;
  for (int i = 0; i < 3; ++i) {
    const double push = sense * trial * normal.Dot(way_) + reachAt(t + sense * trial) - reach;
    const double slope = push / trial + bend * trial / 2;  // of the chord
    const double discriminant = slope * slope - 2 * bend * distance;
    const double step =
        slope > 0 && discriminant >= 0 ? 2 * distance / (slope + std::sqrt(discriminant)) : kNever;
    if (step >= trial) return std::max(safe, trial < std::abs(range) ? trial : kNever);
    safe = std::max(safe, step);
    trial = 1.5 * safe;
  }
  return safe;
}

std::optional<Bewegung::Intervall> Bewegung::KollisionsIntervall(const Werkzeug& element, Simplex& simplex,
                                                                 double from, double to) const {
  struct Moment {
    double t;
    Kontakt kontakt;
    bool IsFree() const { return kontakt.abstand > kTouch; }
  };
  const auto at = [&](double t) { return Moment{t, simplex.AbstandWerkzeug(TippunktBei(t), element)}; };
  // Steps towards a contact never pass it, so that it is met from outside.
  const auto approach = [&](Moment moment, double end, double sense) -> std::optional<double> {
    while (moment.IsFree()) {
      const double next = moment.t + sense * GetSafeStep(moment.kontakt, moment.t, end - moment.t, element);
      if (next == moment.t) break;  // on a way so long that its digits end before the touch
      if (!((end - next) * sense >= 0)) return std::nullopt;
      moment = at(next);
    }
    return moment.t;
  };

  const Moment last = at(to);
  double end = to;
  if (last.IsFree()) {
    end -= GetSafeStep(last.kontakt, to, from - to, element);
    if (!(end >= from)) return std::nullopt;
  }
  const std::optional<double> first = approach(at(from), end, 1);
  if (!last.IsFree()) return Intervall(first.value_or(to), to);
  if (!first) return std::nullopt;
  return Intervall(*first, approach(at(end), *first, -1).value_or(*first));
}

std::vector<double> Bewegung::HoehenDurchgaenge(const Vektor& point, double height, double from,
                                                double to) const {
  const auto heightAt = [&](double t) { return GetAxis(t).Dot(point - start_ - way_ * t) - height; };
  const auto slopeAt = [&](double t) {
    const Vektor axis = GetAxis(t);
    return angle_ * pivot_.Cross(axis).Dot(point - start_ - way_ * t) - axis.Dot(way_);
  };
  const double farthest =
      std::max(Distance(point, start_ + way_ * from), Distance(point, start_ + way_ * to));
  const double bend = angle_ * (angle_ * farthest + 2 * way_.Length());  // no second derivative is larger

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
