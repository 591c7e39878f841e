// Makes neighbouring triangles face the same side, and half-edge meshes of the result.
#pragma once

#include "cadcam/mesh/kropenmesh.h"

namespace meshtools {

struct krOrientOptions {
  // Each part that hangs together keeps the side of the larger area. Otherwise it gets a positive volume: its
  // triangles look outwards.
  bool byArea = false;
  bool invert = false;  // the other way round
  // Drops a triangle that joins the same points as an earlier one.
  bool uniqueTriangles = false;
  // Drops triangles with three corners on a line that hang on an edge of two others, which they would part.
  // Those that close the seam between unlike edges stay.
  bool dropSlivers = false;
  // Radians. Triangles that fold back onto their neighbour within this angle don't hang together, and two
  // that cover each other vanish; 0 doesn't look for them.
  double foldAngle = 0;
};

struct krOrientedMesh {
  cadcam::krTMesh<double> mesh;  // without corner normals
  // The first triangle of each part that hangs together; their triangles follow it.
  std::vector<size_t> parts;
  bool isChanged = false;  // some triangle had to be turned
};

// Points at the same place count as one. Triangles don't hang together over an edge with more than two of
// them: there two that cover each other back to back vanish. Repeated triangles and those without three
// different points are dropped. A triangle whose corner isn't there raises krIdxRangeException.
KR_EXPORT krOrientedMesh OrientMesh(const cadcam::krTMesh<double>& mesh, const krOrientOptions& options);

// Whether OrientMesh would leave all triangles as they are, if it were asked to keep the side of the larger
// area. Much quicker; false also for a few meshes that only look as if something were wrong.
KR_EXPORT bool IsOriented(const cadcam::krTMesh<double>& mesh);

// For meshes as CAD systems write them, before work that goes from triangle to triangle. Equal points become
// one, also where they were rounded apart (see JoinLooseTriangles), repeated triangles and those without
// three different points drop out, and single ones that face the other side than most of what they hang
// together with are turned. The others stay as they are, in their order. A triangle and its back are no
// repeat. Points that aren't finite raise 3514, and so do those too far off to be measured. Corner normals
// may be lost.
KR_EXPORT cadcam::krTMesh<double> MendMesh(cadcam::krTMesh<double> mesh);

// OrientMesh for patches that only lie beside each other, without sharing points: where borders are no
// farther apart than the gap, neighbours are turned so that they run opposite ways. What hangs together then
// keeps the side of the larger area. Patches that are nowhere near others do so alone.
KR_EXPORT cadcam::krTMesh<double> OrientPatches(const cadcam::krTMesh<double>& mesh, double gap);

// With vertex normals. Orienting keeps the side of the larger area.
KR_EXPORT misc::krAutoPointer<cadcam::krOpenMesh> CreateOpenMesh(const cadcam::krTMesh<double>& mesh,
                                                                 bool orient);

}  // namespace meshtools
