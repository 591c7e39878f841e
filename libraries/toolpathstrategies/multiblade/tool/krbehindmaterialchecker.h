// Finds cuts that run on the far side of a blade's surface.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

namespace RotConfSpace {

class krBehindMaterialChecker {
 public:
  // The triangles are those that positions name. Without the hub test, those that face away from the hub
  // count as well.
  krBehindMaterialChecker(const misc::krAutoPointer<krBallOnContourCollisionChecker>& triangles,
                          const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& space,
                          bool skipsHubTest)
      : triangles_(triangles), space_(space), skipsHubTest_(skipsHubTest) {}

  enum class Side { Unknown, Front, Behind };
  Side ClassifyPosition(const krToolPosition& position) const;
  // By most of 20 positions. Cuts without positions are, too.
  bool IsCutBehindMaterial(krCut& cut) const;

 private:
  misc::krAutoPointer<krBallOnContourCollisionChecker> triangles_;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space_;
  bool skipsHubTest_;
};

// Takes these cuts out.
class krEraseCutsBehindMaterial : public krForEachSlice {
 public:
  explicit krEraseCutsBehindMaterial(const krBehindMaterialChecker& checker) : checker_(checker) {}

  void operator()(krSlice& slice) override;

 private:
  krBehindMaterialChecker checker_;
};

}  // namespace RotConfSpace
