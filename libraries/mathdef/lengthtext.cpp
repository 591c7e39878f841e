#include "mathdef/lengthtext.h"

#include <cmath>

namespace measures {

misc::krstring GetLengthText(double length, krUnitsFactory::Units units) {
  const bool isInch = units == krUnitsFactory::Inch;
  return misc::ToString(length, isInch ? 4 : 2) + (isInch ? L" inch" : L" mm");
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
