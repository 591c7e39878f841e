// Lays polylines onto surfaces.
#pragma once

#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

struct KR_EXPORT NURBSSnapper {
  // Moves each point to the nearest place of the trimmed surfaces, and closes the polyline. With projection
  // it gets more points, until it is nowhere farther from them than the tolerance, but where it leads across
  // a gap. The result holds one curve of straight pieces. Raises for an empty polyline, without surfaces, and
  // for a tolerance that isn't positive.
  static misc::krAutoPointer<krCurvArray> SnapPolylineToSurface(
      const krSurfArray& surfaces, const std::vector<cadcam::krTPoint3d<double>>& polyline, double tolerance,
      bool project);
};
