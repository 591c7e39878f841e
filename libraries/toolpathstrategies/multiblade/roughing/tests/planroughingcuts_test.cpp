/*
 * Checks the order, direction and level of the cuts planned for one rough area. Each case sets the
 * job's parameters, plans the cuts and turns the plan into a short text with Describe(), which is
 * compared with the expected one. The areas hold just one slice without cuts, since the plan
 * depends here on the cut count, the parameters and whether a direction is incomplete.
 */
#include "toolpathstrategies/multiblade/roughing/planroughingcuts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krtpcalcmethodsparams.h"

namespace {

using namespace RotConfSpace;
using Ordering = krImpellerCutParams::CutOrdering;
using Direction = krImpellerCutParams::CutDirection;

std::shared_ptr<krDirRoughingArea> MakeDirection(bool isIncomplete) {
  const auto slice = std::make_shared<krSlice>();
  slice->SetIncomplete(isIncomplete);
  const auto area = std::make_shared<krDirRoughingArea>();
  (*area)[0] = slice;
  return area;
}

// Fields that a case doesn't name keep these defaults: from the centre outwards, starting at the
// leading edge, with no levels in between.
struct Case {
  const char* name;
  Ordering ordering = Ordering::CoFromCenterAway;
  Direction direction = Direction::CdZigStartFromLeadEdge;
  const wchar_t* switches = L"";
  int intermediateSlices = 0;
  bool isFirstIncomplete = false, isSecondIncomplete = false;
  // Each cut as its place in percent, with its direction: + for the one that starts at the leading edge. A
  // new level begins with its percentage.
  const char* expected;
};

std::string Describe(const std::vector<krPlannedCut>& cuts) {
  std::ostringstream text;
  // Starts at 0, so a plan that stays on level 0 shows no level. A cut at level 0.67 and place 0.5
  // in the second area gives "67: 50+ ", with the blank at the end.
  double level = 0;
  for (const krPlannedCut& cut : cuts) {
    if (cut.level != level) text << std::lround(100 * cut.level) << ": ";
    level = cut.level;
    text << std::lround(100 * cut.place) << (cut.isSecondArea ? "+ " : "- ");
  }
  return text.str();
}

TEST(PlanRoughingCuts, OrdersCutsAsTheJobAsks) {
  // Five cuts lie 25 percent apart. Two intermediate slices give the levels 67 and 33 with one cut
  // each, before the full set at 0. An offset of 0.4 moves the cut by 0.4 * 25, from 50 to 60. If
  // one direction is incomplete, all cuts take the other, even to and fro; if both are, the whole
  // set is run once in each.
  const Case cases[] = {
      {.name = "from the middle", .expected = "50+ 25+ 75+ 0+ 100+ "},
      {.name = "climb", .ordering = Ordering::CoFromCenterAwayClimb, .expected = "50+ 75+ 25+ 100+ 0+ "},
      {.name = "from left to right", .ordering = Ordering::CoLeftToRight, .expected = "0+ 25+ 50+ 75+ 100+ "},
      {.name = "from right to left",
       .ordering = Ordering::CoRightToLeft,
       .direction = Direction::CdZigStartFromTrailEdge,
       .expected = "100- 75- 50- 25- 0- "},
      {.name = "to and fro",
       .ordering = Ordering::CoLeftToRight,
       .direction = Direction::CdZigZagStartFromLeadEdge,
       .expected = "0+ 25- 50+ 75- 100+ "},
      {.name = "levels between layers",
       .intermediateSlices = 2,
       .expected = "67: 50+ 33: 50+ 0: 50+ 25+ 75+ 0+ 100+ "},
      {.name = "levels that take turns",
       .switches = L"MultiBladeAlternateBetweenShiftedLevels=true",
       .intermediateSlices = 2,
       .expected = "67: 50+ 33: 25+ 0: 50+ 25+ 75+ 0+ 100+ "},
      {.name = "levels moved aside",
       .switches = L"MultiBladeUseOffsetBetweenLevels=true\nMultiBladeOffsetBetweenLevels=0.4",
       .intermediateSlices = 1,
       .expected = "50: 60+ 0: 50+ 25+ 75+ 0+ 100+ "},
      {.name = "one way is blocked",
       .ordering = Ordering::CoLeftToRight,
       .direction = Direction::CdZigZagStartFromLeadEdge,
       .isSecondIncomplete = true,
       .expected = "0- 25- 50- 75- 100- "},
      {.name = "both ways are blocked",
       .ordering = Ordering::CoLeftToRight,
       .direction = Direction::CdZigZagStartFromLeadEdge,
       .isFirstIncomplete = true,
       .isSecondIncomplete = true,
       .expected = "0+ 25+ 50+ 75+ 100+ 0- 25- 50- 75- 100- "},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    kr5axParams params(measures::krUnitsFactory::Metric);
    params.SetResearchProjectSettings(c.switches);
    krImpellerCutParams& cutParams =
        params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
    cutParams.SetCutOrdering(c.ordering);
    cutParams.SetCutDirection(c.direction);
    cutParams.SetNumberOfIntermediateSlices(c.intermediateSlices);
    krRoughingArea area;
    area.first = MakeDirection(c.isFirstIncomplete);
    area.second = MakeDirection(c.isSecondIncomplete);
    // Read after SetCutDirection(), as it depends on the direction set there.
    bool side = krImpellerParamsHelper::IsStartFromLeadingEdge(params);
    // Without a cut count the planner has to refuse instead of returning an empty plan.
    EXPECT_THROW(PlanRoughingCuts(params, area, {}, side), misc::krException);
    area.cutCount = 5;
    EXPECT_EQ(c.expected, Describe(PlanRoughingCuts(params, area, {}, side)));
  }
}

TEST(PlanRoughingCuts, FinalCutsRunBetweenTheWallAndTheOthers) {
  kr5axParams params(measures::krUnitsFactory::Metric);
  krImpellerCutParams& cutParams = params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  cutParams.SetCutOrdering(Ordering::CoLeftToRight);
  cutParams.SetNumberOfFinalCuts(3);
  krRoughingArea area;
  // The first direction stays unset, so all cuts have to come from the second.
  area.second = MakeDirection(false);
  area.cutCount = 3;
  area.finalCutStep = 0.3;
  bool side = true;
  // The final step of 0.3 leaves 0.3 to 0.7 for the three ordinary cuts, 0.2 apart, and they come
  // first. At each wall three final cuts then share that 0.3, so they lie 0.1 apart: 0, 10 and 20,
  // then 80, 90 and 100.
  EXPECT_EQ("30+ 50+ 70+ 0+ 10+ 20+ 80+ 90+ 100+ ", Describe(PlanRoughingCuts(params, area, {}, side)));
}

}  // namespace
