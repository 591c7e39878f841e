// Makes the cuts between the walls of a layer's channels, fitted to the layer: what the tool reaches of them,
// and no more.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "params/kr5axparams.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/roughing/krroughareaslicecreator.h"
#include "toolpathstrategies/multiblade/roughing/planroughingcuts.h"

namespace RotConfSpace {

class krChannelCutMaker {
 public:
  // Takes out of the layer's areas what can't be reached. All must outlive the maker.
  krChannelCutMaker(const kr5axParams& params, krImpellerLayer& layer, double toolRadius);

  // One for each cut that is planned, in their order, and then others for what lies behind breaks. None where
  // nothing can be reached.
  std::vector<krChannelCut> Get() const;
  // Whether a channel had nothing that can be reached.
  bool HasEmptiedAreas() const { return hasEmptiedAreas_; }
  // Whether cuts from the other end would reach some of what these lack.
  bool IsOtherEndOpen() const;

  struct Gaps {
    bool areThere = false;  // torn and lost cuts leave more than lies between cuts anyway
    bool areWide = false;   // and more than a strip as wide as a cut
  };
  // Looks for places where torn and lost cuts were to go, and no cut comes near. What lies beside others, or
  // between two ends that almost meet, is cut all the same.
  Gaps FindGaps() const;

 private:
  using Cuts = std::list<std::shared_ptr<krCut>>;
  using Rests = std::map<const krSlice*, Cuts>;  // what can't be reached from the start of each slice
  struct Cut {
    int channelIndex;
    const krRoughingArea* area;
    krPlannedCut plan;
    std::shared_ptr<krSlice> slice{};
    Cuts rest{};                        // what can't be reached from its start
    std::pair<double, double> reach{};  // along the channel, with the rest
    bool findsOwnWay = false;

    const krDirRoughingArea& GetPart() const { return *(plan.isSecondArea ? area->second : area->first); }
    bool IsTorn() const { return GetPart().IsIncomplete() || slice->IsIncomplete(); }
  };
  static void ForEach(std::span<Cut> cuts, const std::function<void(Cut&)>& work);

  Rests RemoveUnreachableCuts();
  void Plan();
  // Between the slices of the channels, which were tilted already.
  void MakeSlices(bool leavesOutUnreachable, const Rests& rests);
  // Between slices of which one is torn nothing would be left where that one has a gap. There the tool has to
  // find its own way.
  void MakeSlice(const Rests& rests, Cut& cut) const;
  // Below a shroud that's nearly all of them.
  void FindOwnWays();
  // Between tilted slices the tool leans as on them, unless something is in the way.
  void FitSlices(std::span<Cut> cuts) const;
  // Behind a break the tool has to come down from above. There it does so last, and beside what it has cut
  // before: its middle, which may not cut, stays in there. In channels that are cut from both ends only what
  // lies between two breaks is left.
  void AddRests();
  cadcam::kr3dDistCalcPolyLineOpt GetMadeCuts() const;
  // What lies behind a break is left to the cuts from the other end, if there are any. On hubs these may end
  // at the very place.
  double GetShortestBreak(const krRoughingArea& area) const;

  const kr5axParams& params_;
  krImpellerLayer& layer_;
  krRoughAreaSliceCreator sliceCreator_;
  double toolRadius_;
  std::vector<Cut> cuts_;
  bool hasEmptiedAreas_ = false;
  bool isOtherEndOpen_ = false;  // of walls that lack something
};

}  // namespace RotConfSpace
