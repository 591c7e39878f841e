#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using RotConfSpace::krBladeRulings;
using Point = krBladeRulings::Point;

// On straight radial blades all lines lie in one plane: radial ones at the inlet, axial ones at the outlet.
// They cross far from the blade, and those of the inlet run through the blade across the wheel, too.
TEST(krBladeRulingsTest, LinesEndWithTheBlade) {
  constexpr int kLines = 20;
  std::vector<krBladeRulings::Line> lines;
  for (int i = 0; i <= kLines; ++i) {
    const double angle = 1.5707963267948966 * i / kLines, sine = std::sin(angle), cosine = std::cos(angle);
    // The hub is a quarter of a ring round (60, 40), the blade stands 10 out of it towards that point.
    lines.push_back({{60 - 40 * cosine, 0, 40 - 40 * sine}, {10 * cosine, 0, 10 * sine}});
  }
  const krBladeRulings rulings(lines);
  for (int i = 0; i <= kLines; ++i) {
    for (const double share : {0.1, 0.9}) {
      const krBladeRulings::Line& line = lines[static_cast<size_t>(i)];
      const Point place = line.foot + line.up * share;
      const krBladeRulings::Nearest nearest = rulings.FindNearest(place + Point(0, 1, 0));
      EXPECT_NEAR(nearest.distance, 1, 1e-9);
      EXPECT_LT(Distance(nearest.direction, line.up.Normalized()), 1e-9) << i;
      EXPECT_GT(rulings.FindNearest(Point(-place.x, 1, place.z)).distance, 30);
    }
  }
}

// The flanks of a thin blade lean apart, every second line by 2 degrees more than the others.
TEST(krBladeRulingsTest, TurnToolsEvenlyBesideTheBladeAndAboveIt) {
  constexpr double kReach = 6, kStep = 0.4, kEven = 0.01;  // radians
  std::vector<krBladeRulings::Line> lines;
  for (const double side : {1, -1}) {
    for (int i = -50; i <= 50; ++i) {
      const double lean = side * (i % 2 == 0 ? 0.1 : 0.135);
      lines.push_back({{side * kStep * i, 4 * side, 0}, Point(0, std::sin(lean), std::cos(lean)) * 20});
    }
  }
  const krBladeRulings rulings(lines, kReach);
  const auto getTurn = [&](const Point& from, const Point& to) {
    return Distance(rulings.FindNearest(from).direction, rulings.FindNearest(to).direction);
  };
  for (double x = -10; x <= 10; x += kStep) {
    EXPECT_LT(getTurn({x, 5, 10}, {x + kStep, 5, 10}), kEven) << x;
    EXPECT_LT(getTurn({x, -0.1, 22}, {x, 0.1, 22}), kEven) << x;
  }
}

}  // namespace
