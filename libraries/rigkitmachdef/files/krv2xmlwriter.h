// Writes machine definition files.
#pragma once

#include "rigkitmachdef/krrigkitmachdef.h"

namespace rigkit {

class KR_EXPORT krV2XMLWriter {
 public:
  krV2XMLWriter() = delete;

  // Writes the XML file and, beside it, all files that it names, whether or not those that the definition was
  // read from are still there. Without an extension the XML file gets "xml". It deletes no file, and replaces
  // only those that the same objects had in the XML file that is replaced. Returns the names of all files of
  // the definition, that of the XML file first. The user is warned of matrices that are written as the
  // identity. Machines that several threads write into one folder at the same moment leave each other's files
  // alone.
  static krRigkitMachDef::Names Write(const misc::krstring& path, const krRigkitMachDef& machine);
};

}  // namespace rigkit
