// Questions about pieces of a tool and a collision mesh.
//
// For one piece pass {&primitive, 1}, for a part of a tool GetPrimitives(part), for a whole tool
// GetPrimitives(). The mesh has no inside: a piece that touches no triangle is free. Triangles that lie
// wholly below a piece or in its bottom plane don't touch it, nor do those above: a tool may stand on a floor
// and move along it. For pieces that are meshes see krcheckcollmesh.h. Moves are rigid: the tip travels on a
// straight line while the axis turns evenly.
#pragma once

#include <vector>

#include "collision/checking/colloptmesh.h"
#include "collision/checking/krcolltool.h"
#include "collision/primitives/krdynamicpos.h"

namespace cc {

using krPoint = cadcam::krTPoint3d<double>;

// Tells a triangle that is touched, if it is asked for one.
KR_EXPORT bool CheckPosition(const CollOptMesh& mesh, krCollPrimitives primitives,
                             const krStaticPos& position, uint32_t* touched = nullptr);
KR_EXPORT bool CheckMove(const CollOptMesh& mesh, krCollPrimitives primitives, const krDynamicPos& move);

// The bits of the parts that collide: see krCollTool.
KR_EXPORT uint32_t CheckPositionParts(const CollOptMesh& mesh, const krCollTool& tool,
                                      const krStaticPos& position);
KR_EXPORT uint32_t CheckMoveParts(const CollOptMesh& mesh, const krCollTool& tool, const krDynamicPos& move);

// The numbers of all triangles that are touched, in ascending order.
KR_EXPORT std::vector<uint32_t> GetCollidingTriangles(const CollOptMesh& mesh, krCollPrimitives primitives,
                                                      const krStaticPos& position);
KR_EXPORT bool IsTouching(krCollPrimitives primitives, const krStaticPos& position, const collTri& triangle);

// How much of the move is free from its start on, 0 to 1.
KR_EXPORT double GetCollisionFreeFraction(const CollOptMesh& mesh, krCollPrimitives primitives,
                                          const krDynamicPos& move);
// When the tool collides during the move: [start, end, start, end, ...] in ascending order. The progress may
// be null.
KR_EXPORT std::vector<double> GetCheckInfo(const CollOptMesh& mesh, krCollPrimitives primitives,
                                           const krDynamicPos& move,
                                           interact::krUpdateHandlerExecutant* progress = nullptr);

}  // namespace cc
