#include "collision/primitives/krdynamicpos.h"

#include <gtest/gtest.h>

#include "collision/primitives/krcollcoreexception.h"

namespace cc {
namespace {

using Point = krStaticPos::Point;

TEST(DynamicPos, InterpolatesAndRefusesOppositeAxes) {
  const krDynamicPos move({{0, 0, 0}, {0, 0, 2}, {1, 0, 0}}, {{4, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  const double half = std::sqrt(0.5);
  EXPECT_LT(Distance(move.GetPositionAt(0.5).axis, {half, 0, half}), 1e-15);
  EXPECT_EQ(move.GetSubMove(0.25, 0.75).GetEnd().point, Point(3, 0, 0));
  EXPECT_EQ(move.GetEndAxisPoint(10), Point(14, 0, 0));
  EXPECT_THROW(krDynamicPos({{}, {0, 0, 1}, {1, 0, 0}}, {{}, {0, 0, -1}, {1, 0, 0}}), CollCoreException);
}

}  // namespace
}  // namespace cc
