#include "shapedepot/krregistrysettings.h"

#include "misc/krexception.h"
#include "misc/settings/krwinregparamstorage.h"
#include "platform/os/codepage.h"
#include "platform/os/settings.h"

using misc::krstring;

namespace {

const krstring kKey = L"KR\\krShapeDepot\\BIN";

krstring ReadOrWrite(const krstring& name, const krstring& suffix, const krstring& defaultValue) {
  const os::SettingsKey key((kKey + suffix).Wide());
  std::string bytes;
  if (!key.Read(name.Wide(), bytes)) {
    bytes.erase(bytes.find_last_not_of("\r\n") + 1);  // which editors leave behind it
    return bytes.empty() ? defaultValue : krstring(os::FromAnsi(bytes));
  }
  // Where this can't be done the default holds all the same.
  if (!key.Create()) key.Write(name.Wide(), os::ToAnsi(defaultValue.Wide()));
  return defaultValue;
}

}  // namespace

bool krRegistrySettings::IsKeyPresent() {
  misc::krWinRegParamStorage::InheritOlderSettings();
  return os::SettingsKey(kKey.Wide()).Exists();
}

krstring krRegistrySettings::ReadStringOrDefault(const krstring& name, const krstring& suffix) {
  return ReadOrWrite(name, suffix, L"");
}

bool krRegistrySettings::ReadBool(const krstring& name, const krstring& suffix) {
  const krstring text = ReadOrWrite(name, suffix, L"0");
  if (text != L"0" && text != L"1") throw misc::krException(0, L"registry entry invalid");
  return text == L"1";
}

uint64_t krRegistrySettings::ReadNumber(const krstring& name) {
  uint64_t number;
  misc::FromString(ReadOrWrite(name, L"", L"0"), number);
  return number;
}
