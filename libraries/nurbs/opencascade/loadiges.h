// Reads IGES files that may be damaged. Only sources of this room include it.
#pragma once

#include <IGESControl_Reader.hxx>
#include <string>

#include "nurbs/opencascade/cadmodel.h"

namespace kit::exchange {

// Makes the file ready to be transferred, or refuses it where that would crash or never end.
Status LoadIges(const std::string& path, IGESControl_Reader& reader);

}  // namespace kit::exchange
