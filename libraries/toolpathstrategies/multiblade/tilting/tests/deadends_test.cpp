// Dead ends among windows of free directions that move along a cut.
#include "toolpathstrategies/multiblade/tilting/deadends.h"

#include <gtest/gtest.h>

#include <list>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using collMap::krSweepPolySet;
using mathdef::kDegToRad;
using mathdef::kPi;

// Ten degrees wide and high. Its azimuth is in degrees at the height 0, and goes on evenly.
struct Window {
  double from, to, azimuth, rate = 0;
};

// Blocks the whole sphere, cuts a hole for each window that is open at the height, and returns
// what that opened up. Overlapping windows merge, and with none open the map is empty.
krSweepPolySet MakeMap(const std::vector<Window>& windows, double height) {
  const krSweepPolySet sphere = collMap::MakeRectangle(kPi, kPi / 2, {0, kPi / 2});
  krSweepPolySet blocked = sphere;
  for (const auto& [from, to, azimuth, rate] : windows) {
    if (height < from || height > to) continue;
    // The map ends at 180 degrees, but the window with rate 6 gets from 100 to 400: there its copy
    // one turn back lies at 40.
    for (const double turn : {-360, 0, 360}) {
      blocked =
          Subtract(blocked, collMap::MakeRectangle(5 * kDegToRad, 5 * kDegToRad,
                                                   {(azimuth + rate * height + turn) * kDegToRad, kPi / 2}));
    }
  }
  return Subtract(sphere, blocked);
}

TEST(DeadEnds, LieWhereNoWindowLeadsOn) {
  const struct {
    const char* name;
    std::vector<Window> windows;
    // The middle of the heights at which both windows are open: 13 to 37 gives 25, and 12 to 18
    // gives 15. Empty where no split may be found.
    std::optional<double> split;
  } cases[] = {
      {"two side by side", {{0, 37, 0}, {13, 50, 40}}, 25},
      {"one after the other", {{0, 24, 0}, {24, 50, 40}}, 24},
      {"the first of two", {{0, 18, 0}, {12, 37, 40}, {33, 50, 80}}, 15},
      {"one that moves fast, and round the circle", {{0, 50, 100, 6}}, {}},
      {"one that stays and ends beside one that moves on", {{0, 37, 0}, {0, 50, 30, 4}}, {}},
      {"one that comes to the other between samples", {{0, 27, 0}, {21, 50, -80, 3}}, {}},
      {"a gap, which is no dead end", {{0, 22, 0}, {27, 50, 40}}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The samples point to these maps, and a list doesn't move its elements as it grows.
    std::list<krSweepPolySet> maps;
    std::vector<krMapAtHeight> samples;
    for (double height = 0; height <= 50; height += 10)
      samples.push_back({height, &maps.emplace_back(MakeMap(c.windows, height))});
    const auto find = [&] {
      return FindSplitOfDeadEnd(samples, 30 * kDegToRad,
                                [&](double height) { return MakeMap(c.windows, height); });
    };
    const std::optional<double> split = find();
    ASSERT_EQ(split.has_value(), c.split.has_value());
    if (!split) continue;
    EXPECT_NEAR(*split, *c.split, 0.1);
    // The lambda refers to the samples, so the second search sees the flags, and must find no
    // split in the same maps.
    for (krMapAtHeight& sample : samples) sample.followsLast = true;
    EXPECT_FALSE(find());
  }
}

}  // namespace
