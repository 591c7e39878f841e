// The library's text type, and the conversions between text and numbers.
//
// A krstring holds wide text, one code point a character. Narrow text is in the ANSI code page, which is
// UTF-8 here (see platform/os/codepage.h). Numbers never follow the host's locale.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/os/krexport.h"

namespace misc {

class KR_EXPORT krstring {
 public:
  krstring() = default;
  krstring(const wchar_t* text) : value_(text ? text : L"") {}
  krstring(const wchar_t* text, int length) : value_(text, length) {}
  krstring(std::wstring text) : value_(std::move(text)) {}
  krstring(const char* text);
  // Takes the text up to its first null character.
  krstring(const std::string& text);

  krstring& operator+=(const krstring& text) {
    value_ += text.value_;
    return *this;
  }
  krstring& operator+=(const wchar_t* text) {
    value_ += text;
    return *this;
  }

  const wchar_t* c_str() const { return value_.c_str(); }
  const std::wstring& Wide() const { return value_; }
  size_t Length() const { return value_.size(); }
  bool IsEmpty() const { return value_.empty(); }

  // Lower-cases the text in place, character by character.
  void ToLower();

  friend bool operator==(const krstring&, const krstring&) = default;
  friend auto operator<=>(const krstring&, const krstring&) = default;

 private:
  std::wstring value_;
};

inline krstring operator+(const krstring& left, const krstring& right) {
  return krstring(left) += right;
}
inline krstring operator+(const krstring& left, const wchar_t* right) {
  return krstring(left) += right;
}
inline krstring operator+(const wchar_t* left, const krstring& right) {
  return krstring(left) += right;
}

namespace detail_ {
KR_EXPORT std::string WideToMultiByte(std::wstring_view text);
// A length of -1 means null-terminated.
KR_EXPORT std::wstring MultiByteToWide(const char* text, int64_t length = -1);
KR_EXPORT krstring FormatInteger(int64_t value);
KR_EXPORT krstring FormatInteger(uint64_t value);
}  // namespace detail_

inline krstring ToKrString(const char* text) {
  return krstring(text);
}
inline krstring ToKrString(const wchar_t* text) {
  return krstring(text);
}
inline std::string ToNarrowString(const krstring& text) {
  return detail_::WideToMultiByte(text.Wide());
}

namespace detail_ {
template <class Type>
struct Converted {
  Converted(Type& taken) : value(taken) {}
  Type& value;
};
}  // namespace detail_

// Into standard streams as narrow text, and out of them a word. Both sides are converted for that: any
// operator of a host's own comes first.
KR_EXPORT std::ostream& operator<<(detail_::Converted<std::ostream> stream,
                                   detail_::Converted<const krstring> text);
KR_EXPORT std::istream& operator>>(detail_::Converted<std::istream> stream,
                                   detail_::Converted<krstring> text);

// Decodes UTF-8 up to the first ill-formed sequence or null character. Ill-formed text raises when asked to.
KR_EXPORT krstring FromUTF8(const std::string& text, bool raise = false);

template <class T>
  requires std::is_integral_v<T>
krstring ToString(T value) {
  if constexpr (std::is_signed_v<T>)
    return detail_::FormatInteger(static_cast<int64_t>(value));
  else
    return detail_::FormatInteger(static_cast<uint64_t>(value));
}
// Fixed-point text; precision 0 means six decimals. Raises 2576 beyond 1023 characters.
KR_EXPORT krstring ToString(double value, unsigned short precision = 0);
inline krstring ToString(float value, unsigned short precision = 0) {
  return ToString(static_cast<double>(value), precision);
}
// Never raises: what can't be formatted is "0.0", trimmed "0". Trimming removes zeros and a point at the end.
KR_EXPORT krstring ToString(double value, unsigned short precision, bool trimZeros);

// Reads one number at the start of the text, after blanks; what follows it is ignored.
// Raises 2579 when there is none.
KR_EXPORT void FromString(const krstring& text, int& value);
KR_EXPORT void FromString(const krstring& text, unsigned int& value);
KR_EXPORT void FromString(const krstring& text, unsigned long& value);
KR_EXPORT void FromString(const krstring& text, float& value);
KR_EXPORT void FromString(const krstring& text, double& value);

// A byte count with its unit: 1536 gives "1.50 KB".
KR_EXPORT krstring FormatByteSize(uint64_t bytes);

// True when the values differ by at most 1e-12.
inline bool krAreEqual(const double& a, const double& b) {
  const double difference = a - b;
  return difference <= 1e-12 && difference >= -1e-12;
}

}  // namespace misc
