// Makes a new mesh from the sections of an old one in three directions, and so closes its holes.
//
// Planes of equal distances across x, y and z cut space into boxes. The new corners lie where the surface
// meets the lines in which two planes cross; what is finer than the boxes gets lost.
#pragma once

#include <array>
#include <vector>

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

struct krRebuildOptions {
  double distance = 0;  // between the planes
  // Holes leave open ends in the sections. Where two of them are nearer to each other than this they are
  // joined, the nearest first.
  double gapTolerance = 0;
  bool keepDirection = true;  // joins only ends that keep the direction of both lines
};

// Bounds a piece of the surface in one box, counter-clockwise as seen from outside the part.
struct krCellLoop {
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  struct Place {
    cadcam::krTPoint3d<double> point;
    // The planes across x, y and z that go through it: one, or two on a line of the grid.
    std::array<uint32_t, 3> planes;
  };
  std::vector<Place> places;  // the first isn't repeated
  bool isClosed = false;      // or else it ends at a hole that is still open
};

// Pieces that lie within one box have no loop. Raises for a distance that isn't positive or that asks for
// more than 100,000 planes across an axis.
KR_EXPORT std::vector<krCellLoop> FindCellLoops(cadcam::krTMesh<double> mesh,
                                                const krRebuildOptions& options);
// Bodies look outwards, and closed hollows into themselves. A small opening may stay, above all where holes
// lie close together.
KR_EXPORT cadcam::krTMesh<double> RebuildMesh(const cadcam::krTMesh<double>& mesh,
                                              const krRebuildOptions& options);

}  // namespace meshtools
