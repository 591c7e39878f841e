// Directions that a job gives are kept, except where something is in the way.
#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// Nothing is in the way of the directions that the cut has.
TEST(GivenDirections, GivenDirectionsStayUnlessTheyTurnSharply) {
  struct Case {
    double degrees, wheelSize;
  };
  // On small wheels a millimetre counts.
  for (const auto& [degrees, wheelSize] : {Case{5, 100}, {25, 100}, {25, 10}}) {
    const Channel channel;
    MillSetup setup;
    setup.SetLeadLimits(-45, 45);
    setup.params.swarfTilt = true;
    setup.params.impellerSize = wheelSize;
    setup.params.leastShortWay = 1;
    const double lead = degrees * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 30, 70, 0.25, [&](double t) { return t > 50 ? lead : 0; });
    krCut& cut = *slice->front();
    const auto before = slice->Clone();
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(cut.size(), before->front()->size());
    EXPECT_FALSE(HasSharpTurn(1, cut));
    for (auto now = cut.begin(), old = before->front()->begin(); now != cut.end(); ++now, ++old) {
      const bool isKept = degrees == 5 || std::abs((*now)->GetT() - 50) > 4;
      EXPECT_LT(cadcam::Distance((*now)->GetToolDir(), (*old)->GetToolDir()), isKept ? 1e-12 : 0.5);
    }
  }
}

// Along a twisted blade the tool leans back farther than the lead's limits, and something stands beside it.
TEST(GivenDirections, GivenDirectionsLeaveTheLeadsLimitsBesideObstacles) {
  constexpr double kLead = -40 * kDegToRad;
  const Channel channel;
  MillSetup setup;
  setup.params.maxLeadAngle = 60 * kDegToRad;
  setup.params.swarfTilt = true;
  const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return kLead; });
  const auto given = slice->Clone();
  const krToolPosition& middle = **std::next(slice->front()->begin(), 60);
  const Point side = middle.GetToolDir().Cross(middle.GetCutDir()).Normalized();
  AddObstacle(setup,
              middle.GetSphereCenter() + middle.GetToolDir() * 30 + side * (0.5 * Channel::kBallRadius));
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  ASSERT_EQ(slice->front()->size(), given->front()->size());
  double farthest = 0;
  for (auto now = slice->front()->begin(), old = given->front()->begin(); now != slice->front()->end();
       ++now, ++old) {
    EXPECT_FALSE(setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, **now)));
    farthest = std::max(farthest, mathdef::SafeAcos((*now)->GetToolDir().Dot((*old)->GetToolDir()), 1e-9));
  }
  EXPECT_GT(farthest, 1 * kDegToRad);
  EXPECT_LT(farthest, 15 * kDegToRad);
}

// Flat rectangles above a straight cut: from one t to another, and from side to side.
struct Plate {
  double start, end, left, right;
};
meshtools::krMeshPointer MakePlates(const krSlice& slice, double height,
                                    std::initializer_list<Plate> plates) {
  const krToolPosition& first = *slice.front()->front();
  const Point up = first.GetHubDir(), along = first.GetCutDir(), side = up.Cross(along);
  const auto getPlace = [&](double t, double aside) {
    return first.GetSphereCenter() + along * (t - first.GetT()) + up * height + side * aside;
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const auto& [start, end, left, right] : plates) {
    triangles.AddTriangle(getPlace(start, left), getPlace(start, right), getPlace(end, right));
    triangles.AddTriangle(getPlace(start, left), getPlace(end, right), getPlace(end, left));
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(triangles);
  return mesh;
}
void AddPlates(MillSetup& setup, const krSlice& slice, double height, std::initializer_list<Plate> plates) {
  setup.AddMeshes(0, {MakePlates(slice, height, plates)}, false);
}

MillSetup MakeSetupAlongBlades(double minLead, double maxLead) {
  MillSetup setup;
  setup.SetLeadLimits(minLead, maxLead);
  setup.params.swarfTilt = true;
  return setup;
}

// A rail runs beside the upright tool, up to a plate that closes this side of it. From one millimetre to the
// next the tool could be beyond the rail, but it has to get there before that begins.
TEST(GivenDirections, GivenDirectionsDontLeadIntoDeadEnds) {
  const Channel channel;
  for (const auto& [aside, width] : {std::pair(30.0, 8.0), {20, 4}}) {
    SCOPED_TRACE(aside);
    MillSetup setup = MakeSetupAlongBlades(-10, 10);
    const auto slice = MakeLeaningSlice(channel, 5, 95, 0.5, [](double) { return 0; });
    AddPlates(setup, *slice, 30,
              {{30, 99, aside, aside + 0.2}, {40, 99, aside, aside + width}, {70, 110, -50, aside}});
    AddPlates(setup, *slice, 10, {{50, 110, -99, -10}});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_FALSE(slice->IsIncomplete());
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    for (const auto& position : *slice->front()) {
      ASSERT_FALSE(
          setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
      if (position->GetT() > 15) continue;
      ASSERT_GT(position->GetToolDir().Dot(position->GetHubDir()), std::cos(5 * kDegToRad));
    }
  }
}

// By more than 30 degrees.
double MeasureLeaningFromHub(const krCut& cut) {
  double leaning = 0, last = 0;
  for (const auto& position : cut) {
    if (position->GetToolDir().Dot(position->GetHubDir()) < std::cos(30 * kDegToRad))
      leaning += position->GetHeight() - last;
    last = position->GetHeight();
  }
  return leaning;
}

// To pass a narrow bar the tool has to lean by some 60 degrees, and to turn nearly as fast as it may. Maps
// may tell of no free direction beside it, as they do where tools just squeeze through.
TEST(GivenDirections, GivenDirectionsAreLeftLate) {
  const Channel channel;
  for (const auto& [swell, squeezes] : {std::pair(4, false), {16, false}, {16, true}}) {
    SCOPED_TRACE(testing::Message() << swell << " " << squeezes);
    MillSetup setup = MakeSetupAlongBlades(-10, 10);
    setup.params.swellDistance = swell;
    const auto slice = MakeLeaningSlice(channel, 5, 95, 0.5, [](double) { return 0; });
    AddPlates(setup, *slice, 12, {{45, 47, -22, 22}});
    if (squeezes) {
      setup.maps->AddTool(
          SamplePoints(0.1, setup.rotator, {MakePlates(*slice, 1.2, {{51.5, 51.6, -99, 99}})}), setup.tool,
          {.ballRadius = 1, .pivotHeight = 1, .parts = setup.parts, .tolerance = kTolerance});
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_FALSE(slice->IsIncomplete());
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    EXPECT_LT(MeasureLeaningFromHub(*slice->front()), 12);
  }
}

// How far the tip of a flat mill stays behind while it turns is a guess, until it's followed.
TEST(GivenDirections, FlatMillsLeaveGivenDirectionsLate) {
  constexpr double kRadius = Channel::kBallRadius;
  const Channel channel;
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  for (const auto& [descent, most] : {std::pair(1.0, 12.0), {4.0, 20.5}}) {
    SCOPED_TRACE(descent);
    MillSetup setup = MakeSetupAlongBlades(-10, 10);
    setup.params.tipDescent = descent;
    const auto tips = misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator);
    tips->bladeApproach = misc::MakeAutoPointer<krBladeApproach>(descent, kRadius, kTolerance);
    setup.params.staticPosCreator = tips;
    setup.params.contactFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kRadius),
        misc::krAutoPointer<krContour>(), space, kRadius);
    const auto slice = MakeLeaningSlice(channel, 5, 95, 0.5, [](double) { return 0; });
    AddPlates(setup, *slice, 12, {{45, 47, -16, 16}});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_FALSE(slice->IsIncomplete());
    EXPECT_LT(FollowTip(krNewTilter(setup.params), *slice->front()).GetSharpestTurn(), kTurnOnTheSpot);
    EXPECT_LT(MeasureLeaningFromHub(*slice->front()), most);
  }
}

// While a flat mill that leans far turns past an obstacle, its tip goes on, but not the flutes above it.
TEST(GivenDirections, FlatMillsAlongBladesGoOnWhileTheyTurn) {
  constexpr double kRadius = 5;
  const Channel channel;
  for (const double reach : {6, 8}) {
    MillSetup setup = MakeSetupAlongBlades(0, 70);
    setup.params.levelsFinalCuts = true;
    setup.params.tipDescent = kRadius;
    const auto slice = MakeLeaningSlice(channel, 5, 80, 0.25, [](double) { return 50 * kDegToRad; });
    AddPlates(setup, *slice, 4, {{20, 46, -reach, 30}});
    krNewTilterInterface(setup.params, channel.creator).TestFinalSlice(*slice);
    ASSERT_FALSE(slice->IsIncomplete());
    // One radius above the tip, which is lowered until it touches the layer.
    for (const auto& position : *slice->front()) {
      const double rise = position->GetToolDir().Dot(position->GetHubDir());
      const double drop = kRadius * (1 - std::sqrt(std::max(0.0, 1 - rise * rise))) / rise;
      position->SetSphereCenter(position->GetSphereCenter() + position->GetToolDir() * (kRadius - drop));
    }
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kSharpTurn) << reach;
  }
}

// A plate leaves the tool the left side only, and from its end on a bar lies between that side and the
// upright direction.
TEST(GivenDirections, ToolsLeaveTheCutRatherThanLeanAlongABar) {
  const Channel channel;
  for (const double end : {55, 110}) {
    SCOPED_TRACE(end);
    MillSetup setup = MakeSetupAlongBlades(-10, 10);
    const auto slice = MakeLeaningSlice(channel, 5, 95, 0.5, [](double) { return 0; });
    const double length = slice->GetLength();
    AddPlates(setup, *slice, 20, {{-60, 45, -12, 60}, {45, end, -60, -12}});
    AddPlates(setup, *slice, 5, {{-60, 45, 15, 60}});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->size(), end > 60 ? 2 : 1);
    slice->SetHeights();
    EXPECT_NEAR(slice->GetLength(), length, 0.1);
  }
}

// The same bar above a cut that runs there and back, round a thin blade.
TEST(GivenDirections, ToolsLeaveClosedCutsRatherThanLeanAlongABar) {
  const Channel channel;
  MillSetup setup = MakeSetupAlongBlades(-10, 10);
  setup.params.closedCutsAllowed = false;
  const auto slice = MakeLeaningSlice(channel, 5, 95, 0.5, [](double) { return 0; });
  AddPlates(setup, *slice, 20, {{-60, 45, -12, 60}, {45, 110, -60, -12}});
  AddPlates(setup, *slice, 5, {{-60, 45, 15, 60}});
  krCut& cut = *slice->front();
  const auto back = cut.Clone();
  back->pop_back();
  for (const auto& position : *back) cut.insert(std::next(cut.begin(), 181), position);
  cut.SetClosed(true);
  slice->SetHeights();
  const double length = slice->GetLength();
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  slice->SetHeights();
  EXPECT_GE(slice->size(), 2);
  EXPECT_NEAR(slice->GetLength(), length, 2);
}

// A slanting bar lies above the cut: where that begins, it's nearer to the side on which the bar reaches
// farther later on.
TEST(GivenDirections, GivenDirectionsPassObstaclesOnTheSideThatIsNearerAltogether) {
  constexpr double kStart = 30, kEnd = 70;
  const Channel channel;
  for (const bool isTorn : {false, true}) {
    SCOPED_TRACE(isTorn);
    MillSetup setup = MakeSetupAlongBlades(-60, 60);
    const auto slice = MakeLeaningSlice(channel, 10, isTorn ? 100 : 90, 0.5, [](double) { return 0; });
    const krToolPosition first = *slice->front()->front();
    const Point up = first.GetHubDir(), along = first.GetCutDir(), side = up.Cross(along);
    const auto getPlace = [&](double t, double aside) {
      return first.GetSphereCenter() + along * (t - first.GetT()) + up * 15 + side * aside;
    };
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(getPlace(kStart, -20), getPlace(kStart, 2), getPlace(kEnd, 20));
    triangles.AddTriangle(getPlace(kStart, -20), getPlace(kEnd, 20), getPlace(kEnd, -1));
    setup.AddTriangles(triangles);
    if (isTorn) AddObstacle(setup, channel.MakePosition(1, 92)->GetSphereCenter());
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), isTorn ? 2 : 1);
    EXPECT_GT(slice->front()->back()->GetT(), 85);
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    double sum = 0, last = 0;
    for (const auto& position : *slice->front()) {
      EXPECT_FALSE(
          setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
      sum += mathdef::SafeAcos(position->GetToolDir().Dot(up), 1e-9) * (position->GetHeight() - last);
      last = position->GetHeight();
    }
    // The nearest free directions are 25 degrees away on average, now to one side and then to the other.
    EXPECT_LT(sum / (kEnd - kStart), 33 * kDegToRad);
  }
}

// The ball can't pass there, and the cut comes in two pieces, however the tool leans.
TEST(GivenDirections, GivenDirectionsStayFarFromWhereACutIsTorn) {
  const Channel channel;
  MillSetup setup;
  setup.SetLeadLimits(-45, 45);
  setup.params.swarfTilt = true;
  const auto getLead = [](double t) { return (t - 50) * kDegToRad; };
  const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, getLead);
  AddObstacle(setup, channel.MakePosition(1, 50)->GetSphereCenter());
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_EQ(slice->size(), 2);
  for (const auto& cut : *slice) {
    for (const auto& position : *cut) {
      if (std::abs(position->GetT() - 50) < 2 * setup.params.swellDistance) continue;
      EXPECT_NEAR(std::asin(position->GetToolDir().z), getLead(position->GetT()), 1e-9);
    }
  }
}

// They lean far aside, where neighbouring blades stand.
TEST(GivenDirections, GivenDirectionsGiveWayBeforeToolsTurnOnTheSpot) {
  const WheelSetup setup({.bladeCount = 9, .thickness = 1.6, .twist = 1, .lean = 0.5});
  krNewTilterParams params = setup.params;
  params.maxLeadAngle = 90 * kDegToRad;
  params.leastShortWay = 1;
  params.swarfTilt = true;
  krImpellerLayer layer = setup.MakeLayer(3);
  krSlice& slice = *layer.GetBlades().front()->front();
  constexpr double kSideTilt = 70 * kDegToRad;
  for (const auto& position : *slice.front()) {
    const Point& up = position->GetHubDir();
    const Point side = position->GetCutDir().Cross(up).Normalized();
    position->SetToolDir(up * std::cos(kSideTilt) + side * std::sin(kSideTilt));
  }
  const krNewTilterInterface tilter(params);
  tilter(slice);
  EXPECT_FALSE(slice.IsIncomplete());
  EXPECT_LT(GetSharpestTurn(1, *slice.front(), true), kTurnOnTheSpot);
}

}  // namespace
