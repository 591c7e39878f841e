/*
 * Keeps typed configuration values as narrow text in environment variables. A macro expands the
 * shared list of types into a writer and two readers for each: the writer goes through ToText, the
 * readers through the FromText overload that fits the type. Nothing is cached, so each read looks
 * the variable up again. An empty variable counts the same as one that isn't set.
 */
#include "misc/settings/krenvparamstorage.h"

#include <boost/lexical_cast.hpp>
#include <charconv>

#include "platform/os/environment.h"

namespace misc {

namespace {

// A refusal by the system becomes a krException, so a failed write doesn't pass unnoticed.
void SetEnvironmentText(const std::string& variable, const std::string& text) {
  if (!os::SetEnvironmentVariable(variable, text))
    throw krException(0, L"misc::krEnvParamStorage::WriteParam: Can't set the environment variable");
}

template <class T>
bool ParseNumber(std::string_view text, T& value) {
  const char* end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, value);
  // from_chars stops at the first character that doesn't fit, so the end is compared too: "12ab"
  // is refused rather than read as 12.
  return result.ec == std::errc() && result.ptr == end;
}

template <class T>
[[noreturn]] void ThrowBadCast() {
  throw boost::bad_lexical_cast(typeid(std::string), typeid(T));
}

template <class T>
std::string ToText(T value) {
  if constexpr (std::is_floating_point_v<T>) {
    // The text of ToString is kept only if it reads back as the same value. Otherwise to_chars
    // writes the shortest text that does; for a double that is at most 24 characters, so the
    // buffer is large enough.
    const std::string text = ToNarrowString(ToString(value));
    T readBack;
    if (ParseNumber(text, readBack) && readBack == value) return text;
    char buffer[32];
    return {buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr};
  } else {
    // The plus promotes bool and the one-byte types to int, so that an int8_t of 65 is written as
    // digits and not as a character.
    return ToNarrowString(ToString(+value));
  }
}

std::string ToText(const krstring& value) {
  return ToNarrowString(value);
}

// Serves bool and the integers of two bytes or more; the constrained overloads and the one for
// krstring win for the other types.
template <class T>
void FromText(const std::string& text, T& value) {
  value = boost::lexical_cast<T>(text);
}

template <std::floating_point T>
void FromText(const std::string& text, T& value) {
  // from_chars takes no leading plus, so one is skipped here: "+1.5" is read as 1.5.
  if (!ParseNumber(std::string_view(text).substr(text.starts_with('+')), value)) ThrowBadCast<T>();
}

// A number, or any other single character for its code.
template <class T>
  requires(sizeof(T) == 1 && !std::is_same_v<T, bool>)
void FromText(const std::string& text, T& value) {
  // For a uint8_t "65" and "A" both give 65, while "7" gives 7 and not the code of the digit.
  // "300" is a number out of range and raises.
  int number;
  const bool isNumber = ParseNumber(text, number);
  if (isNumber && std::in_range<T>(number))
    value = static_cast<T>(number);
  else if (!isNumber && text.size() == 1)
    value = static_cast<T>(text[0]);
  else
    ThrowBadCast<T>();
}

void FromText(const std::string& text, krstring& value) {
  // Empty text stands for a variable that isn't set, so it raises here as it does for numbers.
  if (text.empty()) ThrowBadCast<krstring>();
  value = text;
}

// Being noreturn, it lets the functions below that have a result end without a return statement.
[[noreturn]] void ThrowNotImplemented() {
  throw krException(0, L"Not implemented");
}

}  // namespace

std::string GetEnvironmentText(const std::string& variable) {
  return os::GetEnvironmentVariable(variable).value_or("");
}

krEnvParamStorage::krEnvParamStorage(const krstring& company, const krstring& product,
                                     const krstring& section)
    : krParamStorage(company, product, section), prefix_(company + L"_" + product + L"_" + section + L"_") {}

std::string krEnvParamStorage::GetVariable(const krstring& name) const {
  return ToNarrowString(prefix_ + name);
}

// The reader with a default tests for empty text first and then leaves the work to the plain
// reader, which fetches the variable a second time.
#define KR_DEFINE(Name, Type, Argument)                                                     \
  void krEnvParamStorage::Write##Name(const krstring& name, Argument value) {               \
    SetEnvironmentText(GetVariable(name), ToText(value));                                   \
  }                                                                                         \
  Type krEnvParamStorage::Read##Name(const krstring& name) {                                \
    Type value;                                                                             \
    FromText(GetEnvironmentText(GetVariable(name)), value);                                 \
    return value;                                                                           \
  }                                                                                         \
  Type krEnvParamStorage::Read##Name(const krstring& name, Argument defaultValue) {         \
    return GetEnvironmentText(GetVariable(name)).empty() ? defaultValue : Read##Name(name); \
  }
KR_PARAM_STORAGE_TYPES(KR_DEFINE)
#undef KR_DEFINE

std::vector<krstring> krEnvParamStorage::EnumerateSections() {
  ThrowNotImplemented();
}
std::vector<krstring> krEnvParamStorage::EnumerateParams() {
  ThrowNotImplemented();
}
void krEnvParamStorage::DeleteSection(const krstring&) {
  ThrowNotImplemented();
}
void krEnvParamStorage::DeleteParam(const krstring&) {
  ThrowNotImplemented();
}
std::vector<uint8_t> krEnvParamStorage::ReadBinary(const krstring&) {
  ThrowNotImplemented();
}
void krEnvParamStorage::WriteBinary(const krstring&, const void*, uint32_t) {
  ThrowNotImplemented();
}

}  // namespace misc
