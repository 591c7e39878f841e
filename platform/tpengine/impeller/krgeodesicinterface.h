// Paths of a ball that rolls over surfaces, side by side between two curves.
#pragma once

#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "misc/krupdatehandlerexecutant.h"

namespace RotConfSpace {

class krGeodesicInterface {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using PolyLine = cadcam::kr3dPolyLine<double>;
  using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;

  struct PathPoint {
    Point center;
    Point direction;  // from the contact to the ball's centre

    Point GetContact() const { return center - direction; }
  };
  using Path = std::vector<PathPoint>;

  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // The progress may be empty.
  krGeodesicInterface(const Meshes& surfaces, double ballRadius, const Progress& progress = {});

  struct Paths {
    // At most a stepover apart. One runs through the corner between floor and wall.
    std::vector<Path> paths;
    Path helicalPath;  // goes over from each path to the next one, round by round
  };
  // Places of the ball's centre beside each other on two curves, at shares of their lengths. All points of
  // both curves get a partner. The wall rises to the left of the floor's curve, seen from outside.
  struct Partners {
    Point onFloor, onWall;
    Point along;  // the direction of the floor's curve
  };
  static std::vector<Partners> PairByLength(const PolyLine& onFloor, const PolyLine& onWall);

  // From each place on the floor the ball rolls to its partner on the wall, touching the surfaces all the
  // way. Paths come from the floor to the wall, or the other way round. They get more points than partners
  // where straight lines between these would cut deeper than the tolerance. Raises where the
  // ball doesn't arrive.
  Paths CalculateGeodesicPathsByMorph(const std::vector<Partners>& partners, double stepover,
                                      double tolerance, bool startsOnWall = false) const;

  // The ball's way between two places, in the plane through both that runs across the floor's curve.
  Path Roll(const Partners& partners) const;

 private:
  PathPoint MakePathPoint(const Point& center) const;
  Point MoveToSurface(Point center) const;
  double GetGap(const Point& center) const { return distance_.GetDistance(center) - ballRadius_; }

  distTool::krDistToolMeshPoint distance_;
  double ballRadius_;
  Progress progress_;
};

}  // namespace RotConfSpace
