/*
 * Measures a body of revolution by brute force and holds the answers of an element against it. The
 * outline is a list of segments and arcs in height and radius; a point's signed distance comes
 * from the nearest piece, and those of edges, triangles and planes from searching that function
 * for its least value. The search relies on a convex body, whose signed distance is convex along a
 * line. compareWithOracle draws its cases from one seed and hands back the number of faults with a
 * text on the first few.
 */
#include "collision/contact/tests/orakel.h"

#include <algorithm>
#include <cstdlib>
#include <random>
#include <sstream>

#include "collision/contact/dreieck.h"
#include "collision/contact/fehler.h"
#include "collision/contact/kante.h"
#include "collision/contact/punkt.h"

namespace prof {

namespace {

// Positive when the turn from a to b leads from greater to lesser height on the outer side: a at
// height 1, radius 0 and b at height 0, radius 1 give 1.
double cross(Profilpunkt a, Profilpunkt b) {
  return a.z * b.r - a.r * b.z;
}

// Tells whether direction, seen from the centre, lies between the two ends. The arc has to run
// from its upper to its lower end over half a turn at most, otherwise the two signs don't mark it.
// The slack grows with the lengths, so that rounding doesn't shut out the ends.
bool isOnArc(const Profilstueck& arc, Profilpunkt direction) {
  const Profilpunkt from = arc.from - arc.centre, to = arc.to - arc.centre;
  const double slack = 1e-12 * std::max(1.0, from.Length() * direction.Length());
  return cross(from, direction) >= -slack && cross(direction, to) >= -slack;
}

double distanceToPiece(const Profilstueck& piece, Profilpunkt p) {
  if (piece.isArc) {
    const Profilpunkt fromCentre = p - piece.centre;
    if (isOnArc(piece, fromCentre)) {
      return std::abs(fromCentre.Length() - (piece.from - piece.centre).Length());
    }
    // Outside the arc's sector one of its ends is the nearest point.
    return std::min((p - piece.from).Length(), (p - piece.to).Length());
  }
  const Profilpunkt along = piece.to - piece.from;
  const double t = std::clamp((p - piece.from).Dot(along) / along.Dot(along), 0.0, 1.0);
  return (piece.from + along * t - p).Length();
}

// The largest radius of the piece at a height, or -1.
double radiusOfPiece(const Profilstueck& piece, double z) {
  if (piece.isArc) {
    const double radius = (piece.from - piece.centre).Length(), height = z - piece.centre.z;
    if (std::abs(height) > radius) return -1;
    // The outer of the two points that the circle has at this height.
    const Profilpunkt outward{height, std::sqrt(radius * radius - height * height)};
    return isOnArc(piece, outward) ? piece.centre.r + outward.r : -1;
  }
  if (z < std::min(piece.from.z, piece.to.z) || z > std::max(piece.from.z, piece.to.z)) return -1;
  // A level piece spans several radii at one height, and the interpolation below would divide by
  // 0.
  if (piece.from.z == piece.to.z) return std::max(piece.from.r, piece.to.r);
  return piece.from.r + (piece.to.r - piece.from.r) * (z - piece.from.z) / (piece.to.z - piece.from.z);
}

std::string toText(const Vektor& v) {
  std::ostringstream text;
  // Enough digits to read back the very same double when a reported case is tried again.
  text.precision(17);
  text << "{" << v.x << ", " << v.y << ", " << v.z << "}";
  return text.str();
}

// Runs random cases on one element and collects the faults. RunCase draws the points, CompareAll
// passes them to the comparisons, and these report through Check, the one place that writes
// result_.
class Vergleich {
 public:
  Vergleich(const Werkzeug& element, const Orakel& oracle, bool onGrid, unsigned seed)
      : element_(element), oracle_(oracle), onGrid_(onGrid), random_(seed) {}

  void RunCase() {
    const Vektor a = MakePoint();
    Vektor b = MakePoint(), c = MakePoint();
    // Set anew for each case, since an almost level triangle raises it below. A bounding radius of
    // 80 gives 8e-7, one up to 10 gives 1e-7.
    tolerance_ = 1e-8 * std::max(10.0, element_.GetHuellradius());
    if (!onGrid_) {
      // Every fourth edge and every eighth triangle is almost perpendicular to the axis, every eighth edge
      // almost parallel to it.
      const double nearly = std::pow(10, -std::uniform_real_distribution<double>(2, 14)(random_));
      // Kinds 0 and 1 flatten the edge, 1 the third corner too, 2 stands the edge upright, and 3
      // to 7 leave the points as drawn.
      const unsigned kind = random_() % 8;
      if (kind <= 1) b.z = a.z + (b.z - a.z) * nearly;
      if (kind == 1) {
        c.z = a.z + (c.z - a.z) * nearly;
        tolerance_ *= 10;  // over a flat face almost all its points are equally near
      }
      if (kind == 2) b = {a.x + (b.x - a.x) * nearly, a.y + (b.y - a.y) * nearly, b.z};
    }
    try {
      CompareAll(a, b, c);
    } catch (const WerkzeugFehler&) {
      // An element that throws in the middle of a case has failed it; the input is noted and the
      // remaining cases still run.
      Check(false, "exception", 0, 0, {a, b, c});
    }
  }
  const Pruefergebnis& GetResult() const { return result_; }

 private:
  void CompareAll(const Vektor& a, const Vektor& b, const Vektor& c) {
    ComparePoint(a);
    CompareHeight(a);
    // Shorter edges and thinner triangles have no dependable direction or normal.
    if (Distance(a, b) < 0.1 || (b - a).Cross(c - a).Length() < 0.1) return;
    CompareSimplex("edge", Kante(a, b), oracle_.Strecke(a, b), {a, b});
    CompareLine(a, b - a);
    CompareSimplex("triangle", Dreieck(a, b, c), oracle_.Dreieck(a, b, c), {a, b, c});
    ComparePlane(a, (b - a).Cross(c - a).Normalized());
    const Vektor direction = MakePoint();
    if (direction == Vektor()) return;
    CompareTranslation("edge", Kante(a, b), direction, {a, b, direction});
    CompareTranslation("triangle", Dreieck(a, b, c), direction, {a, b, c, direction});
  }

  Vektor MakePoint() {
    const double reach = std::max(2.0, 1.5 * element_.GetHuellradius());
    std::uniform_real_distribution<double> range(-reach, reach);
    const auto coordinate = [&] {
      const double x = range(random_);
      // On the grid coordinates become halves, 1.3 turning into 1.5, so that special positions
      // such as points on the axis or level edges come up often.
      return onGrid_ ? std::round(2 * x) / 2 : x;
    };
    const double x = coordinate(), y = coordinate();
    return {x, y, coordinate()};
  }

  void Check(bool isRight, const std::string& what, double value, double expected,
             std::initializer_list<Vektor> input) {
    if (isRight) return;
    // Faults after the fifth are counted but not described.
    if (++result_.faults > 5) return;
    std::ostringstream text;
    text.precision(12);
    text << what << ": " << value << ", not " << expected << " for";
    for (const Vektor& v : input) text << " " << toText(v);
    result_.text += text.str() + "\n";
  }

  // The contact point of bodies that are apart lies on the element, that of others on the simplex, at the
  // distance from the other body that was reported.
  void CheckContact(const std::string& what, const Kontakt& kontakt, double expected, double pointToSimplex,
                    double endToSimplex, std::initializer_list<Vektor> input) {
    Check(std::abs(kontakt.abstand - expected) <= tolerance_, what, kontakt.abstand, expected, input);
    // Within the tolerance of 0 it is open which body the contact point lies on, so only the
    // distance above is checked then.
    const double pointToElement = oracle_.Punkt(kontakt.punkt);
    if (expected > tolerance_) {
      Check(std::abs(pointToElement) <= tolerance_, what + " contact off the element", pointToElement, 0,
            input);
      Check(std::abs(pointToSimplex - expected) <= tolerance_, what + " contact", pointToSimplex, expected,
            input);
      // Going from the contact point along the normal by the distance has to end on the simplex,
      // which checks the normal's direction and length at once.
      Check(std::abs(endToSimplex) <= tolerance_, what + " normal", endToSimplex, 0, input);
    } else if (expected < -tolerance_) {
      Check(std::abs(pointToElement - expected) <= tolerance_, what + " contact", pointToElement, expected,
            input);
      Check(std::abs(pointToSimplex) <= tolerance_, what + " contact off the simplex", pointToSimplex, 0,
            input);
    }
  }

  // The default Tippunkt leaves the element where the oracle has it, so contact points can be
  // compared without conversion.
  template <class Simplexart>
  void CompareSimplex(const std::string& what, Simplexart simplex, double expected,
                      std::initializer_list<Vektor> input) {
    const Kontakt kontakt = simplex.AbstandWerkzeug(Tippunkt(), element_);
    CheckContact(what, kontakt, expected, simplex.AbstandPunkt(kontakt.punkt),
                 simplex.AbstandPunkt(kontakt.punkt + kontakt.normale * kontakt.abstand), input);
  }

  // By the distances, which CompareSimplex has checked.
  template <class Simplexart>
  void CompareTranslation(const std::string& what, Simplexart simplex, const Vektor& direction,
                          std::initializer_list<Vektor> input) {
    const auto distanceAt = [&](double t) {
      return simplex.AbstandWerkzeug(Tippunkt(direction * t, {0, 0, 1}), element_).abstand;
    };
    const auto interval = simplex.KollisionsIntervall(Tippunkt(), element_, direction);
    if (interval) {
      const auto [from, to] = *interval;
      // The interval counts in multiples of direction. Both ends must touch and the middle must
      // not be apart; an overlap 1e-3 beyond an end would show that the interval is too short.
      Check(std::abs(distanceAt(from)) <= tolerance_ && std::abs(distanceAt(to)) <= tolerance_ &&
                distanceAt((from + to) / 2) <= tolerance_ && distanceAt(from - 1e-3) > -tolerance_ &&
                distanceAt(to + 1e-3) > -tolerance_,
            what + " translation", from, to, input);
    } else {
      // Shifts the element by up to 4 bounding radii either way. Corners are drawn within 1.5
      // radii per coordinate, so at most 2.6 from the origin if the radius is 4/3 or more, and
      // contact needs a shift of 3.6 at most.
      const double range = 4 * element_.GetHuellradius() / direction.Length();
      const double closest = convexMinimum(distanceAt, -range, range);
      Check(closest > -tolerance_, what + " translation without contact", closest, 0, input);
    }
  }

  void ComparePoint(const Vektor& p) {
    const double expected = oracle_.Punkt(p);
    CompareSimplex("point", Punkt(p), expected, {p});
    const Vektor normal = element_.AbstandPunkt(p).normale;
    if (normal == Vektor()) return;
    constexpr double kStep = 1e-8;
    // A small step along the normal must raise the signed distance by the length of the step,
    // inside the body as well as outside.
    const double slope = (oracle_.Punkt(p + normal * kStep) - expected) / kStep;
    Check(std::abs(slope - 1) < 1e-5, "slope along the normal", slope, 1, {p});
  }

  void CompareHeight(const Vektor& p) {
    const double radius = element_.RadiusInHoehe(p.z), expected = oracle_.RadiusInHoehe(p.z);
    Check(std::abs(radius - expected) <= tolerance_, "radius", radius, expected, {p});
    // The point doubles as a direction in the profile. Its radius part is made positive because
    // the outline lies on that side of the axis.
    const Profilpunkt direction{p.z, std::abs(p.x)};
    const double reach = element_.Reichweite(direction), expectedReach = oracle_.Reichweite(direction);
    Check(std::abs(reach - expectedReach) <= tolerance_, "reach", reach, expectedReach, {p});
  }

  void CompareLine(const Vektor& p, const Vektor& d) {
    // AbstandGerade takes a horizontal direction as the edge from p to p + d and another one as an
    // endless line, for which the oracle gets 1000 to either side of p.
    const bool isSegment = std::abs(d.z) < 1e-12 * d.Length();
    const Vektor end = d * (isSegment ? 1 : 1000 / d.Length());
    const double expected = oracle_.Strecke(isSegment ? p : p - end, p + end);
    const Kontakt kontakt = element_.AbstandGerade(p, d);
    const auto toLine = [&](const Vektor& x) {
      return isSegment ? distPointToSegment(p, d, x) : (x - p).Cross(d).Length() / d.Length();
    };
    CheckContact("line", kontakt, expected, toLine(kontakt.punkt),
                 toLine(kontakt.punkt + kontakt.normale * kontakt.abstand), {p, d});
  }

  void ComparePlane(const Vektor& p, const Vektor& n) {
    const double expected = oracle_.Ebene(p, n, 10 * element_.GetHuellradius());
    const Kontakt kontakt = element_.AbstandEbene(p, n);
    const auto toPlane = [&](const Vektor& x) { return std::abs((x - p).Dot(n)); };
    CheckContact("plane", kontakt, expected, toPlane(kontakt.punkt),
                 toPlane(kontakt.punkt + kontakt.normale * kontakt.abstand), {p, n});
  }

  // Held by reference: element and oracle must outlive the comparison.
  const Werkzeug& element_;
  const Orakel& oracle_;
  const bool onGrid_;
  double tolerance_ = 0;  // mm
  std::mt19937 random_;
  Pruefergebnis result_;
};

}  // namespace

// Golden section search for the least value of a convex f. From 0 to 1 it probes 0.382 and 0.618;
// if the first is lower, 0 to 0.618 remains, where the old 0.382 is already the upper probe, so a
// step costs one call. The ends are tried too, as the minimum may lie there.
double convexMinimum(const std::function<double(double)>& f, double low, double high) {
  constexpr double kGolden = 0.6180339887498949;
  double a = high - kGolden * (high - low), b = low + kGolden * (high - low);
  double fa = f(a), fb = f(b), best = std::min({fa, fb, f(low), f(high)});
  while (high - low > 1e-10) {
    // With equal values a minimum of a convex function lies between the probes, so either outer
    // part may be dropped.
    if (fa < fb) {
      high = b;
      b = a;
      fb = fa;
      a = high - kGolden * (high - low);
      fa = f(a);
    } else {
      low = a;
      a = b;
      fa = fb;
      b = low + kGolden * (high - low);
      fb = f(b);
    }
    best = std::min({best, fa, fb});
  }
  return best;
}

double Orakel::Punkt(const Vektor& p) const {
  const Profilpunkt point{p.z, vecLen2(p)};
  double distance = HUGE_VAL;
  for (const Profilstueck& piece : pieces_) distance = std::min(distance, distanceToPiece(piece, point));
  const double radius = RadiusInHoehe(p.z);
  // Negative when the point lies within the radius at its height. A radius of 0 means no body at
  // that height, or just its tip, and leaves the distance positive.
  return radius > 0 && point.r <= radius ? -distance : distance;
}

// Searches over the length rather than from 0 to 1, so that the search's limit of 1e-10 is a
// length as well. The ends must differ, because s is divided by their distance.
double Orakel::Strecke(const Vektor& from, const Vektor& to) const {
  const double length = Distance(from, to);
  return convexMinimum([&](double s) { return Punkt(from + (to - from) * (s / length)); }, 0, length);
}

// Cuts the triangle into lines parallel to the side from b to c and searches for the nearest,
// whose distance is convex in t again. Close to a the line shrinks to a point, which Strecke can't
// take, so Punkt answers there.
double Orakel::Dreieck(const Vektor& a, const Vektor& b, const Vektor& c) const {
  return convexMinimum(
      [&](double t) {
        const Vektor p = a + (b - a) * t, q = a + (c - a) * t;
        return t < 1e-9 ? Punkt(a) : Strecke(p, q);
      },
      0, 1);
}

double Orakel::Ebene(const Vektor& point, const Vektor& normal, double reach) const {
  // By symmetry the line of steepest descent through the axis is enough.
  const Vektor across = Vektor(-normal.y, normal.x, 0);
  // A plane perpendicular to the axis has no steepest line, and by symmetry x will do. The normal
  // must have length 1, or foot below would miss the plane.
  const Vektor along = across.Length() < 1e-12 ? Vektor(1, 0, 0) : normal.Cross(across).Normalized();
  const Vektor foot = normal * normal.Dot(point);
  return Strecke(foot - along * (reach + foot.Length()), foot + along * (reach + foot.Length()));
}

double Orakel::RadiusInHoehe(double z) const {
  double radius = 0;
  for (const Profilstueck& piece : pieces_) radius = std::max(radius, radiusOfPiece(piece, z));
  return radius;
}

// How far the outline extends along direction, times its length. Ends decide for a segment, but an
// arc can bulge beyond them: a half circle of radius 2 about the origin reaches 2 straight
// outwards, where its ends on the axis give 0.
double Orakel::Reichweite(Profilpunkt direction) const {
  double reach = -HUGE_VAL;
  for (const Profilstueck& piece : pieces_) {
    reach = std::max({reach, direction.Dot(piece.from), direction.Dot(piece.to)});
    if (piece.isArc && isOnArc(piece, direction)) {
      reach = std::max(
          reach, direction.Dot(piece.centre) + (piece.from - piece.centre).Length() * direction.Length());
    }
  }
  return reach;
}

Pruefergebnis compareWithOracle(const Werkzeug& element, const Orakel& oracle, int cases, bool onGrid,
                                unsigned seed) {
  // The environment variable PROF_CASES replaces the number of cases, for longer or shorter runs
  // without a rebuild.
  if (const char* wanted = std::getenv("PROF_CASES")) cases = std::atoi(wanted);
  Vergleich comparison(element, oracle, onGrid, seed);
  // One object runs them all, so the random sequence goes on from case to case and the faults add
  // up.
  for (int i = 0; i < cases; ++i) comparison.RunCase();
  return comparison.GetResult();
}

}  // namespace prof
