// How far the surfaces of a wheel reach.
#pragma once

#include <functional>

#include "cadcam/mesh/mergeboundarypolylines.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// Edges of a wheel that turn by more part its surfaces.
inline constexpr double kSharpCorner = 40;  // degrees

struct krRange {
  double min = 0, max = 0;
};

// How far the meshes reach to the right of the profile.
krRange GetHeights(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                   const meshtools::krMeshes& meshes);

// From where to where they reach along it. What lies beyond an end counts as if it ran straight on.
krRange GetReach(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                 const meshtools::krMeshes& meshes);

// What part of the blades' reach is in the other one, too; below 0 where they are apart.
double GetSharedPart(const krRange& other, const krRange& blades);

// Whether less than half of it is.
bool IsBeside(const krRange& other, const krRange& blades);
// Whether that is so of the whole profile: it is a step's then, and not the floor's.
bool IsBeside(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
              const meshtools::krMeshes& blades);

// Diagonal of the box round them.
double GetSize(const meshtools::krMeshes& meshes);

// The parts of the lines whose points are wanted.
std::vector<cadcam::krPointList> GetStretches(
    const std::vector<cadcam::krPointList>& lines,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isWanted);

}  // namespace RotConfSpace
