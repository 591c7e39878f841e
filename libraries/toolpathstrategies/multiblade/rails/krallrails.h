// The directions in which a job wants tools to lean along a blade.
#pragma once

#include <map>

#include "mathdef/krpiecewisequadraticmap.h"
#include "mathdef/krsplinesampleset.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"

namespace RotConfSpace {

struct krAllRails {
  using Point = cadcam::krTPoint3d<double>;

  // Round the blade, by their height between hub and shroud: directions (values) and points (geometry) by U,
  // which runs over the left side from 0 to 1 and back over the right one to 2.
  std::map<double, mathdef::krSplineSampleSet> rails;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace;
  misc::krAutoPointer<krCachedContour> contour;  // of the layer
  bool keepsOldParameterDirection = false;       // heights count from the hub, else from the shroud
};

struct krSideParameterInterpolator {
  // The height of a point, between the rails to both sides of the layer.
  static double Interpolate(const krAllRails& rails, const krAllRails::Point& point, double u);
};

// The direction at a point, between those of the rails below and above it. Not of unit length; zero without
// rails.
krAllRails::Point InterpolateTiltDirection(const krAllRails& rails, const krAllRails::Point& point, double u);

// How the job wants a tool to lean whose ball stands beside this flank, at t on its layer. Of unit length;
// zero where the job says nothing.
krAllRails::Point GetGivenDirection(const krBlade& blade, krFlank flank, const krAllRails::Point& center,
                                    double t);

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
