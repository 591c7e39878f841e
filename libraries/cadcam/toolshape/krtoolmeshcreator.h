// Cutting tools as one closed triangle mesh. Generic saws raise, and so do generic extruded tools that have
// the holder of a turning tool.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam::krToolMeshCreator {

struct Settings {
  // How far chords may lie inside the round faces. No circle gets more than 360 of them: with a radius of 100
  // they lie 0.004 inside.
  double tolerance;
  int parts = AllParts;
  // By how much radii get smaller and the tip higher; cones keep another distance. Not for growing tools:
  // below 0 some get smaller, too.
  double offset = 0;
  double bladeExtension = 0;   // makes the blade of a chain saw longer
  bool isSideMounted = false;  // the saw's arbor and holder stand on the side of the blade, not on its top
  bool facesIn = false;        // normals point into the tool
};

// In the tool's units and frame: the axis is z, the tip at z = 0. Normals point outwards unless asked
// otherwise. Inserts of turning tools lie in the frame of their cutting corner, and speed shapes consist of
// their cutting part alone.
KR_EXPORT krTMesh<double> GetMesh(const krTool& tool, const Settings& settings);

}  // namespace cadcam::krToolMeshCreator
