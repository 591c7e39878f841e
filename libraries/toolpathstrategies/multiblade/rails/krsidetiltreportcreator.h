// Finds out how far the tool may lean to its side.
#pragma once

#include "collision/checking/krcollopmeshset.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krcut.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/rails/krsidetiltreport.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

// Constant, so threads share it.
class krSideTiltReportCreator {
 public:
  struct Checks {
    misc::krAutoPointer<const cc::krCollOpMeshSet> tool;              // the whole tool
    misc::krAutoPointer<const krBallOnContourCollisionChecker> ball;  // its ball alone; may be missing
  };
  krSideTiltReportCreator(const misc::krAutoPointer<krToolPositionCreator>& positionCreator,
                          const misc::krAutoPointer<krStaticPosCreator>& staticPosCreator,
                          const Checks& checks)
      : positionCreator_(positionCreator), staticPosCreator_(staticPosCreator), checks_(checks) {}

  // Gives the position its report, unless it has one. Its own tilt stays.
  void CreateReport(krToolPosition& position) const;
  // Of all positions. Where the tool could go on only by a jump, intervals are left out.
  void CreateCutReports(krCut& cut) const;

 private:
  misc::krAutoPointer<krToolPositionCreator> positionCreator_;
  misc::krAutoPointer<krStaticPosCreator> staticPosCreator_;
  Checks checks_;
};

}  // namespace RotConfSpace
