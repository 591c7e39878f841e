/*
 * Checks when krSwarfRest reports material left on a flat wall with a small groove. Rails give the
 * wall's foot and top, a pass of two positions leads the tool straight along it, and the flank is
 * measured against a grid with the groove pressed in. The smaller groove counts as no rest, yet
 * Measure still gives its place.
 */
#include "toolpathstrategies/multiblade/swarf/krswarfrest.h"

#include <gtest/gtest.h>

#include "meshtools/silhouettes/tests/testwheel.h"

namespace {

using Point = krSwarfRest::Point;

// A tool goes straight along a flat wall, and leaves a groove along it untouched.
TEST(SwarfRest, CountsFromHalfAPerCentOfTheSides) {
  constexpr double kRadius = 3, kDepth = 0.4, kHeight = 32, kStep = 2;
  constexpr uint32_t kColumns = 99, kRows = 17, kGrooveRow = 9, kGrooveStart = 40;
  const Point up(0, 0, 1), out(0, 1, 0);
  std::vector<krRailPair> rails;
  for (uint32_t i = 0; i < kColumns; ++i) {
    const Point foot(i * kStep, 0, 0);
    rails.push_back({.lower = foot, .upper = foot + up * kHeight, .lowerOut = out, .upperOut = out});
  }
  std::list<cc::krStaticPos> pass;
  // Both ends stand one radius out from the wall and one radius below its foot, so the flank
  // touches the plane y = 0 and does not reach into the groove.
  for (const krRailPair& end : {rails.front(), rails.back()})
    pass.push_back({end.lower + (out - up) * kRadius, up, out});
  krSwarfParams params;
  params.SetStockRemain(0);
  params.SetCutTolerance(0.01);

  // The groove is an eighth as high as the wall: 2 columns are 0.25 % of it, 6 are 0.76 %.
  for (const auto& [length, rest] : {std::pair(2u, 0.0), {6u, kDepth}}) {
    SCOPED_TRACE(length);
    const auto wall = meshtools::test::MakeGrid(kRows, kColumns, false, [&](uint32_t row, uint32_t column) {
      const bool isInGroove = row == kGrooveRow && column >= kGrooveStart && column < kGrooveStart + length;
      return Point(column * kStep, isInGroove ? -kDepth : 0, kHeight * row / (kRows - 1));
    });
    const krSwarfFlank flank({kRadius, kRadius}, params, {wall});
    const krSwarfRest::Amount left = krSwarfRest(flank, rails).Measure({.pieces = {pass}});
    EXPECT_NEAR(left.most, rest, 0.02);
    // Six columns from 40 on have their middle at (40 + 2.5) * 2 = 85, and row 9 lies at 9 * 32 /
    // 16 = 18.
    EXPECT_NEAR(left.place->x, (kGrooveStart + (length - 1) / 2.0) * kStep, length * kStep / 2.0);
    EXPECT_NEAR(left.place->z, kGrooveRow * kHeight / (kRows - 1), kHeight / (kRows - 1));
  }
}

}  // namespace
