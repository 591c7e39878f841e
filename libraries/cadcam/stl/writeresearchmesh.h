#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

// Writes a binary STL file for a research setting of a job. Jobs come from anybody, and such a setting may
// name any file of the user: only one that was written here is replaced. Others raise, as do names that don't
// end in ".stl".
void WriteResearchMesh(const misc::krstring& path, const krTMesh<double>& mesh);

}  // namespace cadcam
