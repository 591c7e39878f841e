// The files that stand beside a written machine definition.
#pragma once

#include "rigkitmachdef/krrigkitmachdef.h"
#include "rigkitmachdef/mkdgeometry.h"

namespace rigkit {

// The files come from many folders and go into one: of two that have one name but not the same contents the
// second gets a name of its own. Case doesn't tell names apart, and characters that not every system allows
// in names are replaced.
class krSideFiles {
 public:
  // The definition's own file name can't be taken.
  krSideFiles(const krRigkitMachDef& machine, const misc::krstring& definitionName);

  // Each returns the name to refer to; empty for an empty path. Nothing is written of what isn't there.
  misc::krstring AddBody(const mkdGeometry& body);
  misc::krstring AddFile(const misc::krstring& path);
  // With the cube of images beside it.
  misc::krstring AddReflectionImage(const misc::krstring& path);

  // Returns the names of the files.
  krRigkitMachDef::Names Write(const misc::krstring& folder) const;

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

  Contents GetBytes(const misc::krstring& path) const;
  misc::krstring Add(const misc::krstring& path, const Contents& contents);

  const krRigkitMachDef& machine_;
  std::map<misc::krstring, File> files_;  // by name in lower case
};

}  // namespace rigkit
