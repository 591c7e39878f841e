// The name of this process's log file.
#pragma once

#include "misc/krstring.h"

namespace misc {

// In the temporary folder, with the local time at which the library was loaded: krlog-9-5-7-23-7-2019.txt for
// 9:05:07 on the 23rd of July 2019. The library itself writes no such file.
KR_EXPORT krstring MakeLogFileName();

}  // namespace misc
