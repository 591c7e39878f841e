/*
 * Places a profile point outside a flat face: within the rim's radius the face is nearest, beyond
 * it the rim itself.
 */
#include "collision/contact/werkzeug_irreg.h"

namespace prof {

Profillage Werkzeug_irreg::LageZurFlaeche(Profilpunkt point, Profilpunkt rim, Profilpunkt faceNormal) {
  const Profilpunkt fromRim = point - rim;
  if (fromRim.r <= 0) return {faceNormal.Dot(fromRim), {rim.z, point.r}, faceNormal, faceNormal};
  const double distance = fromRim.Length();
  const Profilpunkt normal = fromRim * (1 / distance);
  return {distance, rim, normal, normal};
}

}  // namespace prof
