// The geometry of one calculation, as the engine and the strategies read it. The facade fills a new set from
// the job each time.
//
// A member that the job doesn't have is an empty pointer. Copies of a set share the lists.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krangles.h"
#include "mathdef/krtpoint.h"
#include "misc/krstring.h"

class krCurvEnt;
class krDynParamStore;
class krLineEnt;
class krSurfEnt;
namespace cadcam {
class krToolPath;
}

template <class T>
using kr5axList = misc::krAutoPointer<std::vector<T>>;
using kr5axMeshes = kr5axList<misc::krAutoPointer<cadcam::krTMesh<double>>>;
using kr5axSurfaces = kr5axList<misc::krAutoPointer<krSurfEnt>>;
using kr5axCurve = misc::krAutoPointer<krCurvEnt>;
using kr5axCurves = kr5axList<kr5axCurve>;
using kr5axLines = kr5axList<misc::krAutoPointer<krLineEnt>>;
using kr5axPoints = kr5axList<cadcam::krTPoint3d<double>>;

struct kr5axImpellerGeos {
  kr5axMeshes BladeSurfaces, HubSurfaces, ShroudSurfaces;
  kr5axLines LeadingEdgeLines, SplitterEdgeLines, TrailingEdgeLines;
  kr5axMeshes CheckSurfaces, Check2Surfaces, FilletSurfaces;
};

struct kr5axSawMachiningGeos {
  kr5axMeshes ModelSurfaces, TrimmingSurfaces, SlottingSurfaces, StockSurfaces, CheckSurfaces;
};

struct kr5axOpticGeos {
  kr5axSurfaces MainSurfaces, SecondaryDriveSurfaces, CheckSurfaces;
  kr5axPoints MainPointGrid, CompensationPointGrid;
  kr5axList<misc::krAutoPointer<krDynParamStore>> ParametricSurfaces;
  kr5axCurves RotationalProfileCurves, GuideCurves, MorphCurves;
};

struct kr5axAdditiveMeshInfillPattern {
  misc::krAutoPointer<cadcam::krTMesh<double>> Mesh;
  cadcam::kr3dBoundingBox<double> BoundingBox;
};

struct kr5axAdditiveGeos {
  kr5axMeshes PartsMeshes;
  // Entries may be empty: they keep the places of the others.
  kr5axList<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>> MeshInfillPatterns,
      SupportMeshInfillPatterns;
  std::vector<kr5axMeshes> Workpieces;
};

struct kr5axRotaryMachiningGeos {
  kr5axMeshes WallSurfaces, HubSurfaces, ShroudSurfaces;
};

// Geometry that a research project finds by name.
template <class Content>
struct kr5axResearchGeo {
  Content Geometry;
  misc::krstring Name;
};

struct kr5axResearchGeos {
  std::vector<kr5axResearchGeo<kr5axMeshes>> Meshes;
  std::vector<kr5axResearchGeo<kr5axSurfaces>> Surfaces;
  std::vector<kr5axResearchGeo<kr5axCurves>> Curves;
  std::vector<kr5axResearchGeo<kr5axPoints>> Points;
};

struct kr5axSpeedShapeGeos {
  kr5axSurfaces WallSurfaces, FloorSurfaces;
  kr5axCurves SlotCurves;
};

struct kr5axPocketMachiningCycleGeos {
  kr5axSurfaces WallSurfaces, FloorSurfaces;
  kr5axCurves RestMachiningContainment;
};

struct kr5axGeoSet {
  kr5axMeshes MachiningSurfaces;  // the main meshes of most calculations
  std::vector<kr5axMeshes> AdditionalMachiningSurfaces;
  kr5axSurfaces DriveSurfaces;
  kr5axCurves DriveCurves;  // the main curves
  kr5axMeshes SlicingDriveMesh;

  // What must not be touched.
  std::array<kr5axMeshes, 4> CheckSurfaces;
  kr5axMeshes CheckSurfacesForLink2Toolpaths, CheckSurfacesForUndercut3Plus2;
  std::vector<kr5axMeshes> FixtureSurfaces;
  kr5axCurves FixtureCurves;
  kr5axMeshes PartSupportSurfaces;

  // The material before and after.
  kr5axMeshes StockDefinition, RestStock;
  kr5axCurves Stock2dContainment, StockAreaLimit2dContainment;
  kr5axMeshes TargetSurfacesAsMesh;
  kr5axSurfaces TargetSurfacesAsNURBS;

  // Where to cut.
  kr5axCurves ContainmentCurves2d, ContainmentCurvesForLinks, UserDefinedContainment;
  kr5axMeshes ContainmentBodySurface, ContouringSurface, FeedControlZone;
  kr5axCurves OverhangArea;
  std::vector<kr5axCurves> PocketBossDriveCurves;
  kr5axPoints StartPoints, TabsPoints;

  // How to tilt the tool.
  kr5axLines TiltLines, OrientationLines;
  kr5axCurve TiltCurve, LeadCurve;

  // Drilling, ports, engraving and wires.
  kr5axLines DrillHoleLines;
  kr5axPoints DrillPoints;
  kr5axMeshes DrillMesh;
  kr5axCurve PortMachiningSpine, ReferenceCurve;
  kr5axCurves ProjectionCurves;
  kr5axCurve WireframeExtrudeProfileCurve, WireframeExtrudeSweepRail;

  // Edges, walls and floors.
  kr5axCurves EdgeCurves;
  kr5axCurve UpperEdgeCurve, LowerEdgeCurve;
  kr5axSurfaces SingleEdgeSurfaces, UpperEdgeSurfaces, LowerEdgeSurfaces;
  kr5axMeshes WallSurfaces;
  kr5axSurfaces WallSurfacesEx, FloorSurfaces, CeilingSurfaces;
  kr5axLines SwarfMillSyncLines;
  kr5axMeshes SwarfMillFloorSurfaces, SwarfMillPartSurfaces;
  kr5axMeshes SwarfMillAdditionalCheckSurfacesForDegouging, SwarfMillAdditionalCheckSurfacesForRelinking,
      SwarfMillAdditionalCheckSurfacesForRetracting;

  // A toolpath of the host that is to be worked on, and tool directions along it.
  misc::krAutoPointer<cadcam::krToolPath> OriginalToolPath;
  misc::krAutoPointer<std::map<double, cadcam::krTPoint3d<double>, mathdef::krLess<double>>>
      OriginalTPOrthoList;

  kr5axImpellerGeos ImpellerGeos;
  kr5axSawMachiningGeos SawMachiningGeos;
  kr5axOpticGeos OpticGeos;
  kr5axAdditiveGeos AdditiveGeos;
  kr5axRotaryMachiningGeos RotaryMachiningGeos;
  kr5axResearchGeos ResearchGeos;
  kr5axSpeedShapeGeos SpeedShapeGeos;
  kr5axPocketMachiningCycleGeos PocketMachiningCycleGeos;
};

// Whether any mesh of the list has a triangle.
KR_EXPORT bool HasNonEmptyGeometry(const kr5axMeshes& meshes);
