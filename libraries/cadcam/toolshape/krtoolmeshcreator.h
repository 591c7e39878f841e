// Every cutting tool as one closed triangle mesh.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam::krToolMeshCreator {

struct Settings {
  double tolerance;  // how far chords may lie inside the round faces
  int parts = AllParts;
  double offset = 0;           // by which the tool is made smaller
  double bladeExtension = 0;   // makes the blade of a chain saw longer
  bool isSideMounted = false;  // the saw's arbor and holder stand on the side of the blade, not on its top
};

// In the tool's units and frame: the axis is z, the tip at z = 0. Normals point outwards. Inserts of turning
// tools lie in the frame of their cutting corner, and speed shapes consist of their cutting part alone.
KR_EXPORT krTMesh<double> GetMesh(const krTool& tool, const Settings& settings);

}  // namespace cadcam::krToolMeshCreator
