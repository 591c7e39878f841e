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

  // The ball's centre stands on both curves, which run side by side; points with the same share of their
  // curve's length are partners. From each point of the first curve the ball rolls to its partner, touching
  // the surfaces all the way.
  struct Paths {
    std::vector<Path> paths;  // from the first curve to the second one, at most a stepover apart
    Path helicalPath;         // goes over from each path to the next one, round by round
  };
  // Raises where the ball doesn't arrive.
  Paths CalculateGeodesicPathsByMorph(const PolyLine& from, const PolyLine& to, double stepover) const;

  // The ball's way between two places in the plane of the two and the surface's normal.
  Path Roll(const Point& from, const Point& to) const;

 private:
  PathPoint MakePathPoint(const Point& center) const;
  double GetGap(const Point& center) const { return distance_.GetDistance(center) - ballRadius_; }

  distTool::krDistToolMeshPoint distance_;
  double ballRadius_;
};

}  // namespace RotConfSpace
