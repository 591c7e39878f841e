// The moves of a path, checked from coarse to fine.
//
// Most pieces of a tool are far from the part most of the time. A whole stretch of the path is close to one
// straight move: where a piece has that much room around it on this move, none of the stretch is looked at
// again.
#pragma once

#include <vector>

#include "collision/checking/krcollopmeshset.h"

namespace cc {

class KR_EXPORT krMoveSeries {
 public:
  explicit krMoveSeries(std::vector<krStaticPos> path);

  // One answer for each move from a position to the next, the same as that of the set.
  std::vector<bool> CheckMoves(const krCollOpMeshSet& meshes) const;

 private:
  // How far a position is from another: of a tool, no point gets farther than both together tell.
  struct Deviation {
    double tip = 0;   // mm
    double axis = 0;  // for each mm between the tip and the point
  };
  // Two stretches of the level below, or what is left of them at the end of the path.
  struct Stretch {
    double length;        // of the path
    Deviation deviation;  // from the straight move between its ends, which may be too much to be worth a look
  };

  void AddLevel();
  krDynamicPos GetMove(size_t level, size_t index) const;
  // False only if the piece touches nothing on the whole stretch.
  bool MayCollide(const CollOptMesh& mesh, const krCollPrimitive& primitive, size_t level,
                  size_t index) const;
  void CheckPiece(const CollOptMesh& mesh, const krCollPrimitive& primitive,
                  std::vector<bool>& isColliding) const;

  std::vector<krStaticPos> path_;
  std::vector<std::vector<Stretch>> levels_;  // the first are the moves themselves
};

}  // namespace cc
