// Tells the surface out of which blades grow from what else belongs to the body of a hub or shroud.
#pragma once

#include <vector>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

// The body's surfaces, parted at its edges: also at round ones, unless these are large beside the blades.
meshtools::krMeshes SplitAtRounds(const meshtools::krMeshes& body, const meshtools::krMeshes& blades,
                                  const cadcam::krTCylCoordSpace<double>& space);

// Which of the body's smooth surfaces may make up the floor: without its back, its bore or a shaft, as far as
// sharp edges part them from it. These are attempts: the first whose profile is that of the floor is right.
std::vector<meshtools::krMeshes> ListFloors(const meshtools::krMeshes& surfaces,
                                            const meshtools::krMeshes& blades,
                                            const cadcam::krTCylCoordSpace<double>& space);

// Whether the blades grow out of the body along this profile: it runs along most of their feet, and the body
// has surfaces all along there. Between flanges a profile may also run from one's top to the other's.
bool IsProfileOfFloor(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                      const meshtools::krMeshes& body, const krRange& feet);

// From where to where the lowest quarter of the blades stands along the profile, also beyond its ends: tips
// may lean far over those of the floor. Without blades the end lies before the start. The functions beside
// this one are handed the result: it takes long.
krRange FindFeet(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                 const meshtools::krMeshes& blades);

// Diagonal of the box round the blades' feet in the plane of radius and height, wherever they stand on the
// body. There may be a gap below them.
double GetSizeOfFeet(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& body,
                     const meshtools::krMeshes& blades);

// Along how much of the blades' feet the body lies close to the profile, in percent. Where that is the one of
// a part of the floor, it runs straight on over the rest. By the tolerance it may lie off it besides.
int GetShareFollowed(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                     const meshtools::krMeshes& body, const krRange& feet, double tolerance = 0);

// How much of the blades' feet lies beyond the profile's ends, in percent.
double GetShareBeyond(const krContour& contour, const krRange& feet);

}  // namespace RotConfSpace
