/*
 * Checks offsets between two tables, beyond their ends and without any.
 */
#include "platform/tpengine/impeller/krvariableoffsetter.h"

#include <gtest/gtest.h>

namespace {

TEST(krVariableOffsetter, InterpolatesBetweenLayersAndAlongTheBlade) {
  RotConfSpace::krVariableOffsetter offsetter;
  EXPECT_EQ(offsetter.GetOffset(1, 0.5), 0);
  offsetter.firstV = 10, offsetter.lastV = 0;  // from the top down
  for (const double u : {0.0, 4.0}) {
    offsetter.tables[0.2].Insert(u, u);
    offsetter.tables[0.7].Insert(u, 10 + u);
  }
  // For v = 5.5 the place is 0.45, halfway between the tables, so 1 and 11 give 6.
  const struct {
    double bladePosition, v, offset;
  } cases[] = {{1, 8, 1}, {1, 3, 11}, {1, 5.5, 6}, {2, 10, 2}, {2, 0, 12}, {5.2, 8, 4}, {-1, 8, 0}};
  for (const auto& c : cases) EXPECT_NEAR(offsetter.GetOffset(c.bladePosition, c.v), c.offset, 1e-12);
  // Now the place is 0, before the first table, which then holds.
  offsetter.firstV = offsetter.lastV;
  EXPECT_EQ(offsetter.GetOffset(1, 7), 1);
}

}  // namespace
