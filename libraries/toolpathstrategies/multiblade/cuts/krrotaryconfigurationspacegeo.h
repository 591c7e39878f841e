// The surfaces that impeller tools cut or keep off, clamps included, and the wheel's contours.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/mesh/krtmesh.h"
#include "collision/checking/colloptmesh.h"
#include "collision/collmap/krobstacles.h"
#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/cuts/krsectors.h"

class krImpellerOffsetAndClearanceParams;
struct kr5axImpellerGeos;

namespace RotConfSpace {

class krContour;

class krRotaryConfigurationSpaceGeo {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Meshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;
  using CollMesh = misc::krAutoPointer<cc::CollOptMesh>;
  using Contour = misc::krAutoPointer<krContour>;
  using CurveDistance = misc::krAutoPointer<cadcam::kr3dDistCalcPolyLineOpt>;

  const Meshes& GetBladeSurfaces() const { return bladeSurfaces_; }
  void SetBladeSurfaces(const Meshes& value) { bladeSurfaces_ = value; }
  // Run on from the blades into the hub.
  const Meshes& GetBladeExtensionSurfaces() const { return bladeExtensionSurfaces_; }
  void SetBladeExtensionSurfaces(const Meshes& value) { bladeExtensionSurfaces_ = value; }
  // The hub.
  const Meshes& GetFloorSurface() const { return floorSurface_; }
  void SetFloorSurface(const Meshes& value) { floorSurface_ = value; }
  // Empty for open wheels.
  const Meshes& GetShroudSurface() const { return shroudSurface_; }
  void SetShroudSurface(const Meshes& value) { shroudSurface_ = value; }

  // Profiles in the plane of radius and height, from the trailing to the leading edge. Without shroud its
  // contour is missing.
  const Contour& GetFloorContour() const { return floorContour_; }
  void SetFloorContour(const Contour& value) { floorContour_ = value; }
  const Contour& GetShroudContour() const { return shroudContour_; }
  void SetShroudContour(const Contour& value) { shroudContour_ = value; }

  // The range of t where layers meet blades; 0 until the first layer is made.
  double GetImpellerSize() const { return impellerSize_; }
  void SetImpellerSize(double value) { impellerSize_ = value; }

  // The distance to the edges of the blades; missing when none were found.
  const CurveDistance& GetSmartTrimCurves() const { return smartTrimCurves_; }
  void SetSmartTrimCurves(const CurveDistance& value) { smartTrimCurves_ = value; }

  // What tools keep off. The first three tell which sectors are equal.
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
  // that hosts give come from GetGivenClamps, others from krPreparedWheel::PrepareSurfaces. What else one
  // from hosts needs (in jobs, files and parameters) shows a search for Check2Surfaces.
  static constexpr std::array kClamps{CheckSurfaces, Check2Surfaces, Collars};
  static constexpr bool IsClamp(uint32_t kind) { return std::ranges::find(kClamps, kind) != kClamps.end(); }
  // Of the host's clamps those that the job tells to keep off.
  static std::vector<std::pair<SurfaceKind, misc::krAutoPointer<Meshes>>> GetGivenClamps(
      const kr5axImpellerGeos& surfaces, const krImpellerOffsetAndClearanceParams& offsets);

  struct CheckedSurface {
    CollMesh mesh;                // missing where the job has none
    collMap::krObstacles points;  // on the mesh, close enough for tilting the tool clear of them
  };
  std::array<CheckedSurface, NumberOfKinds> checkedSurfaces;  // by kind
  const CollMesh& GetMesh(SurfaceKind kind) const { return checkedSurfaces[kind].mesh; }
  const CollMesh& GetBladeSurfacesCollOpt() const { return GetMesh(Blades); }
  void SetBladeSurfacesCollOpt(const CollMesh& value) { checkedSurfaces[Blades].mesh = value; }
  const CollMesh& GetBladeExtensionSurfacesCollOpt() const { return GetMesh(BladeExtensions); }
  const CollMesh& GetCheckSurfacesCollOpt() const { return GetMesh(CheckSurfaces); }
  const CollMesh& GetCheck2SurfacesMesh() const { return GetMesh(Check2Surfaces); }

  struct Surface {
    SurfaceKind kind;
    const CollMesh& mesh;
    const collMap::krObstacles& points;
    double clearance;  // that the job asks for
  };
  // Those that there are, in the order of the kinds that are asked for.
  std::vector<Surface> GetSurfaces(std::span<const SurfaceKind> kinds,
                                   const krImpellerOffsetAndClearanceParams& offsets) const;
  std::vector<Surface> GetSurfaces(std::initializer_list<SurfaceKind> kinds,
                                   const krImpellerOffsetAndClearanceParams& offsets) const {
    return GetSurfaces(std::span(kinds.begin(), kinds.size()), offsets);
  }

  std::vector<Meshes> separateBlades, bladesWithFillets;  // in rising angle
  Meshes fillets;
  bool hasOwnFillets = false;  // as the host gave them; found ones belong to the blades
  Meshes bladeLids;            // the faces that blades lack at their tips and ends; tools keep off them, too
  // The sides of the blades' silhouette between hub and shroud: opposite the hub, and at the trailing edge.
  Contour topContour, trailContour;
  // That silhouette, fillets included.
  cadcam::kr2dPolyLine<double> bladeSilhouette;

  // Of jobs whose tools are to lie along the blades.
  std::vector<std::shared_ptr<const krBladeRulings>> bladeRulings;
  krSectors sectors;

  // The hub is no body of revolution, so that the whole tool has to be checked against it.
  bool checksFullToolAgainstHub = false;

 private:
  Meshes bladeSurfaces_;
  Meshes bladeExtensionSurfaces_;
  Meshes floorSurface_;
  Meshes shroudSurface_;
  Contour floorContour_;
  Contour shroudContour_;
  double impellerSize_ = 0;
  CurveDistance smartTrimCurves_;
};

}  // namespace RotConfSpace
