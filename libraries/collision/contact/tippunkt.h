// The placement of a tool element in the world.
#pragma once

#include "collision/contact/profil.h"
#include "platform/os/krexport.h"

namespace prof {

// The element's frame has its origin at the tool point and its z axis along the tool axis; the other two
// axes are any that complete it, for no element depends on them.
struct KR_EXPORT Tippunkt {
  Vektor ursprung;
  Vektor x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};  // the frame's axes in the world

  Tippunkt() = default;
  // The axis is a unit vector. Coordinates that are not finite raise TippunktFehler.
  Tippunkt(const Vektor& point, const Vektor& axis);
  // For a caller that keeps track of all three axes.
  Tippunkt(const Vektor& point, const Vektor& x, const Vektor& y, const Vektor& z);
};

inline Vektor richtungInWerkzeug(const Tippunkt& tip, const Vektor& world) {
  return {tip.x.Dot(world), tip.y.Dot(world), tip.z.Dot(world)};
}
inline Vektor punktInWerkzeug(const Tippunkt& tip, const Vektor& world) {
  return richtungInWerkzeug(tip, world - tip.ursprung);
}
inline Vektor richtungInWelt(const Tippunkt& tip, const Vektor& v) {
  return tip.x * v.x + tip.y * v.y + tip.z * v.z;
}
inline Vektor punktInWelt(const Tippunkt& tip, const Vektor& p) {
  return richtungInWelt(tip, p) + tip.ursprung;
}

}  // namespace prof
