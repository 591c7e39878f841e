// Values that users edit by hand in the settings of jobs: plain UTF-8 text, each in a file of its own.
#pragma once

#include "misc/krstring.h"

// A suffix names a key below that of jobs, such as L"\\1". Values that are absent are written with their
// default, so that users find what they can fill in.
struct krRegistrySettings {
  // Without it nobody has asked for anything.
  static bool IsKeyPresent();

  static misc::krstring ReadStringOrDefault(const misc::krstring& name, const misc::krstring& suffix = {});
  // "1" or "0"; anything else raises "registry entry invalid".
  static bool ReadBool(const misc::krstring& name, const misc::krstring& suffix = {});
  // Text that is no number raises 2579.
  static uint64_t ReadNumber(const misc::krstring& name);
};
