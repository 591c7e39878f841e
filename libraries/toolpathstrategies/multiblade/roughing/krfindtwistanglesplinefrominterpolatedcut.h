// Finds by how much a channel turns away from the meridian.
#pragma once

#include "mathdef/krpiecewisequadraticmap.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

class krFindTwistAngleSplineFromInterpolatedCut {
 public:
  struct Options {
    double margin = 0;  // in t; nothing is measured nearer to an end, or than a quarter of the channel
    int sampleCount = 15;
    bool fadesOut = false;  // towards both ends the angle goes back to 0
  };
  krFindTwistAngleSplineFromInterpolatedCut(const misc::krAutoPointer<krCachedContour>& contour,
                                            const Options& options)
      : contour_(contour), options_(options) {}

  // The angle by t, in radians, in the middle of the channel. Empty when its walls don't run side by side.
  // The area stays as it is.
  krPiecewiseQuadraticMap CreateSpline(const krDirRoughingArea& area) const;

 private:
  misc::krAutoPointer<krCachedContour> contour_;
  Options options_;
};

}  // namespace RotConfSpace
