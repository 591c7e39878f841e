/*
 * Formats lengths and positions with their unit, choosing the decimals by size.
 */
#include "mathdef/lengthtext.h"

#include <cmath>

namespace measures {

misc::krstring GetLengthText(double length, krUnitsFactory::Units units) {
  const bool isInch = units == krUnitsFactory::Inch;
  // The limit 0.95 stands for a last digit that rounds to 1: 0.0096 mm stays at two decimals as
  // 0.01, while 0.004 needs a third.
  unsigned short decimals = isInch ? 4 : 2;
  // Fine work has lengths with nothing but zeros there. Below a millionth they are rounding errors.
  if (std::abs(length) >= 1e-6) {
    while (std::abs(length) * std::pow(10, decimals) < 0.95) ++decimals;
  }
  return misc::ToString(length, decimals) + (isInch ? L" inch" : L" mm");
}

misc::krstring GetPositionText(double position, krUnitsFactory::Units units) {
  // Rounding first leaves either 0 or at least one unit of the last decimal, so GetLengthText adds
  // no decimals: 0.004 mm becomes 0.00 mm.
  const double digits = units == krUnitsFactory::Inch ? 1e4 : 100;
  return GetLengthText(std::round(position * digits) / digits + 0.0, units);  // never "-0.00 mm"
}

misc::krstring GetPlaceText(const std::optional<cadcam::krTPoint3d<double>>& place,
                            krUnitsFactory::Units units) {
  if (!place) return {};
  return L" One such place is at x " + GetPositionText(place->x, units) + L", y " +
         GetPositionText(place->y, units) + L", z " + GetPositionText(place->z, units) + L".";
}

}  // namespace measures
