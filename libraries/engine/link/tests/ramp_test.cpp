#include "engine/link/ramp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

std::vector<CIntersectionPoint> GetStretch(double cutLength) {
  CContour cut;
  for (const double x : {0.0, cutLength}) cut.AddTail({{x, 0, 0}, {0, 0, 1}});
  constexpr double kToolDiameter = 6;
  return GetRampStretch(cut, kToolDiameter,
                        [](const CContour& part) { return misc::MakeAutoPointer<CContour>(part); });
}

TEST(Ramp, FallsByTheAngleAndEndsOnTheCut) {
  const CContour ramp = BuildRamp(GetStretch(10), 2, 1);
  ASSERT_GT(ramp.points.size(), 2);
  EXPECT_EQ(ramp.points.front().position.z, 1);
  EXPECT_EQ(ramp.points.back().position, (CIntersectionPoint::Point{0, 0, 0}));
  for (size_t i = 1; i < ramp.points.size(); ++i) {
    const auto way = ramp.points[i].position - ramp.points[i - 1].position;
    EXPECT_LE(-way.z, std::abs(way.x) * std::tan(2 * std::numbers::pi / 180) + 1e-12);
  }
}

// Slots as wide as the mill leave such cuts where an axial limit ends them.
TEST(Ramp, NeedsMoreRoomThanAHair) {
  EXPECT_TRUE(GetStretch(0.009).empty());
  EXPECT_FALSE(GetStretch(0.5).empty());
}

}  // namespace
