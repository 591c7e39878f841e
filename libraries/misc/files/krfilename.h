// A path in backslash form, split into folder, name and extension.
#pragma once

#include "misc/krstring.h"
#include "platform/os/krexport.h"

namespace misc {

// The folder is empty or ends with a backslash; the extension has no leading dot. Slashes are accepted and
// become backslashes.
class KR_EXPORT krFileName {
 public:
  // With lowerCase every part is kept in lower case, now and later.
  explicit krFileName(const krstring& path, bool lowerCase = false) : lowerCase_(lowerCase) { Parse(path); }
  krFileName& operator=(const krstring& path) {
    Parse(path);
    return *this;
  }

  const krstring& GetFolder() const { return folder_; }
  const krstring& GetName() const { return name_; }
  const krstring& GetExtension() const { return extension_; }
  // Name and extension.
  krstring GetFileName() const;
  // Folder, name and extension.
  krstring GetFullName() const { return folder_ + GetFileName(); }

  void SetFolder(const krstring& folder);
  void SetName(const krstring& name);
  // One leading dot is dropped.
  void SetExtension(const krstring& extension);
  // The last dot separates name and extension.
  void SetFileName(const krstring& name);
  void AppendToFolder(const krstring& subfolder);
  void AppendToName(const krstring& text) { SetName(name_ + text); }
  void AppendToExtension(const krstring& text);

  // Backslashes only, and one at the end unless the folder is empty.
  static krstring NormalizeFolder(const krstring& folder, bool lowerCase = false);
  static krstring NormalizePart(const krstring& part, bool lowerCase = false);

 private:
  void Parse(const krstring& path);

  krstring folder_, name_, extension_;
  bool lowerCase_;
};

}  // namespace misc
