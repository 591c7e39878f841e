// Chooses the tool's directions for channels that are cleared in arcs.
//
// A cut runs from one wall to the other. Where the tool may point at its two ends is chosen so that it
// changes little from cut to cut; between its ends each cut is tilted like any other.
#pragma once

#include <map>
#include <vector>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

namespace RotConfSpace {

class krAdaptiveTilter {
 public:
  struct Options {
    misc::krAutoPointer<const krNewTilterInterface> tilter;
    misc::krAutoPointer<krForEachSliceAndCut> cutDirection;  // sets the direction of travel
    misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace;
    misc::krAutoPointer<krContour> profile;  // of the layer
    double toolRadius = 0;
    bool isReverse = false;        // cuts follow each other from the leading to the trailing edge
    bool hasSeparateEnds = false;  // else both ends of a cut point the same way wherever they can
    double smoothingLength = 0;    // in t: within it directions are levelled out
  };
  // The edges of the blades, and how much each turns about the axis: tools lean like the edges beside them.
  krAdaptiveTilter(const Options& options, const std::vector<cadcam::kr2dPolyLine<double>>& edges,
                   const std::vector<std::pair<double, double>>& edgeAngles);

  // Slices that cut and slices that lead from one to the next follow each other. What can't be reached is
  // taken out, and with it whole links, also those whose ends are gone. A channel without any direction loses
  // all slices.
  void TiltBlade(krBlade& blade) const;

 private:
  class Channel;

  Options options_;
  // By the place along the profile: the angle to the axis, and the one about it.
  std::map<double, double> polarGuide_, azimuthGuide_;
};

}  // namespace RotConfSpace
