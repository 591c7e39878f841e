/*
 * Checks the indented text that SaveParametersText makes of a kr5axParams. Each test starts from
 * metric defaults, puts some members into a state that brings out a certain form of line, and
 * looks for pieces of the result. Whole dumps are never compared, so a new parameter elsewhere
 * doesn't break the tests. Line breaks and tabs belong to the expected pieces, since the number of
 * tabs shows how deep a value is nested. The tests share no state.
 */
#include "shapedepot/dump/parameterstext.h"

#include <gtest/gtest.h>

#include <sstream>

#include "misc/tests/trappingerrors.h"
#include "params/kr5axparams.h"
#include "params/kradditivefdmparams.h"
#include "params/kradditiveparams.h"
#include "params/kradditiveslmbuildorderelement.h"
#include "params/kradditiveslmbuildparams.h"
#include "params/kradditiveslmparams.h"
#include "params/kradditiveslmpartparams.h"
#include "params/krccwith2degoptionslist.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/kriparamsmediator.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkparams.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmultiaxisroughingbasedtpcalcparams.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krtpcalcmethodsparams.h"
#include "post/krmachdef.h"

namespace {

constexpr auto Metric = measures::krUnitsFactory::Metric;

// Its two answers differ, so the text shows whether each line got the right one. One object below
// receives this mediator while another has none, which brings out both the full form and the empty
// one.
struct Mediator : krIParamsMediator {
  bool GetAdaptiveFlag() const override { return true; }
  bool IsDefault() const override { return false; }
};

// Uses a new stream each time, so the result is the dump alone, from its first character.
std::wstring Write(const kr5axParams& params) {
  std::wostringstream text;
  krGeoSaver::SaveParametersText(text, params);
  return text.str();
}

TEST(SaveParametersText, StartsWhereTheStreamStandsAndEndsWithoutALineBreak) {
  std::wostringstream text;
  // What the stream already holds must stay, and the class line must follow it directly, without a
  // line break. The last value, YLimitMin, has none after it either.
  text << L"Parameters:";
  krGeoSaver::SaveParametersText(text, kr5axParams(Metric));
  EXPECT_TRUE(
      text.str().starts_with(L"Parameters:class kr5axParams\n\t2dContainmentParams = class "
                             L"kr2dContainmentParams\n\t\tIsUsedFlg = false"));
  EXPECT_TRUE(text.str().ends_with(L"\n\tYLimitMax = 0.000000\n\tYLimitMin = 0.000000"));
}

TEST(SaveParametersText, HasNoErrorsThatTrap) {
  const kr5axParams params(Metric);
  // Declared after the parameters, so it is in force while they are written but not yet while they
  // are built.
  const TrappingErrors host;
  EXPECT_FALSE(Write(params).empty());
}

TEST(SaveParametersText, WritesEachFormOfLine) {
  kr5axParams params(Metric);
  // Two equal entries must give Item#0 and Item#1 and a count of 2. FixtureStockRemainParams stays
  // empty and shows the form without items.
  params.SetAdditionalStockRemainParams(std::vector(2, kr5axParams::StockRemainParams(Metric)));
  // 99 has no text, so the line for CurCutType must end after the equals sign.
  params.SetCurCutType(static_cast<kr5axParams::cutType>(99));
  // This gap is written as its bare value, 2.500000, while the gap between slices, which isn't set
  // here, is written as a whole object.
  params.GetLinkParams().GetLinkBetweenPasses().GetGapSize().SetValue(2.5);
  // The default list must hold at least one operation, or front() would be undefined.
  krCollCtrlOpParams& operation = params.GetCollControl().GetCollCtrlOperations().front();
  // With this value set, StockToLeave is expected to fail, while the line after it still shows
  // 0.250000 for XY.
  operation.SetStockToLeaveXY(0.25);
  operation.GetCCWith2DegOptionsList().SetOptionList(
      {{krCCWith2DegOptionsList::CCWith2DegOptions::MinimizeTiltAxisMoves, true}});
  krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  using PrintOrder = krAdditiveFDMParams::PrintOrder;
  // Two entries, because the first stands on the line of the list's own name and only the later
  // ones begin a new line.
  methods.GetAdditiveParams().GetFDMParams().SetPrintOrder(
      {PrintOrder::PrintOrderWall, PrintOrder::PrintOrderBrim});
  methods.GetAdditiveParams().GetSLMParams().GetDefaultPartParams().GetBuildParams().SetBuildOrder(
      {krAdditiveSLMBuildOrderElement(Metric)});
  krMachiningAreaRoughingParams& area =
      methods.GetMultiaxisRoughingBasedTpCalcParams().GetMachiningAreaRoughingParams();
  // Without this the area's mediator would be missing, and the lines for AdaptiveFlag and
  // IsDefault could not appear.
  area.SetIParamsMediator(misc::MakeAutoPointer<Mediator>());
  area.SetZValues4DepthStep({-1.5});

  const std::wstring text = Write(params);
  // Most pieces begin with a line break and run on into the next member, which fixes both depth
  // and order. A plain value inside a count or a list repeats the tabs of its line before Data:
  // the count at depth one reads "= \tData = 2", and the item at depth five has five tabs there.
  const wchar_t* expected[] = {
      // Lists and counts
      L"\n\tAdditionalStockRemainParams = class Collection\n\t\tItem#0 = class StockRemainParams"
      L"\n\t\tItem#1 = class StockRemainParams\n\tAdditionalStockRemainParamsCount = \tData = 2\n\tAddMedial",
      L"\n\tFixtureStockRemainParams = class Collection\n\tFixtureStockRemainParamsCount = \tData = 0\n",
      L"\n\t\t\t\tPrintOrder = \t\t\t\tPrintOrder0 = Print order wall\n\t\t\t\tPrintOrder1 = Print order "
      L"brim\n",
      L"\n\t\t\t\tAlternatePrintOrder = \n\t\t\t\tAlternatePrintOrderFlg = false\n",
      L"ZValues4DepthStep = class Collection\n\t\t\t\t\tItem#0 = \t\t\t\t\tData = -1.500000\n",
      L"OptionList = class Collection\n\t\t\t\t\t\tItem#0 = class Pair\n\t\t\t\t\t\t\tFirst = Minimize tilt "
      L"axis "
      L"moves\n\t\t\t\t\t\t\tSecond = true\n",
      // Enumerations: a value without a text, a key that stands twice
      L"\n\tCurCutType = \n\tCurMachType = Machtype oneway\n",
      L" = class krAdditiveSLMBuildOrderElement\n\t\t\t\t\t\t\t\tPathAttribute = "
      L"\t\t\t\t\t\t\t\tPathAttribute = KR_ADDITIVE_SLM_PATH_ANY\n",
      // One value of a nested object, and the whole object
      L"\n\t\tLinkBetweenPasses = class krLinkBetweenPasses\n\t\t\tGapSize = "
      L"2.500000\n\t\t\tLargeMoveHandling",
      L"\n\t\tLinkBetweenSlices = class krLinkBetweenSlices\n\t\t\tGapSize = class "
      L"krPercentOrValueParameter\n",
      // An axis definition shows only its keys
      L"\n\t\tProjectionAxisDef = class krAxisDefinition\n\t\t\tBasePoint = \n\t\t\tDirection = "
      L"\n\t\t\tEndPoint = \n"
      L"\t\t\tSelectionType = Base point and direction\n\t\tProjectionAxisDirection = class krTPoint3d\n"
      L"\t\t\tIsExactlyZero = false\n\t\t\tLength2 = 1.000000\n\t\t\tToString = (0.00000, 0.00000, "
      L"1.00000)\n",
      // Objects that may be missing
      L"IParamsMediator = class krIParamsMediator\n\t\t\t\t\tAdaptiveFlag = true\n\t\t\t\t\tIsDefault = "
      L"false\n",
      L"\n\t\t\t\tIParamsMediator = \n\t\t\t\tIsOverhangAreaSet = false\n",
      // Failures cost their own line, and what follows stands at its usual depth
      L"\n\tMachDef = exception catched\n\tMachDirForOneWay = Dir climb\n",
      L"\n\t\t\t\tStockToLeave = exception catched\n\t\t\t\tStockToLeaveXY = 0.250000\n",
      L"\n\t\t\t\t\t\t\tSize = exception catched\n\t\t\t\t\t\t\tSizeX = exception catched\n",
  };
  // Each piece is looked for on its own, so the order of the entries doesn't matter, and the
  // message names the piece that is missing.
  for (const std::wstring line : expected) {
    EXPECT_NE(text.find(line), text.npos) << misc::ToNarrowString(line);
  }
}

TEST(SaveParametersText, AnEmptyOperationListFailsOnlyWhereAnOperationIsRead) {
  kr5axParams params(Metric);
  // The list itself must still be written, as a collection without items. Only
  // ExtendToolToInfinityFlg, which needs an operation, fails, and the next member has its usual
  // line.
  params.GetCollControl().GetCollCtrlOperations().clear();
  EXPECT_NE(Write(params).find(L"\n\t\tCollCtrlOperations = class Collection"
                               L"\n\t\tExtendToolToInfinityFlg = exception catched"
                               L"\n\t\tHasReportCollisionOps = false\n"),
            std::wstring::npos);
}

TEST(SaveParametersText, WritesTheMachine) {
  kr5axParams params(Metric);
  // By default MachDef shows as a failure, as the test of all forms expects, so a machine has to
  // be set here. It has one rotation axis and a newly made matrix as its holder transform, which
  // must come out as the identity.
  params.SetMachDef(misc::MakeAutoPointer<post::kr4axMachDef>(
      post::krMachDefData{.spindleDir = {0, 0, 1},
                          .rotationAxes = {{.direction = {0, 0, 1}}},
                          .holderTransform = misc::MakeAutoPointer<cadcam::krMatrix<double, 4, 4>>(),
                          .machineDefinitionType = post::krMachDef::MachineDefinitionType::Turning}));
  const std::wstring text = Write(params);
  EXPECT_NE(
      text.find(
          L"\n\tMachDef = class krMachDef\n\t\tArrowDirectionPtr = \n\t\tHolderTransform = class krMatrix"
          L"\n\t\t\tData = [(1.00000, 0.00000, 0.00000, 0.00000) (0.00000, 1.00000, 0.00000, 0.00000) "
          L"(0.00000, 0.00000, 1.00000, 0.00000) (0.00000, 0.00000, 0.00000, 1.00000)]"
          L"\n\t\t\tIsHomogenous = true\n\t\tHolderTransformInv = class krMatrix"),
      std::wstring::npos);
  // The text for the turning type begins with a blank of its own, hence two blanks after the
  // equals sign.
  EXPECT_NE(text.find(L"\n\t\tIsSpindleDefinedAsVector = true\n\t\tIsSystemOrthogonal = true"
                      L"\n\t\tMachineDefinitionType = Turning machine\n\t\tMachineTurningType =  3tr 1rot\n"),
            std::wstring::npos);
}

}  // namespace
