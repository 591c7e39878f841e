/*
 * Turns settings text into parameters and checks what the coverage and stripe code keeps of
 * hand-made positions. The coverage tests ask whether a place, given by u round the blade and by
 * v, lies inside, where a way first enters and how a cut is split there. The stripe tests build
 * layers, trim them in place and read back what is left. Positions are told apart by their x, so
 * expected results are given in x.
 */
#include "toolpathstrategies/multiblade/trimlayers.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/tpengine/params/kr5axparams.h"
#include "platform/tpengine/params/krimpellercutparams.h"
#include "platform/tpengine/params/krimpellermachlayerdefparams.h"
#include "platform/tpengine/params/krimpellerparams.h"
#include "platform/tpengine/params/krimpellerpatternparams.h"
#include "platform/tpengine/params/krtpcalcmethodsparams.h"

namespace {

using namespace RotConfSpace;

kr5axParams MakeParams(const wchar_t* switches) {
  kr5axParams params(measures::krUnitsFactory::Metric);
  params.SetResearchProjectFlg(true);
  params.SetResearchProjectSettings(switches);
  return params;
}

krImpellerParams& GetImpeller(kr5axParams& params) {
  return params.GetTpCalculationMethodsParams().GetImpellerParams();
}

std::shared_ptr<krToolPosition> MakePosition(double x, double u, std::optional<double> v) {
  const auto position = std::make_shared<krToolPosition>();
  position->SetSphereCenter({x, 0, 0});
  position->SetBladePosition(u);
  position->v = v;
  return position;
}

TEST(SixParameterCoverage, CoversARangeThatMovesRoundTheBlade) {
  // u goes round in 4, so 4.5 is inside just as 0.5 is, and a range from 3.5 to 0.5 runs across
  // the end: it holds 3.8 but not 1. Between the two limits of v the range slides from one setting
  // to the other. With both limits at 0.5 there is no room to slide, and v 0.49 still gets the
  // lower range.
  const struct {
    const wchar_t* switches;
    double u, v;
    bool isInside;
  } cases[] = {
      {L"", 0.5, 0.3, true},
      {L"", 1.5, 0.3, false},
      {L"", 4.5, 0.3, true},
      {L"CoverMinVMinU=3.5\nCoverMinVMaxU=0.5", 3.8, 0, true},
      {L"CoverMinVMinU=3.5\nCoverMinVMaxU=0.5", 1, 0, false},
      {L"CoverMaxVMinU=1\nCoverMaxVMaxU=2", 1.4, 0.5, true},
      {L"CoverMaxVMinU=1\nCoverMaxVMaxU=2", 0.4, 0.5, false},
      // Beyond its limits of v the range stays as it is there.
      {L"CoverMaxVMinU=1\nCoverMaxVMaxU=2\nCoverMinV=0.4\nCoverMaxV=0.6", 0.1, 0.2, true},
      {L"CoverMaxVMinU=1\nCoverMaxVMaxU=2\nCoverMinV=0.4\nCoverMaxV=0.6", 1.9, 0.9, true},
      {L"CoverMaxVMinU=1\nCoverMaxVMaxU=2\nCoverMinV=0.5\nCoverMaxV=0.5", 1.9, 0.49, false},
      {L"KeepOldParameterDirection=true\nStripeTop=0.6\nCoverMaxVMinU=1\nCoverMaxVMaxU=2", 1.9, 0.6, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(krSixParameterCoverage(MakeParams(c.switches)).IsInside(c.u, c.v), c.isInside)
        << misc::ToNarrowString(c.switches) << " at " << c.u << ", " << c.v;
  }
  // A u above 4 is folded back when asked about, but refused as a setting.
  EXPECT_THROW(krSixParameterCoverage(MakeParams(L"CoverMaxVMaxU=4.5")), misc::krException);
}

// The first place of many along the way that lies inside.
TEST(SixParameterCoverage, FindsWhereAWayEnters) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> share(0, 1);
  for (int i = 0; i < 2000; ++i) {
    std::wstring switches;
    for (const wchar_t* name : {L"CoverMinVMinU", L"CoverMinVMaxU", L"CoverMaxVMinU", L"CoverMaxVMaxU"})
      switches += name + (L"=" + std::to_wstring(4 * share(random))) + L"\n";
    // Halving keeps CoverMinV at or below 0.5 and CoverMaxV at or above it, so the limits never
    // swap.
    switches += L"CoverMinV=" + std::to_wstring(share(random) / 2) + L"\nCoverMaxV=" +
                std::to_wstring(0.5 + share(random) / 2);
    const krSixParameterCoverage coverage(MakeParams(switches.c_str()));
    const double u1 = 4 * share(random), v1 = share(random), v2 = share(random);
    const double turn = 4 * share(random) - 2;  // the shorter way
    // Adding 4 keeps fmod from going negative: u1 0.5 with turn -1 gives 3.5. turn stays within
    // half a round because GetEntryFraction is given just the two ends and has to take the shorter
    // way.
    const double u2 = std::fmod(u1 + turn + 4, 4);
    constexpr int kSteps = 1000;
    int first = 0;
    while (first < kSteps &&
           !coverage.IsInside(std::fmod(u1 + turn * first / kSteps + 4, 4), v1 + (v2 - v1) * first / kSteps))
      ++first;
    // Stretches shorter than a step may be passed over.
    const double entry = coverage.GetEntryFraction(u1, v1, u2, v2);
    EXPECT_LE(entry, static_cast<double>(first) / kSteps + 1e-9) << i;
    const double inside = std::min(1.0, entry + 1e-6);
    // An entry more than a step ahead of the sampled one must belong to a stretch the samples
    // jumped over, so the place just behind it is tested itself. With first at 400, an entry of
    // 0.3995 passes as it is, while 0.35 is looked up at 0.350001, clear of the border.
    if (entry < 1 && entry < (first - 1.0) / kSteps) {
      EXPECT_TRUE(coverage.IsInside(std::fmod(u1 + turn * inside + 4, 4), v1 + (v2 - v1) * inside)) << i;
    }
  }
}

TEST(SixParameterCoverage, CutsKeepWhatLiesInside) {
  const krSixParameterCoverage coverage(
      MakeParams(L"CoverMinVMinU=1\nCoverMaxVMinU=1\n"
                 L"CoverMinVMaxU=2\nCoverMaxVMaxU=2"));
  // u is taken to change evenly between positions: from 0.5 at x 0 to 1.5 at x 10 it passes 1 at x
  // 5, where the piece begins. A u of -1 marks an unknown place and drops the stretches on both
  // sides. In a closed cut the pieces 15 to 20 and 0 to 5 join into one.
  const struct {
    const char* name;
    std::vector<double> us;  // one every 10 mm
    bool isClosed;
    std::vector<std::pair<double, double>> pieces;  // of x
  } cases[] = {
      {"inside", {1.2, 1.5, 1.8}, false, {{0, 20}}},
      {"outside", {2.2, 2.5, 2.8}, false, {}},
      {"enters and leaves", {0.5, 1.5, 2.5}, false, {{5, 15}}},
      {"twice", {1.5, 2.5, 1.5}, false, {{0, 5}, {15, 20}}},
      {"place unknown", {1.5, -1, 1.5, 1.5}, false, {{0, 0}, {20, 30}}},
      {"round the end", {1.5, 2.5, 1.5}, true, {{15, 5}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto cut = std::make_shared<krCut>();
    for (const double u : c.us) cut->push_back(MakePosition(10 * static_cast<double>(cut->size()), u, 0.5));
    cut->SetClosed(c.isClosed);
    krSlice pieces;
    coverage.SplitCut(cut, pieces);
    std::vector<std::pair<double, double>> found;
    for (const auto& piece : pieces)
      found.emplace_back(piece->front()->GetSphereCenter().x, piece->back()->GetSphereCenter().x);
    auto expected = c.pieces;
    // The lone position before the unknown place is listed as a piece of no length, which SplitCut
    // is expected to leave out.
    std::erase_if(expected, [](const auto& piece) { return piece.first == piece.second; });
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); ++i) {
      EXPECT_NEAR(found[i].first, expected[i].first, 1e-9);
      EXPECT_NEAR(found[i].second, expected[i].second, 1e-9);
    }
  }
}

// One layer for each v, with a cut along the blade positions.
krMultiLayerRotConfSpace::Layers MakeLayers(const std::vector<std::optional<double>>& vs,
                                            const std::vector<double>& us = {0}) {
  krMultiLayerRotConfSpace::Layers layers;
  // x runs on through all layers and so numbers the positions: with four in each layer, the second
  // one of the third layer has x 9.
  double x = 0;
  for (const auto& v : vs) {
    const auto cut = std::make_shared<krCut>();
    for (const double u : us) cut->push_back(MakePosition(x++, u, v));
    const auto slice = std::make_shared<krSlice>();
    slice->push_back(cut);
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(slice);
    layers.push_back(misc::MakeAutoPointer<krImpellerLayer>());
    layers.back()->GetBlades().push_back(blade);
  }
  return layers;
}

std::vector<double> GetXs(const krMultiLayerRotConfSpace::Layers& layers) {
  std::vector<double> xs;
  for (const auto& layer : layers) {
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) {
          for (const auto& position : *cut) xs.push_back(position->GetSphereCenter().x);
        }
      }
    }
  }
  return xs;
}

TEST(TrimLayers, KeepsLayersOfAStripe) {
  // A layer without v stays in each case, even where the top lies below the bottom and no other
  // layer is kept.
  const struct {
    const wchar_t* switches;
    std::vector<double> kept;
  } cases[] = {
      {L"", {0, 1, 2, 3, 4, 5}},
      {L"Stripe=true", {0, 1, 2, 3, 4, 5}},
      {L"Stripe=true\nStripeTop=0.2\nStripeBottom=0.7", {1, 2, 3}},  // the third one has no v
      {L"Stripe=true\nStripeTop=0.7\nStripeBottom=0.2", {2}},
      {L"Stripe=true\nStripeTop=-3\nStripeBottom=0.1", {0, 2}},
  };
  for (const auto& c : cases) {
    auto layers = MakeLayers({0, 0.25, std::nullopt, 0.5, 0.75, 1});
    TrimLayers(StripeSettings(MakeParams(c.switches)), layers);
    EXPECT_EQ(GetXs(layers), c.kept) << misc::ToNarrowString(c.switches);
  }
  // In the old direction v falls from top to bottom, so a top of 0.6 drops the layer at v 1 and
  // keeps those at 0.5 and 0.
  auto layers = MakeLayers({1, 0.5, 0});
  TrimLayers(StripeSettings(MakeParams(L"Stripe=true\nKeepOldParameterDirection=true\nStripeTop=0.6")),
             layers);
  EXPECT_EQ(GetXs(layers), (std::vector<double>{1, 2}));
}

// Four rounds of four positions; the blade position where cuts begin is 1, at the second one of each round.
TEST(TrimLayers, CutsAHelixWhereRoundsBegin) {
  // Rounds begin at x 1, 5, 9 and 13, and the stripe is cut at such places: 0.4 to 0.7 keeps 5 to
  // 9. StripeFinishTop moves the beginning out to the first position, 0, and StripeFinishBottom
  // the end to the last, 15.
  const struct {
    const wchar_t* switches;
    double first, last;
  } cases[] = {
      {L"Stripe=true", 1, 13},
      {L"Stripe=true\nStripeTop=0.4\nStripeBottom=0.7", 5, 9},
      {L"Stripe=true\nStripeTop=0.4\nStripeBottom=0.7\nStripeFinishTop=true", 0, 9},
      {L"Stripe=true\nStripeTop=0.4\nStripeBottom=0.7\nStripeFinishBottom=true", 5, 15},
  };
  for (const auto& c : cases) {
    kr5axParams params = MakeParams(c.switches);
    GetImpeller(params).GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
    GetImpeller(params).GetCutParams().SetCutDirection(
        krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
    auto layers = MakeLayers({0, 0.3, 0.6, 0.9}, {0, 1, 2, 3});
    TrimLayers(StripeSettings(params), layers);
    const std::vector<double> xs = GetXs(layers);
    ASSERT_FALSE(xs.empty());
    EXPECT_EQ(xs.front(), c.first) << misc::ToNarrowString(c.switches);
    EXPECT_EQ(xs.back(), c.last) << misc::ToNarrowString(c.switches);
    // With both ends right, the count catches a gap or a repeat between them.
    EXPECT_EQ(static_cast<double>(xs.size()), c.last - c.first + 1) << misc::ToNarrowString(c.switches);
  }
}

}  // namespace
