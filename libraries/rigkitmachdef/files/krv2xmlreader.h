// Reads machine definition files.
#pragma once

#include <optional>

#include "rigkitmachdef/krrigkitmachdef.h"

class TiXmlDocument;

namespace rigkit {

struct krMachineReadOptions {
  // Of files that name none; without them such a file raises.
  std::optional<measures::krUnitsFactory::Units> defaultUnits{};
  bool loadMeshes = true;  // else all bodies are empty
  bool attachTree = true;  // whether objects move what they carry
  bool readCollisionGroups = true;
  // For definitions from strangers: their files are only taken from the definition's folder.
  bool ownFolderOnly = false;
  bool addMissingStocks = true;  // else only what the file says
  bool warnUser = true;
};

class KR_EXPORT krV2XMLReader {
 public:
  krV2XMLReader() = delete;

  // Every workpiece without a stock gets one, and every stock an initial stock. What is wrong with the file
  // or with the files that it names raises krRigKitMachDefException, a number that is none 2579. A body whose
  // mesh is missing, or damaged in a binary file, is empty; a wrong line in a text file raises. The user is
  // warned of matrices that turn into the identity, and of files that don't seem to belong to the machine.
  static misc::krAutoPointer<krRigkitMachDef> Read(const misc::krstring& path,
                                                   const krMachineReadOptions& options = {});
  // The same for a file that has been parsed already.
  static misc::krAutoPointer<krRigkitMachDef> Read(const misc::krstring& path, const TiXmlDocument& document,
                                                   const krMachineReadOptions& options = {});
};

}  // namespace rigkit
