// Imports STEP files.
#pragma once

#include <istream>

#include "cadimport/addcadmodel.h"

namespace kr_cad_file_translator {

struct ReadResult {
  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric;  // of the geometry
  size_t foundSurfaces = 0, failedSurfaces = 0;
};

// Append the file's surfaces, curves and points in the given units. Without them files in mm and inches keep
// their lengths, and others get one of the two. Raise krCADFileTranslatorException 2004 for a file that can't
// be read.
KR_EXPORT ReadResult ReadCADFile(const misc::krstring& path, const krCadGeometry& target,
                                 const measures::krUnitsFactory::Units* units = nullptr);
KR_EXPORT ReadResult ReadCADStream(const std::wistream& stream, const krCadGeometry& target,
                                   const measures::krUnitsFactory::Units* units = nullptr);

}  // namespace kr_cad_file_translator
