/*
 * Measures the twist of a layer's channels twice along one area built from the layer, and stores
 * both results as functions of t.
 */
#include "toolpathstrategies/multiblade/roughing/findtwistangles.h"

#include "toolpathstrategies/multiblade/finishing/krfindlongestonsurfaceslices.h"
#include "toolpathstrategies/multiblade/roughing/krfindtwistanglesplinefrominterpolatedcut.h"

namespace RotConfSpace {

void DoFindTwistAngles(krImpellerLayer& layer, krToolPositionCreator& creator, double toolRadius,
                       bool fadesOut) {
  const auto area = krFindLongestOnSurfaceSlices::CreateRoughingArea(layer);
  if (!area) return;
  const auto measure = [&](const krFindTwistAngleSplineFromInterpolatedCut::Options& options) {
    const auto spline = krFindTwistAngleSplineFromInterpolatedCut(layer.contour, options).CreateSpline(*area);
    return [spline](double t) { return spline.Evaluate(t); };
  };
  // With a tool radius of 5 the margin is 10 here and 5 for the layer, before CreateSpline caps it
  // at a quarter of the channel.
  creator.SetTwistAngle(measure({2 * toolRadius, 15, fadesOut}));
  layer.twistAngle = measure({toolRadius, 5, false});
}

}  // namespace RotConfSpace
