// Numbers in text files of hosts, whatever the locale.
#pragma once

#include <charconv>
#include <cmath>
#include <string_view>

// True when the whole text is one finite number, which may have a sign.
template <class T>
bool ParseNumber(std::string_view text, T& value) {
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  if constexpr (std::is_floating_point_v<T>) {
    if (error == std::errc() && !std::isfinite(value)) return false;
  }
  return error == std::errc() && rest == end;
}
