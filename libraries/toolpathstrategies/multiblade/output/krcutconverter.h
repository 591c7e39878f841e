// Turns the cuts of impeller layers into contours of the engine.
#pragma once

#include <optional>

#include "collision/primitives/krdynamicpos.h"
#include "engine/cuts/tpcuts.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krvariableoffsetter.h"
#include "toolpathstrategies/multiblade/output/krtpcontactinfostash.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krUntouchedPlaces;

class krCutConverter {
 public:
  // The tool turns by at most the angle from point to point, in radians; an angle of 0 sets no limit.
  // Contacts may be missing. All must outlive the converter.
  krCutConverter(const krVariableOffsetter& offsetter, krTPContactInfoStash* contacts, double maxAngleChange)
      : offsetter_(offsetter), contacts_(contacts), maxAngleChange_(maxAngleChange) {}

  struct Options {
    double feedRatePercent = 100;
    double nonCuttingFeedFactor = 1;  // where the tool only moves on
    // Tools with a flat tip are put onto a level from 0, their layer, to 1, the one above. Off a wall in
    // their way they may go aside there, to larger or to smaller angles about the part.
    std::optional<double> level{};
    std::optional<bool> goesToLargerAngles{};
    const krContactAndNormalFinder* contacts = nullptr;  // for offsets where positions know no normal
    krUntouchedPlaces* untouched = nullptr;              // told of tools with a flat tip that cut blades
  };
  // Appends the cut to the contour. One that has points ends where the cut begins: that point isn't repeated.
  void AddCut(const krCut& cut, const krStaticPosCreator& creator, const Options& options, CContour& contour);

  // Where the tool stands along a cut.
  struct Way {
    std::vector<krToolStop> stops;
    bool meetsClamp = false;  // that the tool goes over, or that keeps it off the blade
  };
  static Way FindWay(const krCut& cut, const krStaticPosCreator& creator, const Options& options);
  // Tilts the cut anew where a flat tip would turn on the spot there. Its heights are set.
  static Way FindEvenWay(const krImpellerLayer& layer, krCut& cut, const Options& options, bool keepsEnds);
  void AddWay(const Way& way, double toolCenterToTipDist, const Options& options, CContour& contour);

  struct Place {
    const krToolPosition* position = nullptr;  // that the tool's place was made from; may be missing
    krToolPosition::Point offset = {};         // by which the tool keeps off
    // The point of the tool axis that goes straight while the tool turns, above the tip: a ball's centre.
    double pivotHeight = 0;
    double bladePosition = -1, v = -1;
    double feedRatePercent = 100;
    bool isMarked = false;
  };
  // Appends one place of the tool, and others before it where the tool turns.
  void AddPosition(const cc::krStaticPos& tool, const Place& place, CContour& contour);

 private:
  void AddTail(const CIntersectionPoint& point, const Place& place, CContour& contour);
  void AddTurn(const CIntersectionPoint& end, const Place& place, CContour& contour);

  const krVariableOffsetter& offsetter_;
  krTPContactInfoStash* contacts_;
  double maxAngleChange_;
};

}  // namespace RotConfSpace
