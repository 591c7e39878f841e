#include "rigkitmachdef/krimachinestream.h"

#include <filesystem>

#include "misc/files/krfileutils.h"
#include "platform/os/paths.h"

namespace rigkit {

using misc::krstring;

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

}  // namespace

krIMachineStream::krIMachineStream(const krstring& path, bool ownFolderOnly)
    : file_(AddExtension(path, L"xml")), ownFolderOnly_(ownFolderOnly) {}

krstring krIMachineStream::GetFullName(const krstring& name) const {
  const krstring path = ownFolderOnly_     ? GetFolder() + misc::krFileName(name).GetFileName()
                        : IsAbsolute(name) ? name
                                           : GetFolder() + name;
  return os::FromNativePath(std::filesystem::path(os::ToNativePath(path.Wide())).lexically_normal().native());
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

}  // namespace rigkit
