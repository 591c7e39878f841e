// Short names for the systems of units.
#pragma once

#include "mathdef/krunits.h"

namespace measures {

inline constexpr auto kInch = krUnitsFactory::Inch, kMetric = krUnitsFactory::Metric;

}  // namespace measures
