// Rotary slicing jobs as XML files that people can read, with the meshes as ASCII STL.
#pragma once

#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"

namespace meshtools::krRotarySliceNoToolSerializer {

using Result = misc::krAutoPointer<krRotarySliceNoToolResult>;

// The result may be empty. Points don't keep whether they lie on a border. What fails leaves the old file.
KR_EXPORT void Serialize(const misc::krstring& path, const krRotarySliceNoToolParams& params,
                         const Result& result);
// What the file lacks keeps its value, also the result. Whatever fails changes neither.
KR_EXPORT void Deserialize(const misc::krstring& path, krRotarySliceNoToolParams& params, Result& result);

// With the settings of the library's own slicings that make a job: not the prepared mesh, nor the blend
// values and the silhouette's angle. Those that a file lacks keep their value, too.
KR_EXPORT void Serialize(const misc::krstring& path, const krRotarySliceNoToolPrivateParams& params,
                         const Result& result);
KR_EXPORT void Deserialize(const misc::krstring& path, krRotarySliceNoToolPrivateParams& params,
                           Result& result);

}  // namespace meshtools::krRotarySliceNoToolSerializer
