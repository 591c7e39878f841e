// Paths of a ball that rolls over surfaces, side by side between two curves.
#pragma once

#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"

namespace RotConfSpace {

class krGeodesicInterface {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using PolyLine = cadcam::kr3dPolyLine<double>;
  using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;

  struct PathPoint {
    Point center;
    Point direction;  // from the contact to the ball's centre
  };
  using Path = std::vector<PathPoint>;

  krGeodesicInterface(const Meshes& surfaces, double ballRadius);

  struct Paths {
    std::vector<Path> paths;  // at most a stepover apart
    Path helicalPath;         // goes over from each path to the next one, round by round
  };
  // Places of the ball's centre beside each other on two curves, at shares of their lengths. All points of
  // both curves get a partner.
  struct Partners {
    Point onFloor, onWall;
  };
  static std::vector<Partners> PairByLength(const PolyLine& onFloor, const PolyLine& onWall);

  // From each place on the floor the ball rolls to its partner on the wall, touching the surfaces all the
  // way. Paths come from the floor to the wall, or the other way round. Raises where the ball doesn't arrive.
  Paths CalculateGeodesicPathsByMorph(const std::vector<Partners>& partners, double stepover,
                                      bool startsOnWall = false) const;

  // The ball's way between two places in the plane of the two and the surface's normal.
  Path Roll(const Point& from, const Point& to) const;

 private:
  PathPoint MakePathPoint(const Point& center) const;
  double GetGap(const Point& center) const { return distance_.GetDistance(center) - ballRadius_; }

  distTool::krDistToolMeshPoint distance_;
  double ballRadius_;
};

}  // namespace RotConfSpace
