/*
 * Runs FindFront on a simple wheel, with blades 10 high between the radii 20 and 60 and a hub
 * whose inner end differs from case to case, for the facings 1 and -1. Fan holds the facing and
 * builds the profiles in radius and height. The first test reads the bore and the innermost radius
 * from the result. The second hands the result to FindLowestTips and compares the height at one
 * radius.
 */
#include "toolpathstrategies/multiblade/output/krwheelfront.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"

namespace {

using namespace RotConfSpace;
using Points = std::vector<krContour::Point>;

constexpr double kMillRadius = 5, kInner = 20;

// Looks up or down.
struct Fan {
  explicit Fan(double facing) : up(facing) {}
  // Flipping the heights alone would reverse the sense in which a closed outline runs, so the
  // order of the points is reversed as well.
  Points Mirror(Points points) const {
    for (krContour::Point& p : points) p.y *= up;
    if (up < 0) std::ranges::reverse(points);
    return points;
  }
  krTurnedBlank Turn(const Points& outline) const {
    return {{{0, 0, 0}, {0, 0, 1}}, cadcam::kr2dPolyLine<double>(Mirror(outline))};
  }
  // endOfHub has to go on from (20, 0), the inner end of the floor under the blades.
  std::optional<krWheelFront> FindFront(const Points& endOfHub) const {
    Points hub{{60, 0}, {kInner, 0}};
    hub.insert(hub.end(), endOfHub.begin(), endOfHub.end());
    return RotConfSpace::FindFront(
        *krContour::FromPoints(Mirror({{60, 10}, {kInner, 10}})),
        cadcam::kr2dPolyLine<double>(Mirror({{60, 0}, {60, 10}, {kInner, 10}, {kInner, 0}, {60, 0}})),
        cadcam::kr2dPolyLine<double>(hub), Turn({{0, -75}, {75, -75}, {75, 75}, {0, 75}, {0, -75}}),
        {.toolRadius = kMillRadius});
  }
  double up;
};

// An arbor may hold the part in its bore. All other holes have a floor.
TEST(WheelFront, BeginsAtTheAxisOrBesideWhatMayHoldThePart) {
  constexpr double kBore = 4;
  const struct {
    const char* name;
    Points end;  // of the hub
    double bore;
  } cases[] = {{"solid", {{0, 0}, {0, -9}}, 0},
               {"surfaces that end a little beside the axis", {{1, 0}, {1, -9}}, 0},
               {"bore", {{kBore, 0}, {kBore, -9}}, kBore},
               {"boss", {{kBore, 0}, {kBore, 9}, {0, 9}, {0, -9}}, 0},
               {"boss with a bore", {{15, 0}, {15, 12}, {kBore, 12}, {kBore, -9}}, kBore},
               {"counterbore", {{8, 0}, {8, -3}, {kBore, -3}, {kBore, -9}}, 8},
               {"ring", {{15, 0}, {15, 1}, {13, 1}, {13, 0}, {0, 0}, {0, -9}}, 0},
               {"ring round a bore", {{9, 0}, {9, 1}, {7, 1}, {7, 0}, {kBore, 0}, {kBore, -9}}, kBore},
               {"groove", {{15, 0}, {15, -2}, {13, -2}, {13, 0}, {0, 0}, {0, -9}}, 0},
               {"recess", {{12, 0}, {12, -4}, {0, -4}, {0, -9}}, 0},
               {"centre hole", {{3, 0}, {0, -4}, {0, -9}}, 0}};
  for (const double up : {1, -1}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name);
      const auto front = Fan(up).FindFront(c.end);
      ASSERT_TRUE(front);
      EXPECT_NEAR(front->bore, c.bore, 0.2);
      // A bore of 4 gives 4 + 5 = 9, and the counterbore 8 + 5 = 13, as its wide step counts.
      // Closed hubs give 5 / 4 = 1.25.
      EXPECT_NEAR(front->innermost, c.bore > 0 ? c.bore + kMillRadius : kMillRadius / 4, 0.2);
      EXPECT_EQ(front->up, up);
    }
  }
}

TEST(WheelFront, ToolsStandOnTheHubAndStayOutOfHolesForDrills) {
  const krToolOutline ball{
      C5AxisTool(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::test::MakeDimensions()))};
  const struct {
    const char* name;
    Points end;
    // On the edge at radius 6 the axis is 3 farther out, so a ball of radius 5 has its centre 4
    // above the edge, at 12, and its tip at 7.
    double radius, lowest;  // where the tool's axis is, and its tip
  } cases[] = {{"flat", {{0, 0}, {0, -9}}, 8, 0},
               {"over the blades", {{0, 0}, {0, -9}}, 30, 10},
               {"beside a boss", {{3, 0}, {3, 8}, {0, 8}, {0, -9}}, 3 + kMillRadius + 0.2, 0},
               {"on its edge", {{6, 0}, {6, 8}, {0, 8}, {0, -9}}, 9, 8 - kMillRadius + 4},
               {"in a recess", {{12, 0}, {12, -4}, {0, -4}, {0, -9}}, 2, -4},
               {"over a threaded hole", {{7, 0}, {7, -8}, {0, -8}, {0, -9}}, 1.25, 0}};
  for (const double up : {1, -1}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name);
      const auto front = Fan(up).FindFront(c.end);
      ASSERT_TRUE(front);
      const auto i = static_cast<size_t>(std::lround(c.radius / front->step));
      EXPECT_NEAR(FindLowestTips(*front, ball, 0)[i], c.lowest, 0.15);
    }
  }
}

}  // namespace
