// A cutting tool as text that people can read.
#pragma once

#include <ostream>

#include "cadcam/toolparts/krtool.h"

// The class, a line for each of its dimensions, and the solids of holder and arbor. Saws, pot grinders and
// tools of parts raise before anything is written.
void WriteToolText(std::wostream& stream, const cadcam::krTool& tool);
