// Puts clipped loops of the unrolled plane together again.
//
// All work in angle space; tolerances are lengths at the radius.
#pragma once

#include <optional>

#include "toolpathstrategies/rotary/unrolled/wrappedplane.h"

namespace kr::Rotary {

// Joins chains that end where others start. First come those with a free start, in the order of their first
// part, then the closed ones. Ends at the seam meet across it. With a scale, which is the radius, ends meet
// up to any number of turns apart, and acrossSeamOnly leaves ends alone that meet within half a turn.
void StitchLoops(Loops& loops, std::optional<double> scale, double tolerance, bool acrossSeamOnly);
void StitchOffsets(Offsets& offsets, double radius, double tolerance, bool acrossSeamOnly);

namespace Geometry {

// Closes loops that end within the tolerance of their start, if they are longer than twice the tolerance or
// run around the axis; closed ones have three segments at least. Segments up to 1e-6 and what is empty
// without them are removed.
void CloseLoops(Offsets& offsets, double radius, double tolerance);
// Removes loops no longer than that, and offsets without loops.
void RemoveShortPaths(Offsets& offsets, double minimumLength, double radius);

}  // namespace Geometry
}  // namespace kr::Rotary
