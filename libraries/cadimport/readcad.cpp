/*
 * Appends a STEP model, read from a path or a wide stream, to the caller's geometry. Both entry
 * points hand the kit's result to one helper, which throws before the target is touched, then
 * scales and counts.
 */
#include "cadimport/readcad.h"

#include <sstream>

#include "cadimport/krcadfiletranslatorexception.h"
#include "platform/os/paths.h"

namespace kr_cad_file_translator {
namespace {

using measures::krUnitsFactory;

ReadResult AddModel(const kit::Result<kit::exchange::CadModel>& model, const krCadGeometry& target,
                    const krUnitsFactory::Units* units) {
  if (model.status != kit::Status::Success) throw krCADFileTranslatorException(2004);
  // Size of one target unit; the file's own unit divided by it gives the factor. Without given
  // units the factor is 1.
  const double unit = units && *units == krUnitsFactory::Inch ? krUnitsFactory::InchToMetric() : 1;
  ReadResult result;
  result.units = units ? *units : GetFileUnits(model.value);
  result.foundSurfaces = model.value.faces.size() + model.value.failedFaces;
  result.failedSurfaces = AddCadModel(model.value, units ? model.value.unit / unit : 1, target);
  return result;
}

}  // namespace

ReadResult ReadCADFile(const misc::krstring& path, const krCadGeometry& target,
                       const krUnitsFactory::Units* units) {
  return AddModel(kit::exchange::ReadStep(os::ToNativePath(path.Wide())), target, units);
}

ReadResult ReadCADStream(std::wistream& stream, const krCadGeometry& target,
                         const krUnitsFactory::Units* units) {
  // Each wide character gives one byte, its higher bits are dropped.
  std::stringstream bytes;
  for (wchar_t character; stream.get(character);) bytes.put(static_cast<char>(character));
  return AddModel(kit::exchange::ReadStep(bytes), target, units);
}

}  // namespace kr_cad_file_translator
