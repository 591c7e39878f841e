// The flank of a barrel mill, and the ball that stands for it while cuts are made.
//
// The flank touches a blade where the ball does. The more the tool leans away from the blade, the lower is
// the place of the flank that touches it, and the higher the tip stands above the hub.
#pragma once

#include "mathdef/krtpoint.h"

namespace cadcam {
class krBarrelAdvancedMill;
}

namespace RotConfSpace {

struct krBarrelFlank {
  using Point = cadcam::krTPoint3d<double>;

  explicit krBarrelFlank(const cadcam::krBarrelAdvancedMill& mill);

  double profileRadius;
  double ballRadius;  // as wide as the mill
  double cornerRadius;
  double widestHeight;  // of the flutes above the tip
  // Where the flutes end, which is towards the blade but for conical barrels, and where the profile runs into
  // the corner: in radians.
  double smallestLean, largestLean;
  double lowest, highest;  // above the tip: where the flank begins and ends

  // With the same profile and corner. The radius is larger than the corner's.
  krBarrelFlank MakeThinner(double radius) const;
  // From the ball's centre to the middle of the mill at its widest height. The normal points from the blade
  // to the ball.
  Point GetShift(const Point& normal, const Point& axis) const;
  // Between a point and the mill, negative inside.
  double GetGap(const Point& tip, const Point& axis, const Point& point) const;

 private:
  double ClampToFlank(double heightAboveTip) const;
  // Of the flank, or where it ends.
  double GetRadius(double heightAboveTip) const;
};

}  // namespace RotConfSpace
