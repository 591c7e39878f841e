// Ways into the material and out of it, for the cuts of one radius.
#pragma once

#include "toolpathstrategies/rotary/cutwithleads.h"
#include "toolpathstrategies/rotary/debughelper.h"
#include "toolpathstrategies/rotary/rotaryconfig.h"
#include "toolpathstrategies/rotary/sortoffsets.h"
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"

namespace kr::Rotary {

// One end of a lead lies on the cut. All in length space.
class LeadShape {
 public:
  // Raises for a type that isn't supported, and for an arc without a length.
  LeadShape(const rotary::krRotaryLeadConfig& config, double toolRadius, bool isLeadIn);

  // Where the cut runs, and the side from which leads come; unit vectors.
  struct Orientation {
    Point tangent, normal;
  };
  // In the direction of travel.
  std::vector<Point> CreateLead(const Point& position, const Orientation& orientation) const;
  double GetFeedFactor() const { return config_.feedRateFactor; }
  bool IsLeadIn() const { return isLeadIn_; }

 private:
  rotary::krRotaryLeadConfig config_;
  bool isLeadIn_;
  double radius_ = 0, sweep_ = 0;  // of an arc; the sweep is in radians
};

using PocketWithLeads = std::vector<std::vector<CutWithLeads>>;

// Pockets, regions and cuts stay in their order. Leads touch neither the part nor its neighbours; where one
// would, there is none. Closed cuts are begun where both are free. Without the switch no cut has leads.
//
// With an off-axis offset, which its mode tells, only the stretches remain that turn in the direction of the
// mode.
std::vector<PocketWithLeads> InsertLeadsAtRadius(const std::vector<rotary::Pocket>& pockets,
                                                 const SlicerResult& slice,
                                                 const rotary::krRotaryConfig& config,
                                                 rotary::DebugHelper& debug, bool leadsEnabled);

// The stretches of a path in which the angle grows (1) or falls (-1); 0 keeps the path as it is. A closed
// path goes on across its start.
std::vector<std::vector<Point>> CutAndFilterToolpathAtCAxisDirectionChanges(const std::vector<Point>& points,
                                                                            int mode);

}  // namespace kr::Rotary
