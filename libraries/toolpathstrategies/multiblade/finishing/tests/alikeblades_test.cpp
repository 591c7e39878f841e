/*
 * Checks that blades count as alike by their way and by how the tool leans, even where their cuts
 * keep different positions. Each case compares a blade at angle 0, which keeps every second
 * position and leans by 1, with one turned by 2. The number of kinds tells whether they were found
 * alike.
 */
#include "toolpathstrategies/multiblade/finishing/alikeblades.h"

#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/cuts/tests/channel.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// Other positions of the same way are left in each cut, as where blades have other facets. Only these lean.
TEST(FindAlikeBlades, ComparesHowCutsLeanWhereTheyHaveOtherPositions) {
  const test::Channel channel;
  std::vector<double> ts{0, 10, 20, 30, 40, 50, 60, 70, 80};
  const auto makeBlade = [&](double angle, size_t step, double lean) {
    const auto slice = channel.MakeSlice([&](double t) { return angle + t / 100; }, {ts});
    krCut& cut = *slice->front();
    size_t number = 0;
    for (auto position = cut.begin(); position != cut.end(); ++number) {
      const auto next = std::next(position);
      if (number % step == 0) {
        // The lean is an angle in radians from the direction outwards at this position. A step of
        // 2 keeps t at 0, 20, 40, 60 and 80, a step of 4 keeps 0, 40 and 80.
        const double side = (*position)->GetAngleAroundPart() + lean;
        (*position)->SetToolDir(Point(std::cos(side), std::sin(side), 0));
      } else {
        cut.MovePositionToReservoir(position);
      }
      // The next position was taken beforehand because this one may have left the cut.
      position = next;
    }
    auto blade = std::make_shared<krBlade>();
    blade->push_back(slice);
    return blade;
  };
  // A lean of 1.2 differs by 0.2 and makes a second kind, unless directions aren't compared. One
  // of 1.02 passes with the default limit but not with 0.01.
  const struct {
    size_t step;
    double lean;
    bool comparesDirections;
    size_t kinds;
    double sameDirection = kSameDirection;
  } cases[] = {{4, 1, true, 1},          {2, 1, true, 1},          {2, 1.2, true, 2},
               {4, 1.2, true, 2},        {4, 1.2, false, 1},       {2, 1.02, true, 1},
               {2, 1.02, true, 2, 0.01}, {4, 1.02, true, 2, 0.01}, {2, 1, true, 1, 0.01}};
  for (const auto& c : cases) {
    krBlades blades;
    blades.push_back(makeBlade(0, 2, 1));
    blades.push_back(makeBlade(2, c.step, c.lean));
    const auto kinds = FindAlikeBlades(blades, *channel.creator,
                                       {.tolerance = 0.01,
                                        .startTolerance = 0.01,
                                        .comparesDirections = c.comparesDirections,
                                        .sameDirection = c.sameDirection});
    EXPECT_EQ(kinds.size(), c.kinds) << c.step << " " << c.lean;
    // Alike blades share a kind, whose last one is turned by 2 from the first. Otherwise the last
    // kind holds the second blade alone, with no turn.
    EXPECT_NEAR(kinds.back().back().turn, c.kinds == 1 ? 2 : 0, 1e-6);
  }

  // Both positions that are left stand at one place.
  ts = {0, 10, 20, 10, 0};
  krBlades blades;
  blades.push_back(makeBlade(0, 4, 1));
  blades.push_back(makeBlade(2, 4, 1.2));
  EXPECT_EQ(FindAlikeBlades(blades, *channel.creator,
                            {.tolerance = 0.01, .startTolerance = 0.01, .comparesDirections = true})
                .size(),
            2);
}

}  // namespace
