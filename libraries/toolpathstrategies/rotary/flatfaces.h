// Flat faces of a turned part: whatever runs along their borders, none of their edges stands for an arc.
#pragma once

#include <vector>

#include "toolpathstrategies/rotary/conedistance.h"

namespace rotary {

struct FlatFaceSettings {
  Axis axis;
  double thickness = 0;         // neighbours that stray less from a plane lie in it
  double maximumDeviation = 0;  // of a chord that stands for an arc
};

// For each triangle whether it belongs to a face that is wider around the axis than any chord which stands
// for an arc. Faces across the axis don't count, nor do single triangles, of which round faces may be made.
// Neighbours share points, bit by bit.
std::vector<bool> FindFlatFaces(const cadcam::krTMesh<double>& mesh, const FlatFaceSettings& settings);

}  // namespace rotary
