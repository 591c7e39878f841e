// How the tool of a layer stands where its ball does, and what it touches there.
//
// Cuts are made for a ball. Tools with a flat tip and barrels stand otherwise where the ball touches.
#pragma once

#include "collision/checking/krcollopmeshset.h"
#include "collision/checking/krcollopparams.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/layers/krlayertask.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace RotConfSpace {

class krLayerTool {
 public:
  explicit krLayerTool(const krLayerTask& task);

  // Which parts of the tool are checked for collisions, with the job's clearances and these in addition. The
  // tool may tilt by the angle, in degrees.
  cc::krCollOpPartsParams MakeToolPartsBlock(double angle, double extraClearance) const;
  // Of a flat tip that stands where it cuts: nothing comes down any more.
  cc::krCollOpPartsParams MakeLoweredToolBlock() const;

  misc::krAutoPointer<krBallOnContourCollisionChecker> MakeBladeChecker(double clearance) const;
  // The ball with all that it may touch beside the hub. The clearance is added to the job's own.
  cc::krCollOpMeshSet MakeBall(double clearance = 0) const;
  misc::krAutoPointer<krUntouchedPlaces> MakeUntouchedPlaces() const;

  misc::krAutoPointer<krStaticPosCreator> staticPosCreator;
  misc::krAutoPointer<krImpellerToolRetractor> toolRetractor;  // missing for balls on hubs without rims
  misc::krAutoPointer<krBallOnContourCollisionChecker> bladeChecker;
  misc::krAutoPointer<krBallOnContourCollisionChecker> checkSurfaceChecker;  // missing without clamps
  misc::krAutoPointer<krToolPositionCreator> positionCreator;

 private:
  void SetUpPositionCreator();
  void SetUpRetractor();
  void AddToRetractor(const krLayerTask::Surfaces& surfaces, bool isOnTheWayDown, bool areClamps = false,
                      double closer = 0);
  void AddRimsToRetractor(bool isForBalls);
  void AddWaysToRetractor();
  void AddToolBodyToRetractor();
  void TellClampsApart(const krLayerTask::Surfaces& clamps);
  void SetUpBladeApproach();
  void SetUpBarrelPositionCreator();
  krToolObstacle MakeObstacle(const krWheel::CollMesh& mesh, const cc::krCollOpPartsParams& parts,
                              double tolerance, double clearance) const;

  const krLayerTask& task_;
  bool isInChannels_;
};

}  // namespace RotConfSpace
