// Loops of the unrolled plane, clipped by others.
//
// The cut pieces come in their old order. A new chain begins where a piece doesn't start at the end of the
// one before.
#pragma once

#include <optional>

#include "toolpathstrategies/rotary/unrolled/segmenttree.h"

namespace kr::Rotary::Geometry {

// The pieces of the segments inside the loops in the tree, or else outside. Pieces on a loop lie inside.
SegmentVec ClipSegments(const SegmentVec& segments, const Tree& boundary, bool keepOutside);

// With a period, a chain goes on behind the seam.
Loops SplitIntoChains(const SegmentVec& pieces, std::optional<double> period = {});

// Segments in angle space with fewer points, chain by chain: lengths count at the radius. Those over a whole
// turn are seams, and left out; others over more than half a turn come in three pieces.
SegmentVec SimplifyWrappedSegments(const SegmentVec& segments, double radius, double tolerance);

// Offsets of which nothing is left are removed by all of these.
void ClipOffsets(Offsets& offsets, const SegmentVec& boundary, bool keepOutside,
                 std::optional<double> period = {});
// Clips by the band between two positions along the axis, y1 below y2.
void TrimToAxialBand(Offsets& offsets, double y1, double y2, bool keepOutside);

// Keeps what lies inside the contour, or outside with the side inverted, and also the stretches on the other
// side that are shorter than the gap length. Lengths are measured at the radius.
struct ContourTrim {
  double gapLength, radius;
  bool invertSide = false;
  // Longer stretches stay, too, if they hardly leave the contour: waves of facets would cut the loop up.
  struct {
    double length = 0, distance = 0;
  } grazing{};
};
void TrimOffsetsByContour(Offsets& offsets, const SegmentVec& contour, const ContourTrim& trim);

struct StockTrim {
  ContourTrim contour;
  bool trimOnlyFull = false;  // what reaches the stock stays whole
  // With these, the first offset finishes the part: it stays where it reaches into the range along the axis,
  // whether there is stock or not.
  std::optional<std::pair<double, double>> finishRange{};
};
void TrimByStockContours(Offsets& offsets, const Loops& stockContours, const StockTrim& trim);

}  // namespace kr::Rotary::Geometry
