// Finishes the corner between a blade and the hub with cuts that lie side by side on the surfaces.
#pragma once

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/blend/krgeodesicinterface.h"
#include "toolpathstrategies/multiblade/blend/layercurves.h"

class kr5axParams;

namespace RotConfSpace {

class krNewBlendFinishCreator {
 public:
  using PolyLine = cadcam::kr3dPolyLine<double>;

  struct Input {
    // Where the tool that cut before ran round one blade: next to it on the hub, and next to the hub on it.
    krLongestCut referenceOnHub, referenceOnBlade;
    double referenceRadius = 0;
    misc::krAutoPointer<krContactAndNormalFinder> finder;
    misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;
    misc::krAutoPointer<krContour> hubContour;
    meshtools::krMeshes surfaces;  // of the blades
    meshtools::krMeshPointer hub;  // runs on under the whole way round the blade
    double toolRadius = 0;
    double ballRadius = 0;  // how far the centre keeps from the surfaces
    krGeodesicInterface::Progress progress;
  };

  // Raises for jobs that aren't supported.
  static void CheckParams(const kr5axParams& params);
  // The parameters must outlive the creator.
  krNewBlendFinishCreator(const kr5axParams& params, const Input& input) : params_(params), input_(input) {}

  // One blade for each layer, in the order of machining. Helical jobs have transitions between their cuts.
  // Positions are marked where the cuts beside them leave no more without them.
  std::vector<std::shared_ptr<krBlade>> Create() const;

  // Gives all positions of the layers their places between the first and the last one, 0 to 1. The layers
  // themselves are numbered from the blade down to the hub.
  static void SetBlendHeights(const kr5axParams& params, krMultiLayerRotConfSpace::Layers& layers);

 private:
  // The ball lies inside the larger one, and touches the same place.
  PolyLine CreateCurveOnHub() const;
  PolyLine CreateCurveOnBlade() const;
  PolyLine CreateBoundaryCurve(PolyLine curve, const krLongestCut& cut) const;  // of points along the cut

  const kr5axParams& params_;
  Input input_;
};

}  // namespace RotConfSpace
