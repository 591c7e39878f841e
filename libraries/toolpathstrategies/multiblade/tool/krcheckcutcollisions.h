// Checks the positions of a layer against the impeller.
#pragma once

#include <optional>

#include "collision/checking/krcollopmeshset.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

// Whether a tool collides at a position.
class krCheckCollisions {
 public:
  struct Options {
    // Either may be missing: the ball alone, and the whole tool.
    misc::krAutoPointer<krBallOnContourCollisionChecker> ballChecker;
    std::shared_ptr<cc::krCollOpMeshSet> toolChecker;
    krStaticPosCreator tipSource;  // for the whole tool
    // Between the cut's own positions the tool may come this much closer: chords cut corners.
    double temporaryTolerance = 0;
  };
  explicit krCheckCollisions(const Options& options) : options_(options) {}

  bool Check(const krToolPosition& position) const;

 private:
  Options options_;
};

// Takes out the positions where the tool collides; cuts are split there.
class krCheckCutCollisions : public krForEachSliceCutAndPos {
 public:
  explicit krCheckCutCollisions(const krCheckCollisions::Options& options) : checker_(options) {}

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;

 private:
  krCheckCollisions checker_;
};

// Whether all slices stay between two places of the layer.
class krCheckHubCutsOnly : public krForEachSlice {
 public:
  krCheckHubCutsOnly(double lowestT, double highestT) : lowestT_(lowestT), highestT_(highestT) {}

  void operator()(krSlice& slice) override;
  bool GetResult() const { return result_; }

 private:
  double lowestT_, highestT_;
  bool result_ = true;
};

}  // namespace RotConfSpace
