// A tool in two: its cutting part, and what stands above. So it turns out whether a longer one would reach
// places at which shank, arbor or holder touch the part.
#pragma once

#include <algorithm>

#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krretracttool.h"
#include "collision/checking/krtoolmanager.h"

namespace RotConfSpace {

// By how much a tool is too short; 0 where it reaches all that its cutting part alone would.
struct krMissingLength {
  double length = 0;
  bool isOfFlutes = false;  // a wider shank is in the way as well: sticking out farther isn't enough

  void Update(const krMissingLength& other) {
    length = std::max(length, other.length);
    isOfFlutes |= other.isOfFlutes;
  }
};

// Many threads may ask at once. All lengths are in the tool's units.
class KR_EXPORT krSplitTool {
 public:
  using MeshPointer = misc::krAutoPointer<const cc::CollOptMesh>;

  // The tool keeps the offset from the part, and beside it the clearances.
  krSplitTool(const MeshPointer& part, const cc::krToolManager::ToolPointer& tool,
              const cc::krCollOpPartsParams& clearances, double offset, double tolerance);

  // How far the tool has to be drawn back along its axis until the cutting part is free, as long as it may
  // be; or until all that stands above the cutting part is free.
  double GetWayOut(const cc::krStaticPos& place) const {
    return cc::Retract(*part_, cuttingPart_->GetPrimitives(), place, place.axis).distance;
  }
  cc::krRetraction GetWayOutOfRest(const cc::krStaticPos& place) const {
    return cc::Retract(*part_, rest_, place, place.axis);
  }
  // The farthest that what stands above the cutting part reaches from the tool's axis, with the offset.
  double GetRadiusOfRest() const;
  // Whether a shank that is wider than the flutes would touch the part there, however far it stuck out.
  bool IsShankTouching(const cc::krStaticPos& place) const {
    return shank_ && cc::CheckPosition(*part_, shank_->GetPrimitives(), place);
  }
  // Whether the cutting part has room there.
  bool HasRoom(const cc::krStaticPos& place) const {
    return !cc::CheckPosition(*part_, cuttingPart_->GetPrimitives(), place);
  }

 private:
  const MeshPointer part_;
  cc::krCollToolPointer wholeTool_, cuttingPart_, shank_;
  cc::krCollPrimitives rest_;
};

}  // namespace RotConfSpace
