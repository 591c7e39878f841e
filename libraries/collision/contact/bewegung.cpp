#include "collision/contact/bewegung.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "collision/contact/solvers.h"

namespace prof {

namespace {

constexpr double kTouch = 1e-8;  // mm; closer than this the normal may be rounding
constexpr double kNever = std::numeric_limits<double>::infinity();

// The smallest positive root of speed * t + curvature * t^2 = distance.
double solveWay(double speed, double curvature, double distance) {
  const double root = std::sqrt(speed * speed + 4 * curvature * distance);
  const double divisor = speed + root;
  if (speed > 0) return 2 * distance / divisor;
  return curvature > 0 ? (root - speed) / (2 * curvature) : kNever;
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

// The element lies behind a plane with the contact's normal. Whatever it does, it can't touch before it has
// pushed this plane over the distance. How fast it does so now follows from its reach in the direction in
// which turning moves its points along the normal; and no point's speed along the normal changes faster than
// that of the farthest one.
double Bewegung::GetSafeStep(const Kontakt& kontakt, const Tippunkt& tip, const Werkzeug& element,
                             double sense) const {
  const double distance = kontakt.abstand, radius = element.GetHuellradius();
  const double forward = sense * kontakt.normale.Dot(way_);
  const Vektor lever = richtungInWerkzeug(tip, kontakt.normale.Cross(pivot_)) * sense;
  const double speed = forward + angle_ * element.Reichweite({lever.z, vecLen2(lever)});
  const double curvature = 0.5 * angle_ * angle_ * radius * lever.Length();
  return std::max(solveWay(speed, curvature, distance), solveWay(forward + angle_ * radius, 0, distance));
}

std::optional<Bewegung::Intervall> Bewegung::KollisionsIntervall(const Werkzeug& element, Simplex& simplex,
                                                                 double from, double to) const {
  struct Moment {
    double t;
    Tippunkt tip;
    Kontakt kontakt;
    bool IsFree() const { return kontakt.abstand > kTouch; }
  };
  const auto at = [&](double t) {
    const Tippunkt tip = TippunktBei(t);
    return Moment{t, tip, simplex.AbstandWerkzeug(tip, element)};
  };
  // Steps towards a contact never pass it, so that it is met from outside.
  const auto approach = [&](Moment moment, double end, double sense) -> std::optional<double> {
    while (moment.IsFree()) {
      const double next = moment.t + sense * GetSafeStep(moment.kontakt, moment.tip, element, sense);
      if (!((end - next) * sense >= 0)) return std::nullopt;
      moment = at(next);
    }
    return moment.t;
  };

  const Moment last = at(to);
  double end = to;
  if (last.IsFree()) {
    end -= GetSafeStep(last.kontakt, last.tip, element, -1);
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
