// Lengths in texts for the user.
#pragma once

#include "mathdef/krunits.h"

namespace measures {

// "4.12 mm" or "0.1622 inch".
KR_EXPORT misc::krstring GetLengthText(double length, krUnitsFactory::Units units);

}  // namespace measures
