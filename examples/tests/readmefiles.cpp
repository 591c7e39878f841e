// Writes the files that the program of README.md and HOSTS.md reads.
#include <fstream>

#include "../../libraries/nurbs/opencascade/tests/boredcylinder.h"
#include "../shaft.h"
#include "shapedepot/krcadtranslators.h"
#include "shapedepot/krstltranslator.h"

int main() {
  // The large end of the cone is free.
  krStlTranslator::StlWrite(L"shaft.stl", *shaft::Revolve({{0, 11}, {15, 9}, {80, 9}}, 0.003));
  krStlTranslator::StlWrite(L"bar.stl", *shaft::Revolve({{0, 12}, {80, 12}}));
  krStlTranslator::StlWrite(L"clamps.stl", *shaft::MakeStock());
  std::ofstream("part.step") << kBoredCylinder;
  krSurfArray surfaces;
  krCurvArray curves;
  std::vector<cadcam::krTPoint3d<double>> points;
  krSTEPTranslator::STEPReadAndScale(L"part.step", surfaces, curves, points, shaft::kUnits);
  krIGESTranslator::IGESWrite(L"part.igs", surfaces, curves, points, shaft::kUnits, 0.01);
  std::ofstream("contour.dxf") << "0\nLINE\n10\n0\n20\n0\n11\n9\n21\n0\n0\nEOF\n";
}
