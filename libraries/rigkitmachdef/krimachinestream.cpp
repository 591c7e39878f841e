#include "rigkitmachdef/krimachinestream.h"

#include <algorithm>
#include <filesystem>

#include "misc/files/krfileutils.h"
#include "platform/os/paths.h"

namespace rigkit {

using misc::krstring;
namespace fs = std::filesystem;

namespace {

krstring AddExtension(const krstring& name, const krstring& extension) {
  misc::krFileName file(name);
  if (file.GetExtension().IsEmpty()) file.SetExtension(extension);
  return file.GetFullName();
}

// Also with the drive of another system.
bool IsAbsolute(const krstring& path) {
  return misc::krFileUtils::IsAbsolutePath(path) || path.Wide().find(L':') != std::wstring::npos;
}

// Without links; empty for a path that can't be followed.
fs::path GetRealPath(const krstring& path) {
  std::error_code error;
  const fs::path real = fs::canonical(os::ToNativePath(path.Wide()), error);
  return error ? fs::path() : real;
}

// The file itself or what lies below the folder, unless a name on the way is hidden.
bool LiesIn(const fs::path& folder, const fs::path& file) {
  const fs::path way = file.lexically_relative(folder);  // outside it begins with ".."
  return !way.empty() &&
         std::ranges::none_of(way, [](const fs::path& part) { return part.native().starts_with('.'); });
}

}  // namespace

krIMachineStream::krIMachineStream(const krstring& path, bool ownFolderOnly)
    : file_(AddExtension(path, L"xml")), ownFolderOnly_(ownFolderOnly) {}

krstring krIMachineStream::GetFullName(const krstring& name) const {
  const krstring path = ownFolderOnly_     ? GetFolder() + misc::krFileName(name).GetFileName()
                        : IsAbsolute(name) ? name
                                           : GetFolder() + name;
  return os::FromNativePath(fs::path(os::ToNativePath(path.Wide())).lexically_normal().native());
}

krstring krIMachineStream::FindFile(const krstring& name, const krstring& defaultExtension) const {
  if (name.IsEmpty()) return {};
  const krstring path = GetFullName(AddExtension(name, defaultExtension));
  for (const krstring& place : {path, GetFolder() + misc::krFileName(path).GetFileName()}) {
    const krstring found = misc::krFileUtils::FindIgnoringCase(place);
    if (!found.IsEmpty()) return found;
  }
  return path;
}

// Definitions may be links, too, with their files beside the link or beside the definition itself.
bool krIMachineStream::IsForeign(const krstring& path) const {
  const fs::path file = GetRealPath(misc::krFileUtils::FindIgnoringCase(path));
  krstring extension = file.extension().native();
  extension.ToLower();
  return extension != krstring(L".bmp") && extension != krstring(L".wp") &&
         !LiesIn(GetRealPath(GetFolder() + L"."), file) &&
         !LiesIn(GetRealPath(GetFullName()).parent_path(), file);
}

}  // namespace rigkit
