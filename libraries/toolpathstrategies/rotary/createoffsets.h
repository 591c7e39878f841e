// The raw paths of one radius: rings inside the area that is free to be cut.
//
// All in length space, over several turns. Loops enclose the free area by the even-odd rule.
#pragma once

#include <functional>
#include <limits>
#include <optional>

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/rotary/unrolled/segmenttree.h"

namespace kr::Rotary {

struct OffsetSettings {
  double stepOver, cutTolerance;
  // How round corners become, in step-overs: those of all rings but the first, and with it those of the
  // first. 0 leaves the corners of all rings sharp. The first one keeps places too narrow for that, with
  // corners as round as fits.
  double smoothCornersFactor = 0, smoothFinalContourFactor = 0;
  // How far from the path the tool cuts. Where a ring would leave material between itself and the ring
  // outside of it, its corners stay sharp, and what stands in the middle of places too narrow for it gets a
  // path, too.
  double reach = std::numeric_limits<double>::max();
  // Between passes side by side. Where two rings would lie farther apart in the middle of an area, another
  // one comes between them.
  double widestGap = std::numeric_limits<double>::max();
  bool allRings = false;
  // Of all rings, those that pass through this box; the first one always comes too.
  std::optional<Box> wanted{};
  // Whether something of a ring, or of what lies inside it, is cut. Rings end at the second one in a row for
  // which it isn't: rounded ones may reach a little out of the one before.
  std::function<bool(const Loops& ring)> isNeeded{};
  interact::krUpdateHandlerExecutant* progress = nullptr;  // is asked before each ring whether to go on
};

// Ring n lies n step-overs inside the area, the first one on its boundary. Outlines run counter-clockwise,
// islands clockwise. A step-over that isn't positive raises, and so does a loop without a length (2216).
Offsets CreateOffsets(const Loops& loops, const OffsetSettings& settings);

// Lines along x or along y, one step-over apart, where they pass through the free area. They fill three
// turns.
Offsets CreateLinePattern(const Loops& loops, double radius, double stepOver, bool alongX);

// Of all segments that have a length.
Geometry::Tree BuildOutlineTree(const Loops& loops);

// From the lowest to the highest point along the axis; the first lies above the second without loops.
std::pair<double, double> GetLoopsYRange(const Loops& loops);

}  // namespace kr::Rotary
