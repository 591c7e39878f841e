// Most wheels repeat themselves round their axis: what was done in one sector serves the others, too.
#pragma once

#include <cmath>

#include "mathdef/krangles.h"

namespace RotConfSpace {

// How many sectors a wheel has that are the same but for a turn; krPreparedWheel counts them.
struct krSectors {
  int equal = 1;  // by their blades and fillets, as far as the slicer can tell
  int like = 1;   // the same for sectors that are meshed a little differently
  // By all that stands there, hub and clamps included, but for how it is parted into triangles; 1 where that
  // isn't known.
  int whole = 1;
  bool areHubsEqual = false;  // in the equal ones, as far as tools that cut the hub can tell
};

// The turn by whole sectors that is nearest to another one, in radians.
inline double RoundToSectors(double turn, int count) {
  const double sector = 2 * mathdef::kPi / count;
  return std::round(turn / sector) * sector;
}

}  // namespace RotConfSpace
