// Jobs of earlier versions: where their files hold what, put together here a second time, and what becomes of
// it.
#include "shapedepot/jobfile/oldjobs.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "mathdef/tests/units.h"
#include "misc/tests/getfailure.h"
#include "params/kr2dcontainmentparams.h"
#include "params/kr5axparamsbinary.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmachiningareaundercutsparams.h"
#include "params/krsharedmiscparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/krweldingbasedtpcalcparams.h"
#include "params/krwireframebasedtpcalcparams.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace {

using measures::kMetric;
using Method = krTpCalcMethodsParams::Method;
using Pattern = krTriangleMeshBasedTpCalcParams::Pattern;

// An old job without tool and toolpaths. Roles are absent unless they are asked for.
class OldFile {
 public:
  // Writes everything up to the first role: marker, version, flags, texts and the parameters. The
  // version decides which fields exist and how wide the counts are, so one sequence of calls gives
  // a different file for each version.
  explicit OldFile(uint32_t version, Method method = {}) : version_(version) {
    Put('K', 'R', 'S', 'D', version);
    // Versions 429 to 436 go without the first flag, although those from 19 to 428 have it.
    const bool isCompact = version >= 429 && version < 437;
    if (version >= 19 && !isCompact) Put(true);
    if (version >= 51) Put(true);
    // Empty texts, of which just the length is written: three at first, four from version 750 and
    // five from 1078 on.
    for (int i = 0; i < 3 + (version >= 750) + (version >= 1078); ++i) Count(0);
    kr5axParams params(kMetric);
    params.GetTpCalculationMethodsParams().SetMethod(method);
    misc::krMemoryIOStream block;
    // The parameters are written by today's writer whatever the version of the file, so these
    // tests cover the layout around them and not their own older forms.
    krBO5axParams(block) << params;
    bytes_.append(static_cast<const char*>(block.GetHandle()), block.GetSize());
    if (version >= 2214) Put(false);
  }

  template <class... T>
  OldFile& Put(T... values) {
    (bytes_.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    return *this;
  }
  // Counts took four bytes before version 51 and take eight since. All lengths and counts that
  // changed this way have to go through here.
  OldFile& Count(uint64_t count) { return version_ >= 51 ? Put(count) : Put(static_cast<uint32_t>(count)); }
  // An absent role is a zero flag and an empty list a zero count, so a run of zero bytes can stand
  // for many of them at once.
  OldFile& Zeros(size_t bytes) {
    bytes_.append(bytes, '\0');
    return *this;
  }
  // A curve from the origin to (x, 0, 0).
  OldFile& Curve(double x) {
    // Version 2080 brought the flag for empty curves, and 837 the type of the planar geometry at
    // the end, here none. Before 837 the curve ends with its knots.
    if (version_ >= 2080) Put(false);
    Put(uint32_t{2}, uint16_t{1}).Count(2).Put(0., 0., 0., 1., x, 0., 0., 1.).Count(4).Put(0., 0., 1., 1.);
    return version_ >= 837 ? Put(uint32_t{0}) : *this;
  }

  // All roles behind the first ones, absent, and the rest of the job.
  OldFile& Rest() {
    struct Entry {
      uint32_t version;
      size_t bytes;  // a flag for each role, and four bytes for each list
    };
    // The entries need not be in the order of the file or of the versions: all their bytes are
    // zero, so only the sum counts. Version 149, for example, gets 3 + 1 + 1 + 1 + 1 + 1 + 2 = 10
    // bytes.
    constexpr Entry kEntries[] = {
        {11, 3},   {68, 1},   {110, 1},  {134, 1},  {145, 1},  {146, 1},  {149, 2},  {214, 6},  {235, 1},
        {385, 2},  {229, 1},  {260, 1},  {285, 1},  {315, 1},  {340, 1},  {344, 1},  {372, 3},  {402, 3},
        {425, 5},  {453, 1},  {456, 3},  {1025, 2}, {1043, 1}, {2112, 2}, {2166, 1}, {2079, 1}, {2164, 4},
        {2167, 4}, {2140, 4}, {475, 1},  {501, 1},  {506, 2},  {547, 1},  {553, 1},  {563, 3},  {604, 1},
        {615, 3},  {673, 1},  {693, 1},  {715, 1},  {793, 4},  {924, 16}, {1006, 1}, {1007, 3}, {1031, 1},
        {1038, 4}, {1101, 1}, {2033, 1}, {2076, 3}, {2090, 4}, {2241, 1}};
    for (const Entry& entry : kEntries)
      if (version_ >= entry.version) Zeros(entry.bytes);
    const auto isBetween = [&](uint32_t first, uint32_t last) {
      return version_ >= first && version_ <= last;
    };
    // These fields came and went, so a single first version cannot describe them: 772 and 773, for
    // example, lack the flag that the versions on both sides of them have.
    if (isBetween(764, 771) || version_ >= 774) Zeros(1);
    if (isBetween(2140, 2145) || version_ == 2155) Zeros(4);
    if (isBetween(2081, 2089)) Zeros(1);

    if (version_ >= 297) OnTheFlyData();
    Put(false);                       // tool
    if (version_ >= 4) Put(false);    // original toolpath
    if (version_ >= 422) Put(false);  // its directions
    // Two different numbers, so that the test can tell which of them becomes calcTimeMs.
    if (version_ >= 500) Count(11).Count(12);
    if (version_ >= 502) Count(0);
    if (version_ >= 500) Put(true);
    // Three versions stored a coordinate system here: the origin (1, 2, 3) and then its three
    // axes.
    if (isBetween(733, 735)) Put(1., 2., 3., 1., 0., 0., 0., 1., 0., 0., 0., 1.);
    if (version_ >= 947) Put(false);
    if (version_ >= 2131) Count(0).Count(0).Count(0).Put(true);
    return *this;
  }

  // Reads the file, which must end where the job does.
  void Read(krShapeDepotInt& job) {
    misc::krMemoryIOStream stream;
    stream.Attach(bytes_.data(), bytes_.size());
    std::vector<misc::krBILostData> lostData;
    krBinInput(stream, lostData, true).ReadShapeDepot(job);
    // A field read too wide, too narrow or not at all leaves the position off the end of the file,
    // even where the zeros around it hide the mistake in the values.
    EXPECT_EQ(bytes_.size(), stream.GetReadPosition());
  }

 private:
  // The same data as in jobs of today, with nearly all lists empty. Rest() calls it from version
  // 297 on.
  void OnTheFlyData() {
    for (int i = 0; i < 6; ++i) Count(0);
    Put(true).Count(0).Count(0).Put(true);
    if (version_ >= 381) {
      // Version 921 lacks the additional count although 789 and later versions have it. Without
      // the count four bytes are written here, with it twelve.
      const bool hasNumbers = version_ >= 789 && version_ != 921;
      hasNumbers ? Put(uint64_t{1}, uint32_t{1}) : Put(uint32_t{1});
      Count(0).Count(0);
      if (version_ >= 961) Count(0);
    }
    if (version_ >= 954) Count(0).Count(0);
    if (version_ >= 1056) Put(1., 2., 3.);
    if (version_ >= 2078) Put(uint32_t{1});
  }

  uint32_t version_;
  std::string bytes_;
};

TEST(OldJobs, EveryVersionIsReadToItsEnd) {
  // Mostly the first version with a change or the last one before it, such as 296 and 297 or 562
  // and 563, so that a limit that is off by one shows up.
  for (const uint32_t version :
       {3u,    4u,    7u,    8u,    9u,    10u,   11u,   18u,   20u,   21u,   50u,   67u,  68u,  110u,  149u,
        181u,  214u,  296u,  297u,  380u,  381u,  421u,  428u,  430u,  437u,  449u,  453u, 500u, 502u,  562u,
        563u,  666u,  667u,  735u,  736u,  764u,  772u,  774u,  789u,  921u,  947u,  954u, 961u, 1025u, 1043u,
        1078u, 2080u, 2085u, 2090u, 2131u, 2140u, 2146u, 2155u, 2164u, 2167u, 2214u, 2241u}) {
    SCOPED_TRACE(version);
    krShapeDepotInt job(kMetric);
    OldFile file(version);
    // The flags of the first roles, which Rest() does not write: 13 from version 9 on, 11 in
    // version 8 and 9 before that.
    file.Zeros(version >= 9 ? 13 : version == 8 ? 11 : 9).Rest().Read(job);
    EXPECT_EQ(version >= 500 ? 11u : 0u, job.calcTimeMs);
    // Rest() sets this flag from version 500 on, but for 500 the job is expected to ignore it; it
    // counts from 502.
    EXPECT_EQ(version >= 502, job.withCachingInfo);
    // 735 is the one version in this list with a stored coordinate system, and 2 is the y of its
    // origin. The others keep 0.
    EXPECT_EQ(version == 735 ? 2 : 0, job.params.GetWorkingCoordinateSystem().GetOrigin().y);
  }
}

TEST(OldJobs, TheUpperEdgeWasAlsoProjectedOnce) {
  krShapeDepotInt job(kMetric);
  // Five absent roles, the drive surfaces and four sets of check surfaces, lead to the upper edge.
  // Version 8 ends before the projection and edge curves, so both are filled from this one curve.
  OldFile(8).Zeros(5).Put(true).Curve(7).Zeros(5).Rest().Read(job);
  EXPECT_EQ(7, job.geoSet.GetProjectionCurves()->GetCurve(0).Length());
  EXPECT_EQ(7, job.geoSet.GetEdgeCurves()->GetCurve(0).Length());
  // Here the curve stands in the thirteenth role, the edge curves, and without a count, as the
  // role still held a single curve. The same job is read into again, so nothing of the first file
  // may be left in the upper edge.
  OldFile(181).Zeros(12).Put(true).Curve(8).Rest().Read(job);
  EXPECT_EQ(8, job.geoSet.GetEdgeCurves()->GetCurve(0).Length());
  EXPECT_FALSE(job.geoSet.IsUpperEdgeCurvePresent());
}

TEST(OldJobs, CheckSurfacesForTheSideOfTheToolHaveTheirOwnRoles) {
  // 562 is the last version without roles for these surfaces; 563 adds three flags for them. In
  // the older file the check surfaces have to move to the new roles, in the newer one they stay
  // where they are.
  for (const uint32_t version : {562u, 563u}) {
    OldFile file(version, Method::TcmSwarfMillingBased);
    file.Zeros(1);
    // Present but empty: the flag is set and the list has no meshes. That is enough to follow
    // where a role goes.
    for (int i = 0; i < 4; ++i) file.Put(true).Count(0);
    krShapeDepotInt job(kMetric);
    file.Zeros(8).Rest().Read(job);
    EXPECT_EQ(version == 563, job.geoSet.IsCheckSurfArray1Present());
    EXPECT_EQ(version == 562, job.geoSet.AreSwarfMillAdditionalCheckSurfacesForDegougingPresent());
    EXPECT_EQ(version == 562, job.geoSet.AreSwarfMillAdditionalCheckSurfacesForRetractingPresent());
    EXPECT_TRUE(job.geoSet.IsCheckSurfArray4Present());
  }
}

TEST(OldJobs, SurfacesGetAMesh) {
  OldFile file(20);
  // Version 20 kept surfaces in this role, not meshes. The counts in this file take four bytes
  // each, as it is older than 51.
  file.Zeros(1).Put(true).Count(1);
  // The unit square in the plane z = 0, so the mesh made from it must reach x = 1.
  file.Count(2).Count(2).Put(0., 0., 0., 1., 0., 1., 0., 1., 1., 0., 0., 1., 1., 1., 0., 1., uint16_t{1},
                             uint16_t{1});
  file.Count(4).Count(4).Put(0., 0., 1., 1., 0., 0., 1., 1., false, false, false);
  krShapeDepotInt job(kMetric);
  // With the absent drive surfaces and the role above these make up the 13 first roles.
  file.Zeros(11).Rest().Read(job);
  const auto meshes = job.geoSet.GetCheckSurfArray1();
  ASSERT_EQ(1u, meshes->Size());
  EXPECT_EQ(1, meshes->GetMesh(0).GetBoundingBox().max.x);
}

using Tool = misc::krAutoPointer<cadcam::krTool>;

// Joins the codes in the order in which they were reported, each followed by a blank, so that a
// row of a table can state them as one text. No lost data gives an empty text.
std::string GetCodes(const krLostData& lostData) {
  std::string codes;
  for (const auto& [name, code] : lostData) codes += std::to_string(code) + " ";
  return codes;
}

TEST(OldJobs, ParametersKeepTheirMeaning) {
  using Params = kr5axParams;
  const auto getMesh = [](Params& params) -> krTriangleMeshBasedTpCalcParams& {
    return params.GetTpCalculationMethodsParams().GetTriangleMeshBasedTpCalcParams();
  };
  const auto getShared = [&](Params& params) -> krSharedMiscParams& {
    return getMesh(params).GetSharedMiscParams();
  };
  const auto getWire = [](Params& params) -> krSharedMiscParams& {
    return params.GetTpCalculationMethodsParams().GetWireframeBasedTpCalcParams().GetSharedMiscParams();
  };
  const auto getAxis = [](Params& params) -> krToolAxisControlParams& {
    return params.GetToolAxisControlParams();
  };
  // Adds an operation if there is none. Setters and getters thus work on the same first entry,
  // whichever of them comes first.
  const auto getOperation = [](Params& params) -> krCollCtrlOpParams& {
    auto& operations = params.GetCollControl().GetCollCtrlOperations();
    if (operations.empty()) operations.emplace_back(kMetric);
    return operations[0];
  };
  // Sets both places that hold a containment offset, so that the rows for meshes and for
  // wireframes can share it. From version 211 to 355 the offset for meshes is reduced by the
  // tool's radius: with a diameter of 10, 3 becomes 3 - 5 = -2. For wireframes this begins with
  // version 350.
  const auto offset = [&](Params& params) {
    for (krSharedMiscParams* shared : {&getShared(params), &getWire(params)}) {
      shared->SetOffset2dContainmentMethod(krSharedMiscParams::Offset2dContainmentMethod::ShbOffsetInside);
      shared->SetOffset2dContainmentValue(3);
    }
  };
  // For the advanced barrel mill the contact point is reset in version 2043, but kept in 2005 and
  // 2044. Smoothing is a separate matter: an end mill loses it up to version 2129 and keeps it
  // from 2130 on.
  const auto runAtPoint = [&](Params& params) {
    params.SetRunTool(Params::toolContact::RunAtUserGivePoint);
    getAxis(params).SetSmoothingFlg(true);
  };
  const auto setPattern = [&](Pattern pattern) {
    // The returned function is called after setPattern() has ended, so it has to hold copies; a
    // reference to pattern would dangle.
    return [=](Params& params) {
      getMesh(params).SetPattern(pattern);
      params.SetMaxStepoverDistance(12);
      getOperation(params).SetStatus(true);
      getOperation(params).SetStrategy(collStrategy::CsTiltToolAway);
    };
  };
  // Undercuts decide whether an old job with constant Z may go on tilting the tool: with them the
  // collision operation stays on in version 644, without them it is switched off. They make no
  // difference to the pattern that projects curves.
  const auto setUndercuts = [&](Pattern pattern) {
    return [=](Params& params) {
      setPattern(pattern)(params);
      getMesh(params).GetMachiningAreaUndercutsParams().SetUndercutsFlg(true);
    };
  };
  const auto getOutput = [&](Params& params) { return double(getAxis(params).GetCurOutputType()); };
  const auto getRunTool = [](Params& params) { return double(params.GetRunTool()); };
  const auto getSmoothing = [&](Params& params) { return double(getAxis(params).GetSmoothingFlg()); };
  const auto getStepover = [](Params& params) { return params.GetMaxStepoverDistance(); };
  const auto getOffset = [&](Params& params) { return getShared(params).GetOffset2dContainmentValue(); };
  const auto getWireOffset = [&](Params& params) { return getWire(params).GetOffset2dContainmentValue(); };
  const auto getRamp = [&](Params& params) { return getMesh(params).GetRampLengthPercent(); };
  const auto getStatus = [&](Params& params) { return double(getOperation(params).GetStatus()); };
  // Up to version 114 the 5 is kept as a percentage. In 115 it is taken as a length and converted
  // into a percentage of the diameter: 100 * 5 / 10 = 50 for a diameter of 10.
  const auto setRamp = [&](Params& params) { getMesh(params).SetRampLengthPercent(5); };

  using cadcam::krTypedRevolvedTool;
  const cadcam::krEndMill usual;
  const Tool endMill = usual.Clone(), advanced = misc::MakeAutoPointer<cadcam::krBarrelAdvancedMill>();
  // The expected values are computed from this diameter, so the table does not depend on the
  // default size of an end mill.
  const double diameter = usual.GetToolDiameter();
  // Each row sets parameters, converts the job as one of the given version, and reads one value
  // back. Flags and enumerations are turned into double, so that one column fits all rows. Rows
  // often come in pairs, with the last version on one side of a limit and the first on the other.
  // The row without a tool shows that the stepover stays as it is when there is no diameter to
  // compare with.
  const struct {
    const char* name;
    uint32_t version;
    Tool tool;
    std::function<void(Params&)> set;
    std::function<double(Params&)> get;
    double expected;
    const char* lostData;
  } cases[] = {
      {"stepover", 316, endMill, setPattern(Pattern::TcTmbRough), getStepover, std::min(12., diameter),
       "53 55 "},
      {"later stepover", 317, endMill, setPattern(Pattern::TcTmbRough), getStepover, 12, "53 55 "},
      {"containment 210", 210, endMill, offset, getOffset, 3, "53 "},
      {"containment 211", 211, endMill, offset, getOffset, 3 - diameter / 2, "53 "},
      {"containment 355", 355, endMill, offset, getOffset, 3 - diameter / 2, "53 "},
      {"containment 356", 356, endMill, offset, getOffset, 3, "53 "},
      {"wireframe 349", 349, endMill, offset, getWireOffset, 3, "53 "},
      {"wireframe 350", 350, endMill, offset, getWireOffset, 3 - diameter / 2, "53 "},
      {"ramp 114", 114, endMill, setRamp, getRamp, 5, "53 "},
      {"ramp 115", 115, endMill, setRamp, getRamp, 500 / diameter, "53 "},
      {"barrel 2043", 2043, advanced, runAtPoint, getRunTool, 0, "82 "},
      {"barrel 2044", 2044, advanced, runAtPoint, getRunTool, 4, ""},
      {"barrel 2005", 2005, advanced, runAtPoint, getRunTool, 4, ""},
      {"barrel today", 2242, advanced, runAtPoint, getSmoothing, 0, ""},
      {"smooth 2129", 2129, endMill, runAtPoint, getSmoothing, 0, "87 "},
      {"smooth 2130", 2130, endMill, runAtPoint, getSmoothing, 1, ""},
      {"three axes", 644, endMill, setPattern(Pattern::TcTmbConstantZ), getOutput, 2, "53 55 "},
      {"no more tilting", 644, endMill, setPattern(Pattern::TcTmbConstantZ), getStatus, 0, "53 55 "},
      {"five axes", 645, endMill, setPattern(Pattern::TcTmbConstantZ), getStatus, 1, ""},
      {"undercuts", 644, endMill, setUndercuts(Pattern::TcTmbConstantZ), getStatus, 1, ""},
      {"no undercuts", 644, endMill, setUndercuts(Pattern::TcTmbProjectCurves), getOutput, 2, "53 55 "},
      {"without tool", 316, {}, setPattern(Pattern::TcTmbRough), getStepover, 12, ""},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    krShapeDepotInt job(kMetric);
    // Has to come before the row's own settings, so that a row can still change the method.
    job.params.GetTpCalculationMethodsParams().SetMethod(Method::TcmTriangleMeshBased);
    row.set(job.params);
    krLostData lostData;
    FixUpOldJob(job, row.tool, row.version, lostData);
    EXPECT_DOUBLE_EQ(row.expected, row.get(job.params));
    // The codes have to match in number and order, so a change that is not reported fails, and so
    // does one reported needlessly.
    EXPECT_EQ(row.lostData, GetCodes(lostData));
  }
}

TEST(OldJobs, TheFirstMoveSaysHowTheToolPlaneLies) {
  using Plane = kr5axParams::ToolPlaneDirTypeFor3Axis;
  const auto convert = [](uint32_t version, bool withMove) {
    krShapeDepotInt job(kMetric);
    job.originalToolPath = misc::MakeAutoPointer<cadcam::krToolPath>(kMetric);
    job.originalToolPath->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPPass>());
    job.originalToolPath->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPPass>());
    // The first move points along x and the second along z. Only if the first one counts does the
    // custom direction have x = 1.
    for (const double x : {1., 0.}) {
      const auto move = misc::MakeAutoPointer<cadcam::kr5axMove>();
      move->SetToolOrientation({x, 0, 1 - x});
      if (withMove) job.originalToolPath->AddMove(move);
    }
    ConvertOriginalToolPath(job, version);
    return job.params;
  };
  // All three versions take the direction from the toolpath, but only up to 165 does the job also
  // switch to the method based on an existing toolpath.
  for (const uint32_t version : {165u, 166u, 449u}) {
    const kr5axParams params = convert(version, true);
    EXPECT_EQ(Plane::TpdCustomDirection, params.GetToolPlaneDirTypeFor3Axis());
    EXPECT_EQ(1, params.GetToolPlaneCustomDirFor3Axis().x);
    EXPECT_EQ(version == 165,
              params.GetTpCalculationMethodsParams().GetMethod() == Method::TcmExistingToolpathBased);
  }
  // Version 450 is no longer converted, so a toolpath without moves is accepted and the direction
  // keeps its default. In 449 the same toolpath raises, because there is no direction to take.
  EXPECT_EQ(kr5axParams(kMetric).GetToolPlaneDirTypeFor3Axis(),
            convert(450, false).GetToolPlaneDirTypeFor3Axis());
  EXPECT_EQ("0 First tool axis direction not detected", GetFailure([&] { convert(449, false); }));
}

TEST(OldJobs, GeometryStandsWhereItIsReadToday) {
  // Converts a job without a tool that has just the geometry placed by set, and returns a copy of
  // the geometry afterwards.
  const auto convert = [](uint32_t version, Method method, auto set) {
    krShapeDepotInt job(kMetric);
    krTpCalcMethodsParams& methods = job.params.GetTpCalculationMethodsParams();
    methods.SetMethod(method);
    // Pattern and slicing are set for all calls, but each matters only under its own method.
    methods.GetTriangleMeshBasedTpCalcParams().SetPattern(Pattern::TcTmbGeodesic);
    methods.GetWeldingBasedTpCalcParams().SetBodyMeshSlicingFlg(true);
    set(job.geoSet);
    krLostData lostData;
    FixUpOldJob(job, {}, version, lostData);
    return job.geoSet;
  };
  const auto setTilt = [](krGeoSetInt& geos) { geos.SetTiltCurve(krCurve(krCurveInt())); };
  const auto setContainment = [](krGeoSetInt& geos) { geos.Set2dContainmentCurves({}); };
  const auto setCheck = [](krGeoSetInt& geos) { geos.SetCheckSurfArray3({}); };
  // From 315 on the file has a role of its own for the spine, so the tilt curve is no longer taken
  // for it. The containment below follows the same rule from version 340 on.
  EXPECT_TRUE(convert(314, Method::TcmPortMachiningBased, setTilt).IsPortMachiningSpinePresent());
  EXPECT_FALSE(convert(315, Method::TcmPortMachiningBased, setTilt).IsPortMachiningSpinePresent());
  EXPECT_TRUE(convert(339, Method::TcmTriangleMeshBased, setContainment).IsUserDefinedContainmentPresent());
  EXPECT_FALSE(convert(340, Method::TcmTriangleMeshBased, setContainment).IsUserDefinedContainmentPresent());
  // This rule has a lower limit, too: the check surfaces are not yet taken as the containment body
  // in 997, but they are in 1005.
  EXPECT_FALSE(convert(997, Method::TcmWeldingBased, setCheck).AreContainmentBodySurface());
  EXPECT_TRUE(convert(1005, Method::TcmWeldingBased, setCheck).AreContainmentBodySurface());
}

TEST(OldJobs, ToolsFitTheirMethod) {
  // The default is the current version, as the rules for deburring and drilling apply to the jobs
  // of today as well. Codes are checked here, so each call needs only its result examined.
  const auto convert = [](const cadcam::krTool& tool, Method method, const char* codes,
                          uint32_t version = 2242) {
    kr5axParams params(kMetric);
    params.GetTpCalculationMethodsParams().SetMethod(method);
    params.SetResearchParametersFlg(true);
    // Taken as the bottom diameter of a tapered barrel mill up to version 2030. From 2031 on the
    // tool keeps its own value, here 0.
    params.SetResearchProjectSettings(L"BarrelTaperFlatnessDiameter=0.5");
    krLostData lostData;
    const Tool result = ConvertOldTool(tool.Clone(), params, version, lostData);
    EXPECT_EQ(codes, GetCodes(lostData));
    return result;
  };
  const auto taper = convert(cadcam::krTaperMill(), Method::TcmDeburringBased, "76 ");
  EXPECT_EQ(cadcam::krCornerRadiusType::Full,
            dynamic_cast<const cadcam::krTaperMill&>(*taper).GetCornerRadiusType());
  // Converting the result once more reports nothing, as the tool already fits the method.
  convert(*taper, Method::TcmDeburringBased, "");
  EXPECT_TRUE(convert(cadcam::krSpherMill(), Method::TcmDrillingBased, "79 ").DynamicCast<cadcam::krDrill>());
  // A reamer is kept for drilling, while the spherical mill above is replaced by a drill.
  EXPECT_TRUE(convert(cadcam::krReamer(), Method::TcmDrillingBased, "").DynamicCast<cadcam::krReamer>());
  const auto getFlat = [](const Tool& tool) {
    return dynamic_cast<const cadcam::krBarrelTaperMill&>(*tool).GetBottomDiameter();
  };
  EXPECT_EQ(0.5, getFlat(convert(cadcam::krBarrelTaperMill(), Method::TcmSurfaceBased, "", 2030)));
  EXPECT_EQ(0, getFlat(convert(cadcam::krBarrelTaperMill(), Method::TcmSurfaceBased, "", 2031)));
}

}  // namespace
