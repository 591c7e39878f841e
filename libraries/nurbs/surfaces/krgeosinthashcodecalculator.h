// Keys of NURBS geometry, for cached results. Files of an earlier run hold them: they must not change.
#pragma once

#include "misc/settings/krkeyextractor.h"
#include "nurbs/surfaces/krsurfaceint.h"

namespace krGeosIntHashCodeCalculator {

// An empty curve raises "Unknown curve spave model -> krGeosIntHashCodeCalculator::ExtractKeyFromCurve".
KR_EXPORT misc::krstring GetCurveKey(const krCurveInt& curve);
// The attached mesh doesn't count.
KR_EXPORT misc::krstring GetSurfaceKey(const krSurfaceInt& surface);

// Make a curve part of a larger key.
KR_EXPORT void ExtractKeyFromCurve(misc::krKeyExtractor& key, const krCurveInt& curve);

}  // namespace krGeosIntHashCodeCalculator
