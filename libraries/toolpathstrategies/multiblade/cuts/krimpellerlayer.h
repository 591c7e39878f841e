// One layer of an impeller job, and all of them together: what is cut at one depth between shroud and hub.
#pragma once

#include <functional>
#include <list>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "collision/primitives/krdynamicpos.h"
#include "engine/slicer/krrotaryconfigurationspace.h"
#include "toolpathstrategies/multiblade/cuts/krchannelcut.h"
#include "toolpathstrategies/multiblade/cuts/krlayerplan.h"
#include "toolpathstrategies/multiblade/cuts/krvariableoffsetter.h"

namespace RotConfSpace {

class krCachedContour;
class krContactAndNormalFinder;
class krForEachSliceAndCut;
class krNewTilterInterface;
class krRetractToLayer;
class krStaticPosCreator;
class krToolPositionCreator;
class krUntouchedPlaces;

class krImpellerLayer {
 public:
  krBlades& GetBlades() { return blades_; }
  const krBlades& GetBlades() const { return blades_; }
  krRoughingAreas& GetRoughAreas() { return roughAreas_; }
  const krRoughingAreas& GetRoughAreas() const { return roughAreas_; }

  // What the layer was made from: sliced rays, or blades that were given.
  void SetData(const krRotaryConfigurationSpace& space);
  void SetData(const krBlades& blades);
  const krRotaryConfigurationSpace& GetData() const { return space_; }
  // Whether the layer meets a blade.
  bool HasIntersections() const;
  // The range of t where it does; false when nowhere.
  bool GetTBounds(double& lowest, double& highest) const;
  // The length of that range, 0 without one.
  double GetImpellerSize() const;

  // Where the tool's tip stands at a position; empty for a layer that isn't machined.
  const misc::krAutoPointer<krStaticPosCreator>& GetPointCreator() const { return pointCreator_; }
  void SetPointCreator(const misc::krAutoPointer<krStaticPosCreator>& creator) { pointCreator_ = creator; }

  // Of the cuts round blades, along both walls of channels, and of the arcs in them.
  double MeasureLength();

  // All cuts end on the hub, none where the layer leaves it.
  bool HasHubCutsOnly() const { return hasHubCutsOnly_; }
  void SetHubCutsOnly(bool hasHubCutsOnly) { hasHubCutsOnly_ = hasHubCutsOnly; }

  std::vector<krChannelCut> channelCuts;  // between the walls, in the order of machining
  // Paths of adaptive roughing, one blade for each channel, and where the tool's tip stands on them. What
  // else the layer cuts may lie higher.
  krBlades adaptivePaths;
  misc::krAutoPointer<krStaticPosCreator> adaptivePointCreator;

  // What the steps on the layer share; any of them may be empty.
  misc::krAutoPointer<krCachedContour> contour;
  misc::krAutoPointer<krContactAndNormalFinder> contactAndNormalFinder;
  misc::krAutoPointer<krForEachSliceAndCut> cutDirection;
  misc::krAutoPointer<krToolPositionCreator> positionCreator;
  misc::krAutoPointer<krRetractToLayer> retractToLayer;
  misc::krAutoPointer<krNewTilterInterface> tilter;
  misc::krAutoPointer<krUntouchedPlaces> untouchedPlaces;  // of flat tips that finish hub or blades

  // By how much channels turn away from the meridian at t, in radians. May be empty.
  std::function<double(double)> twistAngle;

  krLayerPlan plan;
  double layerHeight = 0;        // the distance to the layer above
  bool isFinalCutLayer = false;  // made for final cuts only
  int place = 0;                 // among the other layers, where these aren't machined one beside the other
  std::optional<double> filletHubOffset;  // the offset from the hub where the fillets end

  // Of helical layers: the way from the end of the cut back to its start, with the blade positions of its
  // ends, and whether it goes over to the next layer in the middle.
  misc::krAutoPointer<cadcam::kr3dPolyLine<double>> helixRail;
  double helixRailStart = 0, helixRailEnd = 0;
  bool hasHelixSeam = false;

 private:
  krBlades blades_;
  krRoughingAreas roughAreas_;
  krRotaryConfigurationSpace space_;
  krBlades givenBlades_;
  misc::krAutoPointer<krStaticPosCreator> pointCreator_;
  bool hasHubCutsOnly_ = false;
};

// All layers of a job, in the order of machining.
class krMultiLayerRotConfSpace {
 public:
  using Layers = std::vector<misc::krAutoPointer<krImpellerLayer>>;
  using SwarfPaths = std::list<std::list<cc::krStaticPos>>;

  Layers& GetRcs() { return layers_; }
  const Layers& GetRcs() const { return layers_; }

  const SwarfPaths& GetSwarfPaths() const { return swarfPaths_; }
  void SetSwarfPaths(const SwarfPaths& paths) { swarfPaths_ = paths; }

  // Never empty; without offsets of the host it gives 0 everywhere.
  const misc::krAutoPointer<krVariableOffsetter>& GetVariableOffsetter() const { return variableOffsetter_; }
  void SetVariableOffsetter(const misc::krAutoPointer<krVariableOffsetter>& offsetter) {
    variableOffsetter_ = offsetter;
  }

  const misc::krAutoPointer<krContactAndNormalFinder>& GetContactAndNormalFinder() const { return finder_; }
  void SetContactAndNormalFinder(const misc::krAutoPointer<krContactAndNormalFinder>& finder) {
    finder_ = finder;
  }

 private:
  Layers layers_;
  SwarfPaths swarfPaths_;
  misc::krAutoPointer<krVariableOffsetter> variableOffsetter_{new krVariableOffsetter};
  misc::krAutoPointer<krContactAndNormalFinder> finder_;
};

}  // namespace RotConfSpace
