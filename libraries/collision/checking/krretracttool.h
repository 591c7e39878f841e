// How far a tool that touches a collision mesh must go until it is free.
#pragma once

#include "collision/checking/colloptmesh.h"
#include "collision/checking/krcolltool.h"
#include "collision/primitives/krdynamicpos.h"

namespace cc {

struct krRetraction {
  double distance;             // in lengths of the direction; 0 when the tool is free where it stands
  krStaticPos::Point contact;  // the last point that held the tool; (0, 0, 0) when it was free
};
// Goes along a direction until the tool is free for the first time. What is free tells krcheckcolltool.h.
KR_EXPORT krRetraction Retract(const CollOptMesh& mesh, krCollPrimitives primitives,
                               const krStaticPos& position, const krStaticPos::Point& direction);

}  // namespace cc
