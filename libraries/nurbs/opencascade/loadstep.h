// Reads STEP files that may be damaged. Only sources of this room include it.
#pragma once

#include <STEPControl_Reader.hxx>
#include <Standard_Transient.hxx>
#include <string>
#include <vector>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

struct StepContents {
  std::vector<Handle(Standard_Transient)> faces;  // of all shells; those that aren't whole are null
  size_t lostPlacements = 0;                      // of the parts of an assembly
  bool isWhole = true;                            // nothing was left out
};

// Makes everything that is whole ready to be transferred.
Result<StepContents> LoadStep(std::string text, STEPControl_Reader& reader);

}  // namespace kit::exchange
