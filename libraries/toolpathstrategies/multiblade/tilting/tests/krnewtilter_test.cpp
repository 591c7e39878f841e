/*
 * Checks the raw direction maps that a tilter computes for one position: maps taken from a shared
 * store have to equal freshly computed ones whichever input changes, and axis limits given in the
 * wrong order still have to leave a band of directions. Both tests ask the tilter for the map
 * directly, without tilting a cut.
 */
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"

#include <gtest/gtest.h>

#include <functional>

#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

TEST(NewTilter, MapsThatAreRememberedAreThoseAskedFor) {
  WheelSetup setup;
  const krImpellerLayer layer = setup.MakeLayer(3);
  krToolPosition position = *layer.GetBlades().front()->front()->front()->front();
  const auto recentMaps = std::make_shared<krRecentMaps>();
  double clearance = 0, hubSlack = 0;
  krLeadSlack leadSlack;
  setup.params.minLeadAngle = -1;
  setup.params.maxLeadAngle = 1;
  // The changes add up, so neighbouring maps differ in one input. The first changes nothing and is
  // compared with the empty map in last, which rules out an empty result.
  const std::function<void()> changes[] = {
      [] {},
      [&] { clearance = 0.01; },
      [&] { leadSlack = {0.3, 0.3}; },
      [&] { hubSlack = -0.9; },
      [&] { setup.params.maxLeadAngle = -0.1; },
      [&] { position.SetCutDir(-position.GetCutDir()); },
      [&] { position.SetSphereCenter(position.GetSphereCenter() + position.GetHubDir() * 3); }};
  collMap::krSweepPolySet last;
  for (const auto& change : changes) {
    change();
    krNewTilterParams params = setup.params;
    const auto make = [&] {
      return krNewTilter(params).ComputeRawMap(position, clearance, leadSlack, hubSlack);
    };
    const collMap::krSweepPolySet map = make();
    EXPECT_FALSE(map == std::exchange(last, map)) << &change - changes;
    // make holds params by reference, so from here on it uses the store, which may still have maps
    // of the earlier cases. An input missing from the key could bring back one of these.
    params.recentMaps = recentMaps;
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(make() == map) << &change - changes;
  }
}

TEST(NewTilter, AxisLimitsInTheWrongOrderLeaveWhatLiesBetween) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-30, 30);
  setup.params.minAxisAngle = 100 * kDegToRad;
  setup.params.maxAxisAngle = 80 * kDegToRad;
  const auto position = channel.MakePosition(1, 50);
  position->SetCutDir({0, 0, 1});
  const auto polars = GetYProjection(krNewTilter(setup.params).ComputeRawMap(*position, 0));
  ASSERT_EQ(polars.size(), 2);
  EXPECT_NEAR(polars[0], 86 * kDegToRad, kDegToRad);
  EXPECT_NEAR(polars[1], 94 * kDegToRad, kDegToRad);
}

}  // namespace
