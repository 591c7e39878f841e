/*
 * Checks single layers from krImpellerLayerCreator on a wheel whose description is put together by
 * hand. The fixture fills found with the space, contours, silhouette and blade meshes; a test then
 * changes job, tool, info or found, and Create runs one creator on what they say at that moment.
 * Cuts are judged by measuring again, from ball centres to the blade meshes or to the hub contour,
 * and not by stored results. Since found lasts through a test, one that changes it and goes on
 * with another pattern has to put it back.
 */
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "engine/job/kronthefly5axdata.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krcollctrlparams.h"
#include "params/krimpellercutparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "toolpathstrategies/multiblade/cuts/krtiltlinesdata.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace {

using namespace RotConfSpace;
using Wheel = test::Wheel;
using Pattern = krImpellerPatternParams::Pattern;

constexpr double kMillRadius = 3, kCutTolerance = 0.01;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

// A shank of 6 is just as wide as the ball, while one of 40 is far wider than the flutes and gets
// in the way between blades.
misc::krAutoPointer<cadcam::krTool> MakeShankedMill(double shankDiameter) {
  const cadcam::krTypedRevolvedTool::Dimensions mill{.units = kMetric,
                                                     .diameter = 2 * kMillRadius,
                                                     .fluteLength = 10,
                                                     .shoulderLength = 60,
                                                     .holder = cadcam::krHolderDefinition(kMetric),
                                                     .arbor = cadcam::krArborDefinition(kMetric)};
  return cadcam::krSpherMill(mill.WithShoulder(shankDiameter, 10)).Clone();
}

// Stands in for the search that describes a wheel, so that a layer can be made without a whole
// job. The constructor sets up blade finishing; the tests for channels switch the pattern
// themselves.
struct LayerCreator : testing::Test {
  LayerCreator() : job(kMetric) {
    job.SetCutTolerance(kCutTolerance);
    job.SetResearchProjectSettings(L"GenericSlicing=true");
    impeller().GetPatternParams().SetPattern(Pattern::IpBladeFinishing);

    blades = wheel.MakeBlades();
    std::map<int, const cadcam::krTMesh<double>*> meshes;
    // Numbers the meshes from 0. These are bare pointers, and blades keeps the meshes alive.
    for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
    distance.emplace(meshes);
    found.space =
        misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Wheel::Point(), Wheel::Point(0, 0, 1));
    found.rotator = misc::MakeAutoPointer<collMap::krVirtualRotator>(Wheel::Point(0, 0, 1));
    // The hub reaches from 0 to 90, beyond the blades, while the top ends where they do.
    found.hubContour = krContour::FromPoints(wheel.MakeProfile(Wheel::GetHub, 0, 90));
    found.topContour = krContour::FromPoints(wheel.MakeProfile(Wheel::GetTip, wheel.from, wheel.to));
    // Each point is turned into its radius and height, so (3, 4, 7) becomes (5, 7). Turning about
    // z changes neither, which is why one blade can speak for the others.
    for (const Wheel::Point& point : blades[0]->GetPoints())
      found.bladeSilhouette.AddPoint({std::hypot(point.x, point.y), point.z});
    found.checkedSurfaces[krWheel::Blades].mesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, blades);
  }
  krImpellerParams& impeller() { return job.GetTpCalculationMethodsParams().GetImpellerParams(); }
  // Without others, with what the job says now.
  auto Run(const auto& work) {
    // The surfaces stay empty, since the creator gets the wheel from found. All these locals end
    // with the call, so work has to return something that doesn't refer to them.
    const kr5axGeoSet surfaces;
    const krImpellerTask task(job, surfaces, C5AxisTool(tool));
    // Read again for each run, because a test sets the blade offset after the constructor has
    // filled found.
    found.checkedSurfaces[krWheel::Blades].clearance =
        task.impellerParams.GetOffsetAndClearanceParams().GetBladeOffset();
    krLayerProgress progress(misc::MakeAutoPointer<interact::krUpdateHandlerExecutant>(
        interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"")));
    // An empty progression: this layer has no others before or after it.
    const krImpellerLayerProgression layers;
    krOnTheFly5axData data({}, {}, {}, {}, kMetric);
    krLayerTask::Shared shared{task, found, layers, progress, data};
    krImpellerLayerCreator creator(shared, info);
    return work(creator);
  }
  misc::krAutoPointer<krImpellerLayer> Create() {
    return Run([](krImpellerLayerCreator& creator) { return creator.Create(); });
  }
  cc::krCollOpPartsParams MakeToolPartsBlock(double angle, double extraClearance) {
    return Run([&](const krImpellerLayerCreator& creator) {
      return creator.MakeToolPartsBlock(angle, extraClearance);
    });
  }

  double GetDistance(const Wheel::Point& point) const { return distance->GetDistance(point); }
  // How far balls stay away from the blades: the least and the greatest distance.
  std::pair<double, double> GetGaps(const krSlice& slice) const {
    // Starts with the bounds the wrong way round, so the first position sets both. A slice without
    // positions keeps 1e9 and -1e9, which fails the checks instead of passing them. A ball centre
    // 3.75 from a blade gives a gap of 0.75.
    std::pair<double, double> gaps{1e9, -1e9};
    for (const auto& cut : slice) {
      for (const auto& position : *cut) {
        const double gap = GetDistance(position->GetSphereCenter()) - kMillRadius;
        gaps = {std::min(gaps.first, gap), std::max(gaps.second, gap)};
      }
    }
    return gaps;
  }

  const Wheel wheel;
  // Filled by the constructor from wheel; distance is built from these meshes and doesn't learn of
  // any added later.
  meshtools::krMeshes blades;
  std::optional<distTool::krDistToolMeshPoint> distance;
  kr5axParams job;
  misc::krAutoPointer<cadcam::krTool> tool = MakeShankedMill(2 * kMillRadius);
  krWheel found;  // as FindWheel tells of it
  krImpellerLayerInfo info;
};

TEST_F(LayerCreator, CutsRoundEachBladeKeepTheirOffsets) {
  impeller().GetOffsetAndClearanceParams().SetBladeOffset(0.25);
  // The offset of the layer comes on top of that of the job: 0.25 + 0.5 = 0.75. Least and greatest
  // gap both have to meet it, so the cut neither comes too close nor strays away.
  info.bladeOffset = 0.5;
  for (const double hubOffset : {0.0, 5.0}) {
    info.hubOffset = hubOffset;
    const auto layer = Create();
    ASSERT_EQ(layer->GetBlades().size(), 5);
    for (const auto& blade : layer->GetBlades()) {
      const krSlice& slice = *blade->front();
      const auto [least, greatest] = GetGaps(slice);
      EXPECT_NEAR(least, 0.75, kCutTolerance);
      EXPECT_NEAR(greatest, 0.75, kCutTolerance);
      EXPECT_EQ(slice.IsClockwise(), !krImpellerParamsHelper::IsCounterClockwise(job, false));
      for (const auto& position : *slice.front()) {
        // The ball rests on the layer, so its centre is one radius higher: 3 above the hub for an
        // offset of 0, and 8 for 5.
        EXPECT_NEAR(found.hubContour->GetSignedDistance(*found.space, position->GetSphereCenter()),
                    hubOffset + kMillRadius, 0.05);
        // The lowest layer is the last one.
        EXPECT_EQ(*position->v > 0.99, hubOffset == 0);
      }
      // The tilt rail needs at least one entry for each position of the cut.
      EXPECT_GE(blade->GetTiltRail()->railPositions.GetTiltInfoLeft().size(), slice.front()->size());
    }
    EXPECT_GT(layer->GetImpellerSize(), 80);
  }
}

TEST_F(LayerCreator, SecondCutsRunTheOtherWay) {
  using Direction = krImpellerCutParams::CutDirection;
  impeller().GetCutParams().SetCutDirection(Direction::CdZigZagStartFromLeadEdge);
  const bool isFirstClockwise = Create()->GetBlades().front()->front()->IsClockwise();
  // Nothing but this flag changes between the two runs, so a turned direction can only come from
  // it.
  info.isSecondCut = true;
  EXPECT_NE(Create()->GetBlades().front()->front()->IsClockwise(), isFirstClockwise);
}

TEST_F(LayerCreator, ChannelsRunAlongBothTheirWalls) {
  impeller().GetPatternParams().SetPattern(Pattern::IpRoughing);
  job.SetResearchProjectSettings(L"GenericSlicing=true\nNewUParametrization=true");
  const auto layer = Create();
  ASSERT_EQ(layer->GetRoughAreas().size(), 5);
  for (const auto& area : layer->GetRoughAreas()) {
    ASSERT_EQ(area->first->size(), 2);
    // The first slice follows the left wall and the second the right one. No offsets are set, so
    // the ball touches the blades and the gaps are 0.
    const krSlice &left = *area->first->at(0), &right = *area->first->at(1);
    for (const krSlice* slice : {&left, &right}) {
      const auto [least, greatest] = GetGaps(*slice);
      EXPECT_NEAR(least, 0, kCutTolerance);
      EXPECT_NEAR(greatest, 0, kCutTolerance);
      EXPECT_TRUE(slice->IsTrailingToLeading());
      // T grows from the first position to the last, in step with the way from trailing to leading
      // edge.
      EXPECT_LT(slice->front()->front()->GetT(), slice->back()->back()->GetT());
    }
    // One fifth of the wheel, less the blade and the ball at both sides.
    const double width =
        right.front()->front()->GetAngleAroundPart() - left.front()->front()->GetAngleAroundPart();
    EXPECT_GT(width, 0);
    EXPECT_LT(width, 2 * mathdef::kPi / 5);
    // From the blades at both sides.
    const auto& ts = area->GetSysPtTVals();
    // Two values belong to each side. They rise at the left and fall at the right, as both pairs
    // lead away from their blade.
    ASSERT_EQ(ts.size(), 4);
    EXPECT_LT(ts[0], ts[1]);
    EXPECT_GT(ts[2], ts[3]);
  }
}

// Between two plates that stand out from its leading edge the ball sinks in a little.
TEST_F(LayerCreator, HollowEndsOfBladesAreNoChannels) {
  impeller().GetPatternParams().SetPattern(Pattern::IpRoughing);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const int side : {-1, 1}) {
    // Gives a corner of a plate: length goes on outward from the edge of the blade, and side moves
    // it half a thickness off the middle surface. The cross product of the outward and upward
    // directions points across the blade.
    const auto getEdge = [&](double height, double length) {
      const Wheel::Point foot = wheel.GetMiddle(0, wheel.to, height);
      const Wheel::Point along = (foot - wheel.GetMiddle(0, wheel.to - 0.01, height)).Normalized();
      const Wheel::Point up = wheel.GetMiddle(0, wheel.to, height + 0.001) - foot;
      return foot + along * length + along.Cross(up).Normalized() * (side * wheel.thickness / 2);
    };
    // Strips start at -0.1, 0 and so on up to 0.9, the last one reaching 1. The bound of 0.95 lies
    // half a step further, so rounding in the sum can't add or drop a strip.
    for (double height = -0.1; height < 0.95; height += 0.1) {
      triangles.AddTriangle(getEdge(height, 0), getEdge(height, 4), getEdge(height + 0.1, 4));
      triangles.AddTriangle(getEdge(height, 0), getEdge(height + 0.1, 4), getEdge(height + 0.1, 0));
    }
  }
  blades.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric));
  blades.back()->Assign(triangles);
  // The silhouette and the mesh to check were made from the plain blades, so both have to take in
  // the plates as well.
  for (const Wheel::Point& point : blades.back()->GetPoints())
    found.bladeSilhouette.AddPoint({std::hypot(point.x, point.y), point.z});
  found.checkedSurfaces[krWheel::Blades].mesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, blades);
  // Five blades still give five channels; the hollow between the plates adds none.
  EXPECT_EQ(Create()->GetRoughAreas().size(), 5);
}

TEST_F(LayerCreator, MeasuredLayersEndWithTheirRays) {
  // Work stops once the rays are measured, so there are intersections but no cuts yet.
  info.lastStage = krImpellerLayerInfo::Stage::Rays;
  const auto layer = Create();
  EXPECT_TRUE(layer->HasIntersections());
  EXPECT_TRUE(layer->GetBlades().empty());
}

TEST_F(LayerCreator, LayersBeyondTheAxisAreEmpty) {
  // So far inward that nothing of the wheel is met. The result is still a layer, only without
  // blades.
  info.hubOffset = -1000;
  EXPECT_TRUE(Create()->GetBlades().empty());
}

// A helix goes on below a way from layer to layer on which the tool has no room.
TEST_F(LayerCreator, GivenCutsMeetBladesAlsoWhereNoneIsLeft) {
  // The first run, with a slim tool and no limits, supplies the cuts that the second run is given.
  info.givenBlades = Create()->GetBlades();
  ASSERT_EQ(info.givenBlades.size(), 5);
  job.SetResearchProjectSettings(L"");
  // A wide shank and a narrow range of angles leave the tool no place, so the blades end up with
  // no length. The intersections have to be there nevertheless.
  tool = MakeShankedMill(40);
  krToolAxisControlParams& control = job.GetToolAxisControlParams();
  control.SetWOrtAngleLimitFlg(true);
  control.SetWOrtAngleLimitStart(175);  // from below the hub
  control.SetWOrtAngleLimitEnd(180);
  const auto layer = Create();
  EXPECT_EQ(layer->GetBlades().MeasureLength(), 0);
  EXPECT_TRUE(layer->HasIntersections());
}

TEST_F(LayerCreator, ClearancesBelongToTheirParts) {
  krCollCtrlParams& control = job.GetCollControl();
  control.SetHolderLowerClearance(1);
  control.SetHolderUpperClearance(2);
  control.SetArborUpperClearance(4);
  control.SetToolShaftLowerClearance(5);
  control.SetAngularClearance(3);
  impeller().GetTiltParams().SetCheckArborAndHolderFlg(true);
  using Offsets = cc::krCollOpPartsParams::Offsets;
  // Before another type is chosen, one clearance counts along the whole holder: 2 - 0.25 = 1.75 at
  // both ends. The angle is added to that of the job: 3 + 0.5 = 3.5.
  const auto cylindrical = MakeToolPartsBlock(0.5, -0.25);
  EXPECT_EQ(cylindrical.holderOffsets, (Offsets{1.75, 1.75}));
  EXPECT_EQ(cylindrical.clearance, 3.5);
  EXPECT_TRUE(cylindrical.checkHolder && cylindrical.checkArbor && cylindrical.checkShoulder);
  control.SetClearanceType(krCollCtrlParams::CollCtrlClearanceType::CcCtConical);
  const auto conical = MakeToolPartsBlock(0, 0);
  // Now each part keeps its own lower and upper value, and one that wasn't set counts as 0, as for
  // the lower end of the arbor.
  EXPECT_EQ(conical.holderOffsets, (Offsets{1, 2}));
  EXPECT_EQ(conical.arborOffsets, (Offsets{0, 4}));
  EXPECT_EQ(conical.shoulderOffsets, (Offsets{5, 0}));
}

// The channels are cleared down to the layer before, so that a wide holder has room above them.
TEST_F(LayerCreator, WallsThatFollowArcsMeetNoStock) {
  tool =
      cadcam::krSpherMill({kMetric, 2 * kMillRadius, 10, 25, cadcam::CreateCylindricalHolder(50, 40, kMetric),
                           cadcam::CreateCylindricalArbor(50, 10, kMetric)})
          .Clone();
  // Here the silhouette has to be a proper outline and not just the points of a mesh: out along
  // the hub, then back along the tip in the opposite order, so that the line doesn't cross itself.
  found.bladeSilhouette = {};
  for (const auto& p : wheel.MakeProfile(Wheel::GetHub, wheel.from, wheel.to))
    found.bladeSilhouette.AddPoint(p);
  for (const auto& p : wheel.MakeProfile(Wheel::GetTip, wheel.to, wheel.from))
    found.bladeSilhouette.AddPoint(p);
  job.SetResearchProjectSettings(L"");
  info.isAdaptivePreFinish = true;
  info.hubOffset = 12;
  // The layer before lies 20 higher than this one.
  info.upperHubOffset = 12 + 20;
  const auto layer = Create();
  // Without this bound, a plan and a layer that are both empty would agree as well.
  EXPECT_GT(layer->plan.length, 500);
  // What was planned is also what was cut, so no part of the walls was given up for a collision.
  EXPECT_NEAR(layer->MeasureLength(), layer->plan.length, 0.1);
}

// The ball that stands for a flat tip rests on the layer; the tip comes down to it afterwards.
TEST_F(LayerCreator, WhatIsWiderThanAFlatTipKeepsOffBelowItsPlace) {
  // A shank of 6 is flush with the flutes, while one of 8 stands out by 1 on each side.
  for (const double shankDiameter : {6.0, 8.0}) {
    const cadcam::krTypedRevolvedTool::Dimensions mill{
        .units = kMetric,
        .diameter = 2 * kMillRadius,
        .fluteLength = 12,
        .shoulderLength = 50,
        .holder = cadcam::CreateCylindricalHolder(30, 20, kMetric),
        .arbor = cadcam::CreateCylindricalArbor(10, 20, kMetric)};
    tool = misc::MakeAutoPointer<cadcam::krEndMill>(mill.WithShoulder(shankDiameter, 12));
    const cc::krCollOpPartsParams parts = MakeToolPartsBlock(0, 0);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    // At 3.5 from the axis this is outside the flutes, whose radius is 3, but within a shank of
    // radius 4. Its height of 10 is 2 below the place where the flutes end, so the wide shank only
    // meets it if it's checked further down than it sits.
    triangles.AddTriangle({3.5, 0, 10}, {3.5, 1, 10}, {3.6, 0, 10});  // beside the flutes
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    mesh->Assign(triangles);
    cc::krCollOpMeshSet checker(tool, parts);
    checker.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh}), {}, 0.001);
    // The tool stands upright at the origin. Only the shank of 8 may report a hit.
    EXPECT_EQ(checker.CheckPosition({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}}), shankDiameter > 7);
  }
}

TEST_F(LayerCreator, FinishedCutsAreOpenAndFine) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  for (const double hubOffset : {0.0, 5.0}) {
    info.hubOffset = hubOffset;
    const auto layer = Create();
    ASSERT_EQ(layer->GetBlades().size(), 5);
    for (const auto& blade : layer->GetBlades()) {
      const krCut& cut = *blade->front()->front();
      EXPECT_FALSE(cut.IsClosed());
      EXPECT_GT(cut.size(), 50);
      // Also between the positions.
      double deepest = 0;
      // Walks over neighbouring pairs and looks at the position halfway between them, where a
      // straight step goes deepest into a curved blade. std::next needs a cut that isn't empty.
      for (auto p = cut.begin(), next = std::next(p); next != cut.end(); p = next++) {
        const auto middle = krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(**p, **next, 0.5);
        deepest = std::max(deepest, kMillRadius - GetDistance(middle->GetSphereCenter()));
      }
      // A little more than the tolerance is allowed here, 0.015.
      EXPECT_LT(deepest, 1.5 * kCutTolerance);
    }
  }
}

using Cuts = std::vector<std::vector<Wheel::Point>>;

// Boils a layer down to the ball centres of its cuts, from blades and channels alike, so that
// layers can be compared with ==.
Cuts GetCuts(const krImpellerLayer& layer) {
  Cuts cuts;
  const auto add = [&cuts](const krSlice& slice) {
    for (const auto& cut : slice) {
      cuts.emplace_back();
      for (const auto& position : *cut) cuts.back().push_back(position->GetSphereCenter());
    }
  };
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) add(*slice);
  }
  for (const auto& area : layer.GetRoughAreas()) {
    for (const auto& [place, slice] : area->GetDirection()) add(*slice);
  }
  // Sorted by their first points, so the order in which blades or channels were found doesn't
  // count. Points within a cut keep their order. Each cut needs at least one point here.
  std::ranges::sort(cuts, {}, [](const auto& cut) { return std::tuple(cut[0].x, cut[0].y, cut[0].z); });
  return cuts;
}

// Where a plate ends, and where it gets thinner, outlines run straight round the wheel. A chord would cut
// into the hub there.
TEST_F(LayerCreator, CutsKeepOffTheHubBesideBluntEdges) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const struct {
    // The thick plate ends at a height of 30 and the thin one goes on to 45, so the wall steps in
    // from 12 to 2 there.
    double halfThickness, edge;
  } plates[] = {{2, 45}, {12, 30}};
  for (const auto& plate : plates) {
    // The bits of i choose the corner: 1 for the outer end, 2 for the side, 4 for the top. Corner
    // 5, for example, is at x = 95, on the negative side, at the height of the edge.
    const auto getCorner = [&](int i) {
      return Wheel::Point(i & 1 ? 95 : 1, i & 2 ? plate.halfThickness : -plate.halfThickness,
                          i & 4 ? plate.edge : -5);
    };
    // Both sides, the outer end and the top, each as two triangles. The bottom and the inner end
    // next to the axis stay open.
    for (const auto& [a, b, c, d] : {std::array{0, 1, 5, 4}, {2, 6, 7, 3}, {1, 3, 7, 5}, {4, 5, 7, 6}}) {
      triangles.AddTriangle(getCorner(a), getCorner(b), getCorner(c));
      triangles.AddTriangle(getCorner(a), getCorner(c), getCorner(d));
    }
  }
  const auto blade = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
  blade->Assign(triangles);
  found.checkedSurfaces[krWheel::Blades].mesh =
      misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{blade});
  job.SetResearchProjectSettings(L"SkipTilt=true");
  impeller().GetCutParams().SetNoCutsPerSection(2);
  for (const Pattern pattern : {Pattern::IpBladeFinishing, Pattern::IpRoughing}) {
    impeller().GetPatternParams().SetPattern(pattern);
    const Cuts cuts = GetCuts(*Create());
    // A single blade gives one cut round it, or one channel that goes round the wheel from one of
    // its sides to the other and has two walls.
    ASSERT_EQ(cuts.size(), pattern == Pattern::IpRoughing ? 2 : 1);
    // Starts at the radius, so only places nearer to the hub than a resting ball count.
    double lowest = kMillRadius;
    for (const auto& cut : cuts) {
      for (size_t i = 1; i < cut.size(); ++i) {
        // The middle of each step is measured too, as a chord between two good positions can still
        // dip towards the hub.
        for (const Wheel::Point& place : {cut[i], (cut[i - 1] + cut[i]) / 2})
          lowest = std::min(lowest, found.hubContour->GetSignedDistance(*found.space, place));
      }
    }
    EXPECT_GT(lowest, kMillRadius - kCutTolerance);
  }
}

// How far positions of one lie from the other.
double GetFarthest(const Cuts& from, const Cuts& to) {
  // Distances go to lines and not to their points, so cuts with other spacing can still agree.
  // This looks one way only: a cut that is missing from the first argument isn't noticed.
  std::vector<cadcam::kr3dPolyLine<double>> lines(to.begin(), to.end());
  double farthest = 0;
  for (const auto& cut : from) {
    // Every seventh point is taken, beginning with the first.
    for (size_t i = 0; i < cut.size(); i += 7) {
      // Stays this large if there are no lines, so a comparison with nothing fails.
      double nearest = 1e308;
      for (const auto& line : lines)
        nearest = std::min(nearest, cadcam::kr3dDistCalcPolyLine(line).GetPointDistance(cut[i]));
      farthest = std::max(farthest, nearest);
    }
  }
  return farthest;
}

TEST_F(LayerCreator, CutsAreThoseOfTheWheel) {
  job.SetResearchProjectSettings(L"SkipTilt=true");
  const auto create = [this] { return GetCuts(*Create()); };
  for (const Pattern pattern : {Pattern::IpBladeFinishing, Pattern::IpRoughing}) {
    impeller().GetPatternParams().SetPattern(pattern);
    const Cuts cuts = create();
    ASSERT_GE(cuts.size(), 5);

    // By one thread, while others work on the same.
    std::vector<Cuts> alone(2);
    // Each run writes to its own place in a vector that already has its full size.
    misc::krParallelFor({.chunkSize = 1}, 0, 2, [&](int32_t i) { alone[i] = create(); });
    for (const Cuts& same : alone) EXPECT_EQ(same, cuts);

    const auto mesh = found.GetMesh(krWheel::Blades);
    found.checkedSurfaces[krWheel::Blades].mesh =
        misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes(blades.rbegin(), blades.rend()));
    EXPECT_EQ(create(), cuts);
    // Put back, because the next step and the next pattern start from the wheel as it was.
    found.checkedSurfaces[krWheel::Blades].mesh = mesh;

    // Angles may begin anywhere, also in the middle of a blade.
    const auto unturned = found.space;
    // Angles now count from a direction about 53 degrees away from x.
    found.space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(
        Wheel::Point(), Wheel::Point(0, 0, 1), Wheel::Point(0.6, 0.8, 0));
    const Cuts shifted = create();
    // If the turned space changed nothing at all, the comparisons below would prove nothing.
    EXPECT_NE(shifted, cuts) << "nothing begins elsewhere";
    EXPECT_EQ(shifted.size(), cuts.size());
    // Start points differ now, so only the course of the cuts is compared, and in both directions,
    // since GetFarthest looks one way.
    EXPECT_LT(GetFarthest(cuts, shifted), kCutTolerance);
    EXPECT_LT(GetFarthest(shifted, cuts), kCutTolerance);
    found.space = unturned;
  }
}

}  // namespace
