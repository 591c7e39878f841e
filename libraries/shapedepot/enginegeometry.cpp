// The geometry of a job in the form in which the engine and the strategies read it.
#include "shapedepot/krshapedepotint.h"

namespace {

// The strategies may change what they get: each mesh is a new object, which shares its arrays until then.
misc::krAutoPointer<cadcam::krTMesh<double>> Copy(const krRole<krMeshArray::Mesh>& mesh) {
  return mesh ? misc::MakeAutoPointer<cadcam::krTMesh<double>>(*mesh) : nullptr;
}

void Convert(const krMeshArray& meshes, kr5axMeshes& result) {
  result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>();
  result->reserve(meshes.Size());
  for (const auto& mesh : meshes) result->push_back(Copy(mesh));
}

void Convert(const krPointList& points, kr5axPoints& result) {
  result = misc::MakeAutoPointer<krPointList>(points);
}

[[noreturn]] void ThrowUnsupported(const wchar_t* kind) {
  throw misc::krException(0, misc::krstring(L"Calculations can't read ") + kind + L" yet");
}
void Convert(const krSurfArray&, kr5axSurfaces&) {
  ThrowUnsupported(L"NURBS surfaces");
}
void Convert(const krCurvArray&, kr5axCurves&) {
  ThrowUnsupported(L"curves");
}
void Convert(const krCurvArray&, kr5axLines&) {
  ThrowUnsupported(L"lines");
}
void Convert(const krCurve&, kr5axCurve&) {
  ThrowUnsupported(L"curves");
}

// An absent role leaves an empty pointer.
template <class Geometry, class Result>
void Fill(const krRole<Geometry>& role, Result& result) {
  if (role) Convert(*role, result);
}

// Emptied entries keep their place.
template <class Geometry, class Result>
void Fill(const std::vector<krRole<Geometry>>& list, std::vector<Result>& result) {
  result.resize(list.size());
  for (size_t i = 0; i < list.size(); ++i) Fill(list[i], result[i]);
}

#define KR_FILL(Role, Type, IsPresent) Fill(geos.Get##Role(), result.Role);

kr5axImpellerGeos Convert(const krImpellerGeos& geos) {
  kr5axImpellerGeos result;
  KR_IMPELLER_ROLES(KR_FILL)
  return result;
}

kr5axSawMachiningGeos Convert(const krSawMachiningGeos& geos) {
  kr5axSawMachiningGeos result;
  KR_SAW_MACHINING_ROLES(KR_FILL)
  return result;
}

kr5axOpticGeos Convert(const krOpticGeos& geos) {
  kr5axOpticGeos result;
  KR_OPTIC_ROLES(KR_FILL)
  return result;
}

kr5axRotaryMachiningGeos Convert(const krRotaryMachiningGeos& geos) {
  kr5axRotaryMachiningGeos result;
  KR_ROTARY_MACHINING_ROLES(KR_FILL)
  return result;
}

kr5axSpeedShapeGeos Convert(const krSpeedShapeGeos& geos) {
  kr5axSpeedShapeGeos result;
  KR_SPEED_SHAPE_ROLES(KR_FILL)
  return result;
}

kr5axPocketMachiningCycleGeos Convert(const krPocketMachiningCycleGeos& geos) {
  kr5axPocketMachiningCycleGeos result;
  KR_POCKET_MACHINING_CYCLE_ROLES(KR_FILL)
  return result;
}

kr5axList<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>> Convert(
    const krAdditiveGeos::Patterns& patterns) {
  auto result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>>>();
  for (const auto& pattern : patterns) {
    result->emplace_back();
    if (!pattern) continue;
    result->back() = misc::MakeAutoPointer<kr5axAdditiveMeshInfillPattern>();
    result->back()->Mesh = Copy(pattern->GetMesh());
    result->back()->BoundingBox = pattern->GetBoundingBox();
  }
  return result;
}

kr5axAdditiveGeos Convert(const krAdditiveGeos& geos) {
  kr5axAdditiveGeos result;
  KR_ADDITIVE_ROLES(KR_FILL)
  result.MeshInfillPatterns = Convert(geos.GetMeshInfillPatterns());
  result.SupportMeshInfillPatterns = Convert(geos.GetSupportMeshInfillPatterns());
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

kr5axResearchGeos Convert(const krResearchGeos& geos) {
  kr5axResearchGeos result;
  KR_FILL_RESEARCH(Meshes)
  KR_FILL_RESEARCH(Surfaces)
  KR_FILL_RESEARCH(Curves)
  KR_FILL_RESEARCH(Points)
  return result;
}

kr5axGeoSet Convert(const krGeoSetInt& geos) {
  kr5axGeoSet result;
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
  return result;
}

}  // namespace

kr5axGeoSet krShapeDepotInt::Get5axGeoSet() const {
  try {
    kr5axGeoSet result = Convert(geoSet);
    result.OriginalToolPath = originalToolPath;
    if (originalTPOrthoList && !originalTPOrthoList->empty())
      result.OriginalTPOrthoList = originalTPOrthoList;
    return result;
  } catch (const misc::krException& failure) {
    throw krKRShapeDepotException(2000, &failure);
  }
}
