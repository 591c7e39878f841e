#include "toolpathstrategies/multiblade/layers/krneededplaces.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "params/kr5axparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "toolpathstrategies/multiblade/blend/planblendfinish.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {

// Whether the ball that cut before came so near to where this one touches the blade that no more stayed there
// than between two cuts.
bool krNeededPlaces::HasReferenceCut(const krContactAndNormalFinder& finder,
                                     const krToolPosition& position) const {
  if (position.IsExtended()) return true;
  const auto& offsets = task_.impellerParams.GetOffsetAndClearanceParams();
  const krImpellerBlendFinishParams& blend = task_.impellerParams.GetBlendFinishParams();
  const double tolerance = task_.GetParams().GetCutTolerance(), bladeOffset = offsets.GetBladeOffset();
  const auto& center = position.GetSphereCenter();
  const auto contact = finder.FindNearestBladePoint(center);
  if (!contact) return false;
  const auto away = center - *contact;
  const double lowest = task_.info.referenceRadius + offsets.GetHubOffset() + blend.GetBladeOverlap();
  // It cuts the hub, or is above the blade's tip.
  if (away.Length() > task_.GetToolRadius() + bladeOffset + 2 * tolerance)
    return finder.GetHeightAboveHub(center) > lowest;
  const double reach = task_.info.referenceRadius + bladeOffset;
  auto larger = *contact + away.Normalized() * reach;
  // Where a blade is hollow, or its neighbour near, it has to stay a little farther away.
  const double farthest = reach + GetRidge(blend, task_.GetToolRadius());
  constexpr int kMostMoves = 5;
  for (int i = 0; i < kMostMoves && cadcam::Distance(larger, *contact) <= farthest; ++i) {
    const auto nearest = finder.FindNearestBladePoint(larger).value();
    const double distance = cadcam::Distance(larger, nearest);
    if (distance > reach - tolerance) return finder.GetHeightAboveHub(larger) > lowest;
    larger = nearest + (larger - nearest) * (reach / distance);
  }
  return false;
}

// Marks what the ball that cut before left and no other layer cuts, and gives the ways there.
krBallWays krNeededPlaces::MarkNeededPlaces(const krContactAndNormalFinder& finder,
                                            const cadcam::kr3dDistCalcPolyLineOpt& spareWays,
                                            krCut& cut) const {
  const double tolerance = task_.GetParams().GetCutTolerance();
  const auto isSpare = [&](const krToolPosition& position) {
    double distance = tolerance;
    spareWays.UpdateMinDistance(position.GetSphereCenter(), distance);
    return distance < tolerance;
  };
  for (const auto& position : cut) position->isMarked = false;
  for (auto at = cut.begin(); at != cut.end(); ++at) {
    if (isSpare(**at) || HasReferenceCut(finder, **at)) continue;
    // Something may be left up to the positions beside it.
    for (const auto& near : {at == cut.begin() ? at : std::prev(at), at, std::next(at)})
      if (near != cut.end()) (*near)->isMarked = true;
  }
  return GetMarkedWays(cut);
}

// Takes out what isn't marked. Cuts stay in one piece, and short ways in them: more links would cost more
// than they save.
void krNeededPlaces::ShortenCut(krCut& cut) const {
  const double lead = task_.GetToolRadius(), shortest = 4 * lead;
  const bool wasClosed = cut.IsClosed(), isRound = cut.EndsAtStart();
  cut.SetClosed(isRound);
  cut.SetHeights();
  cut.SwellFlagByHeight(&krToolPosition::isMarked, lead);
  std::vector<krCut::iterator> needed;
  for (auto at = cut.begin(); at != cut.end(); ++at)
    if ((*at)->isMarked) needed.push_back(at);
  if (needed.empty()) return cut.clear();

  const double before = (*needed.front())->GetHeight(),
               behind = cut.GetLength() - (*needed.back())->GetHeight();
  if (isRound) {
    auto last = needed.back(), next = needed.front();
    double longest = before + behind;
    for (size_t i = 1; i < needed.size(); ++i) {
      const double length = (*needed[i])->GetHeight() - (*needed[i - 1])->GetHeight();
      if (std::next(needed[i - 1]) == needed[i] || length <= longest) continue;
      last = needed[i - 1], next = needed[i], longest = length;
    }
    if (longest > shortest) {
      cut.RemoveRange(std::next(last), next, true);
    } else {
      cut.SetClosed(wasClosed);
    }
    return;
  }
  if (behind > shortest) {
    cut.RemoveRange(std::next(needed.back()), cut.end(), true);
    cut.isEndComplete = false;
  }
  if (before > shortest) {
    cut.erase(cut.begin(), needed.front());
    cut.isStartComplete = false;
  }
}

// A helix goes on all round, but is missed only where it is needed.
void krNeededPlaces::DoLeaveOutCutPlaces(krImpellerLayer& layer) const {
  layer.plan.ways.clear();
  cadcam::kr3dDistCalcPolyLineOpt spareWays;
  for (const auto& way : task_.info.spareWays) spareWays.AddPolyLine(way);
  spareWays.Init();
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      if (slice->IsNonCutting()) continue;
      for (const auto& cut : *slice) {
        std::ranges::move(MarkNeededPlaces(*layer.contactAndNormalFinder, spareWays, *cut),
                          std::back_inserter(layer.plan.ways));
        if (task_.helicalMode == krHelicalMode::None) ShortenCut(*cut);
      }
    }
  }
  layer.GetBlades().Filter();
}

}  // namespace RotConfSpace
