// Ways of a ball that rolls over a part from one closed curve to another one.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/spatial/krnearesttree.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/blend/krtouchingball.h"

namespace RotConfSpace {

// The surface on which the ball's centre lies between both curves. Ways over it run down the slope of a
// potential that has no other lows or highs than the curves: so they lie side by side, don't cross, and all
// arrive.
class krRollingBand {
 public:
  using Point = krTouchingBall::Point;
  using PolyLine = cadcam::kr3dPolyLine<double>;
  using Path = std::vector<krTouchingBall::Place>;
  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // Both curves run the same way round, and the end lies to the left of the start, seen from outside. Raises
  // where the ball can't get from one to the other. The ball must outlive the band.
  // The progress is only asked for an abort, and may be empty.
  krRollingBand(const krTouchingBall& ball, const PolyLine& start, const PolyLine& end,
                const Progress& progress = {});
  ~krRollingBand();

  // From a place on the first curve. Where the other one leads over a groove that the ball can roll into, the
  // way ends in there. It has two points at least, and no line between them cuts deeper than half the
  // tolerance.
  Path Roll(const Point& start, double tolerance) const;

 private:
  class Border;

  // A triangle of the surface.
  struct Facet {
    Point center, normal;
    Point slope;
    double area;
  };

  void MeasureSlopes(const Border& start, const Progress& progress);
  // The unit vector across the ways near a place; none far from the net.
  std::optional<Point> FindLevelDirection(const Point& center) const;
  // The unit vector of the way on; none behind the end.
  std::optional<Point> FindDirection(const Point& center, const Point& normal) const;

  const krTouchingBall& ball_;
  std::unique_ptr<Border> end_;
  std::vector<Facet> facets_;
  cadcam::krNearestTree tree_;
};

}  // namespace RotConfSpace
