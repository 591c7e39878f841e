// Curves along the longest cut of a layer.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {

struct krLongestCut {
  std::shared_ptr<krBlade> blade;
  std::shared_ptr<krSlice> slice;
  std::shared_ptr<krCut> cut;
};

// The first of equally long ones. With a cut of another layer given, the one round the same blade: others can
// be longer where layers graze fillets. All is empty in a layer without cuts. What is empty is taken out of
// the layer's blades.
krLongestCut FindLongestCut(krImpellerLayer& layer, const krLongestCut& nearTo = {});

// The same for each blade of the layer, and which of them runs round the same blade as a cut of another
// layer.
std::vector<krLongestCut> FindLongestCuts(krImpellerLayer& layer);
krLongestCut FindNearestCut(const std::vector<krLongestCut>& cuts, const krLongestCut& nearTo);

// The first of equally long ones; empty in a layer without cuts.
std::shared_ptr<krBlade> FindLongestBlade(krImpellerLayer& layer);

// The ball's centres.
cadcam::kr3dPolyLine<double> GetLongestCutCurve(const krLongestCut& longest);
// Where the ball touches the blade. Places where it touches nothing are left out.
cadcam::kr3dPolyLine<double> GetBladeContactCurve(const krLongestCut& longest,
                                                  const krContactAndNormalFinder& finder);
// The points of the ball that are the nearest to the hub.
cadcam::kr3dPolyLine<double> GetHubContactCurve(const krLongestCut& longest, double ballRadius);

// Makes the point with the lowest t on the contour the first and the last one. Points that are no closed
// curve become one.
void StartClosedPolylineAtLowestT(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                                  cadcam::kr3dPolyLine<double>& curve);

}  // namespace RotConfSpace
