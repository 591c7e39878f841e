#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/tools/krbarrelmills.h"

namespace RotConfSpace {
namespace {

using Point = krBarrelFlank::Point;

// However the tool leans, its flank touches the plane below the ball, and nothing of it stands in there.
TEST(krBarrelFlank, TouchesWhereTheBallDoes) {
  const cadcam::krBarrelAdvancedMill mill;
  const krBarrelFlank flank(mill);
  ASSERT_GT(flank.largestLean, 0.02);
  const Point normal = Point(1, 2, 2) / 3, along = Point(2, 1, -2) / 3, across = normal.Cross(along);
  const Point contact(5, -3, 2), center = contact + normal * flank.ballRadius;
  for (const double lean : {0.0, 0.3 * flank.largestLean, 0.9 * flank.largestLean}) {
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

}  // namespace
}  // namespace RotConfSpace
