// How far the layers of an impeller job are made. Its steps keep the names by which hosts know them.
#pragma once

#include <mutex>

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/layers/krprogressstep.h"

namespace RotConfSpace {

class krLayerProgress {
 public:
  using Executant = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // The parent covers the work on all layers.
  explicit krLayerProgress(const Executant& parent) : parent_(parent) {}

  // For what is done before the first layer.
  Executant GetSetupProgress() {
    return parent_->CreateChild(L"krMultiLayerRotConfSpaceCreator::Setup", 0, 0, done_);
  }
  // The layers that are going to be made of what is left of the work; 0 when that isn't known.
  void SetSteps(uint64_t count);
  // About as many layers are still to come, where that isn't known better. Each takes its share of what is
  // left. Before that layers are only measured: however many these are, they take half of the work at most.
  void SetExpectedLayers(size_t count) {
    expectedLayers_ = count;
    end_ = 1;
  }
  // The same in the steps within layers. May be empty.
  const misc::krAutoPointer<krProgressStep>& GetProgressStep() const { return progressStep_; }
  void SetProgressStep(const misc::krAutoPointer<krProgressStep>& step) { progressStep_ = step; }

  // For the next layer, which may be made beside others. Without a known number of layers each has a new one.
  Executant GetCreateProgress();
  // Another layer begins.
  void Advance();

 private:
  void MakeChild(uint64_t steps, double end);

  std::mutex lock_;  // of the layers' executants
  Executant parent_, child_;
  misc::krAutoPointer<krProgressStep> progressStep_;
  uint64_t stepCount_ = 0;
  size_t expectedLayers_ = 30;
  double done_ = 0.2, end_ = 0.7;  // what is done when the next layer begins, and after all expected ones
};

}  // namespace RotConfSpace
