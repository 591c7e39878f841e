// A host with a TinyXML of its own, whose functions don't fit the library's documents.
#include <cstdlib>

#include "shapedepot/krshapedepot.h"

class TiXmlDocument {
 public:
  TiXmlDocument();
};

TiXmlDocument::TiXmlDocument() {
  std::abort();
}

int main() {
  krShapeDepot job(measures::krUnitsFactory::Metric);
  job.SetMachineDefinition(L"mill.xml");
  return job.GetRotationAxisNames().size() == 1 ? 0 : 1;
}
