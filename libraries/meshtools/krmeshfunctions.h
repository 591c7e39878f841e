// Repairs and offsets of triangle meshes.
//
// All lengths are in the meshes' units. Meshes are mended first: see MendMesh in meshtools/orientmesh.h.
// Results have no corner normals. Negative or infinite lengths and tolerances that aren't positive raise.
#pragma once

#include "cadcam/mesh/krtmesh.h"

class KR_EXPORT krMeshFunctions {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  krMeshFunctions() = delete;

  // Joins patches, parts that hang together over sides, along borders that are no farther apart than the gap.
  // Points of one patch become one only where it meets itself and they lie on each other.
  static void ConnectMeshPatches(double gap, Mesh& mesh);
  // The surface at a distance from the source, on the side that its triangles face; a negative distance goes
  // to the other side. Edges and corners grow round within the tolerance. Where the source is hollow the
  // result runs through itself.
  static void CreateOffset(double distance, double tolerance, const Mesh& source, Mesh& result);
  // The same without what lies nearer to the source than the distance; the flag tells whether anything did.
  // Parts that ran through each other end where they met, within the tolerance, and aren't joined. Points
  // farther out than 1e10 times the tolerance raise 3514.
  static void CreateClippedOffset(double distance, double tolerance, const Mesh& source, bool& isClipped,
                                  Mesh& result);
  // Continues the surface straight beyond its borders. Corners grow round within the tolerance. Holes within
  // the surface stay as they are.
  static void ExtendMesh(double length, double tolerance, Mesh& mesh);
  // Closes the holes whose points are no farther apart than the width. Outlines of sheets stay open.
  static void FillHoles(double width, Mesh& mesh);
};
