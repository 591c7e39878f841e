/*
 * Keeps each parameter as raw bytes under a key of the user's settings whose path is company,
 * product and section. A typed read or write opens that key afresh through OpenKey, so a changed
 * section counts from the next call on, and then picks the ReadValue or WriteValue overload for
 * the type. Failures leave as krParamStorageException, which is what the reads with a default
 * value catch. The constructor takes over older settings before it opens the key, because opening
 * also makes it.
 */
#include "misc/settings/krwinregparamstorage.h"

#include <cstring>
#include <limits>

#include "platform/os/codepage.h"

namespace misc {

namespace {

using Kind = krParamStorageError;

// An empty error code is allowed, as for a value of the wrong size; its message then stands in the
// brackets.
[[noreturn]] void Fail(Kind kind, const wchar_t* prefix, const krstring& name, std::error_code error) {
  throw krParamStorageException(kind, prefix + name + L" [" + krstring(error.message()) + L"].");
}

// For a string called Path this gives Pathwrps_string_length, which EnumerateParams lists like any
// other value.
krstring GetLengthName(const krstring& name) {
  return name + L"wrps_string_length";
}

// Stores the value's bytes as they lie in memory. For a krstring the overload below wins over this
// template.
template <class T>
void WriteValue(const os::SettingsKey& key, const krstring& name, const T& value) {
  const std::string_view bytes(reinterpret_cast<const char*>(&value), sizeof value);
  if (const auto error = key.Write(name.Wide(), bytes))
    Fail(Kind::Write, L"Couldn't write registry value:", name, error);
}

template <class T>
void ReadValue(const os::SettingsKey& key, const krstring& name, T& value) {
  std::string bytes;
  if (const auto error = key.Read(name.Wide(), bytes))
    Fail(Kind::Read, L"Couldn't read registry value:", name, error);
  // Must come before the copy, which takes exactly sizeof value bytes. Four stored bytes pass for
  // a 32-bit number of either sign but not for a double, which needs eight.
  if (bytes.size() != sizeof value) Fail(Kind::Read, L"Parameter type/length mismatch:", name, {});
  std::memcpy(&value, bytes.data(), sizeof value);
}

// Reads a byte first, since a bool may only hold 0 or 1: a stored 2 becomes true here.
void ReadValue(const os::SettingsKey& key, const krstring& name, bool& value) {
  uint8_t byte;
  ReadValue(key, name, byte);
  value = byte != 0;
}

void WriteValue(const os::SettingsKey& key, const krstring& name, const krstring& value) {
  const std::u16string units = os::ToUtf16(value.Wide());
  // The length is kept in 32 bits, so a longer text can't be described.
  if (units.size() > std::numeric_limits<uint32_t>::max()) throw krmiscException(2578);
  // Counts UTF-16 units: a character that needs a surrogate pair counts as 2.
  const auto length = static_cast<uint32_t>(units.size());
  const std::string_view lengthBytes(reinterpret_cast<const char*>(&length), sizeof length);
  const std::string_view textBytes(reinterpret_cast<const char*>(units.data()), units.size() * 2);
  // The length goes first, and when it can't be written the old text stays untouched.
  auto error = key.Write(GetLengthName(name).Wide(), lengthBytes);
  if (!error) error = key.Write(name.Wide(), textBytes);
  if (error) Fail(Kind::Write, L"Couldn't write string parameter:", name, error);
}

// The text's own size counts: the two values of a string can't be replaced at once, and a process that ends
// in between leaves the old text with the new length.
void ReadValue(const os::SettingsKey& key, const krstring& name, krstring& value) {
  std::string length, bytes;
  auto error = key.Read(GetLengthName(name).Wide(), length);
  if (!error) error = key.Read(name.Wide(), bytes);
  // The length value must be there with its four bytes, though its number isn't used. An odd count
  // of bytes can't be UTF-16.
  if (error || length.size() != sizeof(uint32_t) || bytes.size() % 2 != 0)
    Fail(Kind::Read, L"Couldn't read string parameter:", name, error);
  std::u16string units(bytes.size() / 2, u'\0');
  std::memcpy(units.data(), bytes.data(), bytes.size());
  // The text ends at the first zero unit: a, b, zero, c reads as "ab". Without a zero, find gives
  // npos and substr keeps everything.
  value = os::FromUtf16(units.substr(0, units.find(u'\0')));
}

}  // namespace

krWinRegParamStorage::krWinRegParamStorage(const krstring& company, const krstring& product,
                                           const krstring& section)
    : krParamStorage(company, product, section) {
  // Has to come before OpenKey: the key made there would count as settings under the present name,
  // and nothing would be taken over.
  InheritOlderSettings();
  // The key itself is dropped; the call makes the section and lets a failure show in the
  // constructor.
  OpenKey();
}

void krWinRegParamStorage::InheritOlderSettings() {
  os::InheritSettings(L"KR", {L"KernRise"});
}

krstring krWinRegParamStorage::GetPath() const {
  return GetCompany() + L"\\" + GetProduct() + L"\\" + GetSection();
}

os::SettingsKey krWinRegParamStorage::OpenKey() const {
  const os::SettingsKey key(GetPath().Wide());
  if (const auto error = key.Create())
    Fail(Kind::Open, L"Couldn't open registry for the key: HKEY_CURRENT_USER\\", L"Software\\" + GetPath(),
         error);
  return key;
}

// The read with a default turns each krParamStorageException into that default: a missing value,
// one of another size, but also a key that can't be opened. Other exceptions pass through.
#define KR_DEFINE(Name, Type, Argument)                                                    \
  void krWinRegParamStorage::Write##Name(const krstring& name, Argument value) {           \
    WriteValue(OpenKey(), name, value);                                                    \
  }                                                                                        \
  Type krWinRegParamStorage::Read##Name(const krstring& name) {                            \
    Type value;                                                                            \
    ReadValue(OpenKey(), name, value);                                                     \
    return value;                                                                          \
  }                                                                                        \
  Type krWinRegParamStorage::Read##Name(const krstring& name, Argument defaultValue) try { \
    return Read##Name(name);                                                               \
  } catch (const krParamStorageException&) {                                               \
    return defaultValue;                                                                   \
  }
KR_PARAM_STORAGE_TYPES(KR_DEFINE)
#undef KR_DEFINE

std::vector<krstring> krWinRegParamStorage::EnumerateSections() {
  const auto names = OpenKey().GetSubkeyNames();
  return {names.begin(), names.end()};
}

std::vector<krstring> krWinRegParamStorage::EnumerateParams() {
  const auto names = OpenKey().GetNames();
  return {names.begin(), names.end()};
}

// The name is taken relative to the present section.
void krWinRegParamStorage::DeleteSection(const krstring& name) {
  if (const auto error = OpenKey().DeleteSubkey(name.Wide()))
    throw krParamStorageException(Kind::Delete, error.message());
}

// Removes just the named value. For a string that is the text, which is enough to make ReadString
// fail although the length stays.
void krWinRegParamStorage::DeleteParam(const krstring& name) {
  if (const auto error = OpenKey().Delete(name.Wide()))
    throw krParamStorageException(Kind::Delete, error.message());
}

// Takes the bytes whatever wrote them, so a number or a string's text can be read this way too.
std::vector<uint8_t> krWinRegParamStorage::ReadBinary(const krstring& name) {
  std::string bytes;
  if (const auto error = OpenKey().Read(name.Wide(), bytes))
    Fail(Kind::Read, L"Couldn't read binary parameter:", name, error);
  return {bytes.begin(), bytes.end()};
}

void krWinRegParamStorage::WriteBinary(const krstring& name, const void* data, uint32_t size) {
  const std::string_view bytes(static_cast<const char*>(data), size);
  if (const auto error = OpenKey().Write(name.Wide(), bytes))
    Fail(Kind::Write, L"Couldn't write binary parameter:", name, error);
}

}  // namespace misc
