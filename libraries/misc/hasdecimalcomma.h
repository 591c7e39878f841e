// Numbers that people write into files by hand.
#pragma once

#include "misc/krstring.h"

namespace misc {

// Whether a comma stands between two digits, as in "9,5": FromString would read 9.
KR_EXPORT bool HasDecimalComma(const krstring& text);

}  // namespace misc
