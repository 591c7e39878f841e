/*
 * Holds GetGapBetweenCuts to known distances between pairs of polylines. For neighbours that run
 * against each other the gap is that of their parallel parts, even where their ends are offset,
 * fan out or carry steps above the cut.
 */
#include "engine/link/gapbetweencuts.h"

#include <gtest/gtest.h>

namespace {

using PolyLine = cadcam::kr3dPolyLine<double>;

TEST(GapBetweenCuts, IsHowFarNeighboursRunFromEachOther) {
  const PolyLine there({{0, 0, 0}, {60, 0, 0}});
  // Direction counts: a second line that runs the same way as the first begins 60 back from its
  // end, so the gap is hypot(60, 3), about 60.07, though the lines are only 3 apart.
  const struct {
    const char* name;
    PolyLine from, to;
    double gap;
  } cases[] = {
      {"side by side", there, PolyLine({{60, 3, 0}, {0, 3, 0}}), 3},
      {"to a rim that they meet aslant", there, PolyLine({{72, 3, 0}, {12, 3, 0}}), 3},
      {"fanned out at the ends", PolyLine({{0, -5, 0}, {10, 0, 0}, {50, 0, 0}, {60, -5, 0}}),
       PolyLine({{60, 8, 0}, {50, 3, 0}, {10, 3, 0}, {0, 8, 0}}), 3},
      {"with steps above the first cut",
       PolyLine({{0, 0, 0}, {10, 0, 0}, {10, 0, 9}, {55, 0, 9}, {10, 0, 9}, {10, 0, 0}, {60, 0, 0}}),
       PolyLine({{72, 3, 0}, {12, 3, 0}}), 3},
      {"one way only", there, PolyLine({{0, 3, 0}, {60, 3, 0}}), std::hypot(60, 3)},
      {"from half way", PolyLine({{0, 0, 0}, {30, 0, 0}}), PolyLine({{60, 3, 0}, {0, 3, 0}}),
       std::hypot(20 - 10.0, 3)},
      {"the next channel", there, PolyLine({{72, 20, 0}, {12, 20, 0}}), 20},
      {"a point", PolyLine({{0, 0, 0}}), PolyLine({{60, 3, 0}, {0, 3, 0}}), std::hypot(60, 3)},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_NEAR(GetGapBetweenCuts(c.from, c.to), c.gap, 1e-9);
  }
}

}  // namespace
