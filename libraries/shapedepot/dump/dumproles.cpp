/*
 * Turns a job into an ordered series of named geometry for one of four dumps. A table gives each
 * role its place in each dump and a function that fetches its geometry. DumpGeometry selects and
 * sorts the rows for the requested dump, lets each collect into a list of its own and hands the
 * entries to the caller's function. Fetching and writing run as separate parts in the caller's
 * DumpParts, which holds back the first failure until the caller asks for it with Finish.
 */
#include "shapedepot/dump/dumproles.h"

#include <algorithm>

#include "misc/files/krfileutils.h"
#include "params/kr5axparamshelper.h"
#include "params/kradditiveparams.h"
#include "params/kradditiveslmparams.h"
#include "params/kradditiveslmpartparams.h"
#include "params/krexistingtoolpathbasedtpcalcparams.h"

namespace {

using Dumped = std::vector<DumpedGeometry>;

template <class T>
void Add(Dumped& result, const misc::krstring& role, const krRole<T>& geometry,
         const misc::krstring& entry = {}, const misc::krstring& prefix = {}) {
  // Geometry that isn't set is dropped here, which lets IsEmpty dereference the pointer without a
  // test. The braces fill DumpedGeometry by position, so their order has to follow its members.
  if (geometry) result.push_back({role, entry, prefix, geometry});
}

// Emptied entries are left out, and those behind them keep their numbers.
template <class T>
void AddList(Dumped& result, const misc::krstring& role, const misc::krstring& separator,
             const std::vector<krRole<T>>& entries) {
  // The index becomes part of the file name. With the separator "_" the third MachiningSurface
  // gets the entry "_2" and the prefix "MachiningSurface_"; with an empty separator the third
  // PocketBossDriveCurvesGroup gets "2", and its prefix is the bare role.
  for (size_t i = 0; i < entries.size(); ++i)
    Add(result, role, entries[i], separator + misc::ToString(static_cast<uint64_t>(i)), role + separator);
}

// Kind is pasted into the function's name, the getters and the role, so it must match the spelling
// of the getters. The second mesh record gets the role "ResearchMeshes" and an entry of "_1_"
// followed by its own name, made fit for a file. The index keeps records of the same name apart,
// and a record without geometry still uses up its index. No prefix is passed, so each file is
// reported by itself.
#define KR_RESEARCH(Kind)                                                    \
  void AddResearch##Kind(const krShapeDepot& job, JobDump, Dumped& result) { \
    const auto array = job.GetResearchGeos().GetResearch##Kind##Array();     \
    for (size_t i = 0; i < array->Size(); ++i) {                             \
      const auto record = array->GetResearch##Kind(i);                       \
      Add(result, L"Research" #Kind, record->Get##Kind(),                    \
          L"_" + misc::ToString(static_cast<uint64_t>(i)) + L"_" +           \
              misc::krFileUtils::MakeFileName(record->GetName()));           \
    }                                                                        \
  }
KR_RESEARCH(Meshes)
KR_RESEARCH(Surfaces)
KR_RESEARCH(Curves)
KR_RESEARCH(Points)

// Workpieces are numbered by what they are. Only the STL files count those that are missing.
void AddWorkpieces(const krShapeDepot& job, JobDump dump, Dumped& result) {
  // Jobs of another kind add nothing, and their part parameters aren't read.
  if (!kr5axParamsHelper::IsAdditiveManufacturingSLM(job.GetMachParam())) return;
  const auto& parts = job.GetMachParam().GetTpCalculationMethodsParams().GetAdditiveParams().GetSLMParams();
  const auto workpieces = job.GetAdditiveGeos().GetWorkpieces();
  // Index 0 counts workpieces and index 1 supports, each from 1, because isSupport serves as the
  // index below.
  int numbers[2] = {0, 0};
  for (size_t i = 0; i < workpieces.size(); ++i) {
    // For three workpieces that aren't supports, the second one missing, the STL dump passes this
    // line each time and Add drops the second: the files end in _1 and _3. The other dumps skip it
    // before it is counted and get _1 and _2.
    if (!workpieces[i] && dump != JobDump::Stl) continue;
    // Part parameters belong to workpieces by index, so a skipped workpiece must still advance i.
    const bool isSupport = parts.GetPartParams().at(i).GetSupportFlg();
    // Supports are passed with the workpieces' prefix, so a host that is told prefixes sees one
    // name for both kinds.
    Add(result, isSupport ? L"AdditiveSupport" : L"AdditiveWorkpiece", workpieces[i],
        L"_" + misc::ToString(++numbers[isSupport]), L"AdditiveWorkpiece_");
  }
}

// Shared by the NURBS and the mesh row of the target surfaces, so that both dumps use the same
// role name. Every pattern other than TcEtbWrap counts as dropping.
misc::krstring GetTargetName(const krShapeDepot& job) {
  using Params = krExistingToolpathBasedTpCalcParams;
  const Params& params =
      job.GetMachParam().GetTpCalculationMethodsParams().GetExistingToolpathBasedTpCalcParams();
  return params.GetPattern() == Params::Pattern::TcEtbWrap ? L"ExistingToolpathWrappingSurfaces"
                                                           : L"ExistingToolpathDroppingSurfaces";
}

// One line of the table below. The order of the lines has no effect, since GetRows sorts them by
// place, but within a dump no place may be used twice: the sort doesn't keep equal places in a
// fixed order. Two rows can share a role name when no dump takes both, as the CurveLowEdge rows
// do: one has places in IGES and text, the other only in STL.
struct RoleRow {
  int iges, stl, text;  // its place in the dump, from 1; 0 where the dump leaves it out
  bool hasHints;        // these have the order of the texts
  // A plain function pointer, so the lambdas in the table can't capture anything and get all they
  // need as arguments.
  void (*add)(const krShapeDepot& job, JobDump dump, Dumped& result);

  int GetPlace(JobDump dump) const {
    // Hints have no column of their own. DrillPoints, with text place 23 and no hints, gives 23
    // for the text dump and 0 for the hints; SurfCheck1 gives 2 for both.
    if (dump == JobDump::Hints) return hasHints ? text : 0;
    return dump == JobDump::Iges ? iges : dump == JobDump::Stl ? stl : text;
  }
};

// The getter is pasted behind "job.", so it can be a chain such as
// GetImpellerGeos().GetHubSurfaces(). The name is only turned into a string, which is why
// 2dContainmentCurves works although it is no valid identifier. SurfCheck1 with the places 0, 11,
// 2 is left out of IGES, comes eleventh in STL and second in the text.
#define KR_ROLE(iges, stl, text, hasHints, name, getter) \
  {iges, stl, text, hasHints,                            \
   [](const krShapeDepot& job, JobDump, Dumped& result) { Add(result, L"" #name, job.getter); }}
// For getters that return a vector of roles. There is no argument for hints: a list is part of
// them whenever it has a text place.
#define KR_LIST(iges, stl, text, name, separator, getter)                        \
  {iges, stl, text, true, [](const krShapeDepot& job, JobDump, Dumped& result) { \
     AddList(result, L"" #name, separator, job.getter);                          \
   }}

// clang-format off
const RoleRow kRows[] = {
    KR_ROLE(1, 1, 1, true, SurfDrive, GetDriveSurfArray()),
    KR_ROLE(0, 11, 2, true, SurfCheck1, GetCheckSurfArray1()),
    KR_ROLE(0, 12, 3, true, SurfCheck2, GetCheckSurfArray2()),
    KR_ROLE(0, 13, 4, true, SurfCheck3, GetCheckSurfArray3()),
    KR_ROLE(0, 14, 5, true, SurfCheck4, GetCheckSurfArray4()),
    KR_ROLE(2, 0, 6, true, EdgeCurves, GetEdgeCurves()),
    KR_ROLE(3, 0, 7, true, CurveUpEdge, GetUpperEdgeCurve()),
    KR_ROLE(4, 0, 8, true, ReferenceCurve, GetReferenceCurve()),
    KR_ROLE(5, 0, 9, true, CurveLowEdge, GetLowerEdgeCurve()),
    KR_ROLE(6, 2, 10, true, SurfaceSingleEdge, GetSingleEdgeSurfaces()),
    KR_ROLE(7, 3, 11, true, SurfaceUpEdge, GetUpperEdgeSurfaces()),
    KR_ROLE(8, 0, 12, true, SurfaceLowEdge, GetLowerEdgeSurfaces()),
    KR_ROLE(0, 4, 0, false, CurveLowEdge, GetLowerEdgeSurfaces()),
    KR_ROLE(9, 0, 13, true, CurveLead, GetLeadCurve()),
    KR_ROLE(10, 0, 14, true, CurveTilt, GetTiltCurve()),
    KR_ROLE(0, 15, 15, true, SurfStock, GetStockDefinition()),
    KR_ROLE(11, 0, 16, true, LinesTilt, GetTiltLines()),
    KR_ROLE(12, 0, 17, true, ProjectionCurves, GetProjectionCurves()),
    KR_ROLE(13, 0, 18, true, 2dContainmentCurves, Get2dContainmentCurves()),
    KR_ROLE(14, 0, 19, true, ContainmentCurvesForLinks, GetContainmentCurvesForLinks()),
    KR_ROLE(0, 16, 20, true, MachiningSurfaces, GetMachiningSurfaces()),
    KR_ROLE(15, 0, 21, true, Stock2dContainment, GetStock2dContainment()),
    KR_ROLE(16, 0, 22, true, DrillHoleLines, GetDrillHoleLines()),
    KR_ROLE(17, 0, 23, false, DrillPoints, GetDrillPoints()),
    KR_ROLE(18, 0, 24, false, TabsPoints, GetTabsPoints()),
    KR_ROLE(19, 0, 25, true, OrientationLines, GetOrientationLines()),
    KR_ROLE(20, 0, 26, true, DriveCurves, GetDriveCurves()),
    KR_ROLE(30, 0, 27, true, FixtureCurves, GetFixtureCurves()),
    KR_ROLE(0, 17, 28, true, ImpellerBlades, GetImpellerGeos().GetBladeSurfaces()),
    KR_ROLE(0, 18, 29, true, ImpellerFillets, GetImpellerGeos().GetFilletSurfaces()),
    KR_ROLE(0, 19, 30, true, ImpellerHub, GetImpellerGeos().GetHubSurfaces()),
    KR_ROLE(0, 20, 31, true, ImpellerShroud, GetImpellerGeos().GetShroudSurfaces()),
    KR_ROLE(0, 21, 32, true, ImpellerCheckSurfaces, GetImpellerGeos().GetCheckSurfaces()),
    KR_ROLE(0, 22, 33, true, ImpellerCheck2Surfaces, GetImpellerGeos().GetCheck2Surfaces()),
    KR_ROLE(21, 0, 34, true, ImpellerLeadingEdgeLines, GetImpellerGeos().GetLeadingEdgeLines()),
    KR_ROLE(22, 0, 35, true, ImpellerSplitterEdgeLines, GetImpellerGeos().GetSplitterEdgeLines()),
    KR_ROLE(23, 0, 36, true, ImpellerTrailingEdgeLines, GetImpellerGeos().GetTrailingEdgeLines()),
    KR_ROLE(24, 0, 37, true, SwarfMillSyncLines, GetSwarfMillSyncLines()),
    KR_ROLE(0, 23, 38, true, SwarfMillFloorSurfaces, GetSwarfMillFloorSurfaces()),
    KR_ROLE(0, 24, 39, true, SwarfMillPartSurfaces, GetSwarfMillPartSurfaces()),
    KR_ROLE(0, 25, 40, true, FeedControlZone, GetFeedControlZone()),
    KR_ROLE(25, 0, 41, true, UserDefinedContainmentCurves, GetUserDefinedContainment()),
    KR_ROLE(26, 0, 42, true, PortMachiningSpine, GetPortMachiningSpine()),
    KR_ROLE(0, 26, 43, true, MultiaxisRoughWallSurfaces, GetWallSurfaces()),
    KR_ROLE(27, 5, 44, true, MultiaxisRoughFloorSurfaces, GetFloorSurfaces()),
    KR_ROLE(29, 7, 45, true, MultiaxisRoughCeilingSurfaces, GetCeilingSurfaces()),
    KR_ROLE(0, 28, 46, true, SawMachiningModelSurfaces, GetSawMachiningGeos().GetModelSurfaces()),
    KR_ROLE(0, 29, 47, true, SawMachiningTrimmingSurfaces, GetSawMachiningGeos().GetTrimmingSurfaces()),
    KR_ROLE(0, 30, 48, true, SawMachiningSlottingSurfaces, GetSawMachiningGeos().GetSlottingSurfaces()),
    KR_ROLE(0, 31, 49, true, SawMachiningStockSurfaces, GetSawMachiningGeos().GetStockSurfaces()),
    KR_ROLE(0, 32, 50, true, SawMachiningCheckSurfaces, GetSawMachiningGeos().GetCheckSurfaces()),
    KR_ROLE(31, 0, 51, true, OpticMainSurfaces, GetOpticGeos().GetMainSurfaces()),
    KR_ROLE(34, 0, 52, false, OpticMainPointGrid, GetOpticGeos().GetMainPointGrid()),
    KR_ROLE(35, 0, 53, false, OpticCompensationPointGrid, GetOpticGeos().GetCompensationPointGrid()),
    KR_ROLE(36, 0, 54, false, OpticRotationalProfileCurves, GetOpticGeos().GetRotationalProfileCurves()),
    KR_ROLE(37, 0, 55, false, OpticGuideCurves, GetOpticGeos().GetGuideCurves()),
    KR_ROLE(38, 0, 56, false, OpticMorphCurves, GetOpticGeos().GetMorphCurves()),
    KR_ROLE(0, 33, 57, true, Link2ToolpathsCheckSurfaces, GetCheckSurfacesForLink2Toolpaths()),
    KR_ROLE(0, 34, 58, true, SwarfMillCheckSurfaces4Degouging, GetSwarfMillAdditionalCheckSurfacesForDegouging()),
    KR_ROLE(0, 35, 59, true, SwarfMillCheckSurfaces4Relinking, GetSwarfMillAdditionalCheckSurfacesForRelinking()),
    KR_ROLE(0, 36, 60, true, SwarfMillCheckSurfaces4Retracting, GetSwarfMillAdditionalCheckSurfacesForRetracting()),
    KR_ROLE(0, 27, 61, true, RotaryMachiningWallSurfaces, GetRotaryMachiningGeos().GetWallSurfaces()),
    KR_ROLE(0, 46, 62, true, RotaryMachiningHubSurfaces, GetRotaryMachiningGeos().GetHubSurfaces()),
    KR_ROLE(0, 45, 63, true, RotaryMachiningShroudSurfaces, GetRotaryMachiningGeos().GetShroudSurfaces()),
    KR_ROLE(40, 0, 64, true, StockAreaLimit2dContainment, GetStockAreaLimit2dContainment()),
    KR_ROLE(0, 39, 70, true, SlicingDriveMesh, GetSlicingDriveMesh()),
    KR_ROLE(0, 38, 71, true, ContainmentBodyMesh, GetContainmentBodySurface()),
    KR_ROLE(0, 40, 73, true, DrillMesh, GetDrillMesh()),
    KR_ROLE(0, 41, 74, true, ContouringSurface, GetContouringSurface()),
    KR_ROLE(28, 6, 0, false, MultiaxisMachiningWallSurfacesEx, GetWallSurfacesEx()),
    KR_ROLE(32, 0, 0, false, OpticSecondaryDrive, GetOpticGeos().GetSecondaryDriveSurfaces()),
    KR_ROLE(33, 0, 0, false, OpticCheckSurfaces, GetOpticGeos().GetCheckSurfaces()),
    KR_ROLE(41, 0, 0, false, SpeedShapeWallSurfaces, GetSpeedShapeGeos().GetWallSurfaces()),
    KR_ROLE(42, 0, 0, false, SpeedShapeFloorSurfaces, GetSpeedShapeGeos().GetFloorSurfaces()),
    KR_ROLE(43, 0, 0, false, SpeedShapeSlotCurves, GetSpeedShapeGeos().GetSlotCurves()),
    KR_ROLE(44, 0, 0, false, PocketMachiningCycleWallSurfaces, GetPocketMachiningCycleGeos().GetWallSurfaces()),
    KR_ROLE(45, 0, 0, false, PocketMachiningCycleFloorSurfaces, GetPocketMachiningCycleGeos().GetFloorSurfaces()),
    KR_ROLE(46, 0, 0, false, PocketMachiningCycleRestMachiningContainment, GetPocketMachiningCycleGeos().GetRestMachiningContainment()),
    KR_ROLE(0, 8, 0, false, PartSupport, GetPartSupportSurfaces()),
    KR_ROLE(0, 37, 0, false, RestStockSurfaces, GetRestStock()),
    KR_ROLE(0, 42, 0, false, AdditivePartsMeshs, GetAdditiveGeos().GetPartsMeshes()),
    KR_LIST(0, 47, 65, MachiningSurface, L"_", GetAdditionalMachiningSurfaces()),
    KR_LIST(0, 48, 72, FixtureSurface, L"_", GetFixtureSurfaces()),
    KR_LIST(50, 0, 75, PocketBossDriveCurvesGroup, L"", GetPocketBossDriveCurves()),
    {0, 49, 66, true, AddResearchMeshes},
    {47, 50, 67, true, AddResearchSurfaces},
    {48, 0, 68, true, AddResearchCurves},
    {49, 0, 69, false, AddResearchPoints},
    {0, 43, 76, true, AddWorkpieces},
    {39, 0, 0, false, [](const krShapeDepot& job, JobDump, Dumped& result) {
       // The role name depends on the job's parameters, so KR_ROLE with its fixed name can't be
       // used. This row serves IGES only; the mesh of the same surfaces has a row for STL.
       Add(result, GetTargetName(job), job.GetTargetSurfacesAsNURBS());
     }},
    {0, 44, 0, false, [](const krShapeDepot& job, JobDump, Dumped& result) {
       Add(result, GetTargetName(job), job.GetTargetSurfacesAsMesh());
     }},
    {0, 9, 0, false, [](const krShapeDepot& job, JobDump, Dumped& result) {
       // The holder mesh is fetched only if the job has tool info and reports a holder; otherwise
       // the row adds nothing. The arbor below follows the same rule.
       if (job.GetToolInfo() && job.IsHolderArrayPresent()) Add(result, L"SurfHolder", job.GetHolderMesh());
     }},
    {0, 10, 0, false, [](const krShapeDepot& job, JobDump, Dumped& result) {
       if (job.GetToolInfo() && job.IsArborArrayPresent()) Add(result, L"SurfArbor", job.GetArborMesh());
     }},
};
// clang-format on

std::vector<const RoleRow*> GetRows(JobDump dump) {
  // The pointers refer to the constant table, so they stay valid after the return.
  std::vector<const RoleRow*> rows;
  // Rows with place 0 must go before the sort, or they would come first instead of being left out.
  for (const RoleRow& row : kRows)
    if (row.GetPlace(dump) > 0) rows.push_back(&row);
  std::sort(rows.begin(), rows.end(),
            [&](const RoleRow* a, const RoleRow* b) { return a->GetPlace(dump) < b->GetPlace(dump); });
  return rows;
}

// Chosen over the template for a single curve, which is dumped whatever it holds.
bool HasElements(const krCurve&) {
  return true;
}
// Point lists are asked with empty(), so they need an overload beside the template, which calls
// Size().
bool HasElements(const krPointList& points) {
  return !points.empty();
}
// Takes the remaining kinds of geometry: the arrays of meshes, surfaces and curves.
template <class T>
bool HasElements(const T& geometry) {
  return geometry.Size() > 0;
}

}  // namespace

misc::krstring DumpedGeometry::GetFileName(bool isAfterCalculation) const {
  // The upper edge has but one name.
  if (!isAfterCalculation || role == L"SurfaceUpEdge") return role + entry;
  // The mark goes between role and entry: "MachiningSurface" with "_2" becomes
  // "MachiningSurface_aftercalc_2".
  return role + L"_aftercalc" + entry;
}

bool DumpedGeometry::IsEmpty() const {
  // The lambda is instantiated for each pointer type in the variant, and overload resolution then
  // picks the test. Its parameter role is the geometry and hides the member of that name. A new
  // type in the variant needs Size() or an overload above.
  return std::visit([](const auto& role) { return !HasElements(*role); }, geometry);
}

void DumpGeometry(const krShapeDepot& job, JobDump dump, DumpParts& parts,
                  const std::function<void(const DumpedGeometry&)>& write) {
  for (const RoleRow* row : GetRows(dump)) {
    // Declared outside the part on purpose: if a row fails halfway, the entries it had already
    // found are still here and get written.
    Dumped found;
    parts.Run([&] { row->add(job, dump, found); });
    // Each entry is a part of its own, so one that can't be written doesn't keep the rest of its
    // list from the dump.
    for (const DumpedGeometry& geometry : found) parts.Run([&] { write(geometry); });
  }
}
