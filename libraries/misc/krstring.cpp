#include "misc/krstring.h"

#include <charconv>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <cwctype>
#include <istream>
#include <ostream>

#include "misc/krexception.h"
#include "platform/os/codepage.h"

namespace misc {
namespace {

constexpr size_t kLongestNumber = 1023;

std::wstring Widen(const char* first, const char* last) {
  return std::wstring(first, last);
}

// The part of the text that a number can stand in: blanks skipped, a single plus sign dropped.
std::string NumberText(const krstring& text) {
  const std::wstring& wide = text.Wide();
  size_t start = 0;
  while (start < wide.size() && (wide[start] == L' ' || (wide[start] >= L'\t' && wide[start] <= L'\r')))
    ++start;
  if (start + 1 < wide.size() && wide[start] == L'+' && wide[start + 1] != L'-' && wide[start + 1] != L'+')
    ++start;
  std::string narrow;
  for (size_t i = start; i < wide.size() && wide[i] > 0 && wide[i] < 0x80; ++i) {
    narrow.push_back(static_cast<char>(wide[i]));
  }
  return narrow;
}

template <class T>
void ReadInteger(const krstring& text, T& value) {
  std::string number = NumberText(text);
  const bool negated = std::is_unsigned_v<T> && !number.empty() && number[0] == '-';
  if (negated) number.erase(0, 1);
  T result{};
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), result);
  if (error != std::errc()) throw krmiscException(2579);
  value = negated ? static_cast<T>(0 - result) : result;
}

// The C library gives infinity or zero where from_chars only says "out of range".
void ReadOutOfRange(const char* number, double& value, locale_t classic) {
  value = strtod_l(number, nullptr, classic);
}
void ReadOutOfRange(const char* number, float& value, locale_t classic) {
  value = strtof_l(number, nullptr, classic);
}

template <class T>
void ReadReal(const krstring& text, T& value) {
  const std::string number = NumberText(text);
  T result = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), result);
  if (error == std::errc::invalid_argument) throw krmiscException(2579);
  if (error == std::errc::result_out_of_range) {
    static const locale_t classic = newlocale(LC_ALL_MASK, "C", nullptr);
    ReadOutOfRange(number.c_str(), result, classic);
  }
  value = result;
}

}  // namespace

krstring::krstring(const char* text) : value_(detail_::MultiByteToWide(text)) {}
krstring::krstring(const std::string& text) : value_(detail_::MultiByteToWide(text.c_str())) {}

void krstring::ToLower() {
  for (wchar_t& c : value_) c = static_cast<wchar_t>(std::towlower(static_cast<std::wint_t>(c)));
}

namespace detail_ {

std::string WideToMultiByte(std::wstring_view text) {
  return os::ToAnsi(text);
}

std::wstring MultiByteToWide(const char* text, int64_t length) {
  if (!text) return {};
  return os::FromAnsi({text, length < 0 ? std::strlen(text) : static_cast<size_t>(length)});
}

krstring FormatInteger(int64_t value) {
  char buffer[24];
  return Widen(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

krstring FormatInteger(uint64_t value) {
  char buffer[24];
  return Widen(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

}  // namespace detail_

std::ostream& operator<<(detail_::Converted<std::ostream> stream, detail_::Converted<const krstring> text) {
  return stream.value << ToNarrowString(text.value);
}

std::istream& operator>>(detail_::Converted<std::istream> stream, detail_::Converted<krstring> text) {
  std::string word;
  if (stream.value >> word) text.value = krstring(word);
  return stream.value;
}

krstring FromUTF8(const std::string& text, bool raise) {
  std::wstring wide;
  const bool complete = os::DecodeUtf8(text, wide) == text.size();
  if (!complete && raise) {
    throw krException(0,
                      krstring(L"misc::from_utf8") + L": " +
                          L"UTF8 -> krstring conversioned failed (most likely cause: invalid UTF8 sequence)");
  }
  return krstring(wide.c_str());
}

krstring ToString(double value, unsigned short precision) {
  char buffer[kLongestNumber];
  const auto [end, error] = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed,
                                          precision ? precision : 6);
  if (error != std::errc()) throw krmiscException(2576);
  return Widen(buffer, end);
}

krstring ToString(double value, unsigned short precision, bool trimZeros) {
  std::wstring text;
  try {
    text = ToString(value, precision).Wide();
  } catch (const krException&) {
    text = L"0.0";
  }
  if (trimZeros) {
    text.erase(text.find_last_not_of(L'0') + 1);
    if (!text.empty() && text.back() == L'.') text.erase(text.find_last_not_of(L'.') + 1);
  }
  return text;
}

void FromString(const krstring& text, int& value) {
  ReadInteger(text, value);
}
void FromString(const krstring& text, unsigned int& value) {
  ReadInteger(text, value);
}
void FromString(const krstring& text, unsigned long& value) {
  ReadInteger(text, value);
}

void FromString(const krstring& text, double& value) {
  ReadReal(text, value);
}
void FromString(const krstring& text, float& value) {
  ReadReal(text, value);
}

krstring FormatByteSize(uint64_t bytes) {
  const double count = static_cast<double>(bytes);
  if (bytes < 1024) return ToString(count, 2) + L" Bytes";
  if (bytes < 1048576) return ToString(count / 1024, 2) + L" KB";
  if (bytes < 1073741824) return ToString(count / 1048576, 2) + L" MB";
  return ToString(count / 1073741824, 2) + L" GB";
}

}  // namespace misc
