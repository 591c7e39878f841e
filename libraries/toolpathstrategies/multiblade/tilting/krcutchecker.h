// Checks tilted cuts against the meshes of the part, and tells what to do about collisions.
#pragma once

#include <optional>

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {

// Serves one thread. All checks of a cut return whether it is free. Heights have to be set.
class krCutChecker {
 public:
  explicit krCutChecker(const krNewTilter& tilter)
      : tilter_(tilter), params_(tilter.GetParams()), meshes_(*params_.collisionChecker) {}

  // For cuts that are to stay as they are where nothing is in the way: positions far from any collision keep
  // their directions from then on.
  bool CheckCutAndSwell(krCut& cut) const;

  // What the samples touch leaves their maps: more of it each time the same triangle is touched again. With
  // isLastResort, samples that touch something count as without free direction.
  bool CheckSampleDirections(krCut& cut, krPositionTiltInfos& infos, bool isLastResort);
  // Positions that touch something make one position amid them a sample.
  bool CheckUnsampledPositions(krCut& cut, krPositionTiltInfos& infos) const;
  // Moves that touch something make their ends samples.
  bool CheckMovesBetweenNeighbours(krCut& cut, krPositionTiltInfos& infos) const;
  // These three, each one where those before it find nothing.
  bool CheckNeighbours(krCut& cut, krPositionTiltInfos& infos, bool isLastResort) {
    return CheckSampleDirections(cut, infos, isLastResort) && CheckUnsampledPositions(cut, infos) &&
           CheckMovesBetweenNeighbours(cut, infos);
  }
  // Between neighbouring samples another one is inserted. Where all is free, but the tool turns on the spot,
  // the cut is marked to be split.
  bool CheckGapsBetweenSamples(krCut& cut, krPositionTiltInfos& infos);

  // Of a position beside a gap. Then no direction is free, whatever maps say: they leave the ball out.
  bool IsTipInPart(const krToolPosition& position) const;

  // See krNewTilterInterface.
  std::optional<krToolPosition::Point> FindFreeDirection(const krToolPosition& position,
                                                         const collMap::krSweepPolySet& region,
                                                         const krAnglePair& wanted);
  // The nearest one in the position's map, which loses what the tool touches on the way there.
  std::optional<krToolPosition::Point> FindFreeDirection(const krToolPosition& position,
                                                         const krAnglePair& wanted, krPositionTiltInfo& info);

 private:
  cc::krStaticPos GetFrame(const krToolPosition& position) const {
    return CreateToolTipFrame(*params_.staticPosCreator, position);
  }
  bool IsMoveColliding(const krToolPosition& from, const krToolPosition& to) const;
  bool IsMoveToNextColliding(const krCut& cut, const krToolPosition& from, const krToolPosition& to) const;
  // What a triangle that collides there touches. In the tip it lies however the tool leans.
  enum class Contact { Rest, Tip, Body };
  Contact GetContact(const krToolPosition& position, uint64_t triangle) const;
  // Whether anything but what the ball rests on is in the way.
  bool IsTiltColliding(const krToolPosition& position);
  bool IsHolderColliding(const cc::krDynamicPos& way) const;
  bool IsTiltCollidingBetween(const krCut& cut, const krToolPosition& from, const krToolPosition& to);
  void RemoveTouchedDirections(const krToolPosition& position, krPositionTiltInfo& info);

  const krNewTilter& tilter_;
  const krNewTilterParams& params_;
  cc::krCollOpMeshSet meshes_;
};

}  // namespace RotConfSpace
