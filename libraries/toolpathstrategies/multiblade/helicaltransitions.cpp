/*
 * Makes the cut that leads from one helical layer to the next. SetReferences() takes the end of
 * the longest blade in the first layer and the start of the longest in the second, and
 * CreateHelicalTransition() blends the two layers' rails into one curve between them. Blade
 * positions are then spread along the new cut by length.
 */
#include "toolpathstrategies/multiblade/helicaltransitions.h"

#include "cadcam/planar/kr3dpolylineutils.h"
#include "platform/tpengine/impeller/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/givenblades.h"
#include "toolpathstrategies/multiblade/krpointdistvectools.h"

namespace RotConfSpace {

namespace {

using PolyLine = cadcam::kr3dPolyLine<double>;

// 3 x² - 2 x³: level at both ends.
mathdef::krPolynomial<double> MakeSmoothStep() {
  // As the weight of the blend it gives 0.156 at a quarter of the way and 0.5 at the middle, so
  // the curve leaves one rail and joins the other without a kink.
  mathdef::krPolynomial<double> step(3);
  step[2] = 3;
  step[3] = -2;
  return step;
}

std::pair<PolyLine, PolyLine> SplitAt(const PolyLine& rail, const krToolPosition::Point& point) {
  namespace Utils = cadcam::kr3dPolyLineUtils;
  return Utils::SplitAtParameter(rail, Utils::GetClosestParameter(rail, point));
}

}  // namespace

// Returns false, with the info untouched, if either layer has no longest blade. At a seam only the
// point and the blade position move to the middle; rail and tool direction stay.
bool SetReferences(krImpellerLayer& from, krImpellerLayer& to, krImpellerLayerInfo& info) {
  const auto before = FindLongestBlade(from), after = FindLongestBlade(to);
  if (!before || !after) return false;
  info.startReference = {from.helixRail, before->endReference, before->endToolDir, before->endBladePosition};
  info.endReference = {to.helixRail, after->startReference, after->startToolDir, after->startBladePosition};
  if (from.hasHelixSeam) {
    info.startReference.point = before->middleReference;
    info.startReference.bladePosition = before->middleBladePosition;
  }
  if (to.hasHelixSeam) {
    info.endReference.point = after->middleReference;
    info.endReference.bladePosition = after->middleBladePosition;
  }
  return true;
}

std::shared_ptr<krBlade> CreateHelicalTransition(krImpellerLayer& from, krImpellerLayer& to) {
  krImpellerLayerInfo info;
  if (!from.helixRail || !to.helixRail || !SetReferences(from, to, info)) return nullptr;
  constexpr auto kInterpolate = krToolPositionCreator::InterpolateBladePosition;
  // Copies, because the splits below must not shorten the layers' own rails.
  PolyLine start = *from.helixRail, end = *to.helixRail;
  double startPosition = from.helixRailStart, endPosition = to.helixRailEnd;
  // At a seam only one half of the ways is left, from there or up to there.
  if (from.hasHelixSeam) {
    startPosition = kInterpolate(from.helixRailStart, from.helixRailEnd, 0.5);
    start = SplitAt(start, info.startReference.point).second;
    end = SplitAt(end, info.startReference.point).second;
  } else if (to.hasHelixSeam) {
    endPosition = kInterpolate(to.helixRailStart, to.helixRailEnd, 0.5);
    start = SplitAt(start, info.endReference.point).first;
    end = SplitAt(end, info.endReference.point).first;
  }
  const krSliceType type = FindLongestCut(from).slice->GetType();
  const auto blade = MakeBladeAlongCurve(MorphPolylinesByLength(start, end, MakeSmoothStep()), type);
  krCut& cut = *blade->front()->front();
  cut.SetHeights();
  for (const auto& position : cut) {
    // Heights serve here as the length covered so far. A cut without length gets the middle
    // position instead of a division by zero.
    const double share = cut.GetLength() > 0 ? position->GetHeight() / cut.GetLength() : 0.5;
    position->SetBladePosition(kInterpolate(startPosition, endPosition, share));
  }
  return blade;
}

}  // namespace RotConfSpace
