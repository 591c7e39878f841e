// What a layer's cuts are checked for when they are finished.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"

namespace RotConfSpace {

// Takes out the positions where the ball collides; cuts are split there.
class krCheckCutCollisions : public krForEachSliceCutAndPos {
 public:
  // Between the cut's own positions the ball may come this much closer: chords cut corners.
  krCheckCutCollisions(const misc::krAutoPointer<krBallOnContourCollisionChecker>& checker,
                       double temporaryTolerance)
      : checker_(checker), temporaryTolerance_(temporaryTolerance) {}

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;

 private:
  misc::krAutoPointer<krBallOnContourCollisionChecker> checker_;
  double temporaryTolerance_;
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
