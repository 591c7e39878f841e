// Flat tips go other ways than the balls that stand for them while cuts are tilted: how sharply the tool
// turns there is another question.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"
#include "toolpathstrategies/multiblade/tilting/krtipway.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {

// Where the tool stands at the stops of a cut, by the point of its axis that a ball would turn about.
class krFollowedTip {
 public:
  // The heights of the positions have to be set.
  krFollowedTip(const krNewTilter& tilter, const std::vector<krToolStop>& stops);

  // Within a short part of the tip's way.
  double GetSharpestTurn(bool isClosed = false);
  // By the heights of the ball.
  std::vector<krTurn> FindTurnsOnTheSpot();
  // See sharpturns.h; for the cut whose stops these are.
  bool LeaveTurnsToGap(bool isAtStart, krCut& cut);
  // For a cut of some length.
  krTipWay GetWay() const;

 private:
  double GetHeightOfBall(double heightOfTip) const;

  // The ways up to there.
  struct Place {
    double ball = 0, tip = 0, planned = 0;
  };
  double shortWay_;
  krCut tips_;
  std::vector<Place> places_;
};

// For a tip that goes up to the blade. The tilter has to know the approach and what the cut goes along.
krFollowedTip FollowTip(const krNewTilter& tilter, const krCut& cut);

}  // namespace RotConfSpace
