#include "shapedepot/krpatchdescription.h"

#include <algorithm>

#include "misc/files/krfilename.h"
#include "misc/krexception.h"
#include "shapedepot/krregistrysettings.h"

using misc::krstring;

namespace {

// Entries that are looked at come into being: a mistyped number must not make them without end.
constexpr uint64_t kMostPatches = 1000;

krstring GetSuffix(uint64_t index) {
  return L"\\" + misc::ToString(index);
}

}  // namespace

krPatchDescription::krPatchDescription(const krstring& libraryFolder) {
  const uint64_t count = krRegistrySettings::ReadNumber(L"Number_Of_Patches");
  isTest_ = krRegistrySettings::ReadNumber(L"TEST") != 0;
  const krstring folder = misc::krFileName::NormalizePart(libraryFolder, true);
  for (uint64_t i = 1; i <= std::min(count, kMostPatches); ++i) {
    const krstring suffix = GetSuffix(i);
    const krstring entry = krRegistrySettings::ReadStringOrDefault(L"Path_To_KrShapeDepot_Dll", suffix);
    if (misc::krFileName::NormalizePart(entry, true) != folder) continue;
    patchApplies_ = krRegistrySettings::ReadBool(L"Activate_PreRelease_Patch", suffix);
    patchIndex_ = i;
    return;
  }
}

krstring krPatchDescription::GetPatchFolder() const {
  if (!patchApplies_) throw misc::krException(0, L"Invalide path");
  std::wstring folder =
      krRegistrySettings::ReadStringOrDefault(L"Path_To_Folder_With_Patch", GetSuffix(patchIndex_)).Wide();
  std::erase(folder, L'"');
  if (folder.empty()) throw misc::krException(0, L"Invalide path");
  return misc::krFileName::NormalizeFolder(folder);
}
