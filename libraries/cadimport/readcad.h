// Imports STEP files.
#pragma once

#include <istream>

#include "platform/faceport/addcadmodel.h"

namespace kr_cad_file_translator {

struct ReadResult {
  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric;  // of the geometry
  size_t foundSurfaces = 0, failedSurfaces = 0;
};

// Append the file's surfaces, curves and points. Lengths stay as the file has them, or are turned into the
// given units. Raise krCADFileTranslatorException 2004 for a file that can't be read. Characters of the
// stream are bytes.
KR_EXPORT ReadResult ReadCADFile(const misc::krstring& path, const krCadGeometry& target,
                                 const measures::krUnitsFactory::Units* units = nullptr);
KR_EXPORT ReadResult ReadCADStream(std::wistream& stream, const krCadGeometry& target,
                                   const measures::krUnitsFactory::Units* units = nullptr);

}  // namespace kr_cad_file_translator
