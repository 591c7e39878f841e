/*
 * Checks the order in which positions on neighbouring rays join into closed outlines, and the
 * signed way from one to the next. The first test sets the links by hand and walks both ways
 * round, while the second leaves them to LinkRays.
 */
#include "engine/slicer/krrotaryconfigurationspace.h"

#include <gtest/gtest.h>

#include <vector>

#include "engine/slicer/linkrays.h"
#include "engine/slicer/raystopolylines.h"
#include "mathdef/krangles.h"

namespace {

using namespace RotConfSpace;

// The limit ends walks that never come back to their start, and the comparison then fails instead
// of hanging.
std::vector<double> WalkFrom(const krPosition& start, const krPosition& (krPosition::*step)() const) {
  std::vector<double> result;
  const krPosition* position = &start;
  do {
    result.push_back(position->u);
    position = &(position->*step)();
  } while (position != &start && result.size() < 100);
  return result;
}

// Walks forwards and backwards use different pointers, so both have to be set.
void Link(krPosition& lower, krPosition& upper) {
  lower.above = &upper;
  upper.below = &lower;
}

// A U: two legs on the lower ray grow together on the upper one.
TEST(krRotaryConfigurationSpace, OutlineRunsClockwiseRoundAFork) {
  krRay lower(0), upper(1);
  krPosition& a = lower.AddPosition(1, true);
  krPosition& b = lower.AddPosition(2, false);
  krPosition& c = lower.AddPosition(3, true);
  krPosition& d = lower.AddPosition(4, false);
  krPosition& e = upper.AddPosition(1.5, true);
  krPosition& f = upper.AddPosition(3.5, false);
  Link(a, e);
  Link(d, f);
  // Nothing lies above b and c, so the outline passes from one to the other within the gap between
  // the rays.
  b.turnsAcrossGapAbove = c.turnsAcrossGapAbove = true;

  EXPECT_EQ(WalkFrom(a, &krPosition::GetNext), (std::vector<double>{1, 1.5, 3.5, 4, 3, 2}));
  EXPECT_EQ(WalkFrom(a, &krPosition::GetPrevious), (std::vector<double>{1, 2, 3, 4, 3.5, 1.5}));
  EXPECT_EQ(e.GetV(), 1);
  // The chain closes round the ray: after the last position comes the first.
  EXPECT_EQ(&d.GetChainedPosition(true), &a);
  EXPECT_EQ(&a.GetChainedPosition(false), &d);
}

// Above an area that lies more than half way round stands a narrow one.
TEST(krRotaryConfigurationSpace, OutlinesGoTheLongWayRound) {
  krRay lower(0), upper(1);
  krPosition& start = lower.AddPosition(1, true);
  krPosition& end = lower.AddPosition(5, false);
  krPosition& left = upper.AddPosition(1.1, true);
  krPosition& right = upper.AddPosition(1.2, false);
  LinkRays(lower, upper);
  const auto getWay = [](const krPosition& position) { return GetWayToNext(position, 2 * mathdef::kPi); };
  EXPECT_NEAR(getWay(start), 0.1, 1e-12);
  EXPECT_NEAR(getWay(left), 0.1, 1e-12);
  // The short way from 1.2 to 5 would be 3.8 - 2 * pi, about -2.48, through the free side. The
  // four ways 0.1 + 0.1 + 3.8 - 4 add up to zero, so the outline closes without winding round the
  // layer.
  EXPECT_NEAR(getWay(right), 3.8, 1e-12);
  EXPECT_NEAR(getWay(end), -4, 1e-12);
}

}  // namespace
