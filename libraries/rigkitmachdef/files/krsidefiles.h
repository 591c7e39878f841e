// The files that stand beside a written machine definition.
#pragma once

#include <set>

#include "rigkitmachdef/krrigkitmachdef.h"
#include "rigkitmachdef/mkdgeometry.h"

namespace rigkit {

// The files come from many folders and go into one: of two that have one name but not the same contents the
// second gets a name of its own. Case doesn't tell names apart, and characters that not every system allows
// in names are replaced. None begins with a dot, which would make it a hidden file.
//
// Only what belonged to the definition that is replaced is replaced with it. Where another file lies, the
// side file gets a name of its own, too, unless both are the same copy: machines may share those, but not
// meshes, which change with the units.
class krSideFiles {
 public:
  // Of a definition that will be written to the path.
  krSideFiles(const krRigkitMachDef& machine, const misc::krstring& definition);

  // Each returns the name to refer to; empty for an empty path. Nothing is written of what isn't there.
  misc::krstring AddBody(const mkdGeometry& body);
  misc::krstring AddFile(const misc::krstring& path);
  // With the cube of images beside it.
  misc::krstring AddReflectionImage(const misc::krstring& path);

  // Returns the names of the files. Where a link lies it is replaced, not the file that it leads to.
  krRigkitMachDef::Names Write() const;

 private:
  struct Contents {
    krRigkitMachDef::FileBytes bytes{};  // or a mesh, or neither
    mkdGeometry::Mesh mesh{};
    cadcam::krSTLHeaderData headerData{};

    bool operator==(const Contents& other) const;
  };
  struct File {
    misc::krstring name;
    Contents contents;
  };

  Contents GetBytes(const misc::krstring& path);
  // Of a file that was to be called so, from a path that may be empty.
  misc::krstring Add(const misc::krstring& name, const misc::krstring& source, const Contents& contents);
  bool CanTake(const misc::krstring& name, const misc::krstring& source, const Contents& contents) const;

  const krRigkitMachDef& machine_;
  misc::krstring folder_;
  // Names in the folder, in lower case: all of them, those of the definition that is replaced, and those that
  // the machine came from.
  std::set<misc::krstring> takenNames_, oldNames_, sources_;
  std::map<misc::krstring, File> files_;                              // by name in lower case
  std::map<misc::krstring, krRigkitMachDef::FileBytes> sourceBytes_;  // by path
};

}  // namespace rigkit
