// Cuts triangles so that they can be turned about an axis.
#pragma once

#include "cadcam/mesh/krtmesh.h"

namespace meshtools {

// Halves edges until none turns farther about the axis than a chord may that lies within the tolerance of its
// arc. Seen as (position along the axis, radius) they are straight then. Equal points become one, and
// neighbours share the points that are added. Raises for a zero axis, for a tolerance that isn't positive or
// asks for more than 50 million triangles, for a triangle whose corner isn't there, and for points
// that aren't finite or too far off to be measured (3514).
KR_EXPORT cadcam::krTMesh<double> RefineMeshAboutAxis(cadcam::krTMesh<double> mesh,
                                                      const cadcam::krTPoint3d<double>& axisDirection,
                                                      const cadcam::krTPoint3d<double>& axisPoint,
                                                      double tolerance);
// Whether it would halve any edge, which is told much sooner.
KR_EXPORT bool NeedsRefiningAboutAxis(const cadcam::krTMesh<double>& mesh,
                                      const cadcam::krTPoint3d<double>& axisDirection,
                                      const cadcam::krTPoint3d<double>& axisPoint, double tolerance);

}  // namespace meshtools
