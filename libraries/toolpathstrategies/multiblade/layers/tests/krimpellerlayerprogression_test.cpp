// Where the layers of impeller jobs lie.
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerdescriber.h"

namespace {

using namespace RotConfSpace;
using Direction = krImpellerCutParams::CutDirection;
using Pattern = krImpellerPatternParams::Pattern;
using SubPattern = krImpellerPatternParams::SubPattern;

struct ImpellerLayers : testing::Test {
  ImpellerLayers() : job(measures::krUnitsFactory::Metric) {
    impeller.GetPatternParams().SetPattern(Pattern::IpBladeFinishing);
    layers.SetDistBetwLayers(2);
  }

  kr5axParams job;
  krImpellerParams& impeller = job.GetTpCalculationMethodsParams().GetImpellerParams();
  krImpellerMachLayerDefParams& layers = impeller.GetMachLayerDefParams();
  krImpellerOffsetAndClearanceParams& offsets = impeller.GetOffsetAndClearanceParams();
};

TEST_F(ImpellerLayers, CoverTheBlades) {
  const struct {
    const char* name;
    Pattern pattern;
    SubPattern subPattern;
    double distance;
    int limit;  // 0: none
    int count;
    double apart;
  } cases[] = {
      {"from the hub", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub, 2, 0, 5, 2},
      {"the lowest three", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub, 2, 3, 3, 2},
      {"from the shroud", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromShroud, 4, 0, 3, 4},
      {"between", Pattern::IpBladeFinishing, SubPattern::IspBlendBetwHubAndShroud, 3, 0, 4, 2.5},
      {"two between", Pattern::IpBladeFinishing, SubPattern::IspBlendBetwHubAndShroud, 3, 2, 2, 5},
      {"the hub itself", Pattern::IpHubFinishing, SubPattern::IspOffsetFromHub, 2, 0, 1, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetPatternParams().SetSubPattern(c.subPattern);
    layers.SetDistBetwLayers(c.distance);
    layers.SetLimitNumberOfLayersFlg(c.limit > 0);
    layers.SetNoLayers(c.limit);
    const krImpellerLayerProgression found = CountLayers(job, 9, -10);
    EXPECT_EQ(found.layerCount, c.count);
    EXPECT_EQ(found.layerDistance, c.apart);
  }
  impeller.GetPatternParams().SetSubPattern(static_cast<SubPattern>(5));
  impeller.GetPatternParams().SetPattern(Pattern::IpBladeFinishing);
  EXPECT_THROW(CountLayers(job, 9, -10), misc::krException);
}

TEST_F(ImpellerLayers, OffsetsChangeTheirNumber) {
  offsets.SetHubOffset(1);
  offsets.SetBladeOffset(0.5);
  EXPECT_EQ(CountLayers(job, 5, 0).layerCount, 3);
  EXPECT_LE(CountLayers(job, 0, 0).layerCount, 0);
}

// Measured heights are a little off. The layer above would run along the tips in air.
TEST_F(ImpellerLayers, EndBelowTipsThatTheyReach) {
  layers.SetDistBetwLayers(4);
  for (const SubPattern subPattern : {SubPattern::IspOffsetFromHub, SubPattern::IspOffsetFromShroud,
                                      SubPattern::IspBlendBetwHubAndShroud}) {
    impeller.GetPatternParams().SetSubPattern(subPattern);
    for (const double height : {15.999999, 16., 16.000001}) {
      EXPECT_EQ(CountLayers(job, height, -height).layerCount, 4) << height;
    }
    EXPECT_EQ(CountLayers(job, 16.1, -16.1).layerCount, 5);
  }
}

TEST_F(ImpellerLayers, AreDescribedByTheirNumbers) {
  offsets.SetHubOffset(0.1);
  offsets.SetShroudOffset(0.3);
  layers.SetBlendStartPercent(20);
  layers.SetBlendEndPercent(80);
  const krImpellerLayerDescriber describer(job);
  const krImpellerLayerInfo hub = describer.DescribeHubOffsetLayer(1, 3, 0.5);
  EXPECT_DOUBLE_EQ(hub.hubOffset, 2.6);
  EXPECT_DOUBLE_EQ(hub.upperHubOffset, 4.6);
  EXPECT_DOUBLE_EQ(hub.shroudOffset, 0.3);
  EXPECT_TRUE(hub.isSecondCut);
  EXPECT_FALSE(describer.DescribeHubOffsetLayer(2, 3).isSecondCut);

  const krImpellerLayerInfo between = describer.DescribeBlendBetweenLayer(1, 3);
  EXPECT_DOUBLE_EQ(between.blendValue, 0.4);
  EXPECT_DOUBLE_EQ(between.upperBlendValue, 0.6);

  const krImpellerLayerInfo shroud = describer.DescribeShroudOffsetLayer(0, 3);
  EXPECT_DOUBLE_EQ(shroud.shroudOffset, -1.7);
  EXPECT_DOUBLE_EQ(shroud.upperShroudOffset, 0.3);
  EXPECT_EQ(shroud.blendValue, 1);

  EXPECT_DOUBLE_EQ(describer.DescribeHubOffsetTransition(1, 3).hubOffset, 1.1);
  EXPECT_DOUBLE_EQ(describer.DescribeBlendBetweenTransition(1, 3).blendValue, 0.3);
  EXPECT_DOUBLE_EQ(describer.DescribeShroudOffsetTransition(0).shroudOffset, -0.7);

  EXPECT_DOUBLE_EQ(describer.DescribeBlendLayer(-0.5).hubOffset, 0.1);
  EXPECT_DOUBLE_EQ(describer.DescribeBlendLayer(-0.5).bladeOffset, 0.5);
  EXPECT_DOUBLE_EQ(describer.DescribeBlendLayer(2).hubOffset, 2.1);
}

TEST_F(ImpellerLayers, HelicalPathsKnowTheirEnds) {
  for (const bool isHelical : {false, true}) {
    impeller.GetCutParams().SetCutDirection(isHelical ? Direction::CdHelicalStartFromLeadingEdge
                                                      : Direction::CdZigStartFromLeadEdge);
    const krImpellerLayerDescriber describer(job);
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(describer.DescribeHubOffsetLayer(i, 3).isHelixStart, isHelical && i == 2);
      EXPECT_EQ(describer.DescribeBlendBetweenLayer(i, 3).isHelixEnd, isHelical && i == 0);
      EXPECT_EQ(describer.DescribeShroudOffsetLayer(i, 3).isHelixStart, isHelical && i == 0);
    }
  }
}

TEST_F(ImpellerLayers, FinishingTheHubTakesTheStepsOfItsSlices) {
  impeller.GetPatternParams().SetPattern(Pattern::IpHubFinishing);
  impeller.GetCutParams().SetNumberOfIntermediateSlices(2);
  impeller.GetCutParams().SetIntermediateSlicesDepthStep(0.25);
  const krImpellerLayerDescriber describer(job);
  EXPECT_DOUBLE_EQ(describer.DescribeHubOffsetLayer(2, 3).hubOffset, 1.5);
  EXPECT_DOUBLE_EQ(describer.DescribeHubOffsetTransition(1, 3).hubOffset, 1);  // half a layer distance
}

}  // namespace
