/*
 * Holds the three names of a group for the stores derived from it, and words the storage
 * exceptions.
 */
#include "misc/settings/krparamstorage.h"

namespace misc {

krParamStorage::krParamStorage(const krstring& company, const krstring& product, const krstring& section)
    : company_(company), product_(product), section_(section) {}

krParamStorage::~krParamStorage() = default;

namespace {

// Each prefix opens a bracket that the exception's constructor closes after the detail.
const wchar_t* GetPrefix(krParamStorageError kind) {
  switch (kind) {
    case krParamStorageError::Open:
      return L"Couldn't open parameter storage: (";
    case krParamStorageError::Read:
      return L"Couldn't read parameter value: (";
    case krParamStorageError::Write:
      return L"Couldn't write parameter value: (";
    case krParamStorageError::Delete:
      return L"Couldn't delete parameter/section from the parameter storage: (";
  }
  // Reached only with a number outside the enumeration. Without a default label compilers can warn
  // of a kind that has no case.
  return L"Unhandled parameter storage exception: (";
}

}  // namespace

krParamStorageException::krParamStorageException(krParamStorageError kind, const krstring& detail)
    : krExceptionOf(0, GetPrefix(kind) + detail + L")"), kind_(kind), detail_(detail) {}

}  // namespace misc
