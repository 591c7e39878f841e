// The geometry that only one kind of machining reads. A host fills such a group and hands it to the job.
#pragma once

#include "cadcam/mesh/krmesharray.h"
#include "engine/job/krdynparamstore.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"
#include "shapedepot/krgeometryrole.h"

using krDynParamStores = std::vector<krDynParamStore>;  // see krParametricSurfaceLib

// Each row: the role, what stands in it, and the question whether anything does.
// clang-format off
#define KR_IMPELLER_ROLES(X)                                                                           \
  X(HubSurfaces, krMeshArray, AreHubSurfacesPresent)                                                   \
  X(BladeSurfaces, krMeshArray, AreBladeSurfacesPresent)                                               \
  X(ShroudSurfaces, krMeshArray, AreShroudSurfacesPresent)                                             \
  X(LeadingEdgeLines, krCurvArray, AreLeadingEdgeLinesPresent)                                         \
  X(SplitterEdgeLines, krCurvArray, AreSplitterEdgeLinesPresent)                                       \
  X(TrailingEdgeLines, krCurvArray, AreTrailingEdgeLinesPresent)                                       \
  X(CheckSurfaces, krMeshArray, AreCheckSurfacesPresent)                                               \
  X(Check2Surfaces, krMeshArray, AreCheck2SurfacesPresent)                                             \
  X(FilletSurfaces, krMeshArray, AreFilletSurfacesPresent)
// CheckSurfaces is a row of the impeller group as well, but each class gets a field of its own, so
// filling one group leaves the other as it was.
#define KR_SAW_MACHINING_ROLES(X)                                                                      \
  X(ModelSurfaces, krMeshArray, AreModelSurfacesPresent)                                               \
  X(TrimmingSurfaces, krMeshArray, AreTrimmingSurfacesPresent)                                         \
  X(SlottingSurfaces, krMeshArray, AreSlottingSurfacesPresent)                                         \
  X(StockSurfaces, krMeshArray, AreStockSurfacesPresent)                                               \
  X(CheckSurfaces, krMeshArray, AreCheckSurfacesPresent)
// CheckSurfaces takes a krSurfArray here, while the impeller and saw groups take a krMeshArray
// under the same name.
#define KR_OPTIC_ROLES(X)                                                                              \
  X(MainSurfaces, krSurfArray, AreMainSurfacesPresent)                                                 \
  X(SecondaryDriveSurfaces, krSurfArray, AreSecondaryDriveSurfacesPresent)                             \
  X(CheckSurfaces, krSurfArray, AreCheckSurfacesPresent)                                               \
  X(MainPointGrid, krPointList, IsMainPointGridPresent)                                                \
  X(CompensationPointGrid, krPointList, IsCompensationPointGridPresent)                                \
  X(ParametricSurfaces, krDynParamStores, AreParametricSurfacesPresent)                                \
  X(RotationalProfileCurves, krCurvArray, AreRotationalProfileCurvesPresent)                           \
  X(GuideCurves, krCurvArray, AreGuideCurvesPresent)                                                   \
  X(MorphCurves, krCurvArray, AreMorphCurvesPresent)
#define KR_ADDITIVE_ROLES(X)                                                                           \
  X(PartsMeshes, krMeshArray, ArePartsMeshesPresent)
// Unlike in the next two groups, the walls are meshes here.
#define KR_ROTARY_MACHINING_ROLES(X)                                                                   \
  X(WallSurfaces, krMeshArray, AreWallSurfacesPresent)                                                 \
  X(HubSurfaces, krMeshArray, AreHubSurfacesPresent)                                                   \
  X(ShroudSurfaces, krMeshArray, AreShroudSurfacesPresent)
#define KR_SPEED_SHAPE_ROLES(X)                                                                        \
  X(WallSurfaces, krSurfArray, AreWallSurfacesPresent)                                                 \
  X(FloorSurfaces, krSurfArray, AreFloorSurfacesPresent)                                               \
  X(SlotCurves, krCurvArray, AreSlotCurvesPresent)
#define KR_POCKET_MACHINING_CYCLE_ROLES(X)                                                             \
  X(WallSurfaces, krSurfArray, AreWallSurfacesPresent)                                                 \
  X(FloorSurfaces, krSurfArray, AreFloorSurfacesPresent)                                               \
  X(RestMachiningContainment, krCurvArray, AreRestMachiningContainmentPresent)
// clang-format on

class krImpellerGeos {
  // Each row becomes a question, a getter, a setter, a remover and a private field: HubSurfaces
  // gives AreHubSurfacesPresent, GetHubSurfaces, SetHubSurfaces, RemoveHubSurfaces and
  // roleHubSurfaces.
  KR_IMPELLER_ROLES(KR_GEOMETRY_ROLE)
};

class krSawMachiningGeos {
  KR_SAW_MACHINING_ROLES(KR_GEOMETRY_ROLE)
};

class krOpticGeos {
  // Presence only tells whether the pointer is set. A point grid set from an empty list is
  // therefore present until it is removed.
  KR_OPTIC_ROLES(KR_GEOMETRY_ROLE)
};

class krRotaryMachiningGeos {
  KR_ROTARY_MACHINING_ROLES(KR_GEOMETRY_ROLE)
};

class krSpeedShapeGeos {
  KR_SPEED_SHAPE_ROLES(KR_GEOMETRY_ROLE)
};

class krPocketMachiningCycleGeos {
  // The expansion ends in a private section, so a public member added below it needs its own
  // access label.
  KR_POCKET_MACHINING_CYCLE_ROLES(KR_GEOMETRY_ROLE)
};

// What fills a volume: the mesh of the pattern, which may be missing, and its extent.
class krAdditiveMeshInfillPattern {
 public:
  using Box = cadcam::kr3dBoundingBox<double>;
  using Mesh = krMeshArray::Mesh;

  // Shares the mesh instead of copying it. A later SetMesh swaps the pointer, so a mesh read
  // earlier stays as it was.
  krRole<Mesh> GetMesh() const { return mesh_; }
  void SetMesh(const krRole<Mesh>& mesh) {  // keeps a copy
    // The copy is needed because the caller may still hold a non-const pointer to the same mesh
    // and change it. A null pointer removes the mesh.
    mesh_ = mesh ? misc::MakeAutoPointer<const Mesh>(*mesh) : krRole<Mesh>();
  }
  const Box& GetBoundingBox() const { return box_; }
  // The box isn't derived from the mesh, and SetMesh leaves it alone, so whoever swaps the mesh
  // has to set the matching extent too.
  void SetBoundingBox(const Box& box) { box_ = box; }

 private:
  // Copying a pattern copies only this pointer, so patterns can be duplicated without duplicating
  // their meshes.
  krRole<Mesh> mesh_;
  Box box_;
};

// Holds one ordinary role, two independent lists of patterns and a list of workpieces. Patterns
// can be changed through their pointers and are therefore copied on the way in and out; workpieces
// are const and are handed out shared.
class KR_EXPORT krAdditiveGeos {
  KR_ADDITIVE_ROLES(KR_GEOMETRY_ROLE)

 public:
  // Patterns go in and come out as copies. A list may have empty pointers in it.
  using Patterns = std::vector<misc::krAutoPointer<krAdditiveMeshInfillPattern>>;
  // Counts entries, not what they hold: a list with a single empty pointer is present, whereas
  // AreWorkpiecesPresent needs a workpiece that has meshes.
  bool AreMeshInfillPatternsPresent() const { return !meshInfillPatterns_.empty(); }
  // Changing a returned pattern has no effect on the group until the list is handed back through
  // SetMeshInfillPatterns.
  Patterns GetMeshInfillPatterns() const { return Copy(meshInfillPatterns_); }
  void SetMeshInfillPatterns(const Patterns& patterns) { meshInfillPatterns_ = Copy(patterns); }
  void RemoveMeshInfillPatterns() { meshInfillPatterns_.clear(); }
  bool AreSupportMeshInfillPatternsPresent() const { return !supportMeshInfillPatterns_.empty(); }
  Patterns GetSupportMeshInfillPatterns() const { return Copy(supportMeshInfillPatterns_); }
  void SetSupportMeshInfillPatterns(const Patterns& patterns) { supportMeshInfillPatterns_ = Copy(patterns); }
  void RemoveSupportMeshInfillPatterns() { supportMeshInfillPatterns_.clear(); }

  // A workpiece without meshes isn't present: readers get an empty pointer for it. An index that isn't there
  // raises krKRShapeDepotException 2012.
  void AddWorkpiece(const krMeshArray& workpiece) { workpieces_.Add(workpiece); }
  // Counts places, including cleaned ones and those without meshes, so it is the bound for loops
  // over indexes but not the number of usable workpieces.
  size_t GetWorkpiecesCount() const { return workpieces_.Size(); }
  // False means that the place exists but has no meshes; an index past the end throws instead.
  bool AreWorkpieceToIndexPresent(size_t index) const { return GetWorkpiece(index).IsSet(); }
  bool AreWorkpiecesPresent() const;
  krRole<krMeshArray> GetWorkpiece(size_t index) const;
  std::vector<krRole<krMeshArray>> GetWorkpieces() const;
  // Only replaces an existing entry. With two workpieces, index 2 throws; AddWorkpiece is what
  // makes the list longer.
  void SetWorkpiece(const krMeshArray& workpiece, size_t index) { workpieces_.Set(workpiece, index); }
  // The new list is built completely before it is swapped in, so the old workpieces remain if
  // copying one throws.
  void SetWorkpieces(const std::vector<krMeshArray>& workpieces) { workpieces_.SetAll(workpieces); }
  void CleanWorkpiece(size_t index) { workpieces_.Empty(index); }   // keeps its place
  // Of three workpieces, removing index 0 leaves the former 1 and 2 at 0 and 1, so removing
  // several by index has to go from the highest down.
  void RemoveWorkpiece(size_t index) { workpieces_.Erase(index); }  // later ones move down
  void DeleteWorkpieces() { workpieces_.Clear(); }

 private:
  // Copying the vector alone would share the patterns themselves, and a caller could then change
  // stored ones through its own pointers.
  static Patterns Copy(const Patterns& patterns);

  Patterns meshInfillPatterns_, supportMeshInfillPatterns_;  // never changed, so copies share them
  // Read entries through GetWorkpiece: the list itself counts an array without meshes as present.
  krRoleList<krMeshArray> workpieces_;
};
