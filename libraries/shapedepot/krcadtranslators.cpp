#include "shapedepot/krcadtranslators.h"

#include "cadimport/krdxftranslatorint.h"
#include "cadimport/readcad.h"
#include "platform/faceport/krigestranslatorintif.h"

using kr_cad_file_translator::ReadCADFile;
using kr_cad_file_translator::ReadCADStream;

void krSTEPTranslator::STEPRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units& units) {
  units = ReadCADFile(path, {surfaces.ChangeInt(), curves.ChangeInt(), points}).units;
}

void krSTEPTranslator::STEPRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units& units) {
  units = ReadCADStream(stream, {surfaces.ChangeInt(), curves.ChangeInt(), points}).units;
}

void krSTEPTranslator::STEPReadAndScale(const misc::krstring& path, krSurfArray& surfaces,
                                        krCurvArray& curves, Points& points, Units units) {
  ReadCADFile(path, {surfaces.ChangeInt(), curves.ChangeInt(), points}, &units);
}

void krSTEPTranslator::STEPReadAndScale(const std::wistream& stream, krSurfArray& surfaces,
                                        krCurvArray& curves, Points& points, Units units) {
  ReadCADStream(stream, {surfaces.ChangeInt(), curves.ChangeInt(), points}, &units);
}

void krIGESTranslator::IGESRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units* units, double* resolution) {
  krIGESTranslatorIntIf::IGESRead(path, surfaces.ChangeInt(), curves.ChangeInt(), points, units, resolution);
}

void krIGESTranslator::IGESRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                                Points& points, Units* units, double* resolution) {
  krIGESTranslatorIntIf::IGESRead(stream, surfaces.ChangeInt(), curves.ChangeInt(), points, units,
                                  resolution);
}

void krIGESTranslator::IGESWrite(const misc::krstring& path, const krSurfArray& surfaces,
                                 const krCurvArray& curves, const Points& points, Units units) {
  krIGESTranslatorIntIf::IGESWrite(path, surfaces.GetInt(), curves.GetInt(), points, units);
}

namespace {

template <class Source>
void ReadDxfChains(const Source& source, krCurvArray& curves) {
  krCurvArrayInt all = curves.GetInt();
  krDXFTranslatorInt::DXFRead(source, all);
  all.ConcatenateCurves(1e-10);
  curves = krCurvArray(all);
}

}  // namespace

void krDXFTranslator::DXFRead(const misc::krstring& path, krCurvArray& curves) {
  ReadDxfChains(path, curves);
}

void krDXFTranslator::DXFRead(const std::wistream& stream, krCurvArray& curves) {
  ReadDxfChains(stream, curves);
}
