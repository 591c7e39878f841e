// All geometry of a job, in the order of the file.
#include "shapedepot/jobfile/codemembers.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/jobfile/oldgeometry.h"

namespace {

// The optional second argument is the file version from which the role is there. __VA_OPT__ adds
// the comma only when it is given.
#define KR_CODE(Role, ...) KR_CODE_ROLE(geos, Role __VA_OPT__(, ) __VA_ARGS__)

// Like the other functions here, this one serves reading and writing alike: geos is const when a
// job is written. The order of the lines is the order in the file, so moving one makes existing
// files unreadable.
void CodeImpellerGeos(auto& file, auto& geos) {
  KR_CODE(HubSurfaces);
  KR_CODE(BladeSurfaces);
  KR_CODE(ShroudSurfaces);
  KR_CODE(LeadingEdgeLines);
  KR_CODE(SplitterEdgeLines);
  KR_CODE(TrailingEdgeLines);
  // Versions inside a group come on top of that of the group, which is 214 here. A file of version
  // 300 has this role but neither of the next two.
  KR_CODE(CheckSurfaces, 235);
  KR_CODE(Check2Surfaces, 385);
  KR_CODE(FilletSurfaces, 385);
}

void CodeSawMachiningGeos(auto& file, auto& geos) {
  KR_CODE(ModelSurfaces);
  KR_CODE(TrimmingSurfaces);
  KR_CODE(SlottingSurfaces);
  KR_CODE(StockSurfaces);
  KR_CODE(CheckSurfaces);
}

void CodeOpticGeos(auto& file, auto& geos) {
  KR_CODE(MainSurfaces);
  // Added roles can stand in the middle of a group. In a file of version 500, MainPointGrid
  // follows directly on MainSurfaces.
  KR_CODE(SecondaryDriveSurfaces, 1025);
  KR_CODE(CheckSurfaces, 1025);
  KR_CODE(MainPointGrid);
  KR_CODE(CompensationPointGrid);
  KR_CODE(ParametricSurfaces, 1043);
  KR_CODE(RotationalProfileCurves, 2112);
  KR_CODE(GuideCurves, 2112);
  KR_CODE(MorphCurves, 2166);
}

// Takes the entries by value, so it works for const and changeable jobs alike. Reading uses the
// list returned; writing ignores it.
template <class T>
std::vector<krRole<T>> CodeEntries(auto& file, std::vector<krRole<T>> entries) {
  file.template List<int32_t>(entries, [&](auto& entry) {
    file.Role(entry, [&](const auto& value) { entry = misc::MakeAutoPointer<const T>(value); });
  });
  return entries;
}

// Emptied entries keep their places.
template <class T>
void CodeList(auto& file, krRoleList<T>& list) {
  // Reads the whole list first and then rebuilds the job's own, whose entries can't be set to
  // absent while they are added.
  const auto entries = CodeEntries(file, list.GetAll());
  list.Clear();
  for (const auto& entry : entries) {
    list.Add(entry ? *entry : T());
    // Add takes a value, so an absent entry goes in as an empty T and is emptied right after, at
    // the last index.
    if (!entry) list.Empty(list.Size() - 1);
  }
}
// Chosen when the job is const, that is for writing; nothing is stored back.
template <class T>
void CodeList(auto& file, const krRoleList<T>& list) {
  CodeEntries(file, list.GetAll());
}

// What a file has that no job knows any more.
template <class T>
void SkipRole(auto& file) {
  // The geometry is still read, so that the file stands at the right place for the next role, and
  // then dropped.
  file.Role(krRole<T>(), [](const auto&) {});
}

krAdditiveGeos::Patterns CodePatterns(auto& file, krAdditiveGeos::Patterns patterns) {
  file.template List<int32_t>(patterns, [&](auto& entry) {
    bool isPresent = entry.IsSet();
    // Writes the flag, or replaces it with the one from the file. An absent pattern consists of
    // this flag alone.
    file.Code(isPresent);
    if (!isPresent) return;
    // Reading needs an object to fill; in writing, the entry is already set at this point.
    if constexpr (kIsInput<decltype(file)>) entry = misc::MakeAutoPointer<krAdditiveMeshInfillPattern>();
    KR_CODE_MEMBER((*entry), Mesh);
    KR_CODE_MEMBER((*entry), BoundingBox);
  });
  return patterns;
}

void CodeAdditiveGeos(auto& file, auto& geos) {
  KR_CODE(PartsMeshes);
  // These stay empty for files too old to have them, and are then set as empty lists.
  krAdditiveGeos::Patterns patterns, supportPatterns;
  std::vector<krRole<krMeshArray>> workpieces;
  if (file.IsFrom(2164)) patterns = CodePatterns(file, geos.GetMeshInfillPatterns());
  if (file.IsFrom(2167)) supportPatterns = CodePatterns(file, geos.GetSupportMeshInfillPatterns());
  if (file.IsFrom(2140)) workpieces = CodeEntries(file, geos.GetWorkpieces());
  // A further list of meshes was in files of versions 2140 to 2145 and again in 2155. It is read
  // and its result dropped: 2143 and 2155 have it, 2150 and 2156 don't.
  const bool hasSecondList = file.IsFrom(2140) && !file.IsFrom(2146);
  if (hasSecondList || (file.IsFrom(2155) && !file.IsFrom(2156))) CodeEntries<krMeshArray>(file, {});
  // Must be decided at compile time, because a const job has no setters to call.
  if constexpr (kIsInput<decltype(file)>) {
    geos.SetMeshInfillPatterns(patterns);
    geos.SetSupportMeshInfillPatterns(supportPatterns);
    // An absent workpiece becomes an empty array here, so unlike in CodeList the difference is
    // lost, but the later ones keep their index.
    for (const auto& workpiece : workpieces) geos.AddWorkpiece(workpiece ? *workpiece : krMeshArray());
  }
}

void CodeRotaryMachiningGeos(auto& file, auto& geos) {
  KR_CODE(HubSurfaces);
  // The group starts at version 615, so this concerns files of 615 to 666, which have two other
  // surface arrays between hub and walls.
  if (!file.IsFrom(667)) {
    SkipRole<krSurfArray>(file);
    SkipRole<krSurfArray>(file);
  }
  KR_CODE(WallSurfaces, 667);
  KR_CODE(ShroudSurfaces, 667);
}

// All records of one kind; a record keeps its name when its geometry is missing.
#define KR_CODE_RECORDS(Kind, SetGeometry)                                                        \
  {                                                                                               \
    krResearch##Kind##Array array = *geos.GetResearch##Kind##Array();                             \
    std::vector<krResearch##Kind> records;                                                        \
    for (size_t i = 0; i < array.Size(); ++i) records.push_back(*array.GetResearch##Kind(i));     \
    file.template List<int32_t>(records, [&](auto& record) {                                      \
      file.Role(record.Get##Kind(), [&](const auto& geometry) { record.SetGeometry(geometry); }); \
      KR_CODE_MEMBER(record, Name);                                                               \
    });                                                                                           \
    if constexpr (kIsInput<decltype(file)>) {                                                     \
      array.Clear();                                                                              \
      for (const auto& record : records) array.AddResearch##Kind(record);                         \
      geos.SetResearch##Kind##Array(array);                                                       \
    }                                                                                             \
  }

// The setter is passed to the macro separately because its name can't be formed from the kind for
// points.
void CodeResearchGeos(auto& file, auto& geos) {
  KR_CODE_RECORDS(Meshes, SetMeshes)
  KR_CODE_RECORDS(Surfaces, SetSurfaces)
  KR_CODE_RECORDS(Curves, SetCurves)
  KR_CODE_RECORDS(Points, SePoints)
}

void CodeSpeedShapeGeos(auto& file, auto& geos) {
  KR_CODE(WallSurfaces);
  KR_CODE(FloorSurfaces);
  KR_CODE(SlotCurves);
}

void CodePocketMachiningCycleGeos(auto& file, auto& geos) {
  KR_CODE(WallSurfaces);
  KR_CODE(FloorSurfaces);
  KR_CODE(RestMachiningContainment);
}

// What the first files already had.
void CodeFirstRoles(auto& file, auto& geos) {
  // No versions are needed here: reading comes this way only from version 563 on, and older files
  // take ReadOldFirstRoles.
  KR_CODE(DriveSurfArray);
  KR_CODE(CheckSurfArray1);
  KR_CODE(CheckSurfArray2);
  KR_CODE(CheckSurfArray3);
  KR_CODE(CheckSurfArray4);
  KR_CODE(UpperEdgeCurve);
  KR_CODE(LowerEdgeCurve);
  KR_CODE(LeadCurve);
  KR_CODE(TiltCurve);
  KR_CODE(StockDefinition);
  KR_CODE(TiltLines);
  KR_CODE(ProjectionCurves);
  KR_CODE(EdgeCurves);
}

// Kept apart from the later roles because reading must convert the edge surfaces of old files
// before it goes on.
void CodeEdgeSurfaces(auto& file, auto& geos) {
  KR_CODE(SingleEdgeSurfaces);
  KR_CODE(UpperEdgeSurfaces);
  KR_CODE(LowerEdgeSurfaces);
}

// The lines follow the file, not the version numbers: AdditiveGeos of 2079 stands before
// TabsPoints of 475. Sorting them by version would break the format.
void CodeLaterRoles(auto& file, auto& geos) {
  KR_CODE(2dContainmentCurves, 68);
  KR_CODE(MachiningSurfaces, 110);
  KR_CODE(Stock2dContainment, 134);
  KR_CODE(DrillHoleLines, 145);
  KR_CODE(DrillPoints, 146);
  KR_CODE(OrientationLines, 149);
  KR_CODE(DriveCurves, 149);
  if (file.IsFrom(214)) CodeImpellerGeos(file, geos.ImpellerGeos);
  KR_CODE(ContainmentCurvesForLinks, 229);
  KR_CODE(SwarfMillSyncLines, 260);
  KR_CODE(SwarfMillFloorSurfaces, 285);
  KR_CODE(PortMachiningSpine, 315);
  KR_CODE(UserDefinedContainment, 340);
  KR_CODE(FeedControlZone, 344);
  KR_CODE(FloorSurfaces, 372);
  KR_CODE(CeilingSurfaces, 372);
  KR_CODE(WallSurfaces, 372);
  KR_CODE(TargetSurfacesAsMesh, 402);
  KR_CODE(TargetSurfacesAsNURBS, 402);
  KR_CODE(ReferenceCurve, 402);
  if (file.IsFrom(425)) CodeSawMachiningGeos(file, geos.SawMachiningGeos);
  KR_CODE(SwarfMillPartSurfaces, 453);
  if (file.IsFrom(456)) CodeOpticGeos(file, geos.OpticGeos);
  if (file.IsFrom(2079)) CodeAdditiveGeos(file, geos.AdditiveGeos);
  KR_CODE(TabsPoints, 475);
  KR_CODE(PartSupportSurfaces, 501);
  KR_CODE(WireframeExtrudeProfileCurve, 506);
  KR_CODE(WireframeExtrudeSweepRail, 506);
  KR_CODE(CheckSurfacesForLink2Toolpaths, 547);
  KR_CODE(StartPoints, 553);
  KR_CODE(SwarfMillAdditionalCheckSurfacesForDegouging, 563);
  KR_CODE(SwarfMillAdditionalCheckSurfacesForRelinking, 563);
  KR_CODE(SwarfMillAdditionalCheckSurfacesForRetracting, 563);
  KR_CODE(OverhangArea, 604);
  if (file.IsFrom(615)) CodeRotaryMachiningGeos(file, geos.RotaryMachiningGeos);
  KR_CODE(RestStock, 673);
  KR_CODE(FixtureCurves, 693);
  KR_CODE(CheckSurfacesForUndercut3Plus2, 715);
  // The role is in files of versions 764 to 771 and from 774 on, but not in 772 and 773.
  if (!file.IsFrom(772) || file.IsFrom(774)) KR_CODE(StockAreaLimit2dContainment, 764);
  if (file.IsFrom(793)) CodeList(file, geos.AdditionalMachiningSurfaces);
  if (file.IsFrom(924)) CodeResearchGeos(file, geos.ResearchGeos);
  KR_CODE(ContainmentBodySurface, 1006);
  if (file.IsFrom(1007)) CodeSpeedShapeGeos(file, geos.SpeedShapeGeos);
  KR_CODE(SlicingDriveMesh, 1031);
  if (file.IsFrom(1038)) CodeList(file, geos.FixtureSurfaces);
  KR_CODE(DrillMesh, 1101);
  KR_CODE(ContouringSurface, 2033);
  if (file.IsFrom(2076)) CodePocketMachiningCycleGeos(file, geos.PocketMachiningCycleGeos);
  // Versions 2081 to 2089 have a single curve array here, which is dropped. From 2090 on, the list
  // of the next line takes its place.
  if (file.IsFrom(2081) && !file.IsFrom(2090)) SkipRole<krCurvArray>(file);
  if (file.IsFrom(2090)) CodeList(file, geos.PocketBossDriveCurves);
  KR_CODE(WallSurfacesEx, 2241);
}

}  // namespace

// Must write the same three sections in the same order as the input reads them.
void krBinOutput::Code(const krGeoSetInt& geoSet) {
  CodeFirstRoles(*this, geoSet);
  CodeEdgeSurfaces(*this, geoSet);
  CodeLaterRoles(*this, geoSet);
}

void krBinInput::Code(krGeoSetInt& geoSet) {
  // Clears what the job held, so roles that an old file lacks end up absent, and workpieces, which
  // are appended, start from none.
  geoSet = {};
  IsFrom(563) ? CodeFirstRoles(*this, geoSet) : ReadOldFirstRoles(*this, GetParams(), geoSet);
  // Files before version 11 end here as far as geometry goes.
  if (!IsFrom(11)) return;
  CodeEdgeSurfaces(*this, geoSet);
  // In versions 11 to 20 the edge surfaces need MeshOldSurfaces before they can be used. Absent
  // roles are passed over and stay absent.
  if (!IsFrom(21)) {
    const auto mesh = [&](const auto& role, auto set) {
      if (role) (geoSet.*set)(MeshOldSurfaces(*role, GetParams()));
    };
    mesh(geoSet.GetSingleEdgeSurfaces(), &krGeoSetInt::SetSingleEdgeSurfaces);
    mesh(geoSet.GetUpperEdgeSurfaces(), &krGeoSetInt::SetUpperEdgeSurfaces);
    mesh(geoSet.GetLowerEdgeSurfaces(), &krGeoSetInt::SetLowerEdgeSurfaces);
  }
  // Each role tests the version itself. The lowest is 68, so for a file of version 30 this reads
  // nothing.
  CodeLaterRoles(*this, geoSet);
}
