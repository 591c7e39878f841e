// How deep the flank of a tool cuts into triangles, to the last ridge between them.
#pragma once

#include "cadcam/spatial/krtriangletree.h"
#include "meshtools/krmeshes.h"

class krFlankDepth {
 public:
  using Point = cadcam::krTPoint3d<double>;
  // A cylinder with round ends, or a cone that grows upwards: all balls along a stretch of the tool's axis.
  struct Flank {
    Point bottom, axis;  // of unit length
    double length = 0;
    double radius = 0, growth = 0;  // at the bottom, and for each millimetre above it
  };
  struct Gouge {
    double depth = -1e308;  // negative by how far the triangles are away
    Point place;            // on the axis
    Point way;              // out, of unit length
  };

  // Depths are that exact.
  krFlankDepth(const meshtools::krMeshes& surfaces, double accuracy);

  // The deepest of all, if it's deeper than the one that is known already.
  void FindDeepest(const Flank& flank, Gouge& deepest) const;

 private:
  double accuracy_;
  cadcam::krTriangleTree triangles_;
};
