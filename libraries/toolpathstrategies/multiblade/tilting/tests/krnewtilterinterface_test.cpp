/*
 * Tilts whole layers, torn channels and single slices on small model setups, and checks the
 * results by collision tests, comparison of directions and counts of pieces. Many tests build
 * several equal blades or channels, mark or disturb one of them, run Do once and then look whether
 * the result was shared where the surroundings agree and differs where they don't. Do and the call
 * operator change the given slices in place, so tests that need the plan or a separate result for
 * comparison clone or rebuild it.
 */
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"

#include <gtest/gtest.h>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/tests/millsetup.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using mathdef::kDegToRad;

// Copies the directions of the first slice of each blade, in the order of the layer, so the list
// stays as it was when the layer is tilted again.
std::vector<Point> GetDirections(krImpellerLayer& layer) {
  std::vector<Point> directions;
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& cut : *blade->front()) {
      for (const auto& position : *cut) directions.push_back(position->GetToolDir());
    }
  }
  return directions;
}

TEST(NewTilterInterface, TiltedCutsAreFreeAndStayAsTheyAre) {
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
  // Compared without tolerance, so the result may not depend on how the work is shared out among
  // threads.
  EXPECT_EQ(GetDirections(serial), directions);

  // Marked directions stay, and the others come to meet them.
  const auto marked = *std::next(slice.front()->begin(), 20);
  for (const auto& position : *slice.front()) position->keepsDirection = position == marked;
  // A step of 0.1 along the cut turns the direction by up to about 6 degrees, so the marked one no
  // longer agrees with its neighbours and these have to move.
  marked->SetToolDir((marked->GetToolDir() + marked->GetCutDir() * 0.1).Normalized());
  const Point direction = marked->GetToolDir();
  tilter.TiltSliceKeepingEnds(slice, true, 0);
  EXPECT_EQ(marked->GetToolDir(), direction);
  EXPECT_GT((*std::next(slice.front()->begin(), 21))->GetToolDir().Dot(direction), std::cos(10 * kDegToRad));
}

// It comes down to the hub at one end of the channels.
void AddShroud(MillSetup& setup) {
  // The values 70 and 70.5 match the upper end of the cuts from 30 to 70 in the tests that use
  // this shroud, which is why they expect incomplete slices.
  const cadcam::kr2dPolyLine<double> shroud(std::vector<cadcam::krTPoint2d<double>>{{11.8, 70}, {11, 70.5}});
  setup.AddMeshes(
      1, {meshtools::RevolveProfileAroundAxis(shroud, {0, 0, 1}, {}, 0.02, WheelLoops::kMetric, true)},
      false);
}

// Three channels are alike, but something may lie at a wall of one of them.
TEST(NewTilterInterface, AlikeChannelsAreTiltedAlikeWhereNothingIsInTheWay) {
  const std::vector<double> ts = GetHeights(30, 70);
  for (const int blocked : {-1, 0, 1, 2}) {
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    // Without it, the obstacle lies between two channels.
    AddObstacle(setup, channel.MakePosition(blocked < 0 ? 1.5 : 2 * blocked, 50)->GetSphereCenter());
    krImpellerLayer layer;
    for (int i = 0; i < 3; ++i) {
      const auto area = std::make_shared<krRoughingArea>();
      area->kind = 0;
      // The channels begin at 0, 2 and 4 radians. The obstacle takes the same angle, 2 * blocked,
      // and so hits a wall of one of them, or it takes 1.5 and hits none.
      area->turn = 2 * i;
      area->first = std::make_shared<krDirRoughingArea>(MakeWalls(channel, ts, 1, 2 * i));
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
TEST(NewTilterInterface, ChannelsBelowAShroudAreTiltedOnce) {
  constexpr int kChannels = 7;
  const auto getTurn = [](int channel) { return 2 * mathdef::kPi * channel / kChannels; };
  const std::vector<double> ts = GetHeights(30, 70, 0.5);
  enum class Speck { None, AtShank, AtBall };
  for (const Speck speck : {Speck::None, Speck::AtShank, Speck::AtBall}) {
    SCOPED_TRACE(static_cast<int>(speck));
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    setup.params.sectors.whole = kChannels;
    setup.params.minLeadAngle = -0.7;
    setup.sampleLength = 2 * Channel::kBallRadius;  // as in jobs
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
      area->first = std::make_shared<krDirRoughingArea>(MakeWalls(channel, ts, 0.3, getTurn(i)));
      // The mark sits on the first position, at the end away from the shroud, so it is still there
      // when the other end is cut off.
      for (const auto& [side, slice] : *area->first) slice->front()->front()->v = i;  // tells whose cut it is
      layer.GetRoughAreas().push_back(area);
    }
    krNewTilterInterface(setup.params, channel.creator).Do(layer);
    int number = 0;
    for (const auto& area : layer.GetRoughAreas()) {
      // Only a stopped ball makes the last channel differ. A speck at the shank must not keep it
      // from taking over the result of channel 0.
      const bool isStopped = speck == Speck::AtBall && number == kChannels - 1;
      const krSlice& wall = *area->first->at(0);
      EXPECT_TRUE(wall.IsIncomplete());
      // The shroud takes the end off each wall, which leaves one piece; a speck at the ball splits
      // the wall further down as well, hence two.
      EXPECT_EQ(wall.size(), isStopped ? 2 : 1);
      // Channel i was marked with i, so a 0 here means that the cut came from channel 0, and a 6
      // that the last channel was tilted by itself.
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
TEST(NewTilterInterface, CutsBelowAShroudLeanAsTheirNeighbours) {
  // With 0.18 radians between cuts the last one stands at 32 * 0.18 = 5.76, short of a full turn
  // of 6.28, so no cut comes round to the first one again.
  constexpr int kCuts = 33;
  const std::vector<double> ts = GetHeights(30, 70, 0.5);
  const std::vector<int> cases[] = {{}, {20}, {0, kCuts - 1}};
  for (const std::vector<int>& stopped : cases) {
    SCOPED_TRACE(stopped.size());
    const Channel channel;
    MillSetup setup;
    setup.params.maxSideTiltAngle = 0;
    AddShroud(setup);
    const auto getAngle = [](int cut) { return 0.18 * cut; };
    for (const int cut : stopped)
      AddObstacle(setup, channel.MakePosition(getAngle(cut), 40)->GetSphereCenter());
    const krRoughingArea area;
    krNewTilterInterface::TornChannel cuts{&area};
    for (int i = 0; i < kCuts; ++i) {
      cuts.slices[i] = MakeUpwardSlice(channel, getAngle(i), ts);
    }
    const auto alone = cuts.slices.Clone();
    const auto counter = misc::MakeAutoPointer<Counter>();
    setup.params.progress = counter;
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter.Do(std::vector{cuts});
    // Reads the work reported for all cuts together and sets the counter back, so that it then
    // gathers what the same cuts report when tilted singly.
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
    // Tilting the cuts together has to take less than half the reported work of tilting each by
    // itself, which needs neighbours to pass on their directions.
    EXPECT_LT(count, counter->count / 2);
  }
}

// The ball is stopped near the end of each cut, and in the middle one at the end, too.
TEST(NewTilterInterface, NothingStaysOfPiecesThatAreFreeInNeighbouringCutsAlone) {
  constexpr double kEnd = 70, kLeft = 1;
  const Channel channel;
  MillSetup setup;
  setup.params.maxSideTiltAngle = 0;
  const std::vector<double> ts = GetHeights(30, kEnd, 0.5);
  const krRoughingArea area;
  krNewTilterInterface::TornChannel cuts{&area};
  for (const int i : {0, 1, 2}) {
    cuts.slices[i] = MakeUpwardSlice(channel, 0.2 * i, ts);
    const auto stop = [&](double t) {
      AddObstacle(setup, channel.MakePosition(0.2 * i, t)->GetSphereCenter());
    };
    // The ball is stopped wherever its centre comes nearer to the obstacle than its radius. With
    // the obstacle one radius and kLeft before the end, about 69 to 70 stays free behind it.
    stop(kEnd - kLeft - Channel::kBallRadius);
    // Half a radius beyond the end, this one still reaches back over the end of the middle cut and
    // takes the short piece there.
    if (i == 1) stop(kEnd + Channel::kBallRadius / 2);
  }
  krNewTilterInterface(setup.params, channel.creator).Do(std::vector{cuts});
  // The outer cuts keep their short piece at the end. The middle one must not get a copy of it
  // from them: only the piece before the first obstacle remains.
  EXPECT_EQ(cuts.slices[0]->size(), 2);
  EXPECT_EQ(cuts.slices[2]->size(), 2);
  EXPECT_EQ(cuts.slices[1]->size(), 1);
}

// Below a shroud all of a channel is torn, and something stops the ball beside one wall besides. On the way
// back that's still no reason for gaps beside the other cuts, of which one has to lean past a post.
TEST(NewTilterInterface, ChannelsThatAreTiltedAgainHaveNoMoreGaps) {
  const Channel channel;
  MillSetup setup;
  setup.params.maxSideTiltAngle = 0;
  AddShroud(setup);
  AddObstacle(setup, channel.MakePosition(0, 40)->GetSphereCenter());
  AddPost(setup, 0.25, 1);
  const std::vector<double> ts = GetHeights(30, 70, 0.5);
  krImpellerLayer layer;
  const auto area = std::make_shared<krRoughingArea>();
  layer.GetRoughAreas().push_back(area);
  area->first = std::make_shared<krDirRoughingArea>(MakeWalls(channel, ts));
  const krNewTilterInterface tilter(setup.params, channel.creator);
  tilter.Do(layer);
  // Taken after the first Do, so the second one starts from the outcome of the first, which must
  // not add to the gaps.
  const auto back = area->first->Reverse();
  tilter.Do(*back);
  for (const auto& [place, slice] : *back) {
    const auto alone = MakeUpwardSlice(channel, place, ts);
    tilter(*alone);
    EXPECT_TRUE(slice->IsIncomplete()) << place;
    EXPECT_NEAR(slice->GetLength(), alone->GetLength(), tilter.GetShortWay()) << place;
  }
}

// Each channel repeats some cuts of the other one, since it has clamps beside them, and the cuts between
// follow their neighbours. That mustn't take them round the wheel.
TEST(NewTilterInterface, CutsOfAlikeChannelsStayBetweenTheirNeighbours) {
  constexpr int kCuts = 9;
  // A channel is 8 * 0.05 = 0.4 radians wide and the second one stands two sectors of three
  // further on, so a cut that ends up between the wrong neighbours lands far from its plan.
  const double turns[] = {0, 4 * mathdef::kPi / 3};
  const Channel channel;
  MillSetup setup;
  setup.params.maxSideTiltAngle = 0;
  setup.params.sectors.whole = 3;
  AddShroud(setup);
  const auto getAngle = [&](int number, double cut) { return turns[number] + 0.05 * cut; };
  // The clamps are only listed here and add no mesh. One is beside the first cut of the second
  // channel, the other beside the last cut of the first channel, so each channel has a clamp where
  // the other has none.
  setup.params.obstacles = std::make_shared<std::vector<Point>>(
      std::vector{setup.rotator.Rotate(channel.MakePosition(getAngle(1, 0), 50)->GetSphereCenter()),
                  setup.rotator.Rotate(channel.MakePosition(getAngle(0, kCuts - 1), 50)->GetSphereCenter())});
  const std::vector<double> ts = GetHeights(30, 70, 0.5);
  krRoughingArea areas[2];
  std::vector<krNewTilterInterface::TornChannel> cuts{{&areas[0]}, {&areas[1]}};
  for (int number = 0; number < 2; ++number) {
    areas[number].kind = 0;
    // 4 pi / 3 becomes -2 pi / 3 here, while the cuts below are made at the angle before
    // normalizing. Turning results from one channel to the other thus has to cope with angles that
    // differ by a full turn.
    areas[number].turn = mathdef::NormalizeAngleSigned(turns[number]);
    for (int i = 0; i < kCuts; ++i) {
      cuts[number].slices[i] = MakeUpwardSlice(channel, getAngle(number, i), ts);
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
        // Compared at the position's own height, so positions left out or added along the cut do
        // no harm; only a shift away from the plan counts.
        const auto planned = channel.MakePosition(getAngle(number, place), position->GetT());
        farthest = std::max(farthest, Distance(planned->GetSphereCenter(), position->GetSphereCenter()));
      }
      EXPECT_LT(farthest, 1e-6);
    }
  }
}

// Channels that are blocked are cut from both ends. A lead that only one way allows isn't taken over by the
// other.
TEST(NewTilterInterface, ToolsLeanOnTheirWayBackAsTheyDidThere) {
  // A lead of 0 suits both ways. With 0.3 to 1 the tool has to lean along its travel, which is the
  // opposite lean on the way back.
  for (const double lead : {0.0, 0.3}) {
    SCOPED_TRACE(lead);
    const Channel channel;
    MillSetup setup;
    setup.params.minLeadAngle = lead;
    setup.params.maxLeadAngle = lead > 0 ? 1 : 0;
    AddObstacle(setup, channel.MakePosition(0.2, 50)->GetSphereCenter());
    const std::vector<double> ts = GetHeights(30, 70, 0.5);
    const krRoughingArea area;
    std::vector<krNewTilterInterface::TornChannel> cuts{{&area}, {&area, true, 0}};
    const auto slice = MakeUpwardSlice(channel, 0.2, ts);
    cuts[0].slices[0.5] = slice;
    cuts[1].slices[0.5] = slice->Reverse();
    const krNewTilterInterface tilter(setup.params, channel.creator);
    tilter.Do(cuts);
    const krSlice &there = *cuts[0].slices[0.5], &back = *cuts[1].slices[0.5];
    ASSERT_EQ(there.size(), 2);
    ASSERT_EQ(back.size(), 2);
    // The way back runs from the other end, so its last position lies where the way there begins,
    // and these two can be compared.
    const Point& first = there.front()->front()->GetToolDir();
    const Point& last = back.back()->back()->GetToolDir();
    EXPECT_EQ(first == last, lead == 0) << first.z << ' ' << last.z;
    EXPECT_TRUE(tilter.AreFree({cuts[1].slices[0.5]}));
  }
}

// Five blades are alike. Something may stop the ball beside one of them, or stand in the shank's way.
TEST(NewTilterInterface, AlikeBladesAreTiltedAlikeWhereNothingIsInTheWay) {
  constexpr double kMapStep = 0.1;  // radians by which directions differ where maps lie otherwise
  const auto tilt = [](const WheelSetup& setup) {
    const auto creator = setup.MakeCreator();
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
  // At height 0 the obstacle is in the ball's place and costs a gap; at 25 along the tool it only
  // makes the tool lean otherwise. Blocking blade 0 as well as blade 3 shows that the others stay
  // alike even if the first one is the odd one.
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
          // Cuts may have gained or lost positions, so each is compared with the nearest one of
          // the free cut instead of the one with the same index.
          const auto& same =
              *std::ranges::min_element(*free[i]->front()->front(), {}, [&](const auto& other) {
                return cadcam::Distance(other->GetSphereCenter(), position->GetSphereCenter());
              });
          change = std::max(change, cadcam::Distance(same->GetToolDir(), position->GetToolDir()));
        }
      }
      // For the blade with the stopped ball the change in direction is left open. In the other
      // cases the blocked blade has to differ by more than kMapStep, and no other blade may.
      if (height > 0 || i != blocked) {
        EXPECT_EQ(change > kMapStep, i == blocked) << i << " " << change;
      }
    }
  }
}

// The ways round equal blades lie a little apart where these are meshed differently.
TEST(NewTilterInterface, BladesThatAreMeshedDifferentlyKeepTheirPlacesAndAreTiltedOnce) {
  size_t counts[2];
  for (const bool isDifferent : {false, true}) {
    WheelSetup setup;
    const auto creator = setup.MakeCreator();
    krImpellerLayer layer = setup.MakeLayer(3);
    const auto first = layer.GetBlades().front()->Clone();
    double number = 0;
    for (auto& blade : layer.GetBlades()) {
      blade = first->Clone();
      // The shift grows with the blade's number, by 0.3 * kTolerance each: with five blades the
      // last is off by 1.2 * kTolerance. number is raised only in the call of TurnAboutPart, so
      // shift and turn use the same value.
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
        // Positions may have been added, so each given place is searched for in the cut. Taking
        // over directions from another blade must not bring that blade's places along.
        EXPECT_TRUE(std::ranges::any_of(cut, [&](const auto& other) {
          return cadcam::Distance(other->GetSphereCenter(), position->GetSphereCenter()) < 1e-6;
        }));
      }
    }
  }
  EXPECT_LT(counts[true], 1.5 * counts[false]);
}

// What is given jumps from sector to sector.
TEST(NewTilterInterface, RingsTurnEvenlyFromSectorToSector) {
  constexpr int kSectors = 6;
  const Channel channel;
  MillSetup setup;
  setup.params.sectors.equal = kSectors;
  setup.params.swarfTilt = true;
  setup.params.leastShortWay = 1;
  AddObstacle(setup, Point(0, 0, 200));
  constexpr int kSteps = 40 * kSectors;
  const auto slice = std::make_shared<krSlice>();
  const auto cut = std::make_shared<krCut>();
  // The last round, i = kSteps, wraps to the angle of i = 0, so the closed cut ends where it
  // begins.
  for (int i = 0; i <= kSteps; ++i) {
    const auto position = channel.MakePosition(2 * mathdef::kPi * (i % kSteps) / kSteps, 50);
    // The lead climbs by 1.5 degrees per step from -30 to 28.5 and drops back after 40 steps: step
    // 39 gives 6 * 39 - 120 = 114 quarter degrees, step 40 gives 240 % 240 - 120 = -120.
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
  // The given jumps of 58.5 degrees between sectors must be evened out, and the check before this
  // one rules out that the ring was torn for it.
  EXPECT_LT(GetSharpestTurn(1, *slice->front(), true), kTurnOnTheSpot);
}

TEST(NewTilterInterface, GivenDirectionsMayTouchSomething) {
  const WheelSetup setup;
  krImpellerLayer layer = setup.MakeLayer(15);
  krBlade& blade = *layer.GetBlades().front();
  krCut& cut = *blade.front()->front();
  cut.resize(2);
  for (const auto& position : cut) {
    // The tools point into the hub and are marked as given. AreFree has to report the collision
    // all the same, though these directions may not be changed.
    position->SetToolDir(-position->GetHubDir());
    position->keepsDirection = true;
  }
  EXPECT_FALSE(krNewTilterInterface(setup.params).AreFree({blade.front()}));
}

}  // namespace
