// Lengths in texts for the user.
#pragma once

#include <optional>

#include "mathdef/krtpoint.h"
#include "mathdef/krunits.h"

namespace measures {

// "4.12 mm" or "0.1622 inch", with more decimals where these would show zeros alone: "0.004 mm".
KR_EXPORT misc::krstring GetLengthText(double length, krUnitsFactory::Units units);
// For positions: never with more decimals, and 0 without a sign.
KR_EXPORT misc::krstring GetPositionText(double position, krUnitsFactory::Units units);
// Where the user finds one of the places that a warning is about, for its end:
// " One such place is at x 4.12 mm, y 0.00 mm, z -30.50 mm." Nothing where none is known.
KR_EXPORT misc::krstring GetPlaceText(const std::optional<cadcam::krTPoint3d<double>>& place,
                                      krUnitsFactory::Units units);

}  // namespace measures
