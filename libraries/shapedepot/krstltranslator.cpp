#include "shapedepot/krstltranslator.h"

#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"

misc::krAutoPointer<cadcam::krTMesh<double>> krStlTranslator::StlRead(const misc::krstring& path,
                                                                      measures::krUnitsFactory::Units units) {
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  cadcam::krSTLReader::ReadFile(path, *mesh);
  return mesh;
}

void krStlTranslator::StlWrite(const misc::krstring& path, const cadcam::krTMesh<double>& mesh) {
  cadcam::krSTLWriter::WriteFile(path, mesh);
}
