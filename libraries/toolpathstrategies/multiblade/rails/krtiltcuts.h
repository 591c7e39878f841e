// Leans tools to their side alone, as far as the job wants and nothing is in the way.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"
#include "toolpathstrategies/multiblade/rails/krsidetiltreportcreator.h"

namespace RotConfSpace {

class krTiltCuts : public krForEachSliceAndCut {
 public:
  struct Options {
    double maxSideTilt = 0;      // in radians, away from the blade
    double smoothingLength = 0;  // along the cut
    // May be empty.
    misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress = {};
  };
  krTiltCuts(const misc::krAutoPointer<krToolPositionCreator>& positionCreator,
             const misc::krAutoPointer<krSideTiltReportCreator>& reports, const Options& options)
      : positionCreator_(positionCreator), reports_(reports), options_(options) {}

  // Where the tool is free at no side tilt it stays as it is.
  using krForEachSliceAndCut::operator();
  void operator()(krSlice& slice, krCut& cut) override;

 private:
  misc::krAutoPointer<krToolPositionCreator> positionCreator_;
  misc::krAutoPointer<krSideTiltReportCreator> reports_;
  Options options_;
};

}  // namespace RotConfSpace
