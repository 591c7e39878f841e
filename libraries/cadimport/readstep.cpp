/*
 * Appends a STEP model to the caller's geometry, scaled from the file's unit to the given units or
 * to those picked for the file. The path and stream readers share one helper, which throws before
 * it touches the target.
 */
#include "cadimport/readstep.h"

#include <iterator>
#include <sstream>

#include "cadimport/krcadfiletranslatorexception.h"
#include "platform/os/paths.h"

namespace kr_cad_file_translator {
namespace {

using measures::krUnitsFactory;

ReadResult AddModel(const kit::Result<kit::exchange::CadModel>& model, const krCadGeometry& target,
                    const krUnitsFactory::Units* units, const misc::krException* failure = nullptr) {
  if (model.status != kit::Status::Success) throw krCADFileTranslatorException(2004, failure);
  ReadResult result;
  result.units = units ? *units : GetFileUnits(model.value);
  result.foundSurfaces = model.value.faces.size() + model.value.failedFaces;
  result.failedSurfaces = AddCadModel(model.value, GetUnitFactor(model.value, result.units), target);
  return result;
}

}  // namespace

ReadResult ReadCADFile(const misc::krstring& path, const krCadGeometry& target,
                       const krUnitsFactory::Units* units) {
  // Made before the read so that the 2004 exception can carry the path as its cause.
  const misc::krException failure(0, path + L" can't be read");
  return AddModel(kit::exchange::ReadStep(os::ToNativePath(path.Wide())), target, units, &failure);
}

ReadResult ReadCADStream(const std::wistream& stream, const krCadGeometry& target,
                         const krUnitsFactory::Units* units) {
  // Takes the characters straight from the buffer, which a const stream still gives out. They are
  // used up all the same.
  std::istringstream bytes(
      misc::ToNarrowString(std::wstring(std::istreambuf_iterator<wchar_t>(stream.rdbuf()), {})));
  return AddModel(kit::exchange::ReadStep(bytes), target, units);
}

}  // namespace kr_cad_file_translator
