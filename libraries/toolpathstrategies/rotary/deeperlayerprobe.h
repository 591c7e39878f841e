// Slices a body below a layer that is known, and finds slots as wide as the tool.
#pragma once

#include <optional>
#include <vector>

#include "engine/slicer/krrayprobe.h"
#include "toolpathstrategies/rotary/tightslots.h"
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"

namespace kr::Rotary {

class DeeperLayerProbe : public RotConfSpace::krManifoldRayProbe {
 public:
  using Check = misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold>;
  // They leave the mill a little more room: no more than rounding takes, in the middle of what is free above,
  // and in slots. Only parts have them.
  struct RoomyChecks {
    Check rounding, middles, slots;
  };

  // Where the tool collides on the layer above, it also does so here if it widens upwards. Then the body is
  // asked only elsewhere, and near the outlines. The first layer has none above it.
  //
  // The mill goes on down the middle of what is free above, and of slots that are hardly wider than itself,
  // as long as it doesn't collide there by a check that leaves it a little more room: rounding would decide
  // on each ray anew. So it also reaches flats that lie right on the layer. Without these checks each layer
  // decides.
  DeeperLayerProbe(const RotConfSpace::krSlicerParams& params, const SlicerResult* above, bool widensUpwards,
                   const RoomyChecks& roomyChecks, const std::optional<TightSlots>& slots);

  std::vector<RotConfSpace::krRayEnd> FindEnds(double v, double from, double to,
                                               const std::vector<double>& hints) override;
  std::optional<std::vector<RotConfSpace::krRayEnd>> FollowEnds(
      double v, const std::vector<RotConfSpace::krRayDifference>& differences) override;
  bool CollidesInMiddle(double u, double v) override;

 private:
  std::vector<Stretch> GetKnownCollisions(double v) override;
  std::vector<Stretch> GetFreeAbove(double v) const;
  // Of the gaps that are opened.
  double GetGapWidth(double v) const;
  bool IsEndOfOpened(const RotConfSpace::krPosition& position) const;
  // Whether the tool is free in one of them without more room, though no gap was found there.
  bool OpenMiddles(double v, bool collidesWithoutEnds, std::vector<RotConfSpace::krRayEnd>& ends);
  Stretch FindGap(double v, const TightSlots::Stretch& room) const;
  bool Open(const Stretch& gap, double v, const Check& check, bool collidesWithoutEnds,
            std::vector<RotConfSpace::krRayEnd>& ends);

  const RotConfSpace::krSlicerParams& params_;
  const SlicerResult* above_;
  const bool widensUpwards_;
  const RoomyChecks roomyChecks_;
  const std::optional<TightSlots> slots_;
  double lowest_ = 0, highest_ = 0;  // of the loops above
};

}  // namespace kr::Rotary
