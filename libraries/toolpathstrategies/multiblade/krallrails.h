// The directions in which a job wants tools to lean along a blade.
#pragma once

#include <map>

#include "mathdef/krpiecewisequadraticmap.h"
#include "mathdef/krsplinesampleset.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krcontour.h"

namespace RotConfSpace {

struct krAllRails {
  using Point = cadcam::krTPoint3d<double>;

  // By their place along the blade: directions (values) and points (geometry), by relative height.
  std::map<double, mathdef::krSplineSampleSet> rails;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace;
  misc::krAutoPointer<krCachedContour> contour;  // of the layer
  bool keepsOldParameterDirection = false;       // places count from the other side
};

struct krSideParameterInterpolator {
  // The place of a point along the blade, between the rails to both sides of the layer.
  static double Interpolate(const krAllRails& rails, const krAllRails::Point& point, double height);
};

// The direction at a point, between those of the two rails beside it. Not of unit length; zero without rails.
krAllRails::Point InterpolateTiltDirection(const krAllRails& rails, const krAllRails::Point& point,
                                           double height);

// Where the rail along a blade's top meets a profile.
struct krBladeTopRailIntersectionInfo {
  struct RailEntry {
    double value;
    misc::krAutoPointer<cadcam::krTPoint3d<double>> point;
  };

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace;
  misc::krAutoPointer<krContour> contour;

  // Adds the values by length along the profile.
  void FillMapFromRail(const std::vector<RailEntry>& rail, krPiecewiseQuadraticMap& map) const;
};

}  // namespace RotConfSpace
