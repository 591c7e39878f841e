// The place of a machine definition on disk: one XML file, and the files that it names.
#pragma once

#include "misc/files/krfilename.h"

namespace rigkit {

class KR_EXPORT krIMachineStream {
 public:
  // Without an extension the XML file gets "xml". With ownFolderOnly all files that the definition names are
  // taken from its folder, whatever folder it names.
  explicit krIMachineStream(const misc::krstring& path, bool ownFolderOnly = false);

  // With a backslash at its end, or empty.
  const misc::krstring& GetFolder() const { return file_.GetFolder(); }
  // Of the XML file, which need not exist.
  misc::krstring GetFullName() const { return file_.GetFullName(); }

  // The full path of a file that the definition names. Relative names start in the definition's folder.
  // Machines move from one computer to another: letters may differ in case, and a file that isn't where its
  // name says is looked for in the definition's folder. A name without extension gets the default one.
  misc::krstring FindFile(const misc::krstring& name, const misc::krstring& defaultExtension = {}) const;
  // The full path that the name itself says.
  misc::krstring GetFullName(const misc::krstring& name) const;

  // Whether a file seems not to belong to the machine: it is missing, lies outside of the definition's folder
  // or is hidden there, or a link leads to such a one. Images and stocks may lie anywhere.
  bool IsForeign(const misc::krstring& path) const;

 private:
  misc::krFileName file_;
  bool ownFolderOnly_;
};

}  // namespace rigkit
