/*
 * Finds the feet of a point on a surface, the places where the distance is least among their
 * surroundings. The constructor samples the surface once, notes the creases where it may have an
 * edge, and collects poles, where a whole line of samples falls together. FindFeet then compares
 * the samples' distances, starts a descent from the promising ones, treats poles apart and looks
 * behind bends near the best foot. Descend goes from one smooth rectangle to the next, and
 * DescendInside does the Newton steps within one of them. Distances are mostly compared as
 * squares.
 */
#include "nurbs/kit/kitsurfaceprojector.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

// Four steps in each span.
std::vector<double> GetSampleParameters(const std::vector<double>& knots) {
  // Repeated knots are skipped: 0 0 1 3 gives 0, 0.25, 0.5, 0.75, 1, 1.5, 2, 2.5, 3. The knots
  // themselves go in unchanged, not computed, because FindCreases looks the samples up among the
  // knots by equality.
  std::vector<double> parameters{knots.front()};
  for (const double knot : knots) {
    const double last = parameters.back();
    if (knot == last) continue;
    for (int i = 1; i < 4; ++i) parameters.push_back(last + (knot - last) * i / 4);
    parameters.push_back(knot);
  }
  return parameters;
}

// One of the two parameters, with its part of the equations.
struct Unknown {
  // Slope and curvature are half the first and second derivative of the squared distance by this
  // parameter. Speed is the squared length of the surface's derivative, the part of the curvature
  // that is never negative.
  double value, slope, curvature, speed;
  Interval domain;
  // At a border that the way down leads across.
  bool IsStuck() const { return (value <= domain.low && slope >= 0) || (value >= domain.high && slope <= 0); }
};

// Zero in both means that there is no step to take.
struct Step {
  double u = 0, v = 0;
};

// On a ridge there is no slope, but both ways across it lead down: in a thin ring it lies opposite the point.
// A small step across; none where there is no ridge.
Step GetStepOffRidge(const Unknown& a, const Unknown& b, double mixed, double squaredDistance) {
  // If u alone isn't curved upwards, the step goes along u. Otherwise u follows v along the bottom
  // of its valley, and the curvature left for v decides. With curvatures 2 and 1 and a mixed term
  // of 2 the share is 1 and 1 - 1 * 2 = -1 is left: a ridge, though both parameters alone curve
  // upwards.
  const bool isAcrossU = !(a.curvature > 0);
  const double share = isAcrossU ? 0 : mixed / a.curvature;
  const double slope = isAcrossU ? a.slope : b.slope - share * a.slope;
  const double curvature = isAcrossU ? a.curvature : b.curvature - share * mixed;
  if (!(curvature < -1e-6 * (isAcrossU ? a.speed : b.speed))) return {};
  // Long enough to lower the squared distance by about 1e-8 of itself: at a distance of 10 with
  // curvature -4 that is sqrt(1e-6 / 4) = 0.0005. If the top of the ridge is farther away than
  // this step, there is still a slope to follow and no push is needed.
  const double step = std::sqrt(1e-8 * squaredDistance / -curvature);
  if (std::abs(slope) > -curvature * step) return {};
  return isAcrossU ? Step{step, 0} : Step{-share * step, step};
}

// Newton's steps downwards, halved until they come nearer, inside a rectangle where the surface has no edges.
Foot DescendInside(const Surface& surface, const Point& point, Foot foot, const Interval& domainU,
                   const Interval& domainV) {
  double distance = (foot.point - point).SquaredLength();
  // Halves the step until it comes nearer; false when it doesn't.
  const auto move = [&](double stepU, double stepV) {
    // Clamping keeps the place in the rectangle. The walk ends early when the step no longer
    // changes either parameter, be it too small or blocked by the border. As a place is taken only
    // if it is strictly nearer, the descent can't go round in circles.
    for (int halving = 0; halving < 40; ++halving, stepU *= 0.5, stepV *= 0.5) {
      const double nextU = domainU.Clamp(foot.u + stepU), nextV = domainV.Clamp(foot.v + stepV);
      if (nextU == foot.u && nextV == foot.v) return false;
      const Point next = Evaluate(surface, nextU, nextV);
      const double nextDistance = (next - point).SquaredLength();
      if (!(nextDistance < distance)) continue;
      foot = {nextU, nextV, next};
      distance = nextDistance;
      return true;
    }
    return false;
  };
  constexpr int kMostSteps = 100;
  for (int i = 0; i < kMostSteps; ++i) {
    SurfaceDerivatives d;
    // At the high border the derivatives must come from the left. Those from the right may belong
    // to the surface behind an edge, outside this rectangle.
    EvaluateDerivatives(surface, foot.u, foot.v, 2, foot.u < domainU.high ? Side::Right : Side::Left,
                        foot.v < domainV.high ? Side::Right : Side::Left, d);
    const Point offset = d[0][0] - point;
    const Unknown a{foot.u, offset.Dot(d[1][0]), d[1][0].SquaredLength() + offset.Dot(d[2][0]),
                    d[1][0].SquaredLength(), domainU};
    const Unknown b{foot.v, offset.Dot(d[0][1]), d[0][1].SquaredLength() + offset.Dot(d[0][2]),
                    d[0][1].SquaredLength(), domainV};
    const double mixed = d[1][0].Dot(d[0][1]) + offset.Dot(d[1][1]);
    // Where the curvature isn't positive, Newton's step would lead uphill; dividing by the speed
    // instead keeps it downhill. A parameter stuck at its border stays, so that the other one can
    // go on alone.
    const auto stepAlone = [](const Unknown& unknown) {
      const double curvature = unknown.curvature > 0 ? unknown.curvature : unknown.speed;
      return unknown.IsStuck() || !(curvature > 0) ? 0 : -unknown.slope / curvature;
    };
    double stepU = stepAlone(a), stepV = stepAlone(b);
    // The joint step solves both equations at once, but leads to a lowest place only if the
    // surface of distances curves upwards in all directions, hence the test of the determinant.
    // Curvatures 2 and 2, a mixed term of 1 and slopes 3 and 0 give the steps -2 and 1.
    const double determinant = a.curvature * b.curvature - mixed * mixed;
    if (!a.IsStuck() && !b.IsStuck() && a.curvature > 0 && determinant > 1e-12 * a.curvature * b.curvature) {
      stepU = (mixed * b.slope - b.curvature * a.slope) / determinant;
      stepV = (mixed * a.slope - a.curvature * b.slope) / determinant;
    }
    // Less to gain would be lost in rounding.
    if (-stepU * a.slope - stepV * b.slope > 1e-17 * distance && move(stepU, stepV)) continue;
    // Reached when the ordinary step gains nothing: at a foot or on a ridge. Either side of a
    // ridge will do, and the second is tried if the first is blocked. Without a ridge the step is
    // zero, both moves fail and the loop ends.
    const Step across = GetStepOffRidge(a, b, mixed, distance);
    if (!move(across.u, across.v) && !move(-across.u, -across.v)) break;
  }
  return foot;
}

}  // namespace

// Borders count as creases, too. At a knot as often as the degree the surface may have an edge.
SurfaceProjector::Creases SurfaceProjector::FindCreases(const std::vector<double>& knots, int degree,
                                                        const std::vector<double>& samples) {
  // The first and last knots of a clamped surface occur more often than the degree, so the creases
  // include both ends of the domain, which FindStretches needs. They aren't edges, as nothing lies
  // behind them. Degree 2 with 0 0 0 1 1 2 2 2 has the creases 0, 1 and 2, and an edge at 1.
  Creases creases;
  for (size_t i = 0; i < samples.size(); ++i) {
    const auto [first, last] = std::equal_range(knots.begin(), knots.end(), samples[i]);
    const bool isCrease = last - first >= degree;
    if (isCrease) creases.parameters.push_back(samples[i]);
    creases.isEdge.push_back(isCrease && i > 0 && i + 1 < samples.size());
  }
  return creases;
}

std::vector<Interval> SurfaceProjector::Creases::FindStretches(double t) const {
  std::vector<Interval> stretches;
  // The search leaves out both ends, so that there is a crease on either side of the result. With
  // creases 0, 1 and 2, 0.5 gives 0 to 1, 1 gives both stretches, and 2 gives 1 to 2.
  const auto first = std::lower_bound(parameters.begin() + 1, parameters.end() - 1, t);
  stretches.push_back({*(first - 1), *first});
  if (*first == t && first + 1 != parameters.end()) stretches.push_back({*first, *(first + 1)});
  return stretches;
}

// The later initialisers read u_, v_ and samples_. Members are initialised in the order of their
// declaration, so the class must declare them in this order.
SurfaceProjector::SurfaceProjector(const Surface& surface)
    : surface_(surface),
      u_(GetSampleParameters(surface.knotsU)),
      v_(GetSampleParameters(surface.knotsV)),
      creasesU_(FindCreases(surface.knotsU, surface.degreeU, u_)),
      creasesV_(FindCreases(surface.knotsV, surface.degreeV, v_)),
      samples_(EvaluateGrid(surface, u_, v_)),
      isPole_(samples_.size()) {
  FindPoles();
}

// Tests each line of samples in both directions, inner ones included, against its own first
// sample. Those of a pole are marked, so that FindFeet doesn't start from them.
void SurfaceProjector::FindPoles() {
  for (const bool isRow : {true, false}) {
    const std::vector<double>&across = isRow ? u_ : v_, &along = isRow ? v_ : u_;
    const auto getIndex = [&](size_t line, size_t i) {
      return isRow ? line * v_.size() + i : i * v_.size() + line;
    };
    for (size_t line = 0; line < across.size(); ++line) {
      size_t i = 1;
      while (i < along.size() &&
             (samples_[getIndex(line, i)] - samples_[getIndex(line, 0)]).Length() <= kModelTolerance) {
        ++i;
      }
      if (i < along.size()) continue;
      Pole pole{isRow, line, {}};
      for (const size_t next : {line - 1, line + 1}) {
        if (next >= across.size()) continue;  // also below 0
        constexpr double kNear = 1e-6;
        const std::vector<double> ring{std::lerp(across[line], across[next], kNear)};
        pole.rings.push_back(
            {ring[0], isRow ? EvaluateGrid(surface_, ring, along) : EvaluateGrid(surface_, along, ring)});
      }
      poles_.push_back(std::move(pole));
      for (i = 0; i < along.size(); ++i) isPole_[getIndex(line, i)] = true;
    }
  }
}

// A single descent from the given start, so the result is the foot it leads to, which need not be
// the nearest one.
Foot SurfaceProjector::Approach(const Point& point, double u, double v) const {
  u = surface_.GetDomainU().Clamp(u);
  v = surface_.GetDomainV().Clamp(v);
  return Descend(point, {u, v, Evaluate(surface_, u, v)});
}

// Passes edges of the surface as long as it goes down behind them.
Foot SurfaceProjector::Descend(const Point& point, Foot foot) const {
  // On an inner crease two stretches meet, at a crossing of creases four rectangles; each is tried
  // from the same foot and the best result wins. If that lies on an inner crease again, the next
  // round looks behind it. Each further round starts strictly nearer, so the loop ends.
  for (;;) {
    const std::vector<Interval> stretchesU = creasesU_.FindStretches(foot.u),
                                stretchesV = creasesV_.FindStretches(foot.v);
    Foot best = foot;
    for (const Interval& u : stretchesU) {
      for (const Interval& v : stretchesV) {
        const Foot next = DescendInside(surface_, point, foot, u, v);
        if ((next.point - point).SquaredLength() < (best.point - point).SquaredLength()) best = next;
      }
    }
    const bool hasMoved = best.u != foot.u || best.v != foot.v;
    foot = best;
    if (!hasMoved ||
        (creasesU_.FindStretches(foot.u).size() == 1 && creasesV_.FindStretches(foot.v).size() == 1))
      return foot;
  }
}

// Follows each way down from the pole; without any the pole itself is a foot.
void SurfaceProjector::AddFeetAtPole(const Point& point, const Pole& pole, std::vector<Foot>& feet) const {
  const std::vector<double>& along = pole.isRow ? v_ : u_;
  const double tip = (pole.isRow ? u_ : v_)[pole.line];
  const auto makeFoot = [&](double across, double t) {
    const double u = pole.isRow ? across : t, v = pole.isRow ? t : across;
    return Foot{u, v, Evaluate(surface_, u, v)};
  };
  const auto getDistance = [&](const Point& place) { return (place - point).SquaredLength(); };
  // The pole's own squared distance is the height to get below. As long as no way does, nearest
  // keeps the parameter along the line where the ring comes closest, since all of them give the
  // same point at the tip.
  Foot nearest = makeFoot(tip, along.front());
  const double height = getDistance(nearest.point);
  double lowest = INFINITY;
  bool goesDown = false;
  for (const Pole::Ring& ring : pole.rings) {
    std::vector<double> distances;
    for (const Point& place : ring.points) distances.push_back(getDistance(place));
    const size_t last = along.size() - 1;
    // Looks for the low places of the ring. Of the distances 3, 2, 2, 4 the second one counts and
    // the third doesn't.
    for (size_t i = 0; i <= last; ++i) {
      // Of equal ones the first counts.
      if ((i > 0 && distances[i - 1] <= distances[i]) || (i < last && distances[i + 1] < distances[i]))
        continue;
      // The fixed interval has no length, so that parameter is always stuck, and DescendInside
      // refines the place along the ring alone, between the neighbouring samples.
      const Interval stretch{along[i - (i > 0)], along[i + (i < last)]},
          fixed{ring.parameter, ring.parameter};
      const Foot way = DescendInside(surface_, point, makeFoot(ring.parameter, along[i]),
                                     pole.isRow ? fixed : stretch, pole.isRow ? stretch : fixed);
      const double distance = getDistance(way.point);
      if (distance < height) {
        feet.push_back(Descend(point, way));
        goesDown = true;
      } else if (distance < lowest) {
        lowest = distance;
        nearest = makeFoot(tip, pole.isRow ? way.v : way.u);
      }
    }
  }
  if (!goesDown) feet.push_back(nearest);
}

// Round the edge of a thin blade there may be a nearer place, but no sample that tells. Walks on from the
// foot along both parameters, and gives the places where it comes down again.
std::vector<Foot> SurfaceProjector::FindPlacesBehindBends(const Point& point, const Foot& foot) const {
  constexpr double kWays[] = {0.3, 0.6, 1, 1.5, 2, 3, 4, 6, 8};  // in samples
  std::vector<Foot> places;
  for (const bool isU : {true, false}) {
    const std::vector<double>& samples = isU ? u_ : v_;
    const double parameter = isU ? foot.u : foot.v;
    // The width of the sample step around the foot sets the stride, back first and then forward.
    const auto next = std::lower_bound(samples.begin() + 1, samples.end() - 1, parameter);
    for (const double step : {next[-1] - next[0], next[0] - next[-1]}) {
      Foot last = foot;
      double lastDistance = (foot.point - point).SquaredLength();
      bool goesDown = false;
      for (const double way : kWays) {
        const double t = parameter + way * step;
        if (t < samples.front() || t > samples.back()) break;
        const double u = isU ? t : foot.u, v = isU ? foot.v : t;
        const Foot place{u, v, Evaluate(surface_, u, v)};
        const double distance = (place.point - point).SquaredLength();
        // Stops when the distance rises again after a fall. From 4 at the foot over 5, 7, 6, 5.5
        // and 5.8 it gives the place with 5.5. That may be farther than the foot; the descent from
        // there shows what it is worth.
        if (goesDown && distance > lastDistance) break;
        goesDown = distance < lastDistance;
        last = place;
        lastDistance = distance;
      }
      if (goesDown) places.push_back(last);
    }
  }
  return places;
}

std::vector<Foot> SurfaceProjector::FindFeet(const Point& point, double maxDistance) const {
  const size_t rows = u_.size(), columns = v_.size();
  std::vector<double> distances;
  distances.reserve(samples_.size());
  for (const Point& sample : samples_) distances.push_back((sample - point).SquaredLength());
  // Among the neighbours on one side, or on both for side 0.
  const auto isLowest = [&](size_t i, size_t j, int sideU, int sideV) {
    // Side -1 looks at the lower neighbour, 1 at the upper one, 0 at both, always with the sample
    // itself and never past the grid. Equal neighbours both pass; add drops feet found twice.
    const auto getFirst = [](size_t k, int side) { return k - (k > 0 && side <= 0); };
    const auto getLast = [](size_t k, int side, size_t count) { return k + (k + 1 < count && side >= 0); };
    for (size_t k = getFirst(i, sideU); k <= getLast(i, sideU, rows); ++k) {
      for (size_t m = getFirst(j, sideV); m <= getLast(j, sideV, columns); ++m) {
        if (distances[k * columns + m] < distances[i * columns + j]) return false;
      }
    }
    return true;
  };
  // A parabola through the next samples says so.
  const auto goesDown = [](const double* here, ptrdiff_t step) {
    // The distances 10, 11, 20 give 44 < 50: the parabola falls at first, although both samples
    // are higher. Four steps in each span ensure that an inner edge has two samples on either
    // side.
    return step != 0 && 4 * here[step] < 3 * *here + here[2 * step];
  };
  // Behind an edge it may go down to a place that is higher than what lies before the edge.
  const auto goesDownBehindEdge = [&](size_t i, size_t j) {
    const double* here = &distances[i * columns + j];
    // Across an edge both sides are tried, -1 and 1. Without an edge the loop runs once with 0,
    // for which goesDown says no.
    for (int sideU = creasesU_.isEdge[i] ? -1 : 0; sideU <= 1; sideU += 2) {
      for (int sideV = creasesV_.isEdge[j] ? -1 : 0; sideV <= 1; sideV += 2) {
        if ((goesDown(here, sideU * static_cast<ptrdiff_t>(columns)) || goesDown(here, sideV)) &&
            isLowest(i, j, sideU, sideV))
          return true;
      }
    }
    return false;
  };
  std::vector<Foot> feet;
  Foot nearest;
  double leastDistance = INFINITY;
  const auto add = [&](const Foot& foot) {
    const double distance = (foot.point - point).Length();
    // The nearest foot is kept even if it is beyond maxDistance, because the search behind bends
    // starts from it.
    if (distance < leastDistance) {
      leastDistance = distance;
      nearest = foot;
    }
    if (!(distance <= maxDistance)) return;
    // Compares parameters, not points, so a place that two parameters reach, as on the seam of a
    // closed surface, is given twice.
    const bool isKnown = std::any_of(feet.begin(), feet.end(), [&](const Foot& other) {
      return std::abs(foot.u - other.u) <= 1e-7 * surface_.GetDomainU().GetLength() &&
             std::abs(foot.v - other.v) <= 1e-7 * surface_.GetDomainV().GetLength();
    });
    if (!isKnown) feet.push_back(foot);
  };
  for (const Pole& pole : poles_) {
    std::vector<Foot> found;
    AddFeetAtPole(point, pole, found);
    std::for_each(found.begin(), found.end(), add);
  }
  for (size_t i = 0; i < rows; ++i) {
    for (size_t j = 0; j < columns; ++j) {
      if (isPole_[i * columns + j]) continue;
      const double* here = &distances[i * columns + j];
      // The shortcut compares the neighbours along v, which lie next to each other in memory. It
      // must not apply at edges, where a sample that isn't the lowest can still lead to a foot.
      const bool isEdge = creasesU_.isEdge[i] || creasesV_.isEdge[j];
      // Most samples need no closer look.
      if (!isEdge && ((j > 0 && here[-1] < *here) || (j + 1 < columns && here[1] < *here))) continue;
      if (!isLowest(i, j, 0, 0) && !(isEdge && goesDownBehindEdge(i, j))) continue;
      add(Descend(point, {u_[i], v_[j], samples_[i * columns + j]}));
    }
  }
  // The places are all found before the first of them is added, so it doesn't matter that add may
  // change nearest meanwhile.
  if (leastDistance < INFINITY) {
    for (const Foot& place : FindPlacesBehindBends(point, nearest)) add(Descend(point, place));
  }
  // The nearest foot comes first; equally distant ones stay in the order in which they were found.
  std::stable_sort(feet.begin(), feet.end(), [&](const Foot& a, const Foot& b) {
    return (a.point - point).SquaredLength() < (b.point - point).SquaredLength();
  });
  return feet;
}

}  // namespace kit
