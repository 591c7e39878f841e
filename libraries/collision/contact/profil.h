// The profile half-plane, in which the tool elements answer: height z along the element's axis and distance
// r >= 0 from it. An element of revolution is a flat figure here, a straight line becomes a hyperbola, a
// plane the straight line of its steepest descent, which the axis may fold back.
#pragma once

#include <cmath>

#include "mathdef/krtpoint.h"

namespace prof {

using Vektor = cadcam::krTPoint3d<double>;

inline constexpr double kLaenge = 1e-9;  // mm; what is shorter counts as nothing
inline constexpr double kTouch = 1e-8;   // mm; what is nearer touches: the normal may be rounding
inline constexpr double kSeite = 1e-8;   // a direction this flat against a normal points to neither side

// Length and dot product in plan view, along the axis.
inline double vecLen2(const Vektor& v) {
  return std::sqrt(v.x * v.x + v.y * v.y);
}
inline double vecDot2(const Vektor& u, const Vektor& v) {
  return u.x * v.x + u.y * v.y;
}

// A point or a direction of the half-plane.
struct Profilpunkt {
  double z = 0, r = 0;

  friend constexpr bool operator==(const Profilpunkt&, const Profilpunkt&) = default;
  friend constexpr Profilpunkt operator+(Profilpunkt a, Profilpunkt b) { return {a.z + b.z, a.r + b.r}; }
  friend constexpr Profilpunkt operator-(Profilpunkt a, Profilpunkt b) { return {a.z - b.z, a.r - b.r}; }
  friend constexpr Profilpunkt operator-(Profilpunkt a) { return {-a.z, -a.r}; }
  friend constexpr Profilpunkt operator*(Profilpunkt a, double f) { return {a.z * f, a.r * f}; }
  constexpr double Dot(Profilpunkt b) const { return z * b.z + r * b.r; }
  double Length() const { return std::sqrt(Dot(*this)); }
};

// The distance from the axis of the points of a straight line: r(h) = sqrt(k (h - h0)^2 + r0^2).
// A line parallel to the axis has k = 0, one through the axis r0 = 0.
//
// The heights h on a curve count from its own origin: a line almost perpendicular to the axis passes an
// element within less height than the digits of z can tell apart.
struct Profilkurve {
  Profilkurve(double k, double vertexZ, double r0)
      : k(k), r0(r0), origin(k > 1 ? vertexZ : 0), h0(vertexZ - origin) {}

  double k, r0, origin, h0;

  double GetHeight(double z) const { return z - origin; }
  Profilpunkt GetPoint(double h) const;
};

double radiusOnEllipse(const Profilkurve& curve, double h);

// The slope at height h of half the squared distance between the curve and the point; 0 at the foot.
double profileFootDerivative(Profilpunkt point, const Profilkurve& curve, double h);

// The height of the curve point nearest to the given point. A WerkzeugFehler after values that are no
// numbers.
double contactDebugSolve(Profilpunkt point, const Profilkurve& curve);

// The height of the curve point nearest to the axis point at z.
double nearestProfilePointOnAxis(const Profilkurve& curve, double z);

// The heights, ascending, at which the curve meets the straight line r = slope z + intercept; returns their
// number. A line that the curve only approaches is a WerkzeugFehler.
int profileLineIntersect(const Profilkurve& curve, double slope, double intercept, double (&heights)[2]);

// Whether two tool positions are closer than the distance and their axes than the angle with this sine.
bool isNearPosition(double distance, double sine, const Vektor& pointA, const Vektor& axisA,
                    const Vektor& pointB, const Vektor& axisB);

// The normals that an element offers at the point where it is nearest to a simplex, and whether one of them
// proves that the point is the right one.
//
// Where two pieces of the profile are equally near, every direction between their outward normals is one
// (a and b, in the half-plane); on the axis it is the whole ring of a normal turned about it. The simplex
// comes closer nowhere else exactly when one normal points away from none of its directions.

// Sides: 1 when every normal agrees with the direction, -1 when every normal is against it, else 0.
struct Seitentest {
  bool gilt = true;
  int ankommend = 0, abgehend = 0;
};

// A corner with an edge that arrives at it and one that leaves it; a zero vector stands for no edge.
Seitentest heightSideTest(Profilpunkt a, Profilpunkt b, Profilpunkt arriving, Profilpunkt leaving);
Seitentest coneSideTest(Profilpunkt ring, const Vektor& arriving, const Vektor& leaving);

// A point of an edge with the direction that leads from it into its triangle.
bool sideAgainstAxis(Profilpunkt a, Profilpunkt b, Profilpunkt edge, Profilpunkt inward);
bool slopeSideTest(Profilpunkt ring, const Vektor& edge, const Vektor& inward);

}  // namespace prof
