// How many layers an impeller job has, and where each of them lies between hub and shroud.
#pragma once

class krImpellerParams;

namespace RotConfSpace {

struct krImpellerTask;
struct krWheel;

struct krImpellerLayerProgression {
  int layerCount = 0;  // none if 0 or less
  // Of the first layer, and what each layer adds to it.
  double hubOffsetStart = 0, hubOffsetStep = 0;
  double shroudOffsetStart = 0, shroudOffsetStep = 0;
  double blendStart = 0, blendStep = 0;
  double layerDistance = 0;

  double GetHubOffset(int layer) const { return hubOffsetStart + layer * hubOffsetStep; }
  double GetShroudOffset(int layer) const { return shroudOffsetStart + layer * shroudOffsetStep; }
  double GetBlendValue(int layer) const { return blendStart + layer * blendStep; }

  // The blades reach up to hubSideHeight above the hub, and down to shroudSideLevel, which is negative, from
  // the shroud.
  void Init(const krImpellerParams& params, double hubSideHeight, double shroudSideLevel);
};

krImpellerLayerProgression PlaceLayers(const krImpellerTask& task, const krWheel& wheel);

}  // namespace RotConfSpace
