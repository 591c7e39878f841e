/*
 * Puts readers and writers for single CAD files on top of the importers for IGES, STEP and DXF.
 * IGES and STEP reads pass through Import, which lets the importer work on copies of the lists and
 * hands them back once it has returned. DXF reads pass through ReadDxfChains, which also works on
 * a copy and joins the curves before it hands them back. Writing goes straight to the IGES writer.
 */
#include "shapedepot/krcadtranslators.h"

#include "cadimport/krdxftranslatorint.h"
#include "cadimport/krigestranslatorintif.h"
#include "cadimport/readstep.h"

using misc::krstring;

namespace {

// Hands the lists to an importer; a failure leaves them as they were.
template <class Function>
void Import(krSurfArray& surfaces, krCurvArray& curves, krIGESTranslator::Points& points, Function&& read) {
  // The copies start with the caller's elements, so an importer that appends keeps them. If read
  // throws, the assignments further down aren't reached.
  krSurfArray newSurfaces = surfaces;
  krCurvArray newCurves = curves;
  krIGESTranslator::Points newPoints = points;
  read(newSurfaces.ChangeInt(), newCurves.ChangeInt(), newPoints);
  surfaces = newSurfaces;
  curves = newCurves;
  // Swapping saves a second copy of the points; the old ones go away with newPoints.
  points.swap(newPoints);
}

template <class Source>
void ReadDxfChains(const Source& source, krCurvArray& curves) {
  krCurvArrayInt all = curves.GetInt();
  krDXFTranslatorInt::DXFRead(source, all);
  // Old curves can merge with new ones here, so positions in the list that a caller has kept may
  // no longer fit.
  all.ConcatenateCurves(1e-10);
  curves = krCurvArray(all);
}

}  // namespace

void krIGESTranslator::IGESRead(const krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units* units, double* resolution) {
  // Import protects the three lists only. The pointers go straight to the importer, so what they
  // point to after a failure depends on it.
  Import(surfaces, curves, points,
         [&](auto&... lists) { krIGESTranslatorIntIf::IGESRead(path, lists..., units, resolution); });
}

void krIGESTranslator::IGESRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units* units, double* resolution) {
  Import(surfaces, curves, points,
         [&](auto&... lists) { krIGESTranslatorIntIf::IGESRead(stream, lists..., units, resolution); });
}

void krIGESTranslator::IGESWrite(const krstring& path, const krSurfArray& surfaces, const krCurvArray& curves,
                                 const Points& points, Units units, double) {
  krIGESTranslatorIntIf::IGESWrite(path, surfaces.GetInt(), curves.GetInt(), points, units);
}

// Makes both STEP readers for one kind of source. STEPRead takes over the units that the reader
// reports, and only after it has returned, so a throwing reader leaves them unchanged.
// STEPReadAndScale passes the wanted units in instead.
#define KR_STEP(Source, read)                                                                                \
  void krSTEPTranslator::STEPRead(Source source, krSurfArray& surfaces, krCurvArray& curves, Points& points, \
                                  Units& units) {                                                            \
    Import(surfaces, curves, points,                                                                         \
           [&](auto&... lists) { units = kr_cad_file_translator::read(source, {lists...}).units; });         \
  }                                                                                                          \
  void krSTEPTranslator::STEPReadAndScale(Source source, krSurfArray& surfaces, krCurvArray& curves,         \
                                          Points& points, Units units) {                                     \
    Import(surfaces, curves, points,                                                                         \
           [&](auto&... lists) { kr_cad_file_translator::read(source, {lists...}, &units); });               \
  }
KR_STEP(const krstring&, ReadCADFile)
KR_STEP(const std::wistream&, ReadCADStream)

void krDXFTranslator::DXFRead(const krstring& path, krCurvArray& curves) {
  ReadDxfChains(path, curves);
}

void krDXFTranslator::DXFRead(const std::wistream& stream, krCurvArray& curves) {
  ReadDxfChains(stream, curves);
}

void krDXFTranslator::DXFRead(const krstring& path, krSurfArray&, krCurvArray& curves, Points&, double*) {
  DXFRead(path, curves);
}

void krDXFTranslator::DXFRead(const std::wistream& stream, krSurfArray&, krCurvArray& curves, Points&,
                              double*) {
  DXFRead(stream, curves);
}
