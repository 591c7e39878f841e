// Layers taken to the raw cuts of a toolpath, as jobs do, with what the user hears of them.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/krupdatehandlermanager.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/layers/completelayers.h"
#include "toolpathstrategies/multiblade/output/krlayerconverter.h"

namespace RotConfSpace::test {

// Leans by an angle from z towards x.
inline std::shared_ptr<krToolPosition> MakePosition(const krToolPosition::Point& center, double degrees = 0) {
  // The direction has length 1 at any angle: 0 degrees gives z itself, 30 degrees gives about
  // (0.5, 0, 0.866).
  const auto position = std::make_shared<krToolPosition>();
  position->SetSphereCenter(center);
  const double angle = degrees * mathdef::kDegToRad;
  position->SetToolDir({std::sin(angle), 0, std::cos(angle)});
  return position;
}

inline std::shared_ptr<krCut> MakeCut(const std::vector<std::shared_ptr<krToolPosition>>& positions) {
  const auto cut = std::make_shared<krCut>();
  cut->assign(positions.begin(), positions.end());
  return cut;
}

// Tests change params before they call AddLayers or Convert, since completing, converting and
// warning all read them there.
struct RawCuts : testing::Test {
  using Sizes = std::vector<std::vector<size_t>>;
  static constexpr double kBallRadius = 3;

  RawCuts() { params.SetMaxAngleChange(10); }

  // With what they leave.
  void AddLayers(krMultiLayerRotConfSpace::Layers layers) {
    // Emptied so that a second call doesn't add to the cuts of the first. The offsetter and the
    // contacts are not reset.
    cuts = {};
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"Layers");
    krLeftovers leftovers = CompleteLayers(params, kBallRadius, layers, progress);
    krLayerConverter(params, offsetter, contacts).AddLayers(layers, progress, cuts, leftovers);
    // Comes last because the converter gets the leftovers, too, after CompleteLayers has returned
    // them.
    leftovers.WarnUser(params);
  }
  krImpellerCutParams& GetCutParams() {
    return params.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  }

  // One blade for each list of cuts.
  static misc::krAutoPointer<krImpellerLayer> MakeLayer(
      const std::vector<std::vector<std::shared_ptr<krCut>>>& blades) {
    const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
    const auto tip = misc::MakeAutoPointer<krStaticPosCreator>();
    // The same radius that AddLayers hands to CompleteLayers: the two have to change together.
    tip->toolCenterToTipDist = kBallRadius;
    layer->SetPointCreator(tip);
    layer->positionCreator = misc::MakeAutoPointer<krToolPositionCreator>(krToolPositionCreator::Layer());
    // Each list of cuts becomes one slice, and each slice the only one of its blade. An empty list
    // still gives a blade, with an empty slice.
    for (const auto& cuts : blades) {
      const auto slice = std::make_shared<krSlice>();
      slice->assign(cuts.begin(), cuts.end());
      const auto blade = std::make_shared<krBlade>();
      blade->push_back(slice);
      layer->GetBlades().push_back(blade);
    }
    // Waits for the loop, so that the blades are complete when they are handed over.
    layer->SetData(layer->GetBlades());
    return layer;
  }

  // The points of each contour, by pass.
  Sizes Convert(const krMultiLayerRotConfSpace::Layers& layers) {
    AddLayers(layers);
    Sizes sizes;
    for (const pass& p : cuts.GetPassList()) {
      // A pass without slices keeps its empty entry, so indices agree with the passes. Two passes
      // with one slice each, of 5 and 3 points, give {{5}, {3}}.
      sizes.emplace_back();
      for (const slice& s : p.GetSliceList()) {
        // The result has room for one contour of each slice, so a slice with more has to fail the
        // test.
        EXPECT_EQ(1, s.GetContList().size());
        sizes.back().push_back(s.GetContList().front()->points.size());
      }
    }
    return sizes;
  }

  kr5axParams params{measures::krUnitsFactory::Metric};
  krVariableOffsetter offsetter;
  krTPContactInfoStash contacts;
  TPCuts cuts;
};

}  // namespace RotConfSpace::test
