// From the surfaces and parameters of a job to its layers.
#include "toolpathstrategies/multiblade/layers/krimpellermultilayercreator.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <set>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "mathdef/krangles.h"
#include "mathdef/tests/takeplace.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/tests/getexception.h"
#include "params/kr5axparams.h"
#include "params/krimpelleradaptiveparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "platform/os/tests/warnings.h"
#include "toolpathstrategies/multiblade/blend/layercurves.h"
#include "toolpathstrategies/multiblade/cuts/tests/meshotherwise.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/layers/completelayers.h"
#include "toolpathstrategies/multiblade/layers/tests/impellerjob.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;

// The nearest point of the hub's profile.
double GetHeightAboveHub(double radius, double height) {
  double distance = 1e9;
  for (int i = 0; i <= 900; ++i) {
    const Wheel::PlanePoint hub = Wheel::GetHub(i / 10.0);
    distance = std::min(distance, std::hypot(hub.x - radius, hub.y - height));
  }
  return distance;
}

TEST_F(ImpellerJob, BladesAreCutLayerByLayerFromTheTopDown) {
  const auto layers = Create()->GetRcs();
  ASSERT_GT(layers.size(), 5);
  const distTool::krDistToolMeshPoint distance(NumberMeshes(blades));
  double hubOffset = 5.0 * layers.size();
  for (const auto& layer : layers) {
    hubOffset -= 5;
    EXPECT_EQ(layer->layerHeight, 5);
    EXPECT_EQ(layer->GetBlades().size(), 5);
    double deepest = 0, highest = 0;
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& position : *blade->front()->front()) {
        const Wheel::Point center = position->GetSphereCenter();
        const double gap = distance.GetDistance(center) - kBallRadius;
        const double radius = std::hypot(center.x, center.y);
        deepest = std::min(deepest, gap);
        // Where a cut crosses the tip the ball rests on its face, which the mesh lacks.
        if (!Wheel::IsAboveTips(center)) highest = std::max(highest, gap);
        // Beyond the hub's ends layers run on straight.
        if (radius > 95 || center.z > 55) continue;
        EXPECT_NEAR(GetHeightAboveHub(radius, center.z), hubOffset + kBallRadius, 0.05);
      }
    }
    EXPECT_GT(deepest, -kTolerance) << hubOffset;
    EXPECT_LT(highest, 2 * kTolerance) << hubOffset;
  }
}

// As CAD systems may hand them over, some with both sides. Only sharp edges tell the floor from the back of
// this hub.
TEST_F(ImpellerJob, TrianglesMayFaceEitherSide) {
  std::vector<Wheel::PlanePoint> profile = wheel.MakeProfile(Wheel::GetHub, 0, 90);
  for (const Wheel::PlanePoint& p : {Wheel::PlanePoint(8, 60), {8, -8}, {100, -8}, Wheel::GetHub(0)})
    profile.push_back(p);
  constexpr uint32_t kAround = 180;
  const auto hub = meshtools::test::MakeGrid(
      static_cast<uint32_t>(profile.size()), kAround, true, [&](uint32_t i, uint32_t j) {
        const double angle = 2 * std::numbers::pi * j / kAround;
        return Wheel::Point(profile[i].x * std::cos(angle), profile[i].x * std::sin(angle), profile[i].y);
      });
  meshtools::krMeshes meshes = {hub};
  meshes.insert(meshes.end(), blades.begin(), blades.end());
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  std::vector<Wheel::Point> centers[2];
  for (const bool isMixed : {false, true}) {
    for (const auto& mesh : meshes) {
      mesh->ChangeTriangles([&](auto& triangles) {
        const size_t count = isMixed ? triangles.size() : 0;
        for (size_t i = 0; i < count; i += 3) {
          if (i % 2 == 0) triangles.push_back(triangles[i]);
          std::swap(triangles[i].vertices[0], triangles[i].vertices[1]);
          triangles[i].normal = -triangles[i].normal;
        }
      });
    }
    geoSet.ImpellerGeos.HubSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{hub});
    const auto layers = Create()->GetRcs();
    for (const auto& blade : layers.front()->GetBlades()) {
      for (const auto& position : *blade->front()->front())
        centers[isMixed].push_back(position->GetSphereCenter());
    }
  }
  ASSERT_EQ(centers[0].size(), centers[1].size());
  for (size_t i = 0; i < centers[0].size(); ++i)
    EXPECT_LT(Distance(centers[0][i], centers[1][i]), kTolerance) << i;
}

// From the corner up the blade and away from it, one step apart.
TEST_F(ImpellerJob, BlendFinishingFollowsTheCorner) {
  SetBlendFinish(2, 2, 1);
  const auto layers = Create()->GetRcs();
  ASSERT_EQ(layers.size(), 5);
  const double aboveHub[] = {2, 1, 0, 0, 0};
  constexpr double kSteepness = 0.8;  // of the blades where they lean most: there cuts are a stepover apart
  for (int i = 0; i < 5; ++i) {
    ASSERT_EQ(layers[i]->GetBlades().size(), 5);
    const krCut& cut = *layers[i]->GetBlades().front()->front()->front();
    for (const auto& position : cut) {
      const Wheel::Point center = position->GetSphereCenter();
      const double radius = std::hypot(center.x, center.y);
      if (radius > 95 || center.z > 55) continue;
      const double height = GetHeightAboveHub(radius, center.z) - kBallRadius;
      EXPECT_NEAR(height, aboveHub[i] * kSteepness, 0.15) << i;
    }
  }
}

// The cuts 1 and 2 mm up the blade lie in it, but neither the one above them nor those in the corner and on
// the hub.
TEST_F(ImpellerJob, StripesOfBlendsAreTheSameInAllOrdersOfMachining) {
  SetBlade(wheel);
  SetBlendFinish(3, 1, 1);
  job.SetResearchProjectSettings(L"SkipTilt=true\nStripe=1\nStripeTop=0.95\nStripeBottom=0.99");
  for (int order = 0; order < 6; ++order) {
    impeller.GetBlendFinishParams().SetSequencingMode(
        static_cast<krImpellerBlendFinishParams::SequencingMode>(order));
    const auto layers = Create()->GetRcs();
    std::set<int> places;  // from the top down, in twos
    for (const auto& layer : layers) places.insert(layer->place);
    EXPECT_EQ(places, std::set<int>({2, 4})) << order;
  }
}

// Then the tool is its own reference, and one cut in the corner finishes it.
TEST_F(ImpellerJob, BlendFinishingNeedsNoReferenceTool) {
  impeller.GetPatternParams().SetPattern(Pattern::IpBlendFinishing);
  const auto layers = Create()->GetRcs();
  ASSERT_EQ(layers.size(), 1);
  ASSERT_EQ(layers.front()->GetBlades().size(), 5);
  const distTool::krDistToolMeshPoint distance(NumberMeshes(blades));
  for (const auto& position : *layers.front()->GetBlades().front()->front()->front()) {
    const Wheel::Point center = position->GetSphereCenter();
    EXPECT_NEAR(distance.GetDistance(center), kBallRadius, 2 * kTolerance);
    EXPECT_NEAR(Wheel::GetWayFromHub(center).first, kBallRadius, 0.05);
  }
}

// Under each of these blades the hub has its facets at other places.
TEST_F(ImpellerJob, CutsInLargeFilletsAreAlikeRoundBladesThatAreAlike) {
  const Wheel wide{.bladeCount = 7, .fillet = 5};
  meshtools::krMeshes given;
  for (int blade = 0; blade < 7; ++blade) given.push_back(wide.MakeBlade(blade));
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(given);
  job.SetResearchProjectSettings(L"SkipTilt=true");
  SetBlendFinish(0, 3, 1);
  const auto layers = Create()->GetRcs();
  ASSERT_EQ(layers.size(), 4);
  for (const auto& layer : layers) {
    std::vector<std::vector<cadcam::krTCylPoint<double>>> cuts;
    for (const auto& blade : layer->GetBlades()) {
      cuts.emplace_back();
      for (const auto& position : *blade->front()->front())
        cuts.back().push_back(space->ToCylindrical(position->GetSphereCenter()));
    }
    ASSERT_EQ(cuts.size(), given.size());
    for (const auto& cut : cuts) {
      ASSERT_EQ(cut.size(), cuts[0].size());
      for (size_t i = 0; i < cut.size(); ++i) {
        EXPECT_NEAR(cut[i].radius, cuts[0][i].radius, 0.25 * kTolerance);
        EXPECT_NEAR(cut[i].height, cuts[0][i].height, 0.25 * kTolerance);
      }
    }
  }
}

// What is found out about one of them is to hold for all: else such jobs take many times as long.
TEST_F(ImpellerJob, EqualBladesThatWereMeshedDifferentlyGetEqualCuts) {
  meshtools::krMeshes given = blades;
  test::MeshOtherwise(given, 0.23 * kTolerance);
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(given);
  const auto layers = Create()->GetRcs();
  ASSERT_GT(layers.size(), 5);
  const distTool::krDistToolMeshPoint distance(NumberMeshes(given));
  for (const auto& layer : layers) {
    const size_t count = layer->GetBlades().front()->front()->front()->size();
    for (const auto& blade : layer->GetBlades()) {
      const auto& cut = *blade->front()->front();
      EXPECT_EQ(cut.size(), count);
      for (const auto& position : cut)
        EXPECT_GT(distance.GetDistance(position->GetSphereCenter()) - kBallRadius, -1.5 * kTolerance);
    }
  }
}

// The blades lean most at a few places only.
TEST_F(ImpellerJob, StepsOfBlendFinishesAreNowhereWiderThanTheStepover) {
  constexpr double kStepover = 2.5;
  SetBlendFinish(3, 0, kStepover);
  const auto layers = Create()->GetRcs();
  cadcam::kr3dDistCalcPolyLineOpt cuts;
  double highest = 0;
  for (const auto& layer : layers) {
    for (const auto& blade : layer->GetBlades()) {
      const krCut& cut = *blade->front()->front();
      for (auto at = std::next(cut.begin()); at != cut.end(); ++at)
        cuts.AddLine({(*std::prev(at))->GetSphereCenter(), (*at)->GetSphereCenter()});
      highest = std::max(highest, Wheel::GetWayFromHub(cut.front()->GetSphereCenter()).first);
    }
  }
  cuts.Init();
  constexpr double kLean = 0.5 * kBallRadius;  // so far above or below its centre the ball touches a blade
  double widest = 0;
  for (int place = 0; place < Wheel::kPlaces; ++place) {
    for (double height = 0; height < 1; height += 0.01) {
      const Wheel::Point point = wheel.GetPlace(0, place, height);
      const double up = Wheel::GetWayFromHub(point).first;
      if (up > kBallRadius + kLean && up < highest - kLean)
        widest = std::max(widest, cuts.Calculate(point).distance);
    }
  }
  EXPECT_GT(widest, std::hypot(kBallRadius, 0.45 * kStepover));
  EXPECT_LT(widest, std::hypot(kBallRadius, 0.51 * kStepover) + kTolerance);
}

// Below a blade that leans far, a little more offset leads far over the hub.
TEST_F(ImpellerJob, StepsBesideLargeFilletsAreNoWiderThanTheStepover) {
  constexpr double kStepover = 1.5;
  const Wheel leaning{.bladeCount = 1, .twist = 1.3, .fillet = 3.5, .lean = 0.3};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(leaning.MakeBlades());
  job.SetResearchProjectSettings(L"SkipTilt=true");
  SetBlendFinish(0, 6, kStepover);
  const auto layers = Create()->GetRcs();
  ASSERT_EQ(layers.size(), 7);
  double widest = 0;
  for (size_t i = 1; i < layers.size(); ++i) {
    const cadcam::kr3dDistCalcPolyLineOpt before(GetLongestCutCurve(FindLongestCut(*layers[i - 1])));
    widest =
        std::max(widest, GetMaxDistanceToPolyLine(before, GetLongestCutCurve(FindLongestCut(*layers[i]))));
  }
  EXPECT_NEAR(widest, kStepover, 0.2 * kStepover);
}

// From the contact line of a larger ball on the blade to the one on the hub.
TEST_F(ImpellerJob, NewBlendFinishingRollsOverTheCorner) {
  using Blend = krImpellerBlendFinishParams;
  impeller.GetPatternParams().SetPattern(Pattern::IpBlendFinishing);
  Blend& blend = impeller.GetBlendFinishParams();
  blend.SetReferenceToolRadius(5);
  blend.SetSequencingMode(Blend::SequencingMode::SeqSteepFirst);
  job.SetResearchProjectSettings(L"NewBlendFinish=true\nSkipTilt=true");
  krMultiLayerRotConfSpace::Layers layers;
  // Among 16 the ball doesn't get through everywhere.
  for (const auto& [bladeCount, givenCount] : {std::pair(16, 2), {7, 7}, {5, 2}}) {
    SCOPED_TRACE(bladeCount);
    const Wheel crowded{.bladeCount = bladeCount};
    meshtools::krMeshes given;
    for (int blade = 0; blade < givenCount; ++blade) given.push_back(crowded.MakeBlade(blade));
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(given);
    layers = Create()->GetRcs();
    // Highest up the larger ball may have left nothing.
    std::erase_if(layers, [](const auto& layer) { return layer->GetBlades().empty(); });
    ASSERT_GT(layers.size(), 3);
    for (const auto& layer : layers) {
      ASSERT_EQ(layer->GetBlades().size(), given.size());
      std::set<size_t> finished;
      for (const auto& blade : layer->GetBlades()) {
        const krCut& cut = *blade->front()->front();
        EXPECT_GT(cut.size(), 10);
        for (size_t i = 0; i < given.size(); ++i) {
          const distTool::krDistToolMeshPoint distance({{0, given[i].Get()}});
          const auto touches = [&](const auto& position) {
            const Wheel::Point center = position->GetSphereCenter();
            const double radius = std::hypot(center.x, center.y);
            const double gap = std::min(distance.GetDistance(center), GetHeightAboveHub(radius, center.z));
            return radius > 95 || center.z > 55 || std::abs(gap - kBallRadius) < 2 * kTolerance;
          };
          if (std::ranges::all_of(cut, touches)) finished.insert(i);
        }
      }
      EXPECT_EQ(finished.size(), given.size());
    }
  }
  EXPECT_EQ(layers.front()->GetBlades().front()->front()->front()->front()->v, 0);
  EXPECT_EQ(layers.back()->GetBlades().front()->front()->front()->front()->v, 1);

  // Whichever comes first, layers count from the blade down.
  EXPECT_LT(layers.front()->place, layers.back()->place);
  blend.SetSequencingMode(Blend::SequencingMode::SeqSteepLast);
  const auto rising = Create()->GetRcs();
  EXPECT_GT(rising.front()->place, rising.back()->place);
}

// The ball touches the blade everywhere, from the corner at the hub on. Blades reach into the hub, and the
// border of those that lean isn't as high on both sides.
TEST_F(ImpellerJob, ContactBasedLayersTouchTheBlade) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspBlendBetwHubAndShroud);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(5);
  job.SetResearchProjectSettings(L"ContactBasedSlicing=true\nSkipTilt=true");
  const struct {
    Wheel wheel;
    double bladeOffset = 0, hubOffset = 0;
  } cases[] = {
      {{.bladeCount = 1}},
      {{.bladeCount = 1, .thickness = 3.4, .twist = -0.42, .from = 6.1, .to = 80.4, .lean = 0.07}, 0, 0.57},
      {{.bladeCount = 1, .thickness = 1.9, .twist = 0.88, .from = 6.3, .to = 76.7, .lean = 0.2}},
      {{.bladeCount = 1, .thickness = 2.69, .twist = -0.01, .from = 5.3, .to = 82, .lean = -0.03}, 0.84}};
  for (const auto& [one, bladeOffset, hubOffset] : cases) {
    SCOPED_TRACE(one.thickness);
    SetBlade(one);
    impeller.GetOffsetAndClearanceParams().SetBladeOffset(bladeOffset);
    impeller.GetOffsetAndClearanceParams().SetHubOffset(hubOffset);
    const auto layers = Create()->GetRcs();
    ASSERT_GT(layers.size(), 5);
    const distTool::krDistToolMeshPoint distance(NumberMeshes(*geoSet.ImpellerGeos.BladeSurfaces));
    double deepest = 0, farthest = 0, lowest = 1e308;
    for (const auto& layer : layers) {
      ASSERT_EQ(layer->GetBlades().size(), 1);
      const krCut& cut = *layer->GetBlades().front()->front()->front();
      EXPECT_GT(cut.size(), 20);
      for (const auto& position : cut) {
        const Wheel::Point center = position->GetSphereCenter();
        const double gap = distance.GetDistance(center) - kBallRadius - bladeOffset;
        deepest = std::max(deepest, -gap);
        farthest = std::max(farthest, gap);
        lowest = std::min(lowest, GetHeightAboveHub(std::hypot(center.x, center.y), center.z));
      }
    }
    EXPECT_LT(deepest, 3 * kTolerance);
    EXPECT_LT(farthest, 3 * kTolerance);
    EXPECT_NEAR(lowest, kBallRadius + hubOffset, 3 * kTolerance);
  }
}

// All of the surface comes with its other side, so that no triangle has to be turned.
TEST_F(ImpellerJob, SurfacesWithBothSidesCountOnce) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  geoSet.ImpellerGeos.BladeSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{blades.front()});
  const auto whole = Create()->GetSwarfPaths();
  blades.front()->ChangeTriangles([](auto& triangles) {
    for (size_t i = 0, count = triangles.size(); i < count; ++i) {
      triangles.push_back(triangles[i]);
      std::swap(triangles.back().vertices[0], triangles.back().vertices[1]);
      triangles.back().normal = -triangles.back().normal;
    }
  });
  const auto doubled = Create()->GetSwarfPaths();
  ASSERT_EQ(whole.size(), 1);
  ASSERT_EQ(doubled.size(), 1);
  EXPECT_EQ(doubled.front().size(), whole.front().size());
}

// As in files whose digits were cut off after some computing.
TEST_F(ImpellerJob, TrianglesMayBeRoundedOneByOne) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  meshtools::krMeshes surfaces = {blades.front()};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(surfaces);
  const auto whole = Create()->GetSwarfPaths();
  cadcam::krTMesh<double> loose = cadcam::test::MakeSoup(*blades.front());
  loose.ChangePoints([](auto& points) {
    for (size_t i = 0; i < points.size(); ++i) points[i].x += (i % 7) * 1e-5;
  });
  surfaces = {misc::MakeAutoPointer<cadcam::krTMesh<double>>(loose)};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(surfaces);
  const auto joined = Create()->GetSwarfPaths();
  ASSERT_EQ(whole.size(), 1);
  ASSERT_EQ(joined.size(), 1);
  EXPECT_NEAR(joined.front().size(), whole.front().size(), 0.02 * whole.front().size());
}

TEST_F(ImpellerJob, FilletsMayComeWithTheHub) {
  const Wheel filleted = {.fillet = 3};
  meshtools::krMeshes flanks, fillets, hub = {Wheel::MakeHub()};
  for (int blade = 0; blade < filleted.bladeCount; ++blade) {
    flanks.push_back(filleted.MakeBlade(blade, Wheel::Part::Flank));
    fillets.push_back(filleted.MakeBlade(blade, Wheel::Part::Fillet));
  }
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto toSurfaces = [](const auto& meshes) {
    return misc::MakeAutoPointer<meshtools::krMeshes>(meshes);
  };
  geoSet.ImpellerGeos.BladeSurfaces = toSurfaces(flanks);
  geoSet.ImpellerGeos.FilletSurfaces = toSurfaces(fillets);
  const auto getCenters = [this] {
    std::vector<Wheel::Point> centers;
    const auto layers = Create()->GetRcs();
    for (const auto& blade : layers.front()->GetBlades()) {
      for (const auto& position : *blade->front()->front()) centers.push_back(position->GetSphereCenter());
    }
    return centers;
  };
  const auto apart = getCenters();
  geoSet.ImpellerGeos.FilletSurfaces = {};
  hub.insert(hub.end(), fillets.begin(), fillets.end());
  geoSet.ImpellerGeos.HubSurfaces = toSurfaces(hub);
  EXPECT_EQ(getCenters(), apart);
}

// Between strongly twisted blades the tool can't lean far ahead everywhere. Gaps so short that the ball
// reaches into them from both ends leave no more than stands between two layers.
TEST_F(ImpellerJob, WarnsOfPlacesWhereNoDirectionIsFree) {
  job.SetResearchProjectSettings(L"");
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const std::pair<double, size_t> cases[] = {{0, 0}, {70, 0}, {76, 1}};
  std::vector<double> lengths;
  for (const auto& [lead, warningCount] : cases) {
    SCOPED_TRACE(lead);
    impeller.GetTiltParams().SetMinLeadAngle(lead);
    os::test::Warnings warnings;
    const auto layers = Create()->GetRcs();
    ASSERT_EQ(layers.size(), 1);
    lengths.push_back(layers.front()->GetBlades().MeasureLength());
    for (std::wstring& warning : warnings.texts) {
      const auto place = measures::test::TakePlace(warning);
      ASSERT_TRUE(place);
      EXPECT_LT(GetDistance(blades, *place), kRounding);
      double nearest = 1e308;
      for (const auto& way : layers.front()->GetBlades().GetWays())
        nearest = std::min(nearest, cadcam::kr3dDistCalcPolyLineOpt(way).Calculate(*place).distance);
      EXPECT_GT(nearest, 1.2 * kBallRadius);
    }
    EXPECT_EQ(warnings.texts,
              std::vector<std::wstring>(warningCount,
                                        L"Some places of the blades stay uncut: the tool is too "
                                        L"short there, or finds no free direction within the job's limits."));
  }
  EXPECT_LT(lengths[1], lengths[0] - kBallRadius);
  EXPECT_LT(lengths[2], lengths[1] - kBallRadius);
  EXPECT_GT(lengths[2], 0);
}

// How fast tools may turn is counted in millimetres, but not in more of them than the ball measures. Else
// those on the smallest wheels would lean all along a blade to turn slowly round its edge.
TEST_F(ImpellerJob, SmallWheelsAreTiltedAsLargerOnes) {
  constexpr auto kMetric = measures::krUnitsFactory::Metric;
  job.SetResearchProjectSettings(L"");
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  std::vector<Wheel::Point> directions[2];
  const double ballRadii[] = {1, 0.1};
  for (const size_t i : {0, 1}) {
    const double scale = ballRadii[i] / kBallRadius;
    const auto makeSmall = [&](const meshtools::krMeshes& meshes) {
      meshtools::krMeshes small;
      for (const auto& mesh : meshes) {
        small.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(*mesh));
        small.back()->ChangePoints([&](auto& points) {
          for (auto& point : points) point *= scale;
        });
      }
      return misc::MakeAutoPointer<meshtools::krMeshes>(small);
    };
    geoSet.ImpellerGeos.BladeSurfaces = makeSmall(blades);
    geoSet.ImpellerGeos.HubSurfaces = makeSmall({Wheel::MakeHub()});
    job.SetCutTolerance(kTolerance * scale);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(20 * scale);
    const cadcam::krSpherMill mill({kMetric, 2 * ballRadii[i], 20 * scale, 50 * scale,
                                    cadcam::CreateCylindricalHolder(30 * scale, 20 * scale, kMetric),
                                    cadcam::CreateCylindricalArbor(30 * scale, 20 * scale, kMetric)});
    const auto layers = Create(mill.Clone())->GetRcs();
    ASSERT_EQ(layers.size(), 1);
    for (const auto& position : *layers.front()->GetBlades().front()->front()->front())
      directions[i].push_back(position->GetToolDir());
  }
  ASSERT_EQ(directions[0].size(), directions[1].size());
  for (size_t i = 0; i < directions[0].size(); ++i)
    EXPECT_GT(directions[0][i].Dot(directions[1][i]), std::cos(0.02)) << i;
}

// Small balls have room within thick blades, and flat mills are lifted off the ways that were planned.
TEST_F(ImpellerJob, AdaptiveLayersMissOnlyWhatNoCutClears) {
  job.SetResearchProjectSettings(L"");
  impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
  impeller.GetCutParams().SetStepover(4);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto makeMill = [](double reach, auto mill) {
    const auto units = measures::krUnitsFactory::Metric;
    return decltype(mill)({units, 2 * kBallRadius, 10, reach, cadcam::CreateCylindricalHolder(40, 50, units),
                           cadcam::krArborDefinition(units)})
        .Clone();
  };
  const struct {
    const char* name;
    Wheel wheel;
    misc::krAutoPointer<cadcam::krTool> tool;
    bool isComplete;
    double lag = 0;  // of the tip behind its ball while the tool turns by 10 degrees
  } cases[] = {
      {"thick blades", {.thickness = 9}, makeMill(90, cadcam::krSpherMill()), true},
      {"flat mill", {}, makeMill(90, cadcam::krEndMill()), true, kTurnOnTheSpot * kBallRadius},
      {"short mill", {}, makeMill(12, cadcam::krSpherMill()), false},
  };
  for (const auto& [name, caseWheel, tool, isComplete, lag] : cases) {
    SCOPED_TRACE(name);
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(caseWheel.MakeBlades());
    const auto layers = Create(tool)->GetRcs();
    ASSERT_EQ(layers.size(), 1);
    EXPECT_EQ(layers.front()->adaptivePaths.size(), 5);
    const double missing = layers.front()->plan.length - layers.front()->MeasureLength();
    EXPECT_EQ(std::abs(missing) < kBallRadius, isComplete) << missing;
    const krNewTilterInterface& tilter = *layers.front()->tilter;
    EXPECT_NEAR(tilter.GetShortWay(), std::max(1.0, kShortWay * tilter.GetImpellerSize()) + lag, 1e-9);

    // Also where the walls are finished afterwards, which is planned by itself.
    impeller.GetAdaptiveParams().SetPreFinishFlg(true);
    auto withWalls = Create(tool)->GetRcs();
    impeller.GetAdaptiveParams().SetPreFinishFlg(false);
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    EXPECT_EQ(CompleteLayers(job, kBallRadius, withWalls, progress).doubtful.empty(), isComplete);
  }
}

// The profile of the tips turns aside at its ends, and the layers below it don't.
TEST_F(ImpellerJob, LayersBelowTheTipsReachTheHubAllRound) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspOffsetFromShroud);
  const Wheel lone{.bladeCount = 1,
                   .thickness = 2.56,
                   .twist = -0.366,
                   .from = 5.23,
                   .to = 78,
                   .fillet = 3.55,
                   .lean = 0.245};
  SetBlade(lone);
  for (const double distance : {6.7, 8.4}) {
    impeller.GetMachLayerDefParams().SetDistBetwLayers(distance);
    const auto layers = Create()->GetRcs();
    double highest = 0;
    for (const auto& position : *layers.back()->GetBlades().front()->front()->front()) {
      const auto place = space->ToCylindrical(position->GetSphereCenter());
      highest = std::max(highest, GetHeightAboveHub(place.radius, place.height) - kBallRadius);
    }
    EXPECT_LT(highest, 0.2) << distance;
  }
}

// Blades go on below the hub's surface. Layers between hub and tips are as thick as those that follow the
// hub.
TEST_F(ImpellerJob, LayersBetweenHubAndTipsLeaveOutWhatLiesInTheHub) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  SetBlade(Wheel{.bladeCount = 1});
  for (const double distance : {6.0, 9.0, 12.0}) {
    impeller.GetMachLayerDefParams().SetDistBetwLayers(distance);
    impeller.GetPatternParams().SetSubPattern(SubPattern::IspOffsetFromHub);
    const size_t count = Create()->GetRcs().size();
    impeller.GetPatternParams().SetSubPattern(SubPattern::IspBlendBetwHubAndShroud);
    EXPECT_EQ(Create()->GetRcs().size(), count) << distance;
  }
}

// Where a blade is low, a large fillet reaches over half of its height.
TEST_F(ImpellerJob, LinesOfLowBladesLeanAsTheBladeAboveItsFilletDoes) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  impeller.GetTiltParams().SetTiltStrategy(krImpellerTiltParams::TiltStrategy::TsSwarfBlades);
  const Wheel lone{.bladeCount = 1,
                   .thickness = 2.52,
                   .twist = -1.09,
                   .from = 8.79,
                   .to = 81.2,
                   .fillet = 4.93,
                   .lean = 0.0244};
  SetBlade(lone);
  const auto layers = Create()->GetRcs();
  const auto rulings = layers.front()->GetBlades().front()->rulings;
  ASSERT_TRUE(rulings);
  // Along one flank to the low end.
  constexpr int kFirst = Wheel::kAlong + Wheel::kRound + Wheel::kAlong / 2, kCount = Wheel::kAlong / 2;
  double angles = 0;
  for (int place = kFirst; place < kFirst + kCount; ++place) {
    const Wheel::Point foot = lone.GetPlace(0, place, 0, kBallRadius),
                       up = lone.GetPlace(0, place, 1, kBallRadius) - foot;
    angles += mathdef::GetAngle3d(rulings->FindNearest(foot + up * 0.7).direction, up);
  }
  EXPECT_LT(angles / kCount, 15 * mathdef::kDegToRad);
}

// Between them the way from layer to layer leads down. Above the first and below the last one it would leave
// a wedge.
TEST_F(ImpellerJob, HelicesBeginAndEndWithAWholeRound) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  SetBlade(Wheel{.bladeCount = 1});
  impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromTrailingEdge);
  const struct {
    SubPattern pattern;
    double shroudOffset;  // with 10, the first layers lie above the blade
  } cases[] = {{SubPattern::IspOffsetFromHub, 0},
               {SubPattern::IspBlendBetwHubAndShroud, 0},
               {SubPattern::IspBlendBetwHubAndShroud, 10},
               {SubPattern::IspOffsetFromShroud, 0},
               {SubPattern::IspOffsetFromShroud, 10}};
  for (const auto& [pattern, shroudOffset] : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(pattern) << ' ' << shroudOffset);
    impeller.GetPatternParams().SetSubPattern(pattern);
    impeller.GetOffsetAndClearanceParams().SetShroudOffset(shroudOffset);
    job.SetResearchProjectSettings(L"SkipTilt=true\nFinalCutAlongWall=true");
    const size_t count = Create()->GetRcs().size();
    job.SetResearchProjectSettings(L"SkipTilt=true");
    auto layers = Create()->GetRcs();
    EXPECT_EQ(count, layers.size()) << "a helix needs no final cuts";
    std::erase_if(layers, [](const auto& layer) { return layer->GetBlades().empty(); });
    ASSERT_GT(layers.size(), 5);
    const krCut& first = *layers.front()->GetBlades().front()->front()->front();
    const krCut& last = *layers.back()->GetBlades().front()->front()->front();
    for (const krCut* cut : {&first, &last}) {
      EXPECT_LT(Distance(cut->front()->GetSphereCenter(), cut->back()->GetSphereCenter()), 8);
      EXPECT_GT(cut->GetLength(), 40) << (cut == &last);
    }
  }
}

// The blade is lowest where its flank's way down begins: each turn comes from farther away than the one
// above.
TEST_F(ImpellerJob, TurnsOfAHelixLieNoFartherApartThanItsLayers) {
  constexpr double kDistance = 4.2;
  using Direction = krImpellerCutParams::CutDirection;
  job.SetResearchProjectSettings(L"SkipTilt=true");
  SetBlade({.bladeCount = 1, .thickness = 3.3, .twist = 0.94, .from = 7, .to = 80, .lean = 0.1});
  impeller.GetMachLayerDefParams().SetDistBetwLayers(kDistance);
  for (const Direction direction :
       {Direction::CdHelicalStartFromLeadingEdge, Direction::CdHelicalStartFromTrailingEdge}) {
    impeller.GetCutParams().SetCutDirection(direction);
    std::vector<std::pair<double, Wheel::Point>> path;  // with heights above the hub, and the ways from it
    const auto layers = Create();
    for (const auto& layer : layers->GetRcs()) {
      if (layer->GetBlades().empty()) continue;
      for (const auto& position : *layer->GetBlades().front()->front()->front())
        path.push_back(Wheel::GetWayFromHub(position->GetSphereCenter()));
    }
    // On both flanks, from the trailing edge to the leading one. The highest turn only runs round the tip.
    for (double up = 0.95; up > 0.3; up -= 0.02) {
      for (const bool isRising : {false, true}) {
        std::set<double> turns;
        for (size_t i = 1; i < path.size(); ++i) {
          const auto& [fromHeight, from] = path[i - 1];
          const auto& [toHeight, to] = path[i];
          if (isRising ? from.z < up && up <= to.z : to.z < up && up <= from.z)
            turns.insert(fromHeight + (toHeight - fromHeight) * (up - from.z) / (to.z - from.z));
        }
        ASSERT_GT(turns.size(), 1);
        for (auto turn = std::next(turns.begin()); turn != turns.end(); ++turn)
          EXPECT_LT(*turn - *std::prev(turn), 1.2 * kDistance) << static_cast<int>(direction) << ' ' << up;
      }
    }
  }
}

template <class Layers>
krCut JoinCuts(const Layers& layers) {
  krCut path;
  for (const auto& layer : layers) {
    for (const auto& blade : layer->GetBlades()) {
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) path.insert(path.end(), cut->begin(), cut->end());
      }
    }
  }
  return path;
}

// Near the tip of a blade the way from one layer to the next is short, and the tool leans otherwise there.
TEST_F(ImpellerJob, HelicesTurnEvenlyFromLayerToLayer) {
  using Direction = krImpellerCutParams::CutDirection;
  const struct {
    Wheel wheel;
    Direction direction;
    double layerDistance, diameter;
  } cases[] = {
      {{.bladeCount = 1, .thickness = 2, .twist = -0.3, .from = 6, .to = 82, .lean = -0.14},
       Direction::CdHelicalStartFromTrailingEdge,
       2.66,
       3.64},
      // Sharp turns near a layer's start, which the way from the one before leads to.
      {{.bladeCount = 1, .thickness = 2.2445, .twist = -0.88056, .from = 25.908, .to = 66.079, .lean = 0.09},
       Direction::CdHelicalStartFromLeadingEdge,
       6.3857,
       5.5433},
  };
  job.SetResearchProjectSettings(L"");
  impeller.GetCutParams().SetCutMethod(krImpellerCutParams::CutMethod::CmClimb);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.layerDistance);
    SetBlade(c.wheel);
    impeller.GetCutParams().SetCutDirection(c.direction);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(c.layerDistance);
    const auto units = measures::krUnitsFactory::Metric;
    const cadcam::krTypedRevolvedTool::Dimensions mill{.units = units,
                                                       .diameter = c.diameter,
                                                       .fluteLength = 14,
                                                       .shoulderLength = 60,
                                                       .holder = cadcam::krHolderDefinition(units),
                                                       .arbor = cadcam::krArborDefinition(units)};
    const auto layers = Create(cadcam::krBullMill(mill, c.diameter / 4).Clone())->GetRcs();
    krCut path = JoinCuts(layers);
    EXPECT_GT(path.size(), 500);
    EXPECT_LT(GetSharpestTurn(1, path), kTurnOnTheSpot);
  }
}

// The topmost layer is short, and the tool leans otherwise there than in the layer below.
TEST_F(ImpellerJob, HelicesTurnEvenlyOnTheirWayDownFromTheTip) {
  constexpr double kRadius = 3.836;
  job.SetResearchProjectSettings(L"");
  SetBlade({.bladeCount = 1, .thickness = 1.875, .twist = -0.388, .from = 7.113, .to = 79.02, .lean = 0.254});
  impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromTrailingEdge);
  impeller.GetCutParams().SetCutMethod(krImpellerCutParams::CutMethod::CmConventional);
  const auto units = measures::krUnitsFactory::Metric;
  const auto mill = cadcam::krSpherMill({units, 2 * kRadius, 6 * kRadius, 6 * kRadius + 40,
                                         cadcam::krHolderDefinition(units), cadcam::krArborDefinition(units)})
                        .Clone();
  for (const double distance : {7.71, 7.73, 7.93}) {
    impeller.GetMachLayerDefParams().SetDistBetwLayers(distance);
    const auto layers = Create(mill)->GetRcs();
    krCut path = JoinCuts(layers);
    EXPECT_GT(path.size(), 100);
    EXPECT_LT(GetSharpestTurn(1, path), kTurnOnTheSpot) << distance;
  }
}

// Channels are open, whatever the job does at the blades' edges. Blades that are finished on one side are,
// too.
TEST_F(ImpellerJob, CutsGoOnBeyondTheBladesAsFarAsTheJobAsks) {
  using Mode = krImpellerCutParams::BladeFinishingMode;
  const struct {
    Pattern pattern;
    Mode mode;
    bool isExtended = true;
  } cases[] = {{Pattern::IpHubFinishing, Mode::BfmFull},
               {Pattern::IpRoughing, Mode::BfmFull},
               {Pattern::IpBladeFinishing, Mode::BfmLeftSide},
               {Pattern::IpBladeFinishing, Mode::BfmRightSide},
               {Pattern::IpBladeFinishing, Mode::BfmFull, false}};
  const Wheel narrow{.twist = 0.5, .from = 25, .to = 65};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(narrow.MakeBlades());
  impeller.GetCutParams().SetNoCutsPerSection(3);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  job.SetResearchProjectSettings(L"SkipTilt=true");
  krImpellerTrimAndExtendParams& lengths = impeller.GetTrimAndExtendParams();
  const auto getEnds = [&](double trailing, double leading) {
    lengths.SetTrailTangentialExtensionLen(trailing);
    lengths.SetLeadTangentialExtensionLen(leading);
    const auto layers = Create()->GetRcs();
    const krImpellerLayer& layer = *layers.front();
    std::pair ends(Wheel::PlanePoint(0, 1e9), Wheel::PlanePoint(0, -1e9));
    std::pair<Wheel::Point, Wheel::Point> centers;
    const auto look = [&](const krSlice& slice) {
      for (const auto& position : *slice.front()) {
        const Wheel::Point center = position->GetSphereCenter();
        const auto place = space->ToProfile(center);
        if (place.y < ends.first.y) ends.first = place, centers.first = center;
        if (place.y > ends.second.y) ends.second = place, centers.second = center;
      }
    };
    if (layer.GetRoughAreas().empty()) {
      look(*layer.GetBlades().front()->front());
    } else {
      const krRoughingArea& channel = *layer.GetRoughAreas().front();
      look(*channel.GetDirection().begin()->second);
    }
    return std::pair(ends, centers);
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(c.pattern) << ' ' << static_cast<int>(c.mode));
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetCutParams().SetBladeFinishingMode(c.mode);
    const auto [shorter, shorterCenters] = getEnds(0, 0);
    const auto [longer, longerCenters] = getEnds(4, 9);
    // Over a hollow hub the ball's centre has a little less to go.
    EXPECT_NEAR((shorter.first - longer.first).Length(), c.isExtended ? 4 : 0, 0.4);
    EXPECT_NEAR((longer.second - shorter.second).Length(), c.isExtended ? 9 : 0, 0.9);
    // Not over the next channel, though walls end round the blades' edges.
    EXPECT_LT(cadcam::Distance(longerCenters.first, shorterCenters.first), 1.5 * 4);
    EXPECT_LT(cadcam::Distance(longerCenters.second, shorterCenters.second), 1.5 * 9);
  }
}

// Each side ends where it does when both are finished between open edges.
TEST_F(ImpellerJob, CutsOnOneSideOfBladesAreTrimmedAsThoseOnBoth) {
  using Mode = krImpellerCutParams::BladeFinishingMode;
  using Trim = krImpellerTrimAndExtendParams::TrimStrategy;
  SetBlade({.twist = 0.5, .from = 25, .to = 65});
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  job.SetResearchProjectSettings(L"SkipTilt=true");
  krImpellerTrimAndExtendParams& trim = impeller.GetTrimAndExtendParams();
  trim.SetLeadTrimLen(7);
  trim.SetTrailTrimLen(4);
  trim.SetLeadTrimAngleFromTip(30);
  trim.SetTrailTrimAngleFromTip(30);
  using Cut = std::vector<Wheel::Point>;
  const auto getCuts = [&](Trim strategy, Mode mode) {
    trim.SetTrimStrategy(strategy);
    impeller.GetCutParams().SetBladeFinishingMode(mode);
    const auto layers = Create()->GetRcs();
    std::vector<Cut> cuts;
    for (const auto& slice : *layers.front()->GetBlades().front()) {
      for (const auto& cut : *slice) {
        cuts.emplace_back();
        for (const auto& position : *cut) cuts.back().push_back(position->GetSphereCenter());
      }
    }
    return cuts;
  };
  const std::vector<Cut> whole = getCuts(Trim::TsNoTrim, Mode::BfmFullTrimTrailLeadEdge);
  for (const Trim strategy :
       {Trim::TsTrimAutomatic, Trim::TsTrimAngleFromTip, Trim::TsTrimAtLength, Trim::TsTrimSmart}) {
    SCOPED_TRACE(static_cast<int>(strategy));
    const std::vector<Cut> both = getCuts(strategy, Mode::BfmFullTrimTrailLeadEdge);
    ASSERT_EQ(both.size(), 2);
    for (const int side : {0, 1}) {
      EXPECT_GT(Distance(both[side].front(), whole[side].front()), 0.5);
      EXPECT_GT(Distance(both[side].back(), whole[side].back()), 0.5);
    }
    EXPECT_TRUE(getCuts(strategy, Mode::BfmRightSide) == std::vector<Cut>{both[0]});
    EXPECT_TRUE(getCuts(strategy, Mode::BfmLeftSide) == std::vector<Cut>{both[1]});
  }
}

// Round the ends of strongly wrapped blades the cuts fan out. Only a hub that is finished needs as many as
// it takes there.
TEST_F(ImpellerJob, RoughingHasNoCutsForTheEndsOfWrappedBladesOnly) {
  const Wheel wrapped{.bladeCount = 9, .twist = 2.5};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(wrapped.MakeBlades());
  impeller.GetCutParams().SetCutsPerSectionMode(krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
  impeller.GetCutParams().SetStepover(2);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  job.SetResearchProjectSettings(L"SkipTilt=true");
  const auto countCuts = [&](Pattern pattern) {
    impeller.GetPatternParams().SetPattern(pattern);
    return *Create()->GetRcs().front()->GetRoughAreas().front()->cutCount;
  };
  EXPECT_LT(countCuts(Pattern::IpRoughing), 0.8 * countCuts(Pattern::IpHubFinishing));
}

// Following a flat tip takes most of the time: one channel serves the others, whatever clamps the wheel.
TEST_F(ImpellerJob, FlatTipsFindChannelsAlikeBesideClampsToo) {
  impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  job.SetResearchProjectSettings(L"SkipTilt=true");
  const auto units = measures::krUnitsFactory::Metric;
  const auto mill = cadcam::krEndMill({units, 2 * kBallRadius, 20, 60, cadcam::krHolderDefinition(units),
                                       cadcam::krArborDefinition(units)})
                        .Clone();
  const auto nut = misc::MakeAutoPointer<cadcam::krTMesh<double>>(units);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle({0, 0, 61}, {15, 0, 61}, {0, 0, 75});
  nut->Assign(triangles);
  geoSet.ImpellerGeos.CheckSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{nut});
  for (const bool isClamped : {false, true}) {
    impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(isClamped);
    const auto layers = Create(mill)->GetRcs();
    EXPECT_EQ(layers.front()->GetPointCreator()->sectorCount, wheel.bladeCount) << isClamped;
  }
}

// Whether the host names them or not. Else the tool would be lifted out of them to far above their feet.
TEST_F(ImpellerJob, FlatTipsGoAlongWideFilletsOfBlades) {
  const Wheel wide{.bladeCount = 2, .from = 40, .to = 80, .fillet = 4.5};  // they stay below the tips
  meshtools::krMeshes flanks, fillets;
  for (int i = 0; i < wide.bladeCount; ++i) {
    flanks.push_back(wide.MakeBlade(i, Wheel::Part::Flank));
    fillets.push_back(wide.MakeBlade(i, Wheel::Part::Fillet));
  }
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(flanks);
  geoSet.ImpellerGeos.FilletSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(fillets);
  const auto units = measures::krUnitsFactory::Metric;
  const cadcam::krBullMill mill(
      {units, 2 * kBallRadius, 20, 60, cadcam::krHolderDefinition(units), cadcam::krArborDefinition(units)},
      kBallRadius / 2);
  const distTool::krDistToolMeshPoint distance(NumberMeshes(fillets));
  for (const bool isBlend : {false, true}) {
    if (isBlend) SetBlendFinish(0, 0, 1);
    const auto layers = Create(mill.Clone())->GetRcs();
    ASSERT_EQ(layers.back()->GetBlades().size(), 2);
    for (const auto& position : *layers.back()->GetBlades().front()->front()->front())
      ASSERT_NEAR(distance.GetDistance(position->GetSphereCenter()), kBallRadius, 2 * kTolerance) << isBlend;
  }
}

TEST_F(ImpellerJob, WarnsOfLayersThatAreDeeperThanTheFlutes) {
  constexpr double kFlutes = 20;
  impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  const struct {
    double distance;
    int limit;
    size_t warningCount;
  } cases[] = {{kFlutes + 0.1, 2, 1}, {kFlutes, 2, 0}, {kFlutes + 0.1, 1, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(c.distance);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(c.limit);
    const os::test::Warnings warnings;
    Create();
    EXPECT_EQ(warnings.texts,
              std::vector<std::wstring>(
                  c.warningCount,
                  L"The layers lie farther apart than the tool's flutes are long: its shank runs into "
                  L"what stands between them."));
  }
}

// Large wheels take as long before their first layer as all layers do.
TEST_F(ImpellerJob, ReportsProgressAndStopsBeforeTheFirstLayer) {
  struct Host : interact::krUpdateHandlerGeneric {
    void SetProgress(double value) override { percent = value; }
    bool IsAbortRequested() override { return percent >= 10; }
    std::atomic<double> percent = 0;
  };
  interact::krUpdateHandlerManager manager(
      misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(misc::MakeAutoPointer<Host>()));
  krOnTheFly5axDataHandler handler;
  krOnTheFly5axData data({}, {}, {}, {}, measures::krUnitsFactory::Metric);
  krImpellerMultiLayerCreator creator(job, geoSet, C5AxisTool(MakeBallMill()), manager.GetRootExecutant(),
                                      handler, data);
  EXPECT_EQ(misc::GetExceptionCode([&] { creator.Create(); }), 6000);
  EXPECT_EQ(creator.GetWheel().size, 0) << "measured by a layer";
}

// What can't be used is told before anything is calculated.
TEST_F(ImpellerJob, SaysWhatIsWrong) {
  const kr5axImpellerGeos surfaces = geoSet.ImpellerGeos;
  EXPECT_EQ(GetError(cadcam::krDrill().Clone()), L"Unsupported tool type for multi blade parts.");
  geoSet.ImpellerGeos.BladeSurfaces = {};
  EXPECT_EQ(GetError(), L"An impeller job needs blade surfaces");
  geoSet.ImpellerGeos = surfaces;

  impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  impeller.GetCutParams().SetNumberOfFinalCuts(1);
  job.SetDistanceFlag(true);
  const std::tuple<misc::krstring, std::function<void(double)>, double> lengths[] = {
      {L"layer distance", [&](double v) { impeller.GetMachLayerDefParams().SetDistBetwLayers(v); }, 5},
      {L"stepover of final cuts", [&](double v) { impeller.GetCutParams().SetFinalCutStepover(v); }, 1},
      {L"distance of points", [&](double v) { job.SetDistance(v); }, 1},
  };
  for (const auto& [name, set, good] : lengths) {
    for (const double bad : {0.0, -1.0, std::nan("")}) {
      set(bad);
      EXPECT_EQ(GetError(), L"The " + name + L" of an impeller job must be above 0");
    }
    set(good);
  }
  for (const int bad : {0, -1}) {
    impeller.GetCutParams().SetNoCutsPerSection(bad);
    EXPECT_EQ(GetError(), L"The number of cuts in a channel of an impeller job must be above 0");
  }

  impeller.GetOffsetAndClearanceParams().SetBladeOffset(-kBallRadius);
  EXPECT_EQ(GetError(),
            L"The stock to leave on the blades of an impeller job must be above minus the tool's radius");
  impeller.GetOffsetAndClearanceParams().SetBladeOffset(0);

  SetBlendFinish(1, 1, 1);
  job.SetResearchProjectSettings(L"NewBlendFinish=true");
  geoSet.ImpellerGeos.BladeSurfaces = {};  // comes second
  EXPECT_EQ(GetError(), L"New blend finish only supports reference tool.");
}

TEST_F(ImpellerJob, LayersOfGivenNumberNeedNoDistance) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspBlendBetwHubAndShroud);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(0);
  EXPECT_NE(GetError(), L"");
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(2);
  EXPECT_EQ(Create()->GetRcs().size(), 2);
}

}  // namespace
