/*
 * Finds where a space curve lies over a surface and draws that path in the parameter plane. A
 * curve is first cut at the poles it passes. Each stretch is then walked from its middle outwards,
 * every search starting from a place already found, and the places are fitted with lines and
 * cubics that join to one piece. Walk and fit share a map of places, so the walk has to come
 * first: the fit guesses between its entries. Pieces may run past the domain by whole periods
 * until they are cut at the seams and moved back.
 */
#include "nurbs/kit/kitdropcurve.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "nurbs/kit/kitcurvesearch.h"

namespace kit {
namespace {

// Of a domain: as near are two parameters that mean the same border.
constexpr double kSameBorder = 1e-9;
// Steps of the first walk along a span; a full turn in one span still shows its direction.
constexpr int kStepsInSpan = 8;
// Bounds a span to 1024 parts. A cubic at the last halving is taken even if it misses its checks.
constexpr int kMostHalvings = 10;

// A curve between two poles, or its ends. What is known of it serves as the start of each further search.
class Tracer {
 public:
  // One tracer serves all stretches of a curve: the distances add up over them, while the places
  // are begun anew for each. It keeps references, so surface, projector and curve must outlive it.
  Tracer(const UnrolledSurface& surface, const SurfaceProjector& projector, const Curve& curve,
         double tolerance, double limit)
      : surface_(surface), projector_(projector), curve_(curve), tolerance_(tolerance), limit_(limit) {}

  // False when the curve leaves the surface.
  bool Trace(const Interval& stretch, bool startsAtPole, bool endsAtPole, std::vector<Curve>& pieces) {
    // The ends of the stretch become steps themselves, so that the fit later finds them in the map
    // by their exact values.
    const std::vector<Interval> spans = GetSpansInside(stretch);
    std::vector<double> steps{stretch.low};
    for (const Interval& span : spans) {
      for (int i = 1; i < kStepsInSpan; ++i) steps.push_back(span.low + i * span.GetLength() / kStepsInSpan);
      steps.push_back(span.high);
    }
    // The ends may be poles, where the parameters are ambiguous, so the walk starts inside. A
    // single span gives 9 steps and starts at index 4.
    const size_t middle = steps.size() / 2;
    const Point start = Evaluate(curve_, steps[middle]);
    const std::vector<Foot> feet = projector_.FindFeet(start, limit_);
    if (feet.empty()) return false;
    places_ = {{steps[middle], {{feet[0].u, feet[0].v, 0}, GetDistance(feet[0], start)}}};
    // Each step needs the place of the step before it, so both walks go outwards from the middle.
    // Only their last step can be at a pole.
    for (size_t i = middle; i-- > 0;) Walk(steps[i + 1], steps[i], i == 0 && startsAtPole);
    for (size_t i = middle + 1; i < steps.size(); ++i) {
      Walk(steps[i - 1], steps[i], i + 1 == steps.size() && endsAtPole);
    }
    std::vector<Curve> parts;
    for (const Interval& span : spans) Fit(span, kMostHalvings, parts);
    // Checked after the fit, since its own searches can lose the surface too. Nothing has been
    // added to the pieces by then.
    if (isLost_) return false;
    pieces.push_back(Join(parts).value);
    return true;
  }

  // The mean is over places searched, not over length: stretches that were halved often count for
  // more.
  DropDistances GetDistances() const { return {largest_, sum_ / static_cast<double>(std::max(count_, 1))}; }

 private:
  struct Place {
    Point parameters;
    double gap = 0;  // as far as this the curve is known to lie beside the surface
  };

  static double GetDistance(const Foot& foot, const Point& point) { return (foot.point - point).Length(); }

  // Spans that only touch the stretch have no length left and drop out. For spans 0 to 1 and 1 to
  // 2, the stretch 0.5 to 1 gives just 0.5 to 1.
  std::vector<Interval> GetSpansInside(const Interval& stretch) const {
    std::vector<Interval> spans;
    for (const Interval& span : GetSpans(curve_)) {
      const Interval inside{std::max(span.low, stretch.low), std::min(span.high, stretch.high)};
      if (inside.GetLength() > 0) spans.push_back(inside);
    }
    return spans;
  }

  // At a pole one parameter is free: it goes on as it came.
  void Walk(double from, double to, bool isPole) {
    const Place last = places_.at(from);
    if (!isPole) {
      places_[to] = Find(to, last);
      return;
    }
    // A search right at the pole would give an arbitrary free parameter, so it is made a
    // thousandth of the step before it: from 0.9 to 1, at 0.9999. That place stays in the map as
    // well and guides guesses near the pole.
    const double beside = to + 1e-3 * (from - to);
    const Place found = places_[beside] = Find(beside, last);
    places_[to] = {surface_.MoveToPole(found.parameters), found.gap};
  }

  // The place below the curve that is next to a guess.
  Place Find(double t, const Place& guess) {
    // The guess may have run on past a seam, but the search starts in the domain. The last line
    // moves the result back by whole periods, next to the guess.
    const Point point = Evaluate(curve_, t), start = surface_.ToDomain(guess.parameters);
    Foot foot = projector_.Approach(point, start.x, start.y);
    for (int k = 0; k < 2; ++k) {
      // The way down may lead across a seam.
      const Interval domain = surface_.GetDomain(k);
      const double margin = kSameBorder * domain.GetLength();
      Point other(foot.u, foot.v, 0);
      // Only a foot at the border of a closed direction is tried again, from the opposite border.
      // In a domain from 0 to 1, a foot at 1 leads to a search from 0, which counts only if it
      // ends nearer.
      if (surface_.GetPeriod(k) == 0 || (other[k] > domain.low + margin && other[k] < domain.high - margin))
        continue;
      other[k] = other[k] > domain.low + margin ? domain.low : domain.high;
      const Foot next = projector_.Approach(point, other.x, other.y);
      if (GetDistance(next, point) < GetDistance(foot, point)) foot = next;
    }
    // The gap hands on how near the surface is known to be, so a sudden growth shows. With a
    // tolerance of 0.01 and a gap of 0.002, a distance of 0.011 passes, but 0.013 starts the
    // search over the whole surface.
    double distance = GetDistance(foot, point), gap = std::min(distance, guess.gap);
    if (distance > std::min(limit_, gap + tolerance_)) {
      // Round a thin edge the way down ends on the side that the curve has left. To look for it takes long.
      const std::vector<Foot> feet = projector_.FindFeet(point, limit_);
      isLost_ |= feet.empty();
      // The guess lets the walk go on to its end; the flag then makes the trace fail.
      if (feet.empty()) return guess;
      gap = GetDistance(feet[0], point);
      // The gap is now that of the whole search. The nearby foot is kept if it is about as good,
      // because a jump to another part of the surface would break the path.
      if (distance > std::min(limit_, gap + tolerance_)) {
        foot = feet[0];
        distance = gap;
      }
    }
    largest_ = std::max(largest_, distance);
    sum_ += distance;
    ++count_;
    const Point place(foot.u, foot.v, 0);
    return {place + surface_.GetMove(guess.parameters, place), gap};
  }

  // Needs a parameter within the walked stretch, as it reads a neighbour on both sides. Between
  // places at 0.25 and 0.5, the guess for 0.3 takes a share of 0.2. What is found is stored and
  // narrows later guesses.
  Point GetParameters(double t) {
    const auto next = places_.lower_bound(t);
    if (next != places_.end() && next->first == t) return next->second.parameters;
    const Place &after = next->second, &before = std::prev(next)->second;
    const double start = std::prev(next)->first, share = (t - start) / (next->first - start);
    const Place guess{before.parameters + share * (after.parameters - before.parameters),
                      std::lerp(before.gap, after.gap, share)};
    return (places_[t] = Find(t, guess)).parameters;
  }

  // A line or a cubic through what was found, in as many parts as it takes.
  void Fit(const Interval& piece, int halvings, std::vector<Curve>& parts) {
    // Even places define the cubic, odd ones test it. The end is taken as it is, since a rounded
    // sum could miss its key in the map.
    Point p[7];
    for (int i = 0; i < 7; ++i)
      p[i] = GetParameters(i == 6 ? piece.high : piece.low + i * piece.GetLength() / 6);
    if (isLost_) return;
    const auto isNear = [&](const Point& a, const Point& b, double tolerance) {
      return (surface_.GetPoint(a) - surface_.GetPoint(b)).Length() <= tolerance;
    };
    const Point chord = p[6] - p[0];
    const double squaredLength = chord.SquaredLength();
    // Places are compared with the nearest point of the chord, in space, so uneven progress along
    // it doesn't matter. A chord without length is compared as a single point.
    const bool isLine = std::all_of(p + 1, p + 6, [&](const Point& place) {
      const double share = squaredLength > 0 ? (place - p[0]).Dot(chord) / squaredLength : 0;
      return isNear(p[0] + std::clamp(share, 0.0, 1.0) * chord, place, 0.01 * tolerance_);
    });
    if (isLine) {
      parts.push_back(MakeLine(p[0], p[6]));
      return;
    }
    // Makes the cubic pass through places 0, 2, 4 and 6 at 0, 1/3, 2/3 and 1. For the values 0, 1,
    // 2, 3 the inner controls come out as 1 and 2, a straight run.
    const Point controls[] = {p[0], (-5 * p[0] + 18 * p[2] - 9 * p[4] + 2 * p[6]) / 6,
                              (2 * p[0] - 9 * p[2] + 18 * p[4] - 5 * p[6]) / 6, p[6]};
    Curve cubic{3, {}, {0, 0, 0, 0, 1, 1, 1, 1}};
    for (const Point& control : controls) cubic.points.push_back(ToControlPoint(control));
    bool isGood = true;
    for (int i = 1; i < 6; i += 2) isGood &= isNear(Evaluate(cubic, i / 6.0), p[i], 0.5 * tolerance_);
    if (isGood || halvings == 0) {
      parts.push_back(std::move(cubic));
      return;
    }
    // Written like the parameter of the fourth place, so that it rounds alike and both halves
    // share that stored place as their end.
    const double middle = piece.low + 3 * piece.GetLength() / 6;
    Fit({piece.low, middle}, halvings - 1, parts);
    Fit({middle, piece.high}, halvings - 1, parts);
  }

  const UnrolledSurface& surface_;
  const SurfaceProjector& projector_;
  const Curve& curve_;
  const double tolerance_, limit_;
  std::map<double, Place> places_;  // by the curve's parameter
  bool isLost_ = false;
  double largest_ = 0, sum_ = 0;
  int count_ = 0;
};

}  // namespace

CurveDropper::CurveDropper(const Surface& surface) : surface_(surface), projector_(surface) {}

Result<DroppedCurve> CurveDropper::Drop(const Curve& curve, double tolerance) const {
  const double length = GetLength(curve);
  if (!(tolerance > 0 && length > 0)) return {{}, Status::InvalidInput};
  const Interval domain = curve.GetDomain();
  std::vector<double> atPoles;
  // A short curve may pass near a pole without meeting it: with length 1 and tolerance 0.01, only
  // 0.001 counts.
  const double reach = std::min(tolerance, 1e-3 * length);
  const Surface& surface = surface_.Get();
  const std::array<bool, 4> poles = FindPoles(surface);
  for (size_t i = 0; i < 4; ++i) {
    if (!poles[i]) continue;
    // A border that is a pole has shrunk to a point, so its corner control point gives the place.
    // Indices 0 and 1 are the first and last row, 2 and 3 the first and last column.
    const Point pole =
        ToPoint(surface.GetPoint(i == 1 ? surface.rows - 1 : 0, i == 3 ? surface.columns - 1 : 0));
    // The search gives one place only; the ends are tested too, for a curve that starts and ends
    // at the same pole.
    for (const double t : {domain.low, FindClosestPoint(curve, pole).t, domain.high}) {
      if ((Evaluate(curve, t) - pole).Length() <= reach) atPoles.push_back(t);
    }
  }
  std::vector<double> cuts{domain.low};
  std::sort(atPoles.begin(), atPoles.end());
  for (const double t : atPoles) {
    // Drops repeated finds and those at the ends: 0, 0, 0.5 and 1 in a domain from 0 to 1 leave
    // one inner cut, 0.5.
    if (t > cuts.back() + 1e-6 * domain.GetLength() && t < domain.high - 1e-6 * domain.GetLength())
      cuts.push_back(t);
  }
  cuts.push_back(domain.high);

  DroppedCurve result;
  Tracer tracer(surface_, projector_, curve, tolerance, tolerance + 0.01 * length);
  for (size_t i = 1; i < cuts.size(); ++i) {
    // Inner cuts are poles by construction. The ends compare exactly, because the domain's own
    // limits were stored.
    const bool startsAtPole = i > 1 || (!atPoles.empty() && atPoles.front() == domain.low);
    const bool endsAtPole = i + 1 < cuts.size() || (!atPoles.empty() && atPoles.back() == domain.high);
    if (!tracer.Trace({cuts[i - 1], cuts[i]}, startsAtPole, endsAtPole, result.pieces))
      return {{}, Status::NotWithinTolerance};
    // Each stretch finds its start anew and may be whole periods off, so it is moved next to the
    // end before it.
    if (i > 1) {
      Curve& piece = result.pieces.back();
      MoveCurve(piece, surface_.GetMove(GetEnd(result.pieces[i - 2]), GetStart(piece)));
    }
  }
  result.distances = tracer.GetDistances();
  return {std::move(result)};
}

std::vector<Curve> CutAtSeams(const UnrolledSurface& surface, const Curve& curve) {
  const Interval domain = curve.GetDomain();
  std::vector<double> cuts{domain.low, domain.high};
  const auto getMove = [&](int k, const Point& place) {
    const double period = surface.GetPeriod(k), low = surface.GetDomain(k).low;
    // With a period of 1 from 0, a place at 2.3 moves by -2 and one at -0.3 by 1.
    return period == 0 ? 0 : -period * std::floor((place[k] - low) / period);
  };
  for (int k = 0; k < 2; ++k) {
    const double period = surface.GetPeriod(k), low = surface.GetDomain(k).low;
    if (period == 0) continue;
    Interval range{INFINITY, -INFINITY};
    for (const cadcam::krControlPoint& p : curve.points) {
      const double value = ToPoint(p)[k];
      range = {std::min(range.low, value), std::max(range.high, value)};
    }
    // Seams that the curve only runs along or touches cut nothing.
    const double margin = kSameBorder * period;
    // For a period of 1 from 0, a range from 0.2 to 2.5 gives the seams 1 and 2; one from 1 to 1.5
    // gives none.
    for (double seam = low + period * std::ceil((range.low + margin - low) / period);
         seam < range.high - margin; seam += period) {
      Point place, normal;
      place[k] = seam;
      normal[k] = 1;
      for (const double t : FindPlaneCrossings(curve, place, normal)) cuts.push_back(t);
    }
  }
  std::sort(cuts.begin(), cuts.end());
  struct Stretch {
    Interval range;
    Point move;
  };
  std::vector<Stretch> stretches;
  for (size_t i = 1; i < cuts.size(); ++i) {
    if (cuts[i] - cuts[i - 1] <= 1e-9 * domain.GetLength()) continue;
    // The ends of a stretch may lie on a seam, where rounding would decide the period. The middle
    // is clear of that.
    const Point middle = Evaluate(curve, 0.5 * (cuts[i - 1] + cuts[i]));
    const Point move(getMove(0, middle), getMove(1, middle), 0);
    // Stretches with equal moves stay one piece, so touching a seam doesn't split the curve. A new
    // one begins where the last ended, which closes the gaps left by skipped slivers.
    if (stretches.empty() || stretches.back().move != move)
      stretches.push_back({{stretches.empty() ? domain.low : stretches.back().range.high, 0}, move});
    stretches.back().range.high = cuts[i];
  }
  stretches.back().range.high = domain.high;
  std::vector<Curve> pieces;
  for (const Stretch& stretch : stretches) {
    pieces.push_back(CutPiece(curve, stretch.range));
    MoveCurve(pieces.back(), stretch.move);
  }
  return pieces;
}

}  // namespace kit
