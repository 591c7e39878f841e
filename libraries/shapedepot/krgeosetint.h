// All geometry of a job. Copies cost next to nothing: they share the geometry, which is only ever replaced.
#pragma once

#include "nurbs/curves/krcurve.h"
#include "shapedepot/krgroupgeos.h"
#include "shapedepot/krresearchgeos.h"

// What a job can hold. Each row: the role, what stands in it, and the question whether anything does.
// clang-format off
// The first few are called otherwise in the engine's geometry set.
#define KR_GEOMETRY_ROLES_OF_OTHER_NAME(X)                                                                   \
  X(DriveSurfArray, krSurfArray, IsDriveSurfArrayPresent)  /* by those on NURBS surfaces */                  \
  /* Links of rotary machining keep off these, and collision control reports them: each when the */          \
  /* collision operation of its number asks for it. Turn-milling reads none. */                              \
  X(CheckSurfArray1, krMeshArray, IsCheckSurfArray1Present)                                                  \
  X(CheckSurfArray2, krMeshArray, IsCheckSurfArray2Present)                                                  \
  X(CheckSurfArray3, krMeshArray, IsCheckSurfArray3Present)                                                  \
  X(CheckSurfArray4, krMeshArray, IsCheckSurfArray4Present)                                                  \
  X(2dContainmentCurves, krCurvArray, Are2dContainmentCurvesPresent)

#define KR_GEOMETRY_ROLES_OF_EQUAL_NAME(X)                                                                   \
  /* What to cut */                                                                                          \
  X(MachiningSurfaces, krMeshArray, AreMachiningSurfacesPresent)  /* by most calculations */                 \
  X(DriveCurves, krCurvArray, AreDriveCurvesPresent)  /* to be followed */                                   \
  X(EdgeCurves, krCurvArray, AreEdgeCurvesPresent)  /* to be deburred or trimmed */                          \
  X(WallSurfaces, krMeshArray, AreWallSurfacesPresent)                                                       \
  X(WallSurfacesEx, krSurfArray, AreWallSurfacesExPresent)                                                   \
  X(FloorSurfaces, krSurfArray, AreFloorSurfacesPresent)                                                     \
  X(CeilingSurfaces, krSurfArray, AreCeilingSurfacesPresent)                                                 \
  X(ContouringSurface, krMeshArray, AreContouringSurfacePresent)                                             \
  X(SlicingDriveMesh, krMeshArray, IsSlicingDriveMeshPresent)  /* whose sections are the cuts */             \
  X(TargetSurfacesAsMesh, krMeshArray, AreTargetSurfacesAsMeshPresent)  /* onto which cuts are laid */       \
  X(TargetSurfacesAsNURBS, krSurfArray, AreTargetSurfacesAsNURBSPresent)                                     \
  /* What not to touch; turn-milling, rotary and multiblade machining read none of these */                  \
  X(CheckSurfacesForLink2Toolpaths, krMeshArray, AreCheckSurfacesForLink2ToolpathsPresent)                   \
  X(CheckSurfacesForUndercut3Plus2, krMeshArray, AreCheckSurfacesForUndercut3Plus2)                          \
  X(FixtureCurves, krCurvArray, AreFixtureCurvesPresent)                                                     \
  X(PartSupportSurfaces, krMeshArray, ArePartSupportSurfacesPresent)                                         \
  /* The material */                                                                                         \
  X(StockDefinition, krMeshArray, IsStockDefinitionPresent)  /* before cutting */                            \
  X(RestStock, krMeshArray, IsRestStockPresent)  /* left by earlier toolpaths */                             \
  X(Stock2dContainment, krCurvArray, IsStock2dContainmentPresent)  /* its outline */                         \
  X(StockAreaLimit2dContainment, krCurvArray, IsStockAreaLimit2dContainmentPresent)                          \
  /* Where to cut */                                                                                         \
  X(ContainmentCurvesForLinks, krCurvArray, AreContainmentCurvesForLinksPresent)                             \
  X(UserDefinedContainment, krCurvArray, IsUserDefinedContainmentPresent)                                    \
  X(ContainmentBodySurface, krMeshArray, AreContainmentBodySurface)                                          \
  X(OverhangArea, krCurvArray, AreOverhangAreaPresent)                                                       \
  X(FeedControlZone, krMeshArray, IsFeedControlZonePresent)  /* where the feed is another */                 \
  X(StartPoints, krPointList, AreStartPointsPresent)  /* near which cuts begin */                            \
  X(TabsPoints, krPointList, AreTabsPointsPresent)  /* where material stays to hold */                       \
  /* How to tilt the tool */                                                                                 \
  X(TiltLines, krCurvArray, AreTiltLinesPresent)                                                             \
  X(OrientationLines, krCurvArray, AreOrientationLinesPresent)                                               \
  X(TiltCurve, krCurve, IsTiltCurvePresent)                                                                  \
  X(LeadCurve, krCurve, IsLeadCurvePresent)                                                                  \
  /* Between an upper and a lower edge */                                                                    \
  X(UpperEdgeCurve, krCurve, IsUpperEdgeCurvePresent)                                                        \
  X(LowerEdgeCurve, krCurve, IsLowerEdgeCurvePresent)                                                        \
  X(SingleEdgeSurfaces, krSurfArray, IsSingleEdgeSurfacesPresent)                                            \
  X(UpperEdgeSurfaces, krSurfArray, IsUpperEdgeSurfacesPresent)                                              \
  X(LowerEdgeSurfaces, krSurfArray, IsLowerEdgeSurfacesPresent)                                              \
  /* With the side of the tool */                                                                            \
  X(SwarfMillSyncLines, krCurvArray, AreSwarfMillSyncLinesPresent)                                           \
  X(SwarfMillFloorSurfaces, krMeshArray, AreSwarfMillFloorSurfacesPresent)                                   \
  X(SwarfMillPartSurfaces, krMeshArray, AreSwarfMillPartSurfacesPresent)                                     \
  X(SwarfMillAdditionalCheckSurfacesForDegouging, krMeshArray,                                               \
    AreSwarfMillAdditionalCheckSurfacesForDegougingPresent)                                                  \
  X(SwarfMillAdditionalCheckSurfacesForRelinking, krMeshArray,                                               \
    AreSwarfMillAdditionalCheckSurfacesForRelinkingPresent)                                                  \
  X(SwarfMillAdditionalCheckSurfacesForRetracting, krMeshArray,                                              \
    AreSwarfMillAdditionalCheckSurfacesForRetractingPresent)                                                 \
  /* Holes, ports and wireframes */                                                                          \
  X(DrillPoints, krPointList, AreDrillPointsPresent)                                                         \
  X(DrillHoleLines, krCurvArray, AreDrillHoleLinesPresent)  /* the axes of the holes */                      \
  X(DrillMesh, krMeshArray, IsDrillMeshPresent)                                                              \
  X(PortMachiningSpine, krCurve, IsPortMachiningSpinePresent)  /* the middle of the port */                  \
  X(ProjectionCurves, krCurvArray, AreProjectionCurvesPresent)  /* to be laid onto the part */               \
  X(ReferenceCurve, krCurve, IsReferenceCurvePresent)                                                        \
  X(WireframeExtrudeProfileCurve, krCurve, IsWireframeExtrudeProfileCurvePresent)                            \
  X(WireframeExtrudeSweepRail, krCurve, IsWireframeExtrudeSweepRailPresent)

#define KR_GEOMETRY_ROLES(X) KR_GEOMETRY_ROLES_OF_OTHER_NAME(X) KR_GEOMETRY_ROLES_OF_EQUAL_NAME(X)

// Lists, of which each entry is a role of its own: one entry, the list, what stands in an entry, the list's class.
// No method reads FixtureSurfaces.
#define KR_GEOMETRY_LISTS(X)                                                                                 \
  X(AdditionalMachiningSurface, AdditionalMachiningSurfaces, krMeshArray, krRoleList<krMeshArray>)           \
  X(FixtureSurface, FixtureSurfaces, krMeshArray, krRoleList<krMeshArray>)                                   \
  X(PocketBossDriveCurvesGroup, PocketBossDriveCurves, krCurvArray, krPocketBossDriveCurves)

// Groups for one kind of machining. Their classes have the same names with kr in front.
#define KR_GEOMETRY_GROUPS(X)                                                                                \
  X(ImpellerGeos) X(SawMachiningGeos) X(OpticGeos) X(AdditiveGeos) X(RotaryMachiningGeos) X(ResearchGeos)    \
  X(SpeedShapeGeos) X(PocketMachiningCycleGeos)
// clang-format on

// Differs from other lists: in an empty one nothing is present and there is nothing to remove, whatever the
// index, and it counts as present as soon as it has an entry.
class krPocketBossDriveCurves : public krRoleList<krCurvArray> {
 public:
  bool IsAnyPresent() const { return Size() > 0; }
  bool IsPresent(size_t index) const { return Size() > 0 && GetAll().at(index).IsSet(); }
  krRole<krCurvArray> Get(size_t index) const { return Size() > 0 ? krRoleList::Get(index) : nullptr; }
  void Empty(size_t index) {
    if (Size() > 0) krRoleList::Empty(index);
  }
  void Erase(size_t index) {
    if (Size() > 0) krRoleList::Erase(index);
  }
};

class krGeoSetInt {
  KR_GEOMETRY_ROLES(KR_GEOMETRY_ROLE)

#define KR_GEOMETRY_MEMBER(Group) kr##Group Group;
#define KR_GEOMETRY_LIST(Entry, List, Type, Class) Class List;

 public:
  KR_GEOMETRY_LISTS(KR_GEOMETRY_LIST)
  KR_GEOMETRY_GROUPS(KR_GEOMETRY_MEMBER)
#undef KR_GEOMETRY_LIST
#undef KR_GEOMETRY_MEMBER
};
