// Reads STEP files that may be damaged. Only sources of this room include it.
#pragma once

#include <STEPControl_Reader.hxx>
#include <string>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// Everything that is whole, ready to be transferred; and how many faces aren't.
Result<size_t> LoadStep(std::string text, STEPControl_Reader& reader);

}  // namespace kit::exchange
