/*
 * Checks how slices lose their ends and how closed loops round blades are divided into sides. A
 * Channel makes positions from an angle and a t, so the expected results can mostly be written as
 * t values. The code under test changes the slices or blades in place, and the tests then read the
 * same objects again. Most steps start from fresh shapes; only the partition test runs two calls
 * in a row on the same blades.
 */
#include "toolpathstrategies/multiblade/finishing/krtrimslices.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/partitionblades.h"

namespace {

using namespace RotConfSpace;
using test::Channel;
using test::GetTs;
using Ts = std::vector<std::vector<double>>;

double Straight(double) {
  return 0.5;
}

TEST(krTrimSlices, ShortensBothEndsInT) {
  struct Case {
    double leading, trailing;
    Ts ts, left;
  };
  // The leading length goes off at the highest t and the trailing one at the lowest, whichever way
  // the cut runs: 2 and 1 turn 0 to 10 into 1 to 8. Where the limits cross, as 10 - 7 = 3 and 0 +
  // 4 = 4 do, nothing is left. Where both are 4, a single position stays.
  const Case cases[] = {
      {0, 0, {{0, 4, 10}}, {{0, 4, 10}}},
      {2, 1, {{0, 4, 10}}, {{1, 4, 8}}},
      {2, 1, {{10, 4, 0}}, {{8, 4, 1}}},
      {7, 4, {{0, 4, 10}}, {}},
      {0, 5, {{0, 4}, {6, 10}}, {{6, 10}}},
      {6, 4, {{0, 4, 10}}, {{4}}},
      {0, 2, {{0, 5, 10, 5, 0}}, {{2, 5, 10, 5, 2}}},
  };
  const Channel channel;
  for (const Case& c : cases) {
    const auto slice = channel.MakeSlice(Straight, c.ts);
    krTrimSlices trim(c.leading, c.trailing);
    trim(*slice);
    EXPECT_EQ(GetTs(*slice), c.left);
    // The range from before the trim has to outlive it, even when no cut is left, and it runs from
    // low to high t for the cut from 10 to 0 as well.
    EXPECT_EQ(slice->GetUntrimmedTStart(), 0);
    EXPECT_EQ(slice->GetUntrimmedTEnd(), 10);
  }
}

TEST(krTrimSlicesByAngle, CutsOffWhatRollsRoundAnEdge) {
  // Walls that end in a quarter of a circle before t = 60. They may stray from the channel's way.
  const Channel channel;
  constexpr double kBend = 4, kRadius = Channel::kHubRadius + Channel::kBallRadius;
  const auto makeSlice = [&](double angle, double side, double stray) {
    auto slice = std::make_shared<krSlice>();
    slice->push_back(std::make_shared<krCut>());
    const auto add = [&](double t, double beside) {
      // Lengths across the channel become angles by division by the radius. The stray is zero at t
      // = 56, so the slanted wall still joins the circle there.
      const double turn = side * (beside + std::tan(stray) * (t - 56)) / kRadius;
      slice->front()->push_back(channel.MakePosition(angle + turn, t));
    };
    for (double t = 10; t < 56; t += 0.5) add(t, 0);
    for (int i = 0; i <= 50; ++i) {
      const double a = mathdef::kPi / 2 * i / 50;
      add(56 + kBend * std::sin(a), kBend * (1 - std::cos(a)));
    }
    slice->SetType(krSliceType::LeftToLeading);
    return slice;
  };
  const struct {
    // The angle left out counts back from the end of the quarter circle: 30 leaves 90 - 30 = 60.
    // For 90 the circle still stays up to 5, and a slant of 8 degrees must not change the outcome.
    double leftOut, stray, left;  // in degrees: the circle is left up to there
  } cases[] = {{30, 0, 60}, {80, 0, 10}, {85, 8, 5}, {90, 0, 5}, {90, 8, 5}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.leftOut << " degrees, walls stray by " << c.stray);
    krRoughingAreas areas;
    areas.push_back(std::make_shared<krRoughingArea>());
    areas.front()->first = std::make_shared<krDirRoughingArea>();
    krDirRoughingArea& area = *areas.front()->first;
    area[0] = makeSlice(1, -1, c.stray * mathdef::kDegToRad);
    area[1] = makeSlice(2, 1, c.stray * mathdef::kDegToRad);
    area[0.5] = channel.MakeSlice([](double) { return 1.5; }, {{12, 58.5}});

    krTrimSlicesByAngle::Options options;
    options.leading = {true, c.leftOut * mathdef::kDegToRad};
    options.maxLength = 20;
    options.lookAhead = 0.1;
    options.flankLength = 3;
    krTrimSlicesByAngle({}, options).Do(areas);
    // The slice between the walls limits them too. With 60 degrees left the circle would reach 56
    // + 4 * sin 60° = 59.46, but 58.5 is expected, and the walls that begin at 10 must begin at
    // 12.
    const double end = 56 + kBend * std::sin(c.left * mathdef::kDegToRad);
    for (const auto& [place, slice] : area) {
      double lowest, highest;
      ASSERT_TRUE(slice->GetExtremeTs(lowest, highest));
      EXPECT_NEAR(highest, std::min(end, 58.5), 0.05);
      EXPECT_EQ(lowest, 12);
    }
  }
}

TEST(DoPartitionBlades, KeepsTheSidesThatAreFinished) {
  const Channel channel;
  const auto makeBlades = [&] {
    krBlades blades;
    for (const double size : {20.0, 0.1, 30.0, 25.0}) {
      auto loop = std::make_shared<krCut>();
      for (int i = 0; i <= 100; ++i) {
        // The remainder makes the last position repeat the first exactly, so that the loop really
        // closes.
        const double a = 2 * mathdef::kPi * (i % 100) / 100;
        loop->push_back(channel.MakePosition(1 + size / 200 * std::cos(a), 50 + size * std::sin(a)));
      }
      loop->SetClosed(true);
      blades.push_back(std::make_shared<krBlade>());
      blades.back()->push_back(std::make_shared<krSlice>());
      blades.back()->front()->SetType(krSliceType::AllAroundCounterClockwise);
      blades.back()->front()->push_back(loop);
    }
    blades.front()->isLeftOutside = blades.back()->isRightOutside = true;
    return blades;
  };
  const auto getSides = [](const krBlades& blades) {
    std::string sides;
    for (const auto& blade : blades) {
      for (const auto& slice : *blade) sides += slice->IsLeft() ? 'L' : slice->IsRight() ? 'R' : 'O';
      sides += ' ';
    }
    return sides;
  };
  for (const bool usesTwistAngle : {false, true}) {
    krBlades blades = makeBlades();
    krBladePartition partition;
    partition.toolRadius = 0.2;
    partition.usesTwistAngle = usesTwistAngle;
    DoPartitionBlades(blades, partition);
    // With neither edge opened the loops stay whole, which lets the next call work on the same
    // blades.
    EXPECT_EQ(getSides(blades), "O O O O ");
    partition.opensLeadingEdge = partition.opensTrailingEdge = partition.isPocket = true;
    partition.first = krBladePartition::First::TrailingToLeading;
    DoPartitionBlades(blades, partition);
    // The outer sides, left of the first blade and right of the last, are dropped in a pocket.
    // Only three of the four blades remain, the loop of size 0.1 being smaller than the tool
    // radius of 0.2.
    EXPECT_EQ(getSides(blades), "R RL L ");
    blades = makeBlades();
    partition.isPocket = partition.keepsRight = false;
    partition.reversesBlades = true;
    partition.toolRadius = 0.02;
    DoPartitionBlades(blades, partition);
    EXPECT_EQ(getSides(blades), "L L L L ");
    double lowest, highest;
    ASSERT_TRUE(blades.front()->front()->GetExtremeTs(lowest, highest));
    // The order of the blades is reversed, so the loop of size 25 now comes first and reaches 50 +
    // 25 = 75; the one of size 20 would end at 70.
    EXPECT_NEAR(highest, 75, 0.5);
  }
}

}  // namespace
