// Curves that lie between two others, and how far these are apart.
//
// Two curves are walked together: of the next points on both, the one that comes first along the common way
// gets a partner beside it on the other curve.
#pragma once

#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "mathdef/krpolynomial.h"

namespace RotConfSpace {

// The weight runs from 0 for a to 1 for b. Empty if one of them is.
cadcam::kr3dPolyLine<double> MorphPolylines(const cadcam::kr3dPolyLine<double>& a,
                                            const cadcam::kr3dPolyLine<double>& b, double weight);

// Points with the same share of their curve's length are partners; the weight depends on that share, 0 to 1.
cadcam::kr3dPolyLine<double> MorphPolylinesByLength(const cadcam::kr3dPolyLine<double>& a,
                                                    const cadcam::kr3dPolyLine<double>& b,
                                                    const mathdef::krPolynomial<double>& weight);

namespace krPointDistVecTools {

struct PointAndDist {
  cadcam::krTPoint3d<double> point;
  double distance = 0;  // that is to be kept from another curve
};
using Curve = std::vector<PointAndDist>;

Curve CreatePointDistVector(const cadcam::kr3dPolyLine<double>& curve);

}  // namespace krPointDistVecTools

}  // namespace RotConfSpace
