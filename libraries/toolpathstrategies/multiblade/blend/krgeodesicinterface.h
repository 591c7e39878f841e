// Paths of a ball that rolls over surfaces, side by side between two curves.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/blend/krtouchingball.h"

namespace RotConfSpace {

class krGeodesicInterface {
 public:
  using Point = krTouchingBall::Point;
  using PolyLine = cadcam::kr3dPolyLine<double>;
  using Meshes = krTouchingBall::Meshes;
  using PathPoint = krTouchingBall::Place;
  using Path = std::vector<PathPoint>;

  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // The progress may be empty.
  krGeodesicInterface(const Meshes& surfaces, double ballRadius, const Progress& progress = {});

  struct Paths {
    // At most a stepover apart, also without their spare places. One runs through the corner, if the ball
    // touches floor and wall at once there.
    std::vector<Path> paths;
    Path helicalPath;  // goes over from each path to the next one, round by round
  };
  // Both curves are closed, of ball centres, and run counter-clockwise, seen from outside, round the wall
  // that rises from the floor. Paths come from the floor to the wall, or the other way round, and begin on
  // the way up from the start of the floor's curve. They get more points than that curve where straight lines
  // between these would cut deeper than the tolerance. Raises where the ball can't roll from one curve to the
  // other.
  Paths CalculateGeodesicPathsByMorph(const PolyLine& floorCurve, const PolyLine& wallCurve, double stepover,
                                      double tolerance, bool startsOnWall = false,
                                      bool isCounterClockwise = true) const;

  // Over a sharp edge sections of these paths can stay far apart, however many there are. Where the straight
  // way from one point to the next cuts deeper than the tolerance, the ball goes round what lies there.
  Path GoRoundEdges(const Path& path, double tolerance) const;

 private:
  krTouchingBall ball_;
  Progress progress_;
};

}  // namespace RotConfSpace
