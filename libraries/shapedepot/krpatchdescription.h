// Whether the user's settings put another program in the place of this library's calculation.
#pragma once

#include "misc/krstring.h"

class krPatchDescription {
 public:
  // Reads the settings for the library in this folder.
  explicit krPatchDescription(const misc::krstring& libraryFolder);

  bool IsPatchActive() const { return patchApplies_; }
  bool IsTest() const { return isTest_; }
  // The program's folder, with a backslash at the end. Raises "Invalide path" when no patch is active.
  misc::krstring GetPatchFolder() const;

 private:
  bool patchApplies_ = false, isTest_ = false;
  uint64_t patchIndex_ = 0;  // 0 for none
};
