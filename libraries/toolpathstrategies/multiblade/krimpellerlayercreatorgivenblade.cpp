// Layers whose blades were made from curves.
#include "platform/tpengine/params/krresearchproject.h"
#include "platform/tpengine/params/krtpengineex.h"
#include "toolpathstrategies/multiblade/krimpellerlayercreator.h"
#include "toolpathstrategies/multiblade/krtvaluesfinder.h"
#include "toolpathstrategies/multiblade/settiltaround.h"

namespace RotConfSpace {

namespace {

// From the position with the lowest t to the one with the highest.
void SetChord(krBlade& blade) {
  double lowest = 1e308, highest = -1e308;
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      for (const auto& position : *cut) {
        const double t = position->GetT();
        if (t < lowest) blade.chord.SetStartPoint(position->GetSphereCenter());
        if (t > highest) blade.chord.SetEndPoint(position->GetSphereCenter());
        lowest = std::min(lowest, t);
        highest = std::max(highest, t);
      }
    }
  }
}

}  // namespace

void krImpellerLayerCreator::TakeGivenBlade(krImpellerLayer& layer) const {
  // Other cuts only lie near the surfaces.
  if (!krResearchProject::GetBoolParam(*GetParams(), L"NewBlendFinish", false) &&
      !krImpellerParamsHelper::IsContactBasedSlicing(*GetParams()))
    throw krTpengineEx(0, L"Impeller cuts inside large fillets aren't supported yet");
  const auto blade = info_.givenBlade->Clone();
  if (!blade->empty() && blade->front()->IsClockwise() != isClockwise_)
    blade->front() = blade->front()->Reverse();
  layer.SetData(blade);
  layer.GetBlades().push_back(blade);
  krTValuesFinder(positionCreator_).Do(layer);
  SetChord(*blade);
  DoSetTiltAround(layer.GetBlades(), GetToolRadius());
}

}  // namespace RotConfSpace
