// How far a whole tool can travel over a collision mesh, and where it lands.
#pragma once

#include "collision/checking/krcheckcolltool.h"

namespace cc {

struct krMoveResult {
  bool isFree;
  double distance;  // to the contact; negative: so far must the tool go back first; 1e308 when free
};
// Looks no farther than the given distance. A tool that touches the part and moves into it gets no farther
// than 0.
KR_EXPORT krMoveResult MoveAlongVector(const CollOptMesh& mesh, const krCollTool& tool,
                                       const krStaticPos& position, const krPoint& direction,
                                       double distance);

struct krRay {
  krPoint point, direction;
};

// Coordinates that are not known are -1e308.
struct krDrop {
  bool isFree;  // the tool met nothing
  krPoint tool, contact;
};

// Where a tool stands on the part whose axis is the ray; the ray points from its tip to its shank.
//
// The tool starts beyond the part and is pushed back along its axis until it is free: with an extender that
// is shorter than the part is high it stops in a cavity that it fits into. Without an extender a krException
// 5051 is raised.
KR_EXPORT krDrop DropTool3d(const CollOptMesh& mesh, const krCollTool& tool, const krRay& ray);

struct krDrop2d {
  bool isFree;
  double height;
  krPoint contact;
};
// The same for a vertical tool at a place in the plane. Without an extender a krException 5400 is raised.
KR_EXPORT krDrop2d DropTool2d(const CollOptMesh& mesh, const krCollTool& tool,
                              const cadcam::krTPoint2d<double>& place);

// Where the same tool first touches the part when it comes down from beyond it, without a contact point. It
// needs no extender. A tool that meets nothing ends on the other side of the part, or nowhere if it passes
// far beside it.
KR_EXPORT krDrop GetCheckInfoAlongVector(const CollOptMesh& mesh, const krCollTool& tool, const krRay& ray);

}  // namespace cc
