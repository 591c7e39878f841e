/*
 * Checks the blade positions given to a ring of tool positions round four points on the unit
 * circle: they grow by 1 from point to point and start again at 4.
 */
#include "toolpathstrategies/multiblade/finishing/assignbladepositions.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

Point At(double turns) {
  return {std::cos(2 * mathdef::kPi * turns), std::sin(2 * mathdef::kPi * turns), 0};
}

// A ring passes its points at quarter turns, wherever it begins and whichever way it runs.
TEST(AssignBladePositions, GrowEvenlyBetweenThePoints) {
  const std::vector<Point> points = {At(0), At(0.25), At(0.5), At(0.75)};
  for (const double start : {0.0, 0.1, 0.9}) {
    for (const double way : {1.0, -1.0}) {
      krCut ring;
      // The last position lies on the first, which closes the ring.
      for (int i = 0; i <= 200; ++i) {
        ring.push_back(std::make_shared<krToolPosition>());
        ring.back()->SetSphereCenter(At(start + way * (i % 200) / 200));
      }
      AssignBladePositions(points, ring);
      int i = 0;
      for (const auto& position : ring) {
        // Four to a turn: from a start of 0.9, forty steps forward reach 1.1 turns, or 4.4, which
        // stands for 0.4.
        const double expected = 4 * (start + way * (i++ % 200) / 200);
        // The remainder lets 3.9999 match 0.
        EXPECT_NEAR(std::remainder(position->GetBladePosition() - expected, 4), 0, 1e-3);
        EXPECT_GE(position->GetBladePosition(), 0);
        EXPECT_LT(position->GetBladePosition(), 4);
      }
      EXPECT_EQ(ring.back()->GetBladePosition(), ring.front()->GetBladePosition());
    }
  }
  // A single position has no length to measure along and gets 0.
  krCut ring;
  ring.push_back(std::make_shared<krToolPosition>());
  AssignBladePositions(points, ring);
  EXPECT_EQ(ring.front()->GetBladePosition(), 0);
}

}  // namespace
