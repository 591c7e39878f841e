// A flat disc across the axis, which closes the cut of a tool element.
#pragma once

#include "collision/contact/torus.h"

namespace prof {

// It has no inside: whatever touches it is 0 away.
class KR_EXPORT Kreisscheibe : public Torus {
 public:
  Kreisscheibe(double radius, double z) : Torus({z, radius}, 0) {}
};

}  // namespace prof
