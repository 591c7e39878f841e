// Trim loops from borders that are given in space.
//
// The tolerance is how far a loop may be from the curve, on the surface. The two distances tell how far the
// curve was from the surface: at most, and in the mean. Failures raise krTSNLibException and leave the loops
// as they were: 2739 for a curve that doesn't lie on the surface.
#pragma once

#include "nurbs/surfaces/krsurface.h"

class KR_EXPORT krTrimLoopService {
 public:
  // A curve that crosses a seam of the surface raises 2722, one that crosses several 2755.
  static void kr3dTo2dConvert(const krSurface& surface, const krCurve& curve, double tolerance,
                              double& largestDistance, double& meanDistance, krTrimLoop& loop);
  // Appends the pieces between the seams. `endsOnSeams` tells that there are two, with all ends on seams.
  static void kr3dTo2dConvert(const krSurface& surface, const krCurve& curve, double tolerance,
                              double& largestDistance, double& meanDistance, bool& endsOnSeams,
                              std::vector<krTrimLoop>& loops);
  // Appends closed loops, the largest one first; each is given by curves that follow each other. See
  // kit::DropLoops for what becomes of those that run round the surface. `leavesDomain` tells that loops
  // reach across a seam. `hasOutline` tells whether the outline is among the loops; it becomes true when
  // one had to be added. Raises 2730 when the largest loop or all of them can't be converted.
  static void kr3dTo2dConvert(const krSurface& surface, const std::vector<std::vector<krCurve>>& curves,
                              double tolerance, double& largestDistance, double& meanDistance,
                              bool& leavesDomain, bool& hasOutline, std::vector<krTrimLoop>& loops);

  // The surface inside the curve, whatever it was trimmed to before.
  static krSurface TrimSurface(const krSurface& surface, const krCurve& curve, double tolerance,
                               double& largestDistance, double& meanDistance);
};
