// Finds on the triangles of a blade where it ends: along the hub, and along its top.
//
// What it looks at are the borders of the mesh. Contours are profiles in radius and height.
#pragma once

#include <optional>

#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/kropenmesh.h"
#include "meshtools/krmeshes.h"
#include "meshtools/silhouettes/krsilhouettecurve.h"

namespace RotConfSpace {

struct krRailTolerances {
  double spike = 0;       // where a rail turns back within this width it is cut short
  double join = 0;        // borders this near to each other belong together
  double gapFactor = 10;  // a gap costs this many times its width, a way along a border its length
};

struct krImpellerSilhouetteAnalyzer {
  using Space = cadcam::krTCylCoordSpace<double>;
  using Curves = std::vector<krSilhouetteCurve>;

  // Each border as one closed curve.
  static Curves ExtractBoundaryLoops(const cadcam::krOpenMesh& mesh);

  struct ClassifiedCurves {
    Curves first, second;  // along the contours
    Curves others;         // but for those from a curve of the first contour to one of the second
  };
  // Cuts the borders at their corners and where others end at them. Seams between patches of one surface are
  // left out, and if asked those where surfaces meet at an angle. A curve belongs to the contour that it
  // keeps closer to, if it runs at less than the angle, in radians, to it.
  static ClassifiedCurves ClassifySilhouetteCurves(const cadcam::krOpenMesh& mesh, const Space& space,
                                                   const krContour& first, const krContour& second,
                                                   double tolerance, double maxAngle,
                                                   bool leavesOutSharpSeams = false);

  // Joins the two nearest open ends, or closes a curve. Where they are no nearer than the tolerance, others
  // must lead from one to the other with no wider gaps; those are used up. Pieces hardly longer than the
  // tolerance close only if they go on nowhere. False if nothing could be joined.
  static bool JoinNearestEnds(Curves& curves, Curves& others, double tolerance, double gapFactor);
  // Takes out the points at which the curve turns back within the tolerance. The half-edges stay.
  static void RemoveSpikes(krSilhouetteCurve& curve, double tolerance);

  // The longest curve along each contour; empty where there is none. Closed ones start at the lowest t.
  struct Rails {
    krSilhouetteCurve first, second;
    // On another curve along the second contour that is more than a quarter as long: of a blade that runs
    // into this one, or the other flank of a blade without edges.
    std::optional<cadcam::krTPoint3d<double>> others{};
  };
  static Rails FindRails(const cadcam::krOpenMesh& mesh, const Space& space, const krContour& first,
                         const krContour& second, const krRailTolerances& tolerances,
                         bool leavesOutSharpSeams = false);

  // The rails along which the side of a tool cuts a blade. Surfaces that close the blade at its top or its
  // trailing edge are left out; the others are what the tool cuts.
  struct SwarfRails {
    cadcam::kr3dPolyLine<double> lower, upper;
    meshtools::krMeshes surfaces;
    std::optional<cadcam::krTPoint3d<double>> others{};  // as above
  };
  static SwarfRails FindSwarfRails(const meshtools::krMeshes& blade, const Space& space,
                                   const krContour& floor, const krContour& top, const krContour& trail,
                                   const krRailTolerances& tolerances);
};

}  // namespace RotConfSpace
