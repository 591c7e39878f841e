// The cuts of one pocket at one radius: from its slice to paths with leads, in the order in which they are
// cut. They end where the tool leaves the stock, the bar that the part is made of (TrimByStock).
#pragma once

#include <string>

#include "toolpathstrategies/rotary/insertleads.h"
#include "toolpathstrategies/rotary/logger.h"
#include "toolpathstrategies/rotary/slicebodies.h"

namespace kr::Rotary {

struct CreateCutsForRadiusResult {
  std::vector<PocketWithLeads> cuts;
  Loops helicalLoops;
  // Places in angle space, with the layer's distance as z, where cuts end in the material: the tool must ramp
  // there.
  std::vector<cadcam::krTPoint3d<double>> rampPlaces;
};

// All rings but the first leave out what lies in the trim contours, which are closed in angle space;
// finishing ignores them. The drawings' names begin with the prefix.
KR_EXPORT CreateCutsForRadiusResult
CreateCutsForRadius(const StockAndPartSlices& slices, const SegmentVec& trimContours,
                    const rotary::krRotaryConfig& config, rotary::Logger& logger, rotary::DebugHelper& debug,
                    const std::string& prefix, interact::krUpdateHandlerExecutant* progress = nullptr);

}  // namespace kr::Rotary
