#include "shapedepot/krshapedepot.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <regex>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/tests/teststrategy.h"
#include "mathdef/tests/units.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krcollctrlparams.h"
#include "params/krlastexit.h"
#include "params/krlinkparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpengineex.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "platform/os/tests/warnings.h"
#include "shapedepot/krhostinfo.h"
#include "shapedepot/krshapedepotint.h"
#include "shapedepot/krtessellationutils.h"
#include "shapedepot/krtxttranslator.h"

namespace {

using Method = krTpCalcMethodsParams::Method;
using measures::kInch;
using measures::kMetric;

// A job with a strategy of the test for turn-milling.
class TestJob : public krShapeDepot {
 public:
  explicit TestJob(TestStrategy::Run run = [](const auto&) {}) : krShapeDepot(kMetric) {
    GetInt().strategies = {misc::MakeAutoPointer<TestStrategy>(Method::TcmTurnMillingBased, std::move(run))};
    GetMachParam().GetTpCalculationMethodsParams().SetMethod(Method::TcmTurnMillingBased);
    SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>());
    SetUpdateHandler(handler_);
  }
  using krShapeDepot::GetInt;

 private:
  interact::krUpdateHandlerGeneric handler_;
};

// The codes of a failure, the last one first.
template <class F>
std::vector<unsigned int> GetCodes(F action) {
  std::vector<unsigned int> codes;
  try {
    action();
  } catch (const misc::krException& failure) {
    codes.push_back(failure.GetErrorCode());
    for (const auto& [code, message] : failure.GetHistory()) codes.push_back(code);
  }
  return codes;
}
using Codes = std::vector<unsigned int>;

krMeshArray MakeMeshes() {
  krMeshArray meshes;
  meshes.AddMesh(cadcam::test::MakeTorus(4, 4));
  return meshes;
}

krRotaryMachiningGeos MakeWalls() {
  krRotaryMachiningGeos geometry;
  geometry.SetWallSurfaces(MakeMeshes());
  return geometry;
}

TEST(krShapeDepot, StrategyGetsTheJobAndItsToolPathComesBack) {
  krShapeDepot::krCollisionsReport report(5);
  const auto run = [](const krTPCreatorArguments& arguments) {
    const auto& walls = *arguments.geoSet.RotaryMachiningGeos.WallSurfaces;
    for (size_t i = 0; i < walls.size(); ++i)
      arguments.toolPath->AddMove(misc::MakeAutoPointer<cadcam::kr5axMove>());
    *walls[0] = cadcam::krTMesh<double>(kMetric);  // strategies may change what they get
    arguments.detailedCollInfo.collisionInfo = 3;
    arguments.cachingIOData.outputInfo.emplace_back();
    arguments.onTheFlyData.SetMaxHeight(12);
  };
  TestJob job(run);
  const krRotaryMachiningGeos shaft = MakeWalls();
  job.SetRotaryMachiningGeos(shaft);

  EXPECT_FALSE(job.GetCalculatedToolpathHostInfo());
  const cadcam::krToolPath& toolPath = job.GetToolPath();
  EXPECT_EQ(&toolPath, &job.CalcToolPath(report));
  EXPECT_EQ(&toolPath, &job.CalcToolPath(report));
  EXPECT_EQ(1, std::distance(toolPath.begin(), toolPath.end()));
  EXPECT_EQ(32u, shaft.GetWallSurfaces()->GetMesh(0).GetTriangles().size());
  EXPECT_EQ(32u, job.GetRotaryMachiningGeos().GetWallSurfaces()->GetMesh(0).GetTriangles().size());
  EXPECT_EQ(3, report.GetCollisionInfo());
  EXPECT_EQ(1u, job.GetCachingInfo().size());
  EXPECT_EQ(12, job.GetOnTheFly5AxData().GetMaxHeight());
  EXPECT_EQ(krShapeDepot::BuildHardwareInfo(), job.GetCalculatedToolpathHostInfo()->GetHardwareInfo());

  job.ClearCalculatedToolPath();
  EXPECT_TRUE(toolPath.IsEmpty());
}

TEST(krShapeDepot, StrategiesGetTheToolInTheJobsUnits) {
  const auto tool = misc::MakeAutoPointer<cadcam::krBullMill>();
  const double diameter = tool->GetToolDiameter();
  tool->ChangeUnits(kInch);
  double width = 0;
  TestJob job([&](const krTPCreatorArguments& arguments) {
    EXPECT_EQ(kMetric, arguments.tool->GetUnits());
    width = arguments.tool->GetBoundingBox(cadcam::CuttingPart).GetSizeX();
  });
  job.SetToolInfo(tool);
  krShapeDepot::krCollisionsReport report;
  job.CalcToolPath(report);
  EXPECT_NEAR(diameter, width, 1e-9);
  EXPECT_EQ(kInch, tool->GetUnits());  // the host's stays as it was
}

TEST(krShapeDepot, FailuresKeepTheLastToolPath) {
  bool cancels = false;
  TestJob job([&](const krTPCreatorArguments& arguments) {
    arguments.toolPath->AddMove(misc::MakeAutoPointer<cadcam::kr5axMove>());
    if (cancels) throw krmiscException(6000);
  });
  krShapeDepot::krCollisionsReport report;
  const auto calculate = [&] { job.CalcToolPath(report); };
  calculate();

  cancels = true;
  EXPECT_EQ((Codes{2067, 6000}), GetCodes(calculate));
  job.GetMachParam().SetCutTolerance(0);
  EXPECT_EQ((Codes{2067, 0}), GetCodes(calculate));
  EXPECT_EQ(1u, job.BatchValidation().size());
  job.ClearToolInfo();
  EXPECT_EQ((Codes{2067, 2015}), GetCodes(calculate));
  EXPECT_EQ(2u, job.BatchValidation().size());
  EXPECT_FALSE(job.GetToolPath().IsEmpty());
}

// Such as the stock, which turn-milling leaves there. Job files hold it beside the toolpath.
TEST(krShapeDepot, FailuresKeepTheDataBesideTheToolPath) {
  const auto stock = misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(4, 4));
  size_t given = 0;
  unsigned int failure = 0;
  TestJob job([&](const krTPCreatorArguments& arguments) {
    given = arguments.onTheFlyData.GetImpellerOffsetRailVec().size();
    arguments.onTheFlyData.SetImpellerOffsetRailVec({});
    arguments.onTheFlyData.SetStockMesh(stock);
    if (failure > 0) throw krmiscException(failure);
  });
  krOnTheFly5axData data(kMetric);
  data.SetImpellerOffsetRailVec(std::vector<krImpellerOffsetRail>(3));
  job.SetOnTheFly5axData(data);
  krShapeDepot::krCollisionsReport report;
  for (const unsigned int code : {6000u, 2579u, 0u}) {
    failure = code;
    GetCodes([&] { job.CalcToolPath(report); });
    EXPECT_EQ(given, 3u);  // also after failures
    misc::krMemoryIOStream memory;
    job.Serialize(memory);
    memory.SetReadPosition(0);
    krShapeDepot opened(kMetric);
    opened.Deserialize(memory, false);
    for (const krShapeDepot* each : {static_cast<const krShapeDepot*>(&job), &std::as_const(opened)}) {
      EXPECT_EQ(each->GetOnTheFly5AxData().GetImpellerOffsetRailVec().size(), code > 0 ? 3u : 0u);
      EXPECT_EQ(each->GetOnTheFly5AxData().GetStockMesh()->GetNumberOfTriangles(), code > 0 ? 0u : 32u);
    }
  }
}

TEST(krShapeDepot, CalculationsNeedAnUpdateHandler) {
  krShapeDepot job(kMetric);
  job.GetMachParam().GetTpCalculationMethodsParams().SetMethod(Method::TcmRotaryMachiningBased);
  job.SetRotaryMachiningGeos(MakeWalls());
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>());
  krShapeDepot::krCollisionsReport report;
  EXPECT_EQ((Codes{2067, 2016}), GetCodes([&] { job.CalcToolPath(report); }));
  EXPECT_EQ(Codes{2016}, GetCodes([&] { job.Validate(); }));
  ASSERT_EQ(1u, job.BatchValidation().size());
  EXPECT_EQ(2016u, job.BatchValidation()[0].GetErrorCode());
}

// What is missing or would ruin the part is known before the calculation, which says the same.
TEST(krShapeDepot, ValidationFindsMissingGeometryAndUnfitSettings) {
  using StockType = krCollCtrlOpStockParams::StockType;
  using PartType = krTurnMillingBasedTpCalcParams::PD_PartType;
  const auto setStock = [](StockType type) {
    return [type](krShapeDepot& job) {
      job.SetRotaryMachiningGeos(MakeWalls());
      kr5axParams& params = job.GetMachParam();
      params.GetCollCtrlOpStockParams().SetStockType(type);
      params.GetTpCalculationMethodsParams().GetTurnMillingBasedTpCalcParams().SetPartType(
          PartType::PdPtGenericMesh);
    };
  };
  // With the surfaces of a shaft and of a wheel.
  const auto setLinks = [](std::function<void(krLinkParams&)> change) {
    return [change](krShapeDepot& job) {
      job.SetRotaryMachiningGeos(MakeWalls());
      krImpellerGeos wheel;
      wheel.SetBladeSurfaces(MakeMeshes());
      wheel.SetHubSurfaces(MakeMeshes());
      job.SetImpellerGeos(wheel);
      krLinkParams& links = job.GetMachParam().GetLinkParams();
      links.SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
      change(links);
    };
  };
  const auto setCheck = [&](std::function<void(krCollCtrlOpParams&)> change) {
    return [=](krShapeDepot& job) {
      setLinks([](krLinkParams&) {})(job);
      krCollCtrlOpParams& check = job.GetMachParam().GetCollControl().GetCollCtrlOperations()[0];
      check.SetStatus(true);
      change(check);
    };
  };
  const auto setAxis = [&](double z) {
    return [&, z](krShapeDepot& job) {
      setStock(StockType::StBoundingBox)(job);
      krTpCalcMethodsParams& methods = job.GetMachParam().GetTpCalculationMethodsParams();
      methods.GetRotaryMachiningBasedTpCalcParams().SetRotationAxisDirection({0, 0, z});
    };
  };
  const struct {
    const char* problem;
    Method method;
    std::function<void(krShapeDepot&)> prepare = [](krShapeDepot&) {};
  } cases[] = {
      {"There is no strategy for the calculation method",
       krShapeDepot(kMetric).GetMachParam().GetTpCalculationMethodsParams().GetMethod()},
      {"Part volume is zero", Method::TcmTurnMillingBased},
      {"Stock mode = SURFACES but", Method::TcmTurnMillingBased, setStock(StockType::StSurfaces)},
      {"Profile Curve is empty", Method::TcmTurnMillingBased, setStock(StockType::St2dContainment)},
      {"Part has no surfaces", Method::TcmTurnMillingBased,
       [&](krShapeDepot& job) {
         setStock(StockType::StBoundingBox)(job);
         job.SetRotaryMachiningGeos({});
       }},
      {"There are no wall surfaces", Method::TcmRotaryMachiningBased},
      {"rotation axis must be finite", Method::TcmRotaryMachiningBased, setAxis(HUGE_VAL)},
      {"rotation axis must be finite", Method::TcmTurnMillingBased, setAxis(HUGE_VAL)},
      {"rotation axis has no direction", Method::TcmRotaryMachiningBased, setAxis(0)},
      {"Axis direction vector must not be zero", Method::TcmTurnMillingBased, setAxis(0)},
      {"needs blade surfaces", Method::TcmMultiBladePartsBased},
      {"needs hub surfaces", Method::TcmMultiBladePartsBased,
       [](krShapeDepot& job) {
         krImpellerGeos wheel;
         wheel.SetBladeSurfaces(MakeMeshes());
         job.SetImpellerGeos(wheel);
       }},
      {"clearance area can not be Plane", Method::TcmMultiBladePartsBased, setLinks([](krLinkParams& links) {
         links.SetClearanceType(krLinkParams::ClearanceType::ClearancePlane);
       })},
      {"ApproachFeedPlaneIncremental must not be negative", Method::TcmRotaryMachiningBased,
       setLinks([](krLinkParams& links) { links.SetApproachFeedPlaneIncremental(-0.1); })},
      {"RetractFeedPlaneIncremental must not be negative", Method::TcmMultiBladePartsBased,
       setLinks([](krLinkParams& links) { links.SetRetractFeedPlaneIncremental(-12); })},
      {"RetractPlaneIncremental must not be negative", Method::TcmRotaryMachiningBased,
       setLinks([](krLinkParams& links) {
         links.GetLastExit().SetType(krLastExit::Type::UseRapidDistance);
         links.SetRetractPlaneIncremental(-3);
       })},
      // Rotary jobs clear on a cylinder, whatever they say.
      {"ClearanceRadiusIncrement must not be negative", Method::TcmRotaryMachiningBased,
       setLinks([](krLinkParams& links) {
         links.SetClearanceType(krLinkParams::ClearanceType::ClearancePlane);
         links.SetClearancePlaneIncrementalHeight(-3);
         links.SetClearanceRadiusIncrement(-3);
       })},
      {"ClearanceRadiusIncrement must not be negative", Method::TcmMultiBladePartsBased,
       setLinks([](krLinkParams& links) { links.SetClearanceRadiusIncrement(-12); })},
      {"ClearancePlaneIncrementalHeight must not be negative", Method::TcmMultiBladePartsBased,
       [&](krShapeDepot& job) {
         setLinks([](krLinkParams& links) {
           links.SetClearanceType(krLinkParams::ClearanceType::ClearancePlane);
           links.SetClearancePlaneIncrementalHeight(-10);
         })(job);
         job.GetMachParam().SetResearchParametersFlg(true);
         job.GetMachParam().SetResearchProjectSettings(L"SurfBasedLinks=1");
       }},
      {"can only report collisions", Method::TcmMultiBladePartsBased,
       setCheck([](krCollCtrlOpParams&) {})},  // the default retracts the tool
      {"can't check drive surfaces", Method::TcmMultiBladePartsBased, setCheck([](krCollCtrlOpParams& check) {
         check.SetStrategy(collStrategy::CsReportCollisions);
         check.SetCheckDriveSurfaces(true);
       })},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.problem);
    krShapeDepot job(kMetric);
    job.GetMachParam().GetTpCalculationMethodsParams().SetMethod(row.method);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>());
    interact::krUpdateHandlerGeneric handler;
    job.SetUpdateHandler(handler);
    row.prepare(job);
    const auto problems = job.BatchValidation();
    ASSERT_EQ(1u, problems.size());
    const misc::krstring problem = problems[0].GetMessage();
    EXPECT_NE(std::string::npos, misc::ToNarrowString(problem).find(row.problem));
    EXPECT_EQ(problem, misc::GetException([&] { job.Validate(); }).GetMessage());
    krShapeDepot::krCollisionsReport report;
    EXPECT_EQ(problem, misc::GetException([&] { job.CalcToolPath(report); }).GetHistory().at(0).second);
  }
}

// Hosts may leave anything in what a job doesn't use.
TEST(krShapeDepot, ValidationLeavesUnusedLinkDistancesAlone) {
  krShapeDepot job(kMetric);
  job.GetMachParam().GetTpCalculationMethodsParams().SetMethod(Method::TcmRotaryMachiningBased);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>());
  interact::krUpdateHandlerGeneric handler;
  job.SetUpdateHandler(handler);
  job.SetRotaryMachiningGeos(MakeWalls());
  krLinkParams& links = job.GetMachParam().GetLinkParams();
  links.SetRetractPlaneIncremental(-1);
  links.SetClearancePlaneIncrementalHeight(-1);
  EXPECT_TRUE(job.BatchValidation().empty());
}

TEST(krShapeDepot, MeshesNeedFinitePoints) {
  TestJob job;
  krRotaryMachiningGeos geometry;
  cadcam::krTMesh<double> mesh = cadcam::test::MakeTorus(4, 4);
  mesh.ChangePoints([](auto& points) { points[7].y = std::nan(""); });
  krMeshArray walls;
  walls.AddMesh(mesh);
  geometry.SetWallSurfaces(walls);
  job.SetRotaryMachiningGeos(geometry);
  krShapeDepot::krCollisionsReport report;
  EXPECT_EQ((Codes{2067, 2000, 3514}), GetCodes([&] { job.CalcToolPath(report); }));
  EXPECT_EQ((Codes{2000, 3514}), GetCodes([&] { job.BatchValidation(); }));
}

TEST(krShapeDepot, HintsAtTheCauseWhenMemoryRunsOut) {
  TestJob job([](const auto&) -> void { throw std::bad_alloc(); });
  krShapeDepot::krCollisionsReport report;
  EXPECT_THROW(job.CalcToolPath(report), std::bad_alloc);

  job.GetInt().params.GetTpCalculationMethodsParams().SetMethod(Method::TcmSurfaceBased);
  job.GetMachParam().SetCurCutType(kr5axParams::cutType::CutProjectCurves);
  std::vector<misc::krstring> reasons;
  krSurfArray surfaces;
  for (int i = 0; i < 500; ++i) surfaces.AddSurface(krSurface(krSurfaceInt()));
  krGeoSetInt geoSet;
  EXPECT_FALSE(GetPossibleFailureReasons(job.GetMachParam(), geoSet, reasons));
  geoSet.SetDriveSurfArray(surfaces);
  EXPECT_FALSE(GetPossibleFailureReasons(job.GetMachParam(), geoSet, reasons));
  surfaces.AddSurface(krSurface(krSurfaceInt()));
  geoSet.SetDriveSurfArray(surfaces);
  EXPECT_TRUE(GetPossibleFailureReasons(job.GetMachParam(), geoSet, reasons));
}

TEST(krShapeDepot, CopyHasAllButTheHostsThingsForItself) {
  TestJob job;
  cadcam::krToolPath original(kMetric);
  original.AddMove(misc::MakeAutoPointer<cadcam::kr5axMove>());
  job.SetOriginalToolPath(original);
  job.SetOrthoAtParameterization(2, {1, 0, 0});
  job.GetMachParam().SetCutTolerance(0.5);
  job.SetCalcTimeMs(7);
  job.GetInt().lostData = {{L"Offset"}};
  krShapeDepot copy(kInch);
  const kr5axParams& params = copy.GetMachParam();
  const cadcam::krToolPath& toolPath = copy.GetToolPath();
  copy = job;
  EXPECT_EQ(&params, &copy.GetMachParam());
  EXPECT_EQ(&toolPath, &copy.GetToolPath());
  copy = *&copy;

  job.SetOrthoAtParameterization(3, {1, 0, 0});
  job.RemoveOriginalToolPath();
  EXPECT_EQ(1u, copy.GetOriginalTPOrthoList().size());
  EXPECT_FALSE(copy.GetOriginalToolPath().IsEmpty());
  EXPECT_EQ(Codes{2029}, GetCodes([&] { job.GetOriginalToolPath(); }));
  EXPECT_EQ(kMetric, copy.GetUnits());
  EXPECT_EQ(0.5, copy.GetMachParam().GetCutTolerance());
  EXPECT_EQ(7u, copy.GetCalcTimeMs());
  ASSERT_EQ(1u, copy.GetLostData().size());
  EXPECT_EQ(L"Offset", copy.GetLostData()[0].name);
  EXPECT_EQ(job.GetToolInfo().Get(), copy.GetToolInfo().Get());
  EXPECT_NE(&job.GetToolPath(), &copy.GetToolPath());
  EXPECT_EQ(L"", copy.GetSystemInfo());
  EXPECT_EQ(krShapeDepot::BuildVersionInfo(), copy.GetVersionInfo());
}

TEST(krShapeDepot, OrthoDirectionsOfNearlyEqualParametersAreOne) {
  krShapeDepot job(kMetric);
  EXPECT_EQ(Codes{0}, GetCodes([&] { job.GetOriginalTPOrthoList(); }));
  job.SetOriginalTPOrthoList({});
  EXPECT_FALSE(job.HasOriginalTPOrthoList());
  job.SetOrthoAtParameterization(2, {1, 0, 0});
  job.SetOrthoAtParameterization(2 + 5e-13, {0, 1, 0});
  EXPECT_EQ(1u, job.GetOriginalTPOrthoList().size());
  EXPECT_EQ(1, job.GetOriginalTPOrthoList().begin()->second.y);
  const krShapeDepot::krOrthoList& list = job.GetOriginalTPOrthoList();
  job.SetOrthoAtParameterization(2 + 1e-11, {0, 1, 0});
  EXPECT_EQ(2u, list.size());
  job.SetOriginalTPOrthoList({{1, {1, 0, 0}}});
  EXPECT_EQ(1u, list.size());
}

TEST(krShapeDepot, CollisionStatusHasTenBits) {
  EXPECT_EQ(1023, krShapeDepot::krCollisionsReport(1023).GetCollisionInfo());
  EXPECT_THROW(krShapeDepot::krCollisionsReport(1024), misc::krException);
  EXPECT_THROW(krShapeDepot::krCollisionsReport(-1), misc::krException);
}

TEST(krStlTranslator, ReadsWhatItWrites) {
  const ScratchFolder folder;
  krStlTranslator::StlWrite(folder.Path("part.stl"), cadcam::test::MakeTorus(4, 4));
  const auto mesh = krStlTranslator::StlRead(folder.Path("part.stl"), kInch);
  EXPECT_EQ(32u, mesh->GetTriangles().size());
  EXPECT_EQ(kInch, mesh->GetUnits());
  EXPECT_EQ(Codes{2255}, GetCodes([&] { krStlTranslator::StlRead(folder.Path("none.stl"), kInch); }));
}

TEST(krStlTranslator, WarnsOfFilesWithoutTriangles) {
  const ScratchFolder folder;
  folder.Store("clamps.stl", "solid clamps\nendsolid clamps\n");
  os::test::Warnings warnings;
  EXPECT_EQ(0u, krStlTranslator::StlRead(folder.Path("clamps.stl"), kMetric)->GetNumberOfTriangles());
  EXPECT_EQ(std::vector<std::wstring>{L"clamps.stl has no triangles"}, warnings.texts);
}

TEST(krTXTTranslator, ReadsPointsAndNothingElse) {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  const ScratchFolder folder;
  const misc::krstring path = folder.Path("points.txt");
  const auto read = [&](const std::string& text) {
    std::ofstream(misc::ToNarrowString(path)) << text;
    Points points{{9, 9, 9}};
    try {
      krTXTTranslator::TXTRead(path, points);
    } catch (const misc::krException& failure) {
      EXPECT_EQ(L"Parse error in krTTXTTranslator::Read", failure.GetMessage());
    }
    return points;
  };
  EXPECT_EQ((Points{{1, 2, 3}, {45, -2, 0.5}}),
            read("1 2 3\r\n \t\r\n4.5e1\t-2  +.5" + std::string(5000, ' ')));
  for (const char* wrong : {"1 2", "1 2 3 4", "1,2,3", "1 2 1e", "1 2 1.5-3", "1 2 inf", "1 2 3\n4", "\n \n"})
    EXPECT_EQ(Points({{9, 9, 9}}), read(wrong)) << wrong;
  Points points;
  EXPECT_THROW(krTXTTranslator::TXTRead(folder.Path("none.txt"), points), misc::krException);
}

TEST(krTessellationUtils, ToleranceFollowsTheMethod) {
  kr5axParams params(kMetric);
  params.SetCutTolerance(0.01);
  krTessellator::TessellationParams settings;
  settings.SetMaximumEdgeLengthFlg(true);
  const auto get = [&](int method, misc::krAutoPointer<cadcam::krTool> tool) {
    params.GetTpCalculationMethodsParams().SetMethod(Method(method));
    krTessellationUtils::GetOptimumTessellationSettings(tool, params, settings);
    return settings.GetTriangulationTolerance();
  };
  EXPECT_DOUBLE_EQ(0.01 / 3.6, get(3, {}));
  EXPECT_FALSE(settings.GetMaximumEdgeLengthFlg());
  const auto mill = misc::MakeAutoPointer<cadcam::krEndMill>();
  EXPECT_DOUBLE_EQ(std::sqrt(mill->GetToolDiameter() * 0.01 - 0.0001) * 1.6 / 3.6, get(8, mill));
  for (const int none : {-1, 6, 15}) EXPECT_EQ(Codes{0}, GetCodes([&] { get(none, mill); })) << none;
}

TEST(krShapeDepot, TellsWhatItRunsOn) {
  EXPECT_EQ(L"Version:2019.08.3.2, Revision: 880161.", krShapeDepot(kMetric).GetVersionInfo());
  const std::string hardware = misc::ToNarrowString(krShapeDepot::BuildHardwareInfo());
  EXPECT_TRUE(std::regex_match(hardware,
                               std::regex("\\S.*; Cores: \\d+/\\d+; RAM: \\d+GB; caching (en|dis)abled\\.")))
      << hardware;
}

TEST(krHostInfo, MemoryIsRoundedUp) {
  constexpr uint64_t gb = uint64_t{1} << 30;
  EXPECT_EQ(16u, krHostInfo::RoundUpToGb(16 * gb));
  EXPECT_EQ(17u, krHostInfo::RoundUpToGb(16 * gb + 1));
  EXPECT_EQ(16u, krHostInfo::RoundUpToGb(16 * gb - gb / 2));
  EXPECT_GE(krHostInfo::GetInstalledMemoryGb(), 1u);
}

TEST(kr5axUIParams, FileNamesAreUnique) {
  kr5axUIParams params(kMetric);
  for (const wchar_t* path : {L"C:\\a\\part.stl", L"/b/part.stl", L"part.stl", L"part.stl (1)"})
    params.AddFileName(path);
  EXPECT_EQ((std::vector<misc::krstring>{L"part.stl", L"part.stl (1)", L"part.stl (2)", L"part.stl (1) (1)"}),
            params.GetFileNames());
}

TEST(kr5axUIParams, AxisKeepsItsValuesWhenOnlyTheUnitsChange) {
  kr5axUIParams params(kMetric);
  krAxisDefinition axis(kMetric);
  axis.SetBasePointAndEndPoint({25.4, 0, 0}, {25.4, 0, 0});
  EXPECT_THROW(params.SetAxisDefinition(axis), kr5axParamsEx);
  axis.SetBasePointAndEndPoint({25.4, 0, 0}, {25.4, 0, 1});
  params.SetAxisDefinition(axis);
  params.ChangeUnits(kInch);
  EXPECT_NEAR(1, params.GetAxisDefinition().GetBasePoint().x, 1e-12);
  params.ChangeUnits(kMetric, true);
  EXPECT_NEAR(1, params.GetAxisDefinition().GetBasePoint().x, 1e-12);
  EXPECT_EQ(kMetric, params.GetAxisDefinition().GetUnits());
}

}  // namespace
