// Makes the layers of an impeller job: single ones, and series of which several are made at once.
#pragma once

#include <exception>
#include <functional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertask.h"

namespace RotConfSpace {

class krLayerMaker {
 public:
  using Layer = misc::krAutoPointer<krImpellerLayer>;
  using Layers = krMultiLayerRotConfSpace::Layers;
  using Describe = std::function<krImpellerLayerInfo(int number)>;

  // What is referred to must outlive the maker.
  explicit krLayerMaker(const krLayerTask::Shared& shared) : shared_(shared) {}

  Layer CreateLayer(krImpellerLayerInfo info);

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
  krLayerProgress& GetProgress() { return shared_.progress; }

 private:
  // Leads a helical path from one layer to the one that is machined after it. Empty if one of them has no
  // blades.
  Layer CreateTransitionLayer(krImpellerLayerInfo info, krImpellerLayer& from, krImpellerLayer& to);

  krLayerTask::Shared shared_;
};

}  // namespace RotConfSpace
