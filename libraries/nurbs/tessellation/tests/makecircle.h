// A round border in the parameters of a surface.
#pragma once

#include <cmath>
#include <vector>

#include "mathdef/krangles.h"
#include "nurbs/kit/kitcurveonsurface.h"

namespace kit {

// The first point lies at the phase, in radians.
inline std::vector<ParameterPoint> MakeCircle(double x, double y, double radius, int count,
                                              double phase = 0) {
  std::vector<ParameterPoint> points;
  for (int i = 0; i < count; ++i) {
    const double angle = phase + 2 * mathdef::kPi * i / count;
    points.push_back({x + radius * std::cos(angle), y + radius * std::sin(angle)});
  }
  return points;
}

}  // namespace kit
