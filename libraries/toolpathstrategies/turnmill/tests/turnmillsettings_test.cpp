/*
 * Checks how the parameters of a job become the settings that the turn-mill calculation works
 * with. Each test changes the parameter objects of a SettingsJob, whose Read puts them back into
 * the job and converts it. A job can be read again after further changes, which shows what a
 * single switch does.
 */
#include "toolpathstrategies/turnmill/turnmillsettings.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "engine/job/c5axistool.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krlinkparams.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"

namespace {

// The members are initialised in the order of their declaration, each from the one that holds it.
// Moving methods above params, or turnMill above methods, would read an object that doesn't exist
// yet.
struct SettingsJob {
  explicit SettingsJob(measures::krUnitsFactory::Units units) : params(units) {}

  // Works from the inside out: methods has to hold both changed objects before it goes into params
  // itself.
  TurnMillSettings Read() {
    methods.SetTurnMillingBasedTpCalcParams(turnMill);
    methods.SetRotaryMachiningBasedTpCalcParams(rotary);
    params.SetTpCalculationMethodsParams(methods);
    return ReadTurnMillParams(params, tool);
  }

  const C5AxisTool tool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions())};  // 10 wide
  kr5axParams params;
  krTpCalcMethodsParams methods = params.GetTpCalculationMethodsParams();
  krTurnMillingBasedTpCalcParams turnMill = methods.GetTurnMillingBasedTpCalcParams();
  krRotaryMachiningBasedTpCalcParams rotary = methods.GetRotaryMachiningBasedTpCalcParams();
};

}  // namespace

TEST(TurnMillSettings, MeasuresInToolDiametersOrLengths) {
  using Params = krTurnMillingBasedTpCalcParams;
  SettingsJob job(measures::krUnitsFactory::Metric);
  job.turnMill.SetStepoverToolDiameter(25);
  job.turnMill.SetAxisOffsetToolDiameter(-10);
  job.turnMill.SetAxisOffsetDistance(0.7);
  job.params.SetMaxStepoverDistance(3);
  // Until a mode is chosen the distances count, although the shares of the diameter are set too.
  EXPECT_EQ(job.Read().stepover, 3);
  EXPECT_EQ(job.Read().axisOffset, 0.7);
  job.turnMill.SetStepover(Params::Stepover::SoToolDiameter);
  job.turnMill.SetAxisOffset(Params::AxisOffset::AoToolDiameter);
  // The shares are percentages of the tool's 10: 25 gives 2.5, and -10 gives -1.
  EXPECT_DOUBLE_EQ(job.Read().stepover, 2.5);
  EXPECT_DOUBLE_EQ(job.Read().axisOffset, -1);
}

TEST(TurnMillSettings, LimitsCountInEitherOrderWhereTheyAreSwitchedOn) {
  SettingsJob job(measures::krUnitsFactory::Metric);
  job.rotary.SetRadialLimitStart(30);
  job.rotary.SetRadialLimitEnd(3);
  job.rotary.SetAxialLimitStart(50);
  job.rotary.SetAxialLimitEnd(-5);
  // The values are set but their flags are not, so the settings stay without limits.
  TurnMillSettings settings = job.Read();
  EXPECT_EQ(settings.minV, 0);
  EXPECT_EQ(settings.radialLimitStart, -TurnMillSettings::kNoLimit);
  EXPECT_EQ(settings.axialLimitEnd, TurnMillSettings::kNoLimit);
  job.rotary.SetRadialLimitFlg(true);
  job.rotary.SetAxialLimitFlg(true);
  settings = job.Read();
  // The limits were given as 30 and 3. The smaller becomes the start, and also the lowest level.
  EXPECT_EQ(settings.minV, 3);
  EXPECT_EQ(settings.radialLimitStart, 3);
  EXPECT_EQ(settings.radialLimitEnd, 30);
  EXPECT_EQ(settings.axialLimitStart, -5);
  EXPECT_EQ(settings.axialLimitEnd, 50);
}

TEST(TurnMillSettings, ResearchSwitchesHaveDefaultsInTheUnitsOfTheJob) {
  SettingsJob metric(measures::krUnitsFactory::Metric), inch(measures::krUnitsFactory::Inch);
  EXPECT_EQ(metric.Read().fastStepover, 400);
  // The default is a length of 400 mm, which is about 15.75 in a job in inches.
  EXPECT_NEAR(inch.Read().fastStepover, 400 / 25.4, 1e-9);
  EXPECT_EQ(metric.Read().transitionRadius, 5);
  // Each line of the text names one setting and replaces its default.
  metric.params.SetResearchProjectSettings(L"turnMillFastStepover=7\nturnMillPreventExitChattering=false");
  EXPECT_EQ(metric.Read().fastStepover, 7);
  EXPECT_FALSE(metric.Read().preventExitChattering);
}

TEST(TurnMillSettings, NeedsADirectionOfTheAxis) {
  SettingsJob job(measures::krUnitsFactory::Metric);
  // However short, a vector still has a direction and is brought to length 1. Zero, NaN and
  // infinity have none and are refused.
  job.rotary.SetRotationAxisDirection({0, 0, 1e-30});
  EXPECT_EQ(job.Read().axisDirection, (cadcam::krTPoint3d<double>(0, 0, 1)));
  for (const double wrong : {0.0, std::nan(""), HUGE_VAL}) {
    job.rotary.SetRotationAxisDirection({0, 0, wrong});
    EXPECT_THROW(job.Read(), misc::krException) << wrong;
  }
}
