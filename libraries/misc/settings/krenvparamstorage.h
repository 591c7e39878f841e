// Configuration in environment variables, as text.
#pragma once

#include <string>

#include "misc/settings/krparamstorage.h"

namespace misc {

// The value "ThreadCount" of KR, tpengine, OpenmpParams is the variable KR_tpengine_OpenmpParams_ThreadCount.
// The variables are those of the names that the store was made with. Text that is no value of its type raises
// boost::bad_lexical_cast, also when there is a default; sections, deletion and binary values aren't
// supported.
class krEnvParamStorage : public krParamStorage {
 public:
  krEnvParamStorage(const krstring& company, const krstring& product, const krstring& section);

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

 private:
  std::string GetVariable(const krstring& name) const;

  krstring prefix_;
};

// Empty when the variable isn't set.
std::string GetEnvironmentText(const std::string& variable);

}  // namespace misc
