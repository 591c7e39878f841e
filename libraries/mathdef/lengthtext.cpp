#include "mathdef/lengthtext.h"

#include <cmath>

namespace measures {

misc::krstring GetLengthText(double length, krUnitsFactory::Units units) {
  const bool isInch = units == krUnitsFactory::Inch;
  unsigned short decimals = isInch ? 4 : 2;
  // Fine work has lengths with nothing but zeros there. Below a millionth they are rounding errors.
  if (std::abs(length) >= 1e-6) {
    while (std::abs(length) * std::pow(10, decimals) < 0.95) ++decimals;
  }
  return misc::ToString(length, decimals) + (isInch ? L" inch" : L" mm");
}

misc::krstring GetPlaceText(const std::optional<cadcam::krTPoint3d<double>>& place,
                            krUnitsFactory::Units units) {
  if (!place) return {};
  const double digits = units == krUnitsFactory::Inch ? 1e4 : 100;
  const auto getText = [&](double length) {
    return GetLengthText(std::round(length * digits) / digits + 0.0, units);  // never "-0.00 mm"
  };
  return L" One such place is at x " + getText(place->x) + L", y " + getText(place->y) + L", z " +
         getText(place->z) + L".";
}

}  // namespace measures
