// Conversions between wide text (one code point a character here) and byte or UTF-16 text.
//
// The "ANSI code page" of files and interfaces is UTF-8. Bytes that are not well-formed UTF-8 are read
// one by one as Windows-1252, so that old files keep their accents.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace os {

std::wstring FromAnsi(std::string_view bytes);

// Lone surrogates and values beyond U+10FFFF become U+FFFD.
std::string ToAnsi(std::wstring_view text);

// Decodes well-formed UTF-8 up to the first ill-formed or cut-off sequence. Returns how many bytes were
// decoded; all of them when the text is sound.
size_t DecodeUtf8(std::string_view bytes, std::wstring& text);

// The first and the second unit of a character that takes two in UTF-16.
inline bool IsHighSurrogate(char32_t unit) {
  return unit >= 0xD800 && unit <= 0xDBFF;
}
inline bool IsLowSurrogate(char32_t unit) {
  return unit >= 0xDC00 && unit <= 0xDFFF;
}

// UTF-16 units as files and settings store them. Lone surrogates pass through both ways.
std::u16string ToUtf16(std::wstring_view text);
std::wstring FromUtf16(std::u16string_view units);

}  // namespace os
