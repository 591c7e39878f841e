// Finds where the flanks of a blade go over into its rounded edges, on a section round the blade.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "toolpathstrategies/multiblade/cuts/krcut.h"

namespace RotConfSpace {

// Four parameters of the section, in the order in which it passes them: right flank at the trailing and at
// the leading edge, left flank at the leading and at the trailing edge. Parameters of a polyline are its
// points' numbers, those of a cut its positions' t. Clockwise sections give them the other way round. None
// without a section; one that is no blade raises 30622.
std::vector<double> FindBladeSystemPoints(const cadcam::kr3dPolyLine<double>& section,
                                          bool isCounterClockwise);
std::vector<double> FindBladeSystemPoints(const krCut& section, bool isCounterClockwise);

// One of the four points of a section.
struct BladeEdgePoint {
  cadcam::krTPoint3d<double> reference;  // sections are looked at from their point closest to this
  bool isCounterClockwise = true;
  int index = 0;

  // Open sections give their start, empty ones the origin.
  cadcam::krTPoint3d<double> operator()(const cadcam::kr3dPolyLine<double>& section) const;
};

}  // namespace RotConfSpace
