// Joins two paths that run side by side.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "meshtools/revolved/krcontour.h"

namespace meshtools {

// Takes at each place the point of the path that lies farther to the right of the profile; the first one's
// where both are equal. Both are walked in step. Empty if either is.
KR_EXPORT cadcam::kr3dPolyLine<double> MergeByContourDistance(const RotConfSpace::krContour& profile,
                                                              const cadcam::krTCylCoordSpace<double>& space,
                                                              const cadcam::kr3dPolyLine<double>& first,
                                                              const cadcam::kr3dPolyLine<double>& second);

}  // namespace meshtools
