#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"

namespace RotConfSpace {
namespace {

using Point = krBarrelFlank::Point;

// 12 mm wide, with a profile of 250 mm that is 20 degrees steep where the flutes end.
cadcam::krBarrelAdvancedMill MakeConicalMill() {
  using Mill = cadcam::krBarrelAdvancedMill;
  constexpr auto kMetric = measures::krUnitsFactory::Metric;
  constexpr double kProfile = 250, kCorner = 2;
  const double steep = std::acos(-1) / 9, widest = 6 + kProfile * (1 - std::cos(steep));
  const double height = kCorner + std::sqrt(std::pow(kProfile - kCorner, 2) - std::pow(kProfile - widest, 2));
  const double flutes = height - kProfile * std::sin(steep);
  return {{kMetric, 0, 0, 60, cadcam::krHolderDefinition(kMetric), cadcam::krArborDefinition(kMetric)},
          {.profileRadius = kProfile,
           .cornerRadius = kCorner,
           .fluteHeight = {Mill::FluteHeightDefinition::FluteLength, flutes, kMetric},
           .axialPosition = {Mill::AxialPositionDefinition::AxialDistance, height, kMetric},
           .radialPosition = {Mill::RadialPositionDefinition::MaximumDiameter, 2 * widest, kMetric}}};
}

// However the tool leans, its flank touches the plane below the ball, and nothing of it stands in there.
void CheckContacts(const krBarrelFlank& flank, double leastLean) {
  const Point normal = Point(1, 2, 2) / 3, along = Point(2, 1, -2) / 3, across = normal.Cross(along);
  const Point contact(5, -3, 2), center = contact + normal * flank.ballRadius;
  for (const double share : {0.0, 0.3, 0.9}) {
    const double lean = std::lerp(leastLean, flank.largestLean, share);
    for (const double lead : {0.0, 0.4}) {
      SCOPED_TRACE(testing::Message() << lean << ' ' << lead);
      const Point axis =
          (along * std::cos(lead) + across * std::sin(lead)) * std::cos(lean) + normal * std::sin(lean);
      const Point tip = center + flank.GetShift(normal, axis) - axis * flank.widestHeight;
      EXPECT_NEAR(flank.GetGap(tip, axis, contact), 0, 1e-9);
      double least = 1e308;
      for (double a = -20; a <= 20; a += 0.5) {
        for (double b = -20; b <= 20; b += 0.5)
          least = std::min(least, flank.GetGap(tip, axis, contact + along * a + across * b));
      }
      EXPECT_GT(least, -1e-9);
    }
  }
}

TEST(krBarrelFlank, TouchesWhereTheBallDoes) {
  CheckContacts(krBarrelFlank(cadcam::krBarrelAdvancedMill()), 0);
  const krBarrelFlank cone(MakeConicalMill());
  EXPECT_NEAR(cone.ballRadius, 6, 1e-9);
  EXPECT_NEAR(cone.smallestLean, std::acos(-1) / 9, 1e-9);
  CheckContacts(cone, cone.smallestLean);
  // One that is thinner by its way up the cone is as steep at its end.
  const krBarrelFlank thinner = cone.MakeThinner(4);
  EXPECT_LT(thinner.widestHeight, cone.widestHeight - 4);
  CheckContacts(thinner, thinner.smallestLean);
}

}  // namespace
}  // namespace RotConfSpace
