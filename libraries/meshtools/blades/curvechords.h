// How long straight pieces along a curve may be, judged by three points that follow each other on it.
#pragma once

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace meshtools {

// The longest piece that stays within the tolerance of the circle through the points. Infinite where they
// tell of none, because they lie in line or two of them are one.
KR_EXPORT double GetLongestChord(const cadcam::krTPoint3d<double>& previous,
                                 const cadcam::krTPoint3d<double>& point,
                                 const cadcam::krTPoint3d<double>& next, double tolerance);

// The same from the corner between them alone, taken for one whose pieces just keep the tolerance: where a
// plane cuts a mesh, the lengths vary without meaning. Also infinite where two points are one.
KR_EXPORT double EstimateLongestChord(const cadcam::krTPoint3d<double>& previous,
                                      const cadcam::krTPoint3d<double>& point,
                                      const cadcam::krTPoint3d<double>& next, double tolerance);

// Of the circle through the origin and two other points; infinite for points in line.
KR_EXPORT double GetCircleRadius(const cadcam::krTPoint3d<double>& a, const cadcam::krTPoint3d<double>& b);

}  // namespace meshtools
