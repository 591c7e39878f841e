/*
 * Checks which of an area's two directions DoSetRoughingDirections fills, and when it returns true
 * and leaves the area waiting instead. Both tests run a table of cases on one area that starts
 * with first alone. Parameters are changed in place and stay until set again, so each case sets
 * all that differs between the cases. The areas are cloned, since the call changes them.
 */
#include "toolpathstrategies/multiblade/roughing/setroughingdirections.h"

#include <gtest/gtest.h>

#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using Direction = krImpellerCutParams::CutDirection;

struct RoughingDirections : testing::Test {
  RoughingDirections() : params(measures::krUnitsFactory::Metric) {
    auto area = std::make_shared<krRoughingArea>();
    area->first = std::make_shared<krDirRoughingArea>();
    area->first->emplace(0, test::Channel().MakeSlice([](double) { return 0.0; }, {{0, 1, 2}}));
    areas.push_back(area);
    // Not 0, because zigzag with a lead of 0 may wait, and the first test expects no case to wait.
    tilt().SetLeadAngle(5);
  }
  krImpellerParams& impeller() { return params.GetTpCalculationMethodsParams().GetImpellerParams(); }
  krImpellerTiltParams& tilt() { return impeller().GetTiltParams(); }

  kr5axParams params;
  krRoughingAreas areas;
};

// As the area comes with first alone, a zig from the lead edge has to empty first and fill second,
// while zigzag needs both.
TEST_F(RoughingDirections, FollowTheCutDirection) {
  const struct {
    Direction direction;
    bool goesUp, goesDown;
  } cases[] = {{Direction::CdZigStartFromLeadEdge, false, true},
               {Direction::CdZigStartFromTrailEdge, true, false},
               {Direction::CdZigZagStartFromLeadEdge, true, true},
               {Direction::CdZigZagStartFromTrailEdge, true, true}};
  for (const auto& c : cases) {
    impeller().GetCutParams().SetCutDirection(c.direction);
    krRoughingAreas own = areas.Clone();
    EXPECT_FALSE(DoSetRoughingDirections(params, 0, own));
    const krRoughingArea& area = *own.front();
    ASSERT_EQ(area.first != nullptr, c.goesUp);
    ASSERT_EQ(area.second != nullptr, c.goesDown);
    if (area.first) {
      EXPECT_TRUE(area.first->at(0)->IsTrailingToLeading());
    }
    if (area.second) {
      EXPECT_TRUE(area.second->at(0)->IsLeadingToTrailing());
    }
  }
}

// Zigzag waits at lead 0 between -5 and 5, but not at lead 1, nor between -10 and 5, where the
// range is uneven. A zig waits with tilt lines, unless it is for rails.
TEST_F(RoughingDirections, WaitWhereToolsLeanAlikeBothWays) {
  using Strategy = krImpellerTiltParams::TiltStrategy;
  const struct {
    Direction direction;
    double leadAngle, minLeadAngle;
    Strategy strategy;
    bool isForRails, waits;
  } cases[] = {
      {Direction::CdZigZagStartFromLeadEdge, 0, -5, Strategy::TsFixedLeadLagAngle, false, true},
      {Direction::CdZigZagStartFromLeadEdge, 1, -5, Strategy::TsFixedLeadLagAngle, false, false},
      {Direction::CdZigStartFromLeadEdge, 0, -5, Strategy::TsFixedLeadLagAngle, false, false},
      {Direction::CdZigStartFromLeadEdge, 1, -5, Strategy::TsTiltLines, false, true},
      {Direction::CdZigStartFromLeadEdge, 1, -5, Strategy::TsTiltLines, true, false},
      {Direction::CdZigZagStartFromLeadEdge, 0, -10, Strategy::TsFixedLeadLagAngle, false, false},
  };
  tilt().SetMaxLeadAngle(5);
  for (const auto& c : cases) {
    impeller().GetCutParams().SetCutDirection(c.direction);
    tilt().SetLeadAngle(c.leadAngle);
    tilt().SetMinLeadAngle(c.minLeadAngle);
    tilt().SetTiltStrategy(c.strategy);
    krRoughingAreas own = areas.Clone();
    // The cases are walked by reference, so this difference is the index of the one that failed.
    EXPECT_EQ(DoSetRoughingDirections(params, c.isForRails, own), c.waits) << &c - cases;
    if (c.waits) {
      EXPECT_TRUE(own.front()->first && !own.front()->second);
    }
  }
}

}  // namespace
