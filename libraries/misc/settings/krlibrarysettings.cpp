/*
 * Reads settings in such a way that a failing store doesn't stop the caller. Try runs each access
 * to the store, turns an exception into a debug note and reports success as a bool. When opening
 * fails, storage_ stays empty and later reads fall back on their defaults. areReadable_ goes false
 * at the first failed read and stays so.
 */
#include "misc/settings/krlibrarysettings.h"

#include "platform/os/debugoutput.h"

namespace misc {

namespace {

// The value that comes in serves as the default of the read, so it stays as it was when the entry
// is missing.
#define KR_ACCESS(Name, Type)                                                         \
  void ReadValue(krParamStorage& storage, const krstring& name, Type& value) {        \
    value = storage.Read##Name(name, value);                                          \
  }                                                                                   \
  void WriteValue(krParamStorage& storage, const krstring& name, const Type& value) { \
    storage.Write##Name(name, value);                                                 \
  }
KR_ACCESS(Int, int32_t)
KR_ACCESS(ULong, uint32_t)
KR_ACCESS(Double, double)
KR_ACCESS(String, krstring)
#undef KR_ACCESS

}  // namespace

// The order of the members counts: Try needs path_ for its note, and storage_ must exist, still
// empty, before the lambda fills it.
krLibrarySettings::krLibrarySettings(const krstring& product, const krstring& section)
    : path_(L"KR\\" + product + L"\\" + section),
      areReadable_(Try(L"", L"read", [&] { storage_.emplace(L"KR", product, section); })),
      canStore_(areReadable_ && !storage_->IsInEnvironment()) {}

// `deed` completes the sentence of the note, as in "Settings can't be stored"; `name` is empty
// when the whole group is being opened.
template <class Action>
bool krLibrarySettings::Try(const krstring& name, const wchar_t* deed, Action action) const {
  krstring reason;
  try {
    action();
    return true;
  } catch (const krException& failure) {
    reason = failure.GetMessage();
  } catch (const std::exception& failure) {
    reason = failure.what();
  }
  const krstring note =
      L"Settings can't be " + krstring(deed) + L", " + path_ + L"\\" + name + L": " + reason;
  os::WriteDebugOutputOnce(note.Wide() + L"\n");
  return false;
}

template <class T>
bool krLibrarySettings::Read(const krstring& name, T& value) {
  const bool isRead = storage_ && Try(name, L"read", [&] { ReadValue(*storage_, name, value); });
  if (!isRead) areReadable_ = false;
  return isRead;
}

template <class T>
T krLibrarySettings::Get(const krstring& name, const T& defaultValue) {
  T value = defaultValue;
  Read(name, value);
  return value;
}

template <class T>
T krLibrarySettings::GetOrStore(const krstring& name, const T& unset, const T& defaultValue) {
  T value = unset;
  // After a failed read nothing is stored, since a value may be there all the same.
  if (!Read(name, value)) return defaultValue;
  // With unset 0 and default 8, a stored 5 is returned, while a missing value or a stored 0 leads
  // to 8.
  if (value != unset) return value;
  // The first failure clears canStore_, so later calls don't try to store again.
  if (canStore_) canStore_ = Try(name, L"stored", [&] { WriteValue(*storage_, name, defaultValue); });
  return defaultValue;
}

// The templates are defined in this source, so other types would fail to link.
#define KR_INSTANTIATE(Type)                                          \
  template Type krLibrarySettings::Get(const krstring&, const Type&); \
  template Type krLibrarySettings::GetOrStore(const krstring&, const Type&, const Type&);
KR_INSTANTIATE(int32_t)
KR_INSTANTIATE(uint32_t)
KR_INSTANTIATE(double)
KR_INSTANTIATE(krstring)
#undef KR_INSTANTIATE

}  // namespace misc
