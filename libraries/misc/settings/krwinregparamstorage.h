// Configuration in the user's settings (see platform/os/settings.h).
#pragma once

#include "misc/settings/krparamstorage.h"
#include "platform/os/settings.h"

namespace misc {

// Values carry no type: a number reads as any other type of its size. Strings have a second value that tells
// their length, so they are told from numbers.
class krWinRegParamStorage : public krParamStorage {
 public:
  // Makes the section if it's missing; raises when that fails.
  krWinRegParamStorage(const krstring& company, const krstring& product, const krstring& section);

#define KR_DECLARE(Name, Type, Argument)                           \
  void Write##Name(const krstring& name, Argument value) override; \
  Type Read##Name(const krstring& name) override;                  \
  Type Read##Name(const krstring& name, Argument defaultValue) override;
  KR_PARAM_STORAGE_TYPES(KR_DECLARE)
#undef KR_DECLARE

  std::vector<krstring> EnumerateSections() override;
  std::vector<krstring> EnumerateParams() override;
  void DeleteSection(const krstring& name) override;
  void DeleteParam(const krstring& name) override;
  std::vector<uint8_t> ReadBinary(const krstring& name) override;
  void WriteBinary(const krstring& name, const void* data, uint32_t size) override;

  // Takes over what lies under the company's older name, unless there are settings under the present one.
  static void InheritOlderSettings();

 private:
  krstring GetPath() const;
  // The key of the section as it is called now, made if it's missing.
  os::SettingsKey OpenKey() const;
};

}  // namespace misc
