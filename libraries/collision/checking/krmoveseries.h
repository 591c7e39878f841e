// Checks the moves of a path one after the other.
//
// Most pieces of a tool are far from the part most of the time. What is known to be free round one of them is
// remembered, and no question is asked until it has left that room.
#pragma once

#include <vector>

#include "collision/checking/krcollopmeshset.h"

namespace cc {

// The set must outlive it and stay as it is. Serves one thread.
class KR_EXPORT krMoveSeries {
 public:
  explicit krMoveSeries(const krCollOpMeshSet& meshes);

  // The same as that of the set, quicker where the last moves were near.
  bool CheckMove(const krDynamicPos& move);

 private:
  class Piece {
   public:
    Piece(const CollOptMesh& mesh, const krCollPrimitive& primitive);
    bool CheckMove(const krDynamicPos& move);

   private:
    // How far any point of the piece gets from where it is at a position.
    double GetWay(const krStaticPos& from, const krDynamicPos& move) const;
    bool FindRoom(const krDynamicPos& move);

    const CollOptMesh* mesh_;
    const krCollPrimitive* primitive_;
    double height_, radius_;  // of a ball around the piece; the radius is 0 if it is one itself
    krStaticPos middle_;
    double room_ = -1;  // round the piece in the middle
    double growth_;     // of the next room, in ways of a move
    int pause_ = 0;     // moves without a look for room
  };

  std::vector<Piece> pieces_;
};

}  // namespace cc
