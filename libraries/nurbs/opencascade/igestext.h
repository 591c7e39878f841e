// Looks through the text of an IGES file before the modeller's reader does, which goes on behind the end of
// records.
#pragma once

#include <string>

namespace kit::exchange {

// Whether all records are there, and those of B-spline curves and surfaces hold all their values. True for
// texts that are no IGES files.
bool HasWholeRecords(const std::string& text);

}  // namespace kit::exchange
