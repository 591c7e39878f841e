// Slides tools along their axis until their tip touches the surface that a profile forms round the part.
#pragma once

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

 private:
  class LeastSearch;
  double GetGap(const cc::krStaticPos& position, bool isExact, LeastSearch& rim, LeastSearch& line) const;

  cadcam::krTCylCoordSpace<double> space_;
  misc::krAutoPointer<RotConfSpace::krContour> profile_;
  double discRadius_, cornerRadius_, sharpestBend_;
  double tolerance_;
};
