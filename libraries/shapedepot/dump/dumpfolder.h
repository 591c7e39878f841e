// The folder of a dump, and the list that tells a host what was written.
#pragma once

#include <vector>

#include "misc/files/krfstream.h"
#include "misc/krstring.h"

class DumpFolder {
 public:
  DumpFolder(const misc::krstring& folder, std::vector<misc::krstring>& names, bool addToList)
      : folder_(folder), names_(addToList ? &names : nullptr) {}

  // A path in the folder that no file has: the name gets a number in front of its extension where it's taken.
  static misc::krstring GetUniquePath(const misc::krstring& folder, const misc::krstring& name);
  misc::krstring GetUniquePath(const misc::krstring& name) const { return GetUniquePath(folder_, name); }

  void Report(const misc::krstring& name) {
    if (names_) names_->push_back(name);
  }
  // The same for a name that many files have in common.
  void ReportOnce(const misc::krstring& name);

 private:
  misc::krstring folder_;
  std::vector<misc::krstring>* names_;
};
