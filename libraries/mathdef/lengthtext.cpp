#include "mathdef/lengthtext.h"

namespace measures {

misc::krstring GetLengthText(double length, krUnitsFactory::Units units) {
  const bool isInch = units == krUnitsFactory::Inch;
  return misc::ToString(length, isInch ? 4 : 2) + (isInch ? L" inch" : L" mm");
}

}  // namespace measures
