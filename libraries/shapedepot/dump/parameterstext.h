// The machining parameters of a job as indented text, for people who look into a job.
#pragma once

#include <iosfwd>

#include "platform/os/krexport.h"

class kr5axParams;

namespace krGeoSaver {

// Writes every value, in use or not. A value that can't be read shows as "exception catched". The text starts
// where the stream stands and ends without a line break.
KR_EXPORT void SaveParametersText(std::wostream& stream, const kr5axParams& params);

}  // namespace krGeoSaver
