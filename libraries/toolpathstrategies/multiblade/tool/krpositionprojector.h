// Moves a tool along its axis until it touches.
#pragma once

#include <optional>

#include "collision/checking/krcollopmeshset.h"

namespace RotConfSpace {

class krPositionProjector {
 public:
  // The set holds the tool and what it may touch. Gaps narrower than the step may be missed.
  krPositionProjector(const cc::krCollOpMeshSet& meshes, double step)
      : meshes_(meshes), step_(step), ballHeight_(meshes.GetBallHeight()) {}

  struct Contact {
    cc::krStaticPos position;
    std::optional<cc::krStaticPos::Point> touched;  // nothing when the tool met no surface
  };
  // A tool that collides moves up to the first place where it's free, one that is free moves down until it
  // would collide. It first moves up by the distance if that is positive, and never ends below where it
  // began; with a negative one it may end this much lower.
  Contact MoveToContact(const cc::krStaticPos& position, double distance);

 private:
  cc::krCollOpMeshSet meshes_;
  double step_;
  std::optional<double> ballHeight_;
};

}  // namespace RotConfSpace
