// What is known about the computer that a job is calculated on.
#pragma once

#include <cstdint>

#include "misc/krstring.h"

namespace krHostInfo {

// The processor's brand text; empty where it has none.
misc::krstring GetProcessorName();
// The physical memory in GiB, rounded up.
uint64_t GetInstalledMemoryGb();
uint64_t RoundUpToGb(uint64_t bytes);

}  // namespace krHostInfo
