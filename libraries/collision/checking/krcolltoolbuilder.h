// Makes the tool that is checked from its parts.
#pragma once

#include "collision/checking/krcolltool.h"
#include "collision/primitives/converttool.h"
#include "collision/primitives/krcolltoolpartssettings.h"

namespace cc {

struct krCollToolOptions {
  bool hasRoughOffsets = false;    // grown pieces take simpler shapes
  double clearance = 0;            // degrees by which the tool may tilt
  bool hasConeExtensions = false;  // cones lead from each part to a wider one that stands above a gap
  // Only what lies between the heights is checked, moved up by the shift.
  double clipShift = 0, clipMinimum = -1e308, clipMaximum = 1e308;
};

// Tools that are no solids of revolution raise a krException, but for optic diamonds.
KR_EXPORT krCollTool BuildCollTool(const cadcam::krTool& tool, const krCollToolPartsSettings& settings,
                                   const krCollToolOptions& options);

// The last steps, for a tool that was taken into parts and grown: joins the parts, closes the gaps between
// them, clips them and puts the extender on top, which is made from the true tool and grown then.
KR_EXPORT krCollTool FinishCollTool(krCollToolParts plain, krCollToolParts grown, double radius,
                                    const krCollToolPartsSettings& settings,
                                    const krCollToolOptions& options);

}  // namespace cc
