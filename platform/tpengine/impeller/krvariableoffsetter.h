// Offsets that a host gives along the blades, by layer.
#pragma once

#include <map>

#include "mathdef/krlinearspline.h"

namespace RotConfSpace {

struct krVariableOffsetter {
  // The places of the first and the last layer, between which the tables are interpolated.
  double firstV = 0, lastV = 1;
  // By place between these two, 0 to 1: offsets by blade position, 0 to 4.
  std::map<double, mathdef::krLinearSpline<double, double>> tables;

  // 0 without tables; beyond the first and the last one these hold.
  double GetOffset(double bladePosition, double v) const;
};

}  // namespace RotConfSpace
