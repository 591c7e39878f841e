// Gives blades their tilt rails: how places on the layer, along the sides and round the blade belong
// together.
#pragma once

#include <optional>

#include "mathdef/krsplinesampleset.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"

namespace RotConfSpace {

class krRailCreator {
 public:
  struct Options {
    double toolRadius = 0;
    double margin = 0;  // in t, from the ends of a blade to its system points: the ball's radius and offsets
    double blendValue = 0;          // of the layer, between hub and shroud
    bool usesSystemPoints = false;  // the blade's own ones, where it has them
    // Helical paths go over from one layer to the next on the side where they run from this edge to the
    // other.
    enum class Spiral { None, FromLeadingEdge, FromTrailingEdge };
    Spiral spiral = Spiral::None;
    double spiralShift = 0.1;  // in blade positions, from the system points
  };
  explicit krRailCreator(const Options& options) : options_(options) {}

  // Also sets the blade's places for helical paths. A blade without positions raises a krException.
  void CreateRail(krBlade& blade) const;

 private:
  void CreateKUMapping(const krBlade& blade, krTiltLinesData& rail) const;
  void PlaceSpiralPoints(const mathdef::krSplineSampleSet::PointMap& centers, const krTiltLinesData& rail,
                         krBlade& blade) const;

  Options options_;
};

}  // namespace RotConfSpace
