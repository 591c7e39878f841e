// Solid material that was turned about an axis.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "engine/cuts/tpcuts.h"
#include "mathdef/krtcylcoordspace.h"

struct krTurnedBlank {
  cadcam::krTCylCoordSpace<double> space;
  cadcam::kr2dPolyLine<double> outline;  // radius and height, closed

  bool IsInside(const CIntersectionPoint::Point& p) const;
  // By radius and height. The distance is 0 within.
  bool IsInside(const cadcam::krTPoint2d<double>& place) const;
  double GetDistance(const cadcam::krTPoint2d<double>& place) const;
};
