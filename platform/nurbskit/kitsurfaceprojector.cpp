/*
 * Finds the places of a surface that are nearest to a point. A grid of samples, taken once in the
 * constructor, supplies the starts: each sample that no neighbour beats is refined with Newton
 * steps down the squared distance. Steps are accepted only if they come nearer, so a foot never
 * ends up farther away than its start. Queries only read the members, and results from several
 * starts that meet in one place are merged.
 */
#include "platform/nurbskit/kitsurfaceprojector.h"

#include <algorithm>
#include <cmath>

namespace kit {
namespace {

// Three steps in each span.
std::vector<double> GetSampleParameters(const std::vector<double>& knots) {
  // Repeated knots add nothing: 0, 0, 1, 3 gives 0, 1/3, 2/3, 1, 5/3, 7/3, 3. Knots go in
  // unchanged, so a search that starts on one is recognized by the exact comparison in
  // IsInnerKnot.
  std::vector<double> parameters{knots.front()};
  for (const double knot : knots) {
    const double last = parameters.back();
    if (knot == last) continue;
    for (int i = 1; i < 3; ++i) parameters.push_back(last + (knot - last) * i / 3);
    parameters.push_back(knot);
  }
  return parameters;
}

// One of the two parameters, with its part of the equations.
struct Unknown {
  // Slope and curvature are the first and second derivative of half the squared distance. Speed is
  // the squared length of the surface's derivative, the part of the curvature that can't be
  // negative.
  double value, slope, curvature, speed;
  Interval domain;
  // At a border that the way down leads across.
  bool IsStuck() const { return (value <= domain.low && slope >= 0) || (value >= domain.high && slope <= 0); }
};

bool IsInnerKnot(const std::vector<double>& knots, double t) {
  // The outer knots are left out, since the surface goes on to one side of them only.
  return t > knots.front() && t < knots.back() && std::binary_search(knots.begin(), knots.end(), t);
}

// One of Newton's steps, shortened until it comes nearer. False when it never does.
bool StepDown(const Surface& surface, const Point& point, Side sideU, Side sideV, Foot& foot) {
  const Interval domainU = surface.GetDomainU(), domainV = surface.GetDomainV();
  SurfaceDerivatives d;
  EvaluateDerivatives(surface, foot.u, foot.v, 2, sideU, sideV, d);
  const Point offset = d[0][0] - point;
  const Unknown a{foot.u, offset.Dot(d[1][0]), d[1][0].SquaredLength() + offset.Dot(d[2][0]),
                  d[1][0].SquaredLength(), domainU};
  const Unknown b{foot.v, offset.Dot(d[0][1]), d[0][1].SquaredLength() + offset.Dot(d[0][2]),
                  d[0][1].SquaredLength(), domainV};
  const double mixed = d[1][0].Dot(d[0][1]) + offset.Dot(d[1][1]);
  const auto stepAlone = [](const Unknown& unknown) {
    // Where the distance curves downwards, Newton's step would lead uphill. Speed then takes over:
    // slope 2, curvature -1 and speed 8 give the step -0.25.
    const double curvature = unknown.curvature > 0 ? unknown.curvature : unknown.speed;
    return unknown.IsStuck() || !(curvature > 0) ? 0 : -unknown.slope / curvature;
  };
  double stepU = stepAlone(a), stepV = stepAlone(b);
  const double determinant = a.curvature * b.curvature - mixed * mixed;
  // Both parameters are solved together only if the matrix is clearly positive definite, which
  // makes the joint step lead downhill. Otherwise, or with one parameter stuck at a border, the
  // separate steps stay.
  if (!a.IsStuck() && !b.IsStuck() && a.curvature > 0 && determinant > 1e-12 * a.curvature * b.curvature) {
    stepU = (mixed * b.slope - b.curvature * a.slope) / determinant;
    stepV = (mixed * a.slope - a.curvature * b.slope) / determinant;
  }
  const double distance = offset.SquaredLength();
  for (int halving = 0; halving < 40; ++halving, stepU *= 0.5, stepV *= 0.5) {
    const double nextU = domainU.Clamp(foot.u + stepU), nextV = domainV.Clamp(foot.v + stepV);
    // Nothing is left of the step after clamping or rounding, and further halving can't change
    // that.
    if (nextU == foot.u && nextV == foot.v) break;
    const Point next = Evaluate(surface, nextU, nextV);
    // Negated so that a distance that is NaN counts as no gain.
    if (!((next - point).SquaredLength() < distance)) continue;
    foot = {nextU, nextV, next};
    return true;
  }
  return false;
}

}  // namespace

// The samples are computed from u_ and v_, so these must stay declared before samples_.
SurfaceProjector::SurfaceProjector(const Surface& surface)
    : surface_(surface),
      u_(GetSampleParameters(surface.knotsU)),
      v_(GetSampleParameters(surface.knotsV)),
      samples_(EvaluateGrid(surface, u_, v_)) {}

Foot SurfaceProjector::Approach(const Point& point, double u, double v) const {
  u = surface_.GetDomainU().Clamp(u);
  v = surface_.GetDomainV().Clamp(v);
  Foot foot{u, v, Evaluate(surface_, u, v)};
  const auto stepDown = [&](Side sideU, Side sideV) { return StepDown(surface_, point, sideU, sideV, foot); };
  constexpr int kMostSteps = 100;
  for (int i = 0; i < kMostSteps; ++i) {
    // After any success the search starts again with the right-hand derivatives; it ends once no
    // side leads down, or after kMostSteps.
    if (stepDown(Side::Right, Side::Right)) continue;
    // At a knot there may be an edge, with another way down on each side.
    const bool isKnotU = IsInnerKnot(surface_.knotsU, foot.u), isKnotV = IsInnerKnot(surface_.knotsV, foot.v);
    if (isKnotU && stepDown(Side::Left, Side::Right)) continue;
    if (isKnotV && stepDown(Side::Right, Side::Left)) continue;
    if (isKnotU && isKnotV && stepDown(Side::Left, Side::Left)) continue;
    break;
  }
  return foot;
}

std::vector<Foot> SurfaceProjector::FindFeet(const Point& point, double maxDistance) const {
  const size_t rows = u_.size(), columns = v_.size();
  std::vector<double> distances;
  distances.reserve(samples_.size());
  for (const Point& sample : samples_) distances.push_back((sample - point).SquaredLength());
  const auto isLowest = [&](size_t i, size_t j) {
    // The condition is subtracted as 0 or 1, which keeps the unsigned index from wrapping in the
    // first row.
    for (size_t k = i - (i > 0); k <= std::min(i + 1, rows - 1); ++k) {
      for (size_t m = j - (j > 0); m <= std::min(j + 1, columns - 1); ++m) {
        // Equal neighbours don't rule each other out. A flat stretch thus gives several starts,
        // whose results the check for known feet merges.
        if (distances[k * columns + m] < distances[i * columns + j]) return false;
      }
    }
    return true;
  };
  std::vector<Foot> feet;
  for (size_t i = 0; i < rows; ++i) {
    for (size_t j = 0; j < columns; ++j) {
      if (!isLowest(i, j)) continue;
      const Foot foot = Approach(point, u_[i], v_[j]);
      if (!((foot.point - point).Length() <= maxDistance)) continue;
      const bool isKnown = std::any_of(feet.begin(), feet.end(), [&](const Foot& other) {
        // Compared relative to the domain. Feet at opposite ends of a closed surface are the same
        // point in space but both stay in the list.
        return std::abs(foot.u - other.u) <= 1e-7 * surface_.GetDomainU().GetLength() &&
               std::abs(foot.v - other.v) <= 1e-7 * surface_.GetDomainV().GetLength();
      });
      if (!isKnown) feet.push_back(foot);
    }
  }
  std::stable_sort(feet.begin(), feet.end(), [&](const Foot& a, const Foot& b) {
    return (a.point - point).SquaredLength() < (b.point - point).SquaredLength();
  });
  return feet;
}

}  // namespace kit
