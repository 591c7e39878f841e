// Turns a cutting tool with its holder into pieces.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "collision/primitives/krcolltoolpart.h"

namespace cc {

// The cutting part in two: the tip holds its rounded or pointed lower end, if it has one.
struct krCollToolParts {
  krCollToolPart holder, arbor, shoulder, tip, cutting;
};

// Whether tools of this kind can be turned into pieces.
KR_EXPORT bool CanConvertTool(const cadcam::krTool& tool);

// Adds the pieces of every part, also of those that aren't active, each with the tolerance of its part. Tools
// that are no solids of revolution raise, but for optic diamonds; so does an active tip without its cutting
// part (krcollCoreException 7005).
KR_EXPORT void ConvertTool(const cadcam::krTool& tool, krCollToolParts& parts);

}  // namespace cc
