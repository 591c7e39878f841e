// Curves that lie between two others.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "mathdef/krpolynomial.h"

namespace RotConfSpace {

// Leaves out a point at which the curve ends already.
void AddNewPoint(cadcam::kr3dPolyLine<double>& curve, const cadcam::krTPoint3d<double>& point);

// Both curves are walked together: of their next points, the one that comes first along the common way gets a
// partner beside it on the other curve. The weight runs from 0 for a to 1 for b. Empty if one of them is.
cadcam::kr3dPolyLine<double> MorphPolylines(const cadcam::kr3dPolyLine<double>& a,
                                            const cadcam::kr3dPolyLine<double>& b, double weight);

// Points with the same share of their curve's length are partners; the weight depends on that share, 0 to 1.
cadcam::kr3dPolyLine<double> MorphPolylinesByLength(const cadcam::kr3dPolyLine<double>& a,
                                                    const cadcam::kr3dPolyLine<double>& b,
                                                    const mathdef::krPolynomial<double>& weight);

}  // namespace RotConfSpace
