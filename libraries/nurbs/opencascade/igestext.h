// Looks through the text of an IGES file before the modeller's reader does, which goes on behind the end of
// records.
#pragma once

#include <string>

namespace kit::exchange {

// Whether all records are there and hold as many entries as they say. True for texts that are no IGES files.
bool HasWholeRecords(const std::string& text);

}  // namespace kit::exchange
