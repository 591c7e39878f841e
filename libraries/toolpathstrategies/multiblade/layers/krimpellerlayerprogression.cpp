/*
 * Works out how many layers a job needs by dividing the height to be cut by the layer distance.
 * The overload for a wheel first measures how deep the blades reach below the tips, then hands
 * that level and the height above the hub to the other one, which chooses the formula by pattern.
 * Layers offset from hub or shroud keep the given distance, while blended ones get a distance that
 * fills their span evenly.
 */
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"

#include <algorithm>
#include <cmath>

#include "meshtools/revolved/krvirtualcontour.h"
#include "misc/krexception.h"
#include "params/kr5axparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"

namespace RotConfSpace {

namespace {

// How far the blades reach below a layer so far from their tips: negative, or 0. Tips may turn aside at their
// ends. Layers far below run on straight there, and higher than the blades' feet.
double MeasureDepthBelow(const krWheel& wheel, double shroudOffset, double tolerance) {
  const auto layer =
      krVirtualContour::CreateOffset(krVirtualContour::CreateReal(wheel.GetTips()), shroudOffset)
          ->GetContour(tolerance);
  double lowest = 0;
  // Without an offset contour nothing can be measured, and the caller's level stays as it is.
  if (!layer) return lowest;
  const krContour& hub = *wheel.hubContour;
  for (auto point : wheel.bladeSilhouette.GetPoints()) {
    // What lies in the hub isn't cut.
    const krContourElement floor = hub.FindT(hub.GetTAtPoint(point.x, point.y));
    // A negative distance along the hub's normal means below the hub. Such a point is moved onto
    // the hub, so that the depth ends there.
    if (floor.GetUnitNormal().Dot(point - floor.GetPoint()) < 0) point = floor.GetPoint();
    const krContourElement above = layer->FindT(layer->GetTAtPoint(point.x, point.y));
    lowest = std::min(lowest, above.GetUnitNormal().Dot(point - above.GetPoint()));
  }
  return lowest;
}

}  // namespace

krImpellerLayerProgression CountLayers(const kr5axParams& params, double hubSideHeight,
                                       double shroudSideLevel) {
  using Pattern = krImpellerPatternParams::Pattern;
  using SubPattern = krImpellerPatternParams::SubPattern;
  const krImpellerParams& impeller = krImpellerParamsHelper::GetImpellerParams(params);
  const krImpellerMachLayerDefParams& layers = impeller.GetMachLayerDefParams();
  const krImpellerOffsetAndClearanceParams& offsets = impeller.GetOffsetAndClearanceParams();
  const SubPattern subPattern = impeller.GetPatternParams().GetSubPattern();
  const double hub = offsets.GetHubOffset(), blade = offsets.GetBladeOffset();
  const double shroud = offsets.GetShroudOffset();
  const double distance = layers.GetDistBetwLayers();
  // Hub and tips are known within the tolerance. A layer that is no deeper would only skim the tips.
  const double slack = 2 * params.GetCutTolerance();
  const auto countLayers = [&](double height) {
    // With height 10.01, tolerance 0.01 and distance 2.5 this is 9.99 / 2.5, rounded up to 4;
    // without the slack it would be 5. The clamp keeps the quotient of a tiny distance within the
    // range of int. Heights below the slack give 0 or less, which means no layers.
    const int count = static_cast<int>(std::clamp(std::ceil((height - slack) / distance), -1e9, 1e9));
    return layers.GetLimitNumberOfLayersFlg() ? std::min(count, layers.GetNoLayers()) : count;
  };

  if (impeller.GetPatternParams().GetPattern() == Pattern::IpHubFinishing ||
      subPattern == SubPattern::IspSwarf)
    return {1, distance};
  if (subPattern == SubPattern::IspOffsetFromHub) return {countLayers(hubSideHeight - hub + blade), distance};
  // The level is negative, so subtracting it adds height: shroud 0, hub 0.5, level -20 and blade 0
  // give 19.5.
  if (subPattern == SubPattern::IspOffsetFromShroud)
    return {countLayers(shroud - (hub + shroudSideLevel) + blade), distance};
  if (subPattern != SubPattern::IspBlendBetwHubAndShroud)
    throw misc::krException(0, L"RotConfSpace::krImpellerLayerProgression::Init: Invalid SubPattern");
  const double band = 0.01 * layers.GetBlendEndPercent() - 0.01 * layers.GetBlendStartPercent();
  const double height = std::max(hubSideHeight, -shroudSideLevel);
  const double span = (height - hub + shroud + blade) * band;
  // Here a limit is the exact number of layers, not just the most there may be.
  const int count = layers.GetLimitNumberOfLayersFlg() ? layers.GetNoLayers() : countLayers(span);
  // A span of 20 at distance 3 takes 7 layers, which then lie 20 / 7 = 2.86 apart. With no layers
  // the given distance stays, as there is nothing to divide by.
  return {count, count == 0 ? distance : span / count};
}

krImpellerLayerProgression CountLayers(const krImpellerTask& task, const krWheel& wheel) {
  double lowest = wheel.shroudDistance.min;
  // The depth is measured from a contour already lowered to the level, so the two add up: -18 and
  // another -1.5 below it give -19.5. For blended layers it is measured from the tips themselves
  // and replaces the level.
  if (krImpellerParamsHelper::IsOffsetFromShroud(task.params))
    lowest += MeasureDepthBelow(wheel, lowest, task.params.GetCutTolerance());
  else if (krImpellerParamsHelper::IsBlendBetweenHubAndShroud(task.params))
    lowest = MeasureDepthBelow(wheel, 0, task.params.GetCutTolerance());
  return CountLayers(task.params, wheel.hubDistance.max, lowest);
}

}  // namespace RotConfSpace
