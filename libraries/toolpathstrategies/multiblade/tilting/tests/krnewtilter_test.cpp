// Tilts the loops round the blades of a wheel and measures how far shank and holder stay away.
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <set>

#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/revolved/smoothcontour.h"
#include "misc/krupdatehandlermanager.h"
#include "misc/settings/krwinregparamstorage.h"
#include "misc/streams/krbinstream.h"
#include "misc/tests/settingsfixture.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"
#include "params/krimpellercutparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "platform/os/paths.h"
#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"
#include "toolpathstrategies/multiblade/cuts/krslicestream.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/krsetcutdir.h"
#include "toolpathstrategies/multiblade/finishing/tests/wheelloops.h"
#include "toolpathstrategies/multiblade/output/krrawcutcreator.h"
#include "toolpathstrategies/multiblade/output/krroughingcutcreator.h"
#include "toolpathstrategies/multiblade/tilting/krcutchecker.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"
#include "toolpathstrategies/multiblade/tilting/reducemaps.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tiltpath.h"
#include "toolpathstrategies/multiblade/tilting/turnevenly.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace {

using namespace RotConfSpace;
using mathdef::kDegToRad;
using test::Wheel;
using test::WheelLoops;
using Point = krToolPosition::Point;

constexpr double kBall = WheelLoops::kBallRadius, kTolerance = WheelLoops::kTolerance;
constexpr double kHolderRadius = 15, kHolderLength = 40;

struct Counter : interact::krUpdateHandlerExecutant {
  Counter() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
  void CheckAbort() override { ++count; }  // for each map, too
  std::atomic<size_t> count = 0;
};

// A ball mill with a shank as thick as its ball, and what it has to keep clear of.
struct MillSetup {
  MillSetup(const Point& axis, double ballRadius, double holderStart)
      : ballRadius(ballRadius), rotator(axis), maps(new collMap::krTiltRotaryMapCreator(rotator, 180)) {
    const double arborLength = holderStart / 5;
    tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krSpherMill::Dimensions{
        WheelLoops::kMetric, 2 * ballRadius, 1.5 * ballRadius, ballRadius + holderStart - arborLength,
        cadcam::CreateCylindricalHolder(2 * kHolderRadius, kHolderLength, WheelLoops::kMetric),
        cadcam::CreateCylindricalArbor(2 * ballRadius, arborLength, WheelLoops::kMetric)});
    parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
    checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(tool, parts);
    const auto positions = misc::MakeAutoPointer<krStaticPosCreator>();
    positions->toolCenterToTipDist = ballRadius;
    params.mapCreator = maps;
    params.collisionChecker = checker;
    params.staticPosCreator = positions;
    params.maxSideTiltAngle = 20 * kDegToRad;
    params.calcTolerance = kTolerance;
    params.impellerSize = 100;
    params.swellDistance = 4 * ballRadius;
  }

  // What the ball rests on may be touched by the cutting part.
  void AddMeshes(uint32_t id, const meshtools::krMeshes& meshes, bool isFloor) {
    params.mapMeshes.AddMesh(id, maps->GetToolCount());
    maps->AddTool(
        SamplePoints(sampleLength, rotator, meshes), tool,
        {.ballRadius = ballRadius, .pivotHeight = ballRadius, .parts = parts, .tolerance = kTolerance / 4});
    params.checkedMeshes.AddMesh(id, checker->GetTriangleCount());
    cc::krCollOpPartsParams checked = parts;
    if (isFloor) checked.checkCuttingPart = checked.checkTip = false;
    checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes), {kTolerance, 0, 0}, kTolerance,
                     checked);
  }

  double ballRadius, sampleLength = 1;
  collMap::krVirtualRotator rotator;
  misc::krAutoPointer<collMap::krTiltRotaryMapCreator> maps;
  misc::krAutoPointer<cadcam::krTool> tool;
  cc::krCollOpPartsParams parts;
  misc::krAutoPointer<cc::krCollOpMeshSet> checker;
  krNewTilterParams params;
};

struct WheelSetup : MillSetup {
  explicit WheelSetup(const Wheel& wheel = {}, double holderStart = 50)
      : MillSetup({0, 0, 1}, kBall, holderStart), loops(wheel), holderStart(holderStart) {
    const krContour& floor = *loops.geo.GetFloorContour();
    hub = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        CreateRevolvedMesh(*loops.space, floor, {0, floor.GetLength()}, kTolerance, WheelLoops::kMetric));
    AddMeshes(0, loops.blades, false);
    AddMeshes(5, {hub}, true);
  }

  krImpellerLayer MakeLayer(double offset) const {
    krImpellerLayer layer = loops.MakeLayer(offset);
    for (const auto& blade : layer.GetBlades()) {
      krCut& cut = *blade->front()->front();
      for (auto position = cut.begin(); position != cut.end(); ++position) {
        // The last position of a loop stands for the first one.
        const auto before = position != cut.begin() ? std::prev(position) : std::prev(cut.end(), 2);
        const auto after = std::next(position) != cut.end() ? std::next(position) : std::next(cut.begin());
        (*position)->SetCutDir(((*after)->GetSphereCenter() - (*before)->GetSphereCenter()).Normalized());
      }
    }
    return layer;
  }

  // How deep corners of the meshes lie in shank and holder.
  double GetDepth(const Point& center, const Point& axis) const {
    double depth = 0;
    const auto check = [&](const cadcam::krTMesh<double>& mesh, double start) {
      for (const Point& corner : mesh.GetPoints()) {
        const Point way = corner - center;
        const double height = way.Dot(axis);
        if (height < start || height > holderStart + kHolderLength) continue;
        const bool isHolder = height > holderStart;
        const double inside = (isHolder ? kHolderRadius : kBall) - (way - axis * height).Length();
        depth = std::max(depth, isHolder ? std::min(inside, height - holderStart) : inside);
      }
    };
    for (const auto& blade : loops.blades) check(*blade, 0);
    check(*hub, kBall);
    return depth;
  }

  WheelLoops loops;
  meshtools::krMeshPointer hub;
  double holderStart;
};

TEST(NewTilter, ShankAndHolderPassBetweenTheBlades) {
  struct Case {
    double twist, holderStart, offset;
    bool losesPositions;
  };
  for (const Case& c : {Case{1, 50, 3, false}, {-1, 50, 12, false}, {1.6, 15, 3, true}}) {
    const WheelSetup setup({.twist = c.twist}, c.holderStart);
    krImpellerLayer layer = setup.MakeLayer(c.offset);
    krSlice& slice = *layer.GetBlades().front()->front();
    const krCut before = *slice.front();
    const double lead = setup.params.maxLeadAngle;
    const krNewTilterInterface tilter(setup.params);
    const auto whole = slice.Clone();
    tilter.TiltLink(*whole);
    EXPECT_EQ(whole->IsIncomplete(), c.losesPositions);
    tilter(slice);

    std::set<const krToolPosition*> kept;
    for (const auto& cut : slice) {
      const krToolPosition* last = nullptr;
      for (const auto& position : *cut) {
        kept.insert(position.get());
        const Point& direction = position->GetToolDir();
        if (kept.size() % 7 == 0) {
          ASSERT_LT(setup.GetDepth(position->GetSphereCenter(), direction), 2 * kTolerance);
          // Half-way from the one before.
          if (last) {
            ASSERT_LT(setup.GetDepth((position->GetSphereCenter() + last->GetSphereCenter()) * 0.5,
                                     (direction + last->GetToolDir()).Normalized()),
                      2 * kTolerance);
          }
        }
        EXPECT_NEAR(position->GetLeadTilt(), lead, 45 * kDegToRad);
        last = position.get();
      }
    }
    EXPECT_EQ(slice.IsIncomplete(), c.losesPositions);
    EXPECT_EQ(before.size() > kept.size(), c.losesPositions);

    // Where a position was taken out, no side tilt has a free degree around it.
    int checked = 0;
    for (const auto& position : before) {
      if (kept.contains(position.get()) || ++checked % 10 != 0) continue;
      const Point side = position->GetCutDir().Cross(position->GetHubDir()).Normalized();
      const Point up = side.Cross(position->GetCutDir());
      int freeInARow = 0;
      for (int tilt = -85; tilt <= 85 && freeInARow < 3; ++tilt) {
        const Point direction = up * std::cos(tilt * kDegToRad) + side * std::sin(tilt * kDegToRad);
        freeInARow = setup.GetDepth(position->GetSphereCenter(), direction) > 0 ? 0 : freeInARow + 1;
      }
      EXPECT_LT(freeInARow, 3);
    }
  }
}

std::vector<Point> GetDirections(krImpellerLayer& layer) {
  std::vector<Point> directions;
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& cut : *blade->front()) {
      for (const auto& position : *cut) directions.push_back(position->GetToolDir());
    }
  }
  return directions;
}

TEST(NewTilter, TiltedCutsAreFreeAndStayAsTheyAre) {
  const WheelSetup setup;
  const krNewTilterInterface tilter(setup.params);
  krImpellerLayer layer = setup.MakeLayer(15), serial = setup.MakeLayer(15);
  krSlice& slice = *layer.GetBlades().front()->front();
  EXPECT_FALSE(tilter.TestSlice(slice));
  tilter.Do(layer);
  const std::vector<Point> directions = GetDirections(layer);
  EXPECT_TRUE(tilter.TestSlice(slice));
  EXPECT_EQ(GetDirections(layer), directions);

  // Loops within a loop run on one thread.
  misc::krParallelFor({}, 0, 2, [&](int32_t i) {
    if (i == 0) tilter.Do(serial);
  });
  EXPECT_EQ(GetDirections(serial), directions);

  // Marked directions stay, and the others come to meet them.
  const auto marked = *std::next(slice.front()->begin(), 20);
  for (const auto& position : *slice.front()) position->keepsDirection = position == marked;
  marked->SetToolDir((marked->GetToolDir() + marked->GetCutDir() * 0.1).Normalized());
  const Point direction = marked->GetToolDir();
  tilter.TiltSliceKeepingEnds(slice, true, 0);
  EXPECT_EQ(marked->GetToolDir(), direction);
  EXPECT_GT((*std::next(slice.front()->begin(), 21))->GetToolDir().Dot(direction), std::cos(10 * kDegToRad));
}

// A triangle above a channel, at an angle about its axis.
void AddPost(MillSetup& setup, double angle, double halfWidth, double lowest = 16) {
  const Point out(std::cos(angle), std::sin(angle), 0), up(0, 0, 1);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(out * lowest + up * (50 - halfWidth), out * lowest + up * (50 + halfWidth),
                        out * 40 + up * 50);
  const auto post = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  post->Assign(triangles);
  setup.AddMeshes(0, {post}, false);
}

TEST(NewTilter, ChannelsGetSlicesOnlyWhereTheToolCantLeanEvenly) {
  for (const bool hasPost : {false, true}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    // A post that hangs over the middle of the channel.
    AddPost(setup, hasPost ? 0.5 : 3, 5);

    std::vector<double> ts;
    for (double t = 30; t <= 70; ++t) ts.push_back(t);
    krDirRoughingArea area;
    for (const double place : {0.0, 1.0}) {
      area[place] = channel.MakeSlice([&](double) { return place; }, {ts});
      for (const auto& position : *area[place]->front()) position->SetCutDir({0, 0, 1});
    }
    krNewTilterInterface(setup.params, channel.creator).Do(area);
    EXPECT_EQ(area.size() > 2, hasPost);
    EXPECT_EQ(area.contains(0.5), hasPost);
    const cc::krCollOpMeshSet& checker = *setup.checker;
    for (const auto& [place, slice] : area) {
      for (const auto& cut : *slice) {
        for (const auto& position : *cut) {
          EXPECT_FALSE(checker.CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
        }
      }
    }
  }
}

// No ball can pass there.
void AddObstacle(MillSetup& setup, const Point& place) {
  const Point side(0, 0, 0.1);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(place - side, place + side, place + place.Normalized() * 0.1);
  const auto obstacle = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  obstacle->Assign(triangles);
  setup.AddMeshes(0, {obstacle}, false);
}

// It comes down to the hub at one end of the channels.
void AddShroud(MillSetup& setup) {
  const cadcam::kr2dPolyLine<double> shroud(std::vector<cadcam::krTPoint2d<double>>{{11.8, 70}, {11, 70.5}});
  setup.AddMeshes(
      1, {meshtools::RevolveProfileAroundAxis(shroud, {0, 0, 1}, {}, 0.02, WheelLoops::kMetric, true)},
      false);
}

// Something lies where the ball would pass on its way along one wall.
TEST(NewTilter, ChannelsStayWholeBesideATornWall) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  AddObstacle(setup, channel.MakePosition(1, 50)->GetSphereCenter());

  std::vector<double> ts;
  for (double t = 30; t <= 70; ++t) ts.push_back(t);
  krDirRoughingArea area;
  for (const double at : {0.0, 1.0}) {
    area[at] = channel.MakeSlice([&](double) { return at; }, {ts});
    for (const auto& position : *area[at]->front()) position->SetCutDir({0, 0, 1});
  }
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  EXPECT_TRUE(area[1]->IsIncomplete());
  const krRoughAreaSliceCreator creator(channel.creator);
  EXPECT_EQ(test::GetTs(*creator.CreateOneSidedSlice(area, 0.7)), std::vector<std::vector<double>>{ts});
  EXPECT_GT(test::GetTs(*creator.CreateOneSidedSlice(area, 0.99)).size(), 1);
}

// However wide a channel is, a wall that can't be reached takes no more with it than lies next to it.
TEST(NewTilter, WideChannelsLoseNoMoreThanOneCutBesideATornWall) {
  constexpr double kWidth = 5, kCutStep = 0.04;  // the ball needs 0.02
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  AddObstacle(setup, channel.MakePosition(kWidth, 50)->GetSphereCenter());

  std::vector<double> ts;
  for (double t = 30; t <= 70; ++t) ts.push_back(t);
  krDirRoughingArea area;
  for (const double at : {0.0, 1.0}) {
    area[at] = channel.MakeSlice([&](double) { return at * kWidth; }, {ts});
    for (const auto& position : *area[at]->front()) position->SetCutDir({0, 0, 1});
  }
  krNewTilterInterface(setup.params, channel.creator).Do(area, kCutStep);
  EXPECT_TRUE(area[1]->IsIncomplete());
  const krRoughAreaSliceCreator creator(channel.creator);
  EXPECT_EQ(test::GetTs(*creator.CreateOneSidedSlice(area, 1 - kCutStep)),
            std::vector<std::vector<double>>{ts});
}

// The walls turn apart. The ball is stopped half way between them, so that the slice there stays.
TEST(NewTilter, SlicesBetweenWallsAreTiltedAlongTheirOwnWay) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  AddObstacle(setup, channel.MakePosition(0.5, 50)->GetSphereCenter());
  std::vector<double> ts;
  for (double t = 45; t <= 55; ++t) ts.push_back(t);
  krDirRoughingArea area;
  for (const double at : {0.0, 1.0}) {
    area[at] = channel.MakeSlice([&](double t) { return at + (at - 0.5) * (t - 50) / 10; }, {ts});
    krSetCutDir(1)(*area[at], *area[at]->front());
  }
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  ASSERT_TRUE(area.contains(0.5));
  ASSERT_FALSE(area[0.5]->empty());
  for (const auto& cut : *area[0.5]) {
    for (const auto& position : *cut) EXPECT_GT(position->GetCutDir().z, 0.999);
  }
}

// Along one wall the tool passes below a lid with sides, and has to lean out at an end. The slices beside it
// are free of that.
TEST(NewTilter, ToolsStandUprightBesideAWallAlongWhichTheyLeanFar) {
  constexpr double kWidth = 2, kHalfLid = 0.25;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -90 * kDegToRad;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.maxSideTiltAngle = 0;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto addPlate = [&](double angle, double low, double otherAngle, double high) {
    const Point from = Point(std::cos(angle), std::sin(angle), 0) * low;
    const Point to = Point(std::cos(otherAngle), std::sin(otherAngle), 0) * high;
    const Point start(0, 0, 25), end(0, 0, 65);
    triangles.AddTriangle(from + start, to + start, to + end);
    triangles.AddTriangle(from + start, to + end, from + end);
  };
  constexpr double kLow = 10, kHigh = 17;
  addPlate(kWidth - kHalfLid, kLow, kWidth - kHalfLid, kHigh);
  addPlate(kWidth + kHalfLid, kLow, kWidth + kHalfLid, kHigh);
  addPlate(kWidth - kHalfLid, kHigh, kWidth + kHalfLid, kHigh);
  const auto lid = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  lid->Assign(triangles);
  setup.AddMeshes(0, {lid}, false);

  std::vector<double> ts;
  for (double t = 35; t <= 55; ++t) ts.push_back(t);
  krDirRoughingArea area;
  for (const double at : {0.0, 1.0}) {
    area[at] = channel.MakeSlice([&](double) { return at * kWidth; }, {ts});
    for (const auto& position : *area[at]->front()) position->SetCutDir({0, 0, 1});
  }
  krNewTilterInterface(setup.params, channel.creator).Do(area);
  const auto getFarthestLead = [&](double place) {
    double farthest = 0;
    const auto slice = krRoughAreaSliceCreator(channel.creator).CreateOneSidedSlice(area, place);
    for (const auto& cut : *slice) {
      for (const auto& position : *cut)
        farthest = std::max(farthest, std::abs(std::asin(position->GetToolDir().z)) / kDegToRad);
    }
    return farthest;
  };
  EXPECT_FALSE(area[1]->IsIncomplete());
  EXPECT_GT(getFarthestLead(1), 60);
  EXPECT_LT(getFarthestLead(0.75), 10);
}

// Round the edges of blades that lean far over, limits that are kept to the degree leave two ways apart, from
// one of which the tool would have to jump to the other, or a way on which it turns too fast.
TEST(NewTilter, LeadLimitsGiveWayBeforeToolsTurnOnTheSpot) {
  const struct {
    Wheel wheel;
    double offset;
  } cases[] = {{{.bladeCount = 9, .thickness = 1.6, .twist = 1.2, .lean = -0.9}, 3},
               {{.bladeCount = 6, .thickness = 1.6, .twist = -0.8, .lean = -0.8}, 5}};
  for (const auto& [wheel, offset] : cases) {
    const WheelSetup setup(wheel);
    krNewTilterParams params = setup.params;
    params.maxLeadAngle = 90 * kDegToRad;
    params.leastShortWay = 1;
    krImpellerLayer layer = setup.MakeLayer(offset);
    krSlice& slice = *layer.GetBlades().front()->front();
    const krNewTilterInterface tilter(params);
    tilter(slice);
    EXPECT_FALSE(slice.IsIncomplete());
    for (const auto& cut : slice) EXPECT_LT(GetSharpestTurn(1, *cut, cut->EndsAtStart()), kTurnOnTheSpot);
  }
}

// Each leg of the cut wants the tool to lean to its own side, and something hangs between the two directions.
TEST(NewTilter, ToolsTurnEarlyWhereACutHasACorner) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxLeadAngle = 90 * kDegToRad;
  std::vector<double> ts;
  for (double t = 30; t <= 50; ++t) ts.push_back(t);
  const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
  krCut& cut = *slice->front();
  const Point up(0, 0, 1), round(-std::sin(1.15), std::cos(1.15), 0);
  for (const auto& position : cut) position->SetCutDir(up);
  cut.push_back(channel.MakePosition(1.15, 50));
  cut.back()->SetCutDir(round);

  const auto corner = channel.MakePosition(1.075, 50);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const Point& side : {round + up, round - up, up - round, -round - up}) {
    const Point way = corner->GetHubDir() + side * (std::tan(setup.params.maxSideTiltAngle) / 2);
    const Point place = corner->GetSphereCenter() + way.Normalized() * 20;
    triangles.AddTriangle(place, place + round * 0.5, place + up * 0.5);
  }
  const auto obstacles = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  obstacles->Assign(triangles);
  setup.AddMeshes(0, {obstacles}, false);
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_FALSE(slice->IsIncomplete());
  EXPECT_EQ(slice->size(), 1);
}

// A roof bends round a cut up the right wall of a channel, between two heights and two sides in degrees.
struct Roof {
  double from, to, distance;
  int firstSide, lastSide;
};
void AddRoof(MillSetup& setup, const test::Channel& channel, const Roof& roof) {
  const auto getPoint = [&](double t, int degrees) {
    const auto position = channel.MakePosition(1, t);
    const double side = degrees * kDegToRad;
    const Point& up = position->GetHubDir();
    return position->GetSphereCenter() +
           (up * std::cos(side) + Point(0, 0, 1).Cross(up) * std::sin(side)) * roof.distance;
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (int side = roof.firstSide; side < roof.lastSide; side += 5) {
    const Point a = getPoint(roof.from, side), b = getPoint(roof.to, side), c = getPoint(roof.to, side + 5);
    triangles.AddTriangle(a, b, c);
    triangles.AddTriangle(a, c, getPoint(roof.from, side + 5));
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(triangles);
  setup.AddMeshes(0, {mesh}, false);
}

// Two roofs hang over a cut from 30 to 70: below the first one the tool leans out to one side, below the
// second one to the other, and there is no way between.
std::shared_ptr<krSlice> MakeSliceBelowRoofs(const test::Channel& channel, double firstEnd,
                                             double secondStart, MillSetup& setup) {
  setup.params.leastShortWay = 1;
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += 0.4) ts.push_back(t);
  const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
  for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
  const double ridgeEnd = secondStart > firstEnd + 1 ? secondStart : firstEnd;
  AddRoof(setup, channel, {25, ridgeEnd, 20, -15, 15});
  AddRoof(setup, channel, {25, firstEnd, 20, 15, 115});
  AddRoof(setup, channel, {secondStart, 75, 20, -115, 15});
  return slice;
}

TEST(NewTilter, PiecesOfTornCutsDontTurnTowardsEachOther) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  const auto slice = MakeSliceBelowRoofs(channel, 49.6, 50.4, setup);
  const krNewTilterInterface tilter(setup.params, channel.creator);
  tilter(*slice);
  EXPECT_EQ(slice->size(), 2);
  for (const auto& cut : *slice) {
    EXPECT_GT(cut->GetLength(), 15);
    EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
  }
}

// A ledge comes ever closer, until the ball would lie in it, or stands in the middle of the cut. However
// large the wheel is, the ball keeps the tolerance.
TEST(NewTilter, TornCutsEndWithinTheToleranceOfWhatTheBallRunsInto) {
  struct Ledge {
    double from, to, middleDepth, slope;
    size_t pieces;
  };
  for (const Ledge& row : {Ledge{25, 75, 0, 0.005, 1}, {45, 55, 3 * kTolerance, 0, 2}}) {
    SCOPED_TRACE(row.pieces);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.impellerSize = 2000;
    std::vector<double> ts;
    for (double t = 30; t <= 70; t += 0.2) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    const auto getDepth = [&](double t) { return row.middleDepth + row.slope * (t - 50); };
    const auto getPoint = [&](double t, double below) {
      const auto position = channel.MakePosition(1, t);
      const Point &up = position->GetHubDir(), side = Point(0, 0, 1).Cross(up);
      const Point way = side * 0.8 - up * 0.6, down = side * -0.6 - up * 0.8;
      return position->GetSphereCenter() + way * (test::Channel::kBallRadius - getDepth(t)) + down * below;
    };
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(getPoint(row.from, 0), getPoint(row.to, 0), getPoint(50, 0.3));
    const auto ledge = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    ledge->Assign(triangles);
    setup.AddMeshes(0, {ledge}, false);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->size(), row.pieces);
    EXPECT_TRUE(slice->IsIncomplete());
    for (const auto& cut : *slice) {
      EXPECT_GT(cut->GetLength(), 14);
      for (const auto& position : *cut) {
        const double t = position->GetT(), depth = t > row.from && t < row.to ? getDepth(t) : 0;
        EXPECT_LT(depth, 1.5 * kTolerance) << t;
      }
    }
  }
}

// The cut turns back within half a millimetre, and the tool has to lean forwards all along it. However close
// its positions lie, no machine turns its tool that fast.
TEST(NewTilter, CutsAreSplitWhereToolsWouldTurnOnTheSpotPositionByPosition) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = 45 * kDegToRad;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.leastShortWay = 1;
  setup.params.impellerSize = 1;  // the limits are looked at every tenth
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += t > 49 && t < 51 ? 0.02 : 0.5) ts.push_back(t);
  const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
  const Point up(0, 0, 1), round = up.Cross(channel.MakePosition(1, 50)->GetHubDir());
  for (const auto& position : *slice->front()) {
    const double turn = mathdef::kPi * std::clamp((position->GetSphereCenter().z - 49.75) / 0.5, 0.0, 1.0);
    position->SetCutDir(up * std::cos(turn) + round * std::sin(turn));
  }
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_EQ(slice->size(), 2);
  double length = 0;
  for (const auto& cut : *slice) {
    EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
    length += cut->GetLength();
  }
  EXPECT_NEAR(length, ts.back() - ts.front(), 0.05);
}

// Two rails run round the hub above a cut, with an opening in the middle. Between them the shank has hardly a
// degree of room, and maps may have no row there. Beyond them it has more, but behind the opening that is on
// the other side.
TEST(NewTilter, ToolsStayBetweenObstaclesRatherThanTurnOnTheSpot) {
  constexpr double kHeight = 50, kRadius = test::Channel::kHubRadius + test::Channel::kBallRadius + 8;
  constexpr double kRoom = 1.08 * test::Channel::kBallRadius, kOpening = 0.063;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.sampleLength = 0.2;
  setup.params.minLeadAngle = setup.params.maxLeadAngle = 0;
  setup.params.minAxisAngle = 65 * kDegToRad;
  setup.params.maxAxisAngle = 115 * kDegToRad;

  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto addRail = [&](double start, double end, double low, double high) {
    constexpr int kSteps = 20;
    const auto getPoint = [&](int i, double height) {
      const double angle = start + (end - start) * i / kSteps;
      return Point(kRadius * std::cos(angle), kRadius * std::sin(angle), kHeight + height);
    };
    for (int i = 0; i < kSteps; ++i) {
      triangles.AddTriangle(getPoint(i, low), getPoint(i + 1, low), getPoint(i + 1, high));
      triangles.AddTriangle(getPoint(i, low), getPoint(i + 1, high), getPoint(i, high));
    }
  };
  addRail(-1, -kOpening, kRoom, kRoom + 0.1);
  addRail(-1, -kOpening, -10, -kRoom);
  addRail(kOpening, 1, kRoom, 10);
  addRail(kOpening, 1, -kRoom - 0.1, -kRoom);
  const auto rails = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  rails->Assign(triangles);
  setup.AddMeshes(0, {rails}, false);

  krSlice slice;
  krCut& cut = *slice.emplace_back(std::make_shared<krCut>());
  for (double angle = -0.9; angle < 0.91; angle += 0.03) {
    cut.push_back(channel.MakePosition(angle, kHeight));
    cut.back()->SetCutDir({-std::sin(angle), std::cos(angle), 0});
  }
  krNewTilterInterface(setup.params, channel.creator)(slice);
  EXPECT_FALSE(slice.IsIncomplete());
  ASSERT_EQ(slice.size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice.front()), kTurnOnTheSpot);
}

// The cut bends just before it ends, and the tool has to lean far forwards. Beside a gap that bit is left to
// the gap, as is a shred that bends all along; a whole cut keeps its end.
TEST(NewTilter, TornCutsEndAHairEarlierRatherThanTurnOnTheSpot) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = 80 * kDegToRad;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.leastShortWay = 1;
  setup.params.impellerSize = 1;  // the limits are looked at every tenth
  const struct {
    const char* name;
    double length, bentLength, bend;
    bool isStartTorn, isEndTorn, keepsMarks;
    double left;
  } cases[] = {{"whole", 5, 0.6, 60, false, false, false, 5},
               {"torn", 5, 0.6, 60, false, true, false, 4.7},
               {"torn behind a longer bend", 8, 2, 100, false, true, false, 6.2},
               {"torn, and no marked direction is left", 5, 1, 45, false, true, true, 5},
               {"a shred", 2, 2, 100, true, true, false, 0},
               {"a straight shred", 2, 2, 0, true, true, false, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<double> ts;
    for (double t = 50 - c.length; t < 50.1; t += 0.2) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    slice->SetIncomplete(c.isEndTorn);
    slice->front()->isStartComplete = !c.isStartTorn;
    slice->front()->isEndComplete = !c.isEndTorn;
    const Point up(0, 0, 1), round = up.Cross(channel.MakePosition(1, 50)->GetHubDir());
    for (const auto& position : *slice->front()) {
      const double share = std::max(0.0, 1 + (position->GetSphereCenter().z - 50) / c.bentLength);
      const double turn = c.bend * kDegToRad * share;
      position->SetCutDir(up * std::cos(turn) + round * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator).TiltSliceKeepingEnds(*slice, c.keepsMarks, 0);
    ASSERT_EQ(slice->size(), 1);
    krCut& cut = *slice->front();
    EXPECT_TRUE(!c.isEndTorn || GetSharpestTurn(1, cut) < kTurnOnTheSpot);
    EXPECT_NEAR(cut.GetLength(), c.left, c.left < c.length ? 0.15 : 1e-6);
  }
}

// Low roofs hang over both ends of a short piece between two gaps: below one the tool leans out to one side,
// below the other to the other side. Without one of its ends the piece needn't turn at all.
TEST(NewTilter, TornCutsDontTurnTowardsTheEndThatTheyLose) {
  constexpr double kStep = 0.25;
  for (const double length : {6.0, 10.0}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxLeadAngle = setup.params.minLeadAngle = 0;
    std::vector<double> ts;
    for (double t = 50 - length / 2; t <= 50 + length / 2; t += kStep) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    krCut& cut = *slice->front();
    for (const auto& position : cut) position->SetCutDir({0, 0, 1});
    slice->SetIncomplete(true);
    cut.isStartComplete = cut.isEndComplete = false;
    AddRoof(setup, channel, {25, ts.front() + 0.5, 4, -115, 40});
    AddRoof(setup, channel, {ts.back() - 0.5, 75, 4, -40, 115});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    EXPECT_GT(slice->front()->GetLength(), length - kShredWays - 2 * kStep);
  }
}

// Three channels are alike, but something may lie at a wall of one of them.
TEST(NewTilter, AlikeChannelsAreTiltedAlikeWhereNothingIsInTheWay) {
  std::vector<double> ts;
  for (double t = 30; t <= 70; ++t) ts.push_back(t);
  for (const int blocked : {-1, 0, 1, 2}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    // Without it, the obstacle lies between two channels.
    AddObstacle(setup, channel.MakePosition(blocked < 0 ? 1.5 : 2 * blocked, 50)->GetSphereCenter());
    krImpellerLayer layer;
    for (int i = 0; i < 3; ++i) {
      const auto area = std::make_shared<krRoughingArea>();
      area->kind = 0;
      area->turn = 2 * i;
      area->first = std::make_shared<krDirRoughingArea>();
      for (const double place : {0.0, 1.0}) {
        (*area->first)[place] = channel.MakeSlice([&](double) { return 2 * i + place; }, {ts});
        for (const auto& position : *(*area->first)[place]->front()) position->SetCutDir({0, 0, 1});
      }
      layer.GetRoughAreas().push_back(area);
    }
    krNewTilterInterface(setup.params, channel.creator).Do(layer);
    int number = 0;
    for (const auto& area : layer.GetRoughAreas()) {
      const bool isBlocked = number++ == blocked;
      EXPECT_EQ(area->first->IsIncomplete(), isBlocked) << blocked << " " << number;
      for (const auto& [place, slice] : *area->first) {
        for (const auto& cut : *slice) {
          for (const auto& position : *cut) {
            EXPECT_FALSE(
                setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
          }
        }
        EXPECT_TRUE(isBlocked || slice->GetLength() == ts.back() - ts.front()) << slice->GetLength();
      }
    }
  }
}

// A round shroud comes down into all channels, and has its corners at other places in each. In the last one
// something else may graze the shank, or stop the ball.
TEST(NewTilter, ChannelsBelowAShroudAreTiltedOnce) {
  constexpr int kChannels = 7;
  const auto getTurn = [](int channel) { return 2 * mathdef::kPi * channel / kChannels; };
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += 0.5) ts.push_back(t);
  enum class Speck { None, AtShank, AtBall };
  for (const Speck speck : {Speck::None, Speck::AtShank, Speck::AtBall}) {
    SCOPED_TRACE(static_cast<int>(speck));
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    setup.params.sectors.whole = kChannels;
    setup.params.minLeadAngle = -0.7;
    setup.sampleLength = 2 * test::Channel::kBallRadius;  // as in jobs
    AddShroud(setup);
    const auto place = channel.MakePosition(getTurn(kChannels - 1), 40);
    const Point &center = place->GetSphereCenter(), &up = place->GetHubDir();
    if (speck == Speck::AtShank) AddObstacle(setup, center + up * 20 + up.Cross({0, 0, 0.9}));
    if (speck == Speck::AtBall) AddObstacle(setup, center);
    krImpellerLayer layer;
    for (int i = 0; i < kChannels; ++i) {
      const auto area = std::make_shared<krRoughingArea>();
      area->kind = 0;
      area->turn = getTurn(i);
      area->first = std::make_shared<krDirRoughingArea>();
      for (const double side : {0.0, 1.0}) {
        const auto slice = channel.MakeSlice([&](double) { return getTurn(i) + 0.3 * side; }, {ts});
        for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
        slice->front()->front()->v = i;  // tells whose cut it is
        (*area->first)[side] = slice;
      }
      layer.GetRoughAreas().push_back(area);
    }
    krNewTilterInterface(setup.params, channel.creator).Do(layer);
    int number = 0;
    for (const auto& area : layer.GetRoughAreas()) {
      const bool isStopped = speck == Speck::AtBall && number == kChannels - 1;
      const krSlice& wall = *area->first->at(0);
      EXPECT_TRUE(wall.IsIncomplete());
      EXPECT_EQ(wall.size(), isStopped ? 2 : 1);
      EXPECT_EQ(wall.front()->front()->v, isStopped ? number : 0);
      for (const auto& cut : wall) {
        for (const auto& position : *cut) {
          EXPECT_FALSE(
              setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
        }
      }
      ++number;
    }
  }
}

// All cuts of a channel end below the same shroud. Something may stop the ball in one of them, or in the
// outermost ones alone: the others go on there.
TEST(NewTilter, CutsBelowAShroudLeanAsTheirNeighbours) {
  constexpr int kCuts = 33;
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += 0.5) ts.push_back(t);
  const std::vector<int> cases[] = {{}, {20}, {0, kCuts - 1}};
  for (const std::vector<int>& stopped : cases) {
    SCOPED_TRACE(stopped.size());
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    AddShroud(setup);
    const auto getAngle = [](int cut) { return 0.18 * cut; };
    for (const int cut : stopped)
      AddObstacle(setup, channel.MakePosition(getAngle(cut), 40)->GetSphereCenter());
    krNewTilterInterface::krChannelCuts cuts{};
    for (int i = 0; i < kCuts; ++i) {
      const auto slice = channel.MakeSlice([&](double) { return getAngle(i); }, {ts});
      for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
      cuts.slices[i] = slice;
    }
    const auto alone = cuts.slices.Clone();
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter.Do(std::vector{cuts});
    const size_t count = counter->count.exchange(0);
    for (const auto& [place, slice] : cuts.slices) {
      SCOPED_TRACE(place);
      krSlice& expected = *alone->at(place);
      tilter(expected);
      EXPECT_EQ(slice->size(), expected.size());
      EXPECT_TRUE(slice->IsIncomplete());
      EXPECT_NEAR(slice->GetLength(), expected.GetLength(), tilter.GetShortWay());
      EXPECT_TRUE(tilter.AreFree({slice}));
    }
    EXPECT_LT(count, counter->count / 2);
  }
}

// The ball is stopped near the end of each cut, and in the middle one at the end, too.
TEST(NewTilter, NothingStaysOfPiecesThatAreFreeInNeighbouringCutsAlone) {
  constexpr double kEnd = 70, kLeft = 1;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxSideTiltAngle = 0;
  std::vector<double> ts;
  for (double t = 30; t <= kEnd; t += 0.5) ts.push_back(t);
  krNewTilterInterface::krChannelCuts cuts{};
  for (const int i : {0, 1, 2}) {
    const auto slice = channel.MakeSlice([&](double) { return 0.2 * i; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    cuts.slices[i] = slice;
    const auto stop = [&](double t) {
      AddObstacle(setup, channel.MakePosition(0.2 * i, t)->GetSphereCenter());
    };
    stop(kEnd - kLeft - test::Channel::kBallRadius);
    if (i == 1) stop(kEnd + test::Channel::kBallRadius / 2);
  }
  krNewTilterInterface(setup.params, channel.creator).Do(std::vector{cuts});
  EXPECT_EQ(cuts.slices[0]->size(), 2);
  EXPECT_EQ(cuts.slices[2]->size(), 2);
  EXPECT_EQ(cuts.slices[1]->size(), 1);
}

// Below a shroud all of a channel is torn, and something stops the ball beside one wall besides. On the way
// back that's still no reason for gaps beside the other cuts, of which one has to lean past a post.
TEST(NewTilter, ChannelsThatAreTiltedAgainHaveNoMoreGaps) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxSideTiltAngle = 0;
  AddShroud(setup);
  AddObstacle(setup, channel.MakePosition(0, 40)->GetSphereCenter());
  AddPost(setup, 0.25, 1);
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += 0.5) ts.push_back(t);
  const auto makeSlice = [&](double place) {
    const auto slice = channel.MakeSlice([&](double) { return place; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    return slice;
  };
  krImpellerLayer layer;
  const auto area = std::make_shared<krRoughingArea>();
  layer.GetRoughAreas().push_back(area);
  area->first = std::make_shared<krDirRoughingArea>();
  for (const double place : {0.0, 1.0}) (*area->first)[place] = makeSlice(place);
  const krNewTilterInterface tilter(setup.params, channel.creator);
  tilter.Do(layer);
  const auto back = area->first->Reverse();
  tilter.Do(*back);
  for (const auto& [place, slice] : *back) {
    const auto alone = makeSlice(place);
    tilter(*alone);
    EXPECT_TRUE(slice->IsIncomplete()) << place;
    EXPECT_NEAR(slice->GetLength(), alone->GetLength(), tilter.GetShortWay()) << place;
  }
}

// Each channel repeats some cuts of the other one, since it has clamps beside them, and the cuts between
// follow their neighbours. That mustn't take them round the wheel.
TEST(NewTilter, CutsOfAlikeChannelsStayBetweenTheirNeighbours) {
  constexpr int kCuts = 9;
  const double turns[] = {0, 4 * mathdef::kPi / 3};
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxSideTiltAngle = 0;
  setup.params.sectors.whole = 3;
  AddShroud(setup);
  const auto getAngle = [&](int number, double cut) { return turns[number] + 0.05 * cut; };
  setup.params.obstacles = std::make_shared<std::vector<Point>>(
      std::vector{setup.rotator.Rotate(channel.MakePosition(getAngle(1, 0), 50)->GetSphereCenter()),
                  setup.rotator.Rotate(channel.MakePosition(getAngle(0, kCuts - 1), 50)->GetSphereCenter())});
  std::vector<double> ts;
  for (double t = 30; t <= 70; t += 0.5) ts.push_back(t);
  std::vector<krNewTilterInterface::krChannelCuts> cuts(2);
  for (int number = 0; number < 2; ++number) {
    cuts[number].kind = 0;
    cuts[number].turn = mathdef::NormalizeAngleSigned(turns[number]);
    for (int i = 0; i < kCuts; ++i) {
      const auto slice = channel.MakeSlice([&](double) { return getAngle(number, i); }, {ts});
      for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
      cuts[number].slices[i] = slice;
    }
  }
  krNewTilterInterface(setup.params, channel.creator).Do(cuts);
  for (int number = 0; number < 2; ++number) {
    for (const auto& [place, slice] : cuts[number].slices) {
      SCOPED_TRACE(std::to_string(number) + " " + std::to_string(place));
      ASSERT_FALSE(slice->empty());
      EXPECT_TRUE(slice->IsIncomplete());
      double farthest = 0;
      for (const auto& position : *slice->front()) {
        const auto planned = channel.MakePosition(getAngle(number, place), position->GetT());
        farthest = std::max(farthest, Distance(planned->GetSphereCenter(), position->GetSphereCenter()));
      }
      EXPECT_LT(farthest, 1e-6);
    }
  }
}

// Channels that are blocked are cut from both ends. A lead that only one way allows isn't taken over by the
// other.
TEST(NewTilter, ToolsLeanOnTheirWayBackAsTheyDidThere) {
  for (const double lead : {0.0, 0.3}) {
    SCOPED_TRACE(lead);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = lead;
    setup.params.maxLeadAngle = lead > 0 ? 1 : 0;
    AddObstacle(setup, channel.MakePosition(0.2, 50)->GetSphereCenter());
    std::vector<double> ts;
    for (double t = 30; t <= 70; t += 0.5) ts.push_back(t);
    std::vector<krNewTilterInterface::krChannelCuts> cuts(2);
    cuts[1].isSecondArea = true;
    cuts[1].wayThere = 0;
    const auto slice = channel.MakeSlice([&](double) { return 0.2; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    cuts[0].slices[0.5] = slice;
    cuts[1].slices[0.5] = slice->Reverse();
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter.Do(cuts);
    const krSlice &there = *cuts[0].slices[0.5], &back = *cuts[1].slices[0.5];
    ASSERT_EQ(there.size(), 2);
    ASSERT_EQ(back.size(), 2);
    const Point& first = there.front()->front()->GetToolDir();
    const Point& last = back.back()->back()->GetToolDir();
    EXPECT_EQ(first == last, lead == 0) << first.z << ' ' << last.z;
    EXPECT_TRUE(tilter.AreFree({cuts[1].slices[0.5]}));
  }
}

// Five blades are alike. Something may stop the ball beside one of them, or stand in the shank's way.
TEST(NewTilter, AlikeBladesAreTiltedAlikeWhereNothingIsInTheWay) {
  constexpr double kMapStep = 0.1;  // radians by which directions differ where maps lie otherwise
  const auto tilt = [](const WheelSetup& setup) {
    krToolPositionCreator::Layer space;
    space.cylCoordSpace = setup.loops.space;
    const auto creator = misc::MakeAutoPointer<krToolPositionCreator>(space);
    krImpellerLayer layer = setup.MakeLayer(3);
    // As where one sector is sliced for all.
    const auto first = layer.GetBlades().front()->Clone();
    double turn = 0;
    for (auto& blade : layer.GetBlades()) {
      blade = first->Clone();
      creator->TurnAboutPart(*blade->front(), turn);
      blade->front()->front()->front()->v = turn;  // tells whose cut it is
      turn += 2 * mathdef::kPi / static_cast<double>(layer.GetBlades().size());
    }
    krNewTilterInterface(setup.params, creator).Do(layer);
    return std::vector<std::shared_ptr<krBlade>>(layer.GetBlades().begin(), layer.GetBlades().end());
  };
  const auto free = tilt(WheelSetup());
  ASSERT_EQ(free.size(), 5);
  for (const auto& blade : free) EXPECT_EQ(blade->front()->front()->front()->v, 0);  // one is tilted for all
  for (const auto& [height, blocked] : {std::pair{0.0, size_t{0}}, {25.0, size_t{0}}, {25.0, size_t{3}}}) {
    SCOPED_TRACE(std::to_string(height) + " " + std::to_string(blocked));
    const krCut& cut = *free[blocked]->front()->front();
    const krToolPosition& middle = **std::next(cut.begin(), static_cast<std::ptrdiff_t>(cut.size() / 4));
    const Point place = middle.GetSphereCenter() + middle.GetToolDir() * height;
    WheelSetup setup;
    AddObstacle(setup, place);
    setup.params.obstacles = std::make_shared<std::vector<Point>>(1, setup.rotator.Rotate(place));
    const auto blades = tilt(setup);
    for (size_t i = 0; i < blades.size(); ++i) {
      EXPECT_EQ(blades[i]->front()->IsIncomplete(), i == blocked && height == 0) << i;
      double change = 0;
      for (const auto& piece : *blades[i]->front()) {
        for (const auto& position : *piece) {
          EXPECT_FALSE(
              setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
          const auto& same =
              *std::ranges::min_element(*free[i]->front()->front(), {}, [&](const auto& other) {
                return cadcam::Distance(other->GetSphereCenter(), position->GetSphereCenter());
              });
          change = std::max(change, cadcam::Distance(same->GetToolDir(), position->GetToolDir()));
        }
      }
      if (height > 0 || i != blocked) {
        EXPECT_EQ(change > kMapStep, i == blocked) << i << " " << change;
      }
    }
  }
}

// The ways round equal blades lie a little apart where these are meshed differently.
TEST(NewTilter, BladesThatAreMeshedDifferentlyKeepTheirPlacesAndAreTiltedOnce) {
  size_t counts[2];
  for (const bool isDifferent : {false, true}) {
    WheelSetup setup;
    krToolPositionCreator::Layer space;
    space.cylCoordSpace = setup.loops.space;
    const auto creator = misc::MakeAutoPointer<krToolPositionCreator>(space);
    krImpellerLayer layer = setup.MakeLayer(3);
    const auto first = layer.GetBlades().front()->Clone();
    double number = 0;
    for (auto& blade : layer.GetBlades()) {
      blade = first->Clone();
      for (const auto& position : *blade->front()->front())
        position->SetSphereCenter(position->GetSphereCenter() +
                                  position->GetHubDir() * (isDifferent ? 0.3 * kTolerance * number : 0));
      const double sector = 2 * mathdef::kPi / static_cast<double>(layer.GetBlades().size());
      creator->TurnAboutPart(*blade->front(), sector * number++);
    }
    const auto given = layer.GetBlades().Clone();
    setup.params.sectors.whole = static_cast<int>(layer.GetBlades().size());
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    krNewTilterInterface(setup.params, creator).Do(layer);
    counts[isDifferent] = counter->count;
    auto old = given.begin();
    for (const auto& blade : layer.GetBlades()) {
      ASSERT_FALSE(blade->front()->IsIncomplete());
      const krCut &cut = *blade->front()->front(), &before = *(*old++)->front()->front();
      for (const auto& position : cut) {
        EXPECT_FALSE(
            setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *position)));
      }
      for (const auto& position : before) {
        EXPECT_TRUE(std::ranges::any_of(cut, [&](const auto& other) {
          return cadcam::Distance(other->GetSphereCenter(), position->GetSphereCenter()) < 1e-6;
        }));
      }
    }
  }
  EXPECT_LT(counts[true], 1.5 * counts[false]);
}

// Hanging above a cut, a post is in the way of none of the slices that were tilted. Standing beside a wall,
// it tears the cut along that wall, and no other.
TEST(NewTilter, CutsOfAChannelAreFreeBetweenItsSlices) {
  const struct {
    double angle, lowest;
    uint32_t cutCount, tornCuts;
    bool isWayBack;
  } cases[] = {{0.25, 16, 5, 0, false},
               {-0.05, test::Channel::kHubRadius + 0.5, 17, 1, false},
               {-0.05, test::Channel::kHubRadius + 0.5, 18, 1, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.angle);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    AddPost(setup, c.angle, 1, c.lowest);

    std::vector<double> ts;
    for (double t = 30; t <= 70; ++t) ts.push_back(t);
    krImpellerLayer layer;
    layer.positionCreator = channel.creator;
    layer.tilter = misc::MakeAutoPointer<krNewTilterInterface>(setup.params, channel.creator);
    layer.SetPointCreator(misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator));
    const auto area = std::make_shared<krRoughingArea>();
    layer.GetRoughAreas().push_back(area);
    area->cutCount = c.cutCount;
    area->first = std::make_shared<krDirRoughingArea>();
    for (const double place : {0.0, 1.0}) {
      (*area->first)[place] = channel.MakeSlice([&](double) { return place; }, {ts});
      for (const auto& position : *(*area->first)[place]->front()) position->SetCutDir({0, 0, 1});
    }
    layer.tilter->Do(layer);
    EXPECT_EQ(area->first->size() > 2, c.tornCuts > 0);
    if (c.isWayBack) {
      area->second = area->first->Reverse();
      area->first = nullptr;
    }

    kr5axParams job(WheelLoops::kMetric);
    job.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams().SetCutDirection(
        c.isWayBack ? krImpellerCutParams::CutDirection::CdZigStartFromLeadEdge
                    : krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
    const krVariableOffsetter noOffsets;
    krTPContactInfoStash contacts;
    job.SetMaxAngleChange(0);
    pass cuts;
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    const krRoughingCutCreator::Left left =
        krRoughingCutCreator(job, noOffsets, contacts, test::Channel::kBallRadius)
            .CreateRoughingCuts(layer, 0, progress, cuts);
    EXPECT_EQ(left.isTorn, c.tornCuts > 0);
    // What lies behind the post is a cut of its own.
    EXPECT_EQ(cuts.GetSliceList().size(), c.cutCount + c.tornCuts);
    uint32_t tornCuts = 0;
    for (slice& cut : cuts.GetSliceList()) {
      ASSERT_EQ(cut.GetContList().size(), 1);
      const auto& points = cut.GetContList().front()->points;
      tornCuts += std::abs(points.back().position.z - (c.isWayBack ? ts.front() : ts.back())) > 1;
      for (const CIntersectionPoint& point : points) {
        const Point axis(point.toolAxis);
        EXPECT_FALSE(setup.checker->CheckPosition({point.position, axis, cadcam::GetPerpendicular(axis)}));
      }
    }
    EXPECT_EQ(tornCuts, c.tornCuts);
  }
}

// The edges of a plate, seen from the ball, run between the points of which the map was made.
TEST(NewTilter, DirectionsForEndsOfCutsAreFreeBetweenThePointsOfTheMap) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -45 * kDegToRad;
  setup.params.maxLeadAngle = 45 * kDegToRad;
  const Point a(16, 0, 45), b(16, 0, 55), c(40, 0, 50);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(a, b, c);
  const auto plate = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  plate->Assign(triangles);
  setup.AddMeshes(0, {plate}, false);
  const krNewTilterInterface tilter(setup.params);

  for (double t = 46; t <= 54; t += 0.25) {
    const auto position = channel.MakePosition(0, t);
    position->SetCutDir({0, 0, 1});
    const auto region = tilter.GetCollisionRegion(*position);
    for (const double azimuth : {-0.05, 0.05}) {
      const krAnglePair wanted{azimuth, 90 * kDegToRad};
      const auto direction = tilter.FindFreeDirection(*position, region, wanted);
      ASSERT_TRUE(direction);
      double depth = 0;
      for (double u = 0; u <= 1; u += 0.005) {
        for (double v = 0; v <= 1; v += 0.02) {
          const Point way = a + (b - a) * v + (c - a - (b - a) * v) * u - position->GetSphereCenter();
          depth = std::max(depth, test::Channel::kBallRadius - way.Cross(*direction).Length());
        }
      }
      EXPECT_LT(depth, 2 * kTolerance) << "at " << t;
      const Point nearest = DirectionFromAngles(tilter.GetFrame(), FindNearestPoint(region, wanted).point);
      EXPECT_GT(direction->Dot(nearest), std::cos(5 * kDegToRad));
    }
  }
}

// Along a cylinder, where the tool stands at 90 degrees to the axis without a lead.
TEST(NewTilter, MethodsStandInForEachOther) {
  struct Case {
    uint32_t methods;
    double maxLead;
    double polar;  // 0: no direction is found
  };
  for (const Case& c : {Case{kTiltSingleDirection, 60, 45},
                        {kTiltSingleDirection, 20, 0},
                        {kTiltSingleDirection | kTiltCommonPolar, 20, 68},
                        {kTiltCommonPolar, 60, 45},
                        {kTiltSingleDirection | kTiltWindowBand, 20, 90}}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    setup.params.maxLeadAngle = c.maxLead * kDegToRad;
    std::vector<double> ts;
    for (double t = 30; t <= 70; ++t) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    krNewTilterInterface tilter(setup.params);
    tilter.SetTiltMethods(c.methods);
    tilter(*slice);
    EXPECT_EQ(slice->front()->size(), c.polar > 0 ? ts.size() : 0);
    for (const auto& position : *slice->front()) {
      EXPECT_NEAR(std::acos(position->GetToolDir().z), c.polar * kDegToRad, 1 * kDegToRad);
    }
  }
}

// Up the right wall of a channel, with a lead for each t.
std::shared_ptr<krSlice> MakeLeaningSlice(const test::Channel& channel, double from, double to, double step,
                                          const std::function<double(double)>& getLead) {
  std::vector<double> ts;
  for (double t = from; t <= to; t += step) ts.push_back(t);
  const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
  for (const auto& position : *slice->front()) {
    const double lead = getLead(position->GetT());
    position->SetCutDir({0, 0, 1});
    position->SetToolDir(position->GetHubDir() * std::cos(lead) + Point(0, 0, std::sin(lead)));
  }
  return slice;
}

// Nothing is in the way of the directions that the cut has.
TEST(NewTilter, GivenDirectionsStayUnlessTheyTurnSharply) {
  struct Case {
    double degrees, wheelSize;
  };
  // On small wheels a millimetre counts.
  for (const auto& [degrees, wheelSize] : {Case{5, 100}, {25, 100}, {25, 10}}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = -45 * kDegToRad;
    setup.params.maxLeadAngle = 45 * kDegToRad;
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
TEST(NewTilter, GivenDirectionsLeaveTheLeadsLimitsBesideObstacles) {
  constexpr double kLead = -40 * kDegToRad;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxLeadAngle = 60 * kDegToRad;
  setup.params.swarfTilt = true;
  const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return kLead; });
  const auto given = slice->Clone();
  const krToolPosition& middle = **std::next(slice->front()->begin(), 60);
  const Point side = middle.GetToolDir().Cross(middle.GetCutDir()).Normalized();
  AddObstacle(
      setup, middle.GetSphereCenter() + middle.GetToolDir() * 30 + side * (0.5 * test::Channel::kBallRadius));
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
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = minLead * kDegToRad;
  setup.params.maxLeadAngle = maxLead * kDegToRad;
  setup.params.swarfTilt = true;
  return setup;
}

// A rail runs beside the upright tool, up to a plate that closes this side of it. From one millimetre to the
// next the tool could be beyond the rail, but it has to get there before that begins.
TEST(NewTilter, GivenDirectionsDontLeadIntoDeadEnds) {
  const test::Channel channel;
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
TEST(NewTilter, GivenDirectionsAreLeftLate) {
  const test::Channel channel;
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
TEST(NewTilter, FlatMillsLeaveGivenDirectionsLate) {
  constexpr double kRadius = test::Channel::kBallRadius;
  const test::Channel channel;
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
TEST(NewTilter, FlatMillsAlongBladesGoOnWhileTheyTurn) {
  constexpr double kRadius = 5;
  const test::Channel channel;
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

// The cut has to end with a lead of 70 degrees: at 10 in a millimetre, 4 of them are above 30.
TEST(NewTilter, ToolsThatTurnEvenlyLeadFarOnAShortWayOnly) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxLeadAngle = 90 * kDegToRad;
  const auto slice =
      MakeLeaningSlice(channel, 10, 90, 0.25, [](double t) { return t < 90 ? 0 : 70 * kDegToRad; });
  krCut& cut = *slice->front();
  const krNewTilter tilter(setup.params);
  krCutMaps maps(tilter, {});
  for (const auto& position : cut) maps.GetInfos()[position].leadTiltGiven = true;
  maps.GetInfos()[cut.back()].keepDirection = true;
  krEvenTurns turns;
  ASSERT_TRUE(TurnEvenly(maps, {}, cut, false, turns));
  EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
  const auto far =
      std::ranges::find_if(cut, [](const auto& position) { return position->GetToolDir().z > 0.5; });
  EXPECT_LT(90 - (*far)->GetT(), 5.9);
}

// A plate leaves the tool the left side only, and from its end on a bar lies between that side and the
// upright direction.
TEST(NewTilter, ToolsLeaveTheCutRatherThanLeanAlongABar) {
  const test::Channel channel;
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
TEST(NewTilter, ToolsLeaveClosedCutsRatherThanLeanAlongABar) {
  const test::Channel channel;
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
TEST(NewTilter, GivenDirectionsPassObstaclesOnTheSideThatIsNearerAltogether) {
  constexpr double kStart = 30, kEnd = 70;
  const test::Channel channel;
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
    const auto bar = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    bar->Assign(triangles);
    setup.AddMeshes(0, {bar}, false);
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
TEST(NewTilter, GivenDirectionsStayFarFromWhereACutIsTorn) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -45 * kDegToRad;
  setup.params.maxLeadAngle = 45 * kDegToRad;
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

// The cut ends below a ledge that has a slot above the way there: the tool has to lean back.
TEST(NewTilter, LeadLimitsGiveWayWhereNothingIsFreeWithinThem) {
  constexpr double kHeight = 10;
  const test::Channel channel;
  for (const double degrees : {5, 15}) {
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxLeadAngle = 60 * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 20, 60, 0.5, [](double) { return 0; });
    const double length = slice->GetLength();
    const krToolPosition& end = *slice->front()->back();
    const double overhang = (test::Channel::kBallRadius - kHeight * std::sin(degrees * kDegToRad)) /
                            std::cos(degrees * kDegToRad);
    const Point edge = end.GetSphereCenter() + end.GetHubDir() * kHeight + end.GetCutDir() * overhang;
    const Point ahead = end.GetCutDir() * 200, side = end.GetHubDir().Cross(end.GetCutDir()) * 100;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(edge - side, edge + side, edge + ahead);
    for (const Point& beside : {side, -side}) {
      triangles.AddTriangle(edge + beside * 0.03, edge + beside, edge + beside * 0.03 - ahead);
      // Walls hold the ledge: nothing lies down below it.
      const Point wall = edge + beside * 0.3;
      triangles.AddTriangle(wall - ahead, wall + ahead, wall - end.GetHubDir() * 200);
    }
    const auto ledge = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    ledge->Assign(triangles);
    setup.AddMeshes(0, {ledge}, false);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->IsIncomplete(), degrees > 10);
    EXPECT_EQ(slice->GetLength() == length, degrees < 10) << slice->GetLength();
    const krToolPosition& last = *slice->back()->back();
    const double lead = std::asin(last.GetToolDir().Dot(last.GetCutDir())) / kDegToRad;
    EXPECT_NEAR(lead, -std::min(degrees, 10.0), 2);
  }
}

// The cut ends beside a wall, below a roof that comes down on the other side: as in the mouth of a wheel with
// a shroud, the tool has to lean farther than a right angle to the hub's normal.
TEST(NewTilter, ToolsLeanBelowTheHubsTangentWhereNothingElseIsFree) {
  constexpr double kBallRadius = test::Channel::kBallRadius, kRoofLength = 40, kWallHeight = 30;
  const test::Channel channel;
  for (const double degrees : {5, 15}) {
    MillSetup setup({0, 0, 1}, kBallRadius, 60);
    setup.params.minLeadAngle = -10 * kDegToRad;
    setup.params.maxLeadAngle = 10 * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return 0; });
    const krToolPosition& end = *slice->front()->back();
    const Point up = end.GetHubDir(), side = up.Cross(end.GetCutDir());
    const double angle = degrees * kDegToRad;
    const Point down = side * std::cos(angle) - up * std::sin(angle);
    const Point above = up * std::cos(angle) + side * std::sin(angle);
    const Point ridge = end.GetSphereCenter() + (above * 1.2 - down * 1.3) * kBallRadius;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const Point& eaves : {ridge + down * kRoofLength, ridge - up * kWallHeight}) {
      const Point back = end.GetCutDir() * -20, ahead = end.GetCutDir() * 60;
      triangles.AddTriangle(ridge + back, ridge + ahead, eaves + ahead);
      triangles.AddTriangle(ridge + back, eaves + ahead, eaves + back);
    }
    const auto roof = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    roof->Assign(triangles);
    setup.AddMeshes(0, {roof}, false);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_EQ(slice->IsIncomplete(), degrees > 10);
    if (degrees > 10) continue;
    const krToolPosition& last = *slice->back()->back();
    EXPECT_NEAR(std::asin(last.GetToolDir().Dot(up)) / kDegToRad, -degrees, 5);
  }
}

// Maps leave out what lies in the ball, and show free directions there. Nor does it help to turn more of a
// cut of which no direction was kept.
TEST(NewTilter, BallsInThePartTakeNoMaps) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.swarfTilt = true;
  const auto slice = MakeLeaningSlice(channel, 20, 60, 0.1, [](double) { return 0; });
  const size_t size = slice->front()->size();
  const Point from = slice->front()->front()->GetSphereCenter(),
              to = slice->front()->back()->GetSphereCenter();
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(from, to, from + Point(0.1, 0, 0));
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(triangles);
  setup.AddMeshes(0, {mesh}, false);
  const auto counter = misc::MakeAutoPointer<Counter>();
  setup.params.progress = counter;
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  EXPECT_EQ(slice->GetLength(), 0);
  EXPECT_LT(counter->count, size / 10);
}

// Between the roofs both sides are free, and only a ridge parts them. A path may leap over it between any two
// samples: it isn't chased from place to place. Cuts that come from both ends leave nothing between.
TEST(NewTilter, DeadEndsAreSeenEarlyAndLeftWhereBothWaysHaveRoom) {
  for (const bool comesFromBothEnds : {false, true}) {
    SCOPED_TRACE(comesFromBothEnds);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.comesFromBothEnds = comesFromBothEnds;
    const auto slice = MakeSliceBelowRoofs(channel, 38, 62, setup);
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 2);
    for (const auto& cut : *slice) {
      EXPECT_NEAR(cut->GetLength(), 20, 1.5);
      EXPECT_LT(GetSharpestTurn(1, *cut), kTurnOnTheSpot);
    }
    const krToolPosition &end = *slice->front()->back(), &start = *slice->back()->front();
    EXPECT_EQ(end.GetT() == start.GetT(), comesFromBothEnds) << end.GetT() << ' ' << start.GetT();
    EXPECT_LT(counter->count, 100);
  }
}

// Straight cuts may have no position near a dead end. Both parts get there all the same, also behind the last
// position but one.
TEST(NewTilter, StraightCutsGoOnUpToDeadEnds) {
  struct Case {
    bool comesFromBothEnds;
    double lastT;
  };
  for (const auto& [comesFromBothEnds, lastT] : {Case{true, 54}, {false, 54}, {true, 70}, {false, 70}}) {
    SCOPED_TRACE(testing::Message() << comesFromBothEnds << ' ' << lastT);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.comesFromBothEnds = comesFromBothEnds;
    setup.params.leastShortWay = 1;
    std::vector<double> ts;
    for (double t = 30; t < 46.1; t += 0.4) ts.push_back(t);
    for (double t = 54; t < lastT + 0.1; t += 0.4) ts.push_back(t);
    const auto slice = channel.MakeSlice([](double) { return 1; }, {ts});
    for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
    AddRoof(setup, channel, {25, 49.6, 20, -60, 115});
    AddRoof(setup, channel, {50.4, 75, 20, -115, 60});
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 2);
    const double end = slice->front()->back()->GetT(), start = slice->back()->front()->GetT();
    EXPECT_NEAR(end, 50, 0.1);
    EXPECT_NEAR(start, 50, 0.1);
    EXPECT_EQ(end == start, comesFromBothEnds);
  }
}

TEST(NewTilter, MapsThatAreRememberedAreThoseAskedFor) {
  WheelSetup setup;
  const krImpellerLayer layer = setup.MakeLayer(3);
  krToolPosition position = *layer.GetBlades().front()->front()->front()->front();
  const auto recentMaps = std::make_shared<krRecentMaps>();
  double clearance = 0, hubSlack = 0;
  krLeadSlack leadSlack;
  setup.params.minLeadAngle = -1;
  setup.params.maxLeadAngle = 1;
  const std::function<void()> changes[] = {
      [] {},
      [&] { clearance = 0.01; },
      [&] {
        leadSlack = {0.3, 0.3};
      },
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
    params.recentMaps = recentMaps;
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(make() == map) << &change - changes;
  }
}

struct StoredSlices : misc::Settings {};

// The layers above may have left stock beside the same cuts, or have cleared it.
TEST_F(StoredSlices, ServeNoLayerThatHasOtherMeshes) {
  misc::krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  storage.WriteInt(L"Enabled", 1);
  storage.WriteString(L"Path", os::FromNativePath(folder.native()));
  const krCachingInfo given;
  krCachingIOData data{given};
  const auto tilt = [&](bool hasStock, bool isStored) {
    WheelSetup setup;
    if (hasStock) {
      const auto stock = Wheel::MakeRevolved(Wheel::GetTip);
      const std::vector<Point>& points = stock->GetPoints();
      setup.params.layerMeshes.Calc(points.data(), points.size() * sizeof points[0]);
      setup.AddMeshes(6, {stock}, false);
    }
    const krImpellerLayer layer = setup.MakeLayer(3);
    krSlice& slice = *layer.GetBlades().front()->front();
    const auto cache =
        krTiltCache::Create(kr5axParams(WheelLoops::kMetric), C5AxisTool(setup.tool), {}, data);
    krNewTilterInterface(setup.params, {}, isStored ? cache : nullptr).TiltLink(slice);
    misc::krMemoryIOStream stream;
    WriteSlice(slice, stream);
    return std::string(static_cast<const char*>(stream.GetHandle()), stream.GetSize());
  };
  const std::string withStock = tilt(true, false);
  EXPECT_NE(tilt(false, true), withStock);
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(tilt(true, true) == withStock);
  ASSERT_FALSE(data.outputInfo.empty());
  EXPECT_EQ(static_cast<int>(data.outputInfo.back().GetCacheFileAction()), 2);  // it was used
}

// Below a lid that is lower than the tool is long. A map takes far longer than anything else there, and fine
// cuts need no more of them than coarse ones. What lies below a gap in the lid is cut all the same.
TEST(NewTilter, PlacesWithoutAnyFreeDirectionTakeFewMaps) {
  constexpr double kBall = test::Channel::kBallRadius;
  const struct {
    double step, gap;
    size_t mostMaps;
    bool areGiven = false;  // directions, which aren't to blame for so wide a gap
  } cases[] = {{0.5, 0, 60}, {0.1, 0, 60}, {0.1, 6, 200}, {0.1, 6, 100, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.mostMaps);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, kBall, 20);
    setup.params.swarfTilt = c.areGiven;
    const auto slice = MakeLeaningSlice(channel, 20, 60, c.step, [](double) { return 0; });
    const auto middle = channel.MakePosition(1, 42);
    const Point across = middle->GetHubDir().Cross({0, 0, 60});
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const double side : {1, -1}) {
      const Point along(0, 0, 60 * side),
          edge =
              middle->GetSphereCenter() + middle->GetHubDir() * (2 * kBall) + Point(0, 0, side * c.gap / 2);
      triangles.AddTriangle(edge - across, edge + across, edge + along + across);
      triangles.AddTriangle(edge - across, edge + along + across, edge + along - across);
    }
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    mesh->Assign(triangles);
    setup.AddMeshes(0, {mesh}, false);
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    EXPECT_TRUE(slice->IsIncomplete());
    EXPECT_EQ(slice->GetLength() > 0, c.gap > 0);
    EXPECT_GE(slice->GetLength(), c.gap - 2 * kBall);
    EXPECT_LT(counter->count, c.mostMaps);
  }
}

// What runs between slices that are free turns near an obstacle only, unless that's too near for a wide one.
TEST(NewTilter, ToolsTurnEarlyBesideWideObstacles) {
  const test::Channel channel;
  for (const double reach : {2.0, 10.0}) {
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxLeadAngle = 60 * kDegToRad;
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.25, [](double) { return 0; });
    const auto given = slice->Clone();
    const krToolPosition& middle = **std::next(slice->front()->begin(), 120);
    const Point side = middle.GetToolDir().Cross(middle.GetCutDir());
    for (double off = -reach; off <= reach; off += 0.5)
      AddObstacle(setup, middle.GetSphereCenter() + middle.GetToolDir() * 10 + side * off);
    krNewTilterInterface(setup.params, channel.creator).TestFinalSlice(*slice);
    ASSERT_EQ(slice->front()->size(), given->front()->size());
    EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
    EXPECT_EQ(slice->front()->front()->GetToolDir() == given->front()->front()->GetToolDir(), reach == 2);
  }
}

// The cut ends a little way below a wide ledge. To keep its lead the tool would have to lie down beside it.
TEST(NewTilter, UprightToolsLeaveTheirLeadWhereThatLeansThemLess) {
  const test::Channel channel;
  for (const bool standsUpright : {false, true}) {
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = -45 * kDegToRad;
    setup.params.maxLeadAngle = 60 * kDegToRad;
    setup.params.maxSideTiltAngle = 0;
    setup.params.standsUpright = standsUpright;
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.5, [](double) { return 0; });
    const krToolPosition& end = *slice->front()->back();
    const Point edge = end.GetSphereCenter() + end.GetHubDir() * 10 - end.GetCutDir() * 3;
    const Point side = end.GetHubDir().Cross(end.GetCutDir()) * 12;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(edge - side, edge + side, edge + end.GetCutDir() * 50);
    const auto ledge = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    ledge->Assign(triangles);
    setup.AddMeshes(0, {ledge}, false);
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    double farthest = 0;
    for (const auto& position : *slice->front())
      farthest = std::max(farthest, mathdef::SafeAcos(position->GetToolDir().Dot(position->GetHubDir())));
    EXPECT_EQ(farthest < 30 * kDegToRad, standsUpright) << farthest / kDegToRad;
  }
}

// Below a shroud the tool would be most upright in the wheel's eye. At both ends of the cut it comes in at
// the rim, and no turn leads from there to the eye.
TEST(NewTilter, UprightToolsDontLeanTowardsWhatTheyCantReach) {
  constexpr double kDegrees = 14, kAsideOfBlade = 0.2, kStep = 0.02;
  const Wheel wheel{.bladeCount = 1, .twist = -0.5, .from = 3.4, .fillet = 4};
  WheelSetup setup(wheel, 76);
  setup.AddMeshes(6, {Wheel::MakeRevolved(Wheel::GetTip)}, false);
  setup.params.minLeadAngle = -45 * kDegToRad;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.standsUpright = true;

  const Wheel::PlanePoint hub = Wheel::GetHub(kDegrees);
  const Point foot = wheel.GetMiddle(0, kDegrees, 0);
  const double blade = std::atan2(foot.y, foot.x);
  krSlice slice;
  slice.push_back(std::make_shared<krCut>());
  for (double angle = kAsideOfBlade; angle < 2 * mathdef::kPi - kAsideOfBlade; angle += kStep) {
    const Point out(std::cos(blade + angle), std::sin(blade + angle), 0);
    const Point onHub = out * hub.x + Point(0, 0, hub.y), up = Wheel::GetWayFromHub(onHub).second;
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter(onHub + up * kBall);
    position->SetHubDir(up);
    position->SetCutDir({-out.y, out.x, 0});
    position->SetToolDir((out - Point(0, 0, 0.08)).Normalized());
    slice.front()->push_back(position);
  }
  slice.front()->front()->keepsDirection = slice.front()->back()->keepsDirection = true;
  krNewTilterInterface(setup.params).TiltSliceKeepingEnds(slice, true, 0);
  ASSERT_EQ(slice.size(), 1);
  EXPECT_FALSE(slice.IsIncomplete());
  const auto leaning = std::ranges::count_if(*slice.front(), [](const auto& position) {
    return std::abs(position->GetToolDir().Dot(position->GetCutDir())) > std::sin(30 * kDegToRad);
  });
  EXPECT_LT(leaning, 0.1 * static_cast<double>(slice.front()->size()));
}

// The job wants no lead. All along the cut the tool has to lean by 22 degrees, and by 65 at its end only.
TEST(NewTilter, ToolsDontLeanFarAllTheWayFromOneSampleToTheNext) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxLeadAngle = 90 * kDegToRad;
  setup.params.maxAxisAngle = 68 * kDegToRad;
  setup.params.maxSideTiltAngle = 0;
  const auto slice =
      MakeLeaningSlice(channel, 20, 79.75, 0.25, [](double t) { return t < 79.7 ? 0 : 65 * kDegToRad; });
  slice->front()->back()->keepsDirection = true;
  krNewTilterInterface(setup.params, channel.creator).TiltSliceKeepingEnds(*slice, true, 0);
  ASSERT_EQ(slice->size(), 1);
  krCut& cut = *slice->front();
  EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
  const auto far =
      std::ranges::find_if(cut, [](const auto& position) { return position->GetToolDir().z > 0.5; });
  ASSERT_NE(far, cut.end());
  EXPECT_LT(79.75 - (*far)->GetT(), 7);
}

// There is no way round the roof. Leaning back, the tool is far from its lead for the last 15 mm, and leaning
// forwards for the first 41.
TEST(NewTilter, ToolsPassARoofOnTheSideWhereTheyLeanLess) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxSideTiltAngle = 0;
  setup.params.minLeadAngle = -80 * kDegToRad;
  setup.params.maxLeadAngle = 80 * kDegToRad;
  AddRoof(setup, channel, {57, 69, 16, -110, 110});
  const auto slice = MakeLeaningSlice(channel, 20, 80, 1, [](double) { return 0; });
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(
      std::ranges::count_if(*slice->front(),
                            [](const auto& position) { return std::abs(position->GetToolDir().z) > 0.5; }),
      20);
}

// It would rather lean beyond it, and a roof lets it turn sharply otherwise.
TEST(NewTilter, ToolsKeepTheAxisLimitBetweenSamples) {
  constexpr double kMost = 80 * kDegToRad;
  const test::Channel channel;
  for (const double step : {0.5, 1.2, 1.7}) {
    SCOPED_TRACE(step);
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxLeadAngle = 35 * kDegToRad;
    setup.params.maxAxisAngle = kMost;
    AddRoof(setup, channel, {45, 55, 16, -60, 110});
    const auto slice = MakeLeaningSlice(channel, 20, 80, step, [](double) { return 0; });
    for (const auto& position : *slice->front()) {
      const double angle = (60 + 30 * std::sin((position->GetT() - 20) / 60 * mathdef::kPi)) * kDegToRad;
      const Point out = position->GetHubDir();
      position->SetHubDir(out * std::sin(angle) + Point(0, 0, std::cos(angle)));
      position->SetCutDir(out * std::cos(angle) - Point(0, 0, std::sin(angle)));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_FALSE(slice->empty());
    for (const auto& cut : *slice) {
      for (const auto& position : *cut)
        EXPECT_LT(std::acos(position->GetToolDir().z), kMost + krNewTilter::kAxisSlack);
    }
  }
}

// The tool just squeezes past a roof, and looks in vain for a way on which it leans less. Of that nothing is
// left, and what was taken out of the cut before is still known.
TEST(NewTilter, CutsStayAsTheyAreWhereToolsCantLeanLess) {
  constexpr int kTakenOut = 3;
  const test::Channel channel;
  for (const Roof& roof : {Roof{35, 45, 19, -110, 80}, {59, 71, 16, -110, 80}, {53, 60, 24, -110, 80}}) {
    SCOPED_TRACE(roof.from);
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    setup.params.minLeadAngle = -80 * kDegToRad;
    setup.params.maxLeadAngle = 80 * kDegToRad;
    AddRoof(setup, channel, roof);
    const auto slice = MakeLeaningSlice(channel, 20, 80, 0.25, [](double) { return 0; });
    krCut& cut = *slice->front();
    const krCut all = cut;
    for (auto kept = cut.begin(); std::next(kept) != cut.end(); ++kept)
      cut.MovePositionsToReservoir(kept, std::next(kept, kTakenOut + 1));
    const krCut given = cut;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter(*slice);
    ASSERT_EQ(slice->size(), 1);
    EXPECT_EQ(*slice->front(), given);
    EXPECT_TRUE(tilter.AreFree({slice}));
    std::set<std::shared_ptr<krToolPosition>> known(given.begin(), given.end());
    for (const auto& position : *slice->front()) {
      if (position->GetReservoir())
        known.insert(position->GetReservoir()->begin(), position->GetReservoir()->end());
    }
    EXPECT_TRUE(std::ranges::all_of(all, [&](const auto& position) { return known.contains(position); }));
  }
}

// Before a gap a low roof hangs over the cut, below which the tool has to lean back by 50 degrees. Another
// roof is in its way there, so that it would have to lean from the start. It doesn't do so for the last
// millimetres.
TEST(NewTilter, TornCutsEndEarlierRatherThanLeanAllAlong) {
  struct Case {
    double lowRoof;
    bool isTorn, leans;
  };
  for (const auto& [lowRoof, isTorn, leans] :
       {Case{73.5, true, false}, {73.5, false, true}, {68, true, true}}) {
    SCOPED_TRACE(testing::Message() << lowRoof << ' ' << isTorn);
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.maxSideTiltAngle = 0;
    setup.params.minLeadAngle = -80 * kDegToRad;
    setup.params.maxLeadAngle = 80 * kDegToRad;
    AddRoof(setup, channel, {45, 58, 20, -115, 115});
    AddRoof(setup, channel, {lowRoof, 79, 2, -115, 115});
    const auto slice = MakeLeaningSlice(channel, 52, 74, 0.25, [](double) { return 0; });
    slice->front()->isEndComplete = !isTorn;
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    const krCut& cut = *slice->front();
    const auto count = std::ranges::count_if(
        cut, [](const auto& position) { return std::abs(position->GetToolDir().z) > 0.5; });
    EXPECT_EQ(count > 10, leans);
    EXPECT_NEAR(slice->GetLength(), 22, leans ? 1e-6 : kShredWays + 0.5);
    EXPECT_EQ(slice->IsIncomplete(), !leans);
  }
}

// A cut bends for 3 mm before a gap, and the tool has to lean far forwards. Where it has to stay level, too,
// nothing but a sliver is free.
TEST(NewTilter, TornCutsEndFartherFromTheGapWhereToolsJustSqueezeIn) {
  const test::Channel channel;
  for (const bool staysLevel : {true, false}) {
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = 80 * kDegToRad;
    setup.params.maxLeadAngle = 90 * kDegToRad;
    if (staysLevel) setup.params.minAxisAngle = setup.params.maxAxisAngle = 90 * kDegToRad;
    setup.params.leastShortWay = 1;
    setup.params.impellerSize = 1;
    const auto slice = MakeLeaningSlice(channel, 42, 50, 0.25, [](double) { return 0; });
    slice->SetIncomplete(true);
    slice->front()->isEndComplete = false;
    for (const auto& position : *slice->front()) {
      const double turn = 30 * kDegToRad * std::max(0.0, position->GetSphereCenter().z - 47);
      const Point& out = position->GetHubDir();
      position->SetCutDir(out * std::cos(turn) + Point(0, 0, 1).Cross(out) * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), 1);
    krCut& cut = *slice->front();
    EXPECT_LT(GetSharpestTurn(1, cut), kTurnOnTheSpot);
    EXPECT_GT(cut.GetLength(), staysLevel ? 6 : 5);
  }
}

// The same bend, less sharp, in the middle of a cut that may have gaps at both ends.
TEST(NewTilter, CutsThatSqueezeFromGapToGapAreSplitRatherThanTurnOnTheSpot) {
  const test::Channel channel;
  for (const bool isTorn : {true, false}) {
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = 80 * kDegToRad;
    setup.params.maxLeadAngle = setup.params.minAxisAngle = setup.params.maxAxisAngle = 90 * kDegToRad;
    setup.params.leastShortWay = 1;
    setup.params.impellerSize = 1;
    const auto slice = MakeLeaningSlice(channel, 40, 55, 0.25, [](double) { return 0; });
    slice->SetIncomplete(isTorn);
    slice->front()->isStartComplete = slice->front()->isEndComplete = !isTorn;
    for (const auto& position : *slice->front()) {
      const double turn = 62 * kDegToRad * std::clamp(position->GetSphereCenter().z - 47, 0.0, 1.0);
      const Point& out = position->GetHubDir();
      position->SetCutDir(out * std::cos(turn) + Point(0, 0, 1).Cross(out) * std::sin(turn));
    }
    krNewTilterInterface(setup.params, channel.creator)(*slice);
    ASSERT_EQ(slice->size(), isTorn ? 2 : 1);
    for (const auto& cut : *slice) {
      EXPECT_EQ(GetSharpestTurn(1, *cut) < kTurnOnTheSpot, isTorn);
      EXPECT_GT(cut->GetLength(), 6.5);
    }
  }
}

// Only the middle sample has no room at the lead that the job asks for.
TEST(NewTilter, WindowsStayNarrowWhereALeadIsGivenUp) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.maxSideTiltAngle = 0;
  setup.params.maxLeadAngle = 90 * kDegToRad;
  const krNewTilter tilter(setup.params);
  setup.params.minLeadAngle = 25 * kDegToRad;
  const auto slice = MakeLeaningSlice(channel, 40, 60, 0.25, [](double) { return 0; });
  krCut& cut = *slice->front();
  cut.SetHeights();
  krPositionTiltInfos infos(false);
  for (const auto& position : cut) infos[position].leadTiltGiven = true;
  const auto middle = *std::next(cut.begin(), 40);
  for (const auto& position : {cut.front(), middle, cut.back()}) {
    krPositionTiltInfo& info = infos[position];
    info.hasMap = info.mapComputed = true;
    info.rawMap = (position == middle ? krNewTilter(setup.params) : tilter).ComputeRawMap(*position, 0);
  }
  ReduceMaps(tilter, cut, infos);
  TiltWindowBand(tilter, cut, infos, false, 2);
  const krPositionTiltInfo& info = infos[middle];
  ASSERT_NEAR(info.workingLead, 25 * kDegToRad, 3 * kDegToRad);
  ASSERT_FALSE(info.reducedMap.IsEmpty());
  const auto window = GetPeriodicBounds(info.reducedMap);
  EXPECT_LT(std::max(window.GetSizeX(), window.GetSizeY()), 5 * kDegToRad);
}

// While the ball goes straight, the tip of a tool that turns goes round it, and the holder comes down farther
// than if the tip went straight.
TEST(NewTilter, MovesThatTurnTheToolLeadItsBall) {
  constexpr double kRadius = 8, kHolderStart = 60, kLead = 30 * kDegToRad;
  const test::Channel channel;
  for (const bool isInTheWay : {false, true}) {
    MillSetup setup({0, 0, 1}, kRadius, kHolderStart);
    const auto slice = MakeLeaningSlice(channel, 49, 51, 2, [](double t) { return t < 50 ? -kLead : kLead; });
    krCut& cut = *slice->front();
    ASSERT_EQ(cut.size(), 2);
    cut.SetHeights();
    const krToolPosition& first = *cut.front();
    const Point up = first.GetHubDir(), side = up.Cross(first.GetCutDir());
    const Point middle = (first.GetSphereCenter() + cut.back()->GetSphereCenter()) / 2;
    const double height = kHolderStart + (isInTheWay ? 0.5 : -0.5) * kRadius * (1 - std::cos(kLead));
    AddObstacle(setup, middle + up * height + side * ((kRadius + kHolderRadius) / 2));
    krPositionTiltInfos infos(false);
    EXPECT_EQ(krCutChecker(krNewTilter(setup.params)).CheckMovesBetweenNeighbours(cut, infos), !isInTheWay);
  }
}

// Nothing is in the way, but beside walls that turn apart the tool would lean now to one end, now to the
// other.
TEST(NewTilter, CutsBetweenSlicesDontTurnOnTheSpot) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -70 * kDegToRad;
  setup.params.maxLeadAngle = 70 * kDegToRad;
  const auto slice =
      MakeLeaningSlice(channel, 20, 80, 0.25, [](double t) { return (t < 50 ? -60 : 60) * kDegToRad; });
  krNewTilterInterface(setup.params, channel.creator).TestFinalSlice(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
}

// The ball that stands for a flat mill goes on evenly while the tool turns, but its tip would turn on the
// spot.
TEST(NewTilter, FlatTipsGoOnWhileTheToolTurns) {
  constexpr double kRadius = 8, kRate = 8 * kDegToRad, kMost = 3 * kRate;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -45 * kDegToRad;
  setup.params.maxLeadAngle = 45 * kDegToRad;
  setup.params.swarfTilt = true;
  setup.params.tipDescent = kRadius;
  const auto given = MakeLeaningSlice(channel, 20, 80, 0.25,
                                      [&](double t) { return std::clamp((t - 50) * kRate, -kMost, kMost); });

  // The tip's place along the cut: lowered until the disc touches the layer below the ball.
  const auto getTip = [](const krToolPosition& position) {
    const double lead = std::asin(position.GetToolDir().z);
    return position.GetT() - kRadius * (1 - std::sin(std::abs(lead))) * std::tan(lead);
  };
  for (const bool isBetweenOthers : {false, true}) {
    setup.params.levelsFinalCuts = isBetweenOthers;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    const auto slice = given->Clone();
    isBetweenOthers ? void(tilter.TestFinalSlice(*slice)) : tilter(*slice);
    const krCut& cut = *slice->front();
    ASSERT_EQ(cut.size(), given->front()->size());
    for (auto to = cut.begin(), from = to; to != cut.end(); ++to) {
      while (getTip(**to) - getTip(**from) > 1) ++from;
      ASSERT_LT(mathdef::SafeAcos((*from)->GetToolDir().Dot((*to)->GetToolDir()), 1e-9),
                1.2 * kTurnOnTheSpot);
    }
  }
}

// The ball turns by 6 degrees in a millimetre, but something holds the tip back meanwhile.
TEST(NewTilter, TipsThatAreHeldBackDontTurnOnTheSpot) {
  constexpr double kRate = 6 * kDegToRad, kLag = 6;
  const test::Channel channel;
  const auto follow = [&](const krCut& cut) {
    return FollowTool(cut, nullptr, [&](const krToolPosition& position) {
      const Point& axis = position.GetToolDir();
      const Point center = position.GetSphereCenter() - Point(0, 0, kLag * axis.z);
      return cc::krStaticPos(center - axis * test::Channel::kBallRadius, axis, {0, 0, 1});
    });
  };
  const auto getSharpestTurn = [](const std::vector<krToolStop>& stops) {
    const auto getHeight = [](const krToolStop& stop) {
      return (stop.tool.point + stop.tool.axis * test::Channel::kBallRadius).z;
    };
    double sharpest = 0;
    for (auto from = stops.begin(), to = from; to != stops.end(); ++to) {
      while (getHeight(*to) - getHeight(*from) > 1) ++from;
      sharpest = std::max(sharpest, mathdef::GetAngle3d(from->tool.axis, to->tool.axis));
    }
    return sharpest;
  };
  const struct {
    const char* name;
    double from, to;
    bool keepsEnds, isTorn = false, hasRoom = true;
    double turnFrom = 50, turnTo = 53;
    bool isEndBlocked = false;
  } cases[] = {{"in the middle", 20, 80, false},
               {"at the start", 50, 80, false},
               {"at a start from which another cut goes on", 50, 80, true},
               {"all along", 50, 53, false},
               {"all along, up to a gap", 50, 53, true, true},
               {"up to a gap, where the tool can't lean otherwise", 49.5, 53, true, true, false},
               {"up to a gap, beside which it can't lean at all", 42, 58, false, true, false, 42, 58, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
    setup.params.minLeadAngle = -45 * kDegToRad;
    setup.params.maxLeadAngle = 45 * kDegToRad;
    setup.params.keepCutEnds = !c.hasRoom && !c.isEndBlocked;
    const auto slice = MakeLeaningSlice(channel, c.from, c.to, 0.25, [&](double t) {
      return kRate * (std::clamp(t, c.turnFrom, c.turnTo) - 50);
    });
    krCut& cut = *slice->front();
    if (c.isEndBlocked) AddObstacle(setup, cut.back()->GetSphereCenter());
    cut.isEndComplete = !c.isTorn;
    const auto given = cut.Clone();
    ASSERT_GT(getSharpestTurn(follow(cut)), 1.2 * kTurnOnTheSpot);

    const auto stops =
        FollowEvenly(krNewTilterInterface(setup.params, channel.creator), cut, follow, c.keepsEnds);
    EXPECT_LT(getSharpestTurn(stops), kTurnOnTheSpot);
    EXPECT_EQ(stops.front().position->GetSphereCenter(), given->front()->GetSphereCenter());
    EXPECT_EQ(stops.back().position->GetSphereCenter() == given->back()->GetSphereCenter(), c.hasRoom);
    if (c.keepsEnds || c.from < 30) {
      EXPECT_EQ(stops.front().position->GetToolDir(), given->front()->GetToolDir());
    }
  }
}

// The same on the way to the toolpath, whatever kind of cut it is.
TEST(NewTilter, ToolsTurnEvenlyWhereTheyFinallyStand) {
  constexpr double kRadius = test::Channel::kBallRadius;
  struct Holding : krImpellerToolRetractor {
    void Retract(double, cc::krStaticPos& tool) override { LiftOff(tool); }
    void LiftOff(cc::krStaticPos& tool) override { tool.point.z -= 6 * tool.axis.z; }
    Accuracy GetAccuracy() const override { return {kRadius, kTolerance}; }
  };
  enum Kind { kBlade, kChannel, kArc };
  for (const Kind kind : {kBlade, kChannel, kArc}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, kRadius, 60);
    setup.params.minLeadAngle = -45 * kDegToRad;
    setup.params.maxLeadAngle = 45 * kDegToRad;
    const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
    const auto tips = misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator);
    tips->retractor = layer->toolRetractor = misc::MakeAutoPointer<Holding>();
    layer->SetPointCreator(tips);
    layer->positionCreator = channel.creator;
    layer->tilter = misc::MakeAutoPointer<krNewTilterInterface>(setup.params, channel.creator);
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(MakeLeaningSlice(channel, 20, 80, 0.25,
                                      [](double t) { return 6 * kDegToRad * std::clamp(t - 50, 0.0, 3.0); }));
    if (kind == kBlade) {
      layer->GetBlades().push_back(blade);
    } else if (kind == kChannel) {
      const auto& area = layer->GetRoughAreas().emplace_back(std::make_shared<krRoughingArea>());
      area->cutCount = 2;
      area->first = std::make_shared<krDirRoughingArea>();
      for (const double place : {0.0, 1.0}) (*area->first)[place] = blade->front()->Clone();
    } else {
      LiftAdaptivePaths(*channel.creator, *tips, {.minLeadAngle = -1, .tilter = layer->tilter.Get()}, *blade);
      layer->adaptivePaths.push_back(blade);
      layer->adaptivePointCreator = misc::MakeAutoPointer<krStaticPosCreator>(*setup.params.staticPosCreator);
    }

    kr5axParams job(WheelLoops::kMetric);
    krImpellerCutParams& cutParams = job.GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
    cutParams.SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
    cutParams.SetRestMaterialHandlingMode(krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
    const krVariableOffsetter noOffsets;
    krTPContactInfoStash contacts;
    TPCuts cuts;
    auto progress = interact::krUpdateHandlerManager::CreateFakeRootExecutant(L"");
    krRawCutCreator(job, noOffsets, contacts, kRadius).AddLayers({layer}, progress, cuts);
    ASSERT_EQ(cuts.GetPassList().size(), 1) << kind;
    krCut path;
    for (const auto& point :
         cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
      const auto& position = path.emplace_back(std::make_shared<krToolPosition>());
      position->SetToolDir(Point(point.toolAxis).Normalized());
      position->SetSphereCenter(point.position + position->GetToolDir() * kRadius);
    }
    EXPECT_LT(GetSharpestTurn(1, path), kTurnOnTheSpot) << kind;
    EXPECT_NEAR(path.GetLength(), 58, 0.5) << kind;
  }
}

// What is given jumps from sector to sector.
TEST(NewTilter, RingsTurnEvenlyFromSectorToSector) {
  constexpr int kSectors = 6;
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.sectors.equal = kSectors;
  setup.params.swarfTilt = true;
  setup.params.leastShortWay = 1;
  AddObstacle(setup, Point(0, 0, 200));
  constexpr int kSteps = 40 * kSectors;
  const auto slice = std::make_shared<krSlice>();
  const auto cut = std::make_shared<krCut>();
  for (int i = 0; i <= kSteps; ++i) {
    const auto position = channel.MakePosition(2 * mathdef::kPi * (i % kSteps) / kSteps, 50);
    const double lead = (kSectors * (i % kSteps) % kSteps - kSteps / 2) * kDegToRad / 4;
    const Point round = Point(0, 0, 1).Cross(position->GetHubDir());
    position->SetCutDir(round);
    position->SetToolDir(position->GetHubDir() * std::cos(lead) + round * std::sin(lead));
    cut->push_back(position);
  }
  cut->SetClosed(true);
  slice->SetType(krSliceType::AllAroundCounterClockwise);
  slice->push_back(cut);
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  krImpellerLayer layer;
  layer.GetBlades().push_back(blade);
  krNewTilterInterface(setup.params, channel.creator).Do(layer);
  EXPECT_FALSE(slice->IsIncomplete());
  EXPECT_LT(GetSharpestTurn(1, *slice->front(), true), kTurnOnTheSpot);
}

// They lean far aside, where neighbouring blades stand.
TEST(NewTilter, GivenDirectionsGiveWayBeforeToolsTurnOnTheSpot) {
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

// Something was taken out of the cut before, and something is in the way far from the turn.
TEST(NewTilter, TornCutsDontTurnOnTheSpotEither) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -60 * kDegToRad;
  setup.params.maxLeadAngle = 60 * kDegToRad;
  setup.params.swarfTilt = true;
  const auto slice =
      MakeLeaningSlice(channel, 20, 80, 0.25, [](double t) { return (t < 50 ? 0 : 20) * kDegToRad; });
  const krToolPosition& early = **std::next(slice->front()->begin(), 20);
  AddObstacle(setup, early.GetSphereCenter() + early.GetToolDir() * 10);
  slice->SetIncomplete(true);
  krNewTilterInterface(setup.params, channel.creator)(*slice);
  ASSERT_EQ(slice->size(), 1);
  EXPECT_LT(GetSharpestTurn(1, *slice->front()), kTurnOnTheSpot);
}

// The cuts that it joins run another way than the link itself.
TEST(NewTilter, LinksLeanAsTheCutsBesideThem) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -45 * kDegToRad;
  setup.params.maxLeadAngle = 45 * kDegToRad;
  std::vector<double> ts;
  for (double t = 30; t <= 70; ++t) ts.push_back(t);
  for (const double lead : {-70 * kDegToRad, 70 * kDegToRad}) {
    const auto link = channel.MakeSlice([](double) { return 1; }, {ts});
    const krCut& cut = *link->front();
    for (const auto& position : cut) {
      position->SetCutDir({0, 0, 1});
      position->SetNonCutting(true);
    }
    const Point direction = cut.front()->GetHubDir() * std::cos(lead) + Point(0, 0, std::sin(lead));
    for (const auto& end : {cut.front(), cut.back()}) {
      end->SetToolDir(direction);
      end->keepsDirection = true;
    }
    krNewTilterInterface(setup.params, channel.creator).TiltLink(*link);
    ASSERT_EQ(link->front()->size(), ts.size());
    for (const auto& position : *link->front())
      EXPECT_NEAR(cadcam::Distance(position->GetToolDir(), direction), 0, 1e-9);
  }
}

// Straight links may consist of their ends, and both ends are given.
TEST(NewTilter, LinksAreFreeBetweenTheirEnds) {
  struct Case {
    const char* name;
    double length, turn;  // in degrees, round the hub
    double holderStart;
    Point obstacle;  // from the middle of the link: round the hub, along it and away from it
  };
  for (const Case& c : {Case{"a post between the ends", 10, 0, 60, {0, 0, 20}},
                        {"an edge that the shank passes as it turns", 0.9, 9, 160, {0, 3, 150}}}) {
    const test::Channel channel;
    MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, c.holderStart);
    const auto link = channel.MakeSlice([](double) { return 0; }, {{50 - c.length / 2, 50 + c.length / 2}});
    const Point middle = channel.MakePosition(0, 50)->GetSphereCenter();
    const Point place = middle + Point(c.obstacle.z, c.obstacle.x, c.obstacle.y);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(place, place + Point(0.1, -0.1, 0), place + Point(-0.1, -0.1, 0));
    const auto obstacle = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    obstacle->Assign(triangles);
    setup.AddMeshes(0, {obstacle}, false);
    double angle = -c.turn / 2 * kDegToRad;
    for (const auto& position : *link->front()) {
      position->SetCutDir({0, 0, 1});
      position->SetNonCutting(true);
      position->SetToolDir({std::cos(angle), 0, std::sin(angle)});
      position->keepsDirection = true;
      angle = -angle;
    }
    const auto getFrame = [&](const krToolPosition& position) {
      return CreateToolTipFrame(*setup.params.staticPosCreator, position);
    };
    ASSERT_FALSE(setup.checker->CheckPosition(getFrame(*link->front()->front()))) << c.name;
    ASSERT_FALSE(setup.checker->CheckPosition(getFrame(*link->front()->back()))) << c.name;
    krNewTilterInterface(setup.params, channel.creator).TiltLink(*link);
    if (link->IsIncomplete()) continue;  // such links are left out
    const krCut& cut = *link->front();
    for (auto from = cut.begin(), to = std::next(from); to != cut.end(); from = to++)
      EXPECT_FALSE(setup.checker->CheckMove({getFrame(**from), getFrame(**to)})) << c.name;
  }
}

TEST(NewTilter, GivenDirectionsMayTouchSomething) {
  const WheelSetup setup;
  krImpellerLayer layer = setup.MakeLayer(15);
  krBlade& blade = *layer.GetBlades().front();
  krCut& cut = *blade.front()->front();
  cut.resize(2);
  for (const auto& position : cut) {
    position->SetToolDir(-position->GetHubDir());
    position->keepsDirection = true;
  }
  EXPECT_FALSE(krNewTilterInterface(setup.params).AreFree({blade.front()}));
}

TEST(NewTilter, AxisLimitsInTheWrongOrderLeaveWhatLiesBetween) {
  const test::Channel channel;
  MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  setup.params.minLeadAngle = -30 * kDegToRad;
  setup.params.maxLeadAngle = 30 * kDegToRad;
  setup.params.minAxisAngle = 100 * kDegToRad;
  setup.params.maxAxisAngle = 80 * kDegToRad;
  const auto position = channel.MakePosition(1, 50);
  position->SetCutDir({0, 0, 1});
  const auto polars = GetYProjection(krNewTilter(setup.params).ComputeRawMap(*position, 0));
  ASSERT_EQ(polars.size(), 2);
  EXPECT_NEAR(polars[0], 86 * kDegToRad, kDegToRad);
  EXPECT_NEAR(polars[1], 94 * kDegToRad, kDegToRad);
}

// Below a shroud the tool may have to lean back over its cut.
TEST(NewTilter, GapsOfSideTiltsAreFoundBeyondRightAngles) {
  const test::Channel channel;
  const MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  const krNewTilter tilter(setup.params);
  const auto cut = channel.MakeCut([](double) { return 1; }, {40, 60});
  krPositionTiltInfos infos(false);
  const auto set = [&](const auto& position, double first, double last, double gap) {
    position->SetCutDir({0, 0, 1});
    krPositionTiltInfo& info = infos[position];
    const auto makeMap = [&](double width) {
      const Point middle = info.GetDirection(0, (first + last) / 2 * kDegToRad);
      return collMap::MakeRectangle(width / 2 * kDegToRad, kDegToRad,
                                    AnglesFromDirection(tilter.GetFrame(), middle));
    };
    info.hasMap = info.mapComputed = info.leadTiltGiven = info.sideTiltSet = true;
    info.rawMap = Subtract(makeMap(last - first), makeMap(gap));
    info.sideTilts = {first * kDegToRad, last * kDegToRad};
  };
  set(cut->front(), -130, -100, 0);
  set(cut->back(), -160, -100, 20);
  ReduceMaps(tilter, *cut, infos);
  const std::vector<double>& sides = infos[cut->back()].sideTilts;
  ASSERT_EQ(sides.size(), 2);
  EXPECT_NEAR(sides[0], -120 * kDegToRad, 0.1 * kDegToRad);
  EXPECT_NEAR(sides[1], -100 * kDegToRad, 0.1 * kDegToRad);
}

// Its map shrinks when something was touched there. What is left is too narrow to be found.
TEST(NewTilter, SamplesThatLoseTheirSideTiltFollowTheirNeighbours) {
  const test::Channel channel;
  const MillSetup setup({0, 0, 1}, test::Channel::kBallRadius, 60);
  const krNewTilter tilter(setup.params);
  const auto cut = channel.MakeCut([](double) { return 1; }, {40, 50, 60});
  krPositionTiltInfos infos(false);
  for (const auto& position : *cut) {
    position->SetCutDir({0, 0, 1});
    krPositionTiltInfo& info = infos[position];
    info.hasMap = info.mapComputed = info.leadTiltGiven = true;
    info.rawMap = tilter.ComputeRawMap(*position, 0);
  }
  ReduceMaps(tilter, *cut, infos);
  krPositionTiltInfo& middle = infos[*std::next(cut->begin())];
  ASSERT_TRUE(middle.sideTiltSet);
  middle.rawMap = MakePointRegion(middle.target + krAnglePair(0.3, 0.01));
  middle.sideTiltSet = false;
  ReduceMaps(tilter, *cut, infos);
  EXPECT_TRUE(middle.sideTiltFailed);
  EXPECT_TRUE(middle.targetFilled);
}

TEST(NewTilter, SmoothPathsAreFreeAndCloseTheirLoops) {
  WheelSetup setup;
  for (const krTiltSmoothing smoothing :
       {krTiltSmoothing::Spline, krTiltSmoothing::Monotone, krTiltSmoothing::Corridors}) {
    setup.params.smoothing = smoothing;
    krImpellerLayer layer = setup.MakeLayer(15);
    krSlice& slice = *layer.GetBlades().front()->front();
    krNewTilterInterface{setup.params}(slice);
    ASSERT_EQ(slice.size(), 1);
    const krCut& cut = *slice.front();
    EXPECT_GT(cut.front()->GetToolDir().Dot(cut.back()->GetToolDir()), 1 - 1e-9);
    for (const auto& position : cut) {
      ASSERT_LT(setup.GetDepth(position->GetSphereCenter(), position->GetToolDir()), 2 * kTolerance);
    }
  }
}

// A ball that lies in the part touches it however the tool leans: no direction is left to try.
TEST(NewTilter, MapsOfBallsInThePartAreEmptySoon) {
  MillSetup setup({0, 0, 1}, 3, 60);
  cadcam::krTriangleCollector<double> floor(1e-9);
  floor.AddTriangle({-0.5, -0.5, 0}, {0.5, -0.5, 0}, {0, 0.5, 0});
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(floor);
  setup.AddMeshes(0, {mesh}, false);
  const auto position = std::make_shared<krToolPosition>();
  position->SetSphereCenter({0, 0, 2.9});
  position->SetToolDir({0, 0, 1});
  position->SetHubDir({0, 0, 1});
  krPositionTiltInfo info(*position, false);
  info.rawMap.AddCrossSection(-mathdef::kPi, {0.1, 0.9});
  info.rawMap.AddCrossSection(mathdef::kPi, {});

  const krNewTilter tilter(setup.params);
  EXPECT_FALSE(krCutChecker(tilter).FindFreeDirection(*position, {0, 0.5}, info));
  EXPECT_TRUE(info.rawMap.IsEmpty());
}

// The ball lies a hair deeper in a wall than the tolerance, as it may. No map tells of the wall.
TEST(NewTilter, ShanksDontLeanIntoWhatTheirBallRestsOn) {
  constexpr double kRadius = 3, kHeight = 10;
  MillSetup setup({0, 0, 1}, kRadius, 60);
  cadcam::krTriangleCollector<double> wall(1e-9);
  wall.AddTriangle({0, -10, -10}, {0, 10, -10}, {0, 0, kHeight});
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(wall);
  setup.AddMeshes(0, {mesh}, false);
  krToolPosition position;
  position.SetSphereCenter({kRadius - 1.1 * kTolerance, 0, 0});
  collMap::krSweepPolySet all;
  all.AddCrossSection(-mathdef::kPi, {0.001, 1});
  all.AddCrossSection(mathdef::kPi, {});

  const krNewTilterInterface tilter(setup.params);
  for (const double degrees : {-5.0, -0.2, 0.2, 5.0}) {
    const Point wanted(std::sin(degrees * kDegToRad), 0, std::cos(degrees * kDegToRad));
    const auto found =
        tilter.FindFreeDirection(position, all, AnglesFromDirection(tilter.GetFrame(), wanted));
    ASSERT_TRUE(found) << degrees;
    const double depth = kRadius - (Point(0, 0, kHeight) - position.GetSphereCenter()).Cross(*found).Length();
    EXPECT_LT(depth, 1.5 * kTolerance) << degrees;
    EXPECT_GT(found->Dot(wanted), std::cos((degrees > 0 ? 0.01 : 11) * kDegToRad)) << degrees;
  }
}

// The ball rolls over the ridge of a roof, which the cut tells by what was taken out between two positions.
// The tool goes straight there: no deeper into the ridge than the ball may lie between positions.
TEST(NewTilter, StraightWaysOfBentCutsKeepOffThePart) {
  constexpr double kRadius = 3, kSlack = 1e-3, kDeeper = 0.02;
  MillSetup setup({0, 0, 1}, kRadius, 60);
  setup.params.impellerSize = 1000;
  cadcam::krTriangleCollector<double> roof(1e-9);
  for (const double x : {-10.0, 10.0}) roof.AddTriangle({0, -10, 0}, {0, 10, 0}, {x, 0, -10});
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
  mesh->Assign(roof);
  setup.AddMeshes(0, {mesh}, false);

  krCut cut;
  for (int degrees = -45; degrees <= 45; ++degrees) {
    const double a = degrees * kDegToRad, reach = kRadius + kTolerance + kSlack;
    cut.push_back(std::make_shared<krToolPosition>());
    cut.back()->SetSphereCenter({reach * std::sin(a), 0, reach * std::cos(a)});
    cut.back()->SetToolDir({0, 0, 1});
    cut.back()->SetHubDir({0, 0, 1});
    cut.back()->SetCutDir({1, 0, 0});
  }
  cut.MovePositionsToReservoir(cut.begin(), std::prev(cut.end()));
  ASSERT_EQ(cut.size(), 2);
  cut.SetHeights();
  krPositionTiltInfos infos(false);
  for (const auto& position : cut) infos[position].hasMap = true;

  const krNewTilter tilter(setup.params);
  krCutChecker checker(tilter);
  int passes = 0;
  while (!checker.CheckGapsBetweenSamples(cut, infos)) ASSERT_LT(++passes, 20);
  EXPECT_LT(cut.size(), 40);
  for (auto to = std::next(cut.begin()); to != cut.end(); ++to) {
    const Point middle = ((*std::prev(to))->GetSphereCenter() + (*to)->GetSphereCenter()) / 2;
    EXPECT_GT(std::hypot(middle.x, middle.z), kRadius + kTolerance - kDeeper - kSlack);
    EXPECT_FALSE(infos[*to].splitBefore);
  }
}

// The ball hardly moves, or not at all, while a long tool turns from one side of a peg to the other.
TEST(NewTilter, ToolsThatTurnAtOnePlaceKeepOffWhatStandsBetween) {
  constexpr double kRadius = 3, kTurn = 4.2 * kDegToRad;  // as far as the shank just passes
  const std::pair<bool, double> cases[] = {{true, 0.2}, {false, 0.2}, {true, 0}, {false, 0}};
  for (const auto& [isInTheWay, away] : cases) {
    SCOPED_TRACE(away);
    MillSetup setup({0, 0, 1}, kRadius, 60);
    AddObstacle(setup, {0, isInTheWay ? 2.5 : 4, 30});
    krCut cut;
    for (const double side : {-1, 1}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({away * side * kTolerance, 0, 0});
      cut.back()->SetToolDir({std::sin(side * kTurn), 0, std::cos(kTurn)});
      cut.back()->SetHubDir({0, 0, 1});
      cut.back()->SetCutDir({1, 0, 0});
      ASSERT_FALSE(
          setup.checker->CheckPosition(CreateToolTipFrame(*setup.params.staticPosCreator, *cut.back())));
    }
    cut.SetHeights();
    krPositionTiltInfos infos(false);
    for (const auto& position : cut) infos[position].hasMap = true;
    const krNewTilter tilter(setup.params);
    EXPECT_EQ(krCutChecker(tilter).CheckGapsBetweenSamples(cut, infos), !isInTheWay);
    EXPECT_EQ(cut.size() > 2 || infos[cut.back()].splitBefore, isInTheWay);
  }
}

// The holder's rim passes the corner of a clamp: it touches it on a short part of the way only.
TEST(NewTilter, HoldersPassNoCornersBetweenTwoPositions) {
  constexpr double kRadius = 3, kHolderStart = 60, kWay = 0.6;
  for (const bool isInTheWay : {true, false}) {
    MillSetup setup({0, 0, 1}, kRadius, kHolderStart);
    const double first = isInTheWay ? 0.3 : 0.45, last = isInTheWay ? 0.45 : 0.3;
    const Point corner(kHolderRadius + first * kWay, 0, kHolderStart + last * kWay);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle(corner, corner + Point(1, 0.1, -1), corner + Point(1, -0.1, -1));
    const auto clamp = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    clamp->Assign(triangles);
    setup.AddMeshes(0, {clamp}, false);
    krCut cut;
    for (const double place : {0.0, kWay}) {
      cut.push_back(std::make_shared<krToolPosition>());
      cut.back()->SetSphereCenter({place, 0, place});
      cut.back()->SetToolDir({0, 0, 1});
      cut.back()->SetHubDir({0, 0, 1});
      cut.back()->SetCutDir(Point(1, 0, 1).Normalized());
    }
    cut.SetHeights();
    krPositionTiltInfos infos(false);
    for (const auto& position : cut) infos[position].hasMap = true;
    const krNewTilter tilter(setup.params);
    EXPECT_EQ(krCutChecker(tilter).CheckGapsBetweenSamples(cut, infos), !isInTheWay);
  }
}

}  // namespace
