#include "misc/settings/krwinregorcustomparamstorage.h"

#include <atomic>

#include "misc/settings/krenvparamstorage.h"
#include "misc/settings/krwinregparamstorage.h"

namespace misc {

namespace {

std::atomic<krParamStorage*> customStorage;
std::atomic<krParamsStorageCustomFactory*> customFactory;

krAutoPointer<krParamStorage> AcquireCustomParamStorage(const krstring& company, const krstring& product,
                                                        const krstring& section) {
  if (krParamStorage* storage = customStorage)
    return krAutoPointer<krParamStorage>(storage, [](krParamStorage*) {});
  krParamsStorageCustomFactory* factory = customFactory;
  if (!factory) return nullptr;
  return krAutoPointer<krParamStorage>(
      factory->CreateStorage(company, product, section),
      [=](krParamStorage*) { factory->ReleaseStorage(company, product, section); });
}

krAutoPointer<krParamStorage> ChooseStorage(const krstring& company, const krstring& product,
                                            const krstring& section) {
  if (GetEnvironmentText("KR_USE_ENVIRONMENT_VARS") == "1")
    return MakeAutoPointer<krEnvParamStorage>(company, product, section);
  if (auto custom = AcquireCustomParamStorage(company, product, section); custom.IsSet()) return custom;
  return MakeAutoPointer<krWinRegParamStorage>(company, product, section);
}

}  // namespace

krParamsStorageCustomFactory::~krParamsStorageCustomFactory() = default;

void SetCustomParamStorage(krParamStorage* storage) {
  customStorage = storage;
}

void SetCustomParamStorageFactory(krParamsStorageCustomFactory* factory) {
  customFactory = factory;
}

krParamStorage* GetCustomParamStorage() {
  return customStorage;
}

krParamsStorageCustomFactory* GetCustomParamStorageFactory() {
  return customFactory;
}

bool HasCustomParamStorage() {
  return customStorage || customFactory;
}

krWinRegOrCustomParamStorage::krWinRegOrCustomParamStorage(const krstring& company, const krstring& product,
                                                           const krstring& section)
    : krParamStorage(company, product, section), inner_(ChooseStorage(company, product, section)) {}

}  // namespace misc
