// Reads the facets of an ASCII STL file.
#pragma once

#include "cadcam/stl/krfacetgatherer.h"

namespace cadcam {

// Of the buffers that STL files are read through.
constexpr size_t kSTLBufferSize = 1 << 23, kSTLPageSize = 1 << 17;

// Adds the facets in the order of the file. Returns whether the text ended where a whole text may end; wrong
// text raises code 0 with its place.
template <class T>
bool ParseAsciiSTL(const misc::krstring& path, krFacetGatherer<T>& facets,
                   interact::krUpdateHandlerBase& handler);

}  // namespace cadcam
