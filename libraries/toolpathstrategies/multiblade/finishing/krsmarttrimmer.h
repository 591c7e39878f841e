// Cuts off the ends of slices where the tool rolls round the edge of a blade.
#pragma once

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

// The edge begins at the blade's system points, else where the ball touches one of the known edges, else
// where the cut turns back round the part. Where none of these is found, a quarter of the cut goes, but no
// more than the offset. Slices remember what they lost, to be extended by it.
class krSmartTrimmer : public krForEachSlice {
 public:
  struct Options {
    misc::krAutoPointer<krBallOnContourCollisionChecker> bladeChecker;  // for what positions touch
    misc::krAutoPointer<cadcam::kr3dDistCalcPolyLineOpt> edges;         // of the blades; may be missing
    double impellerSize = 0;
    double toolRadius = 0;
    double offset = 0;                                         // of the ball's centre from the blade
    bool opensLeadingEdge = false, opensTrailingEdge = false;  // others stay
    bool usesSystemPoints = false;
  };
  explicit krSmartTrimmer(const Options& options) : options_(options) {}

  using krForEachSlice::Do;
  void operator()(krSlice& slice) override;

 private:
  struct Ends {
    bool start = false, end = false;
  };
  struct Run {
    krCut::iterator first, last;
  };
  void TrimAtSystemPoints(krSlice& slice, Ends& open) const;
  void TrimAtEdges(krSlice& slice, Ends atEdges, Ends& open) const;
  void TrimWhereAngleTurns(krSlice& slice, Ends& open) const;
  void TrimQuarter(krSlice& slice, Ends open) const;
  bool TouchesEdge(const krToolPosition& position) const;
  std::vector<Run> FindEdgeRuns(krCut& cut) const;

  Options options_;
};

}  // namespace RotConfSpace
