// How many layers an impeller job has, and how far apart they lie.
#pragma once

class kr5axParams;

namespace RotConfSpace {

struct krImpellerTask;
struct krWheel;

struct krImpellerLayerProgression {
  int layerCount = 0;  // none if 0 or less
  double layerDistance = 0;
};

// The blades reach up to hubSideHeight above the hub, and down to shroudSideLevel, which is negative, from
// the shroud.
krImpellerLayerProgression CountLayers(const kr5axParams& params, double hubSideHeight,
                                       double shroudSideLevel);
krImpellerLayerProgression CountLayers(const krImpellerTask& task, const krWheel& wheel);

}  // namespace RotConfSpace
