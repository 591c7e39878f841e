// Leaves what the tessellator gets in a text file, to be read by people.
#pragma once

#include "misc/krstring.h"
#include "nurbs/tessellation/joinedsurfaces.h"

namespace lattix {

enum class TessellationKind { Single, Joined };

// Surfaces with their weights and points, each followed by its loops. False when the file can't be written.
KR_EXPORT bool DumpSurfaces(const misc::krstring& path, const std::vector<TrimmedSurface>& surfaces,
                            const GridSettings& settings, TessellationKind kind);

}  // namespace lattix
