// Relates surfaces and points to the bodies that profile contours sweep about an axis.
#pragma once

#include "collision/checking/colloptmesh.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// The meshes without those that lie on the contour's surface of revolution: nearer to it than the distance,
// with more than three quarters of their area within the angle of its direction.
meshtools::krMeshes RemoveMeshesOnContourSurface(const meshtools::krMeshes& meshes,
                                                 const cadcam::krTCylCoordSpace<double>& space,
                                                 const krContour& contour, double distance,
                                                 double maxDegrees = 10);

struct krHubProjection {
  misc::krAutoPointer<const cc::CollOptMesh> hub;
  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric;
  double toolDiameter = 0;
  double hubOffset = 0;
};

// Moves each point to where the centre of a ball stands that touches the hub, on the way across the contour.
// Points beside the hub, or farther above it than the ball's radius and 10, raise 30636; those before them
// stay moved.
void ProjectPointsOnHub(const krHubProjection& projection, const cadcam::krTCylCoordSpace<double>& space,
                        const krContour& contour, std::vector<cadcam::krTPoint3d<double>>& points);

}  // namespace RotConfSpace
