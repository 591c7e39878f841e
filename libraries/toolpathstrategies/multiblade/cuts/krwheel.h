// What is known of a wheel: its axis, its surfaces and their profiles, and what tools keep off, clamps
// included. What is found out about it later has its place here, too.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "collision/checking/colloptmesh.h"
#include "collision/collmap/krobstacles.h"
#include "collision/collmap/krvirtualrotator.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/cuts/krsectors.h"

class krImpellerOffsetAndClearanceParams;
struct kr5axImpellerGeos;

namespace RotConfSpace {

struct krRange {
  double min = 0, max = 0;
};

struct krWheel {
  using Meshes = meshtools::krMeshes;
  using CollMesh = misc::krAutoPointer<cc::CollOptMesh>;
  using Contour = misc::krAutoPointer<krContour>;

  // What FindWheel finds.

  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;  // about the wheel's axis
  misc::krAutoPointer<collMap::krVirtualRotator> rotator;

  // As they were given, but with equal sectors where those were meshed a little differently, and led on to
  // the hub where they came without their fillets. With fillets that came with the shroud. Where fillets were
  // found among them, without these.
  Meshes blades;
  Meshes fillets;                 // with those of the hub
  bool hasOwnFillets = false;     // as the host gave them; found ones belong to the blades
  bool hasJoinedFillets = false;  // given ones became a part of the blades
  Meshes bladeExtensions;         // continue blades that have no fillets into the hub
  Meshes bladeLids;  // the faces that blades lack at their tips and ends; tools keep off them, too
  // The surfaces of each blade in rising angle, where something needs them. With their fillets, but without
  // them if one fillet belongs to several blades.
  std::vector<Meshes> separateBlades, bladesWithFillets;

  Meshes hub;  // without the fillets that came with it
  // What stands out of the hub beside its profile: a boss or a shaft before the blades, a flange behind them.
  Meshes collars;
  double highestRim = 0;  // what stands higher out of it is no rim
  // The hub is no body of revolution, so that the whole tool has to be checked against it.
  bool checksFullToolAgainstHub = false;
  Meshes shroud;  // without the fillets that came with it; empty for open wheels

  // Profiles in the plane of radius and height. Hub and shroud run the same way; without a shroud its contour
  // is missing. The others are sides of the blades' silhouette: opposite the hub, and at the trailing edge.
  Contour hubContour, shroudContour, topContour, trailContour;
  // The shroud's, or else that of the blades' tips.
  const Contour& GetTips() const { return shroudContour ? shroudContour : topContour; }
  cadcam::kr2dPolyLine<double> bladeSilhouette;  // closed, fillets included
  // How far its points lie to the right of hub and shroud; without a shroud, of the blades' tips.
  krRange hubDistance, shroudDistance;
  // The distance to the edges of the blades; missing when none were found.
  misc::krAutoPointer<cadcam::kr3dDistCalcPolyLineOpt> bladeEdges;

  // What tools keep off; PrepareWheel adds it. The first three tell which sectors are equal.
  enum SurfaceKind : uint32_t {
    Blades,
    BladeExtensions,
    Fillets,
    Stock,  // changes from layer to layer: only these know it
    CheckSurfaces,
    Check2Surfaces,
    Collars,
    Hub,   // tools touch it, but no collar: the mesh of the hub has the collars in it, too
    Rims,  // what else stands out of its contour: tools pass over that
    NumberOfKinds
  };
  // Those that stand in the way like clamps. All checks of cuts and links take them from here, so that a new
  // kind needs a name above, its place here, a clearance (the compiler asks for it) and its surfaces: those
  // that hosts give come from GetGivenClamps, others from PrepareWheel. What else one from hosts needs (in
  // jobs, files and parameters) shows a search for Check2Surfaces.
  static constexpr std::array kClamps{CheckSurfaces, Check2Surfaces, Collars};
  static constexpr bool IsClamp(uint32_t kind) { return std::ranges::find(kClamps, kind) != kClamps.end(); }
  // Of the host's clamps those that the job tells to keep off.
  static std::vector<std::pair<SurfaceKind, misc::krAutoPointer<Meshes>>> GetGivenClamps(
      const kr5axImpellerGeos& surfaces, const krImpellerOffsetAndClearanceParams& offsets);

  struct CheckedSurface {
    CollMesh mesh;                // missing where the job has none
    collMap::krObstacles points;  // on the mesh, close enough for tilting the tool clear of them
    double clearance = 0;         // that the job asks for
  };
  std::array<CheckedSurface, NumberOfKinds> checkedSurfaces;  // by kind
  const CollMesh& GetMesh(SurfaceKind kind) const { return checkedSurfaces[kind].mesh; }

  struct Surface {
    SurfaceKind kind;
    const CollMesh& mesh;
    const collMap::krObstacles& points;
    double clearance;
  };
  // Those that there are, in the order of the kinds that are asked for.
  std::vector<Surface> GetSurfaces(std::span<const SurfaceKind> kinds) const;
  std::vector<Surface> GetSurfaces(std::initializer_list<SurfaceKind> kinds) const {
    return GetSurfaces(std::span(kinds.begin(), kinds.size()));
  }

  krSectors sectors;

  // Only a first layer can tell these, and the whole sectors: krImpellerMultiLayerCreator adds them then.
  double size = 0;  // the range of t where layers meet blades
  // Of jobs whose tools are to lie along the blades.
  std::vector<std::shared_ptr<const krBladeRulings>> bladeRulings;
};

}  // namespace RotConfSpace
