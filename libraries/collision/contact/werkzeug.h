// The tool elements of the contact engine: convex solids of revolution about the z axis of their own frame.
//
// An element answers how far it is from a point, a line or a plane, where they touch, and whether the answer
// holds for the piece of a mesh that the point, line or plane belongs to. It knows nothing of meshes, and a
// simplex (simplex.h) knows nothing of shapes.
//
// A new element derives from Werkzeug and describes its profile; the questions in space are answered here.
#pragma once

#include "collision/contact/profil.h"
#include "platform/os/krexport.h"

namespace prof {

// The nearest points of two bodies.
struct Kontakt {
  double abstand;  // mm; where they overlap, minus the largest depth that the mesh piece reaches
  Vektor normale;  // unit, from the element towards the other body; zero where it is not unique
  Vektor punkt;    // the element's nearest point; where they overlap, the deepest point of the other body
};

// How a point of the half-plane lies to an element.
struct Profillage {
  double abstand;       // negative inside
  Profilpunkt punkt;    // the nearest boundary point; for a point inside that point itself
  Profilpunkt normale;  // unit, outward, of the nearest piece of the boundary
  // Of a second piece that is equally near, a flat face if one of them is; else the same as the first.
  Profilpunkt normale2;
};

class KR_EXPORT Werkzeug {
 public:
  virtual ~Werkzeug() = default;

  // The largest distance of an element point from the frame's origin.
  double GetHuellradius() const { return huellradius_; }

  Kontakt AbstandPunkt(const Vektor& point) const;

  struct Punktkontakt : Kontakt {
    Seitentest seiten;
  };
  // Of a corner of a mesh piece with its arriving and its leaving edge, zero where it has none.
  Punktkontakt AbstandPunkt(const Vektor& point, const Vektor& arriving, const Vektor& leaving) const;

  struct Linienkontakt : Kontakt {
    bool gilt;  // false: the triangle on the inward side of the line comes closer or reaches deeper
  };
  // The smallest distance over the whole line. One that is perpendicular to the axis ends at the point and at
  // point + direction: over a flat face all its points would be equally near.
  Linienkontakt AbstandGerade(const Vektor& point, const Vektor& direction, const Vektor& inward = {}) const;

  // The smallest distance over the whole plane; the normal is a unit vector.
  Kontakt AbstandEbene(const Vektor& point, const Vektor& normal) const;

  // The radius of the cross-section, 0 above and below the element.
  virtual double RadiusInHoehe(double z) const = 0;

  // The element's point that lies farthest in a direction of the half-plane, which must have a length.
  virtual Profilpunkt Stuetzpunkt(Profilpunkt direction) const = 0;
  // How far the element reaches from the frame's origin in that direction: the largest dot product with one
  // of its points.
  double Reichweite(Profilpunkt direction) const {
    return direction == Profilpunkt() ? 0 : direction.Dot(Stuetzpunkt(direction));
  }

 protected:
  // The middle height is where a line parallel to the axis is measured if all heights are equally near.
  // Dimensions that are not finite raise WerkzeugFehler: they show in the radius.
  Werkzeug(double huellradius, double middleHeight);
  Werkzeug(const Werkzeug&) = default;
  Werkzeug& operator=(const Werkzeug&) = delete;

  virtual Profillage Lage(Profilpunkt point) const = 0;

  // The curve point with the smallest signed distance, and its place; planes ask by a line through the axis.
  // Where the search has found a point on the border between two pieces it says so in the place: seen again,
  // rounding could hide it.
  struct Tiefpunkt {
    double height;  // on the curve
    Profillage lage;
  };
  virtual Tiefpunkt Tiefster(const Profilkurve& curve) const = 0;

  // The same of another element, for those made from one.
  static Profillage GetLage(const Werkzeug& element, Profilpunkt point) { return element.Lage(point); }
  static Tiefpunkt GetTiefster(const Werkzeug& element, const Profilkurve& curve) {
    return element.Tiefster(curve);
  }

 private:
  double huellradius_, middleHeight_;
};

}  // namespace prof
