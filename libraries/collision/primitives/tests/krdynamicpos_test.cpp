#include "collision/primitives/krdynamicpos.h"

#include <gtest/gtest.h>

#include "collision/primitives/krcollaccuracy.h"

namespace cc {
namespace {

using Point = krStaticPos::Point;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

TEST(DynamicPos, InterpolatesAndRefusesOppositeAxes) {
  const krDynamicPos move({{0, 0, 0}, {0, 0, 2}, {1, 0, 0}}, {{4, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  const double half = std::sqrt(0.5);
  EXPECT_LT(Distance(move.GetPositionAt(0.5).axis, {half, 0, half}), 1e-15);
  EXPECT_EQ(move.GetSubMove(0.25, 0.75).GetEnd().point, Point(3, 0, 0));
  EXPECT_EQ(move.GetEndAxisPoint(10), Point(14, 0, 0));
  EXPECT_THROW(krDynamicPos({{}, {0, 0, 1}, {1, 0, 0}}, {{}, {0, 0, -1}, {1, 0, 0}}), CollCoreException);
}

TEST(CollAccuracy, IsNeverCoarse) {
  EXPECT_DOUBLE_EQ(krCollAccuracy({kMetric, 0.004}).GetLevel(0), 0.001);
  EXPECT_DOUBLE_EQ(krCollAccuracy({kMetric, 0.1}).GetLevel(2), 0.0025 / 16);
  krCollAccuracy inch({measures::krUnitsFactory::Inch, 0.1});
  EXPECT_DOUBLE_EQ(inch.GetLevel(0), 0.0001);
  inch.SetScale(0.5);
  EXPECT_DOUBLE_EQ(inch.GetCurrent(), 0.0001);
  inch.SetScale(4);
  EXPECT_DOUBLE_EQ(inch.GetCurrent(), 0.000025);
}

}  // namespace
}  // namespace cc
