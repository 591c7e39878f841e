// Takes the kinks out of a map of quadratic pieces.
#pragma once

#include <vector>

#include "mathdef/krpiecewisequadraticmap.h"

namespace RotConfSpace {

struct krKinkSmoothing {
  double curvature = 1;  // of the parabolas that bridge a kink
  // Which way the map should move: upwards, as the lower wall of a channel does, or downwards. Kinks that
  // bend the other way still move it against that, as far as keptStretches lets them.
  bool isLower = true;
  double threshold = 0.00017453292519943295;  // radians; smaller kinks stay
  // Starts and ends by turns, ascending. Where the map would have to go the other way it keeps these
  // stretches as long as possible; kinks left there are only rounded.
  std::vector<double> keptStretches = {};
  bool keepsEnds = false;  // no parabola reaches an end of the map
};

// The map is best about 1 wide.
KR_EXPORT void SmoothMap(krPiecewiseQuadraticMap& map, const krKinkSmoothing& smoothing);

}  // namespace RotConfSpace
