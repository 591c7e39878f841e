// Cylinders and truncated cones.
#pragma once

#include "collision/contact/werkzeug_irreg.h"

namespace prof {

// Inside the solid, the points as far from one face as from the side lie on a straight line from the face's
// rim towards the axis. The two lines meet at half the height (flat elements: from there inward both faces
// are equally near) or reach the axis first (tall ones: between them a whole circle of the side is nearest).
class KR_EXPORT Kegelstumpf : public Werkzeug_irreg {
 public:
  double RadiusInHoehe(double z) const override;
  Profilpunkt Stuetzpunkt(Profilpunkt direction) const override;

 protected:
  // A height or radius below 1e-9 raises WerkzeugFehler.
  Kegelstumpf(double hoehe, double r_unten, double r_oben, double z_unten);

  bool IsHoch() const { return hoehe_ > 2 * std::sqrt(unten_.r * oben_.r); }

  Profillage Lage(Profilpunkt point) const override;
  Tiefpunkt Tiefster(const Profilkurve& curve) const override;

 private:
  // The straight line r = slope z + intercept.
  struct Halbierende {
    Halbierende(double slope, Profilpunkt start)
        : slope(slope), intercept(start.r - slope * start.z), cosine(1 / std::sqrt(1 + slope * slope)) {}
    double slope, intercept, cosine;
    double GetRadius(double z) const { return slope * z + intercept; }
    double GetAxisHeight() const { return -intercept / slope; }
    // Positive on the outer side.
    double GetDistance(Profilpunkt p) const { return (p.r - GetRadius(p.z)) * cosine; }
  };

  // The point's signed distance from the side's line is known.
  Profillage LageVonAussen(Profilpunkt point, double outside) const;
  Profillage LageAufHalbierender(Profilpunkt point, bool isTop) const;

  double hoehe_, steigung_, z_mitte_;
  double mantellaenge_;
  Profilpunkt mantelrichtung_, mantelnormale_;  // from the bottom rim to the top rim; outward
  Halbierende halbierende_unten_, halbierende_oben_;
};

// The proportions that a class refuses raise WerkzeugFehler: a flat cylinder is at most as high as wide, a
// flat cone at most 2 sqrt(r_unten r_oben) high; a left cone widens upwards, a right one downwards.
class KR_EXPORT Zylinder_flach : public Kegelstumpf {
 public:
  Zylinder_flach(double hoehe, double radius, double z_unten);
};
class KR_EXPORT Zylinder_hoch : public Kegelstumpf {
 public:
  Zylinder_hoch(double hoehe, double radius, double z_unten);
};
class KR_EXPORT Konus_links_flach : public Kegelstumpf {
 public:
  Konus_links_flach(double hoehe, double r_unten, double r_oben, double z_unten);
};
class KR_EXPORT Konus_links_hoch : public Kegelstumpf {
 public:
  Konus_links_hoch(double hoehe, double r_unten, double r_oben, double z_unten);
};
class KR_EXPORT Konus_rechts_flach : public Kegelstumpf {
 public:
  Konus_rechts_flach(double hoehe, double r_unten, double r_oben, double z_unten);
};
class KR_EXPORT Konus_rechts_hoch : public Kegelstumpf {
 public:
  Konus_rechts_hoch(double hoehe, double r_unten, double r_oben, double z_unten);
};

}  // namespace prof
