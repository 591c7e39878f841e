#pragma once

#include <string>
#include <vector>

#include "trials/judge.h"

namespace trials {

// Calculates a random shaft and measures its path with needles on the part (cutcheck.h). The first line that
// it prints holds the figures, the others say where to look. The host collects the warnings.
std::vector<Move> JudgeShaft(uint64_t seed, bool isBored, const std::vector<std::wstring>& warnings);

}  // namespace trials
