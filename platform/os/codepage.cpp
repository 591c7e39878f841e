/*
 * Converts between wide text and UTF-8 or UTF-16, by hand and without the locale. Reading bytes
 * alternates between two steps: DecodeUtf8 takes the longest well-formed run, then FromAnsi reads
 * the one byte that stopped it as Windows-1252 and tries again behind it. All of this needs a
 * wchar_t that holds a whole code point.
 */
#include "platform/os/codepage.h"

#include <cstdint>

namespace os {
namespace {

// For the bytes 0x80 to 0x9F, in order. From 0xA0 on, a byte of Windows-1252 equals its code
// point.
constexpr char16_t kWindows1252[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                       0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                                       0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                       0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

// Decodes one well-formed sequence at the front of bytes; returns its length, 0 if there is none.
size_t DecodeSequence(std::string_view bytes, char32_t& point) {
  const auto byte = [&](size_t i) { return static_cast<unsigned char>(bytes[i]); };
  const unsigned lead = byte(0);
  if (lead < 0x80) {
    point = lead;
    return 1;
  }
  // 0xC0 and 0xC1 could only begin overlong forms, and leads above 0xF4 only values beyond
  // U+10FFFF.
  const size_t length = lead >= 0xC2 && lead <= 0xDF   ? 2
                        : (lead & 0xF0) == 0xE0        ? 3
                        : lead >= 0xF0 && lead <= 0xF4 ? 4
                                                       : 0;
  if (length == 0 || bytes.size() < length) return 0;
  // Keeps the payload of the lead: 5, 4 or 3 bits for lengths 2, 3 and 4. E2 82 AC begins with 2
  // and grows to 0x82, then 0x20AC.
  point = lead & (0x7Fu >> length);
  for (size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
    point = (point << 6) | (byte(i) & 0x3F);
  }
  const bool overlong = (length == 3 && point < 0x800) || (length == 4 && point < 0x10000);
  const bool surrogate = point >= 0xD800 && point <= 0xDFFF;
  return overlong || surrogate || point > 0x10FFFF ? 0 : length;
}

}  // namespace

size_t DecodeUtf8(std::string_view bytes, std::wstring& text) {
  size_t position = 0;
  while (position < bytes.size()) {
    char32_t point;
    const size_t length = DecodeSequence(bytes.substr(position, 4), point);
    if (length == 0) break;
    text.push_back(static_cast<wchar_t>(point));
    position += length;
  }
  return position;
}

std::wstring FromAnsi(std::string_view bytes) {
  std::wstring text;
  text.reserve(bytes.size());
  for (;;) {
    bytes.remove_prefix(DecodeUtf8(bytes, text));
    if (bytes.empty()) return text;
    const auto byte = static_cast<unsigned char>(bytes.front());
    // The byte is at least 0x80 here, as smaller ones always decode, so the index can't fall below
    // 0. A lone 0xE9 before a "b" becomes U+00E9, and the "b" is read as usual.
    text.push_back(byte < 0xA0 ? kWindows1252[byte - 0x80] : byte);
    bytes.remove_prefix(1);
  }
}

std::string ToAnsi(std::wstring_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (const wchar_t c : text) {
    auto point = static_cast<char32_t>(c);
    // Must come before the lengths are chosen: the replacement takes three bytes.
    if ((point >= 0xD800 && point <= 0xDFFF) || point > 0x10FFFF) point = 0xFFFD;
    const auto tail = [&](int shift) {
      bytes.push_back(static_cast<char>(0x80 | ((point >> shift) & 0x3F)));
    };
    if (point < 0x80) {
      bytes.push_back(static_cast<char>(point));
    } else if (point < 0x800) {
      bytes.push_back(static_cast<char>(0xC0 | (point >> 6)));
      tail(0);
    } else if (point < 0x10000) {
      bytes.push_back(static_cast<char>(0xE0 | (point >> 12)));
      tail(6);
      tail(0);
    } else {
      bytes.push_back(static_cast<char>(0xF0 | (point >> 18)));
      tail(12);
      tail(6);
      tail(0);
    }
  }
  return bytes;
}

std::u16string ToUtf16(std::wstring_view text) {
  std::u16string units;
  units.reserve(text.size());
  for (const wchar_t c : text) {
    const auto point = static_cast<char32_t>(c);
    if (point < 0x10000) {
      units.push_back(static_cast<char16_t>(point));
    } else if (point > 0x10FFFF) {
      units.push_back(0xFFFD);
    } else {
      // U+1F600 leaves 0xF600, whose upper ten bits 0x3D give 0xD83D and whose lower ten bits
      // 0x200 give 0xDE00.
      units.push_back(static_cast<char16_t>(0xD800 + ((point - 0x10000) >> 10)));
      units.push_back(static_cast<char16_t>(0xDC00 + ((point - 0x10000) & 0x3FF)));
    }
  }
  return units;
}

std::wstring FromUtf16(std::u16string_view units) {
  std::wstring text;
  text.reserve(units.size());
  for (size_t i = 0; i < units.size(); ++i) {
    const char32_t unit = units[i];
    // Only a high unit directly before a low one is joined. Two separate surrogates in wide text
    // that happen to stand so therefore come back from UTF-16 as one character.
    if (IsHighSurrogate(unit) && i + 1 < units.size() && IsLowSurrogate(units[i + 1])) {
      text.push_back(static_cast<wchar_t>(0x10000 + ((unit - 0xD800) << 10) + (units[i + 1] - 0xDC00u)));
      ++i;
    } else {
      text.push_back(static_cast<wchar_t>(unit));
    }
  }
  return text;
}

}  // namespace os
