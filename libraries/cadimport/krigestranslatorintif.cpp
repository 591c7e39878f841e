/*
 * Moves surfaces, curves and points between the program's arrays and IGES files, with a CadModel
 * in between. Both ways of reading end in Read, which loads the model, scales it and adds it to
 * the caller's arrays; a stream is first copied to a temporary file. Writing goes the other way:
 * it fills a model from the arrays and writes it to a replacement file that is committed at the
 * end.
 */
#include "cadimport/krigestranslatorintif.h"

#include <fstream>
#include <iterator>

#include "cadimport/addcadmodel.h"
#include "misc/files/krfileutils.h"
#include "platform/os/paths.h"

using kit::exchange::CadModel;

namespace {

using Units = krIGESTranslatorIntIf::Units;

// The failure tells more than that the file can't be read.
void Read(const misc::krstring& path, const krCadGeometry& target, Units* units, double* resolution,
          const misc::krException* failure = nullptr) {
  const kit::Result<CadModel> model = kit::exchange::ReadIges(os::ToNativePath(path.Wide()));
  // Thrown before the target is touched, so a file that can't be read adds nothing.
  if (model.status != kit::Status::Success) throw misc::krException(0, L"IGES file can't be read", failure);
  const Units fileUnits = GetFileUnits(model.value);
  const double factor = GetUnitFactor(model.value, fileUnits);
  AddCadModel(model.value, factor, target);
  if (units) *units = fileUnits;
  // The resolution is a length and has to be scaled like the geometry. Callers that don't want it
  // or the units pass null.
  if (resolution) *resolution = model.value.resolution * factor;
}

}  // namespace

void krIGESTranslatorIntIf::IGESRead(const misc::krstring& path, krSurfArrayInt& surfaces,
                                     krCurvArrayInt& curves, Points& points, Units* units,
                                     double* resolution) {
  // Names the path and goes along as the earlier exception if reading fails.
  const misc::krException failure(0, path + L" can't be read");
  Read(path, {surfaces, curves, points}, units, resolution, &failure);
}

void krIGESTranslatorIntIf::IGESRead(const std::wistream& stream, krSurfArrayInt& surfaces,
                                     krCurvArrayInt& curves, Points& points, Units* units,
                                     double* resolution) {
  // The reader wants a file.
  struct TemporaryFile {
    misc::krstring path = misc::krFileUtils::CreateUniqueTempFile(L"igs");
    // The destructor removes the file also when copying or reading throws.
    ~TemporaryFile() { misc::krFileUtils::DeleteFile(path); }
  } file;
  {
    // The block around the stream closes it before the file is read and later deleted.
    std::ofstream copy(os::ToNativePath(file.path.Wide()), std::ios::binary);
    copy << misc::ToNarrowString(std::wstring(std::istreambuf_iterator<wchar_t>(stream.rdbuf()), {}));
    // Writes are buffered, so a full disk may not show until the flush.
    if (!copy.flush()) throw misc::krException(0, L"IGES file can't be read");
  }
  // No earlier exception is given here.
  Read(file.path, {surfaces, curves, points}, units, resolution);
}

void krIGESTranslatorIntIf::IGESWrite(const misc::krstring& path, const krSurfArrayInt& surfaces,
                                      const krCurvArrayInt& curves, const Points& points, Units units) {
  CadModel model;
  // The unit is in millimetres, 25.4 to the inch.
  model.unit = units == measures::krUnitsFactory::Inch ? 25.4 : 1;
  model.points = points;
  for (size_t i = 0; i < surfaces.Size(); ++i) {
    const krSurfaceInt& surface = surfaces.GetAt(i);
    // Skipped before a face is added, so the model gets no empty ones.
    if (!surface.HasSurface()) continue;
    kit::exchange::ModelFace& face = model.faces.emplace_back();
    face.surface = surface.GetNativeSurface();
    face.isReversed = surface.IsReversed();
    // An untrimmed surface gives a face without loops.
    for (size_t loop = 0; surface.IsTrimmed() && loop < surface.GetTrimLoopCount(); ++loop) {
      face.loops.push_back(*surface.GetTrimLoopCurve(loop).GetCurve());
    }
  }
  for (size_t i = 0; i < curves.Size(); ++i) {
    const kit::Curve* curve = curves.GetAt(i).GetCurve();
    if (!curve) continue;
    kit::exchange::ModelCurve piece;
    piece.curve = *curve;
    // Each curve becomes a model curve of a single piece.
    model.curves.push_back({std::move(piece)});
  }
  misc::krFileReplacement file(path);
  if (kit::exchange::WriteIges(os::ToNativePath(file.GetPath().Wide()), model) != kit::Status::Success) {
    const misc::krException failure(0, path + L" can't be written");
    throw misc::krException(0, L"IGES file can't be written", &failure);
  }
  // Reached only when writing succeeded; a failure leaves by the exception above.
  file.Commit();
}
