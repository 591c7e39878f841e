// Finishes the corner between a blade and the hub with cuts that lie side by side on the surfaces.
#pragma once

#include <functional>

#include "cadcam/contours/kr3ddistcalcpolylineopt.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krcontour.h"
#include "meshtools/krmeshes.h"
#include "toolpathstrategies/multiblade/layercurves.h"

class kr5axParams;

namespace RotConfSpace {

class krNewBlendFinishCreator {
 public:
  using PolyLine = cadcam::kr3dPolyLine<double>;

  struct Input {
    // The longest cut of a layer that is moved up the blade (positive) or away from it, always at one blade.
    // Empty where no cut is left.
    std::function<krLongestCut(double offset)> getCut;
    PolyLine referenceOnHub;        // where the tool that cut before touched the hub
    krLongestCut referenceOnBlade;  // its way round the blade, in the corner
    misc::krAutoPointer<krContactAndNormalFinder> finder;
    misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;
    misc::krAutoPointer<krContour> hubContour;
    meshtools::krMeshes surfaces;  // of the blades
    // Runs on under the whole way round the blade at this offset.
    std::function<meshtools::krMeshPointer(double offset)> getHub;
    double toolRadius = 0;
    double ballRadius = 0;  // how far the centre keeps from the surfaces
  };

  // Raises for jobs that aren't supported. The parameters must outlive the creator.
  krNewBlendFinishCreator(const kr5axParams& params, const Input& input);

  // One blade for each layer, in the order of machining. Helical jobs have transitions between their cuts.
  std::vector<std::shared_ptr<krBlade>> Create() const;

  // Gives all positions of the layers their places between the first and the last one, 0 to 1.
  static void SetBlendHeights(const kr5axParams& params, krMultiLayerRotConfSpace::Layers& layers);

 private:
  double FindOffsetOnHub() const;
  PolyLine CreateCurveOnBlade() const;
  PolyLine CreateBoundaryCurve(PolyLine curve, const krLongestCut& cut) const;  // of points along the cut
  void ProjectOnHub(const cadcam::krTMesh<double>& mesh, PolyLine& curve) const;

  const kr5axParams& params_;
  Input input_;
};

}  // namespace RotConfSpace
