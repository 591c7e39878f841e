#pragma once

#include <string>
#include <vector>

#include "trials/joboptions.h"
#include "trials/judge.h"

namespace trials {

// Calculates a random shaft and measures its path with needles on the part (cutcheck.h). The first line that
// it prints holds the figures, the others say where to look. The host collects the warnings.
std::vector<Move> JudgeShaft(uint64_t seed, const JobOptions& options,
                             const std::vector<std::wstring>& warnings);

}  // namespace trials
