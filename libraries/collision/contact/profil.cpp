#include "collision/contact/profil.h"

#include <algorithm>

#include "collision/contact/solvers.h"

namespace prof {

namespace {

// The nearest point of a line that the axis folds: on the arm that lies on the point's side.
double nearestOnFoldedLine(double height, double radius, const Profilkurve& curve) {
  const double arm = height < curve.h0 ? -std::sqrt(curve.k) : std::sqrt(curve.k);
  return (height + arm * radius + curve.k * curve.h0) / (1 + curve.k);
}

int sideOf(double smallest, double largest) {
  return smallest > kSeite ? 1 : largest < -kSeite ? -1 : 0;
}

// The part of [0, 1] in which the linear function from f0 to f1 stays at or below the limit.
struct Range {
  double low = 0, high = 1;
  bool IsEmpty() const { return low > high; }
};
Range rangeBelow(double limit, double f0, double f1) {
  if (f0 <= limit && f1 <= limit) return {};
  if (f0 > limit && f1 > limit) return {1, 0};
  const double crossing = (limit - f0) / (f1 - f0);
  return f0 <= limit ? Range{0, crossing} : Range{crossing, 1};
}
Range intersect(Range a, Range b) {
  return {std::max(a.low, b.low), std::min(a.high, b.high)};
}

// Whether a disc of the given radius about the origin reaches into both half-planes p x <= c and q x <= d,
// none of which it misses alone.
bool reachesBoth(double radius, const Vektor& p, double c, const Vektor& q, double d) {
  const auto nearest = [](const Vektor& normal, double offset) {
    return offset < 0 ? normal * (offset / vecDot2(normal, normal)) : Vektor();
  };
  const Vektor onP = nearest(p, c), onQ = nearest(q, d);
  if (vecDot2(q, onP) <= d || vecDot2(p, onQ) <= c) return true;
  const double determinant = p.x * q.y - p.y * q.x;
  return determinant != 0 &&
         vecLen2({c * q.y - d * p.y, d * p.x - c * q.x, 0}) <= radius * std::abs(determinant);
}

}  // namespace

Profilpunkt Profilkurve::GetPoint(double h) const {
  return {origin + h, radiusOnEllipse(*this, h)};
}

double radiusOnEllipse(const Profilkurve& curve, double h) {
  const double u = h - curve.h0;
  return std::sqrt(curve.k * u * u + curve.r0 * curve.r0);
}

double profileFootDerivative(Profilpunkt point, const Profilkurve& curve, double h) {
  const double r = radiusOnEllipse(curve, h);
  return h - curve.GetHeight(point.z) + (r - point.r) * (curve.k * (h - curve.h0) / r);
}

double contactDebugSolve(Profilpunkt point, const Profilkurve& curve) {
  const double start = curve.GetHeight(point.z);
  if (curve.r0 < kLaenge) return nearestOnFoldedLine(start, point.r, curve);
  double end = curve.h0;
  if (curve.r0 < point.r) {
    const double s = std::sqrt((point.r * point.r - curve.r0 * curve.r0) / curve.k);
    end += curve.h0 > start ? -s : s;
  }
  // Where the curve all but touches the point, an error of the foot is one of the distance.
  const double tolerance = 1e-12 / std::sqrt(1 + curve.k);
  const double slopeAtStart = profileFootDerivative(point, curve, start), slopeAtEnd = end - start;
  if (std::abs(slopeAtStart) < 1e-13) return start;
  if (std::abs(slopeAtEnd) <= tolerance) return end;
  return pegasus([&](double h) { return profileFootDerivative(point, curve, h); }, start, slopeAtStart, end,
                 slopeAtEnd, tolerance, 1e-13);
}

double nearestProfilePointOnAxis(const Profilkurve& curve, double z) {
  return (curve.k * curve.h0 + curve.GetHeight(z)) / (curve.k + 1);
}

int profileLineIntersect(const Profilkurve& curve, double slope, double intercept, double (&heights)[2]) {
  // Where the line meets the axis the two heights of a steep curve may fall together: count from there.
  const double start = curve.k > 1 || slope == 0 ? curve.h0 : -intercept / slope - curve.origin;
  const double h0 = curve.h0 - start, atStart = intercept + slope * (curve.origin + start);
  const double a = curve.k - slope * slope;
  const double b = -2 * (curve.k * h0 + slope * atStart);
  const double c = curve.k * h0 * h0 + curve.r0 * curve.r0 - atStart * atStart;

  int count = 0;
  const auto keep = [&](double h) {
    if (slope * h + atStart >= -kLaenge) heights[count++] = start + h;
  };
  if (std::abs(a) <= kLaenge) {
    if (std::abs(b) <= kLaenge) throw WerkzeugFehler();
    keep(-c / b);
    return count;
  }
  const double middle = -b / (2 * a);
  const double discriminant = middle * middle - c / a;
  const double tolerance = kLaenge / (1 + curve.k);  // a flat curve covers much radius in little height
  if (discriminant < -tolerance) return 0;
  const double s = std::sqrt(std::max(0.0, discriminant));
  if (s * s < kLaenge * tolerance) {
    keep(middle);
  } else {
    // The root next to 0 follows from their product: the difference would lose its digits.
    const double far = middle + std::copysign(s, middle), near = c / (a * far);
    keep(std::min(near, far));
    keep(std::max(near, far));
  }
  return count;
}

bool isNearPosition(double distance, double sine, const Vektor& pointA, const Vektor& axisA,
                    const Vektor& pointB, const Vektor& axisB) {
  const double cosine = axisA.Dot(axisB);
  return SquaredDistance(pointA, pointB) < distance * distance && 1 - cosine * cosine < sine * sine;
}

Seitentest heightSideTest(Profilpunkt a, Profilpunkt b, Profilpunkt arriving, Profilpunkt leaving) {
  const double arrivingA = a.Dot(arriving), leavingA = a.Dot(leaving);
  if (a == b) {
    // Nearly always: not worth the search for a common normal.
    const int arrivingSide = sideOf(arrivingA, arrivingA), leavingSide = sideOf(leavingA, leavingA);
    return {arrivingSide <= 0 && leavingSide >= 0, arrivingSide, leavingSide};
  }
  const double arrivingB = b.Dot(arriving), leavingB = b.Dot(leaving);
  const Range common =
      intersect(rangeBelow(kSeite, arrivingA, arrivingB), rangeBelow(kSeite, -leavingA, -leavingB));
  return {!common.IsEmpty(), sideOf(std::min(arrivingA, arrivingB), std::max(arrivingA, arrivingB)),
          sideOf(std::min(leavingA, leavingB), std::max(leavingA, leavingB))};
}

Seitentest coneSideTest(Profilpunkt ring, const Vektor& arriving, const Vektor& leaving) {
  const auto side = [&](const Vektor& v) {
    const double axial = ring.z * v.z, radial = ring.r * vecLen2(v);
    return sideOf(axial - radial, axial + radial);
  };
  Seitentest test{true, side(arriving), side(leaving)};
  test.gilt =
      test.ankommend <= 0 && test.abgehend >= 0 &&
      reachesBoth(ring.r, arriving, kSeite - ring.z * arriving.z, -leaving, kSeite + ring.z * leaving.z);
  return test;
}

bool sideAgainstAxis(Profilpunkt a, Profilpunkt b, Profilpunkt edge, Profilpunkt inward) {
  // Only a normal across the edge counts. Along a horizontal edge all of them are.
  constexpr double kAcross = 1e-12;
  const double edgeA = a.Dot(edge), edgeB = b.Dot(edge);
  Range across = intersect(rangeBelow(kAcross, edgeA, edgeB), rangeBelow(kAcross, -edgeA, -edgeB));
  if (across.IsEmpty()) across.low = across.high = std::abs(edgeA) < std::abs(edgeB) ? 0 : 1;
  const double inwardA = a.Dot(inward), inwardB = b.Dot(inward);
  return std::max(inwardA + across.low * (inwardB - inwardA), inwardA + across.high * (inwardB - inwardA)) >=
         -kSeite;
}

bool slopeSideTest(Profilpunkt ring, const Vektor& edge, const Vektor& inward) {
  const double planLength = vecLen2(edge);
  if (planLength < kLaenge) return true;
  // The part of the normal along the edge's plan view is fixed, the part across it is free up to the ring.
  const double along = -ring.z * edge.z / planLength;
  const double across = std::sqrt(std::max(0.0, ring.r * ring.r - along * along));
  const double inwardAlong = vecDot2(edge, inward) / planLength;
  const double inwardAcross = (edge.x * inward.y - edge.y * inward.x) / planLength;
  return along * inwardAlong + across * std::abs(inwardAcross) + ring.z * inward.z >= -kSeite;
}

}  // namespace prof
