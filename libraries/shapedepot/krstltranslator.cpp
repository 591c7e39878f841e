#include "shapedepot/krstltranslator.h"

#include "cadcam/stl/krstlreader.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "platform/os/messagebox.h"

misc::krAutoPointer<cadcam::krTMesh<double>> krStlTranslator::StlRead(const misc::krstring& path,
                                                                      measures::krUnitsFactory::Units units) {
  auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  cadcam::krSTLReader::ReadFile(path, *mesh);
  // As clamps it would never collide.
  if (mesh->GetNumberOfTriangles() == 0)
    os::ShowWarning(misc::krFileName(path).GetFileName().Wide() + L" has no triangles");
  return mesh;
}

void krStlTranslator::StlWrite(const misc::krstring& path, const cadcam::krTMesh<double>& mesh) {
  cadcam::krSTLWriter::WriteFile(path, mesh);
}
