// Shows what CAD and machine files hold: import part.step contour.dxf mill.xml
#include <iostream>

#include "nurbs/surfaces/krtessellator.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "shapedepot/krcadtranslators.h"
#include "shapedepot/krshapedepot.h"

namespace {

constexpr auto kUnits = measures::krUnitsFactory::Metric;

// The reader fills surfaces, curves and points together, but only the surfaces go on to be meshed
// and counted; curves and points are read and dropped.
void ShowPart(const misc::krstring& path) {
  krSurfArray surfaces;
  krCurvArray curves;
  std::vector<cadcam::krTPoint3d<double>> points;
  // Warns when faces are missing: on standard error, or through os::SetMessageBoxHandler.
  krSTEPTranslator::STEPReadAndScale(path, surfaces, curves, points, kUnits);
  krTessellator tessellator;
  const auto meshes = tessellator.GetTessellationFromSurfArray(surfaces, 0.01);
  size_t triangles = 0;
  for (const auto& mesh : *meshes) triangles += mesh->GetTriangles().size();
  std::cout << surfaces.Size() << " surfaces, " << triangles << " triangles\n";
}

void ShowContours(const misc::krstring& path) {
  krCurvArray contours;
  krDXFTranslator::DXFRead(path, contours);
  for (size_t i = 0; i < contours.Size(); ++i) {
    std::cout << (contours[i].IsClosed() ? "closed" : "open") << " contour, " << contours[i].Length()
              << " mm\n";
  }
}

void ShowMachine(const misc::krstring& path) {
  krShapeDepot job(kUnits);
  // The definition has to be set before the next line, which dereferences the pointer that
  // GetMachineDefinition returns.
  job.SetMachineDefinition(path);
  std::cout << misc::ToNarrowString(job.GetMachineDefinition()->GetName()) << ", rotations:";
  for (const misc::krstring& name : job.GetRotationAxisNames())
    std::cout << ' ' << misc::ToNarrowString(name);
  std::cout << '\n';
}

}  // namespace

// The try block spans the whole loop, so a krException from one file ends the run with 1: files
// named before it have been printed, those after it aren't read. Without arguments the program
// prints nothing and returns 0.
int main(int count, char** arguments) try {
  for (int i = 1; i < count; ++i) {
    const std::string path = arguments[i];
    // The endings are compared with their case and exclude one another, so a path is shown at most
    // once. PART.STEP or a file of another kind is passed over without a message.
    if (path.ends_with(".step") || path.ends_with(".stp")) ShowPart(path);
    if (path.ends_with(".dxf")) ShowContours(path);
    if (path.ends_with(".xml")) ShowMachine(path);
  }
} catch (const misc::krException& exception) {
  std::cerr << misc::ToNarrowString(exception.GetMessageWithHistory()) << '\n';
  return 1;
}
