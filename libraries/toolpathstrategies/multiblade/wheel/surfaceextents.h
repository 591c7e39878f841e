// How far the surfaces of a wheel reach.
#pragma once

#include <functional>

#include "cadcam/mesh/mergeboundarypolylines.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

// Edges of a wheel that turn by more part its surfaces.
inline constexpr double kSharpCorner = 40;  // degrees
// So far may its profiles lie off them, as a part of the profile's length.
inline constexpr double kProfileTolerance = 0.01;

// How far the meshes reach to the right of the profile.
krRange GetHeights(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                   const meshtools::krMeshes& meshes);

// From where to where those of their points reach along it that lie at these heights. What lies beyond an end
// counts as if it ran straight on.
krRange GetReach(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                 const meshtools::krMeshes& meshes, const krRange& heights = {-1e308, 1e308});

// Whether less than half of the blades' reach is in the other one, too.
bool IsBeside(const krRange& other, const krRange& blades);

// Diagonal of the box round them.
double GetSize(const meshtools::krMeshes& meshes);
// The same in the plane of radius and height.
double GetSizeOfProfile(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes);

// How far the normals miss the axis, from 0 for what turns about it to 1.
double GetShareAside(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes);

// The parts of the lines whose points are wanted.
std::vector<cadcam::krPointList> GetStretches(
    const std::vector<cadcam::krPointList>& lines,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isWanted);

}  // namespace RotConfSpace
