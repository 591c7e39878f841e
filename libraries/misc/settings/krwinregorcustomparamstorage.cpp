/*
 * Chooses where the values of a group are kept and passes reads, writes, listings and deletions on
 * to that store. The environment comes first if KR_USE_ENVIRONMENT_VARS is "1", then the storage
 * set by the host, then the host's factory, and last krWinRegParamStorage. The choice is made
 * once, in the constructor, so a storage set later serves only objects made after that. All
 * objects share callLock, which is held during each forwarded call and each call to the factory.
 */
#include "misc/settings/krwinregorcustomparamstorage.h"

#include <atomic>
#include <map>
#include <mutex>
#include <tuple>

#include "misc/settings/krenvparamstorage.h"
#include "misc/settings/krwinregparamstorage.h"

namespace misc {

namespace {

// Both belong to the host and are never deleted here, so they must outlive the stores that use
// them. They are atomic because they are set and read without callLock.
std::atomic<krParamStorage*> customStorage;
std::atomic<krParamsStorageCustomFactory*> customFactory;

// One thread at a time calls what belongs to the host. That may use stores itself.
std::recursive_mutex callLock;

// A factory learns only by its names that a group is no longer used, so jobs that run side by side share the
// storage that it has made for the group.
struct SharedStorage {
  krParamStorage* storage;
  // Starts at zero because the first user is counted in the same way as later ones.
  int userCount = 0;
};
using Group = std::tuple<krParamsStorageCustomFactory*, krstring, krstring, krstring>;
// The factory is part of the key, so the same names under two factories have separate storages.
// References to a map's elements stay valid while others come and go, which the deleter below
// relies on.
std::map<Group, SharedStorage> sharedStorages;

krAutoPointer<krParamStorage> AcquireFromFactory(krParamsStorageCustomFactory* factory,
                                                 const krstring& company, const krstring& product,
                                                 const krstring& section) {
  const std::lock_guard guard(callLock);
  const Group group(factory, company, product, section);
  if (!sharedStorages.contains(group)) {
    // Called before there is an entry, so a null or an exception leaves none behind.
    krParamStorage* storage = factory->CreateStorage(company, product, section);
    if (!storage) return nullptr;
    sharedStorages[group].storage = storage;
  }
  SharedStorage& shared = sharedStorages[group];
  ++shared.userCount;
  // The deleter has its own copies of the factory and the names, but refers to the entry in the
  // map. With two users the first release only brings the count to 1; the second brings it to 0
  // and gives the storage back.
  return krAutoPointer<krParamStorage>(shared.storage, [=, &shared](krParamStorage*) {
    const std::lock_guard release(callLock);
    if (--shared.userCount > 0) return;
    // The entry goes first, so a factory that asks for the same group during ReleaseStorage gets a
    // new storage and not the one being released. `shared` must not be used after this.
    sharedStorages.erase(group);
    factory->ReleaseStorage(company, product, section);
  });
}

krAutoPointer<krParamStorage> AcquireCustomParamStorage(const krstring& company, const krstring& product,
                                                        const krstring& section) {
  // One storage set by the host serves every group, whatever its names. The empty deleter leaves
  // it to the host.
  if (krParamStorage* storage = customStorage)
    return krAutoPointer<krParamStorage>(storage, [](krParamStorage*) {});
  // Read once, so that the test and the call see the same factory even if the host changes it
  // meanwhile.
  krParamsStorageCustomFactory* factory = customFactory;
  return factory ? AcquireFromFactory(factory, company, product, section) : nullptr;
}

krAutoPointer<krParamStorage> ChooseStorage(bool isInEnvironment, const krstring& company,
                                            const krstring& product, const krstring& section) {
  if (isInEnvironment) return MakeAutoPointer<krEnvParamStorage>(company, product, section);
  // An unset pointer, from a host without a storage or a factory that returned null, leads on to
  // the last choice.
  if (auto custom = AcquireCustomParamStorage(company, product, section); custom.IsSet()) return custom;
  return MakeAutoPointer<krWinRegParamStorage>(company, product, section);
}

}  // namespace

krParamsStorageCustomFactory::~krParamsStorageCustomFactory() = default;

// Null takes the host's storage out of use for objects made later; those that exist keep the
// pointer they have.
void SetCustomParamStorage(krParamStorage* storage) {
  customStorage = storage;
}

// Not asked while a custom storage is set. Stores already made still call their old factory when
// they are released.
void SetCustomParamStorageFactory(krParamsStorageCustomFactory* factory) {
  customFactory = factory;
}

krParamStorage* GetCustomParamStorage() {
  return customStorage;
}

krParamsStorageCustomFactory* GetCustomParamStorageFactory() {
  return customFactory;
}

// Tells only what the host has set: it is true even when the environment is chosen or the factory
// returns null.
bool HasCustomParamStorage() {
  return customStorage || customFactory;
}

// isInEnvironment_ is an argument for inner_, so it has to be declared before it in the class.
krWinRegOrCustomParamStorage::krWinRegOrCustomParamStorage(const krstring& company, const krstring& product,
                                                           const krstring& section)
    : krParamStorage(company, product, section),
      isInEnvironment_(GetEnvironmentText("KR_USE_ENVIRONMENT_VARS") == "1"),
      inner_(ChooseStorage(isInEnvironment_, company, product, section)) {}

// The lock covers a single call, so a read and the write that follows it aren't one step for other
// threads.
#define KR_DEFINE(Name, Type, Argument)                                                        \
  void krWinRegOrCustomParamStorage::Write##Name(const krstring& name, Argument value) {       \
    const std::lock_guard guard(callLock);                                                     \
    inner_->Write##Name(name, value);                                                          \
  }                                                                                            \
  Type krWinRegOrCustomParamStorage::Read##Name(const krstring& name) {                        \
    const std::lock_guard guard(callLock);                                                     \
    return inner_->Read##Name(name);                                                           \
  }                                                                                            \
  Type krWinRegOrCustomParamStorage::Read##Name(const krstring& name, Argument defaultValue) { \
    const std::lock_guard guard(callLock);                                                     \
    return inner_->Read##Name(name, defaultValue);                                             \
  }
KR_PARAM_STORAGE_TYPES(KR_DEFINE)
#undef KR_DEFINE

std::vector<krstring> krWinRegOrCustomParamStorage::EnumerateSections() {
  // When the store raises, as the environment does for this call and those below, the guard still
  // frees the lock.
  const std::lock_guard guard(callLock);
  return inner_->EnumerateSections();
}
std::vector<krstring> krWinRegOrCustomParamStorage::EnumerateParams() {
  const std::lock_guard guard(callLock);
  return inner_->EnumerateParams();
}
void krWinRegOrCustomParamStorage::DeleteSection(const krstring& name) {
  const std::lock_guard guard(callLock);
  inner_->DeleteSection(name);
}
void krWinRegOrCustomParamStorage::DeleteParam(const krstring& name) {
  const std::lock_guard guard(callLock);
  inner_->DeleteParam(name);
}
std::vector<uint8_t> krWinRegOrCustomParamStorage::ReadBinary(const krstring& name) {
  const std::lock_guard guard(callLock);
  return inner_->ReadBinary(name);
}
void krWinRegOrCustomParamStorage::WriteBinary(const krstring& name, const void* data, uint32_t size) {
  const std::lock_guard guard(callLock);
  inner_->WriteBinary(name, data, size);
}

}  // namespace misc
