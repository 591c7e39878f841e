// Makes solids for collision checks from meshes, primitive shapes and curves.
#pragma once

#include "cadcam/geometry/kr2dgeometry.h"
#include "cadcam/geometry/kr3dobject.h"
#include "collision/checking/krcollobject.h"

namespace solid::krCollSolidObjectFactory {

using Pointer = collision::krCollObject::Pointer;
using Matrix = collision::krCollObject::Matrix;

// Curves may be points, lines and polylines; others raise, and so do meshes without triangles. The hole of a
// torus is filled. The placement counts for meshes: other objects know their own.
KR_EXPORT Pointer CreateFromObject(const cadcam::kr3dObject<double>& object, const misc::krstring& name,
                                   const Matrix& placement = {});
// In the plane z = 0.
KR_EXPORT Pointer CreateFromGeometry2d(const cadcam::kr2dGeometry<double>& geometry,
                                       const misc::krstring& name);

KR_EXPORT Pointer CreateGroup(const std::vector<Pointer>& objects, const misc::krstring& name);
// The members are named after the group: "name [shape 1]" and so on.
KR_EXPORT Pointer CreateGroupFromObjects(
    const std::vector<misc::krAutoPointer<cadcam::kr3dObject<double>>>& objects, const misc::krstring& name);

// Of two convex objects that aren't turned against each other; others raise a krSolidAdaptersException. Both
// shapes count in the frame of their object, and the result is moved by the translations of both.
KR_EXPORT Pointer CreateMinkowskiSum(const Pointer& a, const Pointer& b);
KR_EXPORT Pointer CreateConvexHull(const Pointer& a, const Pointer& b);

}  // namespace solid::krCollSolidObjectFactory
