// Slices a body below a layer that is known.
#pragma once

#include <optional>
#include <vector>

#include "engine/slicer/krrayprobe.h"
#include "toolpathstrategies/rotary/unrolled/slicerresult.h"

namespace kr::Rotary {

class DeeperLayerProbe : public RotConfSpace::krManifoldRayProbe {
 public:
  using Check = misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold>;

  // Where the tool collides on the layer above, it also does so here if it widens upwards. Then the body is
  // asked only elsewhere, and near the outlines.
  //
  // Whether the mill fits a slot is decided once: round corners, its own or those of the slot's mouth, let it
  // into the first layers in any case. It goes on down the middle of what is free above as long as it doesn't
  // collide there by a check that leaves it a little more room. So it also reaches flats that lie right on
  // the layer. Without this check, which is for parts, each layer decides.
  DeeperLayerProbe(const RotConfSpace::krSlicerParams& params, const SlicerResult& above, bool widensUpwards,
                   const Check& roomyCheck);

  std::vector<RotConfSpace::krRayEnd> FindEnds(double v, double from, double to,
                                               const std::vector<double>& hints) override;
  std::optional<std::vector<RotConfSpace::krRayEnd>> FollowEnds(
      double v, const std::vector<RotConfSpace::krRayDifference>& differences) override;

 private:
  std::vector<Stretch> GetKnownCollisions(double v) override;
  std::vector<Stretch> GetFreeAbove(double v) const;
  void OpenMiddles(double v, std::vector<RotConfSpace::krRayEnd>& ends);

  const RotConfSpace::krSlicerParams& params_;
  const SlicerResult& above_;
  const bool widensUpwards_;
  const Check roomyCheck_;
  double lowest_, highest_;  // of the loops above
};

}  // namespace kr::Rotary
