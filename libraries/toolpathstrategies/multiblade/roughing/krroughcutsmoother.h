// Takes the corners out of the walls of channels, so that the cuts between them run smoothly.
#pragma once

#include "mathdef/krpiecewisequadraticmap.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/roughing/krforeachdirroughingareapair.h"

namespace RotConfSpace {

// Walls move into the channel only, as far as they touch blades.
class krRoughCutSmoother : public krForEachDirRoughingAreaPair {
 public:
  // The size is the length of the impeller's profile; the smaller the curvature, the rounder the walls.
  krRoughCutSmoother(const misc::krAutoPointer<krToolPositionCreator>& creator, double size, double curvature)
      : creator_(creator), size_(size), curvature_(curvature) {}

  using krForEachDirRoughingAreaPair::Do;
  void Do(krDirRoughingArea& area) override;

 private:
  struct Wall {
    krPiecewiseQuadraticMap raw, smoothed;  // angles by t
    std::vector<double> onSurface;          // starts and ends by turns, in the order of the walk
    double angle = 0, t = 0;                // of the position before
  };
  void ProcessPositionPair(krToolPosition& lower, krToolPosition& upper, bool isNewCut) override;
  void Collect(const krToolPosition& position, double angle, Wall& wall) const;
  void Apply(krToolPosition& lower, krToolPosition& upper) const;
  void Smooth(Wall& wall, bool isLower) const;

  misc::krAutoPointer<krToolPositionCreator> creator_;
  double size_, curvature_;
  bool isCollecting_ = false, isLeadingToTrailing_ = false;
  Wall lowerWall_, upperWall_;
};

}  // namespace RotConfSpace
