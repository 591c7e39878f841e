// The geometry of a job in the form in which the engine and the strategies read it.
#include "nurbs/surfaces/krcurvent.h"
#include "platform/tpengine/params/kr5axparamshelper.h"
#include "shapedepot/krshapedepotint.h"

namespace {

// The strategies may change what they get: each mesh is a new object, which shares its arrays until then.
misc::krAutoPointer<cadcam::krTMesh<double>> Copy(const krRole<krMeshArray::Mesh>& mesh) {
  return mesh ? misc::MakeAutoPointer<cadcam::krTMesh<double>>(*mesh) : nullptr;
}

kr5axList<misc::krAutoPointer<kr5axAdditiveMeshInfillPattern>> CopyPatterns(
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

class Converter {
 public:
  explicit Converter(const kr5axParams& params)
      : params_(params), joinsCurves_(kr5axParamsHelper::IsTurningBased(params)) {}

  kr5axGeoSet Convert(const krGeoSetInt& geos);

 private:
  void Convert(const krMeshArray& meshes, kr5axMeshes& result);
  void Convert(const krPointList& points, kr5axPoints& result);
  void Convert(const krSurfArray& surfaces, kr5axSurfaces& result);
  void Convert(const krCurve& curve, kr5axCurve& result);
  void Convert(const krCurvArray& curves, kr5axCurves& result) { result = MakeCurves(curves, joinsCurves_); }
  void Convert(const krCurvArray& curves, kr5axLines& result);  // from end to end

  // Joining makes one curve of those that meet end to end.
  kr5axCurves MakeCurves(const krCurvArray& curves, bool joins);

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

  const kr5axParams& params_;
  bool joinsCurves_;
};

void Converter::Convert(const krMeshArray& meshes, kr5axMeshes& result) {
  result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>();
  result->reserve(meshes.Size());
  for (const auto& mesh : meshes) result->push_back(Copy(mesh));
}

void Converter::Convert(const krPointList& points, kr5axPoints& result) {
  result = misc::MakeAutoPointer<krPointList>(points);
}

void Converter::Convert(const krSurfArray&, kr5axSurfaces&) {
  throw misc::krException(0, L"Calculations can't read NURBS surfaces yet");
}

void Converter::Convert(const krCurve& curve, kr5axCurve& result) {
  result = misc::MakeAutoPointer<krCurvEnt>(curve.GetInt());
}

kr5axCurves Converter::MakeCurves(const krCurvArray& curves, bool joins) {
  krCurvArray chains = curves;
  if (joins) krCurveArrayUtils::ConcatenateCurves(chains, params_.GetCutTolerance());
  const auto result = misc::MakeAutoPointer<std::vector<kr5axCurve>>(chains.Size());
  for (size_t i = 0; i < chains.Size(); ++i) Convert(chains[i], (*result)[i]);
  return result;
}

void Converter::Convert(const krCurvArray& curves, kr5axLines& result) {
  result = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<krLineEnt>>>();
  result->reserve(curves.Size());
  for (size_t i = 0; i < curves.Size(); ++i) {
    const krCurvEnt curve(curves[i].GetInt());
    result->push_back(misc::MakeAutoPointer<krLineEnt>(curve.Evaluate(0, curve.GetStartParameter())[0],
                                                       curve.Evaluate(0, curve.GetEndParameter())[0]));
  }
}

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

kr5axResearchGeos Converter::Convert(const krResearchGeos& geos) {
  kr5axResearchGeos result;
  KR_FILL_RESEARCH(Meshes)
  KR_FILL_RESEARCH(Surfaces)
  KR_FILL_RESEARCH(Curves)
  KR_FILL_RESEARCH(Points)
  return result;
}

kr5axGeoSet Converter::Convert(const krGeoSetInt& geos) {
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
  if (geos.AreDriveCurvesPresent() && kr5axParamsHelper::IsWFB5AxisProfile(params_))
    result.DriveCurves = MakeCurves(*geos.GetDriveCurves(), true);
  return result;
}

}  // namespace

kr5axGeoSet krShapeDepotInt::Get5axGeoSet() const {
  try {
    kr5axGeoSet result = Converter(params).Convert(geoSet);
    result.OriginalToolPath = originalToolPath;
    if (originalTPOrthoList && !originalTPOrthoList->empty())
      result.OriginalTPOrthoList = originalTPOrthoList;
    return result;
  } catch (const misc::krException& failure) {
    throw krKRShapeDepotException(2000, &failure);
  }
}
