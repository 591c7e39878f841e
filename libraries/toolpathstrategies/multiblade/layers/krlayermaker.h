// Makes the layers of an impeller job: single ones, and series of which several are made at once.
#pragma once

#include <exception>
#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/layers/krmultilayerrotconfspacecreator.h"
#include "toolpathstrategies/multiblade/layers/krpreparedwheel.h"
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"

class krOnTheFly5axData;

namespace RotConfSpace {

class krRecentMaps;

// What layers that nobody cuts are made with.
struct krLayerMeasuring {
  bool isCoarse = false;
  krReferenceTool referenceTool = krReferenceTool::None;
  misc::krAutoPointer<krRotaryConfigurationSpaceGeo> geo{};  // in place of the whole wheel
};

class krLayerMaker {
 public:
  using Layer = misc::krAutoPointer<krImpellerLayer>;
  using Layers = krMultiLayerRotConfSpace::Layers;
  using Describe = std::function<krImpellerLayerInfo(int number)>;

  // What is referred to must outlive the maker. The cache may be missing.
  krLayerMaker(const krImpellerTask& task, const krPreparedWheel& wheel,
               krMultiLayerRotConfSpaceCreator& progress, krOnTheFly5axData& onTheFlyData,
               const misc::krAutoPointer<krTiltCache>& tiltCache);

  Layer CreateLayer(const krImpellerLayerInfo& info, const krLayerMeasuring& measuring = {});

  // Layers one after another, as many made at once as there are threads.
  class Series {
   public:
    Series(krLayerMaker& maker, int count, Describe describe);
    Layer Next();  // raises what went wrong with it

   private:
    struct Made {
      Layer layer;
      std::exception_ptr failure;
    };
    void MakeMore();

    krLayerMaker& maker_;
    Describe describe_;
    int count_, atOnce_, begun_ = 0;
    std::vector<Made> made_;
    size_t next_ = 0;
  };

  // If the job asks for a helix: leads from each layer to the next one, and makes whole rounds of those
  // before and behind which no other has cuts. Layers are described by their place in the list, the way to a
  // layer by that layer's.
  void ConnectHelix(const Describe& describe, const Describe& describeTransition, Layers& layers);

  // Expects that many layers, each with so many steps of its own.
  void SetLayerCount(int count, int stepsPerLayer);
  krMultiLayerRotConfSpaceCreator& GetProgress() { return progress_; }

 private:
  Layer RunLayerCreator(const krImpellerLayerInfo& info, const krLayerMeasuring& measuring);
  // Leads a helical path from one layer to the one that is machined after it. Empty if one of them has no
  // blades.
  Layer CreateTransitionLayer(krImpellerLayerInfo info, krImpellerLayer& from, krImpellerLayer& to);

  const krImpellerTask& task_;
  const krPreparedWheel& wheel_;
  krMultiLayerRotConfSpaceCreator& progress_;
  krOnTheFly5axData& onTheFlyData_;
  misc::krAutoPointer<krTiltCache> tiltCache_;
  std::shared_ptr<krRecentMaps> recentMaps_;
  krImpellerLayerInfo::PointDistributionData pointDistributionData_;  // the first layer fills it for all
};

}  // namespace RotConfSpace
