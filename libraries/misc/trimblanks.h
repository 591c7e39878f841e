#pragma once

#include <string_view>

namespace misc {

// The text without blanks, tabs and line ends around it.
inline std::wstring_view TrimBlanks(std::wstring_view text) {
  constexpr wchar_t kBlanks[] = L" \t\r\n";
  const size_t begin = text.find_first_not_of(kBlanks);
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

}  // namespace misc
