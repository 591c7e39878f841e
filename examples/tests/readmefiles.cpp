// Writes the files that the program of README.md and HOSTS.md reads.
#include <fstream>

#include "../../libraries/nurbs/opencascade/tests/boredcylinder.h"
#include "../shaft.h"
#include "shapedepot/krstltranslator.h"

int main() {
  krStlTranslator::StlWrite(L"shaft.stl", *shaft::MakeBossedPart());
  krStlTranslator::StlWrite(L"bar.stl", *shaft::MakeBossedStock());
  krStlTranslator::StlWrite(L"clamps.stl", *shaft::MakeStock());
  std::ofstream("part.step") << kBoredCylinder;
  std::ofstream("contour.dxf") << "0\nLINE\n10\n0\n20\n0\n11\n9\n21\n0\n0\nEOF\n";
}
