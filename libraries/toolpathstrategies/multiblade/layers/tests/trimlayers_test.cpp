/*
 * Runs TrimLayers on small artificial layers and compares what stays with the stripe or region
 * that the switches ask for. MakeLayers builds loops whose sphere centres have the unwrapped blade
 * position as x, so a test can tell both ends of a loop apart although their blade positions are
 * equal. Stripes are checked by counting positions per layer, side entry by sampling places along
 * each loop, and the joining of pieces by the ends of the one cut that is left.
 */
#include "toolpathstrategies/multiblade/layers/trimlayers.h"

#include <gtest/gtest.h>

#include <cmath>

#include "misc/krexception.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krtpcalcmethodsparams.h"

namespace {

using namespace RotConfSpace;
using Layers = krMultiLayerRotConfSpace::Layers;

// Metric job parameters with the given switches, written as name=value, one to a line.
struct Params : kr5axParams {
  explicit Params(const misc::krstring& switches) : kr5axParams(measures::krUnitsFactory::Metric) {
    SetResearchProjectFlg(true);
    SetResearchProjectSettings(switches);
  }
};

// A place on the layers is given by its blade position and v. Each layer has one loop, from blade position 3.
Layers MakeLayers(int count, int steps, bool isFromHub = false) {
  Layers layers;
  for (int k = 0; k < count; ++k) {
    auto cut = std::make_shared<krCut>();
    for (int i = 0; i <= steps; ++i) {
      auto position = std::make_shared<krToolPosition>();
      // Runs from 3 to 7 over the loop, one full round of four. With 8 steps, i = 2 gives 4, which
      // is stored as blade position 0.
      const double u = 3 + 4.0 * i / steps;
      position->SetBladePosition(u >= 4 ? u - 4 : u);
      position->v = static_cast<double>(isFromHub ? count - 1 - k : k) / (count - 1);
      position->SetSphereCenter({u, k + *position->v, 0});
      cut->push_back(position);
    }
    auto slice = std::make_shared<krSlice>();
    slice->push_back(cut);
    auto blade = std::make_shared<krBlade>();
    blade->push_back(slice);
    layers.push_back(misc::MakeAutoPointer<krImpellerLayer>());
    layers.back()->GetBlades().push_back(blade);
  }
  return layers;
}

// One count per remaining layer, so a layer that was taken out shortens the list, while one that
// lost part of its round shows a smaller number.
std::vector<int> CountPositions(const Layers& layers) {
  std::vector<int> counts;
  for (const auto& layer : layers) {
    counts.push_back(0);
    for (const auto& cut : *layer->GetBlades().front()->front())
      counts.back() += static_cast<int>(cut->size());
  }
  return counts;
}

TEST(TrimLayers, StripesKeepWholeLayersOrWholeRounds) {
  using Direction = krImpellerCutParams::CutDirection;
  const struct {
    const wchar_t* switches;
    bool isHelical;
    std::vector<int> counts;
  } cases[] = {
      {L"", false, {9, 9, 9, 9, 9}},
      {L"Stripe=1", false, {9, 9, 9, 9, 9}},
      {L"Stripe=1\nStripeTop=0.25\nStripeBottom=0.6", false, {9, 9}},
      // v runs the other way then.
      {L"Stripe=1\nStripeTop=0.8\nStripeBottom=0.3\nKeepOldParameterDirection=1", false, {9, 9}},
      // The path starts at blade position 3, where each round begins and ends.
      {L"Stripe=1\nStripeTop=0.5\nStripeBottom=1", true, {9, 9, 1}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Params params(c.switches);
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
    if (c.isHelical) impeller.GetCutParams().SetCutDirection(Direction::CdHelicalStartFromTrailingEdge);
    const krLayerCoverageSettings settings(params);
    // The settings come first because they tell which way v has to run. With five layers v is 0,
    // 0.25, 0.5, 0.75 and 1, or the reverse; a stripe from 0.25 to 0.6 thus keeps the layers at
    // 0.25 and 0.5.
    Layers layers = MakeLayers(5, 8, settings.isFromHub);
    TrimLayers(settings, layers);
    EXPECT_EQ(CountPositions(layers), c.counts);
  }
}

TEST(TrimLayers, SideEntryKeepsWhatLiesInTheRegion) {
  const wchar_t* cases[] = {
      L"SideEntry=1",
      L"SideEntry=1\nCoverMinVMinU=3.5\nCoverMinVMaxU=0.5\nCoverMaxVMinU=0.2\nCoverMaxVMaxU=1.7",
      L"SideEntry=1\nCoverMinV=0.3\nCoverMaxV=0.6\nCoverMinVMinU=1\nCoverMinVMaxU=3.2\nCoverMaxVMinU=2.5",
  };
  for (const wchar_t* switches : cases) {
    SCOPED_TRACE(misc::ToNarrowString(switches));
    const Params params(switches);
    const krSixParameterCoverage coverage(params);
    Layers layers = MakeLayers(7, 5);
    // Layers that lose everything vanish from the other list but can still be looked up here, with
    // their index k and thus their v.
    const Layers all = layers;  // the same ones
    TrimLayers(krLayerCoverageSettings(params), layers);
    for (size_t k = 0; k < all.size(); ++k) {
      const double v = k / 6.0;
      for (double u = 3.001; u < 7; u += 0.01) {
        bool isKept = false;
        for (const auto& cut : *all[k]->GetBlades().front()->front()) {
          // The pieces are compared by x, which grows all along the loop; blade positions would
          // jump back to 0 on the way.
          isKept |= cut->front()->GetSphereCenter().x <= u && u <= cut->back()->GetSphereCenter().x;
        }
        const double around = std::fmod(u, 4), slack = 1e-6;
        // A sample right on a border of the region could fall on either side by rounding, so it is
        // left out.
        if (coverage.IsInside(around - slack, v) != coverage.IsInside(around + slack, v)) continue;
        ASSERT_EQ(isKept, coverage.IsInside(around, v)) << u << " " << v;
      }
    }
  }
  // Beyond the 4 blade positions of a round, a border is refused as soon as the coverage is
  // constructed.
  EXPECT_THROW(krSixParameterCoverage(Params(L"CoverMaxVMaxU=4.5")), misc::krException);
}

TEST(TrimLayers, SideEntryJoinsWhatRunsRoundTheEndOfACut) {
  Layers layers = MakeLayers(2, 8);
  krSlice& slice = *layers.front()->GetBlades().front()->front();
  // Only a closed cut may be joined over its end. The region from 2.5 to 3.5 covers x from 3 to
  // 3.5 and from 6.5 to 7, which meet at blade position 3.
  slice.front()->SetClosed(true);
  TrimLayers(krLayerCoverageSettings(Params(L"SideEntry=1\nCoverMinVMinU=2.5\nCoverMinVMaxU=3.5\n"
                                            L"CoverMaxVMinU=2.5\nCoverMaxVMaxU=3.5")),
             layers);
  ASSERT_EQ(slice.size(), 1);
  EXPECT_NEAR(slice.front()->front()->GetSphereCenter().x, 6.5, 1e-9);
  EXPECT_NEAR(slice.front()->back()->GetSphereCenter().x, 3.5, 1e-9);
}

}  // namespace
