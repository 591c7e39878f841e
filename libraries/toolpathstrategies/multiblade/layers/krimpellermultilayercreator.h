// Turns an impeller job into its machining layers.
#pragma once

#include <exception>
#include <functional>

#include "collision/collmap/krvirtualrotator.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/krimpellertiltdata.h"
#include "meshtools/krmeshes.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/blend/krnewblendfinishcreator.h"
#include "toolpathstrategies/multiblade/blend/layercurves.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/cuts/krrotaryconfigurationspacegeo.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"
#include "toolpathstrategies/multiblade/layers/krmultilayerrotconfspacecreator.h"
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

namespace meshtools {
class krBladeSpline;
}
class krBullNoseDropper;
class krImpellerParams;
class krOnTheFly5axData;
class krOnTheFly5axDataHandler;

namespace RotConfSpace {

class krBladeFinder;
class krImpellerAnalysis;
class krRecentMaps;
struct krLongestCut;

class krImpellerMultiLayerCreator {
 public:
  using Layer = misc::krAutoPointer<krImpellerLayer>;

  // What is referred to must outlive the creator. Raises for tools that are no mills with a round or flat
  // end.
  krImpellerMultiLayerCreator(const kr5axParams& params, const kr5axGeoSet& geoSet, const C5AxisTool& tool,
                              const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress,
                              krOnTheFly5axDataHandler& onTheFlyDataHandler, krOnTheFly5axData& onTheFlyData,
                              const misc::krAutoPointer<krTiltCache>& tiltCache = {});

  // Raises without blades or without a hub.
  static void RequireSurfaces(const kr5axImpellerGeos& surfaces);

  // Once for each creator. Empty when there is nothing to machine.
  misc::krAutoPointer<krMultiLayerRotConfSpace> Create();

  // The surfaces, ready for collision checks, and the part's axis. Empty before Create.
  const misc::krAutoPointer<krRotaryConfigurationSpaceGeo>& GetGeo() const { return geo_; }
  const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& GetCylCoordSpace() const {
    return cylCoordSpace_;
  }

 private:
  using Layers = krMultiLayerRotConfSpace::Layers;
  using Executant = krMultiLayerRotConfSpaceCreator::Executant;

  void Setup();
  void CheckParams() const;
  krImpellerAnalysis Analyse(const Executant& progress) const;
  // Fillets may be joined with the blades.
  void PrepareSurfaces(bool joinsFillets, const krRotaryConfigurationSpaceGeo::Meshes& collars,
                       const Executant& progress);
  void SetSectorCount();
  void SetLikeSectorCount();
  void SetAnalysis(const krImpellerAnalysis& analysis);
  // How far the blades reach below a layer so far from their tips: negative, or 0.
  double MeasureDepthBelow(double shroudOffset) const;
  krBladeRulings FindBladeRulings(size_t blade, const krBladeFinder& finder) const;
  void SetRulings();
  void SetSwarfPaths();
  // Along foot and top of a blade, the lower one in the direction of the job.
  krImpellerSilhouetteAnalyzer::SwarfRails FindSwarfRails(size_t blade) const;
  krBullNoseDropper MakeSwarfDropper(int layer) const;

  // Coarse layers only serve to measure.
  Layer CreateLayer(const krImpellerLayerInfo& info, bool isCoarse = false,
                    krReferenceTool referenceTool = krReferenceTool::None);
  using Describe = std::function<krImpellerLayerInfo(int number)>;
  // Layers one after another, as many made at once as there are threads.
  class LayerSeries {
   public:
    LayerSeries(krImpellerMultiLayerCreator& creator, int count, Describe describe);
    Layer Next();  // raises what went wrong with it

   private:
    struct Made {
      Layer layer;
      std::exception_ptr failure;
    };
    void MakeMore();

    krImpellerMultiLayerCreator& creator_;
    Describe describe_;
    int count_, atOnce_, begun_ = 0;
    std::vector<Made> made_;
    size_t next_ = 0;
  };
  Layer RunLayerCreator(const krImpellerLayerInfo& info, bool isCoarse, krReferenceTool referenceTool);

  // Leads a helical path from one layer to the one that is machined after it. Empty if one of them has no
  // blades.
  Layer CreateTransitionLayer(krImpellerLayerInfo info, krImpellerLayer& from, krImpellerLayer& to);
  int GetFinalCutLevels() const;
  // If the job asks for a helix: leads from each layer to the next one, and makes whole rounds of those
  // before and behind which no other has cuts. Layers are described by their place in the list, the way to a
  // layer by that layer's.
  void ConnectHelix(const Describe& describe, const Describe& describeTransition, Layers& layers);

  // Both return false when the job ends without a toolpath: because the host refuses how tools lean along the
  // blades, or because it only asked for rails to give offsets along.
  bool ExchangeTiltDataWithHost();
  bool SetupVariableOffsets(krMultiLayerRotConfSpace& space);
  Layer CreateTiltRailLayer(bool isAtShroud, bool isCoarse);
  // The second layer may be missing.
  static void CollectFinishingTiltData(const krImpellerLayer& first, const krImpellerLayer* second,
                                       krImpellerFinishingTiltPositions& positions,
                                       krImpellerFinishingTiltLines& lines);
  static void DeriveRoughingTiltData(const krImpellerFinishingTiltPositions& finishingPositions,
                                     const krImpellerFinishingTiltLines& finishingLines,
                                     krImpellerRoughingTiltPositions& positions,
                                     krImpellerRoughingTiltLines& lines);
  misc::krAutoPointer<krVariableOffsetter> MakeVariableOffsetter() const;
  // The place is 0 at the hub and 1 at the blades' tips, or at the ends of the stripe that is machined.
  void CreateVariableOffsetRail(double place, std::vector<krImpellerOffsetRail>& rails,
                                std::vector<krImpellerOffsetValues>& values);

  void ClearFeetOfFillets();
  void TiltLayers(Layers& layers) const;
  void CreateHubLayers(Layers& layers);
  void CreateBlendBetweenLayers(Layers& layers);
  // From surfaces that are laid over the first blade: the tool touches it everywhere.
  void CreateContactBasedLayers(Layers& layers);
  // Over blades with their fillets.
  misc::krAutoPointer<meshtools::krBladeSpline> MakeBladeSpline(const meshtools::krMeshes& surfaces) const;
  void CreateShroudLayers(Layers& layers);
  void CreateBlendFinishLayers(Layers& layers);
  void CreateNewBlendFinishLayers(Layers& layers);
  // Round one blade, for each layer.
  using Rounds = std::vector<std::shared_ptr<krBlade>>;
  std::vector<Rounds> CreateAllNewBlendFinishRounds();
  Rounds CreateNewBlendFinishRounds();  // the measured blade
  // Round blades with equally many rounds.
  Layers CreateNewBlendFinishLayers(const std::vector<Rounds>& blades);
  krNewBlendFinishCreator::Input MeasureNewBlendFinish();
  // Of the tool that cut before. One smaller than the job's leaves no more than the corner itself.
  double GetReferenceRadius() const;
  double GetFilletRadius(const krImpellerLayer& inCorner) const;  // 0 without fillets
  // Where that tool runs round the blade, so much higher than on the hub.
  Layer CreateReferenceLayer(double rise = 0);
  // Whether it left no more in the fillet than stays between the cuts of this job.
  bool HasReferenceCutFillet(krImpellerLayer& inCorner);
  // How much higher it has to go to pass between the measured blade and its neighbours.
  double FindReferenceRise(const krLongestCut& nearTo);
  // Where the ball touches hub and blades, to be measured.
  Layer CreateCornerLayer();
  // Blend finishes measure many layers, but only the cuts at one blade. From then on coarse layers and those
  // of the reference tool have no other.
  void MeasureBlade(const krBladeFinder& finder, size_t blade);
  // The blade that this cut runs round. If it runs round several ones, but not round the whole part, all are
  // measured.
  void MeasureBladeAt(const krLongestCut& longest);
  meshtools::krMeshPointer MakeHub(const krImpellerLayer& onHub, double offset) const;
  // Expects that many layers, each with so many steps of its own.
  void SetLayerCount(int count, int stepsPerLayer);

  const kr5axParams& params_;
  const krImpellerParams& impellerParams_;
  const kr5axGeoSet& geoSet_;
  const C5AxisTool tool_;
  krOnTheFly5axDataHandler& onTheFlyDataHandler_;
  krOnTheFly5axData& onTheFlyData_;
  krMultiLayerRotConfSpaceCreator progress_;
  misc::krAutoPointer<krMultibladeDebugVisualizer> visualizer_;
  misc::krAutoPointer<krTiltCache> tiltCache_;
  std::shared_ptr<krRecentMaps> recentMaps_;

  krToolEnclosingBallExtractor ball_;
  krImpellerLayerDescriber describer_;

  // From the set-up.
  int likeSectorCount_ = 1;
  misc::krAutoPointer<krRotaryConfigurationSpaceGeo> geo_;
  misc::krAutoPointer<krRotaryConfigurationSpaceGeo> measuredBlade_;  // empty: all blades
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace_;
  misc::krAutoPointer<collMap::krVirtualRotator> rotator_;
  misc::krAutoPointer<krContactAndNormalFinder> contactAndNormalFinder_;
  bool isReferenceHeldUp_ = false;  // by neighbours, anywhere round a blade that was measured
  double hubSideHeight_ = 0;
  krImpellerLayerProgression progression_;
  krMultiLayerRotConfSpace::SwarfPaths swarfPaths_;

  krImpellerLayerInfo::PointDistributionData pointDistributionData_;  // the first layer fills it for all
};

}  // namespace RotConfSpace
