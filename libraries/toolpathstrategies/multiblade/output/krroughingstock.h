// The stock of a roughing job: clears the tool's ways through it, and finds what stays.
#pragma once

#include <functional>
#include <optional>

#include "engine/job/kr5axgeoset.h"
#include "engine/link/cutinsteps.h"
#include "engine/link/krbodyinstock.h"
#include "engine/link/krcartesianlinker.h"
#include "engine/link/krplannedstock.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/krleftovers.h"
#include "toolpathstrategies/multiblade/output/milldowntotips.h"

namespace RotConfSpace {

class krRoughingStock {
 public:
  using Point = CIntersectionPoint::Point;

  // Parameters and tool must outlive the stock.
  krRoughingStock(const kr5axParams& params, const kr5axGeoSet& surfaces, const C5AxisTool& tool,
                  const krWheel& wheel, const krMultiLayerRotConfSpace::Layers& layers);
  krRoughingStock(const krRoughingStock&) = delete;
  krRoughingStock& operator=(const krRoughingStock&) = delete;

  // These have begun at the blades' tips.
  bool FollowsOtherJobs() const { return hasStock_ && !beginsOnBlank_; }
  // Where cuts would take too much at once, or shank or holder run into stock, the tool cuts its way first.
  // The linker learns of the stock, which must outlive it.
  void ClearWays(TPCuts& cuts, krCartesianLinker& linker, krLinkCollisionUtils& collisions,
                 interact::krUpdateHandlerExecutant& progress);
  // Of the linked cuts. Takes back what others have cut all the same, and adds what none has. The tool has
  // room where its ball has.
  void Compare(const TPCuts& cuts, const std::function<bool(const Point& center)>& hasRoom,
               interact::krUpdateHandlerExecutant& progress, krLeftovers& leftovers) const;

 private:
  // What the blank has above the blades' tips.
  struct Rest {
    std::vector<krPlannedStock::Sample> samples{};
    double width = 0;  // by which it stands out beyond the edge
  };
  struct Rests {
    Rest aboveBlades, beyondLeadingEdge, beyondTrailingEdge;
  };
  Rests SampleAboveTips() const;
  krRoundsOptions GetRoundsOptions() const;
  // Cuts in channels leave what stands on the blades.
  void MillBarDown(TPCuts& cuts, krLinkCollisionUtils& collisions,
                   interact::krUpdateHandlerExecutant& progress) const;
  bool AreBladesAboveFirstLayer(const krWheel& wheel) const;
  bool WasCutBefore(const Point& p) const;
  krBodyInStock::Options GetBodyOptions() const;
  krStepOptions GetStepOptions() const;

  const kr5axParams& params_;
  const C5AxisTool& tool_;
  const krToolOutline outline_;
  const misc::krAutoPointer<krContour> tips_;              // their profile
  std::optional<krWheelFront> front_;                      // where tools come to it along its axis
  misc::krAutoPointer<krContour> firstLayer_, lastLayer_;  // their profiles; empty without layers
  double layerHeight_ = 0;                                 // what stands above the first one
  double shortWay_ = 0;                                    // over which tools turn a little only
  krTurnedBlank blank_;
  bool hasStock_ = false;              // which the host hands in
  bool beginsOnBlank_ = false;         // not lower down, after other jobs
  krBlankMap solid_;                   // what the job surely finds; may be empty
  std::optional<krBodyInStock> body_;  // where shank and holder are followed
  std::optional<krPlannedStock> planned_;
  bool keepsBodyOut_ = false;
  bool wasBodyInStock_ = false;  // before the tool cut its way
};

}  // namespace RotConfSpace
