// What the slicers that lead a tool over walls have in common.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krtool.h"
#include "misc/streams/krbasictypes.h"

// Lengths are in the units of tool and meshes, which must be the same.
class KR_EXPORT krMeshSlicerBase {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  using Meshes = std::vector<Mesh>;
  using Tool = misc::krAutoPointer<cadcam::krTool>;
  // Each slice is an outline: of the places where the tool collides, which lie to its right as the tool sees
  // it, or, without a tool, of the walls themselves, which lie to its left. A pair is the tool's tip and its
  // axis. Closed outlines end with their first pair.
  using Slices = std::vector<std::vector<std::pair<Point, Point>>>;

  // Revolved tools only. None cuts the walls themselves.
  void SetTool(const Tool& tool) { tool_ = tool; }
  void SetWalls(const Meshes& walls) {
    walls_ = walls;
    haveMeshesChanged_ = true;
  }
  // By how much the tool keeps away from the walls.
  void SetWallsOffset(double offset) { wallsOffset_ = offset; }
  void SetTolerance(double tolerance) { tolerance_ = tolerance; }
  // Leaves out what lies higher above the layer than this; 0 leaves out nothing.
  void SetUpperClip(double height) { upperClip_ = height; }
  // With how many rays the slicer begins; 0 lets it choose. More follow where the outline asks for them.
  void SetInitialRays(int count) { initialRays_ = count; }
  void SetBasePoint(const Point& point) { basePoint_ = point; }

  // Whether walls or floor were set since the flag was last taken back.
  bool GetMeshesChangedFlag() const { return haveMeshesChanged_; }
  void ResetMeshesChangedFlag() { haveMeshesChanged_ = false; }

  static void WriteResults(misc::krBinOutputStream& stream, const Slices& slices);
  static void ReadResults(misc::krBinInputStream& stream, Slices& slices);

 protected:
  // One mended mesh (see MendMesh); nothing without walls. Where a clip cuts them open, the side that walls
  // face tells bodies from pockets, so with a clip bodies look outwards.
  Mesh JoinWalls() const;
  void WriteCommon(class krSlicerOutput& output) const;
  void ReadCommon(class krSlicerInput& input);

  Tool tool_;
  Meshes walls_;
  Point basePoint_;
  double wallsOffset_ = 0, tolerance_ = 0.01, upperClip_ = 0;
  int32_t initialRays_ = 0;
  bool haveMeshesChanged_ = false;
};
