// Offsets that a host gives along the blades, by layer.
#pragma once

#include <map>

#include "engine/job/krimpellertiltdata.h"
#include "mathdef/krlinearspline.h"
#include "misc/files/krfilename.h"

namespace RotConfSpace {

struct krVariableOffsetter {
  // The places of the first and the last layer, between which the tables are interpolated.
  double firstV = 0, lastV = 1;
  // By place between these two, 0 to 1: offsets by blade position, 0 to 4.
  std::map<double, mathdef::krLinearSpline<double, double>> tables;

  // 0 without tables; beyond the first and the last one these hold.
  double GetOffset(double bladePosition, double v) const;
};

// Fills an offsetter, in place of what it holds. Behind the last place round the blade the first one follows.
struct krVariableOffsetterFactory {
  static void CopyOffsetValues(const std::vector<krImpellerOffsetValues>& values,
                               krVariableOffsetter& offsetter);
  // From lines "place, blade position, offset", parted by blanks. What is no such file, holds more than
  // 100,000 lines or numbers that aren't finite raises.
  static void ParseFile(const misc::krFileName& file, krVariableOffsetter& offsetter);
};

}  // namespace RotConfSpace
