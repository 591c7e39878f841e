// Steps that set how the tool leans at the positions of a layer.
#pragma once

#include <map>

#include "toolpathstrategies/multiblade/cuts/krforeachslicecutandpos.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

// Sets the lead tilt by t, for each direction of travel.
class krSetTiltInfo : public krForEachSliceCutAndPos {
 public:
  using LeadTilts = std::map<double, double>;  // radians by t

  krSetTiltInfo(const misc::krAutoPointer<krToolPositionCreator>& creator, const LeadTilts& trailingToLeading,
                const LeadTilts& leadingToTrailing)
      : creator_(creator), trailingToLeading_(trailingToLeading), leadingToTrailing_(leadingToTrailing) {}

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
  LeadTilts trailingToLeading_, leadingToTrailing_;
};

// Turns the tool as its tilts say, once it's known which way the cuts go.
class krUpdateToolDirections : public krForEachSliceCutAndPos {
 public:
  explicit krUpdateToolDirections(const misc::krAutoPointer<krToolPositionCreator>& creator)
      : creator_(creator) {}

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice&, krCut&, krToolPosition& position) override { creator_->UpdateToolDir(position); }

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
};

// Turns the tool into the directions that the job gives along the blades, or away from the hub where it gives
// none. For the blades of a layer.
class krApplyTiltLines : public krForEachSliceCutAndPos {
 public:
  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice) override;
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;
};

// Renews the axis to tilt around on the sides of channels, once it's known how these turn.
class krUpdateTiltAroundForRoughing : public krForEachSliceCutAndPos {
 public:
  explicit krUpdateTiltAroundForRoughing(const misc::krAutoPointer<krToolPositionCreator>& creator)
      : creator_(creator) {}

  using krForEachSliceCutAndPos::operator();
  void operator()(krSlice& slice, krCut& cut, krToolPosition& position) override;

 private:
  misc::krAutoPointer<krToolPositionCreator> creator_;
};

}  // namespace RotConfSpace
