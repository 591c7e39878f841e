// The geometry of a job in the form in which the engine and the strategies read it.
#include <algorithm>

#include "cadcam/mesh/krmeshutils.h"
#include "cadcam/mesh/trianglechecks.h"
#include "cadcam/stl/writeresearchmesh.h"
#include "misc/threads/krparallelfor.h"
#include "nurbs/surfaces/krsurfent.h"
#include "nurbs/surfaces/krtessellator.h"
#include "params/kr5axparamshelper.h"
#include "params/krmultiaxisroughingbasedtpcalcparams.h"
#include "params/krpocketmachiningcyclebasedtpcalcparams.h"
#include "params/researchswitches.h"
#include "shapedepot/krshapedepotint.h"

namespace {

using Mesh = cadcam::krTMesh<double>;
using Meshes = std::vector<misc::krAutoPointer<Mesh>>;
using Surfaces = krRole<krSurfArray>;
using PocketStep = krPocketMachiningCycleBasedTpCalcParams::SubOperation;

// The strategies may change what they get: each mesh is a new object, which shares its arrays until then.
// They rely on points that are finite (else 3514).
misc::krAutoPointer<Mesh> Copy(const krRole<Mesh>& mesh) {
  // An absent role gives an empty pointer and not an empty mesh, so callers can still tell the two
  // apart.
  if (!mesh) return {};
  // Runs before the copy is made, so a mesh with a bad point raises and never gets into the
  // result.
  std::ranges::for_each(mesh->GetPoints(), cadcam::RequireInRange<double>);
  return misc::MakeAutoPointer<Mesh>(*mesh);
}

// The result has an entry for each pattern of the job, in the same order. No patterns give an
// empty list, not an empty pointer.
kr5axList<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>> CopyPatterns(
    const krAdditiveGeos::Patterns& patterns) {
  auto result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>>>();
  for (const auto& pattern : patterns) {
    // Added before the test, so that an absent pattern leaves an empty pointer in its place and
    // the later ones keep their index.
    result->emplace_back();
    if (!pattern) continue;
    result->back() = misc::MakeAutoPointer<kr5axAdditiveMeshInfillPattern>();
    // Copy accepts a pattern without a mesh: the entry then has a bounding box but an empty mesh
    // pointer.
    result->back()->Mesh = Copy(pattern->GetMesh());
    result->back()->BoundingBox = pattern->GetBoundingBox();
  }
  return result;
}

struct MeshingOptions {
  double maximumEdgeLength = 0;  // 0: no limit
  bool hasNormals = false;
};

// Turns the roles of the job into those of the engine through overloads of Convert, which the
// compiler picks by the types of source and result. Fill stands in front of them and passes over
// absent roles, so most overloads can take their source by reference. A new kind of geometry needs
// an overload of its own; Fill and the macros then find it.
class Converter {
 public:
  // Surfaces are converted with a smaller tolerance than that of the cut: a cut tolerance of 0.036
  // gives a surface tolerance of 0.01.
  explicit Converter(const kr5axParams& params)
      : params_(params),
        joinsCurves_(kr5axParamsHelper::IsTurningBased(params)),
        surfaceTolerance_(params.GetCutTolerance() / 3.6) {}

  kr5axGeoSet Convert(const krGeoSetInt& geos);

 private:
  // Leaves out meshes without triangles, as hidden bodies and empty files give them.
  void Convert(const krMeshArray& meshes, kr5axMeshes& result);
  void Convert(const krPointList& points, kr5axPoints& result);
  void Convert(const krSurfArray& surfaces, kr5axSurfaces& result);
  void Convert(const krDynParamStores& stores, kr5axList<misc::krAutoPointer<krDynParamStore>>& result);
  void Convert(const krCurve& curve, kr5axCurve& result);
  // Curves of ordinary roles are joined only for turning based parameters. Code that needs a fixed
  // choice calls MakeCurves itself.
  void Convert(const krCurvArray& curves, kr5axCurves& result) { result = MakeCurves(curves, joinsCurves_); }
  void Convert(const krCurvArray& curves, kr5axLines& result);  // from end to end

  // Joining makes one curve of those that meet end to end.
  kr5axCurves MakeCurves(const krCurvArray& curves, bool joins);

  // A mesh for each surface, and one mesh for all. An absent role raises.
  kr5axMeshes Tessellate(const Surfaces& surfaces, const MeshingOptions& options);
  misc::krAutoPointer<Mesh> TessellateAsOne(const Surfaces& surfaces, const MeshingOptions& options);

  // Some methods machine meshes of what the host gives as NURBS surfaces.
  void TessellateForMethod(const krGeoSetInt& geos, kr5axGeoSet& result);
  void MergeDriveSurfaces(const krGeoSetInt& geos, kr5axGeoSet& result);
  void TessellatePocket(PocketStep step, bool cutsWallsAlongFloor, const Surfaces& floors,
                        const Surfaces& walls, kr5axGeoSet& result);

  // An absent role leaves an empty pointer.
  template <class Geometry, class Result>
  void Fill(const krRole<Geometry>& role, Result& result) {
    if (role) Convert(*role, result);
  }
  // Emptied entries keep their place.
  template <class Geometry, class Result>
  void Fill(const std::vector<krRole<Geometry>>& list, std::vector<Result>& result) {
    // Sizing first gives each entry a default result, which stays where the role is absent. Index
    // i thus means the same in both lists.
    result.resize(list.size());
    for (size_t i = 0; i < list.size(); ++i) Fill(list[i], result[i]);
  }

// Needs a source called geos and a target called result in scope, and the same role name in both.
// Type and IsPresent aren't used here; they take up what the role lists pass.
#define KR_FILL(Role, Type, IsPresent) Fill(geos.Get##Role(), result.Role);
// Makes the Convert overload of a group from its role list. A role added to that list is converted
// without a change here, provided that the engine's group has a member of the same name.
#define KR_CONVERT(Group, ROLES)                \
  kr5ax##Group Convert(const kr##Group& geos) { \
    kr5ax##Group result;                        \
    ROLES(KR_FILL)                              \
    return result;                              \
  }
  KR_CONVERT(ImpellerGeos, KR_IMPELLER_ROLES)
  KR_CONVERT(SawMachiningGeos, KR_SAW_MACHINING_ROLES)
  KR_CONVERT(OpticGeos, KR_OPTIC_ROLES)
  KR_CONVERT(RotaryMachiningGeos, KR_ROTARY_MACHINING_ROLES)
  KR_CONVERT(SpeedShapeGeos, KR_SPEED_SHAPE_ROLES)
  KR_CONVERT(PocketMachiningCycleGeos, KR_POCKET_MACHINING_CYCLE_ROLES)
  kr5axAdditiveGeos Convert(const krAdditiveGeos& geos);
  kr5axResearchGeos Convert(const krResearchGeos& geos);

  // Held by reference, so the parameters must outlive the converter.
  const kr5axParams& params_;
  bool joinsCurves_;
  double surfaceTolerance_;
};

// The result can be shorter than the source, so positions don't match: of three meshes with the
// second one lacking triangles, the third ends up at index 1. If nothing is left, the result is an
// empty list, not an empty pointer.
void Converter::Convert(const krMeshArray& meshes, kr5axMeshes& result) {
  result = misc::MakeAutoPointer<Meshes>();
  result->reserve(meshes.Size());
  for (const auto& mesh : meshes) {
    if (!mesh->GetTriangles().empty()) result->push_back(Copy(mesh));
  }
}

void Converter::Convert(const krPointList& points, kr5axPoints& result) {
  result = misc::MakeAutoPointer<krPointList>(points);
}

void Converter::Convert(const krSurfArray& surfaces, kr5axSurfaces& result) {
  // All slots exist before the loop starts. Each pass writes its own slot only, so the threads
  // need no lock for the list and the surfaces keep their order.
  result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<krSurfEnt>>>(surfaces.Size());
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(surfaces.Size()), [&](int32_t i) {
    krSurfaceInt surface = surfaces.GetInt().GetAt(i);  // the job's own stays as it is
    // Must come before the next step, which builds the engine's surface from this changed copy.
    surface.PolygonizeTrimLoops(params_.GetTrimLoopSurfPolygonTolerace());
    (*result)[i] = misc::MakeAutoPointer<krSurfEnt>(surface, surfaceTolerance_);
  });
}

void Converter::Convert(const krDynParamStores& stores,
                        kr5axList<misc::krAutoPointer<krDynParamStore>>& result) {
  result = misc::MakeAutoPointer<krDynParamStore::Stores>();
  for (const krDynParamStore& store : stores)
    result->push_back(misc::MakeAutoPointer<krDynParamStore>(store));
}

void Converter::Convert(const krCurve& curve, kr5axCurve& result) {
  result = misc::MakeAutoPointer<krCurvEnt>(curve.GetInt());
}

// Works on a copy, since the source is const and ConcatenateCurves changes the array it gets.
kr5axCurves Converter::MakeCurves(const krCurvArray& curves, bool joins) {
  krCurvArray chains = curves;
  if (joins) krCurveArrayUtils::ConcatenateCurves(chains, params_.GetCutTolerance());
  // The size is read after joining, which can lower it: three curves of which two meet give two
  // entries.
  const auto result = misc::MakeAutoPointer<std::vector<kr5axCurve>>(chains.Size());
  for (size_t i = 0; i < chains.Size(); ++i) Convert(chains[i], (*result)[i]);
  return result;
}

// Each curve becomes a straight line from its start to its end, in that direction; its shape in
// between is lost. An index means the same in both lists.
void Converter::Convert(const krCurvArray& curves, kr5axLines& result) {
  result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<krLineEnt>>>();
  result->reserve(curves.Size());
  for (size_t i = 0; i < curves.Size(); ++i) {
    const krCurvEnt curve(curves[i].GetInt());
    result->push_back(misc::MakeAutoPointer<krLineEnt>(curve.Evaluate(0, curve.GetStartParameter())[0],
                                                       curve.Evaluate(0, curve.GetEndParameter())[0]));
  }
}

// Patterns and workpieces get lines of their own beside the role list. Patterns can't go through
// Fill, as each carries a bounding box along with its mesh.
kr5axAdditiveGeos Converter::Convert(const krAdditiveGeos& geos) {
  kr5axAdditiveGeos result;
  KR_ADDITIVE_ROLES(KR_FILL)
  result.MeshInfillPatterns = CopyPatterns(geos.GetMeshInfillPatterns());
  result.SupportMeshInfillPatterns = CopyPatterns(geos.GetSupportMeshInfillPatterns());
  Fill(geos.GetWorkpieces(), result.Workpieces);
  return result;
}

// Records without geometry are left out.
#define KR_FILL_RESEARCH(Kind)                                          \
  const auto array##Kind = geos.GetResearch##Kind##Array();             \
  for (size_t i = 0; i < array##Kind->Size(); ++i) {                    \
    const auto record = array##Kind->GetResearch##Kind(i);              \
    if (!record->Are##Kind##Present()) continue;                        \
    Convert(*record->Get##Kind(), result.Kind.emplace_back().Geometry); \
    result.Kind.back().Name = record->GetName();                        \
  }

// As records can be skipped, a position here doesn't match the one in the job; the name tells
// which record it is. A record whose meshes all lack triangles is still kept, with its name and an
// empty list.
kr5axResearchGeos Converter::Convert(const krResearchGeos& geos) {
  kr5axResearchGeos result;
  KR_FILL_RESEARCH(Meshes)
  KR_FILL_RESEARCH(Surfaces)
  KR_FILL_RESEARCH(Curves)
  KR_FILL_RESEARCH(Points)
  return result;
}

// Fills the result role by role, then corrects single roles. The corrections for profile curves
// and for the stock look at what has been filled, or replace it, so they must follow the macros.
kr5axGeoSet Converter::Convert(const krGeoSetInt& geos) {
  kr5axGeoSet result;
  // These roles have other names in the engine, so KR_FILL can't pair them. Check surfaces count
  // from 1 in the job and from 0 in the engine: CheckSurfArray4 goes to index 3.
  Fill(geos.GetDriveSurfArray(), result.DriveSurfaces);
  Fill(geos.GetCheckSurfArray1(), result.CheckSurfaces[0]);
  Fill(geos.GetCheckSurfArray2(), result.CheckSurfaces[1]);
  Fill(geos.GetCheckSurfArray3(), result.CheckSurfaces[2]);
  Fill(geos.GetCheckSurfArray4(), result.CheckSurfaces[3]);
  Fill(geos.Get2dContainmentCurves(), result.ContainmentCurves2d);
  KR_GEOMETRY_ROLES_OF_EQUAL_NAME(KR_FILL)
#define KR_FILL_LIST(Entry, List, Type, Class) Fill(geos.List.GetAll(), result.List);
  KR_GEOMETRY_LISTS(KR_FILL_LIST)
#define KR_FILL_GROUP(Group) result.Group = Convert(geos.Group);
  KR_GEOMETRY_GROUPS(KR_FILL_GROUP)
  if (geos.AreDriveCurvesPresent() && kr5axParamsHelper::IsWFB5AxisProfile(params_))
    result.DriveCurves = MakeCurves(*geos.GetDriveCurves(), true);
  // A stock that has lost all its triangles isn't the same as none: the strategies must tell the user.
  if (const auto stock = geos.GetStockDefinition();
      stock && stock->Size() > 0 && result.StockDefinition->empty())
    result.StockDefinition->push_back(Copy(*stock->begin()));
  // Must stay last: it replaces roles filled above, such as MachiningSurfaces and DriveCurves, and
  // would itself be overwritten if it ran earlier.
  TessellateForMethod(geos, result);
  return result;
}

kr5axMeshes Converter::Tessellate(const Surfaces& surfaces, const MeshingOptions& options) {
  krTessellator::TessellationParams limits;
  limits.SetMaximumEdgeLengthFlg(true);
  limits.SetMaximumEdgeLength(options.maximumEdgeLength);
  krTessellator tessellator;
  tessellator.SetTesselationParams(limits);
  tessellator.SetPopulateVertexNormals(options.hasNormals);
  kr5axMeshes meshes;
  // Going through Convert checks the points and drops meshes without triangles, so there can be
  // fewer meshes than surfaces.
  Convert(*tessellator.GetTessellationFromSurfArray(*surfaces, surfaceTolerance_, params_.GetUnits()),
          meshes);
  return meshes;
}

misc::krAutoPointer<Mesh> Converter::TessellateAsOne(const Surfaces& surfaces,
                                                     const MeshingOptions& options) {
  // The pointer returned is set even when the surfaces give no triangles, so callers can use the
  // mesh without a test.
  auto whole = misc::MakeAutoPointer<Mesh>(params_.GetUnits());
  cadcam::krMeshUtils::MergeMeshes(*whole, *Tessellate(surfaces, options));
  return whole;
}

// The first test that holds decides, so their order matters. A method that none of them matches
// keeps the geometry as it was filled.
void Converter::TessellateForMethod(const krGeoSetInt& geos, kr5axGeoSet& result) {
  using CutType = kr5axParams::cutType;
  using MultiaxisRoughing = krMultiaxisRoughingBasedTpCalcParams;
  const CutType cutType = params_.GetCurCutType();
  const krTpCalcMethodsParams& methods = params_.GetTpCalculationMethodsParams();
  if (kr5axParamsHelper::IsTMBConstantZ(params_)) {
    // With the switch off, the machining surfaces of the job stay. With it on, meshes of the drive
    // surfaces replace them, or an empty pointer if there are none, because Tessellate would raise
    // on the absent role.
    if (research::kUseNurbsSlicing.Get(params_))
      result.MachiningSurfaces =
          geos.IsDriveSurfArrayPresent() ? Tessellate(geos.GetDriveSurfArray(), {}) : kr5axMeshes();
  } else if (kr5axParamsHelper::IsSurfaceBased(params_)) {
    if (params_.GetStepOverType() == kr5axParams::StepOverType::SoExact &&
        (cutType == CutType::CutBetweenCurves || cutType == CutType::CutParallelCurves))
      MergeDriveSurfaces(geos, result);
  } else if (kr5axParamsHelper::IsPocketMachiningCycleBased(params_)) {
    const krPocketMachiningCycleGeos& pocket = geos.PocketMachiningCycleGeos;
    const PocketStep step = methods.GetPocketMachiningCycleTpCalcParams().GetSubOperation();
    misc::krstring pattern = research::kPocketPattern.Get(params_);
    // Makes the comparison ignore case, so that "Parallel" counts as well. Any other text means
    // that walls aren't cut along the floor.
    pattern.ToLower();
    TessellatePocket(step, pattern == L"parallel", pocket.GetFloorSurfaces(), pocket.GetWallSurfaces(),
                     result);
    // The containment of the pocket group replaces the one filled from the general role of the
    // job.
    if (step == PocketStep::PmsoRestmachining)
      result.UserDefinedContainment = MakeCurves(*pocket.GetRestMachiningContainment(), joinsCurves_);
  } else if (kr5axParamsHelper::IsPocketMachiningMAXMCycleBased(params_)) {
    // The step is the distance of the machining type from floor finishing: floor finishing gives
    // 0, the next value 1. This holds only while both enumerations run in the same order.
    const MultiaxisRoughing& roughing = methods.GetMultiaxisRoughingBasedTpCalcParams();
    // The machining types that follow floor finishing, and the last pattern, have no names.
    const auto step = PocketStep(static_cast<int>(roughing.GetMachiningType()) -
                                 static_cast<int>(MultiaxisRoughing::MachiningType::MrbMtFloorFinishing));
    if (step == PocketStep::PmsoRestmachining)
      throw misc::krException(0, L"krShapeDepotInt::Get5axGeoSet: Unavailable rest machining functionality");
    // Here floors and walls come from the general roles, not from the pocket group, and the walls
    // from WallSurfacesEx, not WallSurfaces.
    TessellatePocket(step, static_cast<int>(roughing.GetPattern()) == 4, geos.GetFloorSurfaces(),
                     geos.GetWallSurfacesEx(), result);
  }
}

void Converter::MergeDriveSurfaces(const krGeoSetInt& geos, kr5axGeoSet& result) {
  // Either switch lifts the limit on edges. With both off, a step-over of 0.5 gives a maximum edge
  // length of 8.
  const bool limitsEdges =
      research::kMinRemeshLength.Get(params_) == 0 && !research::kSmallStepOver.Get(params_);
  const auto mesh = TessellateAsOne(
      geos.GetDriveSurfArray(), {.maximumEdgeLength = limitsEdges ? 16 * params_.GetMaxStepoverDistance() : 0,
                                 .hasNormals = research::kPopulateVertexNormals.Get(params_)});
  const misc::krstring file = research::kOutFile.Get(params_);
  if (!file.IsEmpty()) cadcam::WriteResearchMesh(file, *mesh);
  result.MachiningSurfaces = misc::MakeAutoPointer<Meshes>(1, mesh);

  // Both branches replace the drive curves of the job. Parallel cuts take the edge curves
  // unjoined, even for turning. Cuts between curves take two, the upper at index 0 and the lower
  // at index 1.
  if (params_.GetCurCutType() == kr5axParams::cutType::CutParallelCurves) {
    result.DriveCurves = MakeCurves(*geos.GetEdgeCurves(), false);
  } else {
    result.DriveCurves = misc::MakeAutoPointer<std::vector<kr5axCurve>>(2);
    Convert(*geos.GetUpperEdgeCurve(), result.DriveCurves->at(0));
    Convert(*geos.GetLowerEdgeCurve(), result.DriveCurves->at(1));
  }
}

// The floor step gives the floors and the wall step the walls. Other steps up to rest machining
// give two meshes, floors first.
void Converter::TessellatePocket(PocketStep step, bool cutsWallsAlongFloor, const Surfaces& floors,
                                 const Surfaces& walls, kr5axGeoSet& result) {
  const auto tessellate = [&](const Surfaces& surfaces) {
    return TessellateAsOne(surfaces, {.maximumEdgeLength = params_.GetMaxStepoverDistance()});
  };
  result.MachiningSurfaces = misc::MakeAutoPointer<Meshes>();
  // Relies on the order of the enumeration. Later steps get an empty list, which also displaces
  // the machining surfaces filled before.
  if (step > PocketStep::PmsoRestmachining) return;
  if (step != PocketStep::PmsoWall) result.MachiningSurfaces->push_back(tessellate(floors));
  if (step != PocketStep::PmsoFloor) result.MachiningSurfaces->push_back(tessellate(walls));
  // The floors are needed as well when walls are cut along them. They go into WallSurfaces, so
  // MachiningSurfaces still holds nothing but walls.
  if (step == PocketStep::PmsoWall && cutsWallsAlongFloor)
    result.WallSurfaces = misc::MakeAutoPointer<Meshes>(1, tessellate(floors));
}

}  // namespace

kr5axGeoSet krShapeDepotInt::Get5axGeoSet() const {
  try {
    kr5axGeoSet result = Converter(params).Convert(geoSet);
    result.OriginalToolPath = originalToolPath;
    // An empty list is passed over, so the result looks the same as for a job without one.
    if (originalTPOrthoList && !originalTPOrthoList->empty())
      result.OriginalTPOrthoList = originalTPOrthoList;
    return result;
  } catch (const misc::krException& failure) {
    // Carries the first failure along as the cause. Exceptions of other types, such as
    // std::bad_alloc, pass through unchanged.
    throw krKRShapeDepotException(2000, &failure);
  }
}
