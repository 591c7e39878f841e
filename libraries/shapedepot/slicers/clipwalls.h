// Walls without what lies high above a layer of revolution.
#pragma once

#include <utility>
#include <vector>

#include "mathdef/krtcylcoordspace.h"
#include "meshtools/revolved/krcontour.h"
#include "shapedepot/slicers/krmeshslicerbase.h"

// Where bodies go on above the height at which they were cut off, seen from the layer: nothing of what is
// left of them would keep a tool out of their middle. Pockets whose walls are given as faces stay open, and
// so do single faces.
class CutBodies {
 public:
  using Place = cadcam::krTPoint2d<double>;  // the angle about the axis, and the length along the profile

  struct Ends {
    bool startsAtAxis = false, endsAtAxis = false;  // the profile
  };
  CutBodies() : CutBodies({}, {}) {}
  // Each loop runs counter-clockwise round a body, and clockwise round a hole.
  CutBodies(const std::vector<std::vector<Place>>& loops, const Ends& ends);

  bool IsEmpty() const { return isEmpty_; }
  bool Contains(double angle, double length) const;

 private:
  struct Edge {
    Place from, to;
  };
  size_t GetSector(double angle) const;
  void Add(const Edge& edge);

  std::vector<std::vector<Edge>> sectors_;  // even parts of the turn, with all edges that pass through
  int atStart_ = 0;                         // how many bodies hold the start of the profile
  bool isEmpty_ = true;
};

struct ClippedWalls {
  krMeshSlicerBase::Mesh mesh;
  CutBodies bodies;
};
// The layer is a profile that is turned about the axis. Breaks in the cut up to the widest gap don't count.
ClippedWalls ClipWallsAbove(const krMeshSlicerBase::Mesh& walls,
                            const cadcam::krTCylCoordSpace<double>& space,
                            const RotConfSpace::krContour& layer, double height, double tolerance,
                            double widestGap);
