// The files that stand beside a written machine definition.
#pragma once

#include <compare>
#include <memory>
#include <set>

#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "rigkitmachdef/mkdgeometry.h"

namespace rigkit {

// The files come from many folders and go into one: of two that have one name but not the same contents the
// second gets a name of its own. Case doesn't tell names apart, and characters that not every system allows
// in names are replaced. None begins with a dot, which would make it a hidden file.
//
// A file gets another name, too, where one of the user or of another machine lies. Only what the same object
// had in the definition that is replaced is replaced with it, unless others name it, too. Images and
// preprocessors may be shared with other definitions as long as they are equal; the files of bodies may not,
// as they change with the units and with what is cut.
class krSideFiles {
 public:
  // Of a definition that will be written to the path.
  krSideFiles(const krRigkitMachDef& machine, const misc::krstring& definition);

  // Each returns the name to refer to; empty for an empty path. Nothing is written of what isn't there.
  misc::krstring AddPreprocessor(const krRigKitPreprocessor& preprocessor);
  misc::krstring AddBody(const mkdGeometry& body, const misc::krstring& magazine);
  // With the cube of images beside it.
  misc::krstring AddReflectionImage(const misc::krstring& path, const mkdGeometry& body,
                                    const misc::krstring& magazine);

  // Writes all files and returns their names. Old ones are only replaced by Commit, when the definition can
  // be replaced, too. Where a link to somewhere else lies, it is replaced at once, not the file that it leads
  // to.
  krRigkitMachDef::Names Write();
  void Commit();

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

  // What names a file.
  struct Owner {
    enum class Kind { Body, Image, Preprocessor } kind;
    misc::krstring magazine;  // empty for what isn't in one
    misc::krstring name;

    auto operator<=>(const Owner&) const = default;
  };

  static std::map<Owner, misc::krstring> GetOldFiles(const misc::krstring& definition);
  Contents GetBytes(const misc::krstring& path);
  misc::krstring AddFile(const misc::krstring& path, const Owner& owner);
  misc::krstring Add(const misc::krstring& name, const Contents& contents, const Owner& owner);
  // Whether nothing lies there, or an equal file that may be shared.
  bool IsFree(const misc::krstring& name, const Contents& contents, bool isShared) const;
  misc::krstring GetOldCopy(const misc::krFileName& file, const Owner& owner) const;
  bool IsOwn(const misc::krstring& name, const Owner& owner) const;
  bool IsStrayLink(const misc::krstring& path) const;

  const krRigkitMachDef& machine_;
  misc::krstring definition_, folder_;
  std::set<misc::krstring> takenNames_;       // all in the folder, in lower case
  std::map<Owner, misc::krstring> oldFiles_;  // that the definition had there until now
  std::set<misc::krstring> sharedStems_;      // of those that other definitions name, too
  std::map<misc::krstring, File> files_;      // by name in lower case
  std::map<misc::krstring, krRigkitMachDef::FileBytes> sourceBytes_;  // by path
  std::vector<std::unique_ptr<misc::krFileReplacement>> replacements_;
};

}  // namespace rigkit
