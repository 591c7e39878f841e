/*
 * Finds when a piece with one to three corners touches the wall of a hollow tool during a motion.
 * The times at which it touches the outer element are found first, then those at which it lies
 * wholly in the bore are cut out. The motion is broken up beforehand, so that within a part no
 * corner passes the plane of a face and the axis turns little; the search in the bore depends on
 * the former. A part that still gives a doubtful answer is halved until it is clear or very short.
 * The parts are handled in ascending time, which joining the results requires.
 */
#include "collision/contact/hohlwerkzeug.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "collision/contact/dreieck.h"
#include "collision/contact/fehler.h"
#include "collision/contact/kante.h"
#include "collision/contact/kreisscheibe.h"
#include "collision/contact/punkt.h"

namespace prof {

namespace {

using Intervall = Bewegung::Intervall;
constexpr double kShortest = 1e-7;  // of an interval
// Along a straight way a piece touches only once and lies in the bore only once. A small turn comes so close
// to that that breaks of less than a thousandth of a millimetre remain.
constexpr double kTurn = 0.05;

const Werkzeug_irreg& asPart(const Werkzeug& element) {
  const auto* part = dynamic_cast<const Werkzeug_irreg*>(&element);
  // The height must be positive and at least one end must have a width, so a cone with a point
  // passes. The negated comparison of the height also refuses NaN.
  if (!part || !(part->GetOben().z - part->GetUnten().z >= kLaenge) ||
      !(std::max(part->GetUnten().r, part->GetOben().r) >= kLaenge)) {
    throw NichtAlsHohlWerkzeugTeilMoeglichFehler();
  }
  return *part;
}

std::unique_ptr<Simplex> makeSimplex(Ecken corners) {
  if (corners.size() == 1) return std::make_unique<Punkt>(corners[0]);
  if (corners.size() == 2) return std::make_unique<Kante>(corners[0], corners[1]);
  return std::make_unique<Dreieck>(corners[0], corners[1], corners[2]);
}

double getLength(const Intervall& range) {
  return range.second - range.first;
}

// Calls visit(a, b) for each edge between the corners.
template <class Visit>
void forEachEdge(size_t corners, const Visit& visit) {
  for (size_t b = 1; b < corners; ++b) {
    for (size_t a = 0; a < b; ++a) visit(a, b);
  }
}

}  // namespace

HohlWerkzeug::HohlWerkzeug(const Werkzeug& outer, const Werkzeug& inner)
    : outer_(asPart(outer)), inner_(asPart(inner)) {
  const auto fits = [](Profilpunkt inside, Profilpunkt outside) {
    return std::abs(inside.z - outside.z) <= kLaenge && inside.r <= outside.r + kLaenge;
  };
  if (!fits(inner_.GetUnten(), outer_.GetUnten()) || !fits(inner_.GetOben(), outer_.GetOben())) {
    throw HohlWerkzeugFehler();
  }
}

double HohlWerkzeug::GetRaum(const Tippunkt& tip, Ecken corners) const {
  Vektor local[3];
  for (size_t i = 0; i < corners.size(); ++i) local[i] = punktInWerkzeug(tip, corners[i]);
  const Profilpunkt bottom = inner_.GetUnten(), top = inner_.GetOben();
  double room = HUGE_VAL;
  // What lies between the faces is spanned by the corners there and by the points where edges
  // cross the planes of the faces, so only these are measured.
  for (size_t i = 0; i < corners.size(); ++i) {
    if (local[i].z >= bottom.z - kTouch && local[i].z <= top.z + kTouch)
      room = std::min(room, -inner_.AbstandPunkt(local[i]).abstand);
  }
  forEachEdge(corners.size(), [&](size_t a, size_t b) {
    for (const Profilpunkt rim : {bottom, top}) {
      // Ends on different sides have different heights, so the division below cannot be by zero.
      // With heights -1 and 3 and a rim at 0, t is 1 / 4.
      if ((local[a].z < rim.z) == (local[b].z < rim.z)) continue;
      const double t = (rim.z - local[a].z) / (local[b].z - local[a].z);
      room = std::min(room, rim.r - vecLen2(local[a] * (1 - t) + local[b] * t));
    }
  });
  return room < HUGE_VAL ? room : -HUGE_VAL;
}

// On a straight way the room would be at least what lies between that at both ends. A bend takes as much of
// it as an arc of this height rises over its chord.
bool HohlWerkzeug::MayLeaveBohrung(const Bewegung& motion, Ecken corners, Intervall inside) const {
  constexpr double kSlightBend = 1e-3;  // mm
  double bend = 0;
  for (const Vektor& corner : corners)
    bend = std::max(bend, motion.GetBiegung(corner, inside.first, inside.second));
  if (bend <= kSlightBend) return false;
  const auto getRoot = [&](double t) {
    return std::sqrt(std::max(0.0, GetRaum(motion.TippunktBei(t), corners)));
  };
  // With room a and b at the ends and a bend h, (1 - t) a + t b - 4 h t (1 - t) stays at or above
  // zero for all t exactly if sqrt(a) + sqrt(b) >= 2 sqrt(h). For a = 0.01 and b = 0.04 the roots
  // add up to 0.3, so a bend of more than 0.0225 may reach the wall.
  return getRoot(inside.first) + getRoot(inside.second) < 2 * std::sqrt(bend);
}

std::optional<Intervall> HohlWerkzeug::GetIntervallInBohrung(const Bewegung& motion, Ecken corners,
                                                             Intervall range) const {
  std::optional<Intervall> inside = range;
  bool isBetween = false;
  const auto restrictTo = [&](const Werkzeug& element, Simplex&& simplex) {
    isBetween = true;
    // Each condition searches only what the earlier ones have left, so the result is the time at
    // which all of them hold. Once nothing is left, the remaining ones are skipped.
    if (inside) inside = motion.KollisionsIntervall(element, simplex, inside->first, inside->second);
    if (inside && getLength(*inside) < kShortest) inside.reset();
  };
  // One moment is enough to tell which corners lie between the faces and which edges cross them,
  // because that does not change within the range.
  const Tippunkt tip = motion.TippunktBei((range.first + range.second) / 2);
  const Profilpunkt bottom = inner_.GetUnten(), top = inner_.GetOben();
  double heights[3];
  for (size_t i = 0; i < corners.size(); ++i) {
    heights[i] = punktInWerkzeug(tip, corners[i]).z;
    if (heights[i] >= bottom.z - kTouch && heights[i] <= top.z + kTouch) {
      restrictTo(inner_, Punkt(corners[i]));
    }
  }
  forEachEdge(corners.size(), [&](size_t a, size_t b) {
    for (const Profilpunkt rim : {bottom, top}) {
      if ((heights[a] < rim.z) != (heights[b] < rim.z)) {
        // An edge passes through the opening of the bore exactly while it touches the disc that
        // fills the rim.
        restrictTo(Kreisscheibe(rim.r, rim.z), Kante(corners[a], corners[b]));
      }
    }
  });
  // If nothing lies between the faces, no condition was set and the untouched range would wrongly
  // count as time in the bore.
  return isBetween ? inside : std::nullopt;
}

std::vector<Intervall> HohlWerkzeug::KollisionsIntervalle(const Bewegung& motion, Ecken corners, double from,
                                                          double to) const {
  const std::unique_ptr<Simplex> simplex = makeSimplex(corners);
  const auto whole = motion.KollisionsIntervall(outer_, *simplex, from, to);
  if (!whole) return {};
  // Too short to be divided, this is taken as a single moment and judged by its start.
  if (getLength(*whole) < kShortest) {
    return IsInBohrung(motion.TippunktBei(whole->first), corners) ? std::vector<Intervall>()
                                                                  : std::vector{*whole};
  }

  std::vector<double> breaks{whole->first, whole->second};
  for (const Vektor& corner : corners) {
    for (const double height : {inner_.GetUnten().z, inner_.GetOben().z}) {
      const auto crossings = motion.HoehenDurchgaenge(corner, height, whole->first, whole->second);
      breaks.insert(breaks.end(), crossings.begin(), crossings.end());
    }
  }
  // A turn of 0.2 over a length of 0.6 gives 0.12 / 0.05 = 2.4, hence three parts and two breaks.
  // Without a turn there are none.
  const double turns = std::ceil(motion.GetDrehwinkel() * getLength(*whole) / kTurn);
  for (int i = 1; i < turns; ++i) breaks.push_back(whole->first + getLength(*whole) * i / turns);
  std::sort(breaks.begin(), breaks.end());

  std::vector<Intervall> found;
  const auto add = [&](double start, double end) {
    // Only the last interval is compared, so calls must come in ascending order. A short piece
    // that adjoins it still extends it; one that stands alone is dropped.
    if (!found.empty() && start - found.back().second <= kShortest) {
      found.back().second = std::max(found.back().second, end);
    } else if (end - start >= kShortest) {
      found.emplace_back(start, end);
    }
  };
  const auto addPiece = [&](const auto& self, double start, double end) -> void {
    const auto touching = motion.KollisionsIntervall(outer_, *simplex, start, end);
    if (!touching) return;
    constexpr double kShortestSplit = 1e-4;
    const auto split = [&](double middle) {
      self(self, start, middle);
      self(self, middle, end);
    };
    // What leaves the mouth of the bore with one corner and comes back with another touches nothing between.
    const double between = (touching->first + touching->second) / 2;
    if (getLength(*touching) > kShortestSplit &&
        simplex->AbstandWerkzeug(motion.TippunktBei(between), outer_).abstand > kTouch) {
      return split(between);
    }
    const auto inside = GetIntervallInBohrung(motion, corners, *touching);
    if (!inside) return add(touching->first, touching->second);
    const double middle = (inside->first + inside->second) / 2;
    // The time in the bore is known only by its first and last moment, so the middle is checked
    // too, and then whether the bend could reach the wall in between. Below the shortest split the
    // result is taken as it is, which ends the recursion.
    if (end - start > kShortestSplit &&
        (!IsInBohrung(motion.TippunktBei(middle), corners) || MayLeaveBohrung(motion, corners, *inside)))
      return split(middle);
    // What remains is the contact before the piece enters the bore and after it leaves, added in
    // this order for the sake of joining.
    if (inside->first - touching->first > kShortest) add(touching->first, inside->first);
    if (touching->second - inside->second > kShortest) add(inside->second, touching->second);
  };
  for (size_t i = 1; i < breaks.size(); ++i) {
    if (breaks[i] - breaks[i - 1] >= kShortest) addPiece(addPiece, breaks[i - 1], breaks[i]);
  }
  return found;
}

}  // namespace prof
