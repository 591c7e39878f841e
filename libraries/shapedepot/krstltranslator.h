// Reads and writes single STL files.
#pragma once

#include "cadcam/mesh/krtmesh.h"

struct KR_EXPORT krStlTranslator {
  // STL files have no units: the caller says which ones are meant. Raises krSTLParserException 2255 for a
  // missing file; an empty one gives an empty mesh, and warns the user.
  static misc::krAutoPointer<cadcam::krTMesh<double>> StlRead(const misc::krstring& path,
                                                              measures::krUnitsFactory::Units units);
  // Writes the binary form. The header of an existing binary file is kept.
  static void StlWrite(const misc::krstring& path, const cadcam::krTMesh<double>& mesh);
};
