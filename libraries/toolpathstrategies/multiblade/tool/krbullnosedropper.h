// Slides tools along their axis until their tip touches the surface that a profile forms round the part.
#pragma once

#include <vector>

#include "collision/primitives/krdynamicpos.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krvirtualcontour.h"

class krBullNoseDropper {
 public:
  // The surface lies at the profile's left. The tool's corner may be a whole ball.
  krBullNoseDropper(const cadcam::krTCylCoordSpace<double>& space,
                    const misc::krAutoPointer<RotConfSpace::krVirtualContour>& profile, double diameter,
                    double cornerRadius, double tolerance);

  // Down to the surface, or up out of it. False, and nothing changes, for a tool that never touches.
  bool Drop(cc::krStaticPos& position) const;
  // How steeply the axis leads off the surface beside the tip: 1 for an upright tool, 0 for one that lies.
  double GetRise(const cc::krStaticPos& position) const;

 private:
  // A place beside the profile.
  struct Place {
    double gap, t;                // its distance, and how far along the profile it lies
    cc::krStaticPos::Point away;  // by how much the distance grows in each direction
  };
  Place Measure(const cc::krStaticPos::Point& point) const;
  bool DropOntoSmoothPart(cc::krStaticPos& position) const;
  // The disc's middle, two directions within it, and the place on its rim as an angle between them.
  bool StandOnRim(const cc::krStaticPos::Point& axis, const cc::krStaticPos::Point& level,
                  const cc::krStaticPos::Point& rising, cc::krStaticPos::Point& center, double& angle) const;

  class LeastSearch;
  double GetGap(const cc::krStaticPos& position, bool isExact, LeastSearch& rim, LeastSearch& line) const;

  cadcam::krTCylCoordSpace<double> space_;
  misc::krAutoPointer<RotConfSpace::krContour> profile_;
  std::vector<double> corners_;  // where the profile bends too sharply to have one direction
  double discRadius_, cornerRadius_, sharpestBend_;
  double tolerance_;
};
