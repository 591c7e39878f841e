/*
 * Turns closed rounds into open cuts: each cut that has positions is rotated to begin at the one
 * nearest a given point, then marked open. Without a transition, that point comes from the blade's
 * references, and the way back is copied into the layer's rail first, because opening changes the
 * cut.
 */
#include "toolpathstrategies/multiblade/layers/openhelicalcuts.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

krCut::iterator FindNearest(krCut& cut, const Point& point) {
  return cut.FindClosestSphereCenter(cut.begin(), cut.end(), point);
}

void OpenAt(krCut& cut, const Point& point) {
  cut.RotateTo(FindNearest(cut, point));
  cut.SetClosed(false);
}

// The way from the end of the helix's piece back to its start.
void KeepRail(const krCut& cut, const Point& start, const Point& end, krImpellerLayer& layer) {
  const auto rest = cut.Clone();
  OpenAt(*rest, end);
  // The copy begins near the end point now, so what comes before the position nearest the start is
  // the way back. If both points are nearest to the same position, the range is the whole copy.
  rest->RemoveRange(FindNearest(*rest, start), rest->end(), true);
  if (rest->empty()) return;
  auto rail = misc::MakeAutoPointer<cadcam::kr3dPolyLine<double>>();
  for (const auto& position : *rest) {
    const Point& center = position->GetSphereCenter();
    if (!rail->GetPoints().empty() && cadcam::Distance(rail->GetPoints().back(), center) <= 1e-12) continue;
    rail->AddPoint(center);
  }
  layer.helixRail = rail;
  layer.helixRailStart = rest->front()->GetBladePosition();
  layer.helixRailEnd = rest->back()->GetBladePosition();
}

}  // namespace

void DoOpenHelicalCuts(const krImpellerLayerInfo& info, krImpellerLayer& layer) {
  layer.hasHelixSeam = info.isHelixCorner;
  for (const auto& blade : layer.GetBlades()) {
    const Point& start = info.transition ? info.transition->start.point : blade->startReference;
    const Point& end = info.transition ? info.transition->end.point : blade->endReference;
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        if (cut->empty()) continue;
        if (!info.transition) KeepRail(*cut, start, end, layer);
        if (!info.transition && info.isHelixCorner) {
          OpenAt(*cut, blade->middleReference);
        } else if (info.isHelixStart) {
          OpenAt(*cut, end);
        } else {
          OpenAt(*cut, start);
          // std::next keeps the position nearest the end as the cut's last one.
          if (!info.isHelixEnd) cut->RemoveRange(std::next(FindNearest(*cut, end)), cut->end(), true);
        }
      }
    }
  }
}

}  // namespace RotConfSpace
