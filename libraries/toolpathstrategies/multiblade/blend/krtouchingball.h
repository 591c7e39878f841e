// A ball that touches triangle meshes.
#pragma once

#include <vector>

#include "cadcam/mesh/krdisttoolmeshpoint.h"

namespace RotConfSpace {

class krTouchingBall {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;

  struct Place {
    Point center;
    Point direction;       // from the contact to the ball's centre
    bool isSpare = false;  // on a path whose neighbours are near enough to each other here

    Point GetContact() const { return center - direction; }
    Point GetNormal() const { return direction.Normalized(); }
  };

  krTouchingBall(const Meshes& surfaces, double radius);

  double GetRadius() const { return radius_; }
  // Of the ball at this place from the surfaces; below 0 it cuts them.
  double GetGap(const Point& center) const { return distance_.GetDistance(center) - radius_; }
  // With the nearest point of the surfaces as contact, also where the ball doesn't touch it.
  Place GetPlace(const Point& center) const;
  // Moves a ball that stands near the surfaces until it touches them.
  Place MoveToSurface(const Point& center) const;

 private:
  distTool::krDistToolMeshPoint distance_;
  double radius_;
};

}  // namespace RotConfSpace
