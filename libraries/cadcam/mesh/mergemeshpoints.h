// Operations on meshes as they come from files, each triangle with points of its own.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "misc/krupdatehandlerbase.h"

namespace cadcam {

// Makes points one that round to the same multiples of the step; 0 compares them exactly. Each keeps the
// coordinates of its first use, and the points stand in the order of their first use by a triangle; unused
// ones drop out. All triangles stay, even where corners became one. The handler may be missing. It is asked
// every 1000 triangles; cancelling raises krmiscException 6000 and leaves the mesh as it was.
template <class T>
KR_EXPORT void MergeMeshPoints(krTMesh<T>& mesh, T step,
                               misc::krAutoPointer<interact::krUpdateHandlerBase> handler);

// Some files round the corners of each triangle by itself, so that hardly any two triangles share a point.
// Makes points one then that lie no farther apart than most neighbours have their common corners, which agree
// in about six digits of the largest coordinate. Triangles that are no wider than that drop out. False for a
// mesh that hangs together, is made of single triangles or has points that aren't finite: it stays as it is.
KR_EXPORT bool JoinLooseTriangles(krTMesh<double>& mesh);

// Removes triangles whose three vertices, in their order, occurred before.
KR_EXPORT void RemoveDuplicateTriangles(krTMesh<double>& mesh);

}  // namespace cadcam
