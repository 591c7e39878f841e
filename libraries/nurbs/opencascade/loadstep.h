// Reads STEP files that may be damaged. Only sources of this room include it.
#pragma once

#include <STEPControl_Reader.hxx>
#include <Standard_Transient.hxx>
#include <string>
#include <vector>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// The faces of all shells; those that aren't whole are null.
using StepFaces = std::vector<Handle(Standard_Transient)>;

// Makes everything that is whole ready to be transferred.
Result<StepFaces> LoadStep(std::string text, STEPControl_Reader& reader);

}  // namespace kit::exchange
