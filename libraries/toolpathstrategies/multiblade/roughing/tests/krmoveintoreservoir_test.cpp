/*
 * Checks the thinning of dense cuts, for pairs of roughing directions and for finishing cuts round
 * blades. Each test builds cuts with many positions, clones them because Do() changes its
 * argument, and then compares the few that stay with the clone. ExpectClose() does this by
 * measuring how far the original ball centres lie from the new chords. The finishing tests also
 * pass a data vector, which carries places on the blade from one layer to the next.
 */
#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krcutline.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/krbladepointdistributiondata.h"
#include "toolpathstrategies/multiblade/finishing/krmovefinishingpositionsintoreservoir.h"
#include "toolpathstrategies/multiblade/roughing/krmoveroughingpairsintoreservoir.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;

constexpr double kTolerance = 0.005, kSpacing = 6;

// No ball's centre of the original lies farther from the chords of the cut; these are no longer than allowed.
void ExpectClose(const krCut& cut, const krCut& original, double tolerance) {
  // The cut must not be empty, as the walk starts behind its first position. With a single
  // position there is no chord, so the check further down fails.
  for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
    const auto a = (*std::prev(next))->GetSphereCenter(), b = (*next)->GetSphereCenter();
    EXPECT_LT(cadcam::Distance(a, b), kSpacing + 1e-9);
    // Neighbours closer than 0.0006 count as doubles. Their chord would have no usable direction
    // for the projection below.
    EXPECT_GT(cadcam::Distance(a, b), 1e-4 * kSpacing);
  }
  for (const auto& position : original) {
    double nearest = 1e9;
    for (auto next = std::next(cut.begin()); next != cut.end(); ++next) {
      const auto a = (*std::prev(next))->GetSphereCenter(), way = (*next)->GetSphereCenter() - a;
      // The share of the chord at which the centre's foot lies, held between 0 and 1 so that
      // beyond an end the distance to that end counts.
      const double f = std::clamp((position->GetSphereCenter() - a).Dot(way) / way.SquaredLength(), 0.0, 1.0);
      nearest = std::min(nearest, cadcam::Distance(a + way * f, position->GetSphereCenter()));
    }
    // A failure here leaves only this helper; the calling test goes on.
    ASSERT_LT(nearest, tolerance);
  }
}

TEST(krMoveRoughingPairsIntoReservoir, KeepsTheShapeOfAllSlices) {
  const Channel channel;
  std::vector<double> ts, reversed;
  // 401 positions from t = 0 to 40, far denser than the spacing of 6 asks for.
  for (int i = 0; i <= 400; ++i) ts.push_back(i * 0.1);
  reversed.assign(ts.rbegin(), ts.rend());
  const auto bent = [](double t) { return 1 + 0.2 * std::sin(t / 5); };
  const auto slant = [](double t) { return t / 80; };
  krRoughingArea area;
  area.first = std::make_shared<krDirRoughingArea>();
  area.second = std::make_shared<krDirRoughingArea>();
  (*area.first)[0] = channel.MakeSlice(slant, {ts});
  (*area.first)[1] = channel.MakeSlice(bent, {ts});
  (*area.second)[0] = channel.MakeSlice(slant, {reversed});
  (*area.second)[1] = channel.MakeSlice(bent, {reversed});
  const auto original = area.Clone();
  krMoveRoughingPairsIntoReservoir({kSpacing, kTolerance}).Do(area);

  const auto kept = GetTs(*(*area.first)[0])[0];
  EXPECT_LT(kept.size(), 60u);
  // All slices keep the same t, even though the slanted one alone could do with fewer than the
  // bent one. The second direction keeps them in reverse order.
  EXPECT_EQ(GetTs(*(*area.first)[1])[0], kept);
  EXPECT_EQ(GetTs(*(*area.second)[0])[0], std::vector<double>(kept.rbegin(), kept.rend()));
  for (const double place : {0.0, 1.0}) {
    ExpectClose(*(*area.first)[place]->front(), *(*original->first)[place]->front(), kTolerance * 1.01);
  }
}

// Round a blade: two flanks and two narrow bends. Its size may differ from layer to layer.
std::shared_ptr<krBlade> MakeBlade(const Channel& channel, double angle, double size, bool isClockwise) {
  std::vector<cadcam::krTPoint2d<double>> points;
  // The first flank runs from y = 20 to 80 at x = size. The bend behind it is a half circle about
  // (0, 80), without its end points, which belong to the flanks.
  for (int i = 0; i <= 200; ++i) points.push_back({size, 20 + 0.3 * i});
  for (int i = 1; i < 60; ++i) {
    const double a = mathdef::kPi * i / 60;
    points.push_back({size * std::cos(a), 80 + size * std::sin(a)});
  }
  const size_t half = points.size();
  // The second half is the first one mirrored through the point (0, 50): (size, 20) becomes
  // (-size, 80). With 201 points on the flank and 59 on the bend, half is 260.
  for (size_t i = 0; i < half; ++i) points.push_back({-points[i].x, 100 - points[i].y});
  points.push_back(points.front());
  auto cut = std::make_shared<krCut>();
  for (size_t i = 0; i < points.size(); ++i) {
    // Dividing by the radius of 11 turns a width into an angle around the part.
    cut->push_back(channel.MakePosition(angle + points[i].x / 11, points[i].y));
    const double share = static_cast<double>(i) / half;  // the flank, then the edge
    // Places run from 0 to 4 once round: i = 0 gives 0, i = 200 gives 1.54 and i = 260 gives 2.
    // The closing point, i = 520, comes to 4 and wraps to 0, the place of the first.
    cut->back()->SetBladePosition(std::fmod(2 * share, 4));
  }
  cut->SetClosed(true);
  auto slice = std::make_shared<krSlice>();
  slice->SetType(krSliceType::AllAroundCounterClockwise);
  slice->push_back(cut);
  if (isClockwise) slice = slice->Reverse();
  auto blade = std::make_shared<krBlade>();
  blade->push_back(slice);
  blade->chord = {cut->front()->GetSphereCenter(), (*std::next(cut->begin(), half))->GetSphereCenter()};
  return blade;
}

TEST(krMoveFinishingPositionsIntoReservoir, LayersKeepPositionsAboveEachOther) {
  const Channel channel;
  // Lives through both layers, so that the second one finds the places which the first one left.
  std::vector<krBladePointDistributionData> data;
  std::vector<std::set<double>> first;
  for (const bool isSecond : {false, true}) {
    krBlades blades;
    for (const double angle : {0.5, 2.5}) {
      blades.push_back(MakeBlade(channel, angle, isSecond ? 2.5 : 2, isSecond));
    }
    // The second layer is larger, runs the other way round and lists its blades in another order,
    // so blades can't be matched by their index.
    if (isSecond) blades.reverse();
    // The same places are found again with roundings.
    for (const auto& blade : blades) {
      for (const auto& position : *blade->front()->front())
        position->SetBladePosition(position->GetBladePosition() + (isSecond ? 3e-7 : 0));
    }
    const krBlades original = blades.Clone();
    krMoveFinishingPositionsIntoReservoir({kSpacing, kTolerance, Channel::kBallRadius}, data).Do(blades);
    // One entry for each blade, after the second layer too: it must find the entries of the first
    // instead of adding its own.
    ASSERT_EQ(data.size(), 2u);
    auto before = original.begin();
    for (const auto& blade : blades) {
      krCut& cut = *blade->front()->front();
      EXPECT_TRUE(cut.IsClosed());
      EXPECT_LT(cut.size(), 120u);
      ExpectClose(cut, *(*before++)->front()->front(), 2 * kTolerance);
      // Whole millionths, with 4 counted as 0, so the closing position falls together with the
      // first. The set also keeps them sorted, which std::includes needs.
      std::set<double> places;
      for (const auto& position : cut)
        places.insert(std::fmod(std::round(position->GetBladePosition() * 1e6), 4e6));
      if (!isSecond) {
        first.push_back(places);
        continue;
      }
      // The places of the first layer are among those of the second.
      const bool hasAll = std::includes(places.begin(), places.end(), first[0].begin(), first[0].end());
      EXPECT_TRUE(hasAll);
    }
  }
}

// Where each of them bends most wanders along the blade.
TEST(krMoveFinishingPositionsIntoReservoir, ManyLayersDontCrowdTheLastOne) {
  const Channel channel;
  const auto countPositions = [&](int layers) {
    std::vector<krBladePointDistributionData> data;
    size_t count = 0;
    // Counts down so that the last layer is the one with no shift. It then has the same input as
    // the single layer of countPositions(1), and only the data of the layers before it can make a
    // difference.
    for (int layer = layers - 1; layer >= 0; --layer) {
      krBlades blades;
      blades.push_back(MakeBlade(channel, 1, 2, false));
      for (const auto& position : *blades.front()->front()->front())
        position->SetBladePosition(std::fmod(position->GetBladePosition() + 0.02 * layer, 4));
      const krBlades original = blades.Clone();
      krMoveFinishingPositionsIntoReservoir({kSpacing, kTolerance, Channel::kBallRadius}, data).Do(blades);
      const krCut& cut = *blades.front()->front()->front();
      ExpectClose(cut, *original.front()->front()->front(), 2 * kTolerance);
      count = cut.size();
    }
    return count;
  };
  // Places taken over from 24 earlier layers, shifted by up to 0.48, may add less than half to
  // what the last layer needs by itself.
  EXPECT_LT(countPositions(25), 1.5 * countPositions(1));
}

// It passes many blades, and none of them needs the points of the others.
TEST(krMoveFinishingPositionsIntoReservoir, ACutRoundThePartHandsNoPlacesOn) {
  const Channel channel;
  std::vector<krBladePointDistributionData> data;
  const auto ring = std::make_shared<krCut>();
  for (int i = 0; i <= 360; ++i) {
    ring->push_back(channel.MakePosition(i % 360 * std::acos(-1) / 180, 50 + 20 * std::sin(i * 0.1)));
    ring->back()->SetBladePosition(i % 360 / 90.0);
  }
  // At i = 360 the sine isn't back at its start: sin(36) is about -0.99, not 0. A clone of the
  // first position closes the ring exactly.
  ring->back() = ring->front()->Clone();
  const auto blade = std::make_shared<krBlade>();
  blade->push_back(std::make_shared<krSlice>());
  blade->front()->push_back(ring);
  krBlades blades;
  blades.push_back(blade);
  krMoveFinishingPositionsIntoReservoir({kSpacing, kTolerance, Channel::kBallRadius}, data).Do(blades);
  EXPECT_TRUE(data.empty());
}

// The ball's way has a corner where it leaves a fillet for the hub's rim, and where facets meet round a
// blade's edge.
TEST(krMoveFinishingPositionsIntoReservoir, WaysDontCutCornersOff) {
  constexpr double kTurn = 0.4, kCorner = 10;
  // The first direction is square to the way halfway through its turn, so the way bends towards or
  // away from it. The second is square to the plane of the way, so the same corner is a bend
  // sideways.
  for (const krToolPosition::Point& hubDir :
       {krToolPosition::Point(std::sin(kTurn / 2), 0, std::cos(kTurn / 2)), krToolPosition::Point(0, 1, 0)}) {
    const auto cut = std::make_shared<krCut>();
    // The way runs 10 straight along x, then 10 more turned down by 0.4 rad. The corner gets the
    // place 1.
    for (double way = 0; way < 2 * kCorner; way += 0.05) {
      const double beyond = std::max(0.0, way - kCorner);
      cut->push_back(std::make_shared<krToolPosition>());
      cut->back()->SetSphereCenter(
          {std::min(way, kCorner) + beyond * std::cos(kTurn), 0, -beyond * std::sin(kTurn)});
      cut->back()->SetHubDir(hubDir);
      cut->back()->SetBladePosition(way / kCorner);
    }
    const auto blade = std::make_shared<krBlade>();
    blade->push_back(std::make_shared<krSlice>());
    blade->front()->push_back(cut);
    krBlades blades;
    blades.push_back(blade);
    const krBlades original = blades.Clone();
    std::vector<krBladePointDistributionData> data;
    krMoveFinishingPositionsIntoReservoir({kSpacing, kTolerance, 3, false}, data).Do(blades);
    EXPECT_LT(cut->size(), 30);
    // A chord from 3 before the corner to 3 behind it is shorter than the spacing, yet passes the
    // corner at 3 * sin(0.2), about 0.6. The limit here is 0.0105, so a position has to stay near
    // the corner.
    ExpectClose(*cut, *original.front()->front()->front(), 2.1 * kTolerance);
  }
}

TEST(krMoveFinishingPositionsIntoReservoir, KeepsTheNearestWhenNoneMayBeMade) {
  const Channel channel;
  std::vector<krBladePointDistributionData> data;
  krBlades blades;
  blades.push_back(MakeBlade(channel, 1, 2, false));
  const krBlades original = blades.Clone();
  krMoveFinishingPositionsIntoReservoir({kSpacing, {}, Channel::kBallRadius, false}, data).Do(blades);
  const auto isOriginal = [&](const krToolPosition& position) {
    const krCut& cut = *original.front()->front()->front();
    // Compares centres exactly, so a position interpolated between two others would not pass.
    return std::any_of(cut.begin(), cut.end(),
                       [&](const auto& p) { return p->GetSphereCenter() == position.GetSphereCenter(); });
  };
  const krCut& cut = *blades.front()->front()->front();
  EXPECT_LT(cut.size(), 40u);
  for (const auto& position : cut) EXPECT_TRUE(isOriginal(*position));
}

}  // namespace
