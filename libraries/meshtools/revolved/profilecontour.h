// The profiles of floors, hubs and shrouds, and the axis that they turn about.
#pragma once

#include <optional>

#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

struct krProfileOptions {
  // The profile follows what is seen from the right of the line between its ends, or from the left.
  bool seenFromLeft = false;
  // It runs from the lower end to the upper one, or back.
  bool reverse = false;
};

struct krProfile {
  misc::krAutoPointer<krContour> contour;  // in radius and height; empty if the meshes have no extent
  double deviation = 1e308;                // how far the farthest mesh point lies from the contour

  // Whether the meshes are a surface of revolution, up to this part of the contour's length.
  bool Fits(double tolerance) const { return contour && tolerance * contour->GetLength() > deviation; }
};

// A triangle whose corner isn't there raises krIdxRangeException, a zero axis 2189.
KR_EXPORT krProfile ExtractProfileContour(const meshtools::krMeshes& meshes,
                                          const cadcam::krTPoint3d<double>& origin,
                                          const cadcam::krTPoint3d<double>& axis,
                                          const krProfileOptions& options = {});

// The straight line that comes nearest to this profile from the eye's side without cutting into the meshes:
// it touches them beside the middle between both ends. Empty if the meshes have no extent.
KR_EXPORT misc::krAutoPointer<krContour> ExtractStraightProfile(const meshtools::krMeshes& meshes,
                                                                const cadcam::krTPoint3d<double>& origin,
                                                                const cadcam::krTPoint3d<double>& axis,
                                                                const krProfileOptions& options = {});

// The coordinate axis through the origin that the meshes turn about. It points from the end with the clearly
// larger radius to the other one, or else upwards; for closed bodies that hardly taper it may point down.
// None for meshes without extent.
KR_EXPORT std::optional<cadcam::krTPoint3d<double>> FindCoordinateRotaryAxis(
    const meshtools::krMeshes& meshes);

}  // namespace RotConfSpace
