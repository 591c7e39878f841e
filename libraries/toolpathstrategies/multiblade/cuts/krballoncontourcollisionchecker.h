// Checks a ball against meshes, and turns it about the part's axis until it touches or is free.
//
// Any number of threads may ask at once.
#pragma once

#include <cstdint>
#include <vector>

#include "collision/checking/colloptmesh.h"
#include "mathdef/krtcylcoordspace.h"

namespace RotConfSpace {

class krBallOnContourCollisionChecker {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Mesh = misc::krAutoPointer<cc::CollOptMesh>;
  static constexpr uint64_t NoTriangle = ~uint64_t{0};

  krBallOnContourCollisionChecker(const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& space,
                                  double radius)
      : space_(space), radius_(radius) {}
  // The ball keeps this distance from the mesh. Triangles of all meshes are numbered through, in their order.
  void AddMesh(const Mesh& mesh, double clearance);

  double GetRadius() const { return radius_; }
  // A number beyond the last triangle raises a krException.
  const cc::collTri& GetTriangleByIndex(uint64_t index) const;

  // A ball that isn't turned yet. It may be larger than the checker's, or smaller.
  struct Ball {
    double r = 0, h = 0;  // of its centre
    double widening = 0;
  };
  // Touching is no collision.
  bool Check(const Ball& ball, double angle) const;
  bool Check(const Point& center, double widening = 0) const;

  // What the ball would touch first if it grew there.
  uint64_t FindNearestTriangle(const Point& center) const;

  struct Contact {
    double angle = 0;
    uint64_t triangle = NoTriangle;  // what the ball touches there
  };
  // The first angle from this one on where the ball is free: the angle itself if it is. Turns one whole turn
  // when the ball is free nowhere, or not within the farthest turn. With a triangle given, only this one
  // counts.
  Contact MoveOutOfCollision(const Ball& ball, double angle, bool towardsLargerAngles,
                             uint64_t onlyTriangle = NoTriangle, double farthest = 1e308) const;
  // The first angle where a free ball touches, or a colliding one becomes free. No triangle when there is
  // none.
  Contact FindCollisionStatusChange(const Ball& ball, double angle, bool towardsLargerAngles) const;

 private:
  struct Entry {
    Mesh mesh;
    double clearance;
    uint64_t firstTriangle;
  };
  struct Gap {
    double width;  // between ball and mesh, negative where they collide
    uint64_t triangle;
  };
  struct Circle;
  template <class Limit, class Look>
  void VisitNearest(const Point& center, double widening, uint64_t onlyTriangle, const Limit& limit,
                    const Look& look) const;
  // Gaps wider than the limit may be told as this limit.
  Gap FindGap(const Point& center, double widening, uint64_t onlyTriangle, double limit) const;
  double GetFreeTurn(const Ball& ball, const Circle& circle, uint64_t onlyTriangle) const;
  double GetCollidingTurn(const Circle& circle, const Gap& gap) const;
  Contact Turn(const Ball& ball, double angle, bool towardsLargerAngles, bool isFree, uint64_t onlyTriangle,
               double farthest = 1e308) const;
  Point GetCenter(const Ball& ball, double angle) const {
    return space_->ToCartesian({ball.r, ball.h, angle});
  }

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space_;
  double radius_;
  std::vector<Entry> entries_;
};

}  // namespace RotConfSpace
