// Cuts a mesh with surfaces of revolution.
#pragma once

#include "cadcam/mesh/kropenmesh.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/slicing/krcontourprimitiveindicesfinder.h"
#include "meshtools/slicing/krpolylineconnectutils.h"

namespace meshtools {

class krSilhouetteIntersectFinder {
 public:
  // The mesh needs vertex normals and must outlive the finder, which any number of threads may ask at once.
  // On a fine mesh lines only have points where they pass an edge between corners on both sides of the
  // surface.
  krSilhouetteIntersectFinder(const cadcam::krOpenMesh& mesh, const cadcam::krTCylCoordSpace<double>& space,
                              bool isFine = false);

  // The lines where the mesh goes through the surface that the profile, given as (radius, height), sweeps
  // about the axis. Seen from outside the mesh, what lies to the left of the profile lies to the right of the
  // lines.
  std::vector<CutLine> FindIntersections(const cadcam::kr2dPolyLine<double>& profile,
                                         const krLineConnectOptions& options) const;

 private:
  class PieceTracer;
  struct Facet {
    int face;
    uint32_t corners[3];
  };

  const cadcam::krOpenMesh& mesh_;
  bool isFine_;
  std::vector<cadcam::krTPoint3d<double>> points_;  // of the vertices, in the frame of the axis
  std::vector<Facet> facets_;                       // for a quick look at all
};

}  // namespace meshtools
