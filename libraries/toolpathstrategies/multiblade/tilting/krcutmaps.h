// What is free along a cut while it is tilted.
#pragma once

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// By so much the lead may leave its limits, and the tool lean below the hub's tangent plane, where nothing
// else is free or the tool would turn on the spot.
inline constexpr double kLeadSlack = 10 * mathdef::kDegToRad;
// Maps of a smaller area are finer than their rows: the tool just squeezes in.
inline constexpr double kSliver = mathdef::kDegToRad * mathdef::kDegToRad;

// Some positions are samples, with a map of their free directions. Serves one cut, also in pieces.
class krCutMaps {
 public:
  struct krOptions {
    bool isClockwise = false;  // how the cut runs round the blade
    double clearance = 0;      // radians that the tool may tilt further without touching
    double sampleStep = 0.1;   // how far samples lie apart, as a part of the wheel's size
    bool isWide = false;       // the lead may leave its limits from the start
  };
  krCutMaps(const krNewTilter& tilter, const krOptions& options)
      : tilter_(tilter),
        options_(options),
        leadSlack_(options.isWide ? kLeadSlack : 0),
        infos_(options.isClockwise) {}

  const krNewTilter& GetTilter() const { return tilter_; }
  double GetClearance() const { return options_.clearance; }
  // By which the lead may leave its limits everywhere, in radians.
  double GetLeadSlack() const { return leadSlack_; }
  krPositionTiltInfos& GetInfos() { return infos_; }

  // The ends, about every step, and where extensions begin. Samples stay what they are.
  void ChooseSamples(krCut& piece);
  // Returns whether there are new ones.
  bool MakeMaps(krCut& piece);
  // Where nothing is free within the limits of the lead, there may be something beyond. Marks samples that
  // have nothing there either, and returns whether all are usable.
  bool MarkEmptyMaps(const krCut& piece);
  // Of a position beside a gap.
  void MakeMapBesideGap(const krToolPosition& position, krPositionTiltInfo& info) const;
  // Returns whether something is beyond the limits of the lead, and the map has it now.
  bool LeaveLeadLimits(const krToolPosition& position, krPositionTiltInfo& info) const;
  // All maps are to be made again, with more room for the lead. False, and nothing changed, where that was
  // done before.
  bool WidenLeadLimits(const krCut& piece);

  // Of a place beside a position with this record.
  collMap::krSweepPolySet MakeMap(const krToolPosition& place, const krPositionTiltInfo& info,
                                  double clearance, double leadSlack) const {
    return tilter_.ComputeRawMap(
        place, clearance, {info.leadSlack.below + leadSlack, info.leadSlack.above + leadSlack}, leadSlack);
  }

 private:
  collMap::krSweepPolySet MakeMap(const krToolPosition& position, const krPositionTiltInfo& info) const {
    return MakeMap(position, info, info.clearance, info.leavesLeadLimits ? kLeadSlack : leadSlack_);
  }

  const krNewTilter& tilter_;
  const krOptions options_;
  double leadSlack_;
  krPositionTiltInfos infos_;
};

}  // namespace RotConfSpace
