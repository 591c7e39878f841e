// The longest run of samples that have something in common.
#pragma once

#include <cstddef>
#include <optional>
#include <span>

namespace mathdef {

// The sample in its middle. Of equally long runs the first one counts, and there is none without a sample.
inline std::optional<size_t> FindMiddleOfLongestRun(std::span<const char> samples) {
  size_t first = 0, longest = 0;
  for (size_t i = 0, length = 0; i < samples.size(); ++i) {
    length = samples[i] ? length + 1 : 0;
    if (length > longest) longest = length, first = i + 1 - length;
  }
  return longest > 0 ? std::optional(first + (longest - 1) / 2) : std::nullopt;
}

}  // namespace mathdef
