// Where the library's configuration lives.
//
// In environment variables when KR_USE_ENVIRONMENT_VARS is "1", else in a storage that the host has
// installed, else in the user's settings.
#pragma once

#include "misc/settings/krparamstorage.h"

namespace misc {

// Makes a storage for each group. Implemented by the host. Like the storages, it is called by one thread at a
// time: others that need settings wait meanwhile, so a call must not wait for them. A group that several jobs
// use at once has one storage, which is released after the last of them.
class KR_EXPORT krParamsStorageCustomFactory {
 public:
  virtual ~krParamsStorageCustomFactory();
  // The storage stays the host's; null leaves the group to the user's settings.
  virtual krParamStorage* CreateStorage(const krstring& company, const krstring& product,
                                        const krstring& section) = 0;
  // Ends the use of a storage, with the names that it was made for.
  virtual void ReleaseStorage(const krstring& company, const krstring& product, const krstring& section) = 0;
};

// One storage for all groups, or a factory; the storage comes first. They are not owned and hold for all
// stores that are made afterwards. Null removes them.
KR_EXPORT void SetCustomParamStorage(krParamStorage* storage);
KR_EXPORT void SetCustomParamStorageFactory(krParamsStorageCustomFactory* factory);
KR_EXPORT krParamStorage* GetCustomParamStorage();
KR_EXPORT krParamsStorageCustomFactory* GetCustomParamStorageFactory();
KR_EXPORT bool HasCustomParamStorage();

// The store that the library's code makes. Where its values live is decided when it is made; changing its
// names doesn't move it.
class KR_EXPORT krWinRegOrCustomParamStorage : public krParamStorage {
 public:
  krWinRegOrCustomParamStorage(const krstring& company, const krstring& product, const krstring& section);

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

  bool IsInEnvironment() const { return isInEnvironment_; }

 private:
  bool isInEnvironment_;
  krAutoPointer<krParamStorage> inner_;
};

}  // namespace misc
