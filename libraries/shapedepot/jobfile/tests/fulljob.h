// A job that holds something in every role, group and list, each time something else: what stands in a role
// is made from a number that is computed from the role's name.
#pragma once

#include <string_view>

#include "cadcam/tools/krmills.h"
#include "shapedepot/krshapedepotint.h"

namespace test {

// For jobs in files no name has the same number as another.
inline int GetNumber(std::string_view role) {
  uint32_t number = 0;
  // For "ab" this gives 97 and then 97 * 31 + 98 = 3105, so the result is 3106. The number stays
  // below 9973 after each step, so the product can't overflow, and the cast keeps characters above
  // 127 from counting as negative.
  for (const char c : role) number = (number * 31 + static_cast<unsigned char>(c)) % 9973;
  // The result lies between 1 and 9973. A 0 would collapse the triangle, curve or surface made
  // from it.
  return static_cast<int>(number) + 1;
}

// One triangle that has the number as its length in x and once more in the vector stored with it.
inline cadcam::krTMesh<double> MakeMesh(double number, measures::krUnitsFactory::Units units) {
  return cadcam::krTMesh<double>(cadcam::krContainerMesh<double>({{0, 0, 0}, {number, 0, 0}, {0, 1, 0}},
                                                                 {{0, 1, 2, {0, 0, number}}}, units));
}

// The constructor fills everything, and nothing depends on time or chance, so two jobs in the same
// units have the same content. Tests rely on this when they compare an opened job with a new one.
class FullJob : public krShapeDepot {
 public:
  explicit FullJob(Units units) : krShapeDepot(units) {
    FillRoles();
    FillGroups();
    FillLists();
    FillRest();
  }
  using krShapeDepot::GetInt;

 private:
  // MakeFor chooses among the Make overloads by the type of the geometry it passes, so a role with
  // a new type needs another overload here.
  void Make(double number, krMeshArray& meshes) const { meshes.AddMesh(MakeMesh(number, GetUnits())); }
  void Make(double number, krPointList& points) const { points = {{number, 0, 0}}; }
  void Make(double number, krCurvArray& curves) const { curves.AddCurve(MakeCurve(number)); }
  void Make(double number, krSurfArray& surfaces) const {
    cadcam::kr2dControlMatrix net(2, 2);
    // For the number 5 the corners are (0, 0), (0, 1), (5, 0) and (5, 1), all at z = 0 and with 1
    // as the fourth component.
    for (size_t i = 0; i < 2; ++i)
      for (size_t j = 0; j < 2; ++j) net[i][j] = {number * double(i), double(j), 0, 1};
    cadcam::krUVKnotVectors knots(4, 4);
    for (size_t i = 0; i < 4; ++i) {
      // The integer division i / 2 gives the knots 0, 0, 1, 1, which is what two control points of
      // degree 1 need in each direction.
      knots.SetUKnot(i, double(i / 2));
      knots.SetVKnot(i, double(i / 2));
    }
    surfaces.AddSurface(krSurface(net, 1, 1, knots));
  }
  void Make(double number, krDynParamStores& stores) const {
    krDynParamDescriptor descriptor(L"Lens");
    descriptor.AddDouble(L"Radius", 0, number);
    stores = {krDynParamStore(descriptor)};
  }
  static krCurve MakeCurve(double number) {
    // A straight line from the origin to (number, 0, 0), with two weights of 1, degree 1 and the
    // knots 0, 0, 1, 1.
    return krCurve({{0, 0, 0}, {number, 0, 0}}, {1, 1}, 1, {0, 0, 1, 1});
  }
  template <class Geometry>
  Geometry MakeFor(std::string_view role) const {
    const int number = GetNumber(role);
    // Curves go straight to MakeCurve, as no Make overload takes a krCurve.
    if constexpr (std::is_same_v<Geometry, krCurve>) {
      return MakeCurve(number);
    } else {
      Geometry geometry;
      Make(number, geometry);
      return geometry;
    }
  }

// Expanded by the lists of roles, so owner and prefix must be in scope wherever such a list is
// used. The prefix keeps roles with the same name in different groups apart, since GetNumber sees
// "OpticGeos." before the name.
#define KR_FILL(Role, Type, IsPresent) owner.Set##Role(MakeFor<Type>(prefix + #Role));
// Fills the group's object under the name owner, which KR_FILL expects, and then hands it back to
// the job. The braces allow owner and prefix to be declared anew for each group.
#define KR_FILL_GROUP(Group, ROLES)        \
  {                                        \
    kr##Group owner = Get##Group();        \
    const std::string prefix = #Group "."; \
    ROLES(KR_FILL)                         \
    Set##Group(owner);                     \
  }
  void FillRoles() {
    // Here the job itself is the owner, and the empty prefix leaves only the role's name to
    // compute the number from.
    krShapeDepot& owner = *this;
    const std::string prefix;
    KR_GEOMETRY_ROLES(KR_FILL)
  }
  void FillGroups() {
    KR_FILL_GROUP(ImpellerGeos, KR_IMPELLER_ROLES)
    KR_FILL_GROUP(SawMachiningGeos, KR_SAW_MACHINING_ROLES)
    KR_FILL_GROUP(OpticGeos, KR_OPTIC_ROLES)
    KR_FILL_GROUP(AdditiveGeos, KR_ADDITIVE_ROLES)
    KR_FILL_GROUP(RotaryMachiningGeos, KR_ROTARY_MACHINING_ROLES)
    KR_FILL_GROUP(SpeedShapeGeos, KR_SPEED_SHAPE_ROLES)
    KR_FILL_GROUP(PocketMachiningCycleGeos, KR_POCKET_MACHINING_CYCLE_ROLES)
  }
#undef KR_FILL
#undef KR_FILL_GROUP

  // Three entries, of which the middle one was emptied.
  void FillLists() {
// The lists pass other arguments than the roles, so the macro is defined anew. The digits 1 and 3
// after the entry's name give the outer entries different numbers.
#define KR_FILL(Entry, List, Type, Class)                                    \
  Set##List({MakeFor<Type>(#Entry "1"), Type(), MakeFor<Type>(#Entry "3")}); \
  Remove##Entry(1);
    KR_GEOMETRY_LISTS(KR_FILL)
#undef KR_FILL
    krAdditiveGeos additive = GetAdditiveGeos();
    additive.SetWorkpieces({MakeFor<krMeshArray>("Workpiece1"), {}, MakeFor<krMeshArray>("Workpiece3")});
    const auto pattern = misc::MakeAutoPointer<krAdditiveMeshInfillPattern>();
    // The pattern is handed over here before it has a mesh or box and once more below with both,
    // there beside an empty pointer.
    additive.SetSupportMeshInfillPatterns({pattern});
    pattern->SetMesh(misc::MakeAutoPointer<krMeshArray::Mesh>(MakeMesh(GetNumber("Pattern"), GetUnits())));
    pattern->SetBoundingBox({{1, 2, 3}, {4, 5, 6}});
    additive.SetMeshInfillPatterns({pattern, {}});
    SetAdditiveGeos(additive);

    krResearchGeos research;
// Adds two records of the same name, one before its geometry is set and one after. The setter is
// an argument because its name doesn't follow from the kind: for Points it is SePoints.
#define KR_FILL(Kind, Type, SetGeometry)                    \
  {                                                         \
    krResearch##Kind record;                                \
    record.SetName(L"" #Kind);                              \
    const auto array = research.GetResearch##Kind##Array(); \
    array->AddResearch##Kind(record);                       \
    record.SetGeometry(MakeFor<Type>("Research" #Kind));    \
    array->AddResearch##Kind(record);                       \
  }
    KR_FILL(Meshes, krMeshArray, SetMeshes)
    KR_FILL(Surfaces, krSurfArray, SetSurfaces)
    KR_FILL(Curves, krCurvArray, SetCurves)
    KR_FILL(Points, krPointList, SePoints)
#undef KR_FILL
    SetResearchGeos(research);
  }

  void FillRest() {
    // Gives access to the fields that are assigned directly below, next to those that have setters
    // on the job.
    krShapeDepotInt& job = GetInt();
    job.jobText1 = L"first";
    job.jobText3 = L"third";
    SetVersionInfo(L"version");
    SetSystemInfo(L"system");
    SetHardwareInfo(L"hardware");
    // A sixteenth is exact in binary, so a test can compare it for equality after a job was saved
    // and opened.
    GetMachParam().SetCutTolerance(0.0625);
    SetIsUIParamsSerialized(true);
    Get5axUIParams().AddFileName(L"C:\\parts\\blade.stl");
    FillOnTheFlyData(job.onTheFlyData);
    SetToolInfo(cadcam::krBullMill().Clone());
    // The original tool path has x = 1 and the job's own x = 2, so a mix-up of the two would
    // change the saved bytes.
    SetOriginalToolPath(MakeToolPath(1));
    SetOriginalTPOrthoList({{0.5, {0, 0, 1}}, {1.5, {0, 1, 0}}});
    SetCalcTimeMs(1234);
    SetCPUFreq(5678);
    // The record only describes a cache file; none is created here.
    job.cachingInfoOut.resize(1);
    job.cachingInfoOut[0].SetType(krCachedOperationInfo::Type(14));
    job.cachingInfoOut[0].SetRunIndex(3);
    job.cachingInfoOut[0].SetCacheFileName(L"tilt.dat");
    job.cachingInfoOut[0].SetCacheFileSize(10);
    job.cachingInfoOut[0].SetCacheFileAction(krCachedOperationInfo::CacheFileAction(5));
    job.toolPathHostInfo = {L"host version", L"host system", L"host hardware", true};
    job.calculatedVersionInfo = L"calculated";
    *job.toolPath = MakeToolPath(2);
  }

  // Three moves at the given x, with y running from 0 to 2.
  cadcam::krToolPath MakeToolPath(double x) const {
    cadcam::krToolPath toolPath(GetUnits());
    for (int i = 0; i < 3; ++i) {
      const auto move = misc::MakeAutoPointer<cadcam::kr5axMove>();
      move->SetPosition({x, double(i), 0});
      toolPath.AddMove(move);
    }
    return toolPath;
  }

  // The numbers written here count up from 1 to 29, so values that get mixed up in saving or
  // opening would show. The sets of positions and lines are used in several places.
  void FillOnTheFlyData(krOnTheFly5axData& data) const {
    const auto position = [](double x) { return misc::MakeAutoPointer<cadcam::krTPoint3d<double>>(x, 0, 0); };
    // A line is a pair of positions: line(8) goes from x = 8 to x = 8.5, an end that can't be
    // confused with the whole numbers.
    const auto line = [&](double x) {
      return misc::MakeAutoPointer<std::pair<krTiltPosition, krTiltPosition>>(position(x), position(x + 0.5));
    };
    using Position = krBladeBothSidesTiltInfo<krTiltPosition>;
    using Line = krBladeBothSidesTiltInfo<krTiltLine>;
    // Positions leave the second part empty and lines the first, so gaps in different places have
    // to survive a save.
    const Position positions({{{1, 2}, position(3)}}, {}, {{4, position(5)}});
    const Line lines({}, {{{6, 7}, line(8)}}, {{9, line(10)}});
    data.SetRoughingTiltPositions({Position::SideInfo{{{11, 12}, position(13)}}, {positions}, {}});
    data.SetRoughingTiltLines({{}, {lines}, Line::SideInfo{{{14, 15}, line(16)}}, false});
    data.SetFinishingTiltPositions(krImpellerFinishingTiltPositions({positions, positions}));
    data.SetFinishingTiltLines({{lines}, true});
    data.SetStockMesh(misc::MakeAutoPointer<krMeshArray::Mesh>(MakeMesh(GetNumber("Stock"), GetUnits())));
    krImpellerOffsetRail rail(17);
    rail.SetPoints({{18, {19, 20, 21}}});
    data.SetImpellerOffsetRailVec({rail});
    krImpellerOffsetValues offsets(22);
    offsets.SetOffsets({{23, 24}, {25, 26}});
    data.SetImpellerOffsetValuesVec({offsets});
    data.SetOpticTipOffset({27, 28, 29});
    data.SetChosenPostSolution(krOnTheFly5axData::PostSolution(1));
  }
};

// All of a job, for comparison.
inline std::string GetBytes(krShapeDepot& job) {
  misc::krMemoryIOStream stream;
  job.Serialize(stream);
  // The size is given explicitly because the bytes may contain zeros, at which a C string would
  // end.
  return {static_cast<const char*>(stream.GetHandle()), stream.GetSize()};
}

}  // namespace test
