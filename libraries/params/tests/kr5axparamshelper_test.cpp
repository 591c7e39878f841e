/*
 * Tests the questions asked about a parameter set, the check of rest roughing tools and the lookup
 * of switches in the settings text. MakeParams sets just the method, so the tests built on it also
 * lean on the defaults of a new set. Some getters hand out references into the set, which the
 * tests use to change it between two checks.
 */
#include "params/kr5axparamshelper.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "misc/krexception.h"
#include "params/kr5axparams.h"
#include "params/kr5axparamsvalidator.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krresearchproject.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"

namespace {

using Helper = kr5axParamsHelper;
using Method = krTpCalcMethodsParams::Method;

kr5axParams MakeParams(Method method) {
  kr5axParams params(measures::krUnitsFactory::Metric);
  params.GetTpCalculationMethodsParams().SetMethod(method);
  return params;
}

TEST(kr5axParamsHelper, ThreadTappingIsNoDrilling) {
  // Otherwise loading a job would replace its thread tap by a drill.
  const kr5axParams tapping = MakeParams(Method::TcmHoleMakingBased);
  // No strategy is set, so the default of the hole making method is what has to count as tapping.
  EXPECT_TRUE(Helper::IsHoleMakingThreadTappingStrategy(tapping));
  EXPECT_FALSE(Helper::IsDrillingBased(tapping));
  EXPECT_TRUE(Helper::IsDrillingBased(MakeParams(Method::TcmDrillingBased)));
}

TEST(kr5axParamsHelper, PatternsCountOnlyForTheirMethod) {
  kr5axParams params = MakeParams(Method::TcmTriangleMeshBased);
  EXPECT_TRUE(Helper::IsTmb3AxisPatterns(params));
  params.GetTpCalculationMethodsParams().GetTriangleMeshBasedTpCalcParams().SetPattern(
      krTriangleMeshBasedTpCalcParams::Pattern::TcTmbConstantZ);
  EXPECT_TRUE(Helper::IsTMBConstantZ(params));
  // The mesh pattern chosen above stays stored while the method changes, so a helper that looked
  // at the pattern alone would still say yes.
  params.GetTpCalculationMethodsParams().SetMethod(Method::TcmWireframeBased);
  EXPECT_FALSE(Helper::IsTMBConstantZ(params));
  EXPECT_TRUE(Helper::IsWFB5AxisProfile(params));
  EXPECT_FALSE(Helper::IsWfb3AxisPatterns(params));
}

TEST(kr5axParamsHelper, OneStandardDirectionIsEnough) {
  kr5axParams params = MakeParams(Method::TcmTriangleMeshBased);
  auto& directions = params.GetTpCalculationMethodsParams()
                         .GetTriangleMeshBasedTpCalcParams()
                         .GetMachiningDirectionsForMesh();
  directions.front() = {0, 1, 0};
  EXPECT_TRUE(Helper::IsValidMachiningDirection(params));
  params.SetWorkingCoordinateSystem({{}, {0, 0, 1}, {0, 1, 0}, {-1, 0, 0}});
  EXPECT_FALSE(Helper::IsValidMachiningDirection(params));
  // The length of 5 shows that a direction need not be a unit vector.
  directions.front() = {0, 0, 5};
  EXPECT_TRUE(Helper::IsValidMachiningDirection(params));
}

TEST(kr5axParamsHelper, AutomaticTiltingNeedsAnActiveOperation) {
  kr5axParams params = MakeParams(Method::TcmSurfaceBased);
  krCollCtrlOpParams& operation = params.GetCollControl().GetCollCtrlOperations()[2];
  operation.SetStrategy(collStrategy::CsTiltToolAway);
  operation.SetAvoidTiltDir(collAvoidTiltDir::AvoidAutomatic);
  EXPECT_FALSE(Helper::IsAutomaticTiltTool(params));
  // Strategy and tilt direction were already right for this operation; the status alone turns the
  // answer.
  operation.SetStatus(true);
  EXPECT_TRUE(Helper::IsAutomaticTiltTool(params));
}

cadcam::krTypedRevolvedTool::Dimensions MakeDimensions(double diameter) {
  return {measures::krUnitsFactory::Metric,
          diameter,
          20,
          40,
          cadcam::krHolderDefinition(measures::krUnitsFactory::Metric),
          cadcam::krArborDefinition(measures::krUnitsFactory::Metric)};
}

TEST(kr5axParamsHelper, BallToolsAreRoundToTheAxis) {
  using cadcam::krCornerRadiusType;
  EXPECT_TRUE(Helper::IsBallTool(cadcam::krSpherMill()));
  EXPECT_TRUE(Helper::IsBallTool(cadcam::krLolMill()));
  // A corner radius of 5 is half the diameter of 10 and leaves no flat at the tip; the radius of 4
  // below leaves 10 - 2 * 4 = 2.
  EXPECT_TRUE(Helper::IsBallTool(cadcam::krBullMill(MakeDimensions(10), 5)));
  EXPECT_TRUE(Helper::IsBallTool(
      cadcam::krTaperMill(MakeDimensions(10), {.angle = 5, .cornerRadiusType = krCornerRadiusType::Full})));
  EXPECT_FALSE(Helper::IsBallTool(cadcam::krBullMill(MakeDimensions(10), 4)));
  EXPECT_FALSE(Helper::IsBallTool(cadcam::krEndMill()));
  EXPECT_FALSE(Helper::IsBallTool(cadcam::krDrill()));
}

TEST(kr5axParamsValidator, RestRoughingNeedsAFormerToolThatIsNotSmaller) {
  // For a tool of diameter 10 the former one needs at least 10, and its corner radius must lie
  // between 0 and half its own diameter: 12 allows up to 6, so 7 fails, while 10 with 5 just
  // passes.
  struct {
    double diameter, cornerRadius;
    bool isValid;
  } const cases[] = {{12, 2, true}, {10, 0, true},  {10, 5, true},
                     {9, 0, false}, {12, 7, false}, {12, -1, false}};
  const cadcam::krEndMill tool(MakeDimensions(10));
  krTriangleMeshBasedTpCalcParams params(measures::krUnitsFactory::Metric);
  EXPECT_TRUE(kr5axParamsValidator::AreRestRoughingToolParamsValid(params, tool));
  krMachiningAreaRoughingParams& roughing = params.GetMachiningAreaRoughingParams();
  roughing.SetRestRoughFlg(true);
  for (const auto& c : cases) {
    roughing.SetRoughingToolDiameter(c.diameter);
    roughing.SetRoughingToolCornerRad(c.cornerRadius);
    // The inch copy meets the same metric tool, so lengths have to be converted before they are
    // compared: 12 mm are about 0.47 inch, which as a bare number would look smaller than 10. The
    // original stays metric for the next case.
    krTriangleMeshBasedTpCalcParams inch = params;
    inch.ChangeUnits(measures::krUnitsFactory::Inch);
    for (const auto* p : {&params, &inch}) {
      EXPECT_EQ(kr5axParamsValidator::AreRestRoughingToolParamsValid(*p, tool), c.isValid)
          << c.diameter << " " << c.cornerRadius;
    }
  }
}

TEST(krResearchProject, ReadsOneSwitchALine) {
  kr5axParams params(measures::krUnitsFactory::Metric);
  EXPECT_EQ(krResearchProject::GetDoubleParam(params, L"Gap", 0.5), 0.5);
  // Line ends are mixed, Gap has blanks around its equals sign, and the File value holds a second
  // one, so a line has to be split at the first.
  params.SetResearchProjectSettings(
      L"Gap = 2.5\r\nCount=-3\nOn=1\nOff=False\nFile=%KR_TEST_FOLDER%/a=b.txt "
      L"%KR_TEST_MISSING%\nWrong=x\nGap2=7");
  EXPECT_EQ(krResearchProject::GetDoubleParam(params, L"Gap", 0.5), 2.5);
  EXPECT_EQ(krResearchProject::GetIntParam(params, L"Count", 1), -3);
  EXPECT_TRUE(krResearchProject::GetBoolParam(params, L"On", false));
  EXPECT_FALSE(krResearchProject::GetBoolParam(params, L"Off", true));
  // A key counts only as a whole: the tail of Count finds nothing and gives the default.
  EXPECT_EQ(krResearchProject::GetIntParam(params, L"ount", 4), 4);
  EXPECT_THROW(krResearchProject::GetDoubleParam(params, L"Wrong", 0), misc::krException);
  // Set after the settings were stored, so the variable is replaced at lookup; one that isn't
  // defined stays as written.
  setenv("KR_TEST_FOLDER", "/tmp", 1);
  EXPECT_EQ(krResearchProject::GetStringParam(params, L"File", L""),
            misc::krstring(L"%KR_TEST_FOLDER%/a=b.txt %KR_TEST_MISSING%"));
  EXPECT_EQ(krResearchProject::GetStringParamExp(params, L"File", L""),
            misc::krstring(L"/tmp/a=b.txt %KR_TEST_MISSING%"));
}

}  // namespace
