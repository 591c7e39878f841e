// The settings that the library itself goes by.
#pragma once

#include <optional>

#include "misc/settings/krwinregorcustomparamstorage.h"

namespace misc {

// A group of the company "KR". Calculations go on without it: what can't be read has its default, and a note
// names it. The values are int32_t, uint32_t, double or krstring.
class krLibrarySettings {
 public:
  krLibrarySettings(const krstring& product, const krstring& section);

  template <class T>
  T Get(const krstring& name, const T& defaultValue);
  // A missing value reads as `unset`. The default is stored in its place, for users to find and change it;
  // where it can't be stored it is the value all the same. The environment stays as it is, since other
  // threads may be reading it.
  template <class T>
  T GetOrStore(const krstring& name, const T& unset, const T& defaultValue);

  // False when something couldn't be read.
  bool AreReadable() const { return areReadable_; }

 private:
  template <class T>
  bool Read(const krstring& name, T& value);
  template <class Action>
  bool Try(const krstring& name, const wchar_t* deed, Action action) const;

  krstring path_;
  std::optional<krWinRegOrCustomParamStorage> storage_;
  bool areReadable_, canStore_;
};

}  // namespace misc
